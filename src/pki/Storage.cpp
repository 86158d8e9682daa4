/*
 * Stores keys, certificates and revocation lists under names, either in memory or as files in one
 * folder. TQsMemoryStorage guards its maps with one mutex for the process and hands out copies.
 * TQsFileStorage keeps public keys, certificates and lists as files that are read again on
 * request, and leaves private keys to the memory storage it is built on. A name becomes a path
 * through EncodeName and FileName, and GetNames turns file names back with DecodeName.
 */
#include "pki/Storage.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <ranges>

#include "crypto/Base64.h"
#include "crypto/QsError.h"
#include "crypto/hash/Hash.h"
#include "pki/File.h"
#include "pki/SshKey.h"
#include "runtime/Sync.h"
#include "runtime/Text.h"

namespace {

void CheckName(std::string_view name) {
    if (name.empty()) throw EQsError(TQsErrorCode::seNullName);
}

// The callers hold the lock. try_emplace leaves an existing entry as it is, so without replace the
// old item survives the exception.
template <class Map, class T> void Insert(Map& map, const std::string& name, const T& item, bool replace) {
    CheckName(name);
    if (!map.try_emplace(name, item).second) {
        if (!replace) throw EQsError(TQsErrorCode::seDuplicateObjName);
        map.at(name) = item;
    }
}

// Names as they may stand in a folder. "%" introduces what was changed, so that the name comes back.
constexpr std::string_view Digits = "0123456789ABCDEF";

// Encoding and decoding both ask this function and must get the same answers, or names would not
// come back. The unsigned code matters: where char is signed, bytes from 0x80 up are negative and
// would count as less than a space. A dot is changed at the start alone, which rules out "." and
// ".." as well as hidden files.
bool IsChanged(char c, bool isFirst) {
    const auto code = static_cast<unsigned char>(c);
    return code <= ' ' || c == '/' || c == '%' || code == 0x7F || (c == '.' && isFirst);
}

std::string EncodeName(std::string_view name) {
    std::string text;
    for (const char c : name) {
        // text is empty just for the first character, as each one adds something. The name ".a/b"
        // becomes "%2Ea%2Fb".
        if (IsChanged(c, text.empty())) {
            const auto code = static_cast<unsigned char>(c);
            text += {'%', Digits[code >> 4], Digits[code & 15]};
        } else {
            text += c;
        }
    }
    return text;
}

std::string DecodeName(std::string_view text) {
    std::string name;
    while (!text.empty()) {
        std::byte code;
        // Undoes what EncodeName would have written and leaves other uses of "%" alone. "%41"
        // stays, because "A" needs no change, and so does "a%2Eb", because its dot is not the
        // first character.
        if (text[0] == '%' && text.size() > 2 && DecodeHex(text.substr(1, 2), {&code, 1}) == 1 &&
            IsChanged(static_cast<char>(code), name.empty())) {
            name += static_cast<char>(code);
            text.remove_prefix(3);
        } else {
            name += text[0];
            text.remove_prefix(1);
        }
    }
    return name;
}

// Nothing when there is no such file. Everything else that keeps it from being read is an error, like a link that leads nowhere.
std::optional<SecretBytes> ReadIfExists(const std::string& fileName) {
    try {
        return ReadFile(fileName);
    } catch (const EFileError& error) {
        // Taking the error code keeps is_symlink from throwing a different exception inside this
        // handler.
        std::error_code isGone;
        if (error.SystemError == ENOENT && !std::filesystem::is_symlink(fileName, isGone)) return std::nullopt;
        throw;
    }
}

std::string ToPem(const TQsCertificate& certificate) {
    const std::string base64 = TBase64::Encode(certificate.GetRawData());
    std::string text = "-----BEGIN CERTIFICATE-----\n";
    for (std::size_t i = 0; i < base64.size(); i += 64) text += base64.substr(i, 64) + "\n";
    return text + "-----END CERTIFICATE-----\n";
}

// The same list gets the same name.
std::string NameOf(const TQsCRL& crl) {
    constexpr std::size_t enough = 16;
    // Takes 32 of the 64 hex digits, which stand for 16 bytes of the digest.
    return BytesToHex(THash_SHA2_256().ComputeHash(crl.GetRawData())).substr(0, 2 * enough);
}

constexpr std::string_view KeyExt = "pub", CrlExt = "crl";

}  // namespace

std::vector<TQsCertificate::Ptr> TQsStorage::FindBySubject(const TQsDistinguishedName& subject) const {
    auto found = GetCertificates();
    std::erase_if(found, [&](const auto& certificate) { return !certificate->GetSubjectName().Equals(subject); });
    return found;
}

void TQsStorage::Clear() {
    using enum TQsItemKind;
    // GetNames returns a list of its own, so deleting items does not disturb the loop.
    for (const auto kind : {ikKey, ikPrivateKey, ikCertificate, ikCRL})
        for (const std::string& name : GetNames(kind)) DeleteItem(kind, name);
}

// Returns a copy made under the lock, so the result stays valid when another thread replaces or
// deletes the entry.
template <class T> std::optional<T> TQsMemoryStorage::Find(const Names<T>& items, std::string_view name) {
    const std::scoped_lock lock(ProcessMutex<TQsMemoryStorage>());
    const auto found = items.find(name);
    return found == items.end() ? std::nullopt : std::optional(found->second);
}
std::optional<TQsKey> TQsMemoryStorage::FindKey(std::string_view name) const { return Find(keys_, name); }
std::optional<TQsKey> TQsMemoryStorage::FindPrivateKey(std::string_view name) const { return Find(privateKeys_, name); }
TQsCertificate::Ptr TQsMemoryStorage::FindCertificate(std::string_view name) const {
    return Find(certificates_, name).value_or(nullptr);
}

std::optional<TQsKey> TQsMemoryStorage::FindPrivateKeyOf(const TQsKey& publicKey) const {
    if (!publicKey.IsReady()) return std::nullopt;
    const std::scoped_lock lock(ProcessMutex<TQsMemoryStorage>());
    const auto found =
        std::ranges::find_if(privateKeys_, [&](const auto& entry) { return entry.second.EqualsPublic(publicKey); });
    return found == privateKeys_.end() ? std::nullopt : std::optional(found->second);
}

void TQsMemoryStorage::AddKey(const std::string& name, const TQsKey& key, bool replace) {
    const std::scoped_lock lock(ProcessMutex<TQsMemoryStorage>());
    // Private and public keys have separate maps, so one name can stand for both halves of a pair.
    Insert(key.GetIsPrivate() ? privateKeys_ : keys_, name, key, replace);
}

void TQsMemoryStorage::AddCertificate(const std::string& name, TQsCertificate::Ptr certificate, bool replace) {
    const std::scoped_lock lock(ProcessMutex<TQsMemoryStorage>());
    Insert(certificates_, name, certificate, replace);
}

std::vector<TQsCertificate::Ptr> TQsMemoryStorage::GetCertificates() const {
    const std::scoped_lock lock(ProcessMutex<TQsMemoryStorage>());
    const auto certificates = std::views::values(certificates_);
    // The view refers to the map, so it is copied into a vector before the lock is released.
    return {certificates.begin(), certificates.end()};
}

void TQsMemoryStorage::AddCRL(TQsCRL::Ptr crl) {
    const std::scoped_lock lock(ProcessMutex<TQsMemoryStorage>());
    // The name has to be computed before crl is moved from. Adding the same list again replaces
    // the entry instead of making a second one.
    const std::string name = NameOf(*crl);
    crls_.insert_or_assign(name, std::move(crl));
}

std::vector<TQsCRL::Ptr> TQsMemoryStorage::GetCRLs() const {
    const std::scoped_lock lock(ProcessMutex<TQsMemoryStorage>());
    const auto crls = std::views::values(crls_);
    return {crls.begin(), crls.end()};
}

// Picks the map for a kind and runs the action on it while the lock is held. Self is const for
// GetNames and not for DeleteItem, so one function serves both. The action must return the same
// type for each map.
template <class Self, class Action> auto TQsMemoryStorage::WithItems(Self& self, TQsItemKind kind, Action action) {
    const std::scoped_lock lock(ProcessMutex<TQsMemoryStorage>());
    switch (kind) {
        case TQsItemKind::ikKey:
            return action(self.keys_);
        case TQsItemKind::ikPrivateKey:
            return action(self.privateKeys_);
        case TQsItemKind::ikCertificate:
            return action(self.certificates_);
        case TQsItemKind::ikCRL:
            break;
    }
    return action(self.crls_);
}

std::vector<std::string> TQsMemoryStorage::GetNames(TQsItemKind kind) const {
    return WithItems(*this, kind, [](const auto& items) {
        const auto names = std::views::keys(items);
        return std::vector<std::string>(names.begin(), names.end());
    });
}

bool TQsMemoryStorage::DeleteItem(TQsItemKind kind, std::string_view name) {
    return WithItems(*this, kind, [&](auto& items) {
        const auto found = items.find(name);
        if (found == items.end()) return false;
        items.erase(found);
        return true;
    });
}

TQsFileStorage::TQsFileStorage(std::string_view path, std::string certificateExt)
    : path_(Trim(path)), certificateExt_(std::move(certificateExt)) {
    // An empty extension means "stays in memory" to GetNames and DeleteItem, so with one they
    // would look for certificates in the wrong place.
    if (certificateExt_.empty()) throw EQsError(TQsErrorCode::seEmptyFileExtension);
}

// Gives the path to use for a name, whether or not the file exists. For "my key" and "pub" that is
// "my%20key.pub" if it is there, else "my key.pub" if that one is there, else the first again, for
// a new file.
std::string TQsFileStorage::FileName(std::string_view name, std::string_view extension) const {
    CheckName(name);
    const auto fileOf = [&](std::string_view start) {
        return (path_.empty() ? "" : path_ + "/") + std::string(start) + "." + std::string(extension);
    };
    const std::string own = fileOf(EncodeName(name));
    // People name their files as they like.
    const bool isPlain = name[0] != '.' && name.find_first_of(std::string_view("/\0", 2)) == name.npos;
    // A name with a slash or a leading dot is not tried as it stands, since it could lead out of
    // the folder or to a hidden file. A zero byte would cut the path short.
    if (!isPlain || ::access(own.c_str(), F_OK) == 0) return own;
    const std::string theirs = fileOf(name);
    return ::access(theirs.c_str(), F_OK) == 0 ? theirs : own;
}

std::vector<std::string> TQsFileStorage::ListFiles(std::string_view extension) const {
    std::vector<std::string> files;
    std::error_code error;
    const std::string ending = "." + std::string(extension);
    // With the error code neither the constructor nor increment throws; a failure ends the loop
    // and is looked at behind it.
    for (std::filesystem::directory_iterator entry(path_.empty() ? "." : path_, error), end; !error && entry != end;
         entry.increment(error)) {
        const std::string file = entry->path().filename();
        // Longer than the ending, so that a file called just ".pub", which would have an empty
        // name, is left out.
        if (file.size() > ending.size() && file.ends_with(ending)) files.push_back(entry->path());
    }
    // A folder that does not exist counts as an empty one.
    if (error && error != std::errc::no_such_file_or_directory) throw EFileError("list", path_, error.value());
    // A directory is listed in no particular order; sorting makes the results repeatable.
    std::ranges::sort(files);
    return files;
}

std::string TQsFileStorage::GetKeyFile(std::string_view name) const { return FileName(name, KeyExt); }

std::optional<TQsKey> TQsFileStorage::FindKey(std::string_view name) const {
    const std::string fileName = GetKeyFile(name);
    const auto text = ReadIfExists(fileName);
    if (!text) return std::nullopt;
    return UseFile(fileName, [&] { return ImportSSHPublicKey(AsText(*text)); });
}

void TQsFileStorage::AddKey(const std::string& name, const TQsKey& key, bool replace) {
    // Private keys are not written to the folder, so they last as long as this object.
    if (key.GetIsPrivate()) return TQsMemoryStorage::AddKey(name, key, replace);
    if (!WriteFile(GetKeyFile(name), AsBytes(ExportSSHPublicKey(key)), replace)) throw EQsError(TQsErrorCode::seDuplicateObjName);
}

TQsCertificate::Ptr TQsFileStorage::FindCertificate(std::string_view name) const {
    const auto data = ReadIfExists(FileName(name, certificateExt_));
    // With several certificates in one file the name stands for the first, whereas GetCertificates
    // returns the others too.
    return data ? TQsCertificate::ImportAll(*data).front() : nullptr;
}

void TQsFileStorage::AddCertificate(const std::string& name, TQsCertificate::Ptr certificate, bool replace) {
    const std::string fileName = FileName(name, certificateExt_);
    if (!WriteFile(fileName, AsBytes(ToPem(*certificate)), replace)) throw EQsError(TQsErrorCode::seDuplicateObjName);
}

std::vector<TQsCertificate::Ptr> TQsFileStorage::GetCertificates() const {
    std::vector<TQsCertificate::Ptr> certificates;
    for (const std::string& file : ListFiles(certificateExt_)) {
        // A file that was deleted after the listing is passed over.
        if (const auto data = ReadIfExists(file))
            std::ranges::move(TQsCertificate::ImportAll(*data), std::back_inserter(certificates));
    }
    return certificates;
}

// The name comes from the content, so replacing a file here puts the same list in its place.
void TQsFileStorage::AddCRL(TQsCRL::Ptr crl) { WriteFile(FileName(NameOf(*crl), CrlExt), crl->GetRawData(), true); }

std::vector<TQsCRL::Ptr> TQsFileStorage::GetCRLs() const {
    std::vector<TQsCRL::Ptr> crls;
    for (const std::string& file : ListFiles(CrlExt)) {
        if (const auto data = ReadIfExists(file)) crls.push_back(TQsCRL::Import(*data));
    }
    return crls;
}

// Empty for what stays in memory.
std::string TQsFileStorage::ExtensionOf(TQsItemKind kind) const {
    switch (kind) {
        case TQsItemKind::ikKey:
            return std::string(KeyExt);
        case TQsItemKind::ikCertificate:
            return certificateExt_;
        case TQsItemKind::ikCRL:
            return std::string(CrlExt);
        case TQsItemKind::ikPrivateKey:
            break;
    }
    return {};
}

std::vector<std::string> TQsFileStorage::GetNames(TQsItemKind kind) const {
    const std::string extension = ExtensionOf(kind);
    if (extension.empty()) return TQsMemoryStorage::GetNames(kind);
    std::vector<std::string> names;
    for (const std::string& path : ListFiles(extension)) {
        const std::string file = std::filesystem::path(path).filename();
        // Cuts off the extension and its dot: "a%2Fb.pub" has 9 characters, 9 - 3 - 1 leaves
        // "a%2Fb", and that is decoded to "a/b".
        names.push_back(DecodeName(std::string_view(file).substr(0, file.size() - extension.size() - 1)));
    }
    // ListFiles sorted the encoded names, and decoding can change the order: "a!" comes before
    // "a%20b", but "a b" comes before "a!".
    std::ranges::sort(names);
    return names;
}

bool TQsFileStorage::DeleteItem(TQsItemKind kind, std::string_view name) {
    const std::string extension = ExtensionOf(kind);
    if (extension.empty()) return TQsMemoryStorage::DeleteItem(kind, name);
    const std::string fileName = FileName(name, extension);
    // Deletes without asking first whether the file is there. ENOENT then means there was nothing
    // to delete and gives false, as in the memory storage; other failures raise EFileError.
    if (::unlink(fileName.c_str()) == 0) return true;
    if (errno != ENOENT) throw EFileError("delete", fileName, errno);
    return false;
}
