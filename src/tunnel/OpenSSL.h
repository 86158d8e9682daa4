#pragma once

#include <cstddef>
#include <string>

#include "runtime/Error.h"

// The functions of the system's OpenSSL library, which is loaded when somebody first asks for it. Without the library
// everything else works. Objects of the library are void pointers here.
class OpenSSL {
public:
    // Loads "libssl.so" once per process; it stays loaded. Raises Exception when there is none.
    static const OpenSSL& Load();
    static void SetLibraryName(std::string name);  // to look for another file; empty: the usual one

    // One function. Versions differ: a function that the loaded library lacks raises when it is called.
    template <class Signature> class Function;
    template <class Result, class... Arguments> class Function<Result(Arguments...)> {
    public:
        explicit operator bool() const { return address_ != nullptr; }
        Result operator()(Arguments... arguments) const {
            if (!address_) throw Exception("SSL function is not linked. You should update SSL client library.");
            return address_(arguments...);
        }

    private:
        friend OpenSSL;
        Result (*address_)(Arguments...) = nullptr;
    };

    Function<int()> SSL_library_init;  // this and the next two: only in old versions, which have to be initialised
    Function<void()> SSL_load_error_strings;
    Function<void()> OPENSSL_add_all_algorithms_noconf;

    Function<const void*()> TLS_client_method;
    Function<void*(const void* method)> SSL_CTX_new;
    Function<void(void* context)> SSL_CTX_free;
    Function<int(void* context, const char* list)> SSL_CTX_set_cipher_list;
    Function<void(void* context, int mode, void* callback)> SSL_CTX_set_verify;
    Function<int(void* context, const char* file, const char* folder)> SSL_CTX_load_verify_locations;
    Function<int(void* context)> SSL_CTX_set_default_verify_paths;
    Function<int(void* context, const char* file, int type)> SSL_CTX_use_certificate_file;
    Function<int(void* context, const char* file, int type)> SSL_CTX_use_PrivateKey_file;
    Function<int(const void* context)> SSL_CTX_check_private_key;

    Function<void*(void* context)> SSL_new;
    Function<void(void* ssl)> SSL_free;
    Function<void(void* ssl, void* input, void* output)> SSL_set_bio;
    Function<void(void* ssl)> SSL_set_connect_state;
    Function<long(void* ssl, int command, long number, const void* value)> SSL_ctrl;
    Function<int(void* ssl)> SSL_do_handshake;
    Function<int(const void* ssl, int result)> SSL_get_error;
    Function<int(void* ssl, void* to, int size)> SSL_read;
    Function<int(void* ssl, const void* from, int size)> SSL_write;
    Function<void*(const void* ssl)> SSL_get_peer_certificate;

    Function<const void*()> BIO_s_mem;
    Function<void*(const void* method)> BIO_new;
    Function<int(void* bio, void* to, int size)> BIO_read;
    Function<int(void* bio, const void* from, int size)> BIO_write;
    Function<void()> ERR_clear_error;
    Function<int(const void* certificate, unsigned char** to)> i2d_X509;
    Function<void(void* certificate)> X509_free;

private:
    explicit OpenSSL(void* library);
};
