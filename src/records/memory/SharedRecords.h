#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "records/memory/RecBuf.h"

class TMemData;

// Where the records of a result come from, as its provider keeps it: see KeyFields.h.
struct RecordOrigin {
    virtual ~RecordOrigin() = default;
};

// Reads what is missing of records that do not come whole.
class PartialRecords {
public:
    // Before somebody looks at this value. Reading one record may take away what another one had, unless it is to stay.
    virtual void ReadField(const TFieldDesc& field, const Item& record, bool isToStay = false) = 0;
    // Before the record is copied or changed. All its values stay.
    virtual void ReadRecord(const Item& record) = 0;
    // False as long as some of its values are missing. Then what is calculated from them is missing, too.
    virtual bool IsRead(const Item& record) const = 0;
    // The source has turned out not to have it any more. Whoever wants its values is refused, and it will be taken away.
    virtual bool IsGone(const Item& record) const = 0;

protected:
    ~PartialRecords() = default;
};

// The change of a record, until it is final. What was applied is still there when the record has been reverted. Where the source
// has no such record, Before or Applied has the status isDeleted.
struct RecordChange {
    Item* Record;
    std::uint32_t Number;     // in the order of the first changes
    Item* Before;             // what the source has after a rollback
    Item* Applied = nullptr;  // what the source has made of Given; both are there once something was applied
    Item* Given = nullptr;

    Item& Source() const { return Applied ? *Applied : *Before; }  // what it has now

    using VersionList = std::array<Item*, 4>;
    VersionList Versions() const { return {Record, Before, Applied, Given}; }  // with nullptr for those that are not there
};

// What all sets that show the records of one result have in common. It is attached to the records when somebody asks for it.
class SharedRecords final : public RecordAttachment {
public:
    explicit SharedRecords(RecordStorage& records) : records_(records) {}
    ~SharedRecords() override { EndChanges(); }

    std::shared_ptr<RecordOrigin> Origin;  // nullptr when nobody can write them back
    PartialRecords* Partial = nullptr;     // nullptr when all has been read

    // The rest is there when a set sorts, filters, edits or shares the records.
    TMemData* Owner = nullptr;    // reads, writes and calculates the values
    std::vector<TMemData*> Sets;  // in the order in which they came
    std::size_t Known = 0;        // of the records: those behind them have just arrived
    std::size_t Rounds = 0;       // how often a set has taken a look at all known ones
    bool IsApplying = false;
    const Item* Handed = nullptr;  // the record that OnApplyRecord has at the moment

    // A record that was deleted and put back has several lives. Any of them may come again until it is over.
    std::map<RecordLife, std::shared_ptr<std::vector<RecordLife>>> Lives;

    // By their numbers: those that are still to be applied, and those that can be committed.
    using Changes = std::map<std::uint32_t, RecordChange>;
    Changes Waiting, Applied;

    void AddChange(Item& item, Item& before);
    void SetResult(Item& item, TUpdateRecAction result);
    void SetApplied(RecordChange& change, Item* applied, Item* given);  // in place of former ones
    bool IsChange(std::uint32_t number, const Item& item) const;
    void EndChange(Item& item);
    void EndChanges();
    bool HasChanges() const { return !Waiting.empty() || !Applied.empty(); }

    Item& TakeArrival();                           // the next one, which is known then
    void Insert(std::size_t index, Item& item);    // among the known records
    void Remove(const std::vector<Item*>& items);  // known ones, and frees them
    std::size_t IndexOf(const Item& item) const;   // of a known one

private:
    void Number();

    RecordStorage& records_;
    std::uint32_t lastChange_ = 0;
};

inline SharedRecords& SharedOf(RecordStorage& records) {
    if (!records.Attached) records.Attached = std::make_unique<SharedRecords>(records);
    return static_cast<SharedRecords&>(*records.Attached);
}
