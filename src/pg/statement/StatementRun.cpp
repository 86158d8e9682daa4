#include "pg/statement/StatementRun.h"

#include <algorithm>
#include <utility>

#include "pg/format/OwnTypes.h"
#include "pg/protocol/PlainStatement.h"
#include "pg/protocol/TextQuery.h"
#include "pg/protocol/Trial.h"
#include "pg/session/Connection.h"
#include "pg/statement/Bind.h"
#include "pg/statement/InsertList.h"
#include "pg/statement/Refusal.h"
#include "pg/statement/TextDescriber.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Text.h"

namespace {

// Under which a statement is remembered whose parameters are declared with these types.
std::string KeyOf(const std::string& sql, std::span<const std::uint32_t> declaredTypes) {
    return declaredTypes.empty() ? sql : sql + '\0' + std::string(AsText(std::as_bytes(declaredTypes)));
}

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

std::vector<std::uint32_t> Repeat(const std::vector<std::uint32_t>& types, int times) {
    std::vector<std::uint32_t> result;
    for (; times > 0; --times) result.insert(result.end(), types.begin(), types.end());
    return result;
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
    asLists_ = MayTakeLists() && AskForLists();
    if (!InOneTrip() && !(std::exchange(hasLearned_, false) && InOneTrip())) RunDescribed(sql_.Text, {});
}

// What is remembered

KnownStatement StatementRun::Remember(const StatementDescription& description, const Types& declaredTypes,
                                      const StatementPlan& plan) const {
    // Else the server would have refused the values.
    if (description.ParamTypes.size() != sql_.Bound.size()) connection_.GetProtocol().RaiseUnexpected();
    auto known = types_.Interpret(description, declaredTypes);
    known.Changes = changes_;
    // NoteText must see each run of a text that sets the digits of floats.
    if (text_ != &sql_.Text || sql_.Text.size() > KnownStatements::MaxTextSize || Mentions(sql_.Text, "extra_float_digits"))
        return known;
    known.CanBeHabit = sql_.IsQuery() && sql_.Type != TParsedSQLType::qtCallProc && sql_.CallsOnlyKnownFunctions;
    // With a plan the server would miss new partitions in an open transaction, and refuse the rows that belong there.
    known.CanHavePlan &= known.CanBeHabit && !sql_.AddsRows() && !sql_.NamesTheMoment;
    known.Plan = plan;
    const auto key = KeyOf(sql_.Text, declaredTypes);
    const auto last = connection_.GetKnownStatements().Find(key);
    if (last && last->ParamTypes == known.ParamTypes) known.Taken = last->Taken;
    connection_.GetKnownStatements().Remember(key, known);
    return known;
}

KnownStatement StatementRun::RememberRefused() const {
    auto refused = types_.GetRefused();
    refused.Changes = changes_;
    if (text_ != &sql_.Text) return refused;
    const auto known = connection_.GetKnownStatements().Find(*text_);
    if (known && known->IsRefused) refused.Taken = known->Taken;
    connection_.GetKnownStatements().Remember(*text_, refused);
    return refused;
}

void StatementRun::Forget(const KnownStatement& known) const {
    connection_.GetKnownStatements().Forget(KeyOf(sql_.Text, known.DeclaredTypes));
}

void StatementRun::Remember(KnownStatement& plain, TakenTypes taken) const {
    plain.AddTaken(std::move(taken));
    const auto known = text_ == &sql_.Text ? connection_.GetKnownStatements().Find(*text_) : nullptr;
    if (known) known->Taken = plain.Taken;
}

// One round trip

// Nothing when the statement must be described first.
std::optional<StatementRun::Attempt> StatementRun::PlanAttempt() const {
    if (!options_.Portal.empty()) return std::nullopt;
    auto& statements = connection_.GetKnownStatements();
    // The names of the text may mean other tables and functions by now.
    const auto mayMeanOthers = [&](const auto& known) { return known && known->Changes != changes_; };
    Attempt attempt{.Plain = statements.Find(sql_.Text)};
    if (mayMeanOthers(attempt.Plain)) {
        attempt.Plain->Taken.clear();
        if (types_.DependOnColumns(options_.Item, End())) attempt.Plain = nullptr;
    }
    attempt.IsNew = !attempt.Plain;
    const bool isPlainNew = attempt.IsNew;
    if (isPlainNew) {
        connection_.NoteText(sql_.Text);
        if (options_.Items > 1 || !types_.CanRunNewAtOnce()) return std::nullopt;
        attempt.Plain = std::make_shared<KnownStatement>(types_.GetUnknown({}));
    }
    attempt.Known = attempt.Plain;
    if (options_.Items > 1) {
        if (!KnowsTypesOfBatch(*attempt.Plain)) return std::nullopt;
    } else if (auto types = GetOwnTypes(*attempt.Plain, options_.Item); !types.empty()) {
        types = attempt.Plain->FindTaken(types).value_or(types);
        if (!types.empty()) {
            attempt.Known = statements.Find(KeyOf(sql_.Text, types));
            attempt.IsNew = !attempt.Known || mayMeanOthers(attempt.Known);
            if (attempt.IsNew && !types_.CanRunNewAtOnce()) return std::nullopt;
            if (attempt.IsNew) attempt.Known = std::make_shared<KnownStatement>(types_.GetUnknown(types));
            // What the server chooses by itself tells which types need be declared, and may be something else by now. Most
            // texts never run again, so that waits for the second run.
            const auto isSure = [](auto type) { return type == 0 || IsAlwaysItself(type); };
            attempt.AsksPlain = isPlainNew ? !attempt.IsNew : !attempt.Plain->IsRefused && !std::ranges::all_of(types, isSure);
            attempt.MayRefuseText = attempt.IsNew || isPlainNew;
        }
    }
    if (attempt.Known->IsRefused) return std::nullopt;
    if (!types_.CanRunAtOnce(*attempt.Known, options_.Item, options_.Items)) return std::nullopt;

    auto& protocol = connection_.GetProtocol();
    // Beside a number, the server may take a text for one as well.
    attempt.MayBeRefused = attempt.MayRefuseText || (attempt.IsNew && types_.MayBeRefused(options_.Item)) ||
                           (attempt.Declares() && !types_.HasSameOthers(*attempt.Plain, *attempt.Known));
    attempt.IsTrial = attempt.MayBeRefused && protocol.TransactionStatus() == 'T';
    if (attempt.Known->CanHavePlan && options_.Items == 1 && !options_.AllAsText) {
        attempt.Plan = statements.Plans.Choose(attempt.Known->Plan, sql_.Text.size(),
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
        options_.Items > 1 ? AddBatch(*request, *attempt->Known) : AddAttempt(*request, *attempt);
    } catch (const EConvertError&) {
        Forget(*attempt->Known);  // by now another type may take the value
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
        LearnFrom(*attempt);
        if (provesFloats) connection_.GetSession()->Floats.WereExact();
    }
    if (failure) {
        if (request->Bound() > 0) std::rethrow_exception(failure);
        const auto code = CodeOf(failure);
        if (attempt->Plan.IsParsed && code == NoSuchStatement) protocol.SessionIsLent();  // the plan is in another one
        const bool areRounded = provesFloats && request->RefusedPrelude();
        const bool goesAgain =
            (areRounded || IsGuess(*attempt, *request, code)) && UndoAttempt(protocol, status, attempt->IsTrial || areRounded);
        if (!goesAgain) RaiseRefusal(failure, sql_, params_, options_.Item);
        areRounded ? connection_.FoundRoundedFloats() : LearnFromRefusal(*attempt, *request, code);
        result_.Restart();
        return false;
    }
    // The time of a batch is not that of one run.
    auto& plans = connection_.GetKnownStatements().Plans;
    const bool isHabit =
        attempt->Known->CanBeHabit && plans.HasRun(attempt->Known->Plan, options_.Items == 1 ? time : time.zero());
    if (isHabit) protocol.LastRequestWasHarmless();
    result_.Finish();
    return true;
}

// In front of a statement whose floats may come as texts.
bool StatementRun::AddFloatProof(PgRequest& request, const Attempt& attempt) const {
    const auto& known = *attempt.Known;
    const auto isText = [](auto format) { return format == TextFormat; };
    const bool areTexts = attempt.Plan.IsParsed ? std::ranges::all_of(known.Columns, isText, &TPgSQLItemDesc::FormatCode)
                                                : std::ranges::all_of(GetResultFormats(known), isText);
    if (!areTexts || options_.AllAsText || !types_.MustProveFloats(known)) return false;
    auto& floats = connection_.GetSession()->Floats;
    auto& protocol = connection_.GetProtocol();
    // A hot standby may refuse every query. Then its log has the program's text, and nothing is learned of floats.
    const bool mayRefuseAll = !floats.WereEverExact() && protocol.GetParameterStatus("in_hot_standby") != "off";
    const bool isTextFirst = attempt.IsNew && !attempt.Plain->IsRefused && protocol.TransactionStatus() == 'I';
    if (mayRefuseAll && isTextFirst) request.Parse("", sql_.Text, known.DeclaredTypes);
    floats.AddProof(request, connection_.GetInternalTransaction().GetInTransaction());
    return true;
}

// What the run has brought serves the next one, whatever becomes of its rows.
void StatementRun::LearnFrom(const Attempt& attempt) const {
    const auto learn = [&](const StatementDescription& description, KnownStatement& known) {
        known.Changes = changes_;
        if (!attempt.IsNew && description.ParamTypes == known.ParamTypes && description.Columns == known.Columns) return;
        Remember(description, known.DeclaredTypes, known.Plan);
    };
    const auto& descriptions = result_.Descriptions;
    if (!descriptions.empty()) learn(descriptions.back(), *attempt.Known);
    if (descriptions.size() > 1) learn(descriptions.front(), *attempt.Plain);
    const auto& declared = attempt.Known->DeclaredTypes;
    const auto plain = declared.empty() ? nullptr : connection_.GetKnownStatements().Find(sql_.Text);
    if (plain) Remember(*plain, {declared, declared});
}

// Whether the statement may run in another way than this one, which the server has refused.
bool StatementRun::IsGuess(const Attempt& attempt, const PgRequest& request, std::string_view code) {
    if (!MayBeOurFault(code)) return false;
    if (request.RefusedValues() || !attempt.MayRefuseText) {
        return attempt.MayBeRefused ? request.RefusedValues() : !attempt.IsNew;
    }
    // One that is wrong in itself goes once more, outside of the trial. That ends the transaction, and frees its locks.
    isTextWrong_ = !IsAboutTypes(code);
    return !isTextWrong_ || attempt.IsTrial;
}

void StatementRun::LearnFromRefusal(const Attempt& attempt, const PgRequest& request, std::string_view code) {
    if (!attempt.IsNew) Forget(*attempt.Known);
    if (request.RefusedValues()) {
        areValuesRefused_ = attempt.Declares();
    } else if (attempt.MayRefuseText && !isTextWrong_) {
        const auto& descriptions = result_.Descriptions;
        if (code != MissingType) refused_ = attempt.Known->DeclaredTypes;  // else another marker has none
        hasLearned_ = attempt.AsksPlain || attempt.Plain->IsRefused;
        if (!descriptions.empty()) {
            auto plain = Remember(descriptions.front(), {}, {});
            NoteRefused(plain);
        } else if (attempt.AsksPlain) {
            refused_.clear();  // it did not come to them
            RememberRefused();
        } else if (attempt.Plain->IsRefused) {
            NoteRefused(*attempt.Plain);
        }
    }
}

// When only one of the types was needed, that is the one which the text does not take.
void StatementRun::NoteRefused(KnownStatement& plain) const {
    if (refused_.empty()) return;
    const auto wanted = GetOwnTypes(plain, options_.Item);
    int count = 0;
    for (std::size_t i = 0; i < wanted.size(); ++i) {
        if (refused_[i] != plain.WireTypes[i]) count += wanted[i] == refused_[i] ? wanted[i] != 0 : 2;
    }
    if (count == 1) Remember(plain, {wanted, {}});
}

// Values that may be refused must not cost an open transaction. So they are tried in a part of it, which ends before the
// statement runs. It begins behind the text, unless that may refuse their types. Any other error ends the transaction at once,
// and frees its locks.
void StatementRun::AddAttempt(PgRequest& request, const Attempt& attempt) const {
    const auto& known = *attempt.Known;
    if (connection_.GetProtocol().GetLent()) request.NeedsServer = attempt.IsNew || HasUserTypes(known);
    if (attempt.IsTrial && attempt.MayRefuseText) request.Prelude(BeginTrial);
    const auto portal = attempt.IsTrial ? connection_.GetProtocol().NewName() : std::string();
    const auto name = attempt.IsTrial ? portal : attempt.Plan.Name;
    if (attempt.Plan.IsParsed) {
        // The plan returns the columns of the last run, or is refused.
        if (!known.Columns.empty()) request.TellFields(known.Columns);
        Bind(request, portal, name, known, FormatsOf(known.Columns));
    } else {
        const auto formats = GetResultFormats(known);
        if (attempt.AsksPlain) {
            request.Parse("", sql_.Text);
            request.DescribeStatement("", formats);
        }
        request.Parse(name, sql_.Text, known.DeclaredTypes);
        request.DescribeStatement(name, formats);
        if (attempt.IsTrial && !attempt.MayRefuseText) request.Prelude(BeginTrial);
        Bind(request, portal, name, known, formats);
    }
    if (request.TakesOnlyTexts()) request.DescribePortal(portal);  // such a server knows the columns only when the statement runs
    if (attempt.IsTrial) {
        request.Prelude(EndTrial);
        connection_.GetProtocol().CloseStatementLater(name);
        connection_.GetProtocol().ClosePortalLater(portal);
    }
    request.Execute(portal);
}

// Two round trips

void StatementRun::RunAs(const std::string& text, const Types& declaredTypes) {
    text_ = &text;
    mayDeclare_ = declaredTypes.empty();
    RunDescribed(text, declaredTypes);
}

void StatementRun::RunDescribed(const std::string& text, const Types& declaredTypes) {
    std::optional<TextDescriber> describer;
    KnownStatement known;
    try {
        describer.emplace(connection_, sql_, text, types_, options_, result_);
        known = DescribePlain(*describer, declaredTypes);
        NoteRefused(known);
        if (areValuesRefused_ && !known.IsRefused) mayDeclare_ = false;
        for (int item = options_.Item; item < End(); item = FindOtherTypes(known, item)) {
            const auto ownTypes = GetOwnTypes(known, item);
            if (options_.Items == 1) {
                known = DescribeDeclared(*describer, known, ownTypes);
            } else if (!KnowsTypes(known, ownTypes)) {
                DescribeDeclared(*describer, known, ownTypes);
            }
        }
    } catch (const EPgError&) {
        RaiseRefusal(std::current_exception(), sql_, params_, options_.Item);
    }
    isDescribed_ = true;
    mayHaveMoved_ = describer->MayHaveMoved();
    auto& request = describer->GetRequest();
    options_.Items > 1 ? AddBatch(request, known) : AddDescribed(request, known);
    request.Run();
    result_.Finish();
}

// As the server takes the text by itself. It may refuse one that is right with the types of the values.
KnownStatement StatementRun::DescribePlain(TextDescriber& describer, const Types& declaredTypes) const {
    const auto refused = types_.GetRefused();
    bool hasTypes = false;
    for (int item = options_.Item; item < End() && !hasTypes; item = FindOtherTypes(refused, item)) {
        hasTypes = !GetOwnTypes(refused, item).empty();
    }
    if (!hasTypes || isTextWrong_) return Remember(describer.Describe(declaredTypes), declaredTypes, {});
    if (const auto description = describer.TryDescribing({})) return Remember(*description, {}, {});
    return RememberRefused();
}

// With the types that the values have, as far as the text takes them.
KnownStatement StatementRun::DescribeDeclared(TextDescriber& describer, KnownStatement& plain, const Types& ownTypes) const {
    auto accepted = ownTypes.empty() ? ownTypes : plain.FindTaken(ownTypes);
    if (accepted && accepted->empty() && !plain.IsRefused) return plain;
    std::optional<StatementDescription> description;
    if (!accepted) {
        description = describer.TryDescribing(ownTypes);
        // What has no type even so is another marker, and the error shall name that one.
        const bool isOther = plain.IsRefused && describer.IsTypeMissing();
        accepted = description || isOther ? ownTypes : describer.FindTaken(ownTypes);
        Remember(plain, {ownTypes, *accepted});
    }
    // When the server refuses them all, it says now what is wrong.
    return Remember(description ? *description : describer.Describe(*accepted), *accepted, {});
}

void StatementRun::AddDescribed(PgRequest& request, const KnownStatement& known) const {
    Bind(request, options_.Portal, "", known, GetResultFormats(known));
    request.DescribePortal(options_.Portal);
    request.Execute(options_.Portal, options_.RowLimit);
}

StatementDescription StatementRun::Describe(const Types& declaredTypes) {
    try {
        TextDescriber describer(connection_, sql_, sql_.Text, types_, options_, result_);
        auto description = describer.Describe(declaredTypes);
        describer.GetRequest().Run();
        if (connection_.GetProtocol().TakesOnlyTexts && sql_.Type == TParsedSQLType::qtSelect)
            description.Columns = AskForColumns();
        if (declaredTypes.empty()) Remember(description, {}, {});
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

std::span<const std::int16_t> StatementRun::GetResultFormats(const KnownStatement& known) const {
    return options_.AllAsText ? std::span(&TextFormat, 1) : types_.GetResultFormats(known, isDescribed_);
}

void StatementRun::Bind(PgRequest& request, std::string_view portal, std::string_view name, const KnownStatement& known,
                        std::span<const std::int16_t> resultFormats) const {
    const auto settings = connection_.GetCodecSettings();
    ParamBinder(sql_, params_, known.WireTypes, AreTypesSure(), settings)
        .Bind(request, portal, name, resultFormats, options_.Item);
}

bool StatementRun::KnowsTypesOfBatch(const KnownStatement& plain) const {
    for (int item = options_.Item; item < End(); item = FindOtherTypes(plain, item)) {
        if (!KnowsTypes(plain, GetOwnTypes(plain, item))) return false;
    }
    return true;
}

// Neighbours whose parameters have the same types share a statement. Returns the item behind them.
int StatementRun::FindOtherTypes(const KnownStatement& plain, int item) const {
    if (types_.NeedNoTypes(plain)) return End();
    const auto ownTypes = GetOwnTypes(plain, item);
    do {
        ++item;
    } while (item < End() && GetOwnTypes(plain, item) == ownTypes);
    return item;
}

// Lists

bool StatementRun::MayTakeLists() const {
    return options_.Items >= WorthwhileRows && sql_.CanRepeatValues() && connection_.VersionIsEqualOrHigher(9, 5);
}

// The question has a request of its own, which also brings what the batch must know of the text.
bool StatementRun::AskForLists() const {
    struct final : CommandResult {
        void OnRows(RowBatch& rows) override { MayTakeThem = ReadSingleValue(rows).ReadByte() != 0; }
        bool MayTakeThem = false;
    } answer;
    if (!TryAsking(connection_.GetProtocol(), GetListQuestion(sql_), answer, sql_.Text)) return false;
    if (answer.Descriptions.back().ParamTypes.size() == sql_.Bound.size()) Remember(answer.Descriptions.back(), {}, {});
    return answer.MayTakeThem;
}

// A batch is one request: the server runs all of it or nothing. Statements are never put together from values.
void StatementRun::AddBatch(PgRequest& request, const KnownStatement& known) const {
    const auto settings = connection_.GetCodecSettings();
    const auto formats = GetResultFormats(known);
    for (int item = options_.Item; item < End();) {
        const int next = FindOtherTypes(known, item);
        const auto ownTypes = GetOwnTypes(known, item);
        const auto accepted = ownTypes.empty() ? ownTypes : known.FindTaken(ownTypes).value_or(ownTypes);
        auto declared = isDescribed_ && !known.IsRefused ? known.ParamTypes : known.DeclaredTypes, wireTypes = known.WireTypes;
        for (std::size_t i = 0; i < accepted.size(); ++i) {
            if (accepted[i] != 0) declared.resize(wireTypes.size()), declared[i] = wireTypes[i] = accepted[i];
        }
        ParamBinder binder(sql_, params_, wireTypes, AreTypesSure(), settings);
        for (int parsedRows = 0; item < next; item += parsedRows) {
            const int rows = std::min(asLists_ ? GetListRows(sql_) : 1, next - item);
            if (rows != parsedRows) request.Parse("", rows == 1 ? sql_.Text : RepeatValues(sql_, rows), Repeat(declared, rows));
            if (!isDescribed_ && !asLists_ && item == options_.Item && ownTypes.empty()) request.DescribeStatement("", formats);
            binder.Bind(request, "", "", formats, item, rows);
            if (item == options_.Item) request.DescribePortal("");
            request.Execute("");
            parsedRows = rows;
        }
    }
}
