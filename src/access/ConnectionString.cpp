#include "access/ConnectionString.h"

#include <algorithm>
#include <optional>
#include <tuple>

#include "runtime/Lexer.h"
#include "runtime/Number.h"

namespace {

// Only double quotes enclose a value, and no word is special.
constexpr auto symbols = std::to_array<LexemEntry>({{";", sySemicolon}, {"=", syEqual}});
constinit const LexerConfig connectionLexer{.Symbols = symbols, .Keywords = {}, .Classes = MakeCharClasses("\"")};

constexpr std::string_view hidden = "***";

SecretText UnquoteText(std::string_view value) {
    if (value.size() < 2 || value.front() != '"' || value.back() != '"') return value;
    value = Trim(value.substr(1, value.size() - 2));
    SecretText text;
    for (std::size_t i = 0; i < value.size(); ++i) {
        text.Append(value.substr(i, 1));
        if (value.substr(i, 2) == "\"\"") ++i;
    }
    return text;
}

void CheckNewName(const ConnectionPairs& pairs, std::string_view name) {
    if (std::ranges::any_of(pairs, [&](const auto& pair) { return EqualsNoCase(pair.first, name); }))
        throw EConnectionStringError("Connection parameter can't be added twice: " + std::string(name));
}

const TConnectionStringParam* FindParam(TConnectionStringBuilder::Table table, std::string_view name) {
    const auto found = std::find_if(table.begin(), table.end(), [&](const auto& param) { return param.MatchesName(name); });
    return found == table.end() ? nullptr : &*found;
}

}  // namespace

ConnectionPairs ParseConnectionString(std::string_view text, const std::function<bool(std::string_view name)>& isKnown) {
    text = Trim(text);
    TParser lexer(text, connectionLexer);
    lexer.LineCommentsOff = true;
    ConnectionPairs pairs;
    // Blanks and quotes around and inside a piece stay as they are written.
    const auto readUntil = [&](bool equalSignEnds) {
        const auto start = static_cast<std::size_t>(lexer.CurrPos());
        int code;
        do code = lexer.GetNext();
        while (code != lkEnd && code != sySemicolon && !(equalSignEnds && code == syEqual));
        const auto end = code == lkEnd ? text.size() : static_cast<std::size_t>(lexer.LexemPos());
        return std::pair(Trim(text.substr(start, end - start)), code);
    };
    for (int code = lkBlank; code != lkEnd;) {
        std::string_view name;
        std::tie(name, code) = readUntil(true);
        if (name.empty() && code == syEqual) throw EConnectionStringError("Connection parameter name missing");
        if (name.empty()) continue;
        if (code != syEqual && isKnown && !isKnown(name)) {
            throw EConnectionStringError("A piece of the connection string is no pair of name and value");
        }
        std::string_view value;
        if (code != lkEnd) std::tie(value, code) = readUntil(false);
        CheckNewName(pairs, name);
        pairs.emplace_back(name, UnquoteText(value));
    }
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
    const bool special = value.find("/*") != value.npos || std::any_of(value.begin(), value.end(), [](unsigned char c) {
                             return c == ';' || c == '=' || c == '"' || c < 0x20;
                         });
    return special ? SecretText(Enclose(value, '"')) : SecretText(value);
}

bool TConnectionStringParam::MatchesName(std::string_view name) const {
    return EqualsNoCase(Name, name) || std::any_of(Synonyms.begin(), Synonyms.end(),
                                                   [&](auto synonym) { return !synonym.empty() && EqualsNoCase(synonym, name); });
}

std::optional<int> TConnectionStringParam::FindMember(std::string_view text) const {
    text = Trim(text);
    for (std::size_t i = 0; i < Members.size(); ++i) {
        if (EqualsNoCase(Members[i], text) || EqualsNoCase(MemberName(i), text)) return static_cast<int>(i);
    }
    if (OnlyMembers) throw EConvertError('"' + std::string(text) + "\" is not one of its values");
    return std::nullopt;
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
std::string SettingToText(const std::optional<bool>& value) { return value ? SettingToText(*value) : std::string(); }

TConnectionStringBuilder::TConnectionStringBuilder(std::initializer_list<Table> tables, UnknownParam processUnknownParam)
    : tables_(tables), processUnknownParam_(processUnknownParam) {}

SecretText TConnectionStringBuilder::Write(const ConnectionSettings& settings, const ConnectionSettings& defaults) const {
    ConnectionPairs pairs;
    for (const Table table : tables_) {
        for (const auto& param : table) {
            if (param.IsEqual(settings, defaults)) continue;
            auto value = param.Get(param, settings);
            const bool isImplicit = !param.ImplicitDefault.empty() && std::string_view(value) == param.ImplicitDefault;
            if (!isImplicit) pairs.emplace_back(param.Name, std::move(value));
        }
    }
    return JoinConnectionString(pairs);
}

void TConnectionStringBuilder::Apply(ConnectionSettings& settings, std::string_view text,
                                     const ConnectionPairs& arguments) const {
    ConnectionPairs pairs = ParseConnectionString(text, [this](std::string_view name) { return ParamByName(name) != nullptr; });
    const auto inText = pairs.size();
    for (const auto& [name, value] : arguments) {
        CheckNewName(pairs, name);
        pairs.emplace_back(name, value);
    }
    for (std::size_t i = 0; i < pairs.size(); ++i) {
        const auto& [name, value] = pairs[i];
        if (const auto* param = ParamByName(name)) {
            SetParamText(settings, *param, value);
        } else if (!processUnknownParam_ || !processUnknownParam_(name, value)) {
            // It may be the rest of a password.
            const auto* before = i > 0 && i < inText ? ParamByName(pairs[i - 1].first) : nullptr;
            if (before && before->Secret) {
                throw EConnectionStringError("The name behind " + std::string(before->Name) +
                                             " is unknown. A value with a semicolon must stand in double quotes");
            }
            const auto shown = ShowSetting(name.substr(0, name.find("://")));  // people pass a whole URL
            throw EConnectionStringError("Connection parameter name is unknown: " + shown);
        }
    }
}

// "host=here password=..." is one pair, and its value would end up in messages that nobody expects to hold a password.
void TConnectionStringBuilder::CheckSeparators(std::string_view value) const {
    for (auto end = value.find('='); end != value.npos; end = value.find('=', end + 1)) {
        const std::string_view before = Trim(value.substr(0, end));
        const TConnectionStringParam* param = ParamByName(before.substr(before.find_last_of(" \t\r\n") + 1));
        if (param && param->Secret) throw EConnectionStringError("Connection parameters must be separated by semicolons");
    }
}

void TConnectionStringBuilder::SetParamText(ConnectionSettings& settings, const TConnectionStringParam& param,
                                            std::string_view text) const {
    if (!param.Secret) CheckSeparators(text);
    try {
        param.Set(param, settings, text);
    } catch (const std::exception& error) {
        const auto shown = param.Secret ? std::string(hidden) : ShowSetting(text);
        std::string message = "Invalid connection parameter or value:\r\n  ";
        message.append(param.Name).append("=").append(shown);
        if (shown == text) message.append("\r\n").append(error.what());  // which may repeat it
        throw EConnectionStringError(message);
    }
}

const TConnectionStringParam* TConnectionStringBuilder::ParamByName(std::string_view name) const {
    for (const Table table : tables_) {
        if (const TConnectionStringParam* param = FindParam(table, name)) return param;
    }
    return nullptr;
}

std::string TConnectionStringBuilder::HideSecrets(std::string_view text) const {
    try {
        ConnectionPairs pairs = ParseConnectionString(text);
        for (auto& [name, value] : pairs) {
            const TConnectionStringParam* param = ParamByName(name);
            value = !param || param->Secret ? std::string(hidden) : ShowSetting(value);
        }
        return std::string(JoinConnectionString(pairs));
    } catch (const Exception&) {
        return std::string(hidden);  // who knows what it holds
    }
}
