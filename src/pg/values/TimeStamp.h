#pragma once

#include <compare>
#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <string_view>

#include "data/SharedObject.h"
#include "pg/values/TypeCodes.h"
#include "runtime/DateTime.h"

inline constexpr std::int32_t PgDateInfinity = std::numeric_limits<std::int32_t>::max();
inline constexpr std::int32_t PgDateMinusInfinity = std::numeric_limits<std::int32_t>::min();

// 1 for infinity, -1 for -infinity, 0 for a finite value.
constexpr int FindInfinity(std::int32_t days, std::int64_t ticks) {
    return (ticks == PgInfinity || days == PgDateInfinity) - (ticks == PgMinusInfinity || days == PgDateMinusInfinity);
}

// The calendar of the server: days from 2000-01-01, ticks in microseconds of the day.
// Encoding checks all fields and raises EConvertError: "Month is out of range"...
std::int32_t EncodePgDate(const DateTimeFields& date);
std::int64_t EncodePgTime(const DateTimeFields& time);
DateTimeFields DecodePgTimeStamp(std::int32_t days, std::int64_t ticks);

// Of a day count, whose fraction counts forward from midnight.
DaysAndTicks EncodePgTimeStamp(DateTime value);

// A time of day in another zone, so many seconds further east. 24:00 has no other name there.
std::int64_t ShiftTimeOfDay(std::int64_t ticks, std::int32_t seconds);

// Moves a finite time stamp.
void ShiftTimeStampBySeconds(std::int32_t& days, std::int64_t& ticks, std::int32_t seconds);

// Date, time and time stamp as objects, for values beyond what a DateTime holds: 4714 BC to the year 294276, and infinity.
class TCustomPgTimeStamp : public TVkSharedObject {
public:
    std::int32_t Days = 0;            // 0 in times; a date can be PgDateInfinity and PgDateMinusInfinity
    std::int64_t Ticks = 0;           // 0 in dates; a time stamp can be PgInfinity and PgMinusInfinity
    bool HasTimeZone = false;         // of a type with time zone
    std::int32_t TimeZoneOffset = 0;  // then Days and Ticks are local to this zone, in seconds east

    virtual bool HasDate() const { return true; }
    virtual bool HasTime() const { return true; }
    bool IsInfinite() const { return FindInfinity(Days, Ticks) != 0; }
    DateTimeFields GetFields() const { return DecodePgTimeStamp(Days, Ticks); }  // of a finite value

    // The zone that Days and Ticks are local to, when the value says it: it is of a type with time zone, or was set from a text
    // that names one. Without a zone it is local time, with the offset of its own date.
    std::optional<std::int32_t> GetZone() const;

    std::string GetAsString() const override;
    std::string GetServerText() const override;  // with the digits that its second has

    DateTime GetAsDateTime() const;
    void SetAsDateTime(DateTime value);
    // A value that a TSQLTimeStamp cannot hold becomes 0001-01-01 00:00:00 or 9999-12-31 23:59:59.999999. Year, month and day of
    // a time are 0.
    TSQLTimeStamp GetAsSQLTimeStamp() const;
    void SetAsSQLTimeStamp(const TSQLTimeStamp& value);

    // `isZoned`: what a text says of its zone. Without a text the type says it.
    void SetTo(std::int32_t days, std::int64_t ticks, std::optional<bool> isZoned = std::nullopt);

private:
    bool IsZero() const final { return Days == 0 && Ticks == 0; }
    void Clear() final { Days = 0, Ticks = 0; }
    std::string Format(std::string_view pattern) const;

    std::optional<bool> isZoned_;
};

class TPgTimeStamp final : public TCustomPgTimeStamp {
public:
    void SetAsString(std::string_view text) override;  // without a zone in the text, the local one
};

class TPgDate final : public TCustomPgTimeStamp {
public:
    bool HasTime() const override { return false; }
    void SetAsString(std::string_view text) override;
};

class TPgTime final : public TCustomPgTimeStamp {
public:
    bool HasDate() const override { return false; }
    void SetAsString(std::string_view text) override;

    // The zone that the server has the time in, which is shown in another one. It counts as long as nobody changes what is shown.
    void SetOwnZone(std::int32_t seconds) { own_ = {Ticks, TimeZoneOffset, seconds}; }
    std::optional<std::int32_t> GetOwnZone() const;

private:
    struct Own {
        std::int64_t Ticks;
        std::int32_t ShownZone, Zone;
    };
    std::optional<Own> own_;
};

// By the values as shown; infinity is beyond everything.
std::strong_ordering Compare(const TCustomPgTimeStamp& a, const TCustomPgTimeStamp& b);
