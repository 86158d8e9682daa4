#pragma once

#include <functional>
#include <map>
#include <string>

#include "pki/Crl.h"

// Keeps revocation lists until their next update, in memory and, given a folder, on disk. Any thread may use it.
class CrlCache {
public:
    using Download = std::function<Bytes(const std::string& url)>;

    explicit CrlCache(std::string folder = {}) : folder_(std::move(folder)) {}

    // The list behind an address. Only one that is valid for the issuer is kept; what was downloaded is returned in any case, for
    // the caller to judge. nullptr when the download fails; seWrongCRLContext when it brings something else.
    TQsCRL::Ptr Obtain(const std::string& url, const TQsCertificate& issuer, const Download& download);

private:
    TQsCRL::Ptr Find(const std::string& url) const;
    std::string GetFileName(const std::string& url) const;
    TQsCRL::Ptr Load(const std::string& url) const;
    void Save(const std::string& url, const TQsCRL& list) const;

    std::string folder_;
    std::map<std::string, TQsCRL::Ptr> lists_;  // all caches have one lock for it
};

// The cache of this process. It writes to a folder in the user's home, when there is one.
CrlCache& SharedCrlCache();
