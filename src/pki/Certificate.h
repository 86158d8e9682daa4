#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "pki/CertificateExtensions.h"
#include "pki/DistinguishedName.h"
#include "pki/Key.h"
#include "pki/SignedData.h"

// An X.509 certificate. It never changes; everybody who needs it shares it. Reading one costs little: what takes long to work out
// waits until somebody asks for it, so that nobody keeps us busy with certificates that lead nowhere.
class TQsCertificate {
public:
    using Ptr = std::shared_ptr<const TQsCertificate>;

    ~TQsCertificate() { delete key_.load(); }
    TQsCertificate(const TQsCertificate&) = delete;
    TQsCertificate& operator=(const TQsCertificate&) = delete;

    // One certificate, DER or PEM. Anything else: seWrongCertContext.
    static Ptr Import(std::span<const std::byte> data);
    // All of a PEM bundle, or the one of a DER file. None: seNonCertificate.
    static std::vector<Ptr> ImportAll(std::span<const std::byte> data);
    static std::vector<Ptr> ImportAllFromFile(const std::string& fileName);

    const Bytes& GetRawData() const { return signed_.GetRawData(); }
    // The public key. Not ready when it is of a kind that nothing here can use.
    const TQsKey& GetKey() const;
    // RSA keys can be made for PSS alone, and for one hash function; haNone: any. Other keys have nothing here.
    std::optional<TQsHashAlgorithm> GetPssHash() const;
    const TQsDistinguishedName& GetSubjectName() const { return subject_; }
    const TQsDistinguishedName& GetIssuerName() const { return issuer_; }
    const Bytes& GetSerialNumber() const { return serialNumber_; }
    int GetVersion() const { return version_; }               // 1 to 3
    std::int64_t GetNotBefore() const { return notBefore_; }  // Unix time, both inclusive
    std::int64_t GetNotAfter() const { return notAfter_; }
    const TQsCertificateExtensions& GetExtensions() const { return extensions_; }
    // How the issuer signed it.
    const TQsSignatureScheme& GetSignatureScheme() const { return signed_.GetScheme(); }

    bool GetIsSelfIssued() const { return subject_.Equals(issuer_); }
    bool GetIsSelfSigned() const;  // self-issued, and the signature is its own
    bool IsSignedBy(const TQsKey& issuerKey) const { return signed_.IsSignedBy(issuerKey); }
    bool operator==(const TQsCertificate& other) const { return GetRawData() == other.GetRawData(); }

private:
    explicit TQsCertificate(std::span<const std::byte> der);
    void ReadContent();

    SignedData signed_;
    int version_ = 1;
    std::span<const std::byte> keyInfo_;                // lies in signed_
    mutable std::atomic<const TQsKey*> key_ = nullptr;  // made of it
    TQsDistinguishedName subject_, issuer_;
    Bytes serialNumber_;
    std::int64_t notBefore_ = 0, notAfter_ = 0;
    TQsCertificateExtensions extensions_;
    enum class Answer : std::uint8_t { Unknown, No, Yes };
    mutable std::atomic<Answer> isSelfSigned_ = Answer::Unknown;
};

// What binds a login to a TLS connection with this server certificate ("tls-server-end-point" of RFC 5929): its hash, by the hash
// function of its signature, or SHA-256 where that one is too weak. Empty when the signature has none.
Bytes ComputeEndpointBinding(const TQsCertificate& certificate);

// Whether the certificate speaks for that host: by one of its DNS names or, only when it has none, by its common name.
// Neither of them: seDistinguishedNameNotFound.
bool IsIssuedForHost(const TQsCertificate& certificate, std::string_view hostName);
// Label by label, each of the certificate's as a mask: "*" stands for one label or a part of it, never for two.
bool HostMatches(std::string_view hostName, std::string_view certificateName);
std::vector<std::string_view> SplitHostName(std::string_view name);  // into its labels; empty ones do not count
bool LabelMatches(std::string_view label, std::string_view mask);
