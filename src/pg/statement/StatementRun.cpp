#include "pg/statement/StatementRun.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <ranges>
#include <utility>

#include "pg/format/Encoders.h"
#include "pg/format/OwnTypes.h"
#include "pg/protocol/PlainStatement.h"
#include "pg/protocol/Trial.h"
#include "pg/session/Connection.h"
#include "pg/statement/InsertList.h"
#include "pg/statement/Refusal.h"
#include "pg/statement/StatementTypes.h"
#include "pg/values/TypeCodes.h"
#include "runtime/DateTime.h"
#include "runtime/OnFailure.h"

using enum TParsedSQLType;

StatementRun::StatementRun(TPgSQLConnection& connection, const ParsedSql& sql, const TParamDescs& params,
                           const RunOptions& options, CommandResult& result)
    : connection_(connection),
      sql_(sql),
      params_(params),
      options_(options),
      result_(result),
      protocol_(connection.GetProtocol()),
      status_(protocol_.TransactionStatus()),
      changes_(protocol_.CountChanges()),
      text_(&sql.Text) {}

void StatementRun::Run(const std::string& text, const ParameterTypes& declaredTypes) {
    text_ = &text;
    AskForLists();
    SplitItems(declaredTypes);
    try {
        while (!TryToRun()) result_.Restart();
    } catch (EPgError& error) {
        if (!HasBound()) error.SetMessage(ExplainRefusal(error, sql_, params_, options_.Item));
        throw;
    }
    request_.reset();
    result_.Finish();
}

// Types

std::uint32_t StatementRun::GetKind(std::size_t param, int item) const {
    const auto& value = GetValue(param, item);
    const bool isBytes = value.IsText() && FamilyOf(params_[sql_.Bound[param]].DataType) == PgFamily::Bytes;
    return isBytes ? std::uint32_t{oidBytea} : ::GetKind(value, sql_.Places[param]);
}

ParameterTypes StatementRun::GetKinds(int item) const {
    auto kinds = columnKinds_;
    for (std::size_t i = 0; i < kinds.size(); ++i) {
        if (kinds[i] == 0) kinds[i] = GetKind(i, item);
    }
    return kinds;
}

// Of the values of a batch that go into columns. All are of one kind there, so that the rows run as one text.
void StatementRun::FindColumnKinds() {
    columnKinds_.assign(sql_.Bound.size(), 0);
    if (options_.Items == 1) return;
    for (std::size_t i = 0; i < columnKinds_.size(); ++i) {
        if (sql_.Places[i] != MarkerPlace::Stored) continue;
        std::optional<std::uint32_t> kind;
        for (int item = options_.Item; item < options_.Item + options_.Items && kind != oidUnknown; ++item) {
            if (GetValue(i, item).IsNull()) continue;
            const auto other = GetKind(i, item);
            kind = kind.value_or(other) == other ? other : std::uint32_t{oidUnknown};
        }
        columnKinds_[i] = kind.value_or(0);
    }
}

void StatementRun::SplitItems(const ParameterTypes& declaredTypes) {
    const int end = options_.Item + options_.Items;
    FindColumnKinds();
    const bool isRemembered = text_ == &sql_.Text && declaredTypes.empty();
    for (int item = options_.Item; item < end; item = ranges_.back().End) {
        const auto kinds = declaredTypes.empty() ? GetKinds(item) : declaredTypes;
        int next = declaredTypes.empty() ? item + 1 : end;
        while (next < end && GetKinds(next) == kinds) ++next;
        auto& known = known_[kinds];
        if (!known)
            known = isRemembered ? connection_.GetKnownStatements().Find(sql_, kinds) : std::make_shared<KnownStatement>();
        ranges_.push_back({item, next, known.get()});
    }
    // Other tables and settings may have other types. What is known for some of the values may be older than a change of a table.
    const bool isOld = std::ranges::any_of(known_, [this](const auto& known) { return known.second->Session != changes_; });
    if (isOld || !HaveSameColumns()) Forget();
    if (!declaredTypes.empty()) GetFirst().Types = declaredTypes;
}

void StatementRun::Begin(const ParameterTypes& kinds, KnownStatement& known) const {
    const auto zone = protocol_.GetParameterStatus("TimeZone");
    const bool keepsOurTime = (zone == "UTC" || zone == "Etc/UTC") && std::string_view(ToLocalTime(0).tm_zone) == "UTC";
    ::Begin(sql_, kinds, keepsOurTime, known);
}

namespace {

// The server takes a kilobyte for each binary value. When a row has more of them than its heap keeps, it gives the memory back
// and fetches it again for each row, which may take ten times as long as the row itself.
constexpr std::size_t MaxBinaryColumns = 100;

// Floats may be rounded in texts, and dates have many styles.
bool HasStyle(std::uint32_t typeOid) {
    const auto* type = FindBuiltInType(typeOid);
    const auto family = type ? FamilyOf(type->DataType) : PgFamily::Other;
    return family == PgFamily::Float || family == PgFamily::Shape || family == PgFamily::ServerMoment;
}

// Other numbers cost no more as texts.
bool IsShortText(std::uint32_t typeOid) { return (IsNumberType(typeOid) && !HasStyle(typeOid)) || typeOid == oidBool; }

}  // namespace

// What the run has brought serves the next one, whatever becomes of its rows.
void StatementRun::LearnFromRun() const {
    auto& known = GetFirst();
    if (!HasBound()) known.Plan.StartAnew();  // the server may have none
    if (!HasBound() || result_.Descriptions.empty()) return;
    const auto& answer = result_.Descriptions.front();
    // Another session has altered a table, and for the next run the text is as good as new.
    if (!known.IsNew() && answer.ParamTypes != known.ParamTypes) return known.Session.reset();
    if (known.IsNew() || answer.Columns != known.Columns) Learn(answer, known);
}

// Notes what the next run must know of the description.
void StatementRun::Learn(const StatementDescription& description, KnownStatement& known) const {
    if (description.ParamTypes.size() != sql_.Bound.size()) protocol_.RaiseUnexpected();  // else it had refused the values
    const auto& types = connection_.GetTypes();
    known.Session = changes_;
    known.Plan.StartAnew();
    known.ParamTypes = description.ParamTypes;
    known.WireTypes.clear();
    known.CanHavePlan = sql_.IsQuery() && !sql_.NeedsNewPlans;
    for (std::size_t i = 0; i < description.ParamTypes.size(); ++i) {
        const auto type = known.WireTypes.emplace_back(types.GetWireType(description.ParamTypes[i]));
        // A plan keeps the types of columns, and would store 2.5 as 3 in one that holds integers by now. Texts it would refuse.
        const bool isSafe = known.Types.at(i) != 0 || type == oidText || type == oidVarChar;
        known.CanHavePlan &= isSafe || !sql_.MayStore;
    }
    auto& formats = known.ResultFormats;
    formats.clear();
    known.HasStyles = false;
    known.Columns = description.Columns;
    connection_.GetKnownStatements().CountColumns(known.Columns.size());
    const bool isWide = known.Columns.size() > MaxBinaryColumns;
    for (const auto& column : known.Columns) {
        const bool isBinary = types.GetFieldType(column.TypeOID, column.TypeModifier, {}).Binary;
        known.HasStyles |= isBinary && HasStyle(column.TypeOID);
        formats.push_back(isBinary && !(isWide && IsShortText(column.TypeOID)) ? BinaryFormat : TextFormat);
    }
    const bool areSame = std::ranges::adjacent_find(formats, std::not_equal_to()) == formats.end();
    if (areSame && !formats.empty()) formats.resize(1);  // right however many columns there are
}

// For these values the text is as good as new.
void StatementRun::Forget() const {
    for (const auto& [kinds, known] : known_) Begin(kinds, *known);
}

// Running

// All rows of a batch are read as the first one.
bool StatementRun::HaveSameColumns() const {
    constexpr auto typeOf = &TPgSQLItemDesc::TypeOID;
    const auto& columns = GetFirst().Columns;
    return std::ranges::all_of(
        known_, [&](const auto& known) { return std::ranges::equal(known.second->Columns, columns, {}, typeOf, typeOf); });
}

// False when the server must describe the texts first.
bool StatementRun::FindWay() {
    auto& known = GetFirst();
    const bool isBatch = options_.Items > 1;
    const bool isNew = std::ranges::any_of(ranges_, [](const auto& range) { return range.Known->IsNew(); });
    const bool isOpen =
        std::ranges::any_of(ranges_, [](const auto& range) { return range.Known->IsNew() && IsOpen(*range.Known); });
    const bool takesNone = !sql_.Bound.empty() && !sql_.TakesValues();
    if (search_ == Search::Begun && (isOpen || takesNone)) return false;
    const bool isTried = isNew && search_ != Search::Over;
    // No savepoint protects a batch, and its texts must return the same columns.
    if (isBatch && isTried && (status_ == 'T' || ranges_.size() > 1)) return false;
    way_ = {.IsTrial = isTried && status_ == 'T' && !isBatch && !sql_.Bound.empty()};

    // Formats for more or fewer columns than there are by now are refused, which would cost an open transaction. Texts fit
    // always. But in most date styles they name a time zone, and do not always tell the time; and servers before 12 round floats.
    const bool readsTexts =
        result_.WantsTexts || !known.HasStyles ||
        (connection_.GetSession()->Codec.DateStyle == TDateStyle::dsISO && connection_.VersionIsEqualOrHigher(12, 0));
    const bool mayMisfit = search_ != Search::Asked && known.ResultFormats.size() > 1 && status_ != 'I';
    if (!result_.WantsTexts && !known.IsNew() && !mayMisfit) {
        way_.Formats = known.ResultFormats;
    } else if (!readsTexts && search_ != Search::Over) {
        return false;
    }
    // In an open transaction the server would not look for partitions that have come since, and refuse the rows that belong
    // there.
    const bool mayMissPartitions = status_ != 'I' && sql_.AddsRows;
    if (known.CanHavePlan && !way_.IsTrial && !isBatch && !mayMissPartitions) {
        auto& plans = connection_.GetKnownStatements().Plans;
        way_.Statement = plans.Choose(known.Plan, protocol_.CountChanges(), protocol_.CountTransactions(), status_ != 'I');
    }
    return true;
}

// False when the statement must go again, and then nothing has run.
bool StatementRun::TryToRun() {
    while (!FindWay()) Ask();
    if (!HaveSameColumns())
        throw Exception(
            "The rows of this batch would return values of several types. Write one type behind the markers, such as ?::float, "
            "or run them one by one");
    auto& known = GetFirst();
    request_.emplace(protocol_, result_);
    connection_.GetInternalTransaction().AddBegin(*request_);
    const auto learn = [&, start = StatementPlan::Clock::now()](bool hasFailed) {
        LearnFromRun();
        if (options_.Items == 1 && HasBound()) known.Plan.HasRun(StatementPlan::Clock::now() - start, hasFailed);
    };
    try {
        const OnFailure learnFailure([&] { learn(true); });
        AddText();
        AddItems();
        request_->Run();
    } catch (const EConvertError&) {
        if (!HasBound()) known.Session.reset();  // by the next run another type may take the value
        throw;
    } catch (const EPgError& error) {
        if (HasBound()) throw;
        if (protocol_.IsCancelled()) throw EPgError(CancelledError());  // between two requests the server does not hear of it
        const bool isSaved = way_.IsTrial && !request_->RefusedValues();
        if (!GoesAgain(error) || !UndoAttempt(protocol_, status_, isSaved)) throw;
        return false;
    }
    learn(false);
    return true;
}

// Whether the statement may run in another way than this one, which the server has refused.
bool StatementRun::GoesAgain(const EPgError& error) {
    const std::string_view code = error.ErrorCode;
    auto& known = GetFirst();
    if (way_.Statement.IsParsed && code == NoSuchStatement) protocol_.SessionIsLent();  // in another one
    if (!known.IsNew()) {
        // A value is refused for what it is, unless a plan or the column beside it reads it as what it was.
        const bool isAboutValue = code.starts_with("22") || code.starts_with("23");
        const bool isOurs = MayBeOurFault(code) && (!isAboutValue || way_.Statement.IsParsed || IsOpen(known));
        if (search_ != Search::Begun || !isOurs) return false;
        Forget();
        return true;
    }
    if (search_ == Search::Over || request_->RefusedValues()) return false;
    if (FindOtherTypes(sql_, error, known)) {
        search_ = Search::Begun;  // with these
        return true;
    }
    if (search_ == Search::Begun && !way_.IsTrial) return false;
    GiveUp();
    return true;
}

// What is wrong in itself goes once more with its constants, which the error is about then, and outside of the trial: that ends
// the transaction and frees its locks.
void StatementRun::GiveUp() {
    search_ = Search::Over;
    for (const auto& [kinds, known] : known_) {
        for (std::size_t i = 0; i < kinds.size(); ++i) {
            if (sql_.Places[i] == MarkerPlace::Elsewhere) known->Types[i] = GetConstantType(kinds[i]);
        }
    }
}

// Has the server describe the texts with the types that they take. What it refuses is refused once more when it runs.
void StatementRun::Ask() {
    search_ = Search::Asked;
    std::vector<StatementDescription> answers;
    for (auto next = known_.begin(); next != known_.end();) {
        const auto refusal = TryDescribing(next, answers);
        if (protocol_.IsCancelled()) throw EPgError(CancelledError());
        if (refusal && !FindOtherTypes(sql_, *refusal, *next->second)) return GiveUp();
    }
    auto answer = answers.begin();
    for (const auto& [kinds, known] : known_) {
        if (answer->ParamTypes.size() != kinds.size())
            throw Exception(
                "Invalid parameters specified: a statement of this kind takes none. Its values must stand in the text");
        ParameterTypes open;
        for (std::size_t i = 0; i < kinds.size(); ++i) {
            if (IsLeft(known->Types[i], kinds[i])) open.push_back(answer->ParamTypes[i]);
        }
        LearnTypes(open);
        Learn(*answer++, *known);
        if (DeclareMore(sql_, *known)) known->Session.reset();  // so the text is a new one
    }
}

// Some at a time, as all behind a refused one go again. Returns why the server refuses the next one behind those that have an
// answer by then. That harms nothing.
std::optional<EPgError> StatementRun::TryDescribing(KnownTexts::iterator& next, std::vector<StatementDescription>& answers) {
    constexpr int maxTexts = 100;
    CommandResult result;
    PgRequest request(protocol_, result);
    const bool isTrial = status_ == 'T';
    std::optional<EPgError> refusal;
    try {
        if (isTrial) request.Prelude(BeginTrial);
        for (const auto& [kinds, known] : std::ranges::subrange(next, known_.end()) | std::views::take(maxTexts)) {
            request.Parse("", *text_, known->Types);
            request.DescribeStatement("");
        }
        if (isTrial) request.Prelude(EndTrial);
        request.Run();
    } catch (const EPgError& error) {
        if (!MayBeOurFault(error.ErrorCode) || !UndoAttempt(protocol_, status_, isTrial)) throw;
        refusal = error;
    }
    std::advance(next, std::ssize(result.Descriptions));
    std::ranges::move(result.Descriptions, std::back_inserter(answers));
    return refusal;
}

void StatementRun::LearnTypes(const ParameterTypes& oids) const {
    const auto& types = connection_.GetTypes();
    const bool isKnown = connection_.IsMoneyFormKnown();
    const auto isNew = [&](auto type) {
        return types.NeedsWireType(type) || types.NeedsLookUp(type) || (!isKnown && types.HasMoney(type));
    };
    if (std::ranges::any_of(oids, isNew)) LookUpTypes(connection_, oids);
}

StatementDescription StatementRun::Describe(const ParameterTypes& declaredTypes) {
    try {
        request_.emplace(protocol_, result_);
        connection_.GetInternalTransaction().AddBegin(*request_);
        request_->Parse("", sql_.Text, declaredTypes);
        request_->DescribeStatement("");
        request_->Run();
        auto description = result_.Descriptions.front();
        if (protocol_.TakesOnlyTexts && sql_.Type == qtSelect) description.Columns = AskForColumns();
        auto oids = description.ParamTypes;
        for (const auto& column : description.Columns) oids.push_back(column.TypeOID);
        LearnTypes(oids);
        return description;
    } catch (EPgError& error) {
        error.SetMessage(ExplainRefusal(error, sql_, params_, options_.Item));
        throw;
    }
}

// Protocol 2.0 tells them only of rows that a statement returns.
TPgSQLItemDescs StatementRun::AskForColumns() const {
    CommandResult answer;
    answer.Descriptions.resize(1);  // that of the query, whose parameters nobody asks for
    const PlainStatement statement(sql_.Text, sql_.HasEscapes);
    const std::vector<std::string> nulls(statement.ParamCount, "NULL");
    TryRunning(protocol_, "SELECT * FROM (" + statement.WithValues(nulls) + "\n) AS described LIMIT 0", answer);
    return answer.Descriptions.front().Columns;
}

// What is sent

void StatementRun::AskForLists() {
    if (options_.Items < WorthwhileRows || !sql_.CanRepeatValues() || !connection_.VersionIsEqualOrHigher(9, 5)) return;
    struct final : CommandResult {
        void OnRows(RowBatch& rows) override { MayTakeThem = ReadSingleValue(rows).ReadByte() != 0; }
        bool MayTakeThem = false;
    } answer;
    const int markers = std::max<int>(sql_.Bound.size(), 1);
    if (TryAsking(protocol_, GetListQuestion(sql_), answer) && answer.MayTakeThem)
        listRows_ = std::min(MaxListRows, MaxParameters / markers);
}

// Has the server read the text. The savepoint is gone before the statement runs.
void StatementRun::AddText() {
    auto& known = GetFirst();
    auto& [name, isParsed] = way_.Statement;
    if (isParsed) {
        // It returns the columns of the last run, or is refused.
        if (!known.Columns.empty()) request_->TellFields(known.Columns, way_.Formats);
        return;
    }
    if (way_.IsTrial) {
        protocol_.CloseStatementLater(name = protocol_.NewName());
        request_->Prelude(BeginTrial);
    }
    request_->Parse(name, *text_, known.Types);
    request_->DescribeStatement(name, way_.Formats);
    if (way_.IsTrial) request_->Prelude(EndTrial);
}

// One request: the server runs all of it or nothing. Statements are never put together from values.
void StatementRun::AddItems() {
    settings_ = connection_.GetCodecSettings();
    using Text = std::pair<const KnownStatement*, int>;  // for so many rows
    constexpr std::size_t maxNames = 500;                // the server keeps what has one
    Text unnamed(&GetFirst(), 1);
    std::map<Text, std::string> names{{unnamed, way_.Statement.Name}};
    for (const auto& range : ranges_) {
        for (int item = range.Begin, rows = 0; item < range.End; item += rows) {
            rows = std::min(listRows_, range.End - item);
            const Text wanted(range.Known, rows);
            auto& name = names[wanted];
            if (name.empty() && std::exchange(unnamed, wanted) != wanted) {
                ParameterTypes types;
                for (int row = 0; row < rows; ++row)
                    types.insert(types.end(), range.Known->Types.begin(), range.Known->Types.end());
                if (names.size() <= maxNames) protocol_.CloseStatementLater(name = protocol_.NewName());
                request_->Parse(name, rows == 1 ? *text_ : RepeatValues(sql_, rows), types);
            }
            Bind(options_.Portal, name, {item, item + rows, range.Known});
            // A server that takes only texts knows the columns only when the statement runs.
            if (item == options_.Item && protocol_.TakesOnlyTexts) request_->DescribePortal(options_.Portal);
            request_->Execute(options_.Portal, options_.RowLimit);
        }
    }
}

// The values go item after item, each in the form that its type takes best.
void StatementRun::Bind(std::string_view portal, std::string_view statement, const ItemRange& items) {
    const auto isLeft = [&](std::size_t i) { return IsLeft(items.Known->Types[i], items.Known->Kinds[i]); };
    auto types = items.Known->Types;
    for (std::size_t i = 0; i < types.size(); ++i) {
        if (!isLeft(i)) continue;
        types[i] = items.Known->WireTypes.empty() ? 0 : items.Known->WireTypes[i];
        if (types[i] == oidDate) types[i] = oidTimeStamp;  // midnight here, should the column have a time zone by now
    }
    // A text goes as it is, and what has no declared type in that of the inferred one.
    const auto getType = [&](std::size_t i, int item) { return isLeft(i) && GetKind(i, item) == 0 ? 0 : types[i]; };
    std::vector<std::int16_t> formats;
    formats.reserve((items.End - items.Begin) * types.size());
    for (int item = items.Begin; item < items.End; ++item) {
        for (std::size_t i = 0; i < types.size(); ++i) {
            const auto type = getType(i, item);
            const bool takesBinary = type == oidBytea || !(protocol_.TakesOnlyTexts || isLeft(i));
            formats.push_back(takesBinary && CanWriteBinary(type, GetValue(i, item)) ? BinaryFormat : TextFormat);
        }
    }
    auto& out = request_->BeginBind(portal, statement, formats, formats.size());
    const auto* format = formats.data();
    for (int item = items.Begin; item < items.End; ++item) {
        for (std::size_t i = 0; i < types.size(); ++i) WriteValue(out, i, item, getType(i, item), *format++ == BinaryFormat);
    }
    request_->EndBind(way_.Formats);
}

// type: 0 for a value that is left to the server, which gets its own text.
void StatementRun::WriteValue(ByteBuffer& out, std::size_t param, int item, std::uint32_t type, bool isBinary) const {
    const auto& desc = params_[sql_.Bound[param]];
    const auto& value = desc.GetItemValue(item);
    try {
        WriteParam(out, value, type != 0 ? type : GetKind(param, item), isBinary, settings_);
    } catch (const EConvertError& error) {
        std::string message = "Parameter \"" + desc.Name + '"';
        if (desc.GetArraySize() > 1) message += " in row " + std::to_string(item + 1);
        throw EConvertError(message.append(": ").append(error.what()));
    }
}
