#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "data/RecordStorage.h"
#include "pg/format/Decoders.h"
#include "pg/format/FieldDesc.h"
#include "pg/format/TypeRegistry.h"
#include "pg/statement/CommandResult.h"
#include "pg/values/CodecSettings.h"

class TPgSQLConnection;

// What a description of columns comes to. The next reader with the same options takes it over for the same columns, on a
// connection whose own options stay as they are.
struct RowLayout {
    TPgSQLItemDescs Columns;
    TFieldDescs Fields;
    std::vector<Decoder> Decoders;
    bool KeepsRows = false;
};

// Turns data rows into records. Each column has a function that fills its cells, chosen when the server describes it. Rows are
// copied only when cells point into them. As long as the type of a column or the DateStyle is not clear, they wait: the server
// can only be asked when it has sent all of them, and tells of a new DateStyle behind them.
class RowReader : public CommandResult {
public:
    // `storage` is replaced whenever the server describes a result, and filled from then on.
    RowReader(TPgSQLConnection& connection, const PgFieldOptions& options, std::shared_ptr<RecordStorage>& storage)
        : connection_(connection), options_(options), storage_(storage) {
        WantsTexts = options.AllFieldsAsText;
    }

    // Keeps the layout from one result to the next; nullptr when the program may change the fields of a result.
    RowLayout* Layout = nullptr;

    // Called with the new records while the server is awaited, when they are many or large.
    std::function<void(std::size_t first, std::size_t last)> OnRowsReady;
    static constexpr std::size_t EarlyRows = 1000, EarlySize = 256 * 1024;

    const RecordStorage& GetRecords() const { return *storage_; }
    // With the column's own type, however the options show it. isExact: numeric and money come as a TPgNumeric.
    Variant ReadValue(const Item& record, const TFieldDesc& field, bool isExact) const;

    void Describe(const TPgSQLItemDescs& columns);  // makes them fields, also when no rows follow

    // Before rows that the server has sent with these settings.
    virtual void ReadOn(const CodecSettings& settings) { SetSettings(settings); }

    void Begin(const ParsedSql& sql) override;
    void OnFields(const TPgSQLItemDescs& fields) override;
    void OnRows(RowBatch& rows) override;
    void OnWait() override;
    void OnCopyOut() override;  // what a COPY ... TO STDOUT sends becomes one row with one value
    void OnCopyData(std::span<const std::byte> piece) override;
    void OnComplete(const CommandTag& tag) override;
    void Finish() override;

protected:
    // The columns have become fields. They may be replaced by equal ones, and others added behind them.
    virtual void FieldsMade(TFieldDescs&) {}
    // The types of all columns are known, and rows are about to be read. True when there are fields that CompleteRecord fills.
    virtual bool FieldsDescribed() { return false; }
    // The first cells hold the columns.
    virtual void CompleteRecord(Cell*) {}

    TPgSQLConnection& connection_;
    const PgFieldOptions options_;
    CodecSettings settings_;
    std::shared_ptr<RecordStorage>& storage_;

private:
    void SetSettings(const CodecSettings& settings);
    void MakeFields(const TPgSQLItemDescs& columns);
    // Before FieldsDescribed.
    TPgSQLFieldDesc& FieldOf(std::size_t column) const { return static_cast<TPgSQLFieldDesc&>(storage_->Fields[column]); }
    bool SetType(TPgSQLFieldDesc& field);  // false when nobody here reads its values in their present format
    void ReserveFor(RowBatch rows);
    void AddRow(std::span<const std::byte> row);
    void ReadRow(std::span<const std::byte> row);  // whose bytes stay

    // What can only be done when all rows have come.
    bool IsUnclear(std::uint32_t type) const;
    void ReadWaitingRows();
    void HaveTextsOf(TPgSQLFieldDesc& field);

    std::vector<Decoder> decoders_;  // of the columns
    bool keepsRows_ = false;         // some cells point into their row
    bool completesRecords_ = false;
    bool mayHaveSetStyles_ = false;            // the text itself, for a part of its rows
    std::vector<std::uint32_t> unclearTypes_;  // of columns whose type is not known yet, or may have changed
    bool waits_ = false;                       // until all is clear, the rows stay as they came
    std::vector<std::span<const std::byte>> rows_;
    std::optional<ByteBuffer> copied_;  // what a COPY has sent
    std::size_t told_ = 0;              // records that OnRowsReady was called with
    std::size_t untoldSize_ = 0;        // of the rows since
};
