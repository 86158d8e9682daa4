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

using enum TConnectionStringParamPriority;
constexpr auto priorities = {ppHighest, ppHigh, ppNormal, ppLow, ppLowest};
constexpr std::string_view hidden = "***";

std::string UnquoteText(std::string_view value) {
    if (value.size() < 2 || value.front() != '"' || value.back() != '"') return std::string(value);
    value = Trim(value.substr(1, value.size() - 2));
    std::string text;
    for (std::size_t i = 0; i < value.size(); ++i) {
        text += value[i];
        if (value.substr(i, 2) == "\"\"") ++i;
    }
    return text;
}

void CheckNewName(const NameValues& pairs, std::string_view name) {
    if (FindValue(pairs, name)) throw EConnectionStringError("Connection parameter can't be added twice: " + std::string(name));
}

const TConnectionStringParam* FindParam(TConnectionStringBuilder::Table table, std::string_view name) {
    const auto found = std::find_if(table.begin(), table.end(), [&](const auto& param) { return param.MatchesName(name); });
    return found == table.end() ? nullptr : &*found;
}

std::optional<std::int64_t> FindMember(const TConnectionStringParam& param, std::string_view text) {
    for (std::size_t i = 0; i < param.Members.size(); ++i) {
        std::string_view member = param.Members[i];
        if (EqualsNoCase(member, text)) return static_cast<std::int64_t>(i);
        if (member.starts_with(param.MemberPrefix) && EqualsNoCase(member.substr(param.MemberPrefix.size()), text)) {
            return static_cast<std::int64_t>(i);
        }
    }
    return std::nullopt;
}

Variant TextToValue(const TConnectionStringParam& param, std::string_view text) {
    switch (param.Type) {
        case ConnectionKeyType::Integer:
            return ParseInt32(text);
        case ConnectionKeyType::Boolean:
            return ParseBool(text);
        case ConnectionKeyType::Text:
            return text;
        case ConnectionKeyType::Enumeration:
            break;
    }
    if (const auto ordinal = FindMember(param, Trim(text))) return *ordinal;
    if (param.OnlyMembers) throw EConvertError('"' + std::string(text) + "\" is not one of its values");
    return FindMember(param, param.Default).value();
}

std::string ValueToText(const TConnectionStringParam& param, const Variant& value) {
    if (param.Type != ConnectionKeyType::Enumeration) return value.ToText();
    std::string_view member = param.Members[static_cast<std::size_t>(value.ToInt64())];
    if (member.starts_with(param.MemberPrefix)) member.remove_prefix(param.MemberPrefix.size());
    return std::string(member);
}

}  // namespace

NameValues ParseConnectionString(std::string_view text) {
    text = Trim(text);
    TParser lexer(text, connectionLexer);
    lexer.LineCommentsOff = true;
    NameValues pairs;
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
        std::string_view value;
        if (code != lkEnd) std::tie(value, code) = readUntil(false);
        CheckNewName(pairs, name);
        pairs.emplace_back(name, UnquoteText(value));
    }
    return pairs;
}

std::string JoinConnectionString(const NameValues& pairs) {
    std::string text;
    for (const auto& [name, value] : pairs) {
        if (!text.empty()) text += ';';
        text.append(name).append("=").append(QuoteText(value));
    }
    return text;
}

std::string QuoteText(std::string_view value) {
    const bool special = value.find("/*") != value.npos || std::any_of(value.begin(), value.end(), [](unsigned char c) {
                             return c == ';' || c == '=' || c == '"' || c < 0x20;
                         });
    return special ? Enclose(value, '"') : std::string(value);
}

bool TConnectionStringParam::MatchesName(std::string_view name) const {
    return EqualsNoCase(Name, name) || std::any_of(Synonyms.begin(), Synonyms.end(),
                                                   [&](auto synonym) { return !synonym.empty() && EqualsNoCase(synonym, name); });
}

TConnectionStringBuilder::TConnectionStringBuilder(std::initializer_list<Table> tables, std::function<Variant(Prop)> get,
                                                   std::function<void(Prop, const Variant&)> set)
    : tables_(tables), get_(std::move(get)), set_(std::move(set)) {}

std::string TConnectionStringBuilder::GetConnectionString() const {
    std::string text;
    for (const Table table : tables_) {
        for (const auto priority : priorities) {
            for (const TConnectionStringParam& param : table) {
                if (param.Priority == priority) WriteParam(text, param);
            }
        }
    }
    return text;
}

void TConnectionStringBuilder::WriteParam(std::string& text, const TConnectionStringParam& param) const {
    std::string value;
    try {
        value = ValueToText(param, get_(param.Id));
        if (value == ValueToText(param, TextToValue(param, param.Default))) return;
    } catch (const std::exception& error) {
        throw EConnectionStringError("Internal error\r\nConnection parameter: " + std::string(param.Name) + "\r\n" +
                                     error.what());
    }
    if (!param.ImplicitDefault.empty() && value == param.ImplicitDefault) return;
    if (!text.empty()) text += ';';
    text.append(param.Name).append("=").append(QuoteText(value));
}

void TConnectionStringBuilder::SetConnectionString(std::string_view text, const NameValues& arguments) {
    if (arguments.empty() && text == GetConnectionString()) return;

    NameValues pairs = ParseConnectionString(text);
    for (const auto& [name, value] : arguments) {
        CheckNewName(pairs, name);
        pairs.emplace_back(name, value);
    }
    std::vector<std::pair<Prop, Variant>> previous;
    for (const Table table : tables_) {
        for (const TConnectionStringParam& param : table) previous.emplace_back(param.Id, get_(param.Id));
    }
    try {
        ApplyDefaults();
        ApplyPairs(std::move(pairs));
    } catch (...) {
        for (const auto& [id, value] : previous) set_(id, value);
        throw;
    }
}

void TConnectionStringBuilder::ApplyDefaults() {
    for (auto table = tables_.rbegin(); table != tables_.rend(); ++table) {
        for (const TConnectionStringParam& param : *table) set_(param.Id, TextToValue(param, param.Default));
    }
}

void TConnectionStringBuilder::ApplyPairs(NameValues pairs) {
    for (const Table table : tables_) {
        for (const auto priority : priorities) {
            std::erase_if(pairs, [&](const auto& pair) {
                const TConnectionStringParam* param = FindParam(table, pair.first);
                if (!param || param->Priority != priority) return false;
                SetParamText(*param, pair.second);
                return true;
            });
        }
    }
    for (const auto& [name, value] : pairs) {
        if (ProcessUnknownParam && ProcessUnknownParam(name, value)) continue;
        throw EConnectionStringError("Connection parameter name is unknown: " + name.substr(0, name.find("://")));  // no URL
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

void TConnectionStringBuilder::SetParamText(const TConnectionStringParam& param, std::string_view text) {
    if (!param.Secret) CheckSeparators(text);
    try {
        set_(param.Id, TextToValue(param, text));
    } catch (const EConnectionStringError&) {
        throw;
    } catch (const std::exception& error) {
        std::string message = "Invalid connection parameter or value:\r\n  ";
        message.append(param.Name).append("=").append(param.Secret ? hidden : text).append("\r\n").append(error.what());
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
        NameValues pairs = ParseConnectionString(text);
        for (auto& [name, value] : pairs) {
            const TConnectionStringParam* param = ParamByName(name);
            if (!param || param->Secret) value = hidden;
        }
        return JoinConnectionString(pairs);
    } catch (const Exception&) {
        return std::string(hidden);  // who knows what it holds
    }
}
