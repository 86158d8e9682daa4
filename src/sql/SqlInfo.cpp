/*
 * Splits, quotes and folds names by rules that a dialect sets through its letter case and
 * IsReserved. FetchName cuts a qualified name at the delimiters outside quotes, and each part is
 * then treated by itself. Whether a part is quoted shows in UnQuote changing it.
 */
#include "sql/SqlInfo.h"

#include "runtime/Text.h"

std::string_view FetchName(std::string_view& names, char delimiter) {
    // A doubled quote inside a name switches this twice, so "a"".b".c is cut behind the b".
    bool quoted = false;
    std::size_t end = 0;
    while (end < names.size() && (quoted || names[end] != delimiter)) quoted ^= names[end++] == '"';
    const std::string_view name = names.substr(0, end);
    // Without a delimiter end is already the size, and one more would go past it.
    names.remove_prefix(std::min(end + 1, names.size()));
    return name;
}

bool TSQLInfo::IsQuoted(std::string_view name) const { return UnQuote(name) != name; }

std::string TSQLInfo::UnQuote(std::string_view name) const {
    std::string raw;
    for (std::size_t i = 1; i + 1 < name.size(); ++i) {
        raw += name[i];
        if (name[i] == '"') ++i;
    }
    // Quoting the result again proves that it was one whole name: "a"."b" does not come back the
    // same and stays as it is.
    return Quote(raw) == name ? raw : std::string(name);
}

std::string TSQLInfo::Quote(std::string_view raw) const { return Enclose(raw, '"'); }

std::string TSQLInfo::Fold(std::string_view name) const {
    if (identCase_ == TIdentCase::icMixed) return std::string(name);
    return identCase_ == TIdentCase::icLower ? LowerAscii(name) : UpperAscii(name);
}

bool TSQLInfo::QuotesNeeded(std::string_view raw) const {
    if (raw.empty()) return false;
    const auto isPlain = [](char c) { return IsLetter(c) || IsDigit(c) || c == '_' || c == '$'; };
    // With lower-case folding Seats needs quotes, since bare it would mean seats.
    return !IsLetter(raw[0]) || !std::ranges::all_of(raw, isPlain) || Fold(raw) != raw || IsReserved(raw);
}

std::string TSQLInfo::NormalizeName(std::string_view name, bool quoteNames, bool unquote) const {
    std::string result;
    for (;;) {
        result += NormalizePart(FetchName(name, '.'), quoteNames, unquote);
        // An empty part in the middle stays, so a..b keeps both dots, while a dot at the end is
        // lost.
        if (name.empty()) return result;
        result += '.';
    }
}

std::string TSQLInfo::NormalizePart(std::string_view part, bool quoteNames, bool unquote) const {
    std::string raw = UnQuote(part);
    const bool isExact = quoteNames || raw != part;  // else the server folds its letters
    if (!isExact) raw = Fold(raw);
    // A missing part must not turn into a pair of quotes.
    if (raw.empty()) return raw;
    if (unquote) return quoteNames ? QuoteIfNeeded(raw) : raw;
    return isExact ? Quote(raw) : QuoteIfNeeded(raw);
}

TObjectNameParts TSQLInfo::SplitObjectName(std::string_view name) const {
    TObjectNameParts parts;
    while (!name.empty()) {
        // Each part moves the earlier ones up: after c.s.n they are Catalog c, Schema s and Name
        // n. Of four parts the first is lost.
        parts.Catalog = std::move(parts.Schema);
        parts.Schema = std::move(parts.Name);
        parts.Name = FetchName(name, '.');
    }
    return parts;
}

std::string TSQLInfo::QuoteStr(std::string_view text) const { return Enclose(text, '\''); }
