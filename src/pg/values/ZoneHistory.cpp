#include "pg/values/ZoneHistory.h"

#include <limits>
#include <span>
#include <vector>

#include "runtime/BufferedFileStream.h"
#include "runtime/Bytes.h"
#include "runtime/Error.h"

namespace {

// A period lasts until the next one starts.
struct Period {
    std::int64_t Start;  // seconds since 1970, UTC
    int Offset;
    std::string Name;
};

// Empty when it cannot be read, as a folder.
std::string ReadAll(const std::string& path) {
    try {
        TBufferedFileStream file(path, TBufferedFileStream::Mode::Read, 0);
        std::string data(static_cast<std::size_t>(file.Seek(0, TBufferedFileStream::Origin::End)), '\0');
        file.Seek(0, TBufferedFileStream::Origin::Beginning);
        file.Read(std::as_writable_bytes(std::span(data)));
        return data;
    } catch (const Exception&) {
        return {};
    }
}

// Empty for an unknown zone.
std::vector<Period> ReadFile(const std::string& timeZone) {
    // The name comes from the server. It may be empty, or that of a folder such as America.
    const std::string data = timeZone.find("..") == timeZone.npos ? ReadAll("/usr/share/zoneinfo/" + timeZone) : "";
    std::string_view rest = data, starts, numbers, types, names;
    bool isWhole = data.starts_with("TZif");
    const auto take = [&](std::size_t size) {
        isWhole &= size <= rest.size();
        const auto part = rest.substr(0, size);
        rest.remove_prefix(part.size());
        return part;
    };
    // Everything is there twice. The second time its times have 64 bits.
    for (const std::size_t timeSize : {4, 8}) {
        const auto head = take(44);
        if (!isWhole) return {};
        const auto count = [&](std::size_t index) { return std::size_t{LoadBE<std::uint32_t>(head.data() + 20 + index * 4)}; };
        starts = take(count(3) * timeSize);
        numbers = take(count(3));
        types = take(count(4) * 6);
        names = take(count(5));
        take(count(2) * (timeSize + 4) + count(1) + count(0));
    }
    if (!isWhole) return {};

    std::vector<Period> periods;
    const auto add = [&](std::int64_t start, char number) {
        const auto type = types.substr(std::size_t{static_cast<std::uint8_t>(number)} * 6, 6);
        const auto name = names.substr(static_cast<std::uint8_t>(type.at(5)));
        periods.push_back({start, LoadBE<std::int32_t>(type.data()), std::string(name.substr(0, name.find('\0')))});
    };
    add(std::numeric_limits<std::int64_t>::min(), 0);
    for (std::size_t i = 0; i < numbers.size(); ++i) add(LoadBE<std::int64_t>(starts.data() + i * 8), numbers[i]);
    return periods;
}

}  // namespace

std::optional<int> FindOffset(const std::string& timeZone, std::string_view abbreviation, std::int64_t localTime) {
    thread_local std::string knownZone;
    thread_local std::vector<Period> periods;
    if (knownZone != timeZone) {
        periods = ReadFile(timeZone);
        knownZone = timeZone;
    }
    // The last one of that name that had begun by then. It need not last until then: for the future there is only a rule, by
    // which the last periods come again and again.
    const Period* found = nullptr;
    for (const auto& period : periods) {
        if (period.Name != abbreviation || localTime - period.Offset < period.Start) continue;
        // The clock was set back, but the time kept its name.
        const bool cameTwice = found && found->Offset != period.Offset && localTime - found->Offset < found[1].Start;
        if (cameTwice) return std::nullopt;
        found = &period;
    }
    return found ? std::optional(found->Offset) : std::nullopt;
}
