#include "http/Settings.h"

#include <array>

#include "runtime/Error.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

TQsVersion TQsVersion::Parse(std::string_view text) {
    constexpr int largest = 134217727;
    const auto parts = SplitText(text, ".");
    std::array<int, 4> numbers{0, 0, -1, -1};
    bool isValid = parts.size() >= 2 && parts.size() <= numbers.size();
    for (std::size_t i = 0; isValid && i < parts.size(); ++i) {
        const auto number = parts[i].empty() ? 0 : TryParseDecimal<int>(parts[i]).value_or(-1);
        isValid = number >= 0 && number <= largest;
        numbers[i] = number;
    }
    if (!isValid) throw EConvertError("Invalid version format");
    return {numbers[0], numbers[1], numbers[2], numbers[3]};
}

TQsWebProxy ToWebProxy(const TProxyOptions& options) {
    return {.Address = options.Hostname,
            .Port = options.Port,
            .SocksVersion = options.SocksVersion,
            .Credentials = {.UserName = options.Username, .Password = options.Password},
            .UseSystemSettings = options.UseSystemSettings};
}

std::string TQsVersion::ToText() const {
    std::string text = std::to_string(Major) + "." + std::to_string(Minor);
    if (Build >= 0) text += "." + std::to_string(Build);
    if (Revision >= 0) text += "." + std::to_string(Revision);
    return text;
}
