#include "records/pg/RecordSet.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <utility>

#include "net/Socket.h"
#include "pg/session/Connection.h"
#include "pg/statement/LargeObject.h"
#include "pg/statement/OutputParams.h"
#include "pg/statement/StatementRun.h"
#include "records/FieldEncryption.h"
#include "records/pg/FieldOrigins.h"
#include "records/pg/ReadStream.h"
#include "records/pg/RecordReader.h"
#include "records/pg/SideReading.h"
#include "runtime/OnExit.h"
#include "runtime/OnFailure.h"

TPgSQLRecordSet::TPgSQLRecordSet(TPgSQLConnection& connection) : command_(connection) {}

TPgSQLRecordSet::~TPgSQLRecordSet() {
    try {
        Close();
    } catch (const std::exception&) {
        // A function of the program that was told.
    }
}

std::unique_ptr<TVkRecordSet> TPgSQLRecordSet::NewReader() {
    auto reader = std::make_unique<TPgSQLRecordSet>(command_.GetConnection());
    reader->asker_ = this;
    static_cast<TVkRecordSetSettings&>(*reader) = *this;
    static_cast<TPgSQLRecordSetSettings&>(*reader) = *this;
    reader->command_.TakeSettings(command_);
    // It reads other columns, and all rows at once.
    reader->OnFieldDescsCreated = nullptr;
    reader->AutoDescribeFields = reader->FetchAll = true;
    reader->UniDirectional = false;
    reader->tellsReading_ = tellsReading_ = false;
    return reader;
}

// Preparing

// The records of an open set stay: the fields are those of its next result.
void TPgSQLRecordSet::InternalPrepare() {
    command_.Prepare();
    keptFields_.Clear();
    const auto columns = command_.GetColumns();  // OnFieldDescsCreated may prepare another text
    if (!columns.empty()) {
        auto described = std::make_shared<RecordStorage>();
        RecordReader(*this, described).Describe(columns);
        keptFields_.Share(described->Fields);
    }
    if (!active_) InitData();
}

void TPgSQLRecordSet::InternalUnPrepare() {
    Close();
    command_.Unprepare();
    if (AutoDescribeFields) keptFields_.Clear();
    InitData();
}

void TPgSQLRecordSet::InitData() {
    if (!AutoDescribeFields && Fields().Count() > 0 && &GetOwner() == this) keptFields_.Share(Fields());
    blocks_.reset();  // its rows are for the present fields
    TVkRecordSet::InitData();
    largeObjects_.clear();
    const bool areWanted = command_.GetPrepared() || !AutoDescribeFields;
    if (areWanted && keptFields_.Count() > 0) storage_->Fields.Share(keptFields_);
}

namespace {

bool IsSameColumn(const std::shared_ptr<TFieldDesc>& kept, const std::shared_ptr<TFieldDesc>& field) {
    const auto* a = dynamic_cast<const TPgSQLFieldDesc*>(kept.get());
    const auto* b = dynamic_cast<const TPgSQLFieldDesc*>(field.get());
    return a && b && a->TypeOID == b->TypeOID && a->TypeModifier == b->TypeModifier && a->TableOID == b->TableOID &&
           a->TableColumn == b->TableColumn && a->Name.starts_with(b->Name);
}

}  // namespace

// Fields that the program may know stay the same objects, with what it has set in them.
void TPgSQLRecordSet::FieldsDescribed(TFieldDescs& fields) {
    std::vector<std::shared_ptr<TFieldDesc>> kept;  // without the members of rows, which come later
    std::ranges::copy_if(keptFields_, std::back_inserter(kept), [](const auto& field) { return !field->ParentField; });
    const auto count = fields.Count();
    const auto [others, missing] = std::ranges::mismatch(kept, fields, IsSameColumn);
    const auto isColumn = [](const auto& field) { return field->IsColumn(); };
    if (count > 0 && missing == fields.end() && std::none_of(others, kept.end(), isColumn)) {
        for (int i = 0; i < count; ++i) {
            static_cast<TPgSQLFieldDesc&>(*kept[static_cast<std::size_t>(i)]).TextFormat =
                static_cast<TPgSQLFieldDesc&>(fields[i]).TextFormat;
        }
        fields.Clear();
        for (const auto& field : kept) fields.Add(field);
        return;
    }
    if (!AutoDescribeFields && keptFields_.Count() > 0) {
        throw Exception("Fields of received result set do not correspond to fields of source dataset");
    }
    if (!OnFieldDescsCreated) return;
    OnFieldDescsCreated(fields);
    for (int i = count; i < fields.Count(); ++i) {
        if (fields[i].Kind == TFieldDescKind::fdkData) fields[i].Kind = TFieldDescKind::fdkCalculated;
    }
}

// Running

void TPgSQLRecordSet::Execute(int iterations) {
    const ReusedMemory ofLastResult;
    Close();
    command_.FindParams();  // they decide how it can run
    OpenBy([=, this] {
        Run(iterations);
        return returnsRows_;
    });
}

void TPgSQLRecordSet::Run(int iterations) {
    // The command of the set that this one reads for counts as running, and what has ended the reading does so once.
    std::optional<TPgSQLCommand::Breakable> asked;
    if (asker_) asked.emplace(asker_->command_);
    const OnExit forget([this] {
        if (asker_) asker_->breakFetch_ = false;
    });
    InitData();
    extFieldsInfo_.Drop();
    returnsRows_ = false;
    rowsAffected_ = 0;
    breakFetch_ = false;
    const OnFailure tell([this] {
        if (tellsReading_) TellOpened(*this, false);
    });
    const TPgSQLTransaction::Statement statement(command_.GetConnection().GetInternalTransaction());
    const OnFailure undo([this] { InitData(); });
    auto reader = std::make_unique<RecordReader>(*this, storage_);
    const auto shownZoneOffset = reader->ShownZoneOffset;
    if (iterations == 1 && ReadsInBlocks()) {
        command_.TellExecuted([&] { RunInBlocks(std::move(reader)); });
    } else {
        command_.Execute(*reader, iterations);
        returnsRows_ = reader->HasFields;
        rowsAffected_ = command_.GetRowsAffected();
    }
    if (FieldEncryption) {
        FindEncryptedFields();
        FieldEncryption->Decrypt(*storage_, 0);
    }
    if (FetchLargeObjects) ReadLargeObjects(0);
    if (!returnsRows_) return;
    SharedOf(*storage_).Origin = std::make_shared<PgRecordOrigin>(command_, command_.GetUserSQL(), shownZoneOffset);
}

void TPgSQLRecordSet::AfterOpen() {
    if (OnCalcFields) TVkRecordSet::AfterOpen();
    if (tellsReading_) TellOpened(*this, true);
}

// A result that is read in blocks.
struct TPgSQLRecordSet::Blocks {
    const std::shared_ptr<TPgSideReading> Side;  // where the rows come from, unless it is the connection itself
    TPgSQLReadStream Stream;
    const std::unique_ptr<RecordReader> Reader;
};

// A set whose records others read only describes them.
bool TPgSQLRecordSet::ReadsInBlocks() const {
    return tellsReading_ && (!FetchAll || UniDirectional) && !command_.UsesSimpleProtocol();
}

void TPgSQLRecordSet::RunInBlocks(std::unique_ptr<RecordReader> reader) {
    auto& connection = command_.GetConnection();
    auto& protocol = connection.GetProtocol();
    RunOptions options;
    // Only a transaction keeps a portal open between two requests. Without one the rows stay in the session, if it is our own.
    const bool hasTransaction = !connection.AutoCommit || connection.GetInternalTransaction().GetInTransaction();
    const bool isHeld = command_.GetSQLType() == TParsedSQLType::qtSelect && (WithHold || !hasTransaction);
    const bool inBlocks = !isHeld || protocol.HasOwnSession();
    if (inBlocks) options.Portal = protocol.NewName();
    const bool canStandBeside = inBlocks && isHeld && !hasTransaction && !WithHold;
    auto side = canStandBeside ? RunBeside(*reader, options.Portal) : nullptr;
    const bool isCursor = side || (inBlocks && isHeld && RunAsCursor(*reader, options.Portal));
    if (!isCursor) {
        if (inBlocks && hasTransaction) options.RowLimit = FetchRows;
        command_.Run(*reader, options);
    }
    SetOutputs(command_, *reader, options);
    returnsRows_ = reader->HasFields;
    rowsAffected_ = command_.GetRowsAffected();
    if (!reader->IsSuspended) {
        // An open portal would keep others from changing the table.
        if (inBlocks && !isCursor) protocol.ClosePortalLater(options.Portal);
        return;
    }
    CountReturned(storage_->Items.size());
    auto& source = side ? side->GetConnection() : connection;
    // A session beside has the same types and writes money alike, but only this one has been asked about them.
    const auto getSettings = [&source, &connection, own = connection.GetCodecSettings()] {
        auto settings = source.GetCodecSettings();
        if (&source == &connection) return settings;
        settings.Abbreviations = own.Abbreviations;
        settings.Money = own.Money;
        return settings;
    };
    const bool isCanceled = reader->IsCanceled();
    reader->OnCheckCancel = nullptr;  // from now on asked before each block
    blocks_.reset(
        new Blocks{std::move(side), {source.GetProtocol(), std::move(options.Portal), isCursor, getSettings}, std::move(reader)});
    isCanceled ? blocks_.reset() : StartReadAhead();
}

// The server does not tell how many rows a statement has changed when their values are read in blocks.
void TPgSQLRecordSet::CountReturned(std::size_t rows) {
    if (command_.IsDML()) rowsAffected_ += static_cast<std::int64_t>(rows);
}

// False for a query that cannot be a cursor, such as one that locks rows. It has not run then.
bool TPgSQLRecordSet::RunAsCursor(RowReader& reader, const std::string& name) {
    auto& connection = command_.GetConnection();
    const auto lock = connection.GetProtocol().Lock();
    try {
        CommandResult declared;
        command_.Run(declared, {.Cursor = name});
    } catch (const EPgError& error) {
        // Without DECLARE in front the text may work, or have its errors at the right position.
        const bool isRefused = error.ErrorCode == "0A000" || error.ErrorCode.starts_with("42") ||
                               connection.GetProtocol().TakesOnlyTexts;  // errors of protocol 2.0 have no codes
        if (!isRefused || connection.GetInternalTransaction().GetInTransaction()) throw;
        return false;
    }
    connection.TellErrors([&] { ReadFirstBlock(command_, reader, name); });
    return true;
}

void TPgSQLRecordSet::ReadFirstBlock(TPgSQLCommand& command, RowReader& reader, const std::string& name) {
    auto& protocol = command.GetConnection().GetProtocol();
    const OnFailure close([&] { protocol.ClosePortalLater(name); });
    const TPgSQLCommand::TimedRun running(command);
    PgRequest request(protocol, reader);
    request.DescribePortal(name);
    request.Execute(name, FetchRows);
    request.Run();
    reader.Finish();
    if (!reader.IsSuspended) protocol.ClosePortalLater(name);
}

// The same on another session. When that fails, the query has done nothing, and runs once more where its errors belong.
std::shared_ptr<TPgSideReading> TPgSQLRecordSet::RunBeside(RowReader& reader, const std::string& name) {
    auto side = TPgSideReading::Begin(command_);
    if (!side) return nullptr;
    TPgSQLCommand twin(side->GetConnection());
    twin.TakeSettings(command_);
    twin.AutoCreateParams = false;
    for (const auto& param : command_.Params) twin.Params.Add(std::make_unique<TParamDesc>(*param));
    twin.SetSQL(command_.GetParsedSQL(), command_.GetUserSQL());
    const auto deadline = AfterSeconds(command_.CommandTimeout);
    const TPgSQLCommand::Running running(command_);
    const TPgSQLConnection::WorkBeside work(command_.GetConnection(), side->GetConnection());
    try {
        CommandResult declared;
        twin.Run(declared, {.Cursor = name});
        if (!side->SeesTheSame()) return nullptr;
        ReadFirstBlock(twin, reader, name);
    } catch (const EPgError& error) {
        if (error.ErrorCode == "57014" || deadline.Left() == 0) throw;  // cancelled, or late
        reader.Restart();
        return nullptr;
    }
    return side;
}

namespace {

[[noreturn]] void RaiseNoRows() { throw Exception("SQL statement doesn't return rows"); }

}  // namespace

bool TPgSQLRecordSet::NeverReturnsRows() const {
    using enum TParsedSQLType;
    constexpr TParsedSQLType types[] = {qtInsert, qtInsertOnConflict, qtUpdate, qtDelete, qtSelectInto};  // without RETURNING
    const auto& sql = *command_.GetParsedSQL();
    if (sql.HasSeveralStatements) return false;
    if (std::ranges::find(types, sql.Type) != std::end(types)) return true;
    const bool isUnclear = sql.Type == qtUnknown && sql.Params.empty() && !Trim(sql.Text).empty();  // CREATE, SHOW...
    const bool canAsk = !command_.GetConnection().GetProtocol().TakesOnlyTexts;
    return isUnclear && canAsk && command_.Describe().Columns.empty();
}

void TPgSQLRecordSet::InternalOpen() {
    command_.FindParams();
    // Before it has changed anything.
    if (command_.GetConnection().TellErrors([this] { return NeverReturnsRows(); })) RaiseNoRows();
    if (const auto* cursor = command_.NextRefCursorParam(true)) {
        returnsRows_ = false;
        command_.Execute();
        if (const auto name = cursor->GetItemValue(); !name.IsNull()) ExecuteCursor(name.ToText());
    } else {
        Run(1);
    }
    if (!returnsRows_) RaiseNoRows();
    TVkRecordSet::AfterOpen();  // a filter or an order that does not fit fails Open, but not Execute
}

// Reads the rows of a cursor that the command, a call, has opened. Afterwards the command is that call again.
void TPgSQLRecordSet::ExecuteCursor(std::string_view name) {
    const auto call = command_.GetParsedSQL();
    const auto text = command_.GetUserSQL();
    const bool createsParams = command_.AutoCreateParams, setsOutputs = std::exchange(command_.SetsOutputs, false);
    command_.AutoCreateParams = false;
    const auto restore = [&] {
        command_.SetSQL(call, text);
        command_.AutoCreateParams.Restore(createsParams);
        command_.SetsOutputs = setsOutputs;
    };
    {
        const OnFailure undo(restore);
        command_.SetCursor(name);
        Run(1);
    }
    restore();
}

// Reading in blocks

void TPgSQLRecordSet::StartReadAhead() {
    const int count = ReadAheadCount == 0 ? std::min(FetchRows, 50) : ReadAheadCount;
    if (count > 0) blocks_->Stream.StartReading(count);
}

void TPgSQLRecordSet::ReadLargeObjects(std::size_t first) {
    CheckDatabase();
    if (UniDirectional) largeObjects_.clear();
    auto& connection = command_.GetConnection();
    auto& transaction = connection.GetInternalTransaction();
    const TPgSQLTransaction::Statement reading(transaction, true);
    for (const auto& field : Fields()) {
        if (field->DataType != dtPgLargeObject) continue;
        for (auto i = first; i < storage_->Items.size(); ++i) {
            const auto& cell = storage_->Items[i]->Cells()[field->FieldNo - 1];
            const auto oid = static_cast<std::uint32_t>(cell.Integer);
            if (cell.IsNull || oid == 0 || largeObjects_.contains(oid)) continue;
            const auto object = New<TPgSQLLargeObject>(connection, oid);
            if (!object->OpenObject()) continue;  // whoever asks for its content learns that it is gone
            object->ReadBlob();
            largeObjects_[oid] = object;
        }
    }
    if (reading.HasBegun() && connection.AutoCommit) transaction.Commit();
    if (!asker_) return;
    for (const auto& [oid, object] : largeObjects_) asker_->largeObjects_[oid] = object;
}

// What the program does in between counts: it may close the set, or read on.
bool TPgSQLRecordSet::Fetch() {
    if (blocks_ && OnCheckCancel && OnCheckCancel()) blocks_.reset();
    if (!blocks_) return false;
    auto& connection = command_.GetConnection();
    const auto session = connection.GetSession();
    const auto blocks = blocks_;
    const auto& side = blocks->Side;
    auto& stream = blocks->Stream;
    const std::weak_ptr<RecordStorage> records = storage_;
    auto before = storage_->Items.size();
    const auto tell = [this] {
        if (OnAfterFetch && tellsReading_) OnAfterFetch();
    };
    bool hasArrived = false;
    try {
        const OnFailure undo([&] {
            // What was there stays readable.
            if (records.lock() == storage_ && storage_->Items.size() > before) storage_->Items.resize(before);
            if (blocks_ == blocks && (hasArrived || !stream.HasData())) blocks_.reset();
            tell();
        });
        const auto lock = connection.GetProtocol().Lock();
        std::optional<TPgSQLConnection::WorkBeside> work;
        if (side) {
            if (side->IsOver()) {
                blocks_.reset();
                throw EPgError(TPgSeverity::sError, "34000", "The session of these rows is over");
            }
            work.emplace(connection, side->GetConnection());
        }
        const TPgSQLCommand::TimedRun running(command_, side ? side->GetConnection().GetSession() : session);
        const int count = FetchRows > 0 ? FetchRows : std::numeric_limits<int>::max();
        stream.Await(count);
        if (blocks_ != blocks) return false;
        hasArrived = true;
        if (UniDirectional) DropRecords();
        before = storage_->Items.size();
        stream.ReadRows(count, [&reader = *blocks->Reader](const CodecSettings& settings, RowBatch& rows) {
            reader.ReadOn(settings);
            reader.OnRows(rows);
        });
        if (blocks_ != blocks) return false;
        stream.HasData() ? StartReadAhead() : blocks_.reset();
        CountReturned(storage_->Items.size() - before);
        AddOutputs(command_, *blocks->Reader, before);
        if (FieldEncryption) FieldEncryption->Decrypt(*storage_, before);
        if (FetchLargeObjects) ReadLargeObjects(before);
    } catch (const EPgError& error) {
        if (stream.IsSessionOver() || side) throw;  // the session of the connection has not failed
        connection.ProcessPgError(error, false);    // the next call would end with the rows that have come
    }
    const bool hasCome = storage_->Items.size() > before;
    tell();
    return hasCome && active_;
}
