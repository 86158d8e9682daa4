#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "pki/Storage.h"

// The keys and certificates of a wallet that opens without a password. It is read when somebody first asks for something, and
// never written: adding to it raises seChangingReadOnlyStorage. After a failure the next look-up tries again.
class TSsoStorage : public TQsStorage {
public:
    std::optional<TQsKey> FindKey(std::string_view name) const override { return Wallet()->FindKey(name); }
    std::optional<TQsKey> FindPrivateKey(std::string_view name) const override { return Wallet()->FindPrivateKey(name); }
    std::optional<TQsKey> FindPrivateKeyOf(const TQsKey& key) const override { return Wallet()->FindPrivateKeyOf(key); }
    TQsCertificate::Ptr FindCertificate(std::string_view name) const override { return Wallet()->FindCertificate(name); }
    std::vector<TQsCertificate::Ptr> GetCertificates() const override { return Wallet()->GetCertificates(); }
    std::vector<TQsCRL::Ptr> GetCRLs() const override { return Wallet()->GetCRLs(); }
    std::vector<std::string> GetNames(TQsItemKind kind) const override { return Wallet()->GetNames(kind); }

    void AddKey(const std::string& name, const TQsKey& key, bool replace) override;
    void AddCertificate(const std::string& name, TQsCertificate::Ptr certificate, bool replace) override;
    void AddCRL(TQsCRL::Ptr crl) override;
    bool DeleteItem(TQsItemKind kind, std::string_view name) override;

    void ClearStorage();  // the wallet is read again when it is needed

protected:
    virtual void LoadWallet(TQsStorage& items) const = 0;

private:
    std::shared_ptr<const TQsStorage> Wallet() const;

    mutable std::mutex mutex_;
    mutable std::shared_ptr<const TQsStorage> wallet_;
};

// The wallet of a file, "cwallet.sso" unless something else is said. A path that begins with a dot counts from the folder in
// which the program was started. Change the settings only before other threads use the storage.
class TSsoFileStorage : public TSsoStorage {
public:
    static constexpr std::string_view DefaultFileName = "cwallet.sso";

    const std::string& GetPath() const { return path_; }
    const std::string& GetFileName() const { return fileName_; }
    void SetPath(std::string_view path);
    void SetFileName(std::string_view fileName);
    // A file when its last part has an extension, else a folder.
    void SetWalletLocation(std::string_view location);

protected:
    std::string GetFullName() const;
    void LoadWallet(TQsStorage& items) const override;

private:
    void Change(std::string& setting, std::string_view value);

    std::string path_ = ".", fileName_{DefaultFileName};
};
