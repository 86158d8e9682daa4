/*
 * Finds the revocation list for an address in memory, then on disk, then through the caller's
 * download, and stops at the first one that is valid for the issuer now. A list from disk moves
 * into memory, a suitable one from the network goes to both places. The lock is held only while
 * the entries in memory are touched, not during file access or download. Both places drop their
 * oldest lists by the same count of room.
 */
#include "pki/CrlCache.h"

#include <algorithm>
#include <ctime>
#include <filesystem>

#include "crypto/CipherFactory.h"
#include "crypto/QsError.h"
#include "pki/File.h"
#include "runtime/Sync.h"

namespace {

// Small ones are not free, either.
std::uintmax_t RoomFor(std::uintmax_t size) { return std::max<std::uintmax_t>(size, 64 << 10); }

}  // namespace

TQsCRL::Ptr CrlCache::Obtain(const std::string& url, const TQsCertificate& issuer, const Download& download) {
    // The clock is read at each check, so a list that has expired since it was kept is passed over
    // and the next place is tried.
    const auto isValid = [&](const TQsCRL& list) { return list.IsValid(issuer, std::time(nullptr)); };

    if (!IsCRLAddressRead(url)) return nullptr;
    if (const auto list = Find(url); list && isValid(*list)) return list;
    // A file of ours is believed no more than what comes from the network.
    if (const auto list = Load(url); list && isValid(*list)) {
        Keep(url, list);
        return list;
    }

    Bytes content;
    try {
        content = download(url);
    } catch (const OperationCanceledException&) {
        // A cancelled operation must end the caller's work too, not look like an address that
        // failed.
        throw;
    } catch (const Exception&) {
        return nullptr;
    }
    const TQsCRL::Ptr list = TQsCRL::Import(content);
    // IsValid accepts a list without a next update at any later time; kept, it would never be
    // replaced by a newer one.
    if (list->GetNextUpdate() != 0 && list->IsAt(url) && isValid(*list)) {
        Keep(url, list);
        Save(url, *list);
    }
    return list;
}

TQsCRL::Ptr CrlCache::Find(const std::string& url) const {
    std::lock_guard lock(ProcessMutex<CrlCache>());
    const auto found = std::ranges::find(lists_, url, &Entry::Url);
    return found == lists_.end() ? nullptr : found->List;
}

void CrlCache::Keep(const std::string& url, const TQsCRL::Ptr& list) {
    std::lock_guard lock(ProcessMutex<CrlCache>());
    // Two threads may have downloaded the same list; this leaves one entry for each address and
    // makes it the newest.
    std::erase_if(lists_, [&](const Entry& entry) { return entry.Url == url; });
    lists_.push_back({url, list});
    std::uintmax_t size = 0;
    const auto isTooMuch = [&](const Entry& entry) {
        return (size += RoomFor(entry.Url.size() + entry.List->GetRawData().size())) > Capacity;
    };
    // Adds up from the newest backwards and drops the first entry that exceeds the capacity with
    // all older ones. With 30, 30 and 20 MiB, oldest first, the sums are 20, 50 and 80, so the
    // first entry goes. If all fit, base() is begin() and nothing is erased.
    lists_.erase(lists_.begin(), std::find_if(lists_.rbegin(), lists_.rend(), isTooMuch).base());
}

std::string CrlCache::GetFileName(const std::string& url) const {
    // A hash gives a name of fixed length without the slashes of the address, and the same one in
    // every process.
    const Bytes digest = CipherFactory::CreateHash(TQsHashAlgorithm::haSHA2_256)->ComputeHash(AsBytes(url));
    return folder_ + "/" + BytesToHex(digest) + ".crl";
}

TQsCRL::Ptr CrlCache::Load(const std::string& url) const {
    if (folder_.empty()) return nullptr;
    try {
        return TQsCRL::Import(ReadFile(GetFileName(url)));
    } catch (const Exception&) {
        return nullptr;
    }
}

// A folder that cannot be written to costs a download, no more.
void CrlCache::Save(const std::string& url, const TQsCRL& list) const {
    if (folder_.empty()) return;
    MakePrivateFolder(folder_);
    try {
        WriteFile(GetFileName(url), list.GetRawData(), true);
    } catch (const EFileError&) {
        // Then it is downloaded again.
    }
    RemoveOldFiles();
}

void CrlCache::RemoveOldFiles() const {
    struct File {
        std::filesystem::file_time_type Time;
        std::uintmax_t Size;
        std::filesystem::path Path;
    };
    std::vector<File> files;
    std::error_code ignored;  // other processes do the same
    for (std::filesystem::directory_iterator next(folder_, ignored), end; next != end; next.increment(ignored)) {
        const auto& path = next->path();
        // SHA-256 has 32 bytes, so 64 hex digits. Other files in the folder are left alone.
        const bool isOurs = path.extension() == ".crl" && path.stem().native().size() == 64;  // as GetFileName names them
        if (!isOurs || !next->is_regular_file(ignored)) continue;
        files.push_back({next->last_write_time(ignored), next->file_size(ignored), next->path()});
    }
    // Newest first, so that the sum below passes the capacity at the older files; from there on
    // each one is removed.
    std::ranges::sort(files, std::greater(), &File::Time);
    std::uintmax_t size = 0;
    for (const File& file : files) {
        if ((size += RoomFor(file.Size)) > Capacity) std::filesystem::remove(file.Path, ignored);
    }
}

CrlCache& SharedCrlCache() {
    static std::atomic<CrlCache*> cache;
    return MakeOnce(cache, [] {
        const std::string home = FindHome();
        // With an empty folder Load and Save return at once, and the cache lives in memory alone.
        return std::make_unique<CrlCache>(home.empty() ? "" : home + "/.cache/postgresql/crl");
    });
}
