#pragma once

#include <functional>
#include <memory>

#include "access/Command.h"
#include "records/KeyFields.h"
#include "records/memory/MemData.h"

class TFieldEncryption;

// What a program sets for a record set. A set that reads rows of the same query for it takes all of that over, but for what it
// names itself: see NewReader.
struct TVkRecordSetSettings {
    // Reads every row at open. Otherwise they come in blocks of FetchRows, as navigation asks for them.
    bool FetchAll = true;
    int FetchRows = 25;
    // With FetchAll off: only the current block stays in memory, and there is no way back.
    bool UniDirectional = false;
    bool TrimFixedChar = true;  // char(n) without its padding; taken when the result is described

    // Called when the columns of a result have been described. The function may add fields of its own behind them, for instance
    // calculated ones.
    std::function<void(TFieldDescs&)> OnFieldDescsCreated;
    // Off: the set keeps its present fields for all results to come, whose columns must be the same.
    bool AutoDescribeFields = true;

    std::function<void(bool succeeded)> OnAfterOpen;  // when the first records are there, or have failed to come
    std::function<bool()> OnCheckCancel;              // asked while records are read; true: no more records come
    std::function<void()> OnAfterFetch;               // after each attempt to read records

    // Calls these two for the set that shows the records. The first one may close it.
    void TellOpened(const TMemData& set, bool succeeded) const;

    // Whether fields that do not come from the updating table are shown as ReadOnly, too. The generator that finds the table
    // calls SetFieldsReadOnly. Fields of other tables are not Required either way.
    bool ReadOnlyFields = false;

    // Fields that the server holds encrypted. They are decrypted as they arrive.
    std::shared_ptr<const TFieldEncryption> FieldEncryption;

    // May say where fields come from that nobody knows, such as those of a function's rows.
    std::function<void(TFieldOrigins&)> OnDescribeFields;
};

// The rows that a command returns. Where fields show the same column of a record, what is put into one of them is in all.
class TVkRecordSet : public TMemData, public TVkRecordSetSettings {
public:
    void SetFieldsReadOnly(const TUpdatingTable& table);

    // Whether the server holds the value encrypted, or will: a field with encryption may have plain values, too.
    bool GetDecrypted(const TFieldDesc& field, const Item& record) const;

    virtual TVkCommand& GetCommand() = 0;
    // Another set on the same connection, which reads rows of this query for whoever shows it in parts. This set must outlive it
    // and answers for it: what its settings say counts there, and BreakFetch and BreakExec end what is read there. Neither of the
    // two tells that records have come from then on; that is up to who shows them.
    virtual std::unique_ptr<TVkRecordSet> NewReader() = 0;

    using TMemData::GetSortOptions;
    using TMemData::InitSortColumn;
    using TMemData::ReplaceValue;

    // The statement has rows, as the server described them.
    virtual bool ReturnsRows() const = 0;

    // From any thread: the reading under way ends with "Query opening was canceled during data fetching".
    virtual void BreakFetch() = 0;

    // Runs the statement and reads its rows, if it has any.
    virtual void Execute(int iterations = 1) = 0;

    // For statements that are made from records: SqlGenerator.h.

    // Asks the server where the fields come from, and sets their ActualName, ReadOnly, Required and AutoIncrement. The answer
    // stays with the records, for all sets that show them. A query is given when another text than its own has run, with the
    // same result.
    virtual const TFieldOrigins& DescribeFieldOrigins(std::string_view query = {}) const = 0;
    // The exact value of the field, in a form that a parameter takes.
    virtual Variant GetFieldAsParam(const TFieldDesc& field, const Item& record) const = 0;
    // Whether "column = value" holds for that value alone.
    virtual bool HasExactValue(const TFieldDesc& field) const = 0;
};
