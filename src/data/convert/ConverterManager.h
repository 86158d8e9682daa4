#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "data/DataTypes.h"
#include "data/convert/ConvertInfo.h"
#include "data/convert/DBTypeInfos.h"

// How values of one storage type become those of another, and back.
struct TOnDemandConverter {
    TDataType SourceDataType = dtUnknown;
    TDataType DestDataType = dtUnknown;
    TConverterMethod Converter = nullptr;
    TConverterMethod BackConverter = nullptr;
    TSizeConverterMethod LengthConverter = nullptr;  // the declared length and scale of the destination; may be missing
    TSizeConverterMethod ScaleConverter = nullptr;
};

// How a column is read when a rule wants it as DestDataType: as InternalDataType, which is then converted.
struct TFetchConverter {
    int DBType = 0;
    DBTypeRange Range;
    TDataType DestDataType = dtUnknown;
    TDataType InternalDataType = dtUnknown;
};

// The converters that a provider has: from the start those of DataConverters.h, then what it adds. Once it is filled it is only
// read, from any thread.
class TConverterManager {
public:
    TConverterManager();

    // Raise "List does not allow duplicates".
    void AddOnDemandConverter(const TOnDemandConverter& converter);
    void AddFetchConverter(const TFetchConverter& converter);

    // nullptr when there is none. What is handed out stays valid.
    const TOnDemandConverter* GetOnDemandConverter(TDataType source, TDataType dest) const;
    // The first one added whose range holds the column.
    const TFetchConverter* GetFetchConverter(int dbType, int dbLength, int dbScale, TDataType dest) const;

    // Registers for one type what another one has: all of it, or one pair, if there is any.
    void CloneOnDemandConverters(TDataType oldType, TDataType newType);
    void CloneOnDemandConverterWithSource(TDataType source, TDataType dest, TDataType newSource);
    void CloneOnDemandConverterWithDest(TDataType source, TDataType dest, TDataType newDest);

    void ClearOnDemandConverters() { onDemand_.clear(); }
    void ClearFetchConverters() { fetch_.clear(); }

private:
    static constexpr std::uint32_t Key(int from, TDataType to) { return static_cast<std::uint32_t>(from) << 16 | to; }

    std::unordered_map<std::uint32_t, TOnDemandConverter> onDemand_;
    std::unordered_map<std::uint32_t, std::vector<TFetchConverter>> fetch_;
};
