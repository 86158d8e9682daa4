/*
 * Serves look-ups from a wallet file that is loaded on first use. Wallet() has LoadWallet fill a
 * memory storage under the mutex and hands it out as shared. A new path or file name drops that
 * copy through ClearStorage, while the methods that would add or delete just raise an error.
 */
#include "tunnel/SsoStorage.h"

#include <filesystem>

#include "crypto/QsError.h"
#include "pki/File.h"
#include "runtime/Text.h"

namespace {

// Taken once at program start, so a later change of folder doesn't move relative wallets. Empty on
// failure, which leaves such paths relative.
const std::string StartFolder = [] {
    std::error_code error;
    return std::filesystem::current_path(error).string();
}();

[[noreturn]] void RaiseReadOnly() { throw EQsError(TQsErrorCode::seChangingReadOnlyStorage); }

}  // namespace

void TSsoStorage::AddKey(const std::string&, const TQsKey&, bool) { RaiseReadOnly(); }
void TSsoStorage::AddCertificate(const std::string&, TQsCertificate::Ptr, bool) { RaiseReadOnly(); }
void TSsoStorage::AddCRL(TQsCRL::Ptr) { RaiseReadOnly(); }
bool TSsoStorage::DeleteItem(TQsItemKind, std::string_view) { RaiseReadOnly(); }

void TSsoStorage::ClearStorage() {
    const std::scoped_lock lock(mutex_);
    // A look-up already under way keeps the old wallet alive through its own pointer.
    wallet_ = nullptr;
}

std::shared_ptr<const TQsStorage> TSsoStorage::Wallet() const {
    const std::scoped_lock lock(mutex_);
    if (wallet_ == nullptr) {
        const auto items = std::make_shared<TQsMemoryStorage>();
        LoadWallet(*items);
        // Set last: if LoadWallet throws, no half-filled wallet stays behind.
        wallet_ = items;
    }
    return wallet_;
}

void TSsoFileStorage::Change(std::string& setting, std::string_view value) {
    if (setting == Trim(value)) return;
    setting = Trim(value);
    ClearStorage();
}

void TSsoFileStorage::SetPath(std::string_view path) { Change(path_, path); }
void TSsoFileStorage::SetFileName(std::string_view fileName) { Change(fileName_, fileName); }

void TSsoFileStorage::SetWalletLocation(std::string_view location) {
    const std::size_t nameStart = location.rfind('/') + 1;  // 0 without a folder
    const std::string_view name = location.substr(nameStart);
    const std::size_t dot = name.rfind('.');
    // "/w/my.sso" gives "/w/" and "my.sso"; "/w", "." and "x." count as folders.
    const bool isFile = dot != name.npos && dot + 1 < name.size();
    path_ = isFile ? location.substr(0, nameStart) : location;
    fileName_ = isFile ? name : DefaultFileName;
    ClearStorage();
}

std::string TSsoFileStorage::GetFullName() const {
    std::string name = path_;
    // With "/srv" as start folder, "." gives "/srv/./cwallet.sso".
    if (name.starts_with('.') && !StartFolder.empty()) name = StartFolder + "/" + name;
    if (!name.empty() && !name.ends_with('/')) name += '/';
    return name + fileName_;
}

// The header of a wallet hides the password of what follows. How it does that is not published, so every wallet is refused.
void TSsoFileStorage::LoadWallet(TQsStorage&) const {
    ReadFile(GetFullName());
    throw EQsError(TQsErrorCode::sePKCS12DataBroken);
}
