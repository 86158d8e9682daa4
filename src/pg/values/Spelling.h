#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "runtime/Bytes.h"
#include "runtime/DateTime.h"
#include "runtime/Variant.h"

// How values are spelled for the server: it reads the texts back as the same values.

// Any value, for a type that says nothing about its spelling.
std::string SpellValue(const Variant& value);

// What a blob holds: a text, or bytes for a bytea and where the type is not known (0). Any other value as it is.
Variant GetContent(const Variant& value, std::uint32_t typeOid);

std::string SpellNumber(const Variant& value);
std::string SpellBytes(std::span<const std::byte> bytes);  // \x0aff

// A point in time, as far as a value names one.
struct Moment {
    std::int32_t Days = 0;   // since 2000-01-01; PgDateInfinity and PgDateMinusInfinity
    std::int64_t Ticks = 0;  // microseconds of the day; PgInfinity and PgMinusInfinity
    bool HasDate = true;
    bool HasTime = true;
    std::optional<std::int32_t> Zone;  // the value's own, in seconds east

    bool IsInfinite() const;
    bool IsPositive() const;  // of an infinite one
    // Where the value names no zone it is local time, and a time of day is today's.
    std::int32_t ZoneOrLocal() const;
};

// Nothing for a value that is no date or time. For a type without a date, a day count may be a time of day.
std::optional<Moment> FindMoment(const Variant& value, std::uint32_t typeOid);

std::string SpellMoment(Moment moment, std::uint32_t typeOid);
