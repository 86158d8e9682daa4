#include "pg/statement/StatementRun.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include "pg/format/Encoders.h"
#include "pg/protocol/PlainStatement.h"
#include "pg/protocol/TextQuery.h"
#include "pg/protocol/Trial.h"
#include "pg/session/Connection.h"
#include "pg/statement/Bind.h"
#include "pg/statement/InsertList.h"
#include "pg/statement/Refusal.h"
#include "pg/statement/TextDescriber.h"
#include "pg/statement/TypeFinder.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Text.h"

namespace {

std::vector<std::int16_t> FormatsOf(const TPgSQLItemDescs& columns) {
    std::vector<std::int16_t> formats;
    for (const auto& column : columns) formats.push_back(static_cast<std::int16_t>(column.FormatCode));
    return formats;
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
      changes_(connection.GetProtocol().CountChanges()),
      text_(&sql.Text) {}

void StatementRun::Run() {
    asLists_ = AskForLists();
    SplitItems();
    if (!InOneTrip()) RunDescribed({});
}

void StatementRun::SplitItems() {
    const int end = options_.Item + options_.Items;
    const auto& statements = connection_.GetKnownStatements();
    std::map<ParameterTypes, std::shared_ptr<KnownStatement>> ofBatch;
    for (int item = options_.Item; item < end; item = ranges_.back().End) {
        auto kinds = types_.GetKinds(item);
        int next = item + 1;
        while (next < end && types_.GetKinds(next) == kinds) ++next;
        std::shared_ptr<KnownStatement> only;
        auto& known = options_.Items > 1 ? ofBatch[kinds] : only;
        if (!known && text_ == &sql_.Text) known = statements.Find(sql_.Text, kinds);
        if (!known) known = std::make_shared<KnownStatement>(types_.GetUnknown(std::move(kinds)));
        ranges_.push_back({item, next, known, {}});
    }
}

void StatementRun::Learn(const std::shared_ptr<KnownStatement>& known) const {
    known->Changes = changes_;
    // NoteText must see each run of a text that sets the digits of floats.
    const bool isLasting = text_ == &sql_.Text && !Mentions(sql_.Text, "extra_float_digits");
    if (isLasting) connection_.GetKnownStatements().Remember(sql_.Text, known);
}

// How the text is described when no types are declared, which is right for texts and None.
void StatementRun::LearnPlain(const StatementDescription& description) const {
    const ParameterTypes none(sql_.Bound.size());
    const auto known = std::make_shared<KnownStatement>(KnownStatement{.IsNew = true, .Kinds = none, .DeclaredTypes = none});
    types_.Interpret(description, *known);
    Learn(known);
}

// One round trip

// Nothing when the statement must be described first.
std::optional<StatementRun::Attempt> StatementRun::PlanAttempt() {
    if (!options_.Portal.empty()) return std::nullopt;
    const bool isBatch = options_.Items > 1;
    auto& protocol = connection_.GetProtocol();
    for (auto& range : ranges_) {
        auto& known = range.Known;
        if (!known->IsNew && known->Changes != changes_) {  // the names of the text may mean other tables and functions by now
            auto unknown = types_.GetUnknown(known->Kinds);
            if (known->DeclaredTypes != unknown.DeclaredTypes) return std::nullopt;  // they do not suit the text
            // No savepoint protects a batch.
            const bool isProtected = !isBatch || (!HasAny(known->DeclaredTypes) && protocol.TransactionStatus() != 'T');
            if (!isProtected || !types_.FitsAnyTables(*known, range.Begin, range.End))
                known = std::make_shared<KnownStatement>(std::move(unknown));
        }
        if (known->IsNew) connection_.NoteText(sql_.Text);
        range.Types = types_.FindTypesFor(*known, range.Begin, range.End);
        if ((known->IsNew && isBatch) || !types_.CanRunAtOnce(*known, range.Types, range.Begin, range.End)) return std::nullopt;
    }
    if (!HaveSameColumns()) return std::nullopt;  // as far as known
    Attempt attempt;
    auto& known = GetFirst();
    if (known.IsNew || known.Changes != changes_) {  // or its names mean other tables by now
        const bool declares = HasAny(ranges_.front().Types);
        attempt.MayBeRefused = declares || types_.MayBeRefused(options_.Item);
        attempt.IsTrial = attempt.MayBeRefused && protocol.TransactionStatus() == 'T';
        attempt.TriesText = declares || types_.MayMissTypes();
    }
    if (known.CanHavePlan && !attempt.IsTrial && !isBatch && !options_.AllAsText) {
        attempt.Plan = connection_.GetKnownStatements().Plans.Choose(known.Plan, sql_.Text.size(),
                                                                     {.Disturbances = protocol.CountDisturbances(),
                                                                      .Transactions = protocol.CountTransactions(),
                                                                      .IsInTransaction = protocol.TransactionStatus() != 'I',
                                                                      .Time = ServerPlans::Clock::now()});
    }
    return attempt;
}

// False when nothing has run, because the statement must be described first.
bool StatementRun::InOneTrip() {
    const auto attempt = PlanAttempt();
    if (!attempt) return false;

    auto& protocol = connection_.GetProtocol();
    const char status = protocol.TransactionStatus();
    std::optional<PgRequest> request(std::in_place, protocol, result_);
    std::exception_ptr failure;
    connection_.GetInternalTransaction().AddBegin(*request);
    const bool provesFloats = AddFloatProof(*request, *attempt);
    try {
        options_.Items > 1 ? AddItems(*request, false) : AddAttempt(*request, *attempt);
    } catch (const EConvertError&) {
        for (const auto& range : ranges_) Forget(*range.Known);  // by now another type may take the value
        request.reset();
        if (!UndoAttempt(protocol, status, false)) throw;  // a part of the batch was sent
        result_.Restart();
        return false;
    } catch (const EPgError&) {
        failure = std::current_exception();  // a long request hears of it while it is sent
    }

    const auto start = ServerPlans::Clock::now();
    if (!failure) failure = request->TryRun();
    const auto time = ServerPlans::Clock::now() - start;
    if (request->Bound() > 0) {
        LearnFromAnswer();
        if (provesFloats) connection_.GetSession()->Floats.WereExact();
    }
    if (failure) {
        if (request->Bound() > 0) std::rethrow_exception(failure);
        const bool isPlanLost = attempt->Plan.IsParsed && ErrorOf(failure).ErrorCode == NoSuchStatement;
        if (isPlanLost) protocol.SessionIsLent();  // it is in another one
        const bool areRounded = provesFloats && request->RefusedPrelude();
        const bool goesAgain = (areRounded || GoesAgain(*attempt, *request, failure)) &&
                               UndoAttempt(protocol, status, attempt->IsTrial || areRounded);
        if (!goesAgain) RaiseRefusal(failure, sql_, params_, options_.Item);
        if (areRounded) connection_.FoundRoundedFloats();
        result_.Restart();
        return false;
    }
    // The time of a batch is not that of one run.
    auto& known = GetFirst();
    const bool isHabit =
        known.CanBeHabit && connection_.GetKnownStatements().Plans.HasRun(known.Plan, options_.Items == 1 ? time : time.zero());
    if (isHabit) protocol.LastRequestWasHarmless();
    result_.Finish();
    return true;
}

// In front of a statement whose floats may come as texts.
bool StatementRun::AddFloatProof(PgRequest& request, const Attempt& attempt) const {
    auto& known = GetFirst();
    auto& protocol = connection_.GetProtocol();
    // A procedure may commit, or lock tables before it looks at them.
    const bool mayHaveFloats = known.HasStyles && !options_.AllAsText && sql_.Type != TParsedSQLType::qtCallProc &&
                               !connection_.Settings.TypeOptions.WireCompatibleMode && protocol.TransactionStatus() != 'E';
    if (!mayHaveFloats) return false;
    const auto isText = [](auto format) { return format == TextFormat; };
    const bool areTexts = attempt.Plan.IsParsed ? std::ranges::all_of(known.Columns, isText, &TPgSQLItemDesc::FormatCode)
                                                : std::ranges::all_of(GetResultFormats(known), isText);
    if (!areTexts) return false;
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
        if (last.ParamTypes != known.ParamTypes || first.ParamTypes != known.First.Inferred) return Forget(known);
        if (last.Columns == known.Columns) return;
    }
    types_.Interpret(known.IsNew ? first : last, known);
    Learn(ranges_.front().Known);
}

// Whether the statement may run in another way than this one, which the server has refused.
bool StatementRun::GoesAgain(const Attempt& attempt, const PgRequest& request, const std::exception_ptr& failure) {
    auto& known = GetFirst();
    const auto error = ErrorOf(failure);
    if (!MayBeOurFault(error.ErrorCode)) return false;
    if (!known.IsNew) {
        Forget(known);
        return true;
    }
    if (request.RefusedValues()) return attempt.MayBeRefused;
    if (attempt.IsTrial && !attempt.TriesText) return false;  // it has ended the transaction
    if (ranges_.front().Types == known.DeclaredTypes) refusal_ = error;
    // What is wrong in itself goes once more outside of the trial. That ends the transaction, and frees its locks.
    return IsAboutTypes(error.ErrorCode) ? attempt.MayBeRefused : attempt.IsTrial;
}

// Values that may be refused must not cost an open transaction. So a new text is tried in a part of it, which ends before the
// statement runs.
void StatementRun::AddAttempt(PgRequest& request, const Attempt& attempt) const {
    auto& known = GetFirst();
    if (connection_.GetProtocol().GetLent()) request.NeedsServer = known.IsNew || HasUserTypes(known);
    if (attempt.IsTrial && attempt.TriesText) request.Prelude(BeginTrial);
    const auto portal = attempt.IsTrial ? connection_.GetProtocol().NewName() : std::string();
    const auto name = attempt.IsTrial ? portal : attempt.Plan.Name;
    const auto settings = connection_.GetCodecSettings();
    ParamBinder binder(sql_, params_, known.WireTypes, false, settings);
    if (attempt.Plan.IsParsed) {
        // The plan returns the columns of the last run, or is refused.
        if (!known.Columns.empty()) request.TellFields(known.Columns);
        binder.Bind(request, portal, name, FormatsOf(known.Columns), options_.Item);
    } else {
        const auto formats = GetResultFormats(known);
        AddText(request, name, ranges_.front(), formats);
        if (attempt.IsTrial && !attempt.TriesText) request.Prelude(BeginTrial);
        binder.Bind(request, portal, name, formats, options_.Item);
    }
    if (request.TakesOnlyTexts()) request.DescribePortal(portal);  // such a server knows the columns only when the statement runs
    if (attempt.IsTrial) {
        request.Prelude(EndTrial);
        connection_.GetProtocol().CloseStatementLater(name);
    }
    request.Execute(portal);
}

// The answer tells what is known by then, and whether the reasons for the declared types still hold.
void StatementRun::AddText(PgRequest& request, std::string_view name, const ItemRange& range,
                           std::span<const std::int16_t> resultFormats) const {
    const auto& known = *range.Known;
    if (known.First.Declared != (known.IsNew ? range.Types : known.DeclaredTypes)) {
        request.Parse("", sql_.Text, known.First.Declared);
        request.DescribeStatement("", resultFormats);
    }
    request.Parse(name, sql_.Text, range.Types);
    request.DescribeStatement(name, resultFormats);
}

// Two round trips

void StatementRun::RunAs(const std::string& text, const ParameterTypes& declaredTypes) {
    text_ = &text;
    SplitItems();
    RunDescribed(declaredTypes);
}

void StatementRun::RunDescribed(const ParameterTypes& declaredTypes) {
    std::optional<TextDescriber> describer;
    try {
        describer.emplace(connection_, sql_, *text_, types_, options_, result_);
        if (declaredTypes.empty()) {
            std::set<std::shared_ptr<KnownStatement>> all;  // for each kind one
            for (const auto& range : ranges_) all.insert(range.Known);
            std::vector<KnownStatement> found;
            for (const auto& known : all) found.push_back(*known);
            FindTypes(*describer, sql_, types_, found, refusal_);
            for (std::size_t i = 0; const auto& known : all) {
                *known = std::move(found[i++]);
                Learn(known);
            }
        } else {
            GetFirst().DeclaredTypes = declaredTypes;
            types_.Interpret(describer->Describe(declaredTypes), GetFirst());
            Learn(ranges_.front().Known);
        }
        for (auto& range : ranges_) range.Types = range.Known->DeclaredTypes;
        if (!HaveSameColumns())
            throw Exception(
                "The rows of this batch would return values of several types. Write one type behind the markers, such as "
                "?::float, or run them one by one");
    } catch (const EPgError&) {
        RaiseRefusal(std::current_exception(), sql_, params_, options_.Item);
    }
    isDescribed_ = true;
    auto& request = describer->GetRequest();
    try {
        AddItems(request, !describer->MayHaveMoved());
    } catch (const EConvertError&) {
        for (const auto& range : ranges_) Forget(*range.Known);  // the text has refused other types, and may take them later
        throw;
    }
    request.Run();
    result_.Finish();
}

StatementDescription StatementRun::Describe(const ParameterTypes& declaredTypes) {
    try {
        TextDescriber describer(connection_, sql_, sql_.Text, types_, options_, result_);
        auto description = describer.Describe(declaredTypes);
        describer.GetRequest().Run();
        if (connection_.GetProtocol().TakesOnlyTexts && sql_.Type == TParsedSQLType::qtSelect)
            description.Columns = AskForColumns();
        if (declaredTypes.empty()) LearnPlain(description);
        return description;
    } catch (const EPgError&) {
        RaiseRefusal(std::current_exception(), sql_, params_, options_.Item);
    }
}

// Protocol 2.0 tells them only of rows that a statement returns.
TPgSQLItemDescs StatementRun::AskForColumns() const {
    struct final : ResultHandler {
        void OnFields(const TPgSQLItemDescs& fields) override { Columns = fields; }
        TPgSQLItemDescs Columns;
    } answer;
    const PlainStatement statement(sql_.Text, sql_.HasEscapes);
    const std::vector<std::string> nulls(statement.ParamCount, "NULL");
    TryRunning(connection_.GetProtocol(), "SELECT * FROM (" + statement.WithValues(nulls) + "\n) AS described LIMIT 0", answer);
    return answer.Columns;
}

// Values

// All rows of a batch are read as the first one.
bool StatementRun::HaveSameColumns() const {
    constexpr auto typeOf = &TPgSQLItemDesc::TypeOID;
    return std::ranges::all_of(ranges_, [&](const auto& range) {
        return std::ranges::equal(range.Known->Columns, GetFirst().Columns, {}, typeOf, typeOf);
    });
}

// The question has a request of its own, which also brings what the batch must know of the text.
bool StatementRun::AskForLists() const {
    if (options_.Items < WorthwhileRows || !sql_.CanRepeatValues() || !connection_.VersionIsEqualOrHigher(9, 5)) return false;
    struct final : CommandResult {
        void OnRows(RowBatch& rows) override { MayTakeThem = ReadSingleValue(rows).ReadByte() != 0; }
        bool MayTakeThem = false;
    } answer;
    if (!TryAsking(connection_.GetProtocol(), GetListQuestion(sql_), answer, sql_.Text)) return false;
    const auto& description = answer.Descriptions.back();
    if (description.ParamTypes.size() == sql_.Bound.size()) LearnPlain(description);
    return answer.MayTakeThem;
}

std::span<const std::int16_t> StatementRun::GetResultFormats(const KnownStatement& known) const {
    return options_.AllAsText ? std::span(&TextFormat, 1) : types_.GetResultFormats(known, isDescribed_);
}

// One request: the server runs all of it or nothing. Statements are never put together from values.
void StatementRun::AddItems(PgRequest& request, bool areTypesSure) const {
    auto& protocol = connection_.GetProtocol();
    const auto settings = connection_.GetCodecSettings();
    const bool isReady = isDescribed_ && options_.Items == 1;  // as the unnamed statement
    const int listRows = asLists_ ? GetListRows(sql_) : 1;
    std::map<std::pair<const KnownStatement*, int>, std::string> names;  // of the statements for so many rows
    for (const auto& range : ranges_) {
        const auto& known = *range.Known;
        const auto formats = GetResultFormats(known);
        ParamBinder binder(sql_, params_, known.WireTypes, areTypesSure, settings);
        for (int item = range.Begin, rows = 0; item < range.End; item += rows) {
            rows = std::min(listRows, range.End - item);
            const auto [statement, isNew] = names.try_emplace({&known, rows});
            auto& name = statement->second;
            if (isNew && names.size() > 1) protocol.CloseStatementLater(name = protocol.NewName());
            if (isNew && names.size() == 1 && !isDescribed_ && !asLists_) {
                AddText(request, name, range, formats);
            } else if (isNew && !isReady) {
                ParameterTypes types;
                for (int row = 0; row < rows; ++row) types.insert(types.end(), range.Types.begin(), range.Types.end());
                request.Parse(name, rows == 1 ? sql_.Text : RepeatValues(sql_, rows), types);
            }
            binder.Bind(request, options_.Portal, name, formats, item, rows);
            if (item == options_.Item) request.DescribePortal(options_.Portal);
            request.Execute(options_.Portal, options_.RowLimit);
        }
    }
}
