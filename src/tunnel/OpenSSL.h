#pragma once

#include <string>

#include "runtime/Error.h"

// The functions of the system's OpenSSL library, which is loaded when somebody first asks for it. Without the library
// everything else works. Objects of the library are void pointers here.
class OpenSSL {
    explicit OpenSSL(void* library);
    void* Find(const char* name, const char* otherwise = nullptr) const;

    void* const library_;

public:
    // Loads "libssl.so" once per process; it stays loaded. Raises Exception when there is none.
    static const OpenSSL& Load();
    static void SetLibraryName(std::string name);  // to look for another file; empty: the usual one

    // One function. Versions differ: a function that the loaded library lacks raises when it is called.
    template <class Signature> class Function;
    template <class Result, class... Arguments> class Function<Result(Arguments...)> {
    public:
        explicit Function(void* address = nullptr) : address_(reinterpret_cast<Result (*)(Arguments...)>(address)) {}
        explicit operator bool() const { return address_ != nullptr; }
        Result operator()(Arguments... arguments) const {
            if (!address_) throw Exception("SSL function is not linked. You should update SSL client library.");
            return address_(arguments...);
        }

    private:
        Result (*address_)(Arguments...);
    };

    // Only in old versions, which have to be initialised.
    Function<int()> SSL_library_init{Find("SSL_library_init")};
    Function<void()> SSL_load_error_strings{Find("SSL_load_error_strings")};
    Function<void()> OPENSSL_add_all_algorithms_noconf{Find("OPENSSL_add_all_algorithms_noconf", "OpenSSL_add_all_algorithms")};

    Function<const void*()> TLS_client_method{Find("TLS_client_method", "SSLv23_client_method")};
    Function<void*(const void* method)> SSL_CTX_new{Find("SSL_CTX_new")};
    Function<void(void* context)> SSL_CTX_free{Find("SSL_CTX_free")};
    Function<int(void* context, const char* list)> SSL_CTX_set_cipher_list{Find("SSL_CTX_set_cipher_list")};
    Function<void(void* context, int mode, void* callback)> SSL_CTX_set_verify{Find("SSL_CTX_set_verify")};
    Function<int(void* context, const char* file, const char* folder)> SSL_CTX_load_verify_locations{
        Find("SSL_CTX_load_verify_locations")};
    Function<int(void* context)> SSL_CTX_set_default_verify_paths{Find("SSL_CTX_set_default_verify_paths")};
    Function<int(void* context, const char* file, int type)> SSL_CTX_use_certificate_file{Find("SSL_CTX_use_certificate_file")};
    Function<int(void* context, const char* file, int type)> SSL_CTX_use_PrivateKey_file{Find("SSL_CTX_use_PrivateKey_file")};
    Function<int(const void* context)> SSL_CTX_check_private_key{Find("SSL_CTX_check_private_key")};

    Function<void*(void* context)> SSL_new{Find("SSL_new")};
    Function<void(void* ssl)> SSL_free{Find("SSL_free")};
    Function<void(void* ssl, void* input, void* output)> SSL_set_bio{Find("SSL_set_bio")};
    Function<void(void* ssl)> SSL_set_connect_state{Find("SSL_set_connect_state")};
    Function<long(void* ssl, int command, long number, const void* value)> SSL_ctrl{Find("SSL_ctrl")};
    Function<int(void* ssl)> SSL_do_handshake{Find("SSL_do_handshake")};
    Function<int(const void* ssl, int result)> SSL_get_error{Find("SSL_get_error")};
    Function<int(void* ssl, void* to, int size)> SSL_read{Find("SSL_read")};
    Function<int(void* ssl, const void* from, int size)> SSL_write{Find("SSL_write")};
    Function<void*(const void* ssl)> SSL_get_peer_certificate{Find("SSL_get_peer_certificate", "SSL_get1_peer_certificate")};

    Function<const void*()> BIO_s_mem{Find("BIO_s_mem")};
    Function<void*(const void* method)> BIO_new{Find("BIO_new")};
    Function<int(void* bio, void* to, int size)> BIO_read{Find("BIO_read")};
    Function<int(void* bio, const void* from, int size)> BIO_write{Find("BIO_write")};
    Function<void()> ERR_clear_error{Find("ERR_clear_error")};
    Function<int(const void* certificate, unsigned char** to)> i2d_X509{Find("i2d_X509")};
    Function<void(void* certificate)> X509_free{Find("X509_free")};
};
