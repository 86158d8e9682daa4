#include "net/UrlAuthority.h"

#include "runtime/Bytes.h"
#include "runtime/Text.h"

// A "%" without two digits stands for itself.
static std::string DecodePercent(std::string_view text) {
    std::string plain;
    while (!text.empty()) {
        std::byte code{};
        const bool isCode = text.starts_with('%') && text.size() > 2 && DecodeHex(text.substr(1, 2), {&code, 1}) == 1;
        plain += isCode ? static_cast<char>(code) : text.front();
        text.remove_prefix(isCode ? 3 : 1);
    }
    return plain;
}

UrlAuthority UrlAuthority::Parse(std::string_view text) {
    UrlAuthority parsed;
    if (const auto at = text.rfind('@'); at != text.npos) {  // people write the others as they are
        std::string_view login = text.substr(0, at);
        parsed.User = DecodePercent(FetchToken(login, ":"));
        parsed.Password = DecodePercent(login);
        text.remove_prefix(at + 1);
    }
    if (text.starts_with('[') && text.find(']') != text.npos) {
        text.remove_prefix(1);
        parsed.Host = FetchToken(text, "]");
    } else {
        parsed.Host = text.substr(0, text.find(':'));
        text.remove_prefix(parsed.Host.size());
    }
    parsed.PortText = text;
    return parsed;
}

std::string UrlAuthority::HostText() const { return Host.find(':') == Host.npos ? Host : "[" + Host + "]"; }
