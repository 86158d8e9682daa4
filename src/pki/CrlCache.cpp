#include "pki/CrlCache.h"

#include <cstdlib>
#include <ctime>
#include <filesystem>

#include "crypto/CipherFactory.h"
#include "crypto/QsError.h"
#include "pki/File.h"
#include "runtime/Sync.h"

TQsCRL::Ptr CrlCache::Obtain(const std::string& url, const TQsCertificate& issuer, const Download& download) {
    const auto isValid = [&](const TQsCRL& list) { return list.IsValid(issuer, std::time(nullptr)); };
    const auto keep = [&](const TQsCRL::Ptr& list) {
        std::lock_guard lock(ProcessMutex<CrlCache>());
        lists_[url] = list;
    };

    if (!IsCRLAddressRead(url)) return nullptr;
    if (const auto list = Find(url); list && isValid(*list)) return list;
    // A file of ours is believed no more than what comes from the network.
    if (const auto list = Load(url); list && isValid(*list)) {
        keep(list);
        return list;
    }

    Bytes content;
    try {
        content = download(url);
    } catch (const OperationCanceledException&) {
        throw;
    } catch (const Exception&) {
        return nullptr;
    }
    const TQsCRL::Ptr list = TQsCRL::Import(content);
    if (list->GetNextUpdate() != 0 && isValid(*list)) {
        keep(list);
        Save(url, *list);
    }
    return list;
}

TQsCRL::Ptr CrlCache::Find(const std::string& url) const {
    std::lock_guard lock(ProcessMutex<CrlCache>());
    const auto found = lists_.find(url);
    return found == lists_.end() ? nullptr : found->second;
}

std::string CrlCache::GetFileName(const std::string& url) const {
    const Bytes digest = CipherFactory::CreateHash(TQsHashAlgorithm::haSHA2_256)->ComputeHash(AsBytes(url));
    return folder_ + "/" + BytesToHex(digest) + ".crl";
}

TQsCRL::Ptr CrlCache::Load(const std::string& url) const {
    if (folder_.empty()) return nullptr;
    try {
        return TQsCRL::Import(ReadFile(GetFileName(url)));
    } catch (const Exception&) {
        return nullptr;
    }
}

// A folder that cannot be written to costs a download, no more.
void CrlCache::Save(const std::string& url, const TQsCRL& list) const {
    if (folder_.empty()) return;
    std::error_code ignored;
    std::filesystem::create_directories(folder_, ignored);
    try {
        WriteFile(GetFileName(url), list.GetRawData(), true);
    } catch (const EFileError&) {
        // Then it is downloaded again.
    }
}

CrlCache& SharedCrlCache() {
    static std::atomic<CrlCache*> cache;
    return MakeOnce(cache, [] {
        const char* home = std::getenv("HOME");
        return std::make_unique<CrlCache>(home != nullptr && *home != '\0' ? std::string(home) + "/.cache/postgresql/crl" : "");
    });
}
