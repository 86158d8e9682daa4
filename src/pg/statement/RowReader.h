#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "data/RecordStorage.h"
#include "data/convert/MapRules.h"
#include "pg/format/Decoders.h"
#include "pg/format/FieldDesc.h"
#include "pg/format/TypeRegistry.h"
#include "pg/statement/Command.h"
#include "pg/statement/RowMembers.h"
#include "pg/values/CodecSettings.h"

// What a description of columns comes to. The next result takes the layout over when its description and options are the same.
struct RowLayout {
    TPgSQLItemDescs Columns;
    PgFieldOptions Options;
    PgTypeOptions TypeOptions;
    TFieldDescs Fields;
    std::vector<Decoder> Decoders;
    bool KeepsRows = false;
};

// Turns data rows into records. A row is copied once, into the memory of the result; for each column one function, chosen
// when the server describes it, fills the cell.
class RowReader final : public CommandResult {
public:
    // `storage` is replaced whenever the server describes a result, and filled from then on.
    // Once `canceled` is set, by any thread, reading ends with an error.
    RowReader(TPgSQLConnection& connection, const PgFieldOptions& options, std::shared_ptr<RecordStorage>& storage,
              const std::atomic<bool>& canceled);

    // Keeps the layout from one result to the next; nullptr when the program may change the fields of a result.
    RowLayout* Layout = nullptr;

    // Called when the columns of a result have become fields, before they get unique names. May replace them by equal ones, and
    // add fields behind them.
    std::function<void(TFieldDescs&)> OnDescribed;

    // Of an equal result. What its columns have become again has the same members again.
    const TFieldDescs* FormerFields = nullptr;

    // The mapping rules of the record set; the connection has its own.
    const TVkMapRules* MapRules = nullptr;

    // The text that runs, when it has several statements.
    std::shared_ptr<const ParsedSql> Script;

    // Called with the records that are complete, when there are many new ones, or large ones, and the server is awaited.
    std::function<void(std::size_t first, std::size_t last)> OnRowsReady;
    static constexpr std::size_t EarlyRows = 1000, EarlySize = 256 * 1024;

    // Asked now and then while rows arrive. After the first yes, rows that still come are dropped.
    std::function<bool()> OnCheckCancel;
    bool IsCanceled() const { return dropsRows_; }

    // `isResult`: rows follow. Their row types are looked up again, since the members may have changed.
    void Describe(const TPgSQLItemDescs& columns, bool isResult = false);

    // Those of the session when it sent the next rows, if they are not those of the description. May ask the server.
    void ReadOn(const CodecSettings& settings);

    void Restart() override;
    void OnFields(const TPgSQLItemDescs& fields) override;
    void OnRows(RowBatch& rows) override;
    void OnWait() override;
    void OnCopyOut() override;  // what a COPY ... TO STDOUT sends becomes one row with one value
    void OnCopyData(std::span<const std::byte> piece) override;
    void OnComplete(const CommandTag& tag) override;
    void Finish() override;

private:
    void SetSettings(const CodecSettings& settings);
    void ReadLaterSettings();
    bool TakeLayout(const TPgSQLItemDescs& columns);
    void KeepLayout(const TPgSQLItemDescs& columns);
    bool HasRules() const;
    const TVkMapRule* FindRule(const TPgSQLFieldDesc& field) const;
    bool WantsDigits(const TPgSQLFieldDesc& field) const;
    bool SetType(TPgSQLFieldDesc& field);  // false when nobody here reads its values in their present format
    void ApplyRules();
    void HaveTextsOf(TPgSQLFieldDesc& field);
    void ReadLaterFields();
    bool SpellsDates(const TPgSQLFieldDesc& field) const;
    void LookUpDates();
    void FindDatedFields();
    void DescribeMembers();
    void ReserveFor(RowBatch rows);
    void AddRow(std::span<const std::byte> row);

    // A column whose texts have dates in the session's DateStyle inside.
    struct DatedField {
        int Index;
        std::uint32_t Type;
        Decoder Decode;  // once the dates are spelled anew
    };
    void ReadDated(const DatedField& field, Cell& cell) const;

    TPgSQLConnection& connection_;
    const PgFieldOptions options_;
    CodecSettings settings_;
    std::shared_ptr<RecordStorage>& storage_;
    const std::atomic<bool>& canceled_;
    std::vector<Decoder> decoders_;        // of the columns
    std::vector<DatedField> datedFields_;  // their decoders above only keep the bytes
    std::vector<int> laterFields_;         // indexes of fields whose values are decoded when all has been read
    std::unique_ptr<RowMembers> members_;  // when there are columns of row types
    bool keepsRows_ = false;               // some cells point into their row
    std::optional<ByteBuffer> copied_;     // the row that a COPY fills, as the server would send it
    std::size_t told_ = 0;                 // records that OnRowsReady was called with
    std::size_t untoldSize_ = 0;           // of the rows since
    bool dropsRows_ = false;
    bool hasRun_ = false;          // a statement of the script did
    bool settingsFollow_ = false;  // are read behind the rows: an earlier statement may have changed them
    bool changesBehind_ = false;   // a later statement may have changed settings, too
    std::uint64_t changes_ = 0;    // of the session, when the rows began
};
