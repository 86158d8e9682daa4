#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

#include "pg/values/WireValue.h"
#include "runtime/Bytes.h"

// Months, days and a time span, each with a sign of its own.
class TPgInterval final : public TPgWireValue {
public:
    std::int32_t Months = 0;
    std::int32_t Days = 0;
    double Seconds = 0;

    TPgInterval() = default;  // null
    TPgInterval(std::int32_t months, std::int32_t days, double seconds) : Months(months), Days(days), Seconds(seconds) {
        SetIsNull(false);
    }

    // The same in the fields of a calendar and a clock. Those of one number have its sign.
    struct Fields {
        std::int32_t Years = 0, Months = 0, Days = 0, Hours = 0, Minutes = 0, Seconds = 0, Microseconds = 0;
        bool operator==(const Fields&) const = default;
    };
    Fields DecodeInterval() const;
    void EncodeInterval(int years, int months, int days, int hours, int minutes, int seconds, int microseconds);

    bool IsInfinite() const;  // as those of newer servers can be

    // "1 year 2 mons 3 days 04:05:06.789"; nothing for an interval of zero.
    std::string GetAsString() const override;
    std::string GetServerText() const override;  // "00:00:00" for zero
    // Like a constant in a statement: also "3 weeks", "1.5 days", "@ 1 day 2 hours ago", "P1Y2M", "infinity". Raises
    // EConvertError "Invalid interval string".
    void SetAsString(std::string_view text) override;
    void ReadServerText(std::string_view text);  // in the form of the SQL standard the minus of "-3 4:05:06" counts for both
    std::optional<std::partial_ordering> CompareWith(std::string_view text) const override;

    // The server's binary format, in which the time counts microseconds.
    void ReadWire(std::string_view bytes) override;
    void WriteWire(ByteBuffer& out) const;

    // The time in microseconds: exact, where Seconds is not after 285 years.
    std::int64_t GetTicks() const;
    void SetTicks(std::int64_t ticks);

private:
    bool IsZero() const override { return Months == 0 && Days == 0 && Seconds == 0; }
    void Clear() override { Months = Days = 0, Seconds = 0; }

    std::int64_t ticks_ = 0;  // counts as long as Seconds still says the same
};

// By length, as the server does: a month counts 30 days, a day 24 hours.
std::partial_ordering Compare(const TPgInterval& a, const TPgInterval& b);
