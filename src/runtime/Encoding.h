#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

// A client encoding other than UTF-8. Objects live for ever and may be used from any thread.
class Encoding {
public:
    enum class Unmappable { Raise, QuestionMark };

    // By Windows code page number; NotSupportedException when it is unknown.
    static const Encoding& GetEncoding(int codePage);

    // Stands for an encoding that the driver does not know: only ASCII characters convert.
    static const Encoding& GetUnknown();

    Encoding(const Encoding&) = delete;
    Encoding& operator=(const Encoding&) = delete;

    // UTF-8 text can be taken as it is, without a call of Encode or Decode.
    bool IsUtf8() const { return isUtf8_; }
    int CodePage() const { return codePage_; }

    // From UTF-8. Raise: a character that this encoding cannot carry is an EConvertError.
    std::string Encode(std::string_view text, Unmappable rule = Unmappable::Raise) const;
    // To UTF-8. Raise: bytes that do not decode are an EConvertError.
    std::string Decode(std::span<const std::byte> bytes, Unmappable rule = Unmappable::QuestionMark) const;

private:
    Encoding(int codePage, std::string name);
    [[noreturn]] void Raise(const std::string& what) const;
    std::optional<std::string> TryEncode(std::string_view text) const;

    int codePage_;
    std::string name_;  // as iconv knows it
    bool isUtf8_;
    bool keepsAscii_ = false;  // plain ASCII text has the same bytes
};
