#include "pg/statement/StatementRun.h"

#include <algorithm>
#include <map>
#include <utility>

#include "pg/format/Encoders.h"
#include "pg/protocol/PlainStatement.h"
#include "pg/protocol/TextQuery.h"
#include "pg/protocol/Trial.h"
#include "pg/session/Connection.h"
#include "pg/statement/InsertList.h"
#include "pg/statement/Refusal.h"
#include "pg/statement/TextDescriber.h"
#include "pg/statement/TypeFinder.h"
#include "pg/values/TypeCodes.h"
#include "runtime/OnFailure.h"

namespace {

bool HasAny(const ParameterTypes& types) {
    return std::ranges::any_of(types, [](auto type) { return type != 0; });
}

}  // namespace

StatementRun::StatementRun(TPgSQLConnection& connection, const ParsedSql& sql, const TParamDescs& params,
                           const RunOptions& options, CommandResult& result)
    : connection_(connection),
      sql_(sql),
      params_(params),
      options_(options),
      result_(result),
      types_(sql, params, connection),
      changes_(connection.GetProtocol().CountChanges()) {}

void StatementRun::Run(const std::string& text, const ParameterTypes& declaredTypes) {
    const bool isPlain = &text == &sql_.Text && declaredTypes.empty();
    if (isPlain) AskForLists();
    SplitItems(isPlain);
    if (!isPlain || !InOneTrip()) RunDescribed(text, declaredTypes);
}

void StatementRun::SplitItems(bool areRemembered) {
    const int end = options_.Item + options_.Items;
    std::map<ParameterTypes, KnownStatement*> found;
    for (int item = options_.Item; item < end; item = ranges_.back().End) {
        auto kinds = types_.GetKinds(item);
        int next = item + 1;
        while (next < end && types_.GetKinds(next) == kinds) ++next;
        auto& known = found[kinds];
        if (!known) {
            auto& statements = connection_.GetKnownStatements();
            known_.push_back(areRemembered ? statements.Find(sql_.Text, kinds) : std::make_shared<KnownStatement>());
            known = known_.back().get();
            if (known->IsNew) *known = types_.GetUnknown(std::move(kinds));
        }
        ranges_.push_back({item, next, known, {}});
    }
}

// How the text is described when no types are declared, which is right for texts and None.
void StatementRun::LearnPlain(const StatementDescription& description) const {
    const ParameterTypes none(sql_.Bound.size());
    const auto known = connection_.GetKnownStatements().Find(sql_.Text, none);
    *known = {.Kinds = none, .DeclaredTypes = none};
    types_.Interpret(description, *known);
    known->Changes = changes_;
}

// For these values the text is as good as new.
void StatementRun::Forget() const {
    for (const auto& known : known_) *known = types_.GetUnknown(known->Kinds);
}

// One round trip

// False when the statement must be described first.
bool StatementRun::FindWayAtOnce() {
    if (!options_.Portal.empty()) return false;
    const bool isBatch = options_.Items > 1;
    auto& protocol = connection_.GetProtocol();
    for (auto& [begin, end, record, types] : ranges_) {
        auto& known = *record;
        if (!known.IsNew && known.Changes != changes_) {  // the names of the text may mean other tables and functions by now
            // The types that are declared do not suit the text.
            if (known.DeclaredTypes != types_.GetUnknown(known.Kinds).DeclaredTypes) return false;
            // No savepoint protects a batch.
            const bool isProtected = !isBatch || (!HasAny(known.DeclaredTypes) && protocol.TransactionStatus() != 'T');
            if (!isProtected || !types_.FitsAnyTables(known, begin, end)) Forget();
        }
        auto found = types_.FindTypesAtOnce(known, begin, end);
        if (!found || (known.IsNew && isBatch)) return false;
        types = std::move(*found);
    }
    auto& known = GetFirst();
    const bool readsTexts = types_.ReadsTexts(known);
    if (!result_.WantsTexts && !readsTexts) way_.Formats = known.ResultFormats;
    if (known.HasStyles && !result_.WantsTexts && readsTexts) {
        // In most date styles a text names its time zone, and does not always tell the time.
        const auto& session = *connection_.GetSession();
        if (session.Codec.DateStyle != TDateStyle::dsISO || session.Floats.AreRounded) return false;
        // A procedure may commit, or lock tables before it looks at them.
        way_.ProvesFloats = sql_.Type != TParsedSQLType::qtCallProc && !connection_.Settings.TypeOptions.WireCompatibleMode &&
                            protocol.TransactionStatus() != 'E';
    }
    if (known.IsNew || known.Changes != changes_) {  // or its names mean other tables by now
        const bool declares = HasAny(ranges_.front().Types);
        way_.TriesText = declares || types_.MayMissTypes();
        way_.MayBeRefused = way_.TriesText || types_.MayRefuseValues(options_.Item);
        way_.IsTrial = way_.MayBeRefused && protocol.TransactionStatus() == 'T';
    }
    if (known.CanHavePlan && !way_.IsTrial && !isBatch && !result_.WantsTexts) {
        way_.Plan = connection_.GetKnownStatements().Plans.Choose(known.Plan, sql_.Text.size(),
                                                                  {.Disturbances = protocol.CountDisturbances(),
                                                                   .Transactions = protocol.CountTransactions(),
                                                                   .IsInTransaction = protocol.TransactionStatus() != 'I',
                                                                   .Time = ServerPlans::Clock::now()});
    }
    return true;
}

// False when nothing has run, because the statement must be described first.
bool StatementRun::InOneTrip() {
    if (!FindWayAtOnce()) return false;
    auto& known = GetFirst();
    auto& protocol = connection_.GetProtocol();
    const char status = protocol.TransactionStatus();
    PgRequest request(protocol, result_);
    request.NeedsServer = options_.Items > 1 || known.NeedsServer;
    connection_.GetInternalTransaction().AddBegin(request);
    auto& floats = connection_.GetSession()->Floats;
    if (way_.ProvesFloats) {
        // A hot standby may refuse every query. Then its log has the program's text.
        if (known.IsNew && status == 'I' && protocol.IsOnStandby()) request.Parse("", sql_.Text, known.DeclaredTypes);
        floats.AddProof(request, connection_.GetInternalTransaction().GetInTransaction());
    }
    const auto start = ServerPlans::Clock::now();
    try {
        const OnFailure learn([&] {
            if (request.Bound() > 0) LearnFromAnswer();
        });
        AddItems(request);
        request.Run();
    } catch (EPgError& error) {
        if (request.Bound() > 0) throw;
        const bool isSaved = (way_.IsTrial && (way_.TriesText || request.RefusedValues())) || request.RefusedPrelude();
        if (GoesAgain(request, error) && UndoAttempt(protocol, status, isSaved)) return false;
        Explain(error);
        throw;
    }
    const auto time = ServerPlans::Clock::now() - start;
    LearnFromAnswer();
    if (way_.ProvesFloats) floats.WereExact();
    // The time of a batch is not that of one run.
    const bool isHabit =
        known.CanBeHabit && connection_.GetKnownStatements().Plans.HasRun(known.Plan, options_.Items == 1 ? time : time.zero());
    if (isHabit) protocol.LastRequestWasHarmless();
    result_.Finish();
    return true;
}

// What the run has brought serves the next one, whatever becomes of its rows.
void StatementRun::LearnFromAnswer() {
    auto& known = GetFirst();
    known.Changes = changes_;
    if (result_.Descriptions.empty()) return;
    const auto& first = result_.Descriptions.front();
    const auto& last = result_.Descriptions.back();
    if (!known.IsNew) {
        // Its types were chosen for others, and may not suit these.
        if (last.ParamTypes != known.ParamTypes || first.ParamTypes != known.First.Inferred) return Forget();
        if (last.Columns == known.Columns) return;
    }
    types_.Interpret(known.IsNew ? first : last, known);
}

// Whether the statement may run in another way than this one, which the server has refused.
bool StatementRun::GoesAgain(const PgRequest& request, const EPgError& error) {
    auto& known = GetFirst();
    if (!MayBeOurFault(error.ErrorCode)) return false;
    if (way_.ProvesFloats && request.RefusedPrelude()) {
        connection_.FoundRoundedFloats();
        return true;
    }
    if (way_.Plan.IsParsed && error.ErrorCode == NoSuchStatement) connection_.GetProtocol().SessionIsLent();  // in another one
    if (!known.IsNew) {
        Forget();
        return true;
    }
    if (request.RefusedValues()) return way_.MayBeRefused;
    if (ranges_.front().Types == known.DeclaredTypes) refusal_ = error;
    // What is wrong in itself goes once more outside of the trial. That ends the transaction, and frees its locks.
    return IsAboutTypes(error.ErrorCode) ? way_.MayBeRefused : way_.IsTrial;
}

void StatementRun::Explain(EPgError& error) const { error.SetMessage(ExplainRefusal(error, sql_, params_, options_.Item)); }

// Two round trips

void StatementRun::RunDescribed(const std::string& text, const ParameterTypes& declaredTypes) {
    result_.Restart();
    TextDescriber describer(connection_, sql_, text, result_);
    try {
        if (declaredTypes.empty()) {
            FindTypes(describer, sql_, types_, known_, refusal_);
        } else {
            const auto description = describer.Describe(declaredTypes);
            for (const auto& known : known_) {
                known->DeclaredTypes = declaredTypes;
                types_.Interpret(description, *known);
            }
        }
    } catch (EPgError& error) {
        Forget();
        Explain(error);
        throw;
    }
    for (auto& range : ranges_) {
        range.Types = range.Known->ParamTypes;  // behind a pooler, another server may infer others
        range.Known->Changes = changes_;
    }
    way_ = {.IsDescribed = true};
    if (!result_.WantsTexts) way_.Formats = GetFirst().ResultFormats;
    AddItems(describer.GetRequest());
    describer.GetRequest().Run();
    result_.Finish();
}

StatementDescription StatementRun::Describe(const ParameterTypes& declaredTypes) {
    try {
        TextDescriber describer(connection_, sql_, sql_.Text, result_);
        auto description = describer.Describe(declaredTypes);
        describer.GetRequest().Run();
        if (connection_.GetProtocol().TakesOnlyTexts && sql_.Type == TParsedSQLType::qtSelect)
            description.Columns = AskForColumns();
        if (declaredTypes.empty()) LearnPlain(description);
        return description;
    } catch (EPgError& error) {
        Explain(error);
        throw;
    }
}

// Protocol 2.0 tells them only of rows that a statement returns.
TPgSQLItemDescs StatementRun::AskForColumns() const {
    CommandResult answer;
    answer.Descriptions.resize(1);  // that of the query, whose parameters nobody asks for
    const PlainStatement statement(sql_.Text, sql_.HasEscapes);
    const std::vector<std::string> nulls(statement.ParamCount, "NULL");
    TryRunning(connection_.GetProtocol(), "SELECT * FROM (" + statement.WithValues(nulls) + "\n) AS described LIMIT 0", answer);
    return answer.Descriptions.front().Columns;
}

// Values

// The question has a request of its own, which also brings what the batch must know of the text.
void StatementRun::AskForLists() {
    if (options_.Items < WorthwhileRows || !sql_.CanRepeatValues() || !connection_.VersionIsEqualOrHigher(9, 5)) return;
    struct final : CommandResult {
        void OnRows(RowBatch& rows) override { MayTakeThem = ReadSingleValue(rows).ReadByte() != 0; }
        bool MayTakeThem = false;
    } answer;
    if (!TryAsking(connection_.GetProtocol(), GetListQuestion(sql_), answer, sql_.Text)) return;
    const auto& description = answer.Descriptions.back();
    if (description.ParamTypes.size() == sql_.Bound.size()) LearnPlain(description);
    const int markers = std::max(static_cast<int>(sql_.Bound.size()), 1);
    if (answer.MayTakeThem) listRows_ = std::min(MaxListRows, MaxParameters / markers);
}

// One request: the server runs all of it or nothing. Statements are never put together from values.
void StatementRun::AddItems(PgRequest& request) const {
    constexpr auto typeOf = &TPgSQLItemDesc::TypeOID;
    const auto& first = GetFirst();
    const auto hasOtherColumns = [&](const auto& known) {
        return !std::ranges::equal(known->Columns, first.Columns, {}, typeOf, typeOf);
    };
    if (std::ranges::any_of(known_, hasOtherColumns)) {  // all rows are read as the first one
        Forget();
        throw Exception(
            "The rows of this batch would return values of several types. Write one type behind the markers, such as "
            "?::float, or run them one by one");
    }
    auto& protocol = connection_.GetProtocol();
    const auto settings = connection_.GetCodecSettings();
    std::map<std::pair<const KnownStatement*, int>, std::string> names;  // of the statements for so many rows
    if (!way_.IsDescribed) names[{&first, 1}] = AddText(request);
    if (way_.IsDescribed && known_.size() == 1) names[{&first, 1}] = "";  // as which it was described
    for (const auto& range : ranges_) {
        for (int item = range.Begin, rows = 0; item < range.End; item += rows) {
            rows = std::min(listRows_, range.End - item);
            const auto [statement, isNew] = names.try_emplace({range.Known, rows});
            auto& name = statement->second;
            if (isNew) {
                ParameterTypes types;
                for (int row = 0; row < rows; ++row) types.insert(types.end(), range.Types.begin(), range.Types.end());
                if (names.size() > 1) protocol.CloseStatementLater(name = protocol.NewName());
                request.Parse(name, rows == 1 ? sql_.Text : RepeatValues(sql_, rows), types);
            }
            const auto& portal = way_.IsTrial ? name : options_.Portal;
            Bind(request, portal, name, {item, item + rows, range.Known, {}}, settings);
            // A server that takes only texts knows the columns only when the statement runs.
            if (item == options_.Item && (way_.IsDescribed || request.TakesOnlyTexts())) request.DescribePortal(portal);
            if (way_.IsTrial) request.Prelude(EndTrial);
            request.Execute(portal, options_.RowLimit);
        }
    }
}

// Returns the name of the statement. The answer tells what is known by then, and whether the reasons for the declared types still
// hold.
//
// Values that may be refused must not cost an open transaction. So they are tried in a part of it, which ends before the
// statement runs, and so is a text that may refuse its types.
std::string StatementRun::AddText(PgRequest& request) const {
    auto& protocol = connection_.GetProtocol();
    auto& known = GetFirst();
    const auto& types = ranges_.front().Types;
    auto name = way_.Plan.Name;
    if (way_.Plan.IsParsed) {
        // It returns the columns of the last run, or is refused.
        if (!known.Columns.empty()) request.TellFields(known.Columns, way_.Formats);
        return name;
    }
    if (way_.IsTrial) protocol.CloseStatementLater(name = protocol.NewName());
    if (way_.IsTrial && way_.TriesText) request.Prelude(BeginTrial);
    if (known.First.Declared != (known.IsNew ? types : known.DeclaredTypes)) {
        request.Parse("", sql_.Text, known.First.Declared);
        request.DescribeStatement("", way_.Formats);
    }
    request.Parse(name, sql_.Text, types);
    request.DescribeStatement(name, way_.Formats);
    if (way_.IsTrial && !way_.TriesText) request.Prelude(BeginTrial);
    return name;
}
