#include "tunnel/OpenSSL.h"

#include <dlfcn.h>

#include "runtime/Sync.h"

namespace {

std::string libraryName;  // under a lock

void* OpenLibrary() {
    const std::string wanted = [] {
        const std::lock_guard guard(ProcessMutex<OpenSSL>());
        return libraryName;
    }();
    // The plain name comes with the files for developers; a machine that only runs programs has the numbered ones.
    for (const char* name : {"libssl.so", "libssl.so.3", "libssl.so.1.1"}) {
        if (void* library = dlopen(wanted.empty() ? name : wanted.c_str(), RTLD_NOW | RTLD_LOCAL)) return library;
    }
    std::string text =
        "OpenSSL client library couldn't be loaded. Please place libssl.so file to system folder (included to LD_LIBRARY_PATH) "
        "or "
        "to the folder with executable unit of main program.";
    if (const char* reason = dlerror()) text.append("\r\n").append(reason);
    throw Exception(text);
}

}  // namespace

OpenSSL::OpenSSL(void* library) {
    const auto find = [library](auto& function, const char* name, const char* otherwise = nullptr) {
        void* address = dlsym(library, name);
        if (!address && otherwise) address = dlsym(library, otherwise);
        function.address_ = reinterpret_cast<decltype(function.address_)>(address);
    };
#define FIND(name) find(name, #name)
    FIND(SSL_library_init);
    FIND(SSL_load_error_strings);
    find(OPENSSL_add_all_algorithms_noconf, "OPENSSL_add_all_algorithms_noconf", "OpenSSL_add_all_algorithms");
    find(TLS_client_method, "TLS_client_method", "SSLv23_client_method");
    FIND(SSL_CTX_new);
    FIND(SSL_CTX_free);
    FIND(SSL_CTX_set_cipher_list);
    FIND(SSL_CTX_set_verify);
    FIND(SSL_CTX_load_verify_locations);
    FIND(SSL_CTX_set_default_verify_paths);
    FIND(SSL_CTX_use_certificate_file);
    FIND(SSL_CTX_use_PrivateKey_file);
    FIND(SSL_CTX_check_private_key);
    FIND(SSL_new);
    FIND(SSL_free);
    FIND(SSL_set_bio);
    FIND(SSL_set_connect_state);
    FIND(SSL_ctrl);
    FIND(SSL_do_handshake);
    FIND(SSL_get_error);
    FIND(SSL_read);
    FIND(SSL_write);
    find(SSL_get_peer_certificate, "SSL_get_peer_certificate", "SSL_get1_peer_certificate");
    FIND(BIO_s_mem);
    FIND(BIO_new);
    FIND(BIO_read);
    FIND(BIO_write);
    FIND(ERR_clear_error);
    FIND(i2d_X509);
    FIND(X509_free);
#undef FIND

    if (SSL_library_init && SSL_library_init() == 0) throw Exception("SSL library initialization failed");
    if (OPENSSL_add_all_algorithms_noconf) OPENSSL_add_all_algorithms_noconf();
    if (SSL_load_error_strings) SSL_load_error_strings();
}

const OpenSSL& OpenSSL::Load() {
    static std::atomic<const OpenSSL*> loaded;
    return MakeOnce(loaded, [] { return std::unique_ptr<const OpenSSL>(new OpenSSL(OpenLibrary())); });
}

void OpenSSL::SetLibraryName(std::string name) {
    const std::lock_guard guard(ProcessMutex<OpenSSL>());
    libraryName = std::move(name);
}
