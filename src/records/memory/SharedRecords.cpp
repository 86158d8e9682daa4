/*
 * Keeps the records of a result in order, and their changes until these are final. The Place of
 * the known records grows along the list, so that an index is found by binary search; arrivals and
 * insertions keep it so. A change lives in a map node that moves between Waiting and Applied while
 * its record goes on pointing at it.
 */
#include "records/memory/SharedRecords.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <span>
#include <unordered_set>
#include <utility>

namespace {

constexpr std::uint32_t LastPlace = std::numeric_limits<std::uint32_t>::max();
constexpr std::uint32_t UsualStep = 1024;

}  // namespace

void SharedRecords::AddChange(Item& item, Item& before) {
    const auto number = ++lastChange_;
    item.Change = &Waiting.emplace(number, RecordChange{&item, number, &before}).first->second;
}

void SharedRecords::SetResult(Item& item, TUpdateRecAction result) {
    item.UpdateResult = result;
    const bool isApplied = result == TUpdateRecAction::urApplied;
    auto &from = isApplied ? Waiting : Applied, &to = isApplied ? Applied : Waiting;
    // The node itself moves, so item.Change stays valid. When the change is in the right map
    // already, extract finds nothing and the insert does nothing.
    to.insert(from.extract(item.Change->Number));
}

bool SharedRecords::IsChange(std::uint32_t number, const Item& item) const {
    for (const auto* changes : {&Waiting, &Applied}) {
        const auto found = changes->find(number);
        if (found != changes->end()) return found->second.Record == &item;
    }
    return false;
}

void SharedRecords::SetApplied(RecordChange& change, Item* applied, Item* given) {
    for (auto* former : {std::exchange(change.Applied, applied), std::exchange(change.Given, given)}) {
        if (former) records_.FreeItem(*former);
    }
}

void SharedRecords::EndChange(Item& item) {
    auto* change = std::exchange(item.Change, nullptr);
    if (!change) return;
    SetApplied(*change, nullptr, nullptr);
    records_.FreeItem(*change->Before);
    // Copied, because the first erase may destroy the change that holds it.
    const auto number = change->Number;
    Waiting.erase(number);
    Applied.erase(number);
}

void SharedRecords::EndChanges() {
    Waiting.merge(Applied);
    while (!Waiting.empty()) EndChange(*Waiting.begin()->second.Record);
}

Item& SharedRecords::TakeArrival() {
    Item& item = *records_.Items[Known++];
    const std::uint32_t last = Known > 1 ? records_.Items[Known - 2]->Place : 0;
    item.Place = last + UsualStep;
    // Past the last place the unsigned sum wraps around, which shows as a smaller number.
    if (item.Place <= last) Number();
    return item;
}

void SharedRecords::Insert(std::size_t index, Item& item) {
    records_.Items.insert(records_.Items.begin() + static_cast<std::ptrdiff_t>(index), &item);
    ++Known;
    const std::uint32_t before = index > 0 ? records_.Items[index - 1]->Place : 0;
    const std::uint32_t behind = index + 1 < Known ? records_.Items[index + 1]->Place : LastPlace;
    // Between 1024 and 2048 this gives 1536. Between 1024 and 1025 half the gap is 0, so all get
    // new places.
    item.Place = before + std::min((behind - before) / 2, UsualStep);
    if (item.Place == before) Number();
}

// There is room between two places, for records that come between them. It has run out.
void SharedRecords::Number() {
    // The known records take less than half of the range, the rest is left for arrivals: two
    // records get a fifth of it each.
    const auto step = static_cast<std::uint32_t>(LastPlace / (Known * 2 + 1));
    std::uint32_t place = 0;
    for (auto* item : std::span(records_.Items).first(Known)) item->Place = place += step;
}

void SharedRecords::Remove(const std::vector<Item*>& items) {
    if (items.size() == 1) {
        records_.Items.erase(records_.Items.begin() + static_cast<std::ptrdiff_t>(IndexOf(*items.front())));
    } else {
        const std::unordered_set<const Item*> gone(items.begin(), items.end());
        std::erase_if(records_.Items, [&](const Item* item) { return gone.contains(item); });
    }
    // The items must be known and distinct, or this count goes wrong.
    Known -= items.size();
    for (auto* item : items) records_.FreeItem(*item);
}

std::size_t SharedRecords::IndexOf(const Item& item) const {
    const auto known = std::span(records_.Items).first(Known);
    return static_cast<std::size_t>(std::ranges::lower_bound(known, item.Place, {}, &Item::Place) - known.begin());
}
