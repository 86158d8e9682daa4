/*
 * Reads and writes connection strings, with tables that say how each parameter is called and which
 * setting it changes. Apply lets SplitPieces cut the text, looks up each piece, refuses repeated
 * and suspicious ones and sets the values one by one; the switches are checked last, when all
 * pieces are known. In the other direction, Write collects what differs from the defaults, and
 * JoinConnectionString quotes values where SplitPieces would otherwise read them differently.
 */
#include "access/ConnectionString.h"

#include <algorithm>

#include "runtime/Number.h"

namespace {

// Stands in messages and in HideSecrets where a value must not be seen.
constexpr std::string_view hidden = "***";

// A name and a value, or what stands in their place.
struct Piece {
    // How the piece was written decides how strictly Apply checks it. Plain text gets the full
    // check for separators, and an Argument has no neighbour in the text that could explain an
    // unknown name.
    enum class Origin : std::uint8_t { NoPair, Plain, Quoted, Argument };

    // A view into the caller's text, which must outlive the piece.
    std::string_view Name;
    SecretText Value;
    Origin From = Origin::NoPair;
};
using enum Piece::Origin;

// Needs a value that begins and ends with a quote, as FindEndOfQuoted ensures. Of each doubled
// quote the second is skipped: "a""b" becomes a"b.
SecretText UnquoteText(std::string_view value) {
    SecretText text;
    value = value.substr(1, value.size() - 2);
    for (std::size_t i = 0; i < value.size(); ++i) {
        text.Append(value.substr(i, 1));
        if (value.substr(i, 2) == "\"\"") ++i;
    }
    return text;
}

// Behind the quote that closes the value, in which each quote stands twice.
std::size_t FindEndOfQuoted(std::string_view text) {
    // Starts behind the opening quote. In "a""b";x the quote at 2 is followed by another, so the
    // search goes on at 4, finds the closing one at 5 and returns 6.
    std::size_t end = 1;
    while ((end = text.find('"', end)) != text.npos && text.substr(end + 1).starts_with('"')) end += 2;
    // Only blanks may stand between the closing quote and the next semicolon. If there is no
    // semicolon, the length is still huge and substr cuts it to the rest of the text.
    if (end == text.npos || !Trim(text.substr(end + 1, text.find(';', end) - end - 1)).empty())
        throw EConnectionStringError(
            "A value in the connection string begins with a double quote. Write one at its end, too, and each quote in between "
            "twice");
    return end + 1;
}

// Only at the beginning of a value does a quote enclose it.
std::vector<Piece> SplitPieces(std::string_view text) {
    std::vector<Piece> pieces;
    // Cuts off the text up to end, together with the separator there. At npos it takes all that is
    // left, and the min keeps the removal within the text.
    const auto take = [&text](std::size_t end) {
        const auto taken = text.substr(0, end);
        text.remove_prefix(std::min(taken.size() + 1, text.size()));
        return Trim(taken);
    };
    while (!(text = Trim(text)).empty()) {
        // The first separator decides: in "shop;Port=1" the semicolon comes first, so "shop" is a
        // piece without a value. Nothing between two semicolons is skipped.
        const auto end = text.find_first_of(";=");
        const bool hasValue = end != text.npos && text[end] == '=';
        const auto name = take(end);
        if (name.empty() && hasValue) throw EConnectionStringError("Connection parameter name missing");
        if (!hasValue) {
            if (!name.empty()) pieces.push_back({name, {}, NoPair});
            continue;
        }
        text = Trim(text);
        const bool isQuoted = text.starts_with('"');
        // The search for the semicolon starts behind the closing quote, so those inside the quotes
        // belong to the value. A plain value runs to the next semicolon and may contain equal
        // signs, which CheckSeparators judges later.
        const auto value = take(text.find(';', isQuoted ? FindEndOfQuoted(text) : 0));
        pieces.push_back({name, isQuoted ? UnquoteText(value) : SecretText(value), isQuoted ? Quoted : Plain});
    }
    return pieces;
}

// Other drivers take an address, "host=here dbname=shop", or dbname as an argument.
[[noreturn]] void RaiseMiswritten(const std::string& mistake) {
    throw EConnectionStringError(mistake +
                                 ". A connection is written like Server=localhost;Port=5432;Database=shop;User=me;Password=...");
}

[[noreturn]] void RaiseNoPair() { RaiseMiswritten("A piece of the connection string is no pair of name and value"); }

}  // namespace

// Knows no parameters and checks only the syntax. A piece without an equal sign becomes a name
// with an empty value, where Apply may refuse it.
ConnectionPairs ParseConnectionString(std::string_view text) {
    ConnectionPairs pairs;
    for (auto& piece : SplitPieces(text)) pairs.emplace_back(piece.Name, std::move(piece.Value));
    return pairs;
}

SecretText JoinConnectionString(const ConnectionPairs& pairs) {
    SecretText text;
    for (const auto& [name, value] : pairs) {
        if (!text.empty()) text.Append(";");
        text.Append(name).Append("=").Append(QuoteText(value));
    }
    return text;
}

SecretText QuoteText(std::string_view value) {
    // SplitPieces trims plain values, so blanks at the ends need quotes as well. The bytes are
    // taken as unsigned, because as negative chars those of UTF-8 letters would count as control
    // characters.
    const bool special = Trim(value).size() < value.size() || std::any_of(value.begin(), value.end(), [](unsigned char c) {
                             return c == ';' || c == '=' || c == '"' || c < 0x20;
                         });
    return special ? SecretText(Enclose(value, '"')) : SecretText(value);
}

// An empty synonym is passed over, or an empty name would match it.
bool TConnectionStringParam::MatchesName(std::string_view name) const {
    return EqualsNoCase(Name, name) || std::any_of(Synonyms.begin(), Synonyms.end(),
                                                   [&](auto synonym) { return !synonym.empty() && EqualsNoCase(synonym, name); });
}

// Returns the ordinal of the member, in any case and with or without the prefix: with the prefix
// "sm", both smrequire and Require find smRequire. Other text gives nullopt where it is allowed,
// and otherwise raises with the list of members.
std::optional<int> TConnectionStringParam::FindMember(std::string_view text) const {
    text = Trim(text);
    for (std::size_t i = 0; i < Members.size(); ++i) {
        if (EqualsNoCase(Members[i], text) || EqualsNoCase(MemberName(i), text)) return static_cast<int>(i);
    }
    if (!OnlyMembers) return std::nullopt;
    std::string members;
    for (const auto member : Members) AddToList(members, member);
    RaiseInvalid(text, "is none of " + members);
}

std::string_view TConnectionStringParam::MemberName(std::size_t ordinal) const {
    const auto member = Members[ordinal];
    return member.substr(member.starts_with(MemberPrefix) ? MemberPrefix.size() : 0);
}

void ReadSetting(std::string_view text, std::string& value) { value = text; }
void ReadSetting(std::string_view text, SecretText& value) { value = text; }
void ReadSetting(std::string_view text, int& value) { value = ParseInt32(text); }
void ReadSetting(std::string_view text, bool& value) { value = ParseBool(text); }
void ReadSetting(std::string_view text, std::optional<bool>& value) { value = ParseBool(text); }
std::string SettingToText(const std::string& value) { return value; }
SecretText SettingToText(const SecretText& value) { return value; }
std::string SettingToText(int value) { return std::to_string(value); }
std::string SettingToText(bool value) { return value ? "True" : "False"; }
// An option that was never set gives an empty text, which differs from False.
std::string SettingToText(const std::optional<bool>& value) { return value ? SettingToText(*value) : std::string(); }

TConnectionStringBuilder::TConnectionStringBuilder(std::initializer_list<Table> tables, UnknownParam processUnknownParam)
    : tables_(tables), processUnknownParam_(processUnknownParam) {}

SecretText TConnectionStringBuilder::Write(const ConnectionSettings& settings, const ConnectionSettings& defaults) const {
    ConnectionPairs pairs;
    for (const Table table : tables_) {
        for (const auto& param : table) {
            if (param.IsEqual(settings, defaults)) continue;
            // A parameter that is its own switch counts as written, since its pair follows below.
            const auto isWritten = [&](std::string_view name) {
                return name == param.Name || std::ranges::any_of(pairs, [&](const auto& pair) { return pair.first == name; });
            };
            if (!param.Switches.empty() && std::ranges::none_of(param.Switches, isWritten)) {
                const auto& decides = *ParamByName(param.Switches.front());
                // Without its switch, CheckSwitches would refuse the parameter when the text is
                // read again, so the switch is written even at its default. One that differs from
                // its default gets its pair from the loop itself, and a second pair would be
                // refused as a repetition.
                if (decides.IsEqual(settings, defaults)) pairs.emplace_back(decides.Name, decides.Get(decides, settings));
            }
            auto value = param.Get(param, settings);
            // Such a value is left out although it differs from the defaults.
            const bool isImplicit = !param.ImplicitDefault.empty() && std::string_view(value) == param.ImplicitDefault;
            if (!isImplicit) pairs.emplace_back(param.Name, std::move(value));
        }
    }
    return JoinConnectionString(pairs);
}

void TConnectionStringBuilder::Apply(ConnectionSettings& settings, std::string_view text,
                                     const ConnectionPairs& arguments) const {
    std::vector<std::string_view> names;
    std::vector<const TConnectionStringParam*> given;  // those with a value
    const TConnectionStringParam* last = nullptr;
    const auto apply = [&](const Piece& piece) {
        // Keeps the parameter before this one: in "Password=ab;cd=1" the unknown name cd may be
        // the rest of the password, and RaiseUnknown must know that.
        const auto* before = std::exchange(last, ParamByName(piece.Name));
        if (!last) {
            // Only an unknown name needs the equal sign; a known one without it goes on with an
            // empty value.
            if (piece.From == NoPair) RaiseNoPair();
            if (processUnknownParam_ && processUnknownParam_(piece.Name, piece.Value)) return;
            RaiseUnknown(piece.Name, piece.From == Argument ? nullptr : before);
        }
        // Under another name the later value counts, but not when it may undo a protection.
        const auto isSame = [&](auto name) {
            return EqualsNoCase(name, piece.Name) || (!last->Switches.empty() && ParamByName(name) == last);
        };
        if (std::ranges::any_of(names, isSame))
            throw EConnectionStringError("Connection parameter can't be added twice: " + std::string(piece.Name));
        names.push_back(piece.Name);
        // An empty value doesn't count as given, so it neither needs a switch nor serves as one.
        if (!piece.Value.empty()) given.push_back(last);
        if (piece.From == Plain || !last->Secret) CheckSeparators(*last, piece.Value, piece.From == Plain);
        // Takes effect at once, so when a later piece fails, the earlier ones stay set. Errors of
        // syntax come from SplitPieces before the first change.
        SetParamText(settings, *last, piece.Value);
    };
    std::ranges::for_each(SplitPieces(text), apply);
    // Arguments come after the text, so under a synonym they replace its value, while the same
    // name in both is refused.
    for (const auto& [name, value] : arguments) apply({name, value, Argument});
    CheckSwitches(settings, given);
}

void TConnectionStringBuilder::CheckSwitches(const ConnectionSettings& settings,
                                             std::span<const TConnectionStringParam* const> given) const {
    for (const auto* param : given) {
        // Compares with the main name of the other parameter, so Switches must hold main names,
        // not synonyms. One of them is enough.
        const auto decides = [&](const auto* other) { return std::ranges::count(param->Switches, other->Name) > 0; };
        if (param->Switches.empty() || std::ranges::any_of(given, decides)) continue;
        const auto& missing = *ParamByName(param->Switches.front());
        const std::string name(missing.Name);
        throw EConnectionStringError(std::string(param->Name) + " has no effect without " + name + ". Set " + name +
                                     " as well, to " + std::string(missing.Get(missing, settings)) + " if it is meant to be off");
    }
}

// No message repeats what may be the rest of a password, or hold one.
void TConnectionStringBuilder::RaiseUnknown(std::string_view name, const TConnectionStringParam* before) const {
    if (before && before->Secret) {
        throw EConnectionStringError("The name behind " + std::string(before->Name) +
                                     " is unknown. A value with a semicolon must stand in double quotes");
    }
    name = name.substr(0, name.find("://"));  // people pass a whole URL
    const auto isInName = [](char c) {
        return IsLetter(c) || IsDigit(c) || c == ' ' || c == '_' || c == '-' || !IsAscii({&c, 1});
    };
    // Any other character suggests that this is part of a value, so the message doesn't quote it.
    if (!std::ranges::all_of(name, isInName)) RaiseNoPair();
    for (std::size_t end = 1; end < name.size(); ++end)  // "Passwordsecret=" lacks an equal sign
        if (const auto* param = ParamByName(Trim(name.substr(0, end))); param && param->Secret) RaiseNoPair();
    RaiseMiswritten("Connection parameter name is unknown: " + ShowSetting(name));
}

// "Schema=shop, SSL Mode=..." is one pair, and the session would go without encryption; or messages would show a password that
// stands there. So no value names a protection or a password, and without quotes only passwords and addresses have an equal sign,
// with no blank in front of it. A password in quotes or in an argument of its own may be anything.
void TConnectionStringBuilder::CheckSeparators(const TConnectionStringParam& param, std::string_view value, bool isPlain) const {
    // Bounds the lookups for each sign. A parameter name longer than this wouldn't be found inside
    // a value.
    constexpr std::size_t longestName = 40;
    for (std::size_t end = 0; (end = value.find_first_of("=:", end)) != value.npos; ++end) {
        const auto before = Trim(value.substr(0, end));
        const TConnectionStringParam* name = nullptr;
        // Tries the ends of the text before the sign, the longest first. For "shop, SSL Mode=off"
        // it shortens "shop, SSL Mode" from 14 characters to 8, where "SSL Mode" matches.
        for (auto size = std::min(before.size(), longestName); !name && size > 0; --size)
            name = ParamByName(before.substr(before.size() - size));
        // Either a scheme has come before the sign, or a question mark behind a slash, as in
        // host/path?key=1. The slash is looked for from the second character on, because a host
        // stands before it.
        const bool isAddress =  // which begins with a host
            before.find("://") != before.npos || before.find('?', before.find('/', 1)) != before.npos;
        const bool isProtection = name && (!name->Switches.empty() || (name->Secret && !param.Secret && !isAddress));
        const bool hasOwnSign = before.find_first_of(" \t\r\n") == before.npos && (isAddress || (param.Secret && !name));
        // Quotes lift the rule for equal signs but not the one for protections. A colon matters
        // just for the latter, as in "Password: x".
        if (isProtection || (isPlain && value[end] == '=' && !hasOwnSign))
            RaiseMiswritten(
                "Connection parameters must be separated by semicolons, and each value with an equal sign must stand in double "
                "quotes of its own");
    }
}

void TConnectionStringBuilder::SetParamText(ConnectionSettings& settings, const TConnectionStringParam& param,
                                            std::string_view text) const {
    try {
        param.Set(param, settings, text);
    } catch (const std::exception& error) {
        const auto shown = param.Secret ? std::string(hidden) : ShowSetting(text);
        std::string message = "Invalid connection parameter or value:\r\n  ";
        message.append(param.Name).append("=").append(shown);
        // The reason is added only when the value is shown in full. If it was hidden or changed
        // for display, the text of the error could still reveal it.
        if (shown == text) message.append("\r\n").append(error.what());  // which may repeat it
        throw EConnectionStringError(message);
    }
}

// The tables are searched in their order and the first match wins, so an earlier table takes
// precedence. The pointer leads into the table, and nullptr means unknown.
const TConnectionStringParam* TConnectionStringBuilder::ParamByName(std::string_view name) const {
    for (const Table table : tables_)
        for (const auto& param : table)
            if (param.MatchesName(name)) return &param;
    return nullptr;
}

std::string TConnectionStringBuilder::HideSecrets(std::string_view text) const {
    try {
        ConnectionPairs pairs = ParseConnectionString(text);
        for (auto& [name, value] : pairs) {
            const TConnectionStringParam* param = ParamByName(name);
            // The value of an unknown name is hidden too, as nothing tells whether it is a secret.
            value = !param || param->Secret ? std::string(hidden) : ShowSetting(value);
        }
        return std::string(JoinConnectionString(pairs));
    } catch (const Exception&) {
        return std::string(hidden);  // who knows what it holds
    }
}
