#include "pg/statement/StatementRun.h"

#include <algorithm>
#include <chrono>

#include "pg/protocol/TextQuery.h"
#include "pg/session/Connection.h"
#include "pg/statement/Bind.h"
#include "pg/statement/InsertList.h"
#include "pg/values/TypeCodes.h"

namespace {

// An error before anything has run may come from what was guessed of a new text, or was known and is no longer true: a column
// more, a type that is gone (which is an internal error), does not fit or has other checks, a plan that was dropped. A statement
// that was cancelled meanwhile must not run again.
bool MayBeOurFault(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const EPgError& error) {
        const std::string_view code = error.ErrorCode;
        return code == "08P01" || code == "26000" || code == "0A000" || code == "XX000" || code.starts_with("22") ||
               code.starts_with("23") || code.starts_with("42");
    } catch (...) {
        return false;
    }
}

// Nothing has run. Where the server cannot tell the type of "$2", which the program has not written, the marker is named.
[[noreturn]] void RaiseRefusal(const std::exception_ptr& failure, const ParsedSql& sql) {
    try {
        std::rethrow_exception(failure);
    } catch (const EPgError& error) {
        if (error.ErrorCode != "42P18" && error.ErrorCode != "42P08") throw;
        std::string message = error.what();
        const auto dollar = message.find('$');
        const auto number = dollar == message.npos ? 0 : std::strtoul(message.c_str() + dollar + 1, nullptr, 10);
        if (number == 0 || number > sql.Bound.size()) throw;
        const auto& name = sql.Params[static_cast<std::size_t>(sql.Bound[number - 1])];
        const auto marker = name == 'p' + std::to_string(number) ? std::string("?") : ':' + name;
        message += ". Write its type behind the marker, such as " + marker + "::int";
        throw EPgError(error.Severity, error.ErrorCode, message, error.DetailMsg, error.Hint, error.CallStack, error.FileName,
                       error.ProcedureName, error.Position, error.LineNumber);
    }
}

// Under which a statement is remembered whose parameters are declared with these types.
std::string KeyOf(const std::string& sql, std::span<const std::uint32_t> declaredTypes) {
    return declaredTypes.empty() ? sql : sql + '\0' + std::string(AsText(std::as_bytes(declaredTypes)));
}

// A statement that is refused for good leaves them in the failed transaction. No program has others of these names.
constexpr std::string_view TrialPortal = "a trial of the driver";
constexpr std::string_view BeginTrial = "SAVEPOINT \"a trial of the driver\"";
constexpr std::string_view EndTrial = "RELEASE SAVEPOINT \"a trial of the driver\"";
constexpr std::string_view UndoTrial =
    "ROLLBACK TO SAVEPOINT \"a trial of the driver\"; RELEASE SAVEPOINT \"a trial of the driver\"";

// Whether the columns were described in these formats: one for each, or one for all. They are others in an open transaction.
bool HaveFormats(const TPgSQLItemDescs& columns, std::span<const std::int16_t> formats) {
    if (formats.size() != 1) return std::ranges::equal(columns, formats, {}, &TPgSQLItemDesc::FormatCode);
    return std::ranges::all_of(columns, [&](const auto& column) { return column.FormatCode == formats[0]; });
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
    if (!RunAtOnce()) RunAsked();
}

// What is remembered

void StatementRun::Remember(KnownStatement known) const {
    const auto key = KeyOf(sql_.Text, known.DeclaredTypes);
    connection_.GetKnownStatements().Learn(key, std::move(known));
}

void StatementRun::Forget(const KnownStatement& known) const {
    connection_.GetKnownStatements().Forget(KeyOf(sql_.Text, known.DeclaredTypes));
}

// What is known of the statement, which is next to nothing when it is new. nullptr when the server must be asked before it runs.
std::shared_ptr<KnownStatement> StatementRun::FindKnown(bool& isNew) const {
    if (!options_.Portal.empty() || TakesLists()) return nullptr;
    auto& statements = connection_.GetKnownStatements();
    auto known = statements.Find(sql_.Text);
    isNew = !known;
    if (isNew) {
        if (!types_.CanRunNewUnasked()) return nullptr;
        known = std::make_shared<KnownStatement>(types_.GetUnknown());
    }
    if (!types_.CanGoUnasked(*known, options_.Item, options_.Items)) return nullptr;
    const auto ownTypes = options_.Items == 1 ? types_.GetOwnTypes(*known, options_.Item) : std::vector<std::uint32_t>();
    return ownTypes.empty() ? known : statements.Find(KeyOf(sql_.Text, ownTypes));
}

// One round trip

// False when nothing has run, because the server must be asked first.
bool StatementRun::RunAtOnce() {
    bool isNew = false;
    const auto known = FindKnown(isNew);
    if (!known) return false;
    const bool mayBeRefused = (isNew || !known->HasTypes()) && types_.MayBeRefused(options_.Item);

    auto& protocol = connection_.GetProtocol();
    auto& plans = connection_.GetKnownStatements().Plans;
    const char status = protocol.TransactionStatus();
    const auto plan = known->CanHavePlan && options_.Items == 1 ? plans.Choose(known->Plan) : ServerPlans::Use();
    std::optional<PgRequest> request(std::in_place, protocol, result_);
    std::exception_ptr failure;
    plans.Functions.Ask(*request);
    connection_.GetInternalTransaction().AddBegin(*request);
    try {
        if (options_.Items > 1) {
            AddBatch(*request, *known, false, false);
        } else {
            AddUnasked(*request, *known, plan, isNew, mayBeRefused && status == 'T');
        }
    } catch (const EConvertError&) {
        Forget(*known);  // by now another type may take the value
        request.reset();
        if (!UndoAttempt(status, false)) throw;  // a part of the batch was sent
        result_.Restart();
        return false;
    } catch (const EPgError&) {
        failure = std::current_exception();  // a long request hears of it while it is sent
    }

    const auto start = std::chrono::steady_clock::now();
    if (!failure) failure = request->TryRun();
    plans.Functions.TakeAnswer();
    if (failure) {
        if (request->Bound() > 0) std::rethrow_exception(failure);
        const bool mayHelpToAsk = (mayBeRefused ? request->RefusedValues() : !isNew) && MayBeOurFault(failure);
        if (!mayHelpToAsk) RaiseRefusal(failure, sql_);
        if (!isNew) Forget(*known);
        if (!UndoAttempt(status, mayBeRefused)) std::rethrow_exception(failure);
        result_.Restart();
        return false;
    }
    plans.HasRun(known->Plan, plan, std::chrono::steady_clock::now() - start);
    result_.Finish();
    // A plan casts values, and only those of the known types survive it. Without one their texts may not be the best any more.
    if (result_.Description && (isNew || result_.Description->ParamTypes != known->ParamTypes)) {
        Remember(types_.Learn(*result_.Description, known->DeclaredTypes));
    } else if (result_.HasOtherTypes) {
        Forget(*known);
    }
    return true;
}

// Values that may be refused must not cost an open transaction. So they are tried in a part of it, which ends before the
// statement runs.
void StatementRun::AddUnasked(PgRequest& request, KnownStatement& known, const ServerPlans::Use& plan, bool isNew,
                              bool isTrial) const {
    const std::string portal(isTrial ? TrialPortal : "");
    if (isTrial) request.Prelude(BeginTrial);
    if (!plan.IsParsed) {
        request.Parse(plan.Name, sql_.Text, types_.GetLastingTypes(known, options_.Item));
        // Most texts run once. Asking about the parameters of those would be in vain.
        const bool asks = !isNew && (!plan.Name.empty() || known.StartCheckIfDue());
        if (asks) request.DescribeStatement(plan.Name);
        if (isNew || asks) result_.Description = {known.ParamTypes, {}};
    }
    Bind(request, portal, plan.Name, known, false);
    if (plan.Columns && *plan.Columns && !HaveFormats(**plan.Columns, GetResultFormats(known, false))) plan.Columns->reset();
    request.DescribePortal(portal, options_.SharesFields ? plan.Columns : nullptr);
    if (isTrial) {
        request.Prelude(EndTrial);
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
        QueryText(protocol, UndoTrial);
    }
    return status == 'I' || wasTrial;
}

// Two round trips

void StatementRun::RunAsked() {
    std::optional<PgRequest> request(std::in_place, connection_.GetProtocol(), result_);
    std::vector<std::string> takesLists;
    if (TakesLists()) request->Ask(GetListQuestion(sql_), takesLists);
    connection_.GetInternalTransaction().AddBegin(*request);
    auto known = types_.Learn(Ask(request, sql_.Text, {}));
    Remember(known);
    if (options_.Items > 1) {
        AddBatch(*request, known, true, takesLists == std::vector<std::string>{"t"});
    } else {
        if (auto ownTypes = types_.GetOwnTypes(known, options_.Item); !ownTypes.empty()) {
            known = types_.Learn(Ask(request, sql_.Text, ownTypes), ownTypes);
            Remember(known);
        }
        AddAsked(*request, known);
    }
    request->Run();
    result_.Finish();
}

void StatementRun::RunAs(const std::string& text, const std::vector<std::uint32_t>& declaredTypes) {
    std::optional<PgRequest> request(std::in_place, connection_.GetProtocol(), result_);
    connection_.GetInternalTransaction().AddBegin(*request);
    const auto known = types_.Learn(Ask(request, text, declaredTypes));
    options_.Items > 1 ? AddBatch(*request, known, true, false) : AddAsked(*request, known);
    request->Run();
    result_.Finish();
}

void StatementRun::AddAsked(PgRequest& request, const KnownStatement& known) const {
    Bind(request, options_.Portal, "", known, true);
    request.DescribePortal(options_.Portal);
    request.Execute(options_.Portal, options_.RowLimit);
}

StatementDescription StatementRun::Describe(const std::vector<std::uint32_t>& declaredTypes) {
    std::optional<PgRequest> request(std::in_place, connection_.GetProtocol(), result_);
    connection_.GetInternalTransaction().AddBegin(*request);
    auto description = Ask(request, sql_.Text, declaredTypes);
    request->Run();
    if (declaredTypes.empty()) Remember(types_.Learn(description));
    return description;
}

// In the transaction of the request, which is another one afterwards when there are types to be looked up.
StatementDescription StatementRun::Ask(std::optional<PgRequest>& request, const std::string& text,
                                       std::span<const std::uint32_t> declaredTypes) {
    StatementDescription description;
    try {
        description = request->Describe(text, declaredTypes);
    } catch (const EPgError&) {
        RaiseRefusal(std::current_exception(), sql_);
    }
    if (description.ParamTypes.size() != sql_.Bound.size()) {
        const bool takesNone = description.ParamTypes.empty();
        throw Exception(std::string("Invalid parameters specified") +
                        (takesNone ? ": a statement of this kind takes none. Its values must stand in the text" : ""));
    }
    auto& types = connection_.GetTypes();
    auto oids = description.ParamTypes;
    for (const auto& column : description.Columns) oids.push_back(column.TypeOID);
    const auto needsLookUp = [&](auto type) { return types.NeedsLookUp(type) || types.GetRowType(type); };
    const auto isMoney = [&](auto type) { return types.GetWireType(type) == oidMoney; };
    if (std::ranges::any_of(oids, needsLookUp) || std::ranges::any_of(oids, isMoney)) {
        request->Run();
        request.reset();
        LookUpTypes(connection_, oids);
        if (std::ranges::any_of(oids, isMoney)) connection_.ReadMoneyUnit();
        request.emplace(connection_.GetProtocol(), result_);
        request->Parse("", text, description.ParamTypes);
    }
    return description;
}

// Values

std::span<const std::int16_t> StatementRun::GetResultFormats(const KnownStatement& known, bool isSure) const {
    static constexpr std::int16_t text[] = {0};
    return options_.AllAsText ? std::span(text) : types_.GetResultFormats(known, isSure);
}

void StatementRun::Bind(PgRequest& request, std::string_view portal, std::string_view name, const KnownStatement& known,
                        bool isSure) const {
    const auto settings = connection_.GetCodecSettings();
    const auto formats = GetResultFormats(known, isSure);
    ParamBinder(params_, sql_.Bound, known.WireTypes, isSure, settings).Bind(request, portal, name, formats, options_.Item);
}

bool StatementRun::TakesLists() const {
    return options_.Items >= MaxListRows && sql_.CanRepeatValues() && connection_.VersionIsEqualOrHigher(9, 5);
}

// A batch is one request: the server runs all of it or nothing. Statements are never put together from values.
void StatementRun::AddBatch(PgRequest& request, const KnownStatement& known, bool isSure, bool asLists) const {
    const auto settings = connection_.GetCodecSettings();
    const auto formats = GetResultFormats(known, isSure);
    const int end = options_.Item + options_.Items;
    for (int item = options_.Item; item < end;) {
        // Neighbours whose parameters have the same types share a statement.
        const auto ownTypes = types_.GetOwnTypes(known, item);
        int next = item + 1;
        while (next < end && types_.GetOwnTypes(known, next) == ownTypes) ++next;

        auto declared = isSure ? known.ParamTypes : known.DeclaredTypes, wireTypes = known.WireTypes;
        for (std::size_t i = 0; i < ownTypes.size(); ++i) {
            if (ownTypes[i] != 0) declared.resize(wireTypes.size()), declared[i] = wireTypes[i] = ownTypes[i];
        }
        ParamBinder binder(params_, sql_.Bound, wireTypes, isSure, settings);
        for (int parsedRows = 0; item < next; item += parsedRows) {
            const int rows = std::min(asLists ? GetListRows(sql_) : 1, next - item);
            if (rows != parsedRows) request.Parse("", rows == 1 ? sql_.Text : RepeatValues(sql_, rows), Repeat(declared, rows));
            if (!isSure && item == options_.Item && ownTypes.empty()) {
                request.DescribeStatement("");
                result_.Description = {known.ParamTypes, {}};
            }
            binder.Bind(request, "", "", formats, item, rows);
            if (item == options_.Item) request.DescribePortal("");
            request.Execute("");
            parsedRows = rows;
        }
    }
}
