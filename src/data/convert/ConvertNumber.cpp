/*
 * Stores numbers as the two decimal types. For a dtBCD each source is first brought to
 * ten-thousandths in a Currency, and the Currency overload of StoreBcd then applies the scale of
 * the destination. For a dtFMTBCD texts are parsed to a TBcd, which is checked against scale and
 * then precision. A loss found on the way is handed on as a status, and Refuse decides whether a
 * replacement is stored.
 */
#include "data/convert/ConvertNumber.h"

#include <algorithm>

namespace {

// Times 10000 this still fits into 64 bits, so the products below cannot overflow.
constexpr std::int64_t MaxWhole = 922337203685477;  // of a dtBCD

}  // namespace

TConvertStatus StoreBcd(TValueConvertInfo& info, Currency value, TConvertStatus status) {
    constexpr std::int64_t divisors[] = {10000, 1000, 100, 10};  // by scale
    const bool isLimited = info.DestLen > 0 || info.DestScale > 0;
    if (isLimited && info.DestScale >= 0 && info.DestScale < 4) {
        // At scale 2, 1.2345 is 12345 units: 45 are lost and 12300 stay. The remainder has the
        // sign of the value, so negative ones are cut towards zero as well. An earlier loss keeps
        // its status.
        if (const auto lost = value.Units % divisors[info.DestScale]) {
            return Refuse<dtBCD>(info, status == csSuccess ? csInvalidValueScale : status, Currency{value.Units - lost});
        }
    }
    Store<dtBCD>(info, value);
    return status;
}

TConvertStatus StoreBcd(TValueConvertInfo& info, const TBcd& value) {
    TBcd cut;
    const auto status = NormalizeBcd(value, cut, 64, 4) ? csSuccess : csFractionTruncated;
    if (status != csSuccess && !info.IgnoreConvertErrors) return status;
    auto text = BcdToText(cut);
    std::size_t places = 0;
    if (const auto point = text.find('.'); point != std::string::npos) {
        places = text.size() - point - 1;
        text.erase(point, 1);
    }
    // Without its point the text counts ten-thousandths once it has four places: 1.5 becomes 15,
    // then 15000. The cut to 4 places above keeps this count from going below zero.
    text.append(4 - places, '0');
    if (const auto units = TryParseInt64(text)) return StoreBcd(info, Currency{*units}, status);
    using Limits = std::numeric_limits<std::int64_t>;
    return Refuse<dtBCD>(info, csValueOutOfRange, Currency{text.starts_with('-') ? Limits::min() : Limits::max()});
}

TConvertStatus StoreBcd(TValueConvertInfo& info, long double value, long double tolerance) {
    // Written as a negation so that NaN, which fails every comparison, is refused too.
    if (!(std::fabs(value) <= MaxWhole)) {
        return Refuse<dtBCD>(info, csValueOutOfRange, Currency{(value < 0 ? -MaxWhole : MaxWhole) * 10000});
    }
    // Rounding at the eighth place removes what only the binary form added; the digits behind the fourth are then cut.
    const auto whole = std::trunc(value);
    // The result counts ten-thousandths: 1.23456 gives 2345.6, of which .6 is lost. It can also
    // reach 10000, as for 1.999999999, and the sum below then carries it into the whole part.
    const auto fraction = std::nearbyint((value - whole) * 1e8L) / 10000;
    const bool isExact = std::fabs(fraction - std::trunc(fraction)) <= tolerance;
    if (!isExact && !info.IgnoreConvertErrors) return csFractionTruncated;
    const auto units = static_cast<std::int64_t>(whole) * 10000 + static_cast<std::int64_t>(fraction);
    return StoreBcd(info, Currency{units}, isExact ? csSuccess : csFractionTruncated);
}

TConvertStatus StoreFmtBcd(TValueConvertInfo& info, std::string_view text, TConvertStatus failure) {
    TBcd value;
    return TryTextToBcd(text, value) ? StoreFmtBcd(info, value) : Refuse<dtFMTBCD>(info, failure, TBcd{});
}

TConvertStatus StoreFmtBcd(TValueConvertInfo& info, TBcd value) {
    const int precision = info.DestLen, scale = info.DestScale;
    auto status = csSuccess;
    // Once one of the two is positive, a 0 in the other is a real limit: precision 10 with scale 0
    // takes whole numbers only. A negative one switches its own check off.
    if (precision <= 0 && scale <= 0) return Store<dtFMTBCD>(info, value);
    if (scale >= 0 && BcdFractionDigits(value) > scale) {
        if (!info.IgnoreConvertErrors) return csInvalidValueScale;
        const auto whole = value;
        NormalizeBcd(whole, value, 64, scale);
        status = csInvalidValueScale;
    }
    if (precision >= 0 && BcdSignificantDigits(value) > precision) {
        // The largest value of that precision and scale.
        std::string nines = value.SignSpecialPlaces & 0x80 ? "-" : "";
        // Precision 5 and scale 2 give 999.99, so 123456.7 is replaced by that.
        nines.append(static_cast<std::size_t>(std::max(precision - scale, 0)), '9').append(1, '.');
        nines.append(static_cast<std::size_t>(std::max(scale, 0)), '9');
        TBcd limit;
        if (precision > 0) TryTextToBcd(nines, limit);
        return Refuse<dtFMTBCD>(info, csValueOutOfRange, limit);
    }
    Store<dtFMTBCD>(info, value);
    return status;
}
