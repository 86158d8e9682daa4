#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "pki/CertificateChain.h"
#include "pki/Key.h"

// Keys, certificates and revocation lists under names. Any thread may use it.
//
// Private keys stay in memory; what a storage writes down is public.
class TQsStorage : public TrustAnchors {
public:
    std::optional<TQsKey> FindKey(std::string_view name);
    // A name that is taken raises seDuplicateObjName, unless `replace` is set.
    void AddKey(const std::string& name, const TQsKey& key, bool replace = false);
    bool DeleteKey(std::string_view name);  // whether there was one
    std::vector<std::string> GetKeyNames();

    TQsCertificate::Ptr FindCertificate(std::string_view name);  // nullptr: none
    void AddCertificate(const std::string& name, TQsCertificate::Ptr certificate, bool replace = false);
    std::vector<TQsCertificate::Ptr> GetCertificates();
    std::vector<TQsCertificate::Ptr> FindBySubject(const TQsDistinguishedName& subject) const override;
};

class TQsMemoryStorage;
class TQsFileStorage;
