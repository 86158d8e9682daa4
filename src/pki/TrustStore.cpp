#include "pki/TrustStore.h"

#include <algorithm>
#include <filesystem>

#include "pki/File.h"
#include "pki/Pem.h"
#include "runtime/Error.h"
#include "runtime/Text.h"

namespace {

// "5ad8a5d6.0": the hash of the subject, and a number for each certificate that has it.
bool IsHashedName(const std::string& name) {
    constexpr std::size_t hashSize = 8;
    return name.size() > hashSize + 1 && name[hashSize] == '.' && std::all_of(name.begin() + hashSize + 1, name.end(), IsDigit);
}

void Load(const std::string& fileName, std::vector<TQsCertificate::Ptr>& to) {
    const auto content = ReadFile(fileName);
    const auto add = [&](std::span<const std::byte> data) {
        try {
            const auto certificates = TQsCertificate::ImportAll(data);
            to.insert(to.end(), certificates.begin(), certificates.end());
        } catch (const Exception&) {
            // The others are still good.
        }
    };
    // One by one, so that one we cannot read does not take the rest of a bundle with it.
    for (const PemBlock& block : ReadPem(AsText(content))) add(AsBytes(block.Whole));
}

}  // namespace

CertificateSet::CertificateSet(std::span<const TQsCertificate::Ptr> certificates) {
    for (const auto& certificate : certificates) certificates_.emplace(certificate->GetSubjectName().GetMatchKey(), certificate);
}

std::vector<TQsCertificate::Ptr> CertificateSet::FindBySubject(const TQsDistinguishedName& subject) const {
    std::vector<TQsCertificate::Ptr> found;
    for (auto [at, end] = certificates_.equal_range(subject.GetMatchKey()); at != end; ++at) found.push_back(at->second);
    return found;
}

CertificateSet LoadTrustStore(const std::string& folder) {
    std::vector<TQsCertificate::Ptr> certificates;
    const auto load = [&](const std::string& fileName) {
        try {
            Load(fileName, certificates);
        } catch (const Exception&) {
            // No longer there, or not for us.
        }
    };
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(folder, error)) {
        if (IsHashedName(entry.path().filename())) load(entry.path());
    }
    if (certificates.empty()) load(folder + "/ca-bundle.trust.crt");
    return CertificateSet(certificates);
}

const CertificateSet& SystemTrustStore() {
    static const auto& store = *new CertificateSet(LoadTrustStore("/etc/ssl/certs"));
    return store;
}
