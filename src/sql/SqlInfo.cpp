#include "sql/SqlInfo.h"

#include "runtime/Text.h"

std::string_view FetchName(std::string_view& names, char delimiter) {
    bool quoted = false;
    std::size_t end = 0;
    while (end < names.size() && (quoted || names[end] != delimiter)) quoted ^= names[end++] == '"';
    const std::string_view name = names.substr(0, end);
    names.remove_prefix(std::min(end + 1, names.size()));
    return name;
}

bool TSQLInfo::IsQuoted(std::string_view name) const {
    if (name.size() < 2 || name.front() != '"' || name.back() != '"') return false;
    name = name.substr(1, name.size() - 2);
    for (std::size_t i = 0; i < name.size(); ++i) {
        if (name[i] == '"' && (++i == name.size() || name[i] != '"')) return false;
    }
    return true;
}

std::string TSQLInfo::UnQuote(std::string_view name) const {
    if (!IsQuoted(name)) return std::string(name);
    std::string raw;
    for (std::size_t i = 1; i + 1 < name.size(); ++i) {
        raw += name[i];
        if (name[i] == '"') ++i;
    }
    return raw;
}

std::string TSQLInfo::Quote(std::string_view raw) const { return Enclose(raw, '"'); }

bool TSQLInfo::IsPlainLetter(char c) const {
    const bool lower = c >= 'a' && c <= 'z';
    const bool upper = c >= 'A' && c <= 'Z';
    return (lower && identCase_ != TIdentCase::icUpper) || (upper && identCase_ != TIdentCase::icLower);
}

bool TSQLInfo::QuotesNeeded(std::string_view raw) const {
    if (raw.empty()) return false;
    const auto plain = [this](char c) { return IsPlainLetter(c) || c == '_' || c == '$' || (c >= '0' && c <= '9'); };
    return !IsPlainLetter(raw[0]) || !std::all_of(raw.begin(), raw.end(), plain) || IsReserved(raw);
}

std::string TSQLInfo::NormalizeName(std::string_view name, bool quoteNames, bool unquote) const {
    std::string result;
    for (;;) {
        const std::string_view part = FetchName(name, '.');
        result += NormalizePart(part, quoteNames, unquote);
        if (name.empty()) return result;
        result += '.';
    }
}

std::string TSQLInfo::NormalizePart(std::string_view part, bool quoteNames, bool unquote) const {
    const bool quoted = IsQuoted(part);
    std::string raw = UnQuote(part);
    if (!quoted && !quoteNames) {
        if (identCase_ == TIdentCase::icLower) raw = LowerAscii(raw);
        if (identCase_ == TIdentCase::icUpper) raw = UpperAscii(raw);
    }
    if (raw.empty()) return raw;
    if (unquote) return quoteNames ? QuoteIfNeeded(raw) : raw;
    return quoted || quoteNames ? Quote(raw) : QuoteIfNeeded(raw);
}

TObjectNameParts TSQLInfo::SplitObjectName(std::string_view name) const {
    TObjectNameParts parts;
    while (!name.empty()) {
        parts.Catalog = std::move(parts.Schema);
        parts.Schema = std::move(parts.Name);
        parts.Name = FetchName(name, '.');
    }
    return parts;
}

std::string TSQLInfo::QuoteStr(std::string_view text) const { return Enclose(text, '\''); }
