/*
 * Keeps the converters and finds them by a key of two types. An on-demand converter is the only
 * one for its source and destination, while fetch converters share a key and are told apart by
 * their range of length and scale. The constructor registers the on-demand ones alone; fetch
 * converters have to be added afterwards. Clones go through AddOnDemandConverter like any other,
 * so a pair that is taken raises EDataTypeMappingError.
 */
#include "data/convert/ConverterManager.h"

#include <algorithm>

#include "data/convert/DataConverters.h"

namespace {

[[noreturn]] void RaiseDuplicate() { throw EDataTypeMappingError("List does not allow duplicates"); }

}  // namespace

TConverterManager::TConverterManager() {
    for (const auto& converter : GetDataConverters()) AddOnDemandConverter(converter);
}

void TConverterManager::AddOnDemandConverter(const TOnDemandConverter& converter) {
    // On a duplicate emplace leaves the entry that is there unchanged.
    if (!onDemand_.emplace(Key(converter.SourceDataType, converter.DestDataType), converter).second) RaiseDuplicate();
}

void TConverterManager::AddFetchConverter(const TFetchConverter& converter) {
    auto& converters = fetch_[Key(converter.DBType, converter.DestDataType)];
    // Only an equal range counts as a duplicate. Ranges that overlap are accepted, and the order
    // of adding then decides.
    if (std::ranges::find(converters, converter.Range, &TFetchConverter::Range) != converters.end()) RaiseDuplicate();
    converters.push_back(converter);
}

const TOnDemandConverter* TConverterManager::GetOnDemandConverter(TDataType source, TDataType dest) const {
    const auto found = onDemand_.find(Key(source, dest));
    return found == onDemand_.end() ? nullptr : &found->second;
}

const TFetchConverter* TConverterManager::GetFetchConverter(int dbType, int dbLength, int dbScale, TDataType dest) const {
    const auto converters = fetch_.find(Key(dbType, dest));
    if (converters == fetch_.end()) return nullptr;
    // The first match wins, so a narrow range must be added before a wider one that covers it. The
    // pointer leads into the manager's own list.
    for (const auto& converter : converters->second) {
        if (converter.Range.Contains(dbLength, dbScale)) return &converter;
    }
    return nullptr;
}

void TConverterManager::CloneOnDemandConverters(TDataType oldType, TDataType newType) {
    // Collected first, because adding to onDemand_ inside the loop would change the map that is
    // being walked.
    std::vector<TOnDemandConverter> clones;
    for (const auto& [key, converter] : onDemand_) {
        if (converter.SourceDataType != oldType && converter.DestDataType != oldType) continue;
        // One side is replaced, the source if both match: a converter from oldType to itself
        // becomes one from newType to oldType.
        auto& clone = clones.emplace_back(converter);
        (clone.SourceDataType == oldType ? clone.SourceDataType : clone.DestDataType) = newType;
    }
    // If one pair is taken, the clones added before it stay.
    for (const auto& clone : clones) AddOnDemandConverter(clone);
}

void TConverterManager::CloneOnDemandConverterWithSource(TDataType source, TDataType dest, TDataType newSource) {
    // Without a converter for the pair nothing is added, and no error is raised.
    if (const auto* found = GetOnDemandConverter(source, dest)) {
        auto clone = *found;
        clone.SourceDataType = newSource;
        AddOnDemandConverter(clone);
    }
}

void TConverterManager::CloneOnDemandConverterWithDest(TDataType source, TDataType dest, TDataType newDest) {
    if (const auto* found = GetOnDemandConverter(source, dest)) {
        auto clone = *found;
        // The copy changes its key type only; the entry found in the map stays as it is.
        clone.DestDataType = newDest;
        AddOnDemandConverter(clone);
    }
}
