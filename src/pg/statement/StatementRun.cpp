#include "pg/statement/StatementRun.h"

#include <algorithm>

#include "pg/catalog/RoutineCall.h"
#include "pg/protocol/PlainStatement.h"
#include "pg/protocol/TextQuery.h"
#include "pg/protocol/Trial.h"
#include "pg/session/Connection.h"
#include "pg/statement/Bind.h"
#include "pg/statement/InsertList.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Text.h"

namespace {

constexpr std::string_view NoSuchStatement = "26000";

std::string CodeOf(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const EPgError& error) {
        return error.ErrorCode;
    } catch (...) {
        return {};
    }
}

// An error before anything has run may come from what was guessed of a new text, or was known and is no longer true: a column
// more, a type that is gone (which is an internal error), does not fit or has other checks, a plan that was dropped. A statement
// that was cancelled meanwhile must not run again.
bool MayBeOurFault(std::string_view code) {
    return code == "08P01" || code == NoSuchStatement || code == "0A000" || code == "XX000" || code.starts_with("22") ||
           code.starts_with("23") || code.starts_with("42");
}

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
    : connection_(connection), sql_(sql), params_(params), options_(options), result_(result), types_(sql, params, connection) {}

void StatementRun::Run() {
    asLists_ = MayTakeLists() && AskForLists();
    if (!InOneTrip()) InTwoTrips();
}

// What is remembered

KnownStatement StatementRun::Remember(const StatementDescription& description, const std::vector<std::uint32_t>& declaredTypes,
                                      const StatementPlan& plan) const {
    // Else the server would have refused the values.
    if (description.ParamTypes.size() != sql_.Bound.size()) connection_.GetProtocol().RaiseUnexpected();
    auto known = types_.Interpret(description, declaredTypes);
    // NoteText must see each run of a text that sets the digits of floats.
    if (sql_.Text.size() > KnownStatements::MaxTextSize || Mentions(sql_.Text, "extra_float_digits")) return known;
    known.CanBeHabit = sql_.IsQuery() && sql_.Type != TParsedSQLType::qtCallProc && sql_.CallsOnlyKnownFunctions;
    // With a plan the server would miss new partitions in an open transaction, and refuse the rows that belong there.
    known.CanHavePlan &= known.CanBeHabit && !sql_.AddsRows() && !sql_.NamesTheMoment;
    known.Plan = plan;
    connection_.GetKnownStatements().Remember(KeyOf(sql_.Text, declaredTypes), known);
    return known;
}

void StatementRun::Forget(const KnownStatement& known) const {
    connection_.GetKnownStatements().Forget(KeyOf(sql_.Text, known.DeclaredTypes));
}

// One round trip

// Nothing when the statement must be described first.
std::optional<StatementRun::Attempt> StatementRun::PlanAttempt() const {
    if (!options_.Portal.empty()) return std::nullopt;
    auto& statements = connection_.GetKnownStatements();
    Attempt attempt{.Plain = statements.Find(sql_.Text)};
    if (!attempt.Plain) {
        connection_.NoteText(sql_.Text);
        if (options_.Items > 1 || !types_.CanRunNewAtOnce()) return std::nullopt;
        attempt.IsNew = true;
        attempt.Plain = std::make_shared<KnownStatement>(types_.GetUnknown());
    }
    if (!types_.CanRunAtOnce(*attempt.Plain, options_.Item, options_.Items)) return std::nullopt;
    attempt.Known = attempt.Plain;
    if (options_.Items == 1) {
        const auto ownTypes = types_.GetOwnTypes(*attempt.Plain, options_.Item);
        if (!ownTypes.empty()) attempt.Known = statements.Find(KeyOf(sql_.Text, ownTypes));
        if (!attempt.Known) return std::nullopt;
    }

    auto& protocol = connection_.GetProtocol();
    attempt.MayBeRefused = attempt.IsNew && types_.MayBeRefused(options_.Item);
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
        if (!UndoAttempt(status, false)) throw;  // a part of the batch was sent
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
        const bool isGuess = areRounded || (attempt->MayBeRefused ? request->RefusedValues() : !attempt->IsNew);
        if (!isGuess || !MayBeOurFault(code)) RaiseRefusal(failure);
        if (!attempt->IsNew) Forget(*attempt->Known);
        if (!UndoAttempt(status, attempt->IsTrial || areRounded)) RaiseRefusal(failure);
        if (areRounded) connection_.FoundRoundedFloats();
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
    connection_.GetSession()->Floats.AddProof(request, connection_.GetInternalTransaction().GetInTransaction());
    return true;
}

// What the run has brought serves the next one, whatever becomes of its rows.
void StatementRun::LearnFrom(const Attempt& attempt) const {
    const auto learn = [&](const StatementDescription& description, const KnownStatement& known) {
        if (!attempt.IsNew && description.ParamTypes == known.ParamTypes && description.Columns == known.Columns) return;
        Remember(description, known.DeclaredTypes, known.Plan);
    };
    const auto& descriptions = result_.Descriptions;
    if (!descriptions.empty()) learn(descriptions.front(), *attempt.Plain);
    if (descriptions.size() > 1) learn(descriptions.back(), *attempt.Known);
}

// Values that may be refused must not cost an open transaction. So they are tried in a part of it, which begins behind the text
// and ends before the statement runs. Any other error ends the transaction at once, and frees its locks.
void StatementRun::AddAttempt(PgRequest& request, const Attempt& attempt) const {
    const auto& known = *attempt.Known;
    if (connection_.GetProtocol().GetLent()) request.NeedsServer = attempt.IsNew || HasUserTypes(known);
    const auto portal = attempt.IsTrial ? connection_.GetProtocol().NewName() : std::string();
    const auto name = attempt.IsTrial ? portal : attempt.Plan.Name;
    if (attempt.Plan.IsParsed) {
        // The plan returns the columns of the last run, or is refused.
        if (!known.Columns.empty()) request.TellFields(known.Columns);
        Bind(request, portal, name, known, FormatsOf(known.Columns));
    } else {
        const auto formats = GetResultFormats(known);
        // A type is declared because of what the server would choose by itself, which may be something else by now.
        if (attempt.Known != attempt.Plain) {
            request.Parse("", sql_.Text);
            request.DescribeStatement("", formats);
        }
        request.Parse(name, sql_.Text, known.DeclaredTypes);
        request.DescribeStatement(name, formats);
        if (attempt.IsTrial) request.Prelude(BeginTrial);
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

// Makes the transaction as it was before a statement that has not run. False when it cannot be saved.
bool StatementRun::UndoAttempt(char status, bool wasTrial) const {
    auto& protocol = connection_.GetProtocol();
    if (protocol.IsBroken() || status == 'E') return false;
    if (protocol.TransactionStatus() == status) return true;
    if (status == 'I') {
        QueryText(protocol, "ROLLBACK");  // of the BEGIN that travelled along. It goes once more
    } else if (wasTrial) {
        UndoTrial(protocol);
    }
    return status == 'I' || wasTrial;
}

// Nothing has run. The server infers the types of markers from the text. Where it finds none, or others than the program means,
// the error says how to write one that fits the value.
void StatementRun::RaiseRefusal(const std::exception_ptr& failure) const {
    try {
        std::rethrow_exception(failure);
    } catch (const EPgError& error) {
        const std::string_view code = error.ErrorCode;
        std::string message = error.what();
        const auto has = [&](std::string_view part) { return message.find(part) != message.npos; };
        const bool isUnclear = code == "42P18" || code == "42P08";
        // A value, an operator, or a function: f(unknown) has a marker, while f(text) is rather a slip of the pen.
        const bool isMisfit = code == "42804" || code == "42725" || (code == "42883" && (!has("(") || has("unknown")));
        if (!isUnclear && !isMisfit) throw;

        // An unclear marker is named as "$2". What does not fit has a place in the text: most often the next marker is the cause.
        const auto& text = isUnclear ? message : sql_.Text;
        const auto before = isUnclear ? 0 : static_cast<std::size_t>(std::max(error.Position, 1) - 1);
        auto dollar = text.find('$', CutToCharacters(text, before).size());
        if (dollar == text.npos) dollar = text.rfind('$');
        char* end = nullptr;
        const auto number = dollar == text.npos ? 0 : std::strtoul(text.c_str() + dollar + 1, &end, 10);
        if (number == 0 || number > sql_.Bound.size() || std::string_view(end).starts_with("::")) throw;
        const int param = sql_.Bound[number - 1];
        const auto& name = sql_.Params[static_cast<std::size_t>(param)];
        const bool hasName = name != 'p' + std::to_string(number);
        const auto marker = hasName ? ':' + name : std::string("?");
        if (isUnclear && hasName) message.replace(dollar, static_cast<std::size_t>(end - text.c_str()) - dollar, marker);
        message += isUnclear ? ". Write its type behind the marker, such as "
                             : ". If a marker is meant as another type, write the type behind it, such as ";
        const auto type = GetTypeNameFor(params_[param].GetItemValue(options_.Item));
        // The server has taken a text for one by itself, and it was meant as something else.
        message += marker + "::" + (isMisfit && type == "text" && has(" text") ? "date" : type);
        throw EPgError(error.Severity, error.ErrorCode, message, error.DetailMsg, error.Hint, error.CallStack, error.FileName,
                       error.ProcedureName, error.Position, error.LineNumber);
    }
}

// Two round trips

void StatementRun::InTwoTrips() {
    std::optional<PgRequest> request(std::in_place, connection_.GetProtocol(), result_);
    connection_.GetInternalTransaction().AddBegin(*request);
    auto known = Remember(DescribeFirst(request, sql_.Text, {}), {}, {});
    if (options_.Items > 1) {
        AddBatch(*request, known);
    } else {
        if (auto ownTypes = types_.GetOwnTypes(known, options_.Item); !ownTypes.empty()) {
            known = Remember(DescribeFirst(request, sql_.Text, ownTypes), ownTypes, {});
        }
        AddDescribed(*request, known);
    }
    request->Run();
    result_.Finish();
}

void StatementRun::RunAs(const std::string& text, const std::vector<std::uint32_t>& declaredTypes) {
    std::optional<PgRequest> request(std::in_place, connection_.GetProtocol(), result_);
    connection_.GetInternalTransaction().AddBegin(*request);
    const auto known = types_.Interpret(DescribeFirst(request, text, declaredTypes));
    options_.Items > 1 ? AddBatch(*request, known) : AddDescribed(*request, known);
    request->Run();
    result_.Finish();
}

void StatementRun::AddDescribed(PgRequest& request, const KnownStatement& known) const {
    Bind(request, options_.Portal, "", known, GetResultFormats(known));
    request.DescribePortal(options_.Portal);
    request.Execute(options_.Portal, options_.RowLimit);
}

StatementDescription StatementRun::Describe(const std::vector<std::uint32_t>& declaredTypes) {
    std::optional<PgRequest> request(std::in_place, connection_.GetProtocol(), result_);
    connection_.GetInternalTransaction().AddBegin(*request);
    auto description = DescribeFirst(request, sql_.Text, declaredTypes);
    request->Run();
    if (request->TakesOnlyTexts() && sql_.Type == TParsedSQLType::qtSelect) description.Columns = AskForColumns();
    if (declaredTypes.empty()) Remember(description, {}, {});
    return description;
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

// In the transaction of the request, which is another one afterwards when there are types to be looked up.
StatementDescription StatementRun::DescribeFirst(std::optional<PgRequest>& request, const std::string& text,
                                                 std::span<const std::uint32_t> declaredTypes) {
    StatementDescription description;
    try {
        description = request->Describe(text, declaredTypes);
    } catch (const EPgError&) {
        RaiseRefusal(std::current_exception());
    }
    if (description.ParamTypes.size() != sql_.Bound.size()) {
        const bool takesNone = description.ParamTypes.empty();
        throw Exception(std::string("Invalid parameters specified") +
                        (takesNone ? ": a statement of this kind takes none. Its values must stand in the text" : ""));
    }
    auto& types = connection_.GetTypes();
    auto oids = description.ParamTypes;
    for (const auto& column : description.Columns) oids.push_back(column.TypeOID);
    const auto needsLookUp = [&](auto type) {
        return types.NeedsLookUp(type) || types.GetRowType(type) || types.GetWireType(type) == oidMoney;
    };
    const auto needsWireType = [&](auto type) { return types.NeedsWireType(type); };
    const auto needsMoneyForm = [&] {
        return types_.SpellsMoney(description.ParamTypes, options_.Item, options_.Items) && !connection_.IsMoneyFormKnown();
    };
    if (std::ranges::any_of(oids, needsLookUp) || std::ranges::any_of(description.ParamTypes, needsWireType) ||
        needsMoneyForm()) {
        request->Run();
        request.reset();
        LookUpTypes(connection_, oids);
        if (needsMoneyForm()) connection_.ReadMoneyForm();
        request.emplace(connection_.GetProtocol(), result_);
        request->Parse("", text, description.ParamTypes);
        mayHaveMoved_ = connection_.GetProtocol().GetLent() != nullptr;
    }
    isDescribed_ = true;
    return description;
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

// Lists

bool StatementRun::MayTakeLists() const {
    return options_.Items >= WorthwhileRows && sql_.CanRepeatValues() && connection_.VersionIsEqualOrHigher(9, 5);
}

// The question has a request of its own, which also brings what the batch must know of the text.
bool StatementRun::AskForLists() const {
    struct final : CommandResult {
        void OnRows(RowBatch& rows) override { MayTakeThem = ReadOnlyValue(rows).ReadByte() != 0; }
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
    const int end = options_.Item + options_.Items;
    for (int item = options_.Item; item < end;) {
        // Neighbours whose parameters have the same types share a statement.
        const auto ownTypes = types_.GetOwnTypes(known, item);
        int next = item + 1;
        while (next < end && types_.GetOwnTypes(known, next) == ownTypes) ++next;

        auto declared = isDescribed_ ? known.ParamTypes : known.DeclaredTypes, wireTypes = known.WireTypes;
        for (std::size_t i = 0; i < ownTypes.size(); ++i) {
            if (ownTypes[i] != 0) declared.resize(wireTypes.size()), declared[i] = wireTypes[i] = ownTypes[i];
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
