#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "data/Arena.h"
#include "data/DataTypes.h"
#include "data/FieldDesc.h"
#include "runtime/DateTime.h"
#include "runtime/Ref.h"

// How a cell holds its value.
enum class CellKind : std::uint8_t { None, Inline, Slice, Object };

// One value of a record, 16 bytes. What the value is, and whether the field is null, are separate facts.
//
//   integers, booleans, dtBCD          Integer
//   dtSingle, dtFloat, dtCurrency      Number; so are dtDate, dtTime and dtDateTime (days since 1899-12-30)
//   dtSQLTimeStamp, ...Offset          Integer made by PackTimeStamp; Length is the zone offset in minutes east
//   texts, bytes, numbers of any size  a slice: Bytes and Length, without a closing zero, never written in place.
//                                      Texts are UTF-8; those of the wide codes are UTF-16, Length still counts bytes
//   values made on demand              Object
//
// A provider documents the forms of its own codes beside their definition.
struct Cell {
    union {
        std::int64_t Integer;
        double Number;
        const char* Bytes;
        TSharedObject* Object;
    };
    std::uint32_t Length;
    CellKind Kind;
    bool IsNull : 1;
    bool IsShared : 1;     // owns a share of the object, or of the text: RecordStorage copies and releases such cells
    bool IsChanged : 1;    // the program has put the value, or null
    bool IsNew : 1;        // it has done so since it took the record, or stored it
    bool IsDecrypted : 1;  // the server holds the value encrypted, or will
    bool IsMade : 1;       // by the server, for a new record that was stored without a value for it
    bool IsUnknown : 1;    // the server may have made another value, and has not told
    bool IsOwnKey : 1;     // made by the server for this record alone, which keeps it when it has to be stored once more
    // Of a time that is shown in another zone than its own: that one, in minutes, where UtcZone is UTC. Otherwise 0.
    std::uint16_t OwnZone : 11;
    static constexpr int UtcZone = 1024;

    std::string_view Text() const { return {Bytes, Length}; }
    void SetNull() { *this = Cell{{.Integer = 0}, 0, CellKind::None, true}; }
    void SetInteger(std::int64_t value, std::uint32_t extra = 0) {
        *this = Cell{{.Integer = value}, extra, CellKind::Inline, false};
    }
    void SetNumber(double value) { *this = Cell{{.Number = value}, 0, CellKind::Inline, false}; }
    void SetSlice(std::string_view text) {
        *this = Cell{{.Bytes = text.data()}, static_cast<std::uint32_t>(text.size()), CellKind::Slice, false};
    }
};
static_assert(sizeof(Cell) == 16);

// Whether two cells of a field hold the same value, also when the text has another place by now. An unknown one is no other's.
inline bool IsSame(const Cell& a, const Cell& b) {
    if (a.IsUnknown != b.IsUnknown) return false;
    if (a.IsNull || b.IsNull) return a.IsNull && b.IsNull;
    if (a.Kind != b.Kind || a.Length != b.Length || a.OwnZone != b.OwnZone) return false;
    return a.Kind == CellKind::Slice ? a.Text() == b.Text() : a.Integer == b.Integer;
}

// A time stamp as one number: comparing the numbers compares the stamps, zero is the empty stamp, and the fields come out by
// shifts (year 16 bits, month 4, day 5, hour 5, minute 6, second 6, microseconds 20).
inline std::int64_t PackTimeStamp(int year, int month, int day, int hour, int minute, int second, int microsecond) {
    std::int64_t date = (std::int64_t{year} << 9 | month << 5 | day);
    return ((date << 5 | hour) << 12 | minute << 6 | second) << 20 | microsecond;
}
inline std::int64_t PackTimeStamp(const TSQLTimeStamp& value) {
    return PackTimeStamp(value.Year, value.Month, value.Day, value.Hour, value.Minute, value.Second,
                         static_cast<int>(value.Fractions));
}
inline TSQLTimeStamp UnpackTimeStamp(std::int64_t packed) {
    auto bits = [packed](int shift, int count) { return static_cast<std::uint16_t>(packed >> shift & ((1 << count) - 1)); };
    return {bits(46, 16),
            bits(42, 4),
            bits(37, 5),
            bits(32, 5),
            bits(26, 6),
            bits(20, 6),
            static_cast<std::uint32_t>(packed & 0xFFFFF)};
}

enum class TItemStatus : std::uint8_t { isUnmodified, isUpdated, isAppended, isDeleted };
enum class TUpdateRecAction : std::uint8_t { urFail, urAbort, urSkip, urRetry, urApplied, urNone, urSuspended };

struct RecordChange;  // see SharedRecords.h

// One record. Its cells follow it in memory, one per field. What stands here is for programs that edit and sort.
struct Item {
    union {
        RecordChange* Change;  // of a changed record
        Item* NextFree;
    };
    std::uint32_t Place;  // grows from record to record in their first order
    TItemStatus Status;
    TUpdateRecAction UpdateResult = TUpdateRecAction::urNone;
    std::uint16_t Life;  // counts on when the record is gone: its memory may be that of another one now
    Cell* Cells() { return reinterpret_cast<Cell*>(this + 1); }
    const Cell* Cells() const { return reinterpret_cast<const Cell*>(this + 1); }
};
static_assert(sizeof(Item) == 16);

// What those who show the records keep with them.
struct RecordAttachment {
    virtual ~RecordAttachment() = default;
};

// The fields and rows of one result. Code that builds values from the rows holds a shared_ptr to this object, taken under the
// connection's mutex, so that a close or another execute cannot free what is being read.
class RecordStorage {
public:
    RecordStorage() = default;
    RecordStorage(const RecordStorage&) = delete;
    RecordStorage& operator=(const RecordStorage&) = delete;
    ~RecordStorage();

    TFieldDescs Fields;
    std::vector<Item*> Items;  // all records, in their first order, whatever the sets make of it
    Arena Memory;
    std::vector<std::shared_ptr<RecordStorage>> Sources;  // results whose memory the cells point into, too

    std::unique_ptr<RecordAttachment> Attached;

    Item* NewItem();  // unlinked, all cells null
    Item* AppendItem() {
        Items.push_back(NewItem());
        return Items.back();
    }
    void FreeItem(Item& item);  // for the next NewItem
    std::span<Cell> CellsOf(Item& item) const { return {item.Cells(), static_cast<std::size_t>(Fields.Count())}; }

    // Values with several owners. They are gone when the last record lets them go; all other memory goes with the store.
    void SetObject(Cell& cell, Ref<TSharedObject> object);
    void KeepText(Cell& cell);  // gives a text memory of its own
    void Release(Cell& cell);   // which is null then
    // Both then have the same values, and share them.
    void CopyValue(const Cell& from, Cell& to);
    void CopyRecord(const Item& from, Item& to);
    void ReleaseValues(Item& item);

    void Clear();  // no record is left; nobody may know one

private:
    std::size_t sharedCells_ = 0;  // rows are only walked for releasing when there are any
    Item* free_ = nullptr;
};

// Replaces the storage by a fresh one, for the next result. Whoever reads the old one keeps it alive.
void Renew(std::shared_ptr<RecordStorage>& storage);
