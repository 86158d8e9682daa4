/*
 * Rewrites date, time stamp and interval texts, alone or nested in arrays, ranges, rows and
 * domains, so that they no longer depend on the session's styles. Restyle spells a plain value
 * itself; for a composite it looks up the marks and inner types with FindParts, splits the text at
 * those marks and calls itself for each part. The marks and untouched parts are copied as they
 * stand, so the structure of the text survives.
 */
#include "pg/format/StyledTypes.h"

#include <algorithm>

#include "pg/values/Interval.h"
#include "pg/values/QuotedText.h"
#include "pg/values/TimeLiteral.h"
#include "pg/values/TimeStamp.h"
#include "pg/values/TimeStampText.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Sync.h"
#include "runtime/Text.h"

namespace {

bool IsDate(std::uint32_t typeOid) { return typeOid == oidDate || IsTimeStamp(typeOid); }

// The server's own ones.
const PgStyledTypes& GetBuiltInTypes() {
    static std::atomic<const PgStyledTypes*> types;
    return MakeOnce(types, [] {
        return std::make_unique<const PgStyledTypes>(PgStyledTypes{{
            {3908, {PgTextParts::Range, {oidTimeStamp}}},
            {3909, {PgTextParts::Array, {3908}}},
            {3910, {PgTextParts::Range, {oidTimeStampTZ}}},
            {3911, {PgTextParts::Array, {3910}}},
            {3912, {PgTextParts::Range, {oidDate}}},
            {3913, {PgTextParts::Array, {3912}}},
            {4533, {PgTextParts::Multirange, {oidTimeStamp}}},
            {4534, {PgTextParts::Multirange, {oidTimeStampTZ}}},
            {4535, {PgTextParts::Multirange, {oidDate}}},
            {6152, {PgTextParts::Array, {4533}}},
            {6153, {PgTextParts::Array, {4534}}},
            {6155, {PgTextParts::Array, {4535}}},
            {1115, {PgTextParts::Array, {oidTimeStamp}}},
            {1182, {PgTextParts::Array, {oidDate}}},
            {1185, {PgTextParts::Array, {oidTimeStampTZ}}},
            {1187, {PgTextParts::Array, {oidInterval}}},
        }});
    });
}

// The built-in table is searched first, so an entry in the settings cannot override one of its
// OIDs. The settings may have no table at all.
const PgTextParts* FindParts(std::uint32_t typeOid, const CodecSettings& settings) {
    for (const auto* types : {&GetBuiltInTypes(), settings.StyledTypes.get()}) {
        if (!types) continue;
        if (const auto found = types->find(typeOid); found != types->end()) return &found->second;
    }
    return nullptr;
}

std::string SpellInterval(std::string_view text) {
    TPgInterval interval;
    interval.ReadServerText(text);
    return interval.GetServerText();
}

// Whoever reads a time stamp without a zone takes it for one of the session.
std::string SpellDate(std::string_view text, std::uint32_t typeOid, const CodecSettings& settings) {
    const auto [days, ticks, zone] = ReadTimeLiteral(text, FindBuiltInType(typeOid)->DataType, settings);
    if (typeOid == oidDate || IsInfiniteTicks(ticks)) return FormatTimeStamp(days, ticks, std::nullopt, "yyyy-mm-dd");
    TPgTimeStamp stamp;
    stamp.SetTo(days, ticks);
    stamp.HasTimeZone = typeOid == oidTimeStampTZ && zone;
    stamp.TimeZoneOffset = zone.value_or(0);
    return stamp.GetServerText();
}

}  // namespace

bool IsStyled(std::uint32_t typeOid, const CodecSettings& settings) {
    return IsDate(typeOid) || typeOid == oidInterval || FindParts(typeOid, settings);
}

std::string Restyle(std::string_view text, std::uint32_t typeOid, const CodecSettings& settings) {
    if (typeOid == oidInterval && settings.SqlIntervals) return SpellInterval(text);
    if (IsDate(typeOid) && settings.DateStyle != TDateStyle::dsISO) return SpellDate(text, typeOid, settings);
    // With lasting styles nothing inside can need a new spelling, so the text is returned without
    // being split.
    const auto* whole = HasLastingStyles(settings) ? nullptr : FindParts(typeOid, settings);
    if (!whole) return std::string(text);
    if (whole->Marks.empty()) return Restyle(text, whole->Types.front(), settings);

    // In "[0:1]={a,b}" this keeps "[0:1]=", as '[' is no mark of an array. Without any mark the
    // whole text is taken and the loop never runs.
    std::string result(text.substr(0, text.find_first_of(whole->Marks)));  // the bounds of an array, or an empty range
    text.remove_prefix(result.size());
    const char escape = whole->Marks == PgTextParts::Array ? '\\' : '"';
    for (std::size_t index = 0; !text.empty(); text.remove_prefix(1)) {
        const auto part = TakePart(text, whole->Marks);
        // Only commas advance the index, so in a row it picks the attribute's type. Elsewhere it
        // is held at the single entry: the third item of a date array has index 2, cut to 0. Types
        // must therefore not be empty.
        const auto type = whole->Types[std::min(index, whole->Types.size() - 1)];
        if (Trim(part).empty() || EqualsNoCase(Trim(part), "NULL") || !IsStyled(type, settings)) {
            result += part;
        } else {
            // Each level removes one layer of quotes and puts it back: an array of date ranges
            // (3913) hands its item to 3912, which hands each bound to oidDate.
            AppendQuoted(result, Restyle(Unquote(part), type, settings), whole->Marks, escape);
        }
        // The text may end with a part instead of a mark; front() and remove_prefix need a
        // character.
        if (text.empty()) break;
        result += text.front();
        if (text.front() == ',') ++index;
    }
    return result;
}
