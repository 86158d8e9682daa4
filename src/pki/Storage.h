#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "pki/CertificateChain.h"
#include "pki/Key.h"

enum class TQsItemKind : std::uint8_t { ikKey, ikPrivateKey, ikCertificate, ikCRL };

// Keys, certificates and revocation lists under names. Any thread may use it.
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

    virtual TQsCertificate::Ptr FindCertificate(std::string_view name) const = 0;  // nullptr: none
    virtual void AddCertificate(const std::string& name, TQsCertificate::Ptr certificate, bool replace = false) = 0;
    virtual std::vector<TQsCertificate::Ptr> GetCertificates() const = 0;
    std::vector<TQsCertificate::Ptr> FindBySubject(const TQsDistinguishedName& subject) const override;

    virtual void AddCRL(TQsCRL::Ptr crl) = 0;  // under a name that its content gives it

    virtual std::vector<std::string> GetNames(TQsItemKind kind) const = 0;  // sorted
    virtual bool DeleteItem(TQsItemKind kind, std::string_view name) = 0;   // whether there was one
    void Clear();                                                           // deletes everything
};

class TQsMemoryStorage : public TQsStorage {
public:
    std::optional<TQsKey> FindKey(std::string_view name) const override;
    std::optional<TQsKey> FindPrivateKey(std::string_view name) const override;
    std::optional<TQsKey> FindPrivateKeyOf(const TQsKey& publicKey) const override;
    void AddKey(const std::string& name, const TQsKey& key, bool replace = false) override;

    TQsCertificate::Ptr FindCertificate(std::string_view name) const override;
    void AddCertificate(const std::string& name, TQsCertificate::Ptr certificate, bool replace = false) override;
    std::vector<TQsCertificate::Ptr> GetCertificates() const override;
    void AddCRL(TQsCRL::Ptr crl) override;
    std::vector<TQsCRL::Ptr> GetCRLs() const override;

    std::vector<std::string> GetNames(TQsItemKind kind) const override;
    bool DeleteItem(TQsItemKind kind, std::string_view name) override;

private:
    template <class T> using Names = std::map<std::string, T, std::less<>>;
    template <class T> static std::optional<T> Find(const Names<T>& items, std::string_view name);
    template <class Self, class Action> static auto WithItems(Self& self, TQsItemKind kind, Action action);

    // All storages have one lock, for the members below.
    Names<TQsKey> keys_, privateKeys_;
    Names<TQsCertificate::Ptr> certificates_;
    Names<TQsCRL::Ptr> crls_;
};

// One file for each item of a folder, which other processes may use at the same time; only private keys stay in memory. A key is
// one line as SSH writes it, in "name.pub"; a certificate is PEM, in "name.crt", where several may stand; a revocation list is in
// "name.crl". Bytes of a name that could lead out of the folder are written as %2F. What cannot be written or read raises
// EFileError: a key that was there is never taken for an unknown one.
class TQsFileStorage final : public TQsMemoryStorage {
public:
    explicit TQsFileStorage(std::string_view path = ".", std::string certificateExt = "crt");

    const std::string& GetPath() const { return path_; }
    std::string GetKeyFile(std::string_view name) const;  // where a public key is, or would be

    std::optional<TQsKey> FindKey(std::string_view name) const override;
    void AddKey(const std::string& name, const TQsKey& key, bool replace = false) override;

    TQsCertificate::Ptr FindCertificate(std::string_view name) const override;  // the first of the file
    void AddCertificate(const std::string& name, TQsCertificate::Ptr certificate, bool replace = false) override;
    std::vector<TQsCertificate::Ptr> GetCertificates() const override;
    void AddCRL(TQsCRL::Ptr crl) override;
    std::vector<TQsCRL::Ptr> GetCRLs() const override;

    std::vector<std::string> GetNames(TQsItemKind kind) const override;
    bool DeleteItem(TQsItemKind kind, std::string_view name) override;

private:
    std::string ExtensionOf(TQsItemKind kind) const;
    std::string FileName(std::string_view name, std::string_view extension) const;
    std::vector<std::string> ListFiles(std::string_view extension) const;

    std::string path_, certificateExt_;
};
