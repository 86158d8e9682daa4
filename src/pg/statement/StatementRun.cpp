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

namespace {

bool HasAny(const ParameterTypes& types) {
    return std::ranges::any_of(types, [](auto type) { return type != 0; });
}

// Whose numbers are others on another server.
bool HasUserTypes(const KnownStatement& known) {
    const auto isBuiltIn = [](auto type) { return type == 0 || FindBuiltInType(type); };
    return !std::ranges::all_of(known.ParamTypes, isBuiltIn) ||
           !std::ranges::all_of(known.Columns, isBuiltIn, &TPgSQLItemDesc::TypeOID);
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

// Nothing when the statement must be described first.
std::optional<StatementRun::Way> StatementRun::FindWayAtOnce() {
    if (!options_.Portal.empty()) return std::nullopt;
    const bool isBatch = options_.Items > 1;
    auto& protocol = connection_.GetProtocol();
    for (auto& [begin, end, record, types] : ranges_) {
        auto& known = *record;
        if (!known.IsNew && known.Changes != changes_) {  // the names of the text may mean other tables and functions by now
            // The types that are declared do not suit the text.
            if (known.DeclaredTypes != types_.GetUnknown(known.Kinds).DeclaredTypes) return std::nullopt;
            // No savepoint protects a batch.
            const bool isProtected = !isBatch || (!HasAny(known.DeclaredTypes) && protocol.TransactionStatus() != 'T');
            if (!isProtected || !types_.FitsAnyTables(known, begin, end)) Forget();
        }
        types = types_.FindTypesFor(known, begin, end);
        if ((known.IsNew && isBatch) || !types_.CanRunAtOnce(known, types, begin, end)) return std::nullopt;
    }
    if (!HaveSameColumns()) return std::nullopt;  // as far as known
    Way way;
    auto& known = GetFirst();
    if (known.IsNew || known.Changes != changes_) {  // or its names mean other tables by now
        const bool declares = HasAny(ranges_.front().Types);
        way.MayBeRefused = declares || types_.MayBeRefused(options_.Item);
        way.IsTrial = way.MayBeRefused && protocol.TransactionStatus() == 'T';
        way.TriesText = declares || types_.MayMissTypes();
    }
    if (known.CanHavePlan && !way.IsTrial && !isBatch && !result_.WantsTexts) {
        way.Plan = connection_.GetKnownStatements().Plans.Choose(known.Plan, sql_.Text.size(),
                                                                 {.Disturbances = protocol.CountDisturbances(),
                                                                  .Transactions = protocol.CountTransactions(),
                                                                  .IsInTransaction = protocol.TransactionStatus() != 'I',
                                                                  .Time = ServerPlans::Clock::now()});
    }
    return way;
}

// False when nothing has run, because the statement must be described first.
bool StatementRun::InOneTrip() {
    auto way = FindWayAtOnce();
    if (!way) return false;

    auto& protocol = connection_.GetProtocol();
    const char status = protocol.TransactionStatus();
    std::optional<PgRequest> request(std::in_place, protocol, result_);
    if (protocol.GetLent()) request->NeedsServer = options_.Items > 1 || GetFirst().IsNew || HasUserTypes(GetFirst());
    connection_.GetInternalTransaction().AddBegin(*request);
    way->ProvesFloats = AddFloatProof(*request, *way);
    const auto start = ServerPlans::Clock::now();
    std::exception_ptr failure;
    try {
        AddItems(*request, *way);
        failure = request->TryRun();
    } catch (const EConvertError&) {
        request.reset();
        Forget();                                          // by now another type may take the value
        if (!UndoAttempt(protocol, status, false)) throw;  // a part of the batch was sent
        return false;
    } catch (const EPgError&) {
        failure = std::current_exception();  // a long request hears of it while it is sent
    }
    const auto time = ServerPlans::Clock::now() - start;
    if (failure && request->Bound() == 0) {
        try {
            std::rethrow_exception(failure);
        } catch (EPgError& error) {
            const bool wasTrial = way->IsTrial || request->RefusedPrelude();
            if (GoesAgain(*way, *request, error) && UndoAttempt(protocol, status, wasTrial)) return false;
            error.SetMessage(ExplainRefusal(error, sql_, params_, options_.Item));
            throw;
        }
    }
    LearnFromAnswer();
    if (way->ProvesFloats) connection_.GetSession()->Floats.WereExact();
    if (failure) std::rethrow_exception(failure);
    // The time of a batch is not that of one run.
    auto& known = GetFirst();
    const bool isHabit =
        known.CanBeHabit && connection_.GetKnownStatements().Plans.HasRun(known.Plan, options_.Items == 1 ? time : time.zero());
    if (isHabit) protocol.LastRequestWasHarmless();
    result_.Finish();
    return true;
}

// In front of a statement whose floats may come as texts.
bool StatementRun::AddFloatProof(PgRequest& request, const Way& way) const {
    auto& known = GetFirst();
    auto& protocol = connection_.GetProtocol();
    // A procedure may commit, or lock tables before it looks at them.
    const bool mayHaveFloats = known.HasStyles && !result_.WantsTexts && sql_.Type != TParsedSQLType::qtCallProc &&
                               !connection_.Settings.TypeOptions.WireCompatibleMode && protocol.TransactionStatus() != 'E';
    const auto isText = [](auto format) { return format == TextFormat; };
    if (!mayHaveFloats || !std::ranges::all_of(GetResultFormats(known, way), isText)) return false;
    auto& floats = connection_.GetSession()->Floats;
    // A hot standby may refuse every query. Then its log has the program's text, and nothing is learned of floats.
    const bool mayRefuseAll = !floats.WereEverExact() && protocol.GetParameterStatus("in_hot_standby") != "off";
    const bool isTextFirst = known.IsNew && protocol.TransactionStatus() == 'I';
    if (mayRefuseAll && isTextFirst) request.Parse("", sql_.Text, known.DeclaredTypes);
    floats.AddProof(request, connection_.GetInternalTransaction().GetInTransaction());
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
bool StatementRun::GoesAgain(const Way& way, const PgRequest& request, const EPgError& error) {
    auto& known = GetFirst();
    if (!MayBeOurFault(error.ErrorCode)) return false;
    if (way.ProvesFloats && request.RefusedPrelude()) {
        connection_.FoundRoundedFloats();
        return true;
    }
    const bool wasKnown = !known.IsNew;
    if (way.Plan.IsParsed && error.ErrorCode == NoSuchStatement) connection_.GetProtocol().SessionIsLent();  // in another one
    if (wasKnown) Forget();
    if (way.IsTrial && !way.TriesText && !request.RefusedValues()) return false;  // the text has ended the transaction
    if (wasKnown) return true;
    if (request.RefusedValues()) return way.MayBeRefused;
    if (ranges_.front().Types == known.DeclaredTypes) refusal_ = error;
    // What is wrong in itself goes once more outside of the trial. That ends the transaction, and frees its locks.
    return IsAboutTypes(error.ErrorCode) ? way.MayBeRefused : way.IsTrial;
}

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
        error.SetMessage(ExplainRefusal(error, sql_, params_, options_.Item));
        throw;
    }
    for (auto& range : ranges_) {
        range.Types = range.Known->DeclaredTypes;
        range.Known->Changes = changes_;
    }
    if (!HaveSameColumns())
        throw Exception(
            "The rows of this batch would return values of several types. Write one type behind the markers, such as "
            "?::float, or run them one by one");
    try {
        AddItems(describer.GetRequest(), {.IsDescribed = true, .AreTypesSure = !describer.MayHaveMoved()});
    } catch (const EConvertError&) {
        Forget();  // the text has refused other types, and may take them later
        throw;
    }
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
    TryRunning(connection_.GetProtocol(), "SELECT * FROM (" + statement.WithValues(nulls) + "\n) AS described LIMIT 0", answer);
    return answer.Descriptions.front().Columns;
}

// Values

// All rows of a batch are read as the first one.
bool StatementRun::HaveSameColumns() const {
    constexpr auto typeOf = &TPgSQLItemDesc::TypeOID;
    const auto& columns = GetFirst().Columns;
    const auto hasThem = [&](const auto& known) { return std::ranges::equal(known->Columns, columns, {}, typeOf, typeOf); };
    return std::ranges::all_of(known_, hasThem);
}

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

std::span<const std::int16_t> StatementRun::GetResultFormats(const KnownStatement& known, const Way& way) const {
    return result_.WantsTexts ? std::span(&TextFormat, 1) : types_.GetResultFormats(known, way.IsDescribed);
}

// One request: the server runs all of it or nothing. Statements are never put together from values.
void StatementRun::AddItems(PgRequest& request, const Way& way) const {
    auto& protocol = connection_.GetProtocol();
    const auto settings = connection_.GetCodecSettings();
    const bool isDescribed = way.IsDescribed || listRows_ > 1;
    std::map<std::pair<const KnownStatement*, int>, std::string> names;  // of the statements for so many rows
    if (!isDescribed) names[{&GetFirst(), 1}] = AddText(request, way);
    if (way.IsDescribed && options_.Items == 1) names[{&GetFirst(), 1}] = "";  // as which it was described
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
            const auto& portal = way.IsTrial ? name : options_.Portal;
            Bind(request, portal, name, {item, item + rows, range.Known, {}}, way, settings);
            // A server that takes only texts knows the columns only when the statement runs.
            if (item == options_.Item && (isDescribed || request.TakesOnlyTexts())) request.DescribePortal(portal);
            if (way.IsTrial) request.Prelude(EndTrial);
            request.Execute(portal, options_.RowLimit);
        }
    }
}

// Returns the name of the statement. The answer tells what is known by then, and whether the reasons for the declared types still
// hold.
//
// Values that may be refused must not cost an open transaction. So they are tried in a part of it, which ends before the
// statement runs, and so is a text that may refuse its types.
std::string StatementRun::AddText(PgRequest& request, const Way& way) const {
    auto& protocol = connection_.GetProtocol();
    auto& known = GetFirst();
    const auto& types = ranges_.front().Types;
    const auto formats = GetResultFormats(known, way);
    auto name = way.Plan.Name;
    if (way.Plan.IsParsed) {
        // It returns the columns of the last run, or is refused.
        if (!known.Columns.empty()) request.TellFields(known.Columns, formats);
        return name;
    }
    if (way.IsTrial) protocol.CloseStatementLater(name = protocol.NewName());
    if (way.IsTrial && way.TriesText) request.Prelude(BeginTrial);
    if (known.First.Declared != (known.IsNew ? types : known.DeclaredTypes)) {
        request.Parse("", sql_.Text, known.First.Declared);
        request.DescribeStatement("", formats);
    }
    request.Parse(name, sql_.Text, types);
    request.DescribeStatement(name, formats);
    if (way.IsTrial && !way.TriesText) request.Prelude(BeginTrial);
    return name;
}
