#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "pki/CertificateChain.h"
#include "pki/Key.h"

// Keys and certificates under names. Any thread may use it.
//
// Private keys have names of their own and stay in memory: a user's key never takes the place of a server's, and what a storage
// writes down is public.
class TQsStorage : public TrustAnchors {
public:
    // The public key of that name, such as the one an SSH server is known by.
    virtual std::optional<TQsKey> FindKey(std::string_view name) const = 0;
    virtual std::optional<TQsKey> FindPrivateKey(std::string_view name) const = 0;
    // The private half of a public key, under whatever name.
    virtual std::optional<TQsKey> FindPrivateKeyOf(const TQsKey& publicKey) const = 0;
    // A name that is taken raises seDuplicateObjName, unless `replace` is set.
    virtual void AddKey(const std::string& name, const TQsKey& key, bool replace = false) = 0;
    virtual bool DeleteKey(std::string_view name) = 0;  // a public one; whether there was one
    virtual std::vector<std::string> GetKeyNames() const = 0;

    virtual TQsCertificate::Ptr FindCertificate(std::string_view name) const = 0;  // nullptr: none
    virtual void AddCertificate(const std::string& name, TQsCertificate::Ptr certificate, bool replace = false) = 0;
    virtual std::vector<TQsCertificate::Ptr> GetCertificates() const = 0;
    std::vector<TQsCertificate::Ptr> FindBySubject(const TQsDistinguishedName& subject) const override;

    // Revocation lists stay in memory and have no names.
    virtual void AddCRL(TQsCRL::Ptr crl) = 0;
};

class TQsMemoryStorage : public TQsStorage {
public:
    std::optional<TQsKey> FindKey(std::string_view name) const override;
    std::optional<TQsKey> FindPrivateKey(std::string_view name) const override;
    std::optional<TQsKey> FindPrivateKeyOf(const TQsKey& publicKey) const override;
    void AddKey(const std::string& name, const TQsKey& key, bool replace = false) override;
    bool DeleteKey(std::string_view name) override;
    std::vector<std::string> GetKeyNames() const override;

    TQsCertificate::Ptr FindCertificate(std::string_view name) const override;
    void AddCertificate(const std::string& name, TQsCertificate::Ptr certificate, bool replace = false) override;
    std::vector<TQsCertificate::Ptr> GetCertificates() const override;
    void AddCRL(TQsCRL::Ptr crl) override;
    std::vector<TQsCRL::Ptr> GetCRLs() const override;

private:
    template <class T> using Names = std::map<std::string, T, std::less<>>;

    // All storages have one lock, for the members below.
    Names<TQsKey> keys_, privateKeys_;
    Names<TQsCertificate::Ptr> certificates_;
    std::vector<TQsCRL::Ptr> crls_;
};

// One file for each public key and certificate of a folder, which other processes may use at the same time. A key is one line as
// SSH writes it, in "name.pub"; a certificate is PEM, in "name.crt". Bytes of a name that could lead out of the folder are
// written as %2F. What cannot be written or read raises EFileError: a key that was there is never taken for an unknown one.
class TQsFileStorage final : public TQsMemoryStorage {
public:
    explicit TQsFileStorage(std::string_view path = ".", std::string certificateExt = "crt");

    const std::string& GetPath() const { return path_; }

    std::optional<TQsKey> FindKey(std::string_view name) const override;
    void AddKey(const std::string& name, const TQsKey& key, bool replace = false) override;
    bool DeleteKey(std::string_view name) override;
    std::vector<std::string> GetKeyNames() const override;

    TQsCertificate::Ptr FindCertificate(std::string_view name) const override;
    void AddCertificate(const std::string& name, TQsCertificate::Ptr certificate, bool replace = false) override;
    std::vector<TQsCertificate::Ptr> GetCertificates() const override;

private:
    std::string FileName(std::string_view name, std::string_view extension) const;
    std::vector<std::string> ListNames(std::string_view extension) const;

    std::string path_, certificateExt_;
};
