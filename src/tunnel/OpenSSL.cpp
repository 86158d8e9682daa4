/*
 * Opens the system's OpenSSL at run time and looks up its functions by name. Load does this once
 * for the process, so a name given to SetLibraryName counts only before that.
 */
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
        // A name that was set takes the place of the usual ones, which are then not tried.
        if (void* library = dlopen(wanted.empty() ? name : wanted.c_str(), RTLD_NOW | RTLD_LOCAL)) return library;
    }
    std::string text =
        "OpenSSL client library couldn't be loaded. Please place libssl.so file to system folder (included to LD_LIBRARY_PATH) "
        "or to the folder with executable unit of main program.";
    if (const char* reason = dlerror()) text.append("\r\n").append(reason);
    throw Exception(text);
}

}  // namespace

// The functions are looked up by their initialisers before this body runs; library_ is declared
// ahead of them, so Find can use it.
OpenSSL::OpenSSL(void* library) : library_(library) {
    // Newer versions lack these three functions and need no such calls, hence the tests.
    if (SSL_library_init && SSL_library_init() == 0) throw Exception("SSL library initialization failed");
    if (OPENSSL_add_all_algorithms_noconf) OPENSSL_add_all_algorithms_noconf();
    if (SSL_load_error_strings) SSL_load_error_strings();
}

void* OpenSSL::Find(const char* name, const char* otherwise) const {
    void* const address = dlsym(library_, name);
    // Null when neither name exists; the Function made from it raises only when it is called.
    return address || !otherwise ? address : dlsym(library_, otherwise);
}

const OpenSSL& OpenSSL::Load() {
    static std::atomic<const OpenSSL*> loaded;
    return MakeOnce(loaded, [] { return std::unique_ptr<const OpenSSL>(new OpenSSL(OpenLibrary())); });
}

void OpenSSL::SetLibraryName(std::string name) {
    const std::lock_guard guard(ProcessMutex<OpenSSL>());
    libraryName = std::move(name);
}
