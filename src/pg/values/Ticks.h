#pragma once

#include <cstdint>
#include <limits>

// The server's clock: microseconds, of a day or since 2000-01-01 00:00.

inline constexpr std::int64_t PgInfinity = std::numeric_limits<std::int64_t>::max();
inline constexpr std::int64_t PgMinusInfinity = std::numeric_limits<std::int64_t>::min();
constexpr bool IsInfiniteTicks(std::int64_t ticks) { return ticks == PgInfinity || ticks == PgMinusInfinity; }
inline constexpr std::int64_t PgDayTicks = 86'400'000'000;  // microseconds of a day

// Any number of microseconds as whole days and a time of day.
struct DaysAndTicks {
    std::int32_t Days;
    std::int64_t Ticks;
};
constexpr DaysAndTicks SplitTicks(std::int64_t ticks) {
    const std::int64_t days = ticks / PgDayTicks - (ticks % PgDayTicks < 0);
    return {static_cast<std::int32_t>(days), ticks - days * PgDayTicks};
}

// The ticks since 2000 of a time stamp beyond the years 1 to 9999, as a dtSQLTimeStamp cell holds them: negative, where no packed
// fields are. Fetching one raises an error.
constexpr std::int64_t PackFarTicks(std::int64_t ticks) { return ticks < 0 ? ticks : -ticks; }
constexpr std::int64_t UnpackFarTicks(std::int64_t packed) {
    constexpr std::int64_t longerThanBC = 7600 * 365 * PgDayTicks;  // the calendar begins in 4714 BC
    return packed > -longerThanBC || packed == PgMinusInfinity ? packed : -packed;
}
