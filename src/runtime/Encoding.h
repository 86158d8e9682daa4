#pragma once

#include <span>
#include <string>
#include <string_view>

// A client encoding other than UTF-8. Objects live for ever and may be used from any thread.
class Encoding {
public:
    enum class Unmappable { Raise, QuestionMark };

    // By Windows code page number; NotSupportedException when it is unknown.
    static const Encoding& GetEncoding(int codePage);

    Encoding(const Encoding&) = delete;
    Encoding& operator=(const Encoding&) = delete;

    // Then take the text as it is, without a call.
    bool IsUtf8() const { return isUtf8_; }
    int CodePage() const { return codePage_; }

    // From UTF-8. Raise: a character that this encoding cannot carry is an EConvertError.
    std::string Encode(std::string_view text, Unmappable rule = Unmappable::Raise) const;
    // To UTF-8; a byte that does not decode gives "?".
    std::string Decode(std::span<const std::byte> bytes) const;

private:
    Encoding(int codePage, std::string name);

    int codePage_;
    std::string name_;  // as iconv knows it
    bool isUtf8_;
    bool keepsAscii_ = false;  // plain ASCII text has the same bytes
};
