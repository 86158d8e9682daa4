/*
 * Builds the table that turns the server's own value types into the common data types and back,
 * and tells which storage type a column is fetched as. Numerics are converted through their
 * integer, floating or BCD form, and the other values go through text, with a pair of functions
 * for writing and reading it. The templates are instantiated for each pair of types and registered
 * by MakeConverters, which GetPgConverters hands to MakeOnce. Converters work on a
 * TValueConvertInfo, whose Source or Dest points to a Ref for the server's types.
 */
#include "pg/format/Converters.h"

#include <utility>

#include "data/convert/ConvertCopy.h"
#include "data/convert/ConvertNumber.h"
#include "pg/format/ValueObject.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Sync.h"

using enum TConvertStatus;

namespace {

using Object = Ref<TVkSharedObject>;

// Source points to the Ref, not to the object, hence two dereferences. The Ref must hold an
// object.
const TVkSharedObject& ObjectOf(const TValueConvertInfo& info) { return **static_cast<const Object*>(info.Source); }

// A source that is no TPgNumeric makes the dynamic_cast throw std::bad_cast, which the handler for
// EConvertError below does not catch.
template <TDataType To> TConvertStatus FromNumeric(TValueConvertInfo& info) {
    const auto& value = dynamic_cast<const TPgNumeric&>(ObjectOf(info));
    try {
        if constexpr (To == dtInt64) {
            // Digits are groups of four decimals, and Weight is the position of the first one.
            // 12.5 has the groups 12 and 5000 with weight 0, and 2 <= 1 fails, so the result is 12
            // with csFractionTruncated.
            const bool isWhole = std::ssize(value.Digits) <= value.Weight + 1;
            return StoreInteger<To>(info, value.TruncateToInt64(), isWhole ? csSuccess : csFractionTruncated);
        } else if constexpr (To == dtBoolean) {
            // Zero is the finite value without digits. The test for IsFinite keeps a NaN or an
            // infinity from passing as zero, and true is stored as -1.
            return Store<To>(info, value.IsFinite() && value.Digits.empty() ? 0 : -1);
        } else if constexpr (IsFloatType(To)) {
            return StoreNumber<To>(info, value.GetAsFloat());
        } else {
            // The smaller integers come here too: dtInt64 alone has the direct way above.
            return StoreNumber<To>(info, value.GetAsBCD());
        }
    } catch (const EConvertError&) {
        // A number that the target cannot hold becomes a status and a zero value instead of an
        // exception.
        return Refuse<To>(info, csValueOutOfRange, Stored<To>{});
    }
}

// Types are offsets from dtInt8, so the sequence covers neighbouring values of TDataType. Moments
// among them are left out by if constexpr, which also keeps FromNumeric from being instantiated
// for them.
template <int... Types> void AddNumbers(TConverterManager& manager, std::integer_sequence<int, Types...>) {
    const auto add = [&]<TDataType To> {
        if constexpr (!IsMomentType(To)) manager.AddOnDemandConverter({dtPgNumeric, To, FromNumeric<To>});
    };
    (add.template operator()<TDataType{Types + dtInt8}>(), ...);
}

template <TDataType From, TDataType To> TConvertStatus WriteText(TValueConvertInfo& info) {
    const auto& value = ObjectOf(info);
    // A geometry gives its text by GetAsString, the other types give the one that the server would
    // write.
    const auto text = From == dtPgGeometry ? value.GetAsString() : value.GetServerText();
    if constexpr (To == dtVariant) {
        *static_cast<Variant*>(info.Dest) = text;
        return csSuccess;
    } else {
        return IsBytesType(To) ? StoreBytes(info, To, text) : StoreText(info, To, text);
    }
}

// The way back from WriteText. `text` may be a view of `memory`, so `memory` has to live until the
// object is made. TextToObject runs before Dest is assigned, so a text that raises leaves Dest as
// it was.
template <TDataType From, TDataType To> TConvertStatus ReadText(TValueConvertInfo& info) {
    std::string memory;
    std::string_view text;
    if constexpr (From == dtVariant) {
        text = memory = static_cast<const Variant*>(info.Source)->ToText();
    } else {
        text = LoadText(info, From, memory);
    }
    // Bytes of a fixed size are filled up with zeros.
    if (IsBytesType(From)) text = text.substr(0, text.find_last_not_of('\0') + 1);
    *static_cast<Object*>(info.Dest) = TextToObject(text, To);
    return csSuccess;
}

int SameSize(int size) { return size; }

// One entry holds both directions, the way back as its second function. Geometries get a second
// entry with the types swapped, so that they can also be the target of a conversion from a text or
// bytes.
template <TDataType Type, TDataType... Texts> void AddTexts(TConverterManager& manager, TSizeConverterMethod size = SameSize) {
    (manager.AddOnDemandConverter({Type, Texts, WriteText<Type, Texts>, ReadText<Texts, Type>, size}), ...);
    if constexpr (Type == dtPgGeometry) {
        (manager.AddOnDemandConverter({Texts, Type, ReadText<Texts, Type>, WriteText<Type, Texts>, size}), ...);
    }
}

template <TDataType... Types> void AddPlainTexts(TConverterManager& manager) {
    (AddTexts<Types, dtString, dtWideString>(manager), ...);
}

// What a column is read as for the types that a rule may ask for.
struct ColumnForm {
    PgDatabaseType Column;
    TDataType Stored;
    std::vector<TDataType> Wanted;
    // Limits of precision, then of scale. Up to 4 digits without a scale fit a dtInt16, as 9999 is
    // below 32767, and up to 9 digits fit a dtInt32; longer ones take dtInt64.
    DBTypeRange Range{};
};

void AddColumnForms(TConverterManager& manager) {
    const std::vector integers{dtInt8, dtUInt8, dtInt16, dtUInt16, dtInt32, dtUInt32, dtInt64};
    const ColumnForm forms[] = {
        {dbCharacter, dtString, {dtString, dtFixedChar}},
        {dbCharacter, dtWideString, {dtWideString, dtFixedWideChar}},
        {dbCharacterVarying, dtMemo, {dtString}, {0, 0}},  // without a length
        {dbCharacterVarying, dtWideMemo, {dtWideString}, {0, 0}},
        {dbCharacterVarying, dtString, {dtString}},
        {dbCharacterVarying, dtWideString, {dtWideString}},
        {dbText, dtMemo, {dtMemo, dtString}},
        {dbText, dtWideMemo, {dtWideMemo, dtWideString}},
        {dbBytea, dtMemo, {dtMemo, dtString}},
        {dbBytea, dtWideMemo, {dtWideMemo, dtWideString}},
        {dbReal, dtSingle, {dtSingle}},
        {dbNumeric, dtPgNumeric, {dtString, dtWideString}},
        {dbNumeric, dtFloat, {dtFloat, dtCurrency}},
        {dbNumeric, dtBCD, {dtBCD}},
        {dbNumeric, dtFMTBCD, {dtFMTBCD}},
        {dbNumeric, dtInt16, integers, {1, 4, 0, 0}},
        {dbNumeric, dtInt32, integers, {5, 9, 0, 0}},
        {dbNumeric, dtInt64, integers, {10, -1, 0, 0}},
        {dbDate, dtDate, {dtDate, dtDateTime, dtSQLTimeStamp}},
        {dbDate, dtPgDate, {dtPgDate}},
        {dbTime, dtTime, {dtTime, dtDateTime}},
        {dbTime, dtSQLTimeStamp, {dtSQLTimeStamp}},
        {dbTime, dtPgTime, {dtPgTime, dtPgTimeTZ}},
        {dbTimeTZ, dtTime, {dtTime, dtDateTime}},
        {dbTimeTZ, dtSQLTimeStamp, {dtSQLTimeStamp}},
        {dbTimeTZ, dtPgTimeTZ, {dtPgTimeTZ, dtPgTime}},
        {dbTimeStamp, dtDateTime, {dtTime, dtDate, dtDateTime}},
        {dbTimeStamp, dtSQLTimeStamp, {dtSQLTimeStamp}},
        {dbTimeStamp, dtPgTimeStamp, {dtPgTimeStamp, dtPgTimeStampTZ}},
        {dbTimeStampTZ, dtDateTime, {dtTime, dtDate, dtDateTime}},
        {dbTimeStampTZ, dtSQLTimeStamp, {dtSQLTimeStamp}},
        {dbTimeStampTZ, dtPgTimeStampTZ, {dtPgTimeStampTZ, dtPgTimeStamp}},
    };
    for (const auto& form : forms) {
        for (const auto type : form.Wanted) manager.AddFetchConverter({form.Column, form.Range, type, form.Stored});
    }
}

TConverterManager MakeConverters() {
    TConverterManager manager;
    // The 1 added makes the sequence end with dtBoolean itself.
    AddNumbers(manager, std::make_integer_sequence<int, dtBoolean - dtInt8 + 1>());
    AddPlainTexts<dtPgNumeric, dtPgDate, dtPgTime, dtPgTimeTZ, dtPgTimeStamp, dtPgTimeStampTZ>(manager);
    AddTexts<dtPgGeometry, dtString, dtHeapString, dtWideString, dtHeapWideString, dtBytes, dtBytesRef, dtVarBytes,
             dtHeapVarBytes>(manager);
    // These types are registered without a method for the size, unlike the ones above.
    AddTexts<dtPgGeometry, dtVariant, dtMemo, dtWideMemo, dtBlob>(manager, nullptr);

    AddColumnForms(manager);
    return manager;
}

}  // namespace

const TConverterManager& GetPgConverters() {
    // The pointer starts as null, and MakeOnce gets the function that builds the manager. Callers
    // share it as const, so no converter can be added later.
    static std::atomic<const TConverterManager*> converters;
    return MakeOnce(converters, [] { return std::make_unique<const TConverterManager>(MakeConverters()); });
}
