#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "net/UrlAuthority.h"
#include "runtime/DateTime.h"
#include "runtime/Encoding.h"
#include "runtime/Text.h"

// The parts of an address. All but the login are as they stand in it.
struct HttpUrl : UrlAuthority {
    std::string Scheme;    // "https", or empty
    std::string Path;      // at least "/"
    std::string Query;     // with its "?"
    std::string Fragment;  // with its "#"

    bool IsSecure() const;       // https, wss
    int Port() const;            // of the scheme when there is none; EConvertError when it is no number
    std::string Origin() const;  // scheme, host and port: what credentials are for
};

// Text work for the protocol. Odd input never fails: what is missing is empty.
namespace TQsHttpParser {

HttpUrl ParseURL(std::string_view url);
// Where a link in the answer from `base` leads to.
std::string ResolveURL(const HttpUrl& base, std::string_view link);

std::pair<std::string, std::string> ParseHeaderLine(std::string_view line);  // the value is trimmed
std::vector<std::string> Split(std::string_view text, char delimiter);       // trimmed; nothing after a final delimiter

// Lists such as "keep-alive, Upgrade"; case does not matter.
bool ContainsToken(std::string_view token, std::string_view list);
// Puts a value in the place of a token, or at the end when the token is not there; an empty value removes it.
std::string ReplaceToken(std::string_view list, std::string_view token, std::string_view newValue);

// name=value, name="value, too": what follows the scheme in a challenge.
NameValues ParseParameters(std::string_view text);

// Adds what a "Set-Cookie" line says to cookies, each name=value. It takes the place of its namesake; one that has expired only
// removes it.
void StoreCookie(std::vector<std::string>& cookies, std::string_view line);

// As in forms: a blank is "+". What the encoding cannot express becomes "&#...;".
std::string UrlEncode(std::string_view text, const Encoding* encoding = nullptr);
std::string EncodeFormData(const NameValues& fields, const Encoding* encoding = nullptr);

}  // namespace TQsHttpParser

// Sun, 06 Nov 1994 08:49:37 GMT. The value is UTC.
std::string DateTimeToHttpDateStr(DateTime value);
// That form, the older ones with two-digit years or the time before the year, and month names of some other languages.
// The zone is ignored; a text that is no date gives 0.
DateTime HttpDateStrToDateTime(std::string_view text);
