#include "runtime/Encoding.h"

#include <iconv.h>

#include <cerrno>
#include <map>
#include <memory>

#include "runtime/Bytes.h"
#include "runtime/Error.h"
#include "runtime/Sync.h"
#include "runtime/Text.h"

namespace {

constexpr int Utf8 = 65001, Ascii = 20127, Utf16LE = 1200, Utf16BE = 1201;

std::string IconvName(int codePage) {
    switch (codePage) {
        case Utf8:
        case Ascii:
            return "UTF-8";
        case Utf16LE:
            return "UTF-16LE";
        case Utf16BE:
            return "UTF-16BE";
        case 936:
            return "GBK";
        case 949:
            return "UHC";
        case 950:
            return "BIG5";
        case 1361:
            return "JOHAB";
        case 20866:
            return "KOI8-R";
        case 21866:
            return "KOI8-U";
        case 20932:
        case 50220:
        case 50221:
        case 50222:
            return "EUC-JISX0213";
        case 51932:
            return "EUC-JP-MS";  // with the vendor characters that the server knows
        case 51936:
            return "EUC-CN";
        case 51949:
            return "EUC-KR";
        case 51950:
            return "EUC-TW";
        case 54936:
            return "GB18030";
    }
    if (codePage >= 28591 && codePage <= 28605) return "ISO-8859-" + std::to_string(codePage - 28590);
    return "CP" + std::to_string(codePage);
}

// One conversion from beginning to end: the system's converters keep state between calls. Opening and closing them takes a lock
// of the system that a forked child may inherit, so both happen under one of ours.
class Converter {
public:
    Converter(const char* to, const char* from) {
        const std::lock_guard lock(ProcessMutex<Encoding>());
        handle_ = iconv_open(to, from);
    }
    ~Converter() {
        if (!IsKnown()) return;
        const std::lock_guard lock(ProcessMutex<Encoding>());
        iconv_close(handle_);
    }
    Converter(const Converter&) = delete;
    Converter& operator=(const Converter&) = delete;

    bool IsKnown() const { return handle_ != reinterpret_cast<iconv_t>(-1); }

    // Takes from the front of the text what converts. What is left begins with a character that does not.
    void Convert(std::string_view& text, std::string& out) {
        char* from = const_cast<char*>(text.data());  // iconv does not write there
        std::size_t left = text.size();
        while (left > 0 && Step(&from, &left, out)) {
        }
        text.remove_prefix(text.size() - left);
    }

    // Some encodings hold a character back, to see whether the next one combines with it.
    void Finish(std::string& out) { Step(nullptr, nullptr, out); }

private:
    // False when it stopped at a character that does not convert.
    bool Step(char** from, std::size_t* left, std::string& out) {
        char buffer[1024];
        char* to = buffer;
        std::size_t room = sizeof buffer;
        const bool isDone = iconv(handle_, from, left, &to, &room) != static_cast<std::size_t>(-1);
        const bool isFull = !isDone && errno == E2BIG;
        out.append(buffer, to);
        return isDone || isFull;
    }

    iconv_t handle_;
};

// Never destroyed: threads may outlive the static objects.
using KnownEncodings = std::map<int, std::unique_ptr<const Encoding>>;
KnownEncodings& Known() {
    static std::atomic<KnownEncodings*> known;
    return MakeOnce(known, [] { return std::make_unique<KnownEncodings>(); });
}

}  // namespace

const Encoding& Encoding::GetEncoding(int codePage) {
    {
        const std::lock_guard lock(ProcessMutex<Encoding>());
        if (const auto found = Known().find(codePage); found != Known().end()) return *found->second;
    }
    std::unique_ptr<const Encoding> made(new Encoding(codePage, IconvName(codePage)));  // opens converters, which takes the lock
    const std::lock_guard lock(ProcessMutex<Encoding>());
    return *Known().try_emplace(codePage, std::move(made)).first->second;
}

const Encoding& Encoding::GetUnknown() {
    static std::atomic<const Encoding*> unknown;
    return MakeOnce(unknown, [] { return std::unique_ptr<const Encoding>(new Encoding(0, "ASCII")); });
}

Encoding::Encoding(int codePage, std::string name) : codePage_(codePage), name_(std::move(name)), isUtf8_(name_ == "UTF-8") {
    Converter converter("UTF-8", name_.c_str());
    if (!converter.IsKnown()) throw NotSupportedException("Unknown code page: " + std::to_string(codePage));

    std::string ascii;
    for (int c = 0; c < 128; ++c) ascii += static_cast<char>(c);
    std::string_view rest = ascii;
    std::string decoded;
    converter.Convert(rest, decoded);
    keepsAscii_ = decoded == ascii;
}

std::string Encoding::Encode(std::string_view text, Unmappable rule) const {
    if (isUtf8_ || (keepsAscii_ && IsAscii(text))) return std::string(text);
    if (const auto encoded = TryEncode(text)) return *encoded;
    std::string encoded;
    while (!text.empty()) {
        const std::string_view character = CutToCharacters(text, 1);
        text.remove_prefix(character.size());
        if (const auto code = TryEncode(character)) {
            encoded += *code;
        } else if (rule == Unmappable::Raise) {
            Raise("The character \"" + EncodeUtf8(DecodeUtf8(character)) + "\" does not exist");
        } else {
            encoded += TryEncode("?").value();
        }
    }
    return encoded;
}

// The system's converters take some characters for others that look alike, and a few for nothing. Decoding the result shows it.
std::optional<std::string> Encoding::TryEncode(std::string_view text) const {
    Converter converter(name_.c_str(), "UTF-8");
    std::string encoded;
    std::string_view rest = text;
    converter.Convert(rest, encoded);
    converter.Finish(encoded);
    if (!rest.empty() || Decode(AsBytes(encoded)) != text) return std::nullopt;
    return encoded;
}

std::string Encoding::Decode(std::span<const std::byte> bytes, Unmappable rule) const {
    std::string_view text = AsText(bytes);
    if (isUtf8_ || (keepsAscii_ && IsAscii(text))) return std::string(text);
    const std::size_t unit = codePage_ == Utf16LE || codePage_ == Utf16BE ? 2 : 1;
    Converter converter("UTF-8", name_.c_str());
    std::string decoded;
    // An odd byte at the end of UTF-16 is no character at all.
    while (converter.Convert(text, decoded), text.size() >= unit) {
        if (rule == Unmappable::Raise) Raise("A text holds a character that is unknown");
        text.remove_prefix(unit);
        converter.Finish(decoded);
        decoded += '?';
    }
    converter.Finish(decoded);
    return decoded;
}

void Encoding::Raise(const std::string& what) const {
    throw EConvertError(what + " in the encoding " + (codePage_ == 0 ? "of this session, of which only ASCII is known" : name_));
}
