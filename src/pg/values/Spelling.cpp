/*
 * Spells Variant values as text for the server. SpellValue tries bytes, moments, shared objects
 * and plain values in turn. The various date and time types first become a Moment through
 * FindMoment, and SpellMoment then writes it to suit the type it is meant for, above all in
 * whether a time and a zone appear.
 */
#include "pg/values/Spelling.h"

#include <cmath>
#include <cstdlib>
#include <utility>

#include "data/Blob.h"
#include "data/SharedObject.h"
#include "data/SqlTimeStamp.h"
#include "pg/values/TimeStamp.h"
#include "pg/values/TimeStampText.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Error.h"
#include "runtime/Number.h"

// Anything but a blob passes through unchanged. A blob becomes text if it is Unicode or meant for
// a type other than bytea; with typeOid 0 its bytes stay bytes.
Variant GetContent(const Variant& value, std::uint32_t typeOid) {
    auto* blob = value.Get<TBlob>();
    if (!blob) return value;
    if (blob->IsNull()) return Variant::NullValue();
    const bool isText = blob->IsUnicode() || (typeOid != oidBytea && typeOid != 0);
    return isText ? Variant(blob->GetAsString()) : Variant(blob->GetAsBytes());
}

std::string SpellNumber(const Variant& value) {
    if (const float* number = value.Get<float>()) return FloatToText<double>(*number, 0);
    return value.Get<bool>() ? std::to_string(value.ToInt64()) : value.ToText();
}

std::string SpellBytes(std::span<const std::byte> bytes) { return "\\x" + BytesToHex(bytes); }

// Works without a target type, so moments are spelled with typeOid 0.
std::string SpellValue(const Variant& value) {
    if (const auto* bytes = value.Get<Bytes>()) return SpellBytes(*bytes);
    if (const auto moment = FindMoment(value, 0)) return SpellMoment(*moment, 0);
    if (const auto* object = value.Get<TSharedObject>()) {
        if (const auto text = object->FindText()) return *text;
    }
    // Objects that have a text have returned above. Arrays and the remaining objects have no
    // spelling here.
    if (value.Get<Variant::Array>() || value.Get<Ref<TSharedObject>>()) throw EConvertError("Cannot convert type");
    // Booleans are caught here because SpellNumber would write them as integers.
    return value.IsText() || value.Get<bool>() ? value.ToText() : SpellNumber(value);
}

// Moments

namespace {

constexpr std::int32_t MaxServerZone = 16 * 3600;  // the server refuses such an offset

bool IsTimeOfDay(std::uint32_t typeOid) { return typeOid == oidTime || typeOid == oidTimeTZ; }

Moment MomentOf(const TSQLTimeStamp& value, std::uint32_t typeOid) {
    Moment moment;
    // Month 0 marks a value that is only a time.
    moment.HasDate = value.Month != 0;
    if (moment.HasDate) moment.Days = EncodePgDate(FieldsOf(value));
    moment.Ticks = EncodePgTime(FieldsOf(value));
    // Fields show times on the first day of 2000, and 24:00 as its end.
    if (IsTimeOfDay(typeOid) && moment.Days == 1 && moment.Ticks == 0) moment.Ticks = PgDayTicks;
    return moment;
}

Moment MomentOf(const TCustomPgTimeStamp& object) {
    Moment moment{object.Days, object.Ticks};
    moment.HasDate = object.HasDate();
    moment.HasTime = object.HasTime();
    moment.Zone = object.GetZone();
    const auto* time = dynamic_cast<const TPgTime*>(&object);
    if (const auto own = time ? time->GetOwnZone() : std::nullopt) {
        // The ticks are counted in the zone of GetZone, which must be there when the time has a
        // zone of its own. They move by the difference, so that the clock fits the zone it is
        // written with.
        moment.Ticks = ShiftTimeOfDay(moment.Ticks, *own - *moment.Zone);
        moment.Zone = own;
    }
    return moment;
}

Moment MomentOf(DateTime value, std::uint32_t typeOid) {
    // Infinity has no days to encode and is told by its ticks.
    if (std::isinf(value.Days)) return {0, value.Days > 0 ? PgInfinity : PgMinusInfinity};
    const auto [days, ticks] = EncodePgTimeStamp(value);
    Moment moment{days, ticks};
    moment.HasTime = ticks != 0 || (typeOid == 0 && value.Days == 0);  // which may be a time of day
    if (!IsTimeOfDay(typeOid)) return moment;
    constexpr double midnight = 1;  // at the end of a day
    moment.HasTime = true;
    // For a time of day, 0 to 1 is a time without date: 0.5 is noon and 1 is 24:00, while 1.5 or
    // -0.5 has a date.
    moment.HasDate = value.Days < 0 || value.Days > midnight;
    if (value.Days == midnight) moment.Ticks = PgDayTicks;
    return moment;
}

std::string Format(const Moment& moment, std::optional<std::int32_t> zone) {
    if (moment.IsInfinite()) return moment.IsPositive() ? "infinity" : "-infinity";
    return SpellDateTime(DecodePgTimeStamp(moment.Days, moment.Ticks), moment.HasDate, moment.HasTime, zone);
}

}  // namespace

bool Moment::IsInfinite() const { return FindInfinity(Days, Ticks) != 0; }
bool Moment::IsPositive() const { return FindInfinity(Days, Ticks) > 0; }

// A time without date has no day to look up. With a date, the offset is the one at that moment,
// which can differ between summer and winter.
std::int32_t Moment::ZoneOrLocal() const {
    if (Zone) return *Zone;
    if (!HasDate) return GetUtcOffsetSeconds();
    return GetUtcOffsetSecondsAt(DecodePgTimeStamp(Days, Ticks));
}

// An empty result means that the value is no moment, and SpellValue then goes on to other kinds.
std::optional<Moment> FindMoment(const Variant& value, std::uint32_t typeOid) {
    if (const auto* stamp = value.Get<TSQLTimeStamp>()) return MomentOf(*stamp, typeOid);
    if (const auto* stamp = value.Get<TSQLTimeStampOffset>()) {
        Moment moment = MomentOf(*stamp, typeOid);
        moment.Zone = ZoneMinutes(*stamp) * 60;
        return moment;
    }
    if (const auto* days = value.Get<DateTime>()) return MomentOf(*days, typeOid);
    const auto* moment = value.Get<TCustomPgTimeStamp>();
    return moment ? std::optional(MomentOf(*moment)) : std::nullopt;
}

std::string SpellMoment(Moment moment, std::uint32_t typeOid) {
    const auto* type = FindBuiltInType(typeOid);  // a type of the user's own may have a time zone below
    // Infinity, or a built-in type that is no moment, gets no local zone added.
    if (moment.IsInfinite() || (type && type->Kind != PgBuiltInType::Moment)) return Format(moment, moment.Zone);
    // A date is the start of its day here, not in the session's zone. As a date it needs no time.
    moment.HasTime |= type && typeOid != oidDate;
    // Types without time zone pass over the zone. It counts when the column has another type by now.
    std::int32_t zone = moment.ZoneOrLocal();
    if (std::abs(zone) >= MaxServerZone) {
        // These types ignore the zone, so leaving it out changes nothing for them.
        if (typeOid == oidDate || typeOid == oidTime || typeOid == oidTimeStamp) return Format(moment, std::nullopt);
        // Moves the moment to UTC and sets zone to 0 in one step: 20:00 at +17:00 becomes 03:00 at
        // +00:00, the same instant.
        if (typeOid == oidTimeStampTZ) ShiftTimeStampBySeconds(moment.Days, moment.Ticks, -std::exchange(zone, 0));
    }
    return Format(moment, zone);
}
