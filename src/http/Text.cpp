#include "http/Text.h"

#include <fmt/printf.h>

#include <algorithm>
#include <array>
#include <ctime>

#include "runtime/Error.h"
#include "runtime/Number.h"

// Addresses

namespace {

constexpr std::pair<std::string_view, int> schemePorts[]{
    {"http", 80},  {"https", 443}, {"ws", 80},      {"wss", 443},   {"ftp", 21},    {"telnet", 23},
    {"smtp", 25},  {"whois", 43},  {"whois++", 63}, {"gopher", 70}, {"pop3", 110},  {"nntp", 119},
    {"news", 119}, {"imap2", 143}, {"irc", 194},    {"wais", 210},  {"imap3", 220}, {"ldap", 389}};

bool IsSchemeCharacter(char c) { return IsDigit(c) || IsLetter(c) || c == '+' || c == '-' || c == '.'; }

// What stands before ":/"; a port follows its colon directly.
std::string_view SchemeOf(std::string_view url) {
    const auto end = std::ranges::find_if_not(url, IsSchemeCharacter) - url.begin();
    return end > 0 && url.substr(end).starts_with(":/") ? url.substr(0, end) : std::string_view();
}

// Cuts the text from the first delimiter on, the delimiter included.
std::string_view CutFrom(std::string_view& text, std::string_view delimiters) {
    const auto start = std::min(text.find_first_of(delimiters), text.size());
    const std::string_view cut = text.substr(start);
    text = text.substr(0, start);
    return cut;
}

// What "." and ".." in a path stand for. It begins with "/".
std::string FollowDots(std::string_view path) {
    std::string followed;
    while (!path.empty()) {
        const std::string_view step = path.substr(0, path.find('/', 1));
        path.remove_prefix(step.size());
        const bool isUp = step == "/..";
        if (isUp) followed.resize(followed.empty() ? 0 : followed.rfind('/'));
        if (!isUp && step != "/.") {
            followed += step;
        } else if (path.empty()) {
            followed += '/';
        }
    }
    return followed;
}

}  // namespace

bool HttpUrl::IsSecure() const { return EqualsNoCase(Scheme, "https") || EqualsNoCase(Scheme, "wss"); }

int HttpUrl::Port() const {
    if (PortText.size() > 1) {
        const auto port = TryParseDecimal<std::uint16_t>(std::string_view(PortText).substr(1));
        if (!port) throw EConvertError("The port of an address is no number");  // but perhaps a password
        return *port;
    }
    for (const auto& [scheme, port] : schemePorts) {
        if (EqualsNoCase(scheme, Scheme)) return port;
    }
    return 80;
}

std::string HttpUrl::Origin() const { return LowerAscii((IsSecure() ? "s:" : ":") + Host) + ":" + std::to_string(Port()); }

HttpUrl TQsHttpParser::ParseURL(std::string_view text) {
    const std::string_view scheme = SchemeOf(text);
    if (!scheme.empty()) text.remove_prefix(scheme.size() + 1);
    const std::string_view fragment = CutFrom(text, "#"), query = CutFrom(text, "?");
    if (text.starts_with("//")) text.remove_prefix(2);
    const std::string_view path = CutFrom(text, "/");
    return {UrlAuthority::Parse(text), std::string(scheme), path.empty() ? "/" : std::string(path), std::string(query),
            std::string(fragment)};
}

std::string TQsHttpParser::ResolveURL(const HttpUrl& base, std::string_view link) {
    if (!SchemeOf(link).empty()) return std::string(link);
    const std::string scheme = base.Scheme.empty() ? "http" : base.Scheme;
    if (link.starts_with("//")) return scheme + ":" + std::string(link);
    const std::string site = scheme + "://" + base.HostText() + base.PortText;
    const std::string rest(CutFrom(link, "?#"));
    if (link.empty()) return site + base.Path + (rest.starts_with('?') ? "" : base.Query) + rest;
    std::string path(link);
    if (!link.starts_with('/')) path.insert(0, base.Path, 0, base.Path.rfind('/') + 1);
    return site + FollowDots(path) + rest;
}

// Header lines

std::pair<std::string, std::string> TQsHttpParser::ParseHeaderLine(std::string_view line) {
    std::string name(FetchToken(line, ":"));
    return {std::move(name), std::string(Trim(line))};
}

std::vector<std::string> TQsHttpParser::Split(std::string_view text, char delimiter) {
    std::vector<std::string> pieces;
    while (!text.empty()) pieces.emplace_back(Trim(FetchToken(text, {&delimiter, 1})));
    return pieces;
}

bool TQsHttpParser::ContainsToken(std::string_view token, std::string_view list) {
    while (!list.empty()) {
        if (EqualsNoCase(Trim(FetchToken(list, ",")), token)) return true;
    }
    return false;
}

std::string TQsHttpParser::ReplaceToken(std::string_view list, std::string_view token, std::string_view newValue) {
    std::string replaced;
    const auto add = [&](std::string_view piece) {
        if (!piece.empty()) AddToList(replaced, piece);
    };
    bool found = false;
    while (!list.empty()) {
        const std::string_view piece = Trim(FetchToken(list, ","));
        const bool isToken = !found && EqualsNoCase(piece, token);
        add(isToken ? newValue : piece);
        found |= isToken;
    }
    if (!found) add(newValue);
    return replaced;
}

NameValues TQsHttpParser::ParseParameters(std::string_view text) {
    const auto unquote = [](std::string_view part) {
        part = Trim(part);
        if (part.starts_with('"')) part.remove_prefix(1);
        if (part.ends_with('"')) part.remove_suffix(1);
        return std::string(part);
    };
    text = Trim(text);
    if (text.starts_with('{') && text.ends_with('}')) text = text.substr(1, text.size() - 2);

    NameValues parameters;
    while (!text.empty()) {
        std::size_t end = 0;
        auto separator = text.npos;
        for (; end < text.size() && text[end] != ','; ++end) {
            if (text[end] == '"') end = std::min(text.find('"', end + 1), text.size() - 1);
            if (text[end] == '=' || text[end] == ':') separator = end;
        }
        const std::string name = unquote(text.substr(0, std::min(separator, end)));
        const std::string value = separator == text.npos ? "" : unquote(text.substr(separator + 1, end - separator - 1));
        if (!name.empty()) parameters.emplace_back(name, value);
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return parameters;
}

// Cookies

// "Max-Age" has the last word.
static bool HasExpired(std::string_view attributes) {
    std::optional<std::int64_t> seconds;
    DateTime end;
    while (!attributes.empty()) {
        std::string_view value = FetchToken(attributes, ";");
        const std::string_view name = Trim(FetchToken(value, "="));
        if (EqualsNoCase(name, "Max-Age")) seconds = TryParseDecimal<std::int64_t>(Trim(value));
        if (EqualsNoCase(name, "Expires")) end = HttpDateStrToDateTime(Trim(value));
    }
    constexpr double secondsOfDay = 86400;
    const double now = DayOf1970 - DayOf1899 + static_cast<double>(std::time(nullptr)) / secondsOfDay;
    return seconds ? *seconds <= 0 : end != DateTime() && end.Days < now;
}

void TQsHttpParser::StoreCookie(std::vector<std::string>& cookies, std::string_view line) {
    const auto nameOf = [](std::string_view cookie) { return Trim(cookie.substr(0, cookie.find('='))); };
    const std::string_view cookie = Trim(FetchToken(line, ";")), name = nameOf(cookie);
    if (name.empty() || cookie.find('=') == cookie.npos) return;
    const auto namesake = std::ranges::find(cookies, name, nameOf);
    const bool isKnown = namesake != cookies.end();
    if (HasExpired(line)) {
        if (isKnown) cookies.erase(namesake);
    } else if (isKnown) {
        *namesake = cookie;
    } else {
        cookies.emplace_back(cookie);
    }
}

// Forms

std::string TQsHttpParser::UrlEncode(std::string_view text, const Encoding* encoding) {
    constexpr std::string_view copied = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789*-._";
    std::string encoded;
    while (!text.empty()) {
        const std::string_view character = CutToCharacters(text, 1);
        text.remove_prefix(character.size());
        if (character == " ") {
            encoded += '+';
        } else if (copied.find(character) != copied.npos) {
            encoded += character;
        } else {
            try {
                for (const char byte : encoding ? encoding->Encode(character) : std::string(character)) {
                    encoded += fmt::sprintf("%%%02X", static_cast<std::uint8_t>(byte));
                }
            } catch (const EConvertError&) {
                const std::u16string units = DecodeUtf8(character);
                const unsigned code =
                    units.size() < 2 ? units.at(0) : 0x10000 + ((units[0] & 0x3FFu) << 10) + (units[1] & 0x3FFu);
                encoded += "&#" + std::to_string(code) + ";";
            }
        }
    }
    return encoded;
}

std::string TQsHttpParser::EncodeFormData(const NameValues& fields, const Encoding* encoding) {
    std::string form;
    for (const auto& [name, value] : fields) {
        AddToList(form, UrlEncode(name, encoding) + "=" + UrlEncode(value, encoding), "&");
    }
    return form;
}

// Dates

namespace {

constexpr std::array dayNames{"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
// The first name is the one to write. Accented letters are those of Windows code page 1252.
constexpr std::array monthNames{"Jan,ENO,JANV",
                                "Feb,FBRO,F\xC9V,F\xC9VR",
                                "Mar,MZO,MRZ,MRT,MARS",
                                "Apr,AB,AVR",
                                "May,MAI,MEI,MAJ",
                                "Jun,JUNE,JUIN",
                                "Jul,JULY,JUIL,JUI",
                                "Aug,AGTO,AVG,AO\xDB,AO\xDBT",
                                "Sep,SEPT,SBRE",
                                "Oct,OBRE,OKT",
                                "Nov,NBRE",
                                "Dec,DBRE,DEZ,D\xC9"
                                "C"};

int MonthOf(std::string_view name) {
    const auto found =
        std::ranges::find_if(monthNames, [&](const char* names) { return TQsHttpParser::ContainsToken(name, names); });
    return found == monthNames.end() ? 0 : static_cast<int>(found - monthNames.begin()) + 1;
}

int NumberOr(int otherwise, std::string_view text) { return TryParseDecimal<int>(text).value_or(otherwise); }

// hh:mm:ss, or hh.mm.ss
void ParseTime(std::string_view text, DateTimeFields& fields) {
    const auto parts = SplitText(text, ":.");
    const auto part = [&](std::size_t index) { return index < parts.size() ? NumberOr(0, parts[index]) : 0; };
    fields.Hour = part(0);
    fields.Minute = part(1);
    fields.Second = part(2);
}

int FullYear(int year, std::size_t digits) {
    if (digits == 2) return year < 50 ? 2000 + year : 1900 + year;
    return digits == 3 ? 1900 + year : year;
}

}  // namespace

std::string DateTimeToHttpDateStr(DateTime value) {
    const DateTimeFields fields = DecodeDateTime(value);
    if (fields.Year < 1 || fields.Year > 9999) throw ArgumentException("A date in a header lies in the years 1 to 9999");
    const int day = DayOfWeek(DayNumber(fields.Year, fields.Month, fields.Day));
    return fmt::sprintf("%s, %02d %s %04d %02d:%02d:%02d GMT", dayNames.at(day), fields.Day,
                        std::string(monthNames.at(fields.Month - 1), 3), fields.Year, fields.Hour, fields.Minute, fields.Second);
}

DateTime HttpDateStrToDateTime(std::string_view text) {
    std::vector<std::string_view> words = SplitText(text, " -,\t");
    std::erase(words, "");
    if (!words.empty() && MonthOf(words[0]) == 0 && !IsDigit(words[0][0])) words.erase(words.begin());  // the day of the week
    if (words.size() < 3) return {};

    // Day, month and year; or month and day, and then the year behind the time.
    const bool startsWithMonth = MonthOf(words[0]) != 0;
    DateTimeFields fields{.Month = MonthOf(words[startsWithMonth ? 0 : 1]), .Day = NumberOr(1, words[startsWithMonth ? 1 : 0])};
    std::string_view year = words[2], time = words.size() > 3 ? words[3] : "";
    if (!TryParseDecimal<int>(year)) std::swap(year, time);
    fields.Year = FullYear(NumberOr(0, year), year.size());
    ParseTime(time.substr(0, time.find_first_of("AP")), fields);  // AM or PM may follow without a blank
    const bool isAfternoon = text.find("PM") != text.npos, isMorning = text.find("AM") != text.npos;
    if (isMorning && fields.Hour == 12) fields.Hour = 0;
    if (isAfternoon && fields.Hour < 12) fields.Hour += 12;
    return TryEncodeDateTime(fields).value_or(DateTime());
}
