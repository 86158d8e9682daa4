#include "data/convert/DataConverters.h"

#include <array>

#include "data/convert/ConvertCopy.h"
#include "data/convert/ConvertGuid.h"
#include "data/convert/ConvertMoment.h"
#include "data/convert/ConvertNumber.h"
#include "runtime/Bytes.h"
#include "runtime/Variant.h"

namespace {

TConvertStatus StoreVariant(TValueConvertInfo& info, Variant value) {
    *static_cast<Variant*>(info.Dest) = std::move(value);
    return csSuccess;
}

// From each family of types

template <TDataType To, class T> TConvertStatus FromNumber(TValueConvertInfo& info, const T& value, std::string_view image) {
    if constexpr (To == dtVariant) {
        if constexpr (std::is_same_v<T, Currency> || std::is_same_v<T, TBcd> || std::is_same_v<T, long double>) {
            return StoreVariant(info, static_cast<double>(ToExtended(value)));
        } else {
            return StoreVariant(info, value);
        }
    } else if constexpr (IsBytesType(To)) {
        return StoreImage(info, To, image);
    } else if constexpr (IsTextType(To)) {
        return StoreValueText(info, To, NumberText(value), !std::is_integral_v<T>);
    } else {
        return StoreNumber<To>(info, value);
    }
}

template <TDataType From, TDataType To> TConvertStatus FromMoment(TValueConvertInfo& info) {
    const auto value = LoadStored<From>(info.Source);
    if constexpr (IsBytesType(To)) {
        return StoreImage(info, To, ImageOf<From>(value));
    } else {
        const auto moment = MomentOfValue<From>(value);
        if constexpr (From == dtSQLTimeStamp && To == dtSQLTimeStampOffset) {
            if (moment.Status == csSuccess) return Store<To>(info, WithLocalOffset(value));  // also without a date
        }
        if constexpr (IsTextType(To)) {
            constexpr bool hasFields = From == dtSQLTimeStamp || From == dtSQLTimeStampOffset;  // which are shown as they are
            if (hasFields || moment.Status == csSuccess)
                return StoreValueText(info, To, MomentText<From>(info, value, moment.Fields));
            StoreText(info, To, "");
            return moment.Status;
        } else {
            try {
                return StoreMoment<To>(info, moment);
            } catch (const EConvertError&) {
                return StoreMoment<To>(info, {.Status = csInvalidDateTimeValue});  // a year that the type does not have
            }
        }
    }
}

template <TDataType To> TConvertStatus FromText(TValueConvertInfo& info, std::string_view text) {
    if constexpr (IsTextType(To)) {
        return StoreText(info, To, text);
    } else if constexpr (To == dtGuid) {
        return StoreGuid(info, text);
    } else if constexpr (IsMomentType(To)) {
        const auto moment = ParseMoment(info, text);
        const auto& fields = moment.Fields;
        if (moment.Status == csSuccess) {
            // The day of a text is stored in any case, and for a time it does not matter.
            if constexpr (To == dtTime) return Store<To>(info, MSecsOfDay(fields));
            if constexpr (To == dtDate) {
                Store<To>(info, DayNumber(fields.Year, fields.Month, fields.Day));
                return MSecsOfDay(fields) == 0 ? csSuccess : csDataTruncated;
            }
        }
        return StoreMoment<To>(info, moment);
    } else {
        return StoreNumber<To>(info, Trim(text));
    }
}

// Bytes that are the image of a fixed-size value. An empty blob is a zero.
template <TDataType From, TDataType To> TConvertStatus FromImage(TValueConvertInfo& info, std::string_view bytes) {
    Stored<To> value{};
    auto status = csSuccess;
    if (bytes.size() != StoredSize<To> && !(From == dtBlob && bytes.empty())) {
        status = From == dtBlob ? csInvalidBlobValue : csInvalidBinaryValue;
        if (!info.IgnoreConvertErrors) return status;
    }
    // Bytes that are missing stay what they were.
    if (status != csSuccess && To < dtDate) value = LoadStored<To>(info.Dest);
    if (!bytes.empty()) std::memcpy(static_cast<void*>(&value), bytes.data(), std::min(bytes.size(), StoredSize<To>));
    if constexpr (To == dtBoolean) {
        value = value != 0 ? -1 : 0;
    } else if constexpr (IsMomentType(To)) {
        // A part of a floating-point number is another one.
        if (To == dtDateTime && status != csSuccess) return StoreMoment<To>(info, {.Status = status});
        if constexpr (To == dtSQLTimeStampOffset) {
            if (IsValidSQLTimeStamp(value) && std::abs(value.TimeZoneMinute) > 59) {
                value.TimeZoneMinute = 0;  // the rest is kept
                return Refuse<To>(info, status == csSuccess ? csInvalidSQLTimeStampValue : status, value);
            }
        }
        if (const auto moment = MomentOfValue<To>(value); moment.Status != csSuccess) {
            const auto problem = StoreMoment<To>(info, moment);
            return status == csSuccess ? problem : status;
        }
    }
    Store<To>(info, value);
    return status;
}

template <TDataType From, TDataType To> TConvertStatus FromBytes(TValueConvertInfo& info) {
    auto bytes = LoadBytes(info, From);
    if constexpr (IsBytesType(To)) {
        return StoreBytes(info, To, bytes);
    } else if constexpr (IsTextType(To)) {
        // Bytes of a fixed size are filled up with zeros.
        if (From == dtBytes || From == dtBytesRef) bytes = bytes.substr(0, bytes.find_last_not_of('\0') + 1);
        std::string units(IsWideText(To) ? bytes : "");
        if (units.size() % 2 != 0) units += '\0';
        return StoreBytes(info, To, IsWideText(To) ? units : bytes);
    } else if constexpr (To == dtVariant) {
        const auto offset = static_cast<std::size_t>(std::max(info.SourceOffset, 0));
        return StoreVariant(info, ToBytes(AsBytes(bytes.substr(std::min(offset, bytes.size())))));
    } else if constexpr (To == dtGuid) {
        return StoreGuidBytes(info, bytes);
    } else {
        return FromImage<From, To>(info, bytes);
    }
}

// The value as it lies in memory, if it is of one of these types.
template <class... Types> std::string_view FindImage(const Variant& value) {
    std::string_view image;
    const auto take = [&]<class T>(const T* held) {
        if (held) image = {reinterpret_cast<const char*>(held), sizeof(T)};
    };
    (take(value.Get<Types>()), ...);
    return image;
}

// Texts with their closing zero.
TConvertStatus StoreVariantBytes(TValueConvertInfo& info, TDataType type, const Variant& value) {
    if (value.IsNull()) {
        info.DestLen = info.DestOffset;
        return csSuccess;
    }
    if (const auto* text = value.Get<std::string>()) return StoreBytes(info, type, {text->c_str(), text->size() + 1});
    if (const auto* text = value.Get<std::u16string>()) {
        return StoreBytes(info, type, {reinterpret_cast<const char*>(text->c_str()), (text->size() + 1) * sizeof(char16_t)});
    }
    if (const auto* bytes = value.Get<Bytes>()) return StoreBytes(info, type, AsText(*bytes));
    if (const auto* flag = value.Get<bool>()) return StoreBytes(info, type, {*flag ? "\xFF" : "\0", 1});
    const auto image = FindImage<std::int8_t, std::uint8_t, std::int16_t, std::uint16_t, std::int32_t, std::uint32_t,
                                 std::int64_t, std::uint64_t, float, double, Currency, DateTime>(value);
    return image.empty() ? csInvalidDataMapping : StoreBytes(info, type, image);
}

template <TDataType To> TConvertStatus FromVariant(TValueConvertInfo& info) {
    const Variant value = *static_cast<const Variant*>(info.Source);
    if constexpr (IsBytesType(To)) {
        return StoreVariantBytes(info, To, value);
    } else if constexpr (IsTextType(To)) {
        std::string text;
        try {
            text = value.ToText();
        } catch (const Exception&) {
            if (!info.IgnoreConvertErrors) return csInvalidDataMapping;
            StoreText(info, To, "");
            return csInvalidDataMapping;
        }
        return StoreText(info, To, text);
    } else {
        try {
            if constexpr (IsMomentType(To)) return StoreMoment<To>(info, {DecodeDateTime(value.ToDateTime())});
            if constexpr (To == dtUInt64) return StoreNumber<To>(info, value.ToUInt64());
            if constexpr (IsIntegerType(To)) return StoreNumber<To>(info, value.ToInt64());
            if constexpr (To == dtBoolean) return StoreNumber<To>(info, value.ToBool());
            if constexpr (To == dtBCD || To == dtFMTBCD) {
                // What is exact stays so.
                if (value.IsText()) return StoreNumber<To>(info, std::string_view(value.ToText()));
                if (const auto* amount = value.Get<Currency>()) return StoreNumber<To>(info, *amount);
                if (const auto* decimal = value.Get<std::shared_ptr<const TBcd>>()) return StoreNumber<To>(info, **decimal);
                if (value.Type() == VarType::UInt64) return StoreNumber<To>(info, value.ToUInt64());
                if (value.IsWhole()) return StoreNumber<To>(info, value.ToInt64());
            }
            return StoreNumber<To>(info, value.ToExtended());
        } catch (const ERangeError&) {
            return Refuse<To>(info, csValueOutOfRange, Stored<To>{});
        } catch (const Exception&) {
            return Refuse<To>(info, InvalidStatusOf(To), Stored<To>{});
        }
    }
}

// A part of an identifier is none: zeros, or no bytes at all, take its place.
TConvertStatus StoreWholeGuid(TValueConvertInfo& info, TDataType type, std::string_view bytes) {
    const auto room = static_cast<std::size_t>(std::max(info.DestLen, 0));
    if (room >= bytes.size()) return StoreImage(info, type, bytes);
    if (type == dtVarBytes) StoreImage(info, type, "");
    if (type == dtBytes && info.IgnoreConvertErrors) StoreImage(info, type, std::string(room, '\0'));
    return csBinaryTruncated;
}

template <TDataType From, TDataType To> TConvertStatus Convert(TValueConvertInfo& info) {
    if constexpr (From == dtVariant) {
        return FromVariant<To>(info);
    } else if constexpr (From == dtGuid) {
        if constexpr (To == dtString || To == dtHeapString) FindLength(info, From);
        const auto text = LoadBytes(info, dtGuid);
        if constexpr (To == dtBytes || To == dtVarBytes) {
            return StoreWholeGuid(info, To, GuidBytesOf(text));
        } else {
            return IsBytesType(To) ? StoreBytes(info, To, GuidBytesOf(text)) : StoreText(info, To, text);
        }
    } else if constexpr (IsTextType(From) && (IsBytesType(To) || (IsTextType(To) && IsWideText(From) == IsWideText(To)))) {
        if constexpr (IsStringType(To)) FindLength(info, From);
        const auto status = StoreBytes(info, To, LoadBytes(info, From));
        return status == csBinaryTruncated && To == dtBlob ? csStringTruncated : status;
    } else if constexpr (IsTextType(From)) {
        std::string memory;
        const auto text = LoadText(info, From, memory);
        if constexpr (To == dtVariant) {
            return StoreVariant(info, IsWideText(From) ? Variant(DecodeUtf8(text)) : Variant(text));
        } else {
            return FromText<To>(info, text);
        }
    } else if constexpr (IsBytesType(From)) {
        return FromBytes<From, To>(info);
    } else if constexpr (IsMomentType(From)) {
        return FromMoment<From, To>(info);
    } else if constexpr (From == dtBoolean) {
        const bool value = LoadStored<From>(info.Source) != 0;
        return FromNumber<To>(info, value, ImageOf<dtInt16>(value));
    } else if constexpr (From == dtCurrency && To == dtBCD) {
        constexpr long double binaryNoise = 0.09L;  // of the fourth place: the amount has no other digits
        return StoreBcd(info, LoadStored<From>(info.Source), binaryNoise);
    } else {
        const auto value = LoadStored<From>(info.Source);
        return FromNumber<To>(info, value, ImageOf<From>(value));
    }
}

// The table

using TypeSet = std::uint64_t;

template <class... Types> constexpr TypeSet SetOf(Types... types) { return ((TypeSet{1} << types) | ...); }
constexpr bool Contains(TypeSet set, TDataType type) { return set >> type & 1; }

constexpr TypeSet Decimals = SetOf(dtBCD, dtFMTBCD);
constexpr TypeSet Numbers = SetOf(dtInt8, dtInt16, dtInt32, dtInt64, dtUInt8, dtUInt16, dtUInt32, dtUInt64, dtSingle, dtFloat,
                                  dtExtended, dtCurrency, dtBoolean) |
                            Decimals;
constexpr TypeSet Moments = SetOf(dtDate, dtTime, dtDateTime, dtSQLTimeStamp, dtSQLTimeStampOffset);
constexpr TypeSet Strings = SetOf(dtString, dtHeapString, dtWideString, dtHeapWideString);
constexpr TypeSet WideStrings = SetOf(dtWideString, dtHeapWideString);
constexpr TypeSet Memos = SetOf(dtMemo, dtWideMemo);
constexpr TypeSet Binaries = SetOf(dtBytes, dtVarBytes, dtHeapVarBytes);
constexpr TypeSet AllBinaries = Binaries | SetOf(dtBytesRef);

// What the values of a type convert into.
constexpr TypeSet TargetsOf(TDataType source) {
    constexpr auto all = Numbers | Moments | Strings | Binaries, common = Strings | Binaries;
    const auto others = ~SetOf(source);
    if (Contains(Decimals, source)) return Numbers | common | SetOf(dtVariant);
    if (Contains(Numbers, source)) return (Numbers & others) | common | SetOf(dtVariant);
    if (source == dtDate || source == dtTime) return (Moments & ~SetOf(dtDate, dtTime)) | common | SetOf(dtVariant);
    if (source == dtDateTime) return (Moments & others) | common | SetOf(dtVariant);
    if (Contains(Moments, source)) return (Moments & others) | common;
    if (Contains(Strings, source)) return all | Memos | SetOf(dtVariant, dtGuid);
    if (Contains(Memos, source)) return all | (Memos & others) | SetOf(dtBytesRef);
    if (source == dtBlob) return all | Memos | SetOf(dtVariant);
    if (Contains(AllBinaries, source)) return all | SetOf(dtBytesRef, dtBlob, dtVariant, dtGuid);
    if (source == dtVariant) return Numbers | SetOf(dtDate, dtTime, dtDateTime) | common;
    return source == dtGuid ? common : 0;
}

int SameSize(int size) { return size; }
int ZeroSize(int) { return 0; }
int GuidLength(int) { return GuidTextSize; }
int CharsToBytes(int size) { return size * 2; }
int BytesToChars(int size) { return size / 2; }

constexpr TSizeConverterMethod LengthConverterOf(TDataType from, TDataType to) {
    constexpr auto sized = Strings | AllBinaries;
    if (Contains(Decimals, to)) {
        if (Contains(Decimals, from)) return SameSize;
        return Contains(Numbers | sized, from) ? ZeroSize : nullptr;
    }
    if (from == dtGuid || to == dtGuid) return GuidLength;
    if (!Contains(sized, from) || !Contains(sized, to)) return nullptr;
    if (Contains(WideStrings, from) && Contains(AllBinaries, to)) return CharsToBytes;
    if (Contains(AllBinaries, from) && Contains(WideStrings, to)) return BytesToChars;
    return SameSize;
}

constexpr std::size_t PairCount = 756;
using ConverterTable = std::array<TOnDemandConverter, PairCount>;

template <int From, int To> constexpr void AddPair(ConverterTable& table, std::size_t& count) {
    constexpr TDataType from{From}, to{To};
    if constexpr (Contains(TargetsOf(from), to)) {
        const auto length = LengthConverterOf(from, to);
        // An amount that is written to a decimal is taken at its word.
        constexpr auto back = from == dtBCD && to == dtCurrency ? dtFloat : to;
        table[count++] = {from, to, Convert<from, to>, Convert<back, from>, length, Contains(Decimals, to) ? length : nullptr};
    }
}

template <int From, int... To>
constexpr void AddPairsOf(ConverterTable& table, std::size_t& count, std::integer_sequence<int, To...>) {
    (AddPair<From, To>(table, count), ...);
}

constexpr int TypeCount = dtGuid + 1;

template <int... From> constexpr ConverterTable MakeTable(std::integer_sequence<int, From...>) {
    ConverterTable table;
    std::size_t count = 0;
    (AddPairsOf<From>(table, count, std::make_integer_sequence<int, TypeCount>()), ...);
    return table;
}

constexpr ConverterTable Table = MakeTable(std::make_integer_sequence<int, TypeCount>());
static_assert(Table.back().SourceDataType != dtUnknown);  // there are that many

}  // namespace

std::span<const TOnDemandConverter> GetDataConverters() { return Table; }
