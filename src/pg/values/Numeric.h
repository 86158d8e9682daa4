#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "pg/values/WireValue.h"
#include "runtime/Bytes.h"
#include "runtime/Number.h"

// One NUMERIC value in the server's own layout: groups of four decimal digits, the highest first.
// The value is the sum of Digits[i] x 10000^(Weight - i). Zeros may stand at either end, so one value has several layouts.
class TPgNumeric final : public TPgWireValue {
public:
    enum SignCode : std::int32_t {
        Positive = 0,
        Negative = 0x4000,
        NaN = 0xC000,
        PositiveInfinity = 0xD000,
        NegativeInfinity = 0xF000
    };

    std::int32_t Weight = 0;
    std::int32_t Sign = Positive;
    std::int32_t Scale = 0;             // digits after the point that the value was written with
    std::vector<std::uint16_t> Digits;  // none for zero, NaN and the infinities

    TPgNumeric() = default;  // null
    explicit TPgNumeric(std::string_view text) { SetAsString(text); }
    TPgNumeric(std::int32_t weight, std::int32_t scale, std::int32_t sign, std::vector<std::uint16_t> digits)
        : Weight(weight), Sign(sign), Scale(scale), Digits(std::move(digits)) {
        SetIsNull(false);
    }

    bool IsFinite() const { return Sign == Positive || Sign == Negative; }

    // "NaN", "Infinity", "-Infinity", or a decimal number, also with an exponent. Written without zeros at the end.
    std::string GetAsString() const override;
    void SetAsString(std::string_view text) override;
    std::string GetServerText() const override;  // with the zeros of its scale
    std::optional<std::partial_ordering> CompareWith(std::string_view text) const override;

    double GetAsFloat() const;
    void SetAsFloat(double value);         // 15 digits, 18 for whole numbers
    std::int64_t GetAsInt64() const;       // "Cannot convert type" for a fraction, or beyond 64 bits
    std::int64_t TruncateToInt64() const;  // drops the fraction
    void SetAsInt64(std::int64_t value);
    TBcd GetAsBCD() const;                     // digits of the fraction beyond the 64th are dropped
    std::optional<TBcd> FindExactBCD() const;  // nothing when there are more
    void SetAsBCD(const TBcd& value);

    // As the server rounds for a column with that scale: halves away from zero. Below 0 there are zeros before the point.
    void RoundTo(std::int32_t scale);

    // The server's binary format.
    void ReadWire(std::string_view bytes) override;
    void WriteWire(ByteBuffer& out) const;

private:
    bool IsZero() const override { return Digits.empty() && Weight == 0 && Sign == Positive && Scale == 0; }
    void Clear() override { SetSpecial(Positive); }
    void SetSpecial(SignCode sign);
    void Normalize();
    void CheckRange() const;  // of the server, which also keeps texts at a sane length
};

// By value, whatever the layout. NaN is not comparable.
std::partial_ordering Compare(const TPgNumeric& a, const TPgNumeric& b);
// -1, 0 or 1 for two values in the binary format. NaN comes last, as the server sorts.
int CompareNumericWire(std::string_view a, std::string_view b);
