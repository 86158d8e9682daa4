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

const TVkSharedObject& ObjectOf(const TValueConvertInfo& info) { return **static_cast<const Object*>(info.Source); }

template <TDataType To> TConvertStatus FromNumeric(TValueConvertInfo& info) {
    const auto& value = dynamic_cast<const TPgNumeric&>(ObjectOf(info));
    try {
        if constexpr (To == dtInt64) {
            const bool isWhole = std::ssize(value.Digits) <= value.Weight + 1;
            return StoreInteger<To>(info, value.TruncateToInt64(), isWhole ? csSuccess : csFractionTruncated);
        } else if constexpr (To == dtBoolean) {
            return Store<To>(info, value.IsFinite() && value.Digits.empty() ? 0 : -1);
        } else if constexpr (IsFloatType(To)) {
            return StoreNumber<To>(info, value.GetAsFloat());
        } else {
            return StoreNumber<To>(info, value.GetAsBCD());
        }
    } catch (const EConvertError&) {
        return Refuse<To>(info, csValueOutOfRange, StoredValue<To>());
    }
}

template <int... Types> void AddNumbers(TConverterManager& manager, std::integer_sequence<int, Types...>) {
    const auto add = [&]<TDataType To> {
        if constexpr (!IsMomentType(To)) manager.AddOnDemandConverter({dtPgNumeric, To, FromNumeric<To>});
    };
    (add.template operator()<TDataType{Types + dtInt8}>(), ...);
}

template <TDataType From, TDataType To> TConvertStatus WriteText(TValueConvertInfo& info) {
    const auto& value = ObjectOf(info);
    const auto text = From == dtPgGeometry ? value.GetAsString() : value.GetServerText();
    if constexpr (To == dtVariant) {
        *static_cast<Variant*>(info.Dest) = text;
        return csSuccess;
    } else {
        return IsBytesType(To) ? StoreBytes(info, To, text) : StoreText(info, To, text);
    }
}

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

template <TDataType Type, TDataType... Texts> void AddTexts(TConverterManager& manager, TSizeConverterMethod size = SameSize) {
    (manager.AddOnDemandConverter({Type, Texts, WriteText<Type, Texts>, ReadText<Texts, Type>, size}), ...);
    if constexpr (Type == dtPgGeometry) {
        (manager.AddOnDemandConverter({Texts, Type, ReadText<Texts, Type>, WriteText<Type, Texts>, size}), ...);
    }
}

// The types that a rule may ask for, and what the column is read as.
constexpr TFetchConverter FetchConverters[] = {
    {dbCharacter, {}, dtString, dtString},
    {dbCharacter, {}, dtFixedChar, dtString},
    {dbCharacter, {}, dtWideString, dtWideString},
    {dbCharacter, {}, dtFixedWideChar, dtWideString},
    {dbCharacterVarying, {0, 0}, dtString, dtMemo},  // without a length
    {dbCharacterVarying, {0, 0}, dtWideString, dtWideMemo},
    {dbCharacterVarying, {}, dtString, dtString},
    {dbCharacterVarying, {}, dtWideString, dtWideString},
    {dbText, {}, dtMemo, dtMemo},
    {dbText, {}, dtWideMemo, dtWideMemo},
    {dbText, {}, dtString, dtMemo},
    {dbText, {}, dtWideString, dtWideMemo},
    {dbBytea, {}, dtMemo, dtMemo},
    {dbBytea, {}, dtWideMemo, dtWideMemo},
    {dbBytea, {}, dtString, dtMemo},
    {dbBytea, {}, dtWideString, dtWideMemo},
    {dbReal, {}, dtSingle, dtSingle},
    {dbNumeric, {}, dtString, dtPgNumeric},
    {dbNumeric, {}, dtWideString, dtPgNumeric},
    {dbNumeric, {}, dtFloat, dtFloat},
    {dbNumeric, {}, dtCurrency, dtFloat},
    {dbNumeric, {}, dtBCD, dtBCD},
    {dbNumeric, {}, dtFMTBCD, dtFMTBCD},
    {dbDate, {}, dtDate, dtDate},
    {dbDate, {}, dtDateTime, dtDate},
    {dbDate, {}, dtSQLTimeStamp, dtDate},
    {dbDate, {}, dtPgDate, dtPgDate},
    {dbTime, {}, dtTime, dtTime},
    {dbTime, {}, dtDateTime, dtTime},
    {dbTime, {}, dtSQLTimeStamp, dtSQLTimeStamp},
    {dbTime, {}, dtPgTime, dtPgTime},
    {dbTime, {}, dtPgTimeTZ, dtPgTime},
    {dbTimeTZ, {}, dtTime, dtTime},
    {dbTimeTZ, {}, dtDateTime, dtTime},
    {dbTimeTZ, {}, dtSQLTimeStamp, dtSQLTimeStamp},
    {dbTimeTZ, {}, dtPgTimeTZ, dtPgTimeTZ},
    {dbTimeTZ, {}, dtPgTime, dtPgTimeTZ},
    {dbTimeStamp, {}, dtTime, dtDateTime},
    {dbTimeStamp, {}, dtDate, dtDateTime},
    {dbTimeStamp, {}, dtDateTime, dtDateTime},
    {dbTimeStamp, {}, dtSQLTimeStamp, dtSQLTimeStamp},
    {dbTimeStamp, {}, dtPgTimeStamp, dtPgTimeStamp},
    {dbTimeStamp, {}, dtPgTimeStampTZ, dtPgTimeStamp},
    {dbTimeStampTZ, {}, dtTime, dtDateTime},
    {dbTimeStampTZ, {}, dtDate, dtDateTime},
    {dbTimeStampTZ, {}, dtDateTime, dtDateTime},
    {dbTimeStampTZ, {}, dtSQLTimeStamp, dtSQLTimeStamp},
    {dbTimeStampTZ, {}, dtPgTimeStampTZ, dtPgTimeStampTZ},
    {dbTimeStampTZ, {}, dtPgTimeStamp, dtPgTimeStampTZ},
};

TConverterManager MakeConverters() {
    TConverterManager manager;
    AddNumbers(manager, std::make_integer_sequence<int, dtBoolean - dtInt8 + 1>());
    AddTexts<dtPgNumeric, dtString, dtWideString>(manager);
    AddTexts<dtPgDate, dtString, dtWideString>(manager);
    AddTexts<dtPgTime, dtString, dtWideString>(manager);
    AddTexts<dtPgTimeTZ, dtString, dtWideString>(manager);
    AddTexts<dtPgTimeStamp, dtString, dtWideString>(manager);
    AddTexts<dtPgTimeStampTZ, dtString, dtWideString>(manager);
    AddTexts<dtPgGeometry, dtString, dtHeapString, dtWideString, dtHeapWideString, dtBytes, dtBytesRef, dtVarBytes,
             dtHeapVarBytes>(manager);
    AddTexts<dtPgGeometry, dtVariant, dtMemo, dtWideMemo, dtBlob>(manager, nullptr);

    for (const auto& converter : FetchConverters) manager.AddFetchConverter(converter);
    for (const auto type : {dtInt8, dtUInt8, dtInt16, dtUInt16, dtInt32, dtUInt32, dtInt64}) {
        manager.AddFetchConverter({dbNumeric, {1, 4, 0, 0}, type, dtInt16});
        manager.AddFetchConverter({dbNumeric, {5, 9, 0, 0}, type, dtInt32});
        manager.AddFetchConverter({dbNumeric, {10, -1, 0, 0}, type, dtInt64});
    }
    return manager;
}

}  // namespace

const TConverterManager& GetPgConverters() {
    static std::atomic<const TConverterManager*> converters;
    return MakeOnce(converters, [] { return std::make_unique<const TConverterManager>(MakeConverters()); });
}
