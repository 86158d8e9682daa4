#include "net/UrlAuthority.h"

#include <charconv>

#include "runtime/Text.h"

// A "%" without two digits stands for itself.
static std::string DecodePercent(std::string_view text) {
    std::string plain;
    while (!text.empty()) {
        char next = text.front();
        std::size_t size = 1;
        if (next == '%' && text.size() > 2) {
            unsigned char code = 0;
            const char* const end = text.data() + 3;
            if (std::from_chars(text.data() + 1, end, code, 16).ptr == end) {
                next = static_cast<char>(code);
                size = 3;
            }
        }
        plain += next;
        text.remove_prefix(size);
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
