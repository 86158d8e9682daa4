#pragma once

#include <functional>
#include <string>
#include <vector>

#include "pki/Crl.h"

// Keeps revocation lists until their next update, in memory and, given a folder, on disk. In both places there is room for so
// many; then the oldest are forgotten. Any thread may use it.
class CrlCache {
public:
    using Download = std::function<Bytes(const std::string& url)>;
    static constexpr std::uintmax_t Capacity = 64 << 20;  // bytes

    explicit CrlCache(std::string folder = {}) : folder_(std::move(folder)) {}

    // The list behind an address. Only one that is valid for the issuer, and belongs there, is kept; what was downloaded is
    // returned in any case, for the caller to judge. nullptr when the download fails; seWrongCRLContext when it brings something
    // else.
    TQsCRL::Ptr Obtain(const std::string& url, const TQsCertificate& issuer, const Download& download);

private:
    struct Entry {
        std::string Url;
        TQsCRL::Ptr List;
    };

    TQsCRL::Ptr Find(const std::string& url) const;
    void Keep(const std::string& url, const TQsCRL::Ptr& list);
    std::string GetFileName(const std::string& url) const;
    TQsCRL::Ptr Load(const std::string& url) const;
    void Save(const std::string& url, const TQsCRL& list) const;
    void RemoveOldFiles() const;

    std::string folder_;
    std::vector<Entry> lists_;  // the oldest first; all caches have one lock for them
};

// The cache of this process. It writes to a folder in the user's home, when there is one.
CrlCache& SharedCrlCache();
