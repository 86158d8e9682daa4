#include "pki/TrustStore.h"

#include <fmt/printf.h>

#include <algorithm>
#include <filesystem>

#include "crypto/hash/Hash.h"
#include "pki/File.h"
#include "pki/Pem.h"
#include "runtime/Sync.h"
#include "runtime/Text.h"

namespace {

// "5ad8a5d6.0": the hash of the subject, and a number for each certificate that has it.
std::string HashedName(const TQsDistinguishedName& subject) {
    return fmt::sprintf("%08x.", LoadLE<std::uint32_t>(THash_SHA1().ComputeHash(subject.GetMatchKey()).data()));
}

bool IsHashedName(std::string_view name) {
    constexpr std::size_t hashSize = 8;
    return name.size() > hashSize + 1 && name[hashSize] == '.' && std::ranges::all_of(name.substr(hashSize + 1), IsDigit);
}

// One by one, so that a certificate we cannot read does not take the rest of a bundle with it.
std::vector<TQsCertificate::Ptr> ReadWhatWeCan(const std::string& fileName) {
    std::vector<TQsCertificate::Ptr> result;
    const auto skipErrors = [](auto action) {
        try {
            action();
        } catch (const Exception&) {
            // Somebody else's certificates are not worth failing for.
        }
    };
    skipErrors([&] {
        const auto content = ReadFile(fileName);
        for (const PemBlock& block : ReadPem(AsText(content))) {
            skipErrors([&] { result.push_back(TQsCertificate::Import(AsBytes(block.Whole))); });
        }
    });
    return result;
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

std::vector<TQsCertificate::Ptr> CertificateFolder::FindBySubject(const TQsDistinguishedName& subject) const {
    std::lock_guard guard(ProcessMutex<CertificateFolder>());
    if (bundle_) return bundle_->FindBySubject(subject);
    const auto known = found_.find(subject.GetMatchKey());
    if (known != found_.end()) return known->second;
    const auto certificates = Load(subject);
    if (certificates.empty()) {
        // Peers may ask for any name; only what exists is worth remembering.
        if (HasHashedNames()) return {};
        return bundle_.emplace(LoadBundle()).FindBySubject(subject);
    }
    return found_[subject.GetMatchKey()] = certificates;
}

std::vector<TQsCertificate::Ptr> CertificateFolder::Load(const TQsDistinguishedName& subject) const {
    std::vector<TQsCertificate::Ptr> result;
    const std::string name = folder_ + "/" + HashedName(subject);
    std::error_code error;
    for (int i = 0; std::filesystem::exists(name + std::to_string(i), error); ++i) {
        for (const auto& certificate : ReadWhatWeCan(name + std::to_string(i))) {
            if (certificate->GetSubjectName().Equals(subject)) result.push_back(certificate);
        }
    }
    return result;
}

// The first one says whom not to trust, too. Small images have nothing but the second.
std::vector<TQsCertificate::Ptr> CertificateFolder::LoadBundle() const {
    const std::string detailed = folder_ + "/ca-bundle.trust.crt";
    std::error_code error;
    return ReadWhatWeCan(std::filesystem::exists(detailed, error) ? detailed : folder_ + "/ca-certificates.crt");
}

bool CertificateFolder::HasHashedNames() const {
    std::error_code error;
    const std::filesystem::directory_iterator files(folder_, error);
    return std::any_of(begin(files), end(files), [](const auto& file) { return IsHashedName(file.path().filename().native()); });
}

const CertificateFolder& SystemTrustStore() {
    static std::atomic<const CertificateFolder*> store;
    return MakeOnce(store, [] { return std::make_unique<const CertificateFolder>("/etc/ssl/certs"); });
}
