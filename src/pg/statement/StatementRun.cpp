#include "pg/statement/StatementRun.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <utility>

#include "pg/format/Encoders.h"
#include "pg/protocol/PlainStatement.h"
#include "pg/protocol/Trial.h"
#include "pg/session/Connection.h"
#include "pg/statement/InsertList.h"
#include "pg/statement/Refusal.h"
#include "pg/statement/SumTypes.h"
#include "pg/statement/TextDescriber.h"
#include "pg/statement/TypeFinder.h"
#include "pg/values/TypeCodes.h"
#include "pg/values/ZoneHistory.h"
#include "runtime/OnFailure.h"

StatementRun::StatementRun(TPgSQLConnection& connection, const ParsedSql& sql, const TParamDescs& params,
                           const RunOptions& options, CommandResult& result)
    : connection_(connection),
      sql_(sql),
      params_(params),
      options_(options),
      result_(result),
      types_(sql, params, connection),
      protocol_(connection.GetProtocol()),
      status_(protocol_.TransactionStatus()) {}

void StatementRun::Run(const std::string& text, const ParameterTypes& declaredTypes) {
    const bool isPlain = &text == &sql_.Text && declaredTypes.empty();
    if (isPlain) AskForLists();
    SplitItems(isPlain);
    try {
        if (!isPlain || !FindWayAtOnce() || !InOneTrip()) RunDescribed(text, declaredTypes);
    } catch (EPgError& error) {
        if (!HasBound()) Explain(error);
        throw;
    }
    request_.reset();
    result_.Finish();
}

void StatementRun::SplitItems(bool areRemembered) {
    const int end = options_.Item + options_.Items;
    for (int item = options_.Item; item < end; item = ranges_.back().End) {
        const auto kinds = types_.GetKinds(item);
        int next = item + 1;
        while (next < end && types_.GetKinds(next) == kinds) ++next;
        auto& known = known_[kinds];
        if (!known) {
            known = areRemembered ? connection_.GetKnownStatements().Find(sql_, kinds) : std::make_shared<KnownStatement>();
            // Types that were chosen in sums or after a refusal would stay the same, whatever the names mean by now.
            const bool isOutdated =
                !types_.IsSure(*known) &&
                (known->IsNew() ||
                 known->DeclaredTypes != types_.Complete(types_.Choose(kinds, {}), kinds, known->First.Inferred) ||
                 !FindInSums(sql_, kinds).empty());
            const bool hasOtherZone = !known->Zone.empty() && known->Zone != GetLocalZone();
            if (isOutdated || hasOtherZone) *known = types_.GetUnknown(kinds);
            if (known->IsNew()) LearnFromOthers(*known);
        }
        ranges_.push_back({item, next, known.get(), {}});
    }
}

// The server has said all about the text when the types for values of other kinds suit these, too.
void StatementRun::LearnFromOthers(KnownStatement& known) const {
    const auto* others = connection_.GetKnownStatements().FindAll(sql_.Text);
    if (!others || !FindInSums(sql_, known.Kinds).empty()) return;
    ParameterTypes types;  // that follow from the first answer
    for (const auto& [key, other] : *others) {
        const bool isAlike = other->First.Declared == known.DeclaredTypes && other->Text == known.Text;
        if (!isAlike || !types_.IsSure(*other)) continue;
        if (types.empty()) types = types_.Complete(known.DeclaredTypes, known.Kinds, other->First.Inferred);
        if (types != other->DeclaredTypes || types_.Complete(types, known.Kinds, other->ParamTypes) != types) continue;
        auto kinds = std::move(known.Kinds);
        known = *other;
        known.Kinds = std::move(kinds);
        return;
    }
}

// How the text is described when no types are declared, which is right for texts and None.
void StatementRun::LearnPlain(const StatementDescription& description) const {
    const ParameterTypes none(sql_.Bound.size());
    const auto known = connection_.GetKnownStatements().Find(sql_, none);
    *known = types_.GetUnknown(none);
    types_.Interpret(description, *known);
}

// For these values the text is as good as new.
void StatementRun::Forget() const {
    for (const auto& [kinds, known] : known_) *known = types_.GetUnknown(kinds);
}

// One round trip

// False when the statement must be described first.
bool StatementRun::FindWayAtOnce() {
    if (!options_.Portal.empty()) return false;
    const bool isBatch = options_.Items > 1;
    for (auto& [begin, end, known, types] : ranges_) {
        auto found = types_.FindTypesAtOnce(*known, begin, end);
        // No savepoint protects a batch.
        if (!found || (isBatch && !types_.IsSure(*known))) return false;
        types = std::move(*found);
    }
    if (!HaveSameColumns()) return false;  // as far as known
    auto& known = GetFirst();
    if (!types_.IsSure(known)) {
        way_.TriesText = std::ranges::any_of(ranges_.front().Types, std::identity()) || types_.MayMissTypes();
        way_.MayBeRefused = way_.TriesText || types_.MayRefuseValues(options_.Item);
    }
    if (result_.WantsTexts) return true;
    // When the columns have changed, formats that do not fit them are refused, which costs a round trip or an open transaction,
    // and what has changed data must be readable. Any type has a text, though that of a date or a float depends on settings.
    const bool changesData = sql_.ChangesData(), hasOneFormat = known.ResultFormats.size() <= 1;
    if (!known.IsNew() && !(hasOneFormat ? changesData && !known.HasStyles : changesData || status_ != 'I')) {
        way_.Formats = known.ResultFormats;
    } else if (known.HasStyles) {
        // In most date styles a text names its time zone, and does not always tell the time.
        const auto& session = *connection_.GetSession();
        if (session.Codec.DateStyle != TDateStyle::dsISO || session.Floats.AreRounded) return false;
        // A procedure may commit, or lock tables before it looks at them.
        way_.ProvesFloats =
            sql_.Type != TParsedSQLType::qtCallProc && !connection_.Settings.TypeOptions.WireCompatibleMode && status_ != 'E';
    }
    if (known.CanHavePlan && !IsTrial() && !isBatch) {
        const ServerPlans::Moment now = {protocol_.CountDisturbances(), protocol_.CountTransactions(), status_ != 'I',
                                         ServerPlans::Clock::now()};
        way_.Statement = connection_.GetKnownStatements().Plans.Choose(known.Plan, sql_.Text.size(), now);
    }
    return true;
}

// False when nothing has run, because the statement must be described first.
bool StatementRun::InOneTrip() {
    auto& known = GetFirst();
    request_.emplace(protocol_, result_);
    request_->NeedsServer = options_.Items > 1 || known.NeedsServer;
    connection_.GetInternalTransaction().AddBegin(*request_);
    auto& floats = connection_.GetSession()->Floats;
    if (way_.ProvesFloats) {
        // A hot standby may refuse every query. Then its log has the program's text.
        const bool mayRefuseAll = !floats.WereEverExact() && protocol_.IsOnStandby();
        if (mayRefuseAll && known.IsNew() && status_ == 'I') request_->Parse("", GetText(known), known.DeclaredTypes);
        floats.AddProof(*request_, connection_.GetInternalTransaction().GetInTransaction());
    }
    const auto start = ServerPlans::Clock::now();
    try {
        const OnFailure learn([&] {
            if (HasBound()) LearnFromAnswer();
        });
        AddText();
        AddItems();
        request_->Run();
    } catch (const EConvertError&) {
        if (HasBound()) throw;  // a row cannot be read
        request_.reset();
        if (!UndoAttempt(protocol_, status_, false)) throw;  // a part of the batch was sent
        return false;
    } catch (const EPgError& error) {
        if (HasBound()) throw;
        const bool isSaved = (IsTrial() && (way_.TriesText || request_->RefusedValues())) || request_->RefusedPrelude();
        if (!GoesAgain(error) || !UndoAttempt(protocol_, status_, isSaved)) throw;
        return false;
    }
    const auto time = ServerPlans::Clock::now() - start;
    LearnFromAnswer();
    if (way_.ProvesFloats) floats.WereExact();
    // The time of a batch is not that of one run.
    const bool isHabit = sql_.KeepsMeanings() &&
                         connection_.GetKnownStatements().Plans.HasRun(known.Plan, options_.Items == 1 ? time : time.zero());
    if (isHabit) protocol_.LastRequestWasHarmless();
    return true;
}

// What the run has brought serves the next one, whatever becomes of its rows.
void StatementRun::LearnFromAnswer() {
    auto& known = GetFirst();
    const auto& answers = result_.Descriptions;
    if (answers.empty()) return;  // the server has kept the plan
    const auto& answer = known.DeclaredTypes == known.First.Declared ? answers.front() : answers.back();
    if (!known.IsNew() && !known.IsConfirmed(answers.front(), answer)) return Forget();
    if (!types_.IsSure(known) || answer.Columns != known.Columns) types_.Interpret(answer, known);
}

// Whether the statement may run in another way than this one, which the server has refused.
bool StatementRun::GoesAgain(const EPgError& error) {
    auto& known = GetFirst();
    if (!MayBeOurFault(error.ErrorCode)) return false;
    if (way_.ProvesFloats && request_->RefusedPrelude()) {
        connection_.FoundRoundedFloats();
        return true;
    }
    if (way_.Statement.IsParsed && error.ErrorCode == NoSuchStatement) protocol_.SessionIsLent();  // in another one
    // A text stays what it is. But formats of columns may have been refused.
    const bool isFinal = request_->RefusedValues() && error.ErrorCode.starts_with("22") && !types_.MayRefuseValues(options_.Item);
    if (!known.IsNew()) {
        const auto& answers = result_.Descriptions;
        if (isFinal && !answers.empty() && known.IsConfirmed(answers.front(), answers.back())) return false;
        Forget();
        return true;
    }
    if (request_->RefusedValues()) return way_.MayBeRefused && !isFinal;
    if (ranges_.front().Types == known.DeclaredTypes) refusal_ = error;
    // What is wrong in itself goes once more outside of the trial. That ends the transaction, and frees its locks.
    return IsAboutTypes(error.ErrorCode) ? way_.MayBeRefused : IsTrial();
}

void StatementRun::Explain(EPgError& error) const { error.SetMessage(ExplainRefusal(error, sql_, params_, options_.Item)); }

// Two round trips

void StatementRun::RunDescribed(const std::string& text, const ParameterTypes& declaredTypes) {
    result_.Restart();
    TextDescriber describer(connection_, sql_, text, request_, result_);
    try {
        if (declaredTypes.empty()) {
            FindTypes(describer, types_, known_, refusal_);
        } else {
            const auto description = describer.Describe({text, declaredTypes});
            for (const auto& [kinds, known] : known_) {
                known->DeclaredTypes = declaredTypes;
                types_.Interpret(description, *known);
            }
        }
        for (auto& [begin, end, known, types] : ranges_) {
            types = known->ParamTypes;  // behind a pooler, another server may infer others
            // What it had to find by itself stays unknown: f(unknown) may be clear where f(timestamptz) is not.
            for (std::size_t i = 0; i < types.size(); ++i) {
                if (known->DeclaredTypes[i] == oidUnknown) types[i] = oidUnknown;
            }
        }
        if (!HaveSameColumns())
            throw Exception(
                "The rows of this batch would return values of several types. Write one type behind the markers, such as "
                "?::float, or run them one by one");
        way_ = {.IsDescribed = true};
        if (!result_.WantsTexts) way_.Formats = GetFirst().ResultFormats;
        describer.GoOnWith(GetFirst(), ranges_.front().Types);
        AddItems();
        request_->Run();
    } catch (const EPgError&) {
        if (!HasBound() && !(request_ && request_->RefusedValues())) Forget();
        throw;
    }
}

StatementDescription StatementRun::Describe(const ParameterTypes& declaredTypes) {
    try {
        auto description = TextDescriber(connection_, sql_, sql_.Text, request_, result_).Describe({sql_.Text, declaredTypes});
        request_->Run();
        if (protocol_.TakesOnlyTexts && sql_.Type == TParsedSQLType::qtSelect) description.Columns = AskForColumns();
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
    TryRunning(protocol_, "SELECT * FROM (" + statement.WithValues(nulls) + "\n) AS described LIMIT 0", answer);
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
    if (!TryAsking(protocol_, GetListQuestion(sql_), answer, sql_.Text)) return;
    const auto& description = answer.Descriptions.back();
    if (description.ParamTypes.size() == sql_.Bound.size()) LearnPlain(description);
    const int markers = std::max<int>(sql_.Bound.size(), 1);
    if (answer.MayTakeThem) listRows_ = std::min(MaxListRows, MaxParameters / markers);
}

// All rows of a batch are read as the first one.
bool StatementRun::HaveSameColumns() const {
    constexpr auto typeOf = &TPgSQLItemDesc::TypeOID;
    const auto& columns = GetFirst().Columns;
    const auto hasThem = [&](const auto& range) { return std::ranges::equal(range.Known->Columns, columns, {}, typeOf, typeOf); };
    return std::ranges::all_of(ranges_, hasThem);
}

// One request: the server runs all of it or nothing. Statements are never put together from values.
void StatementRun::AddItems() {
    settings_ = connection_.GetCodecSettings();
    std::map<std::pair<const KnownStatement*, int>, std::string> names;  // of the statements for so many rows
    names[{&GetFirst(), 1}] = way_.Statement.Name;
    for (const auto& range : ranges_) {
        for (int item = range.Begin, rows = 0; item < range.End; item += rows) {
            rows = std::min(listRows_, range.End - item);
            const auto [statement, isNew] = names.try_emplace({range.Known, rows});
            auto& name = statement->second;
            if (isNew) {
                ParameterTypes types;
                for (int row = 0; row < rows; ++row) types.insert(types.end(), range.Types.begin(), range.Types.end());
                protocol_.CloseStatementLater(name = protocol_.NewName());
                request_->Parse(name, rows == 1 ? GetText(*range.Known) : RepeatValues(sql_, rows), types);
            }
            const auto& portal = IsTrial() ? name : options_.Portal;
            Bind(portal, name, {item, item + rows, range.Known, {}});
            // A server that takes only texts knows the columns only when the statement runs.
            if (item == options_.Item && (way_.IsDescribed || protocol_.TakesOnlyTexts)) request_->DescribePortal(portal);
            if (IsTrial()) request_->Prelude(EndTrial);
            request_->Execute(portal, options_.RowLimit);
        }
    }
}

// Has the server read the text. Its answer tells whether the reasons for the declared types still hold.
//
// What may be refused is tried behind a savepoint, which is gone before the statement runs.
void StatementRun::AddText() {
    auto& known = GetFirst();
    const auto& types = ranges_.front().Types;
    auto& [name, isParsed] = way_.Statement;
    if (isParsed) {
        // It returns the columns of the last run, or is refused.
        if (!known.Columns.empty()) request_->TellFields(known.Columns, way_.Formats);
        return;
    }
    if (IsTrial()) protocol_.CloseStatementLater(name = protocol_.NewName());
    if (IsTrial() && way_.TriesText) request_->Prelude(BeginTrial);
    if (known.First.Declared != (known.IsNew() ? types : known.DeclaredTypes)) {
        request_->Parse("", GetText(known), known.First.Declared);
        request_->DescribeStatement("", way_.Formats);
    }
    request_->Parse(name, GetText(known), types);
    request_->DescribeStatement(name, way_.Formats);
    if (IsTrial() && !way_.TriesText) request_->Prelude(BeginTrial);
}

// The values go item after item, each in the form that its parameter's type takes best. Numbers and dates travel in the binary
// format only when the server was asked for the types just now.
void StatementRun::Bind(std::string_view portal, std::string_view statement, const ItemRange& items) {
    const auto& types = items.Known->WireTypes;
    // Behind a pooler another server may have answered since, where numbers of types mean others.
    const bool areTypesSure = way_.IsDescribed && !(items.Known->NeedsServer && protocol_.GetLent());
    const auto count = types.size();
    std::vector<std::int16_t> formats;
    formats.reserve((items.End - items.Begin) * count);
    for (int item = items.Begin; item < items.End; ++item) {
        for (std::size_t i = 0; i < count; ++i) {
            const auto& value = types_.GetValue(i, item);
            // Bytes for a type that only the program knows have no text.
            const bool takesBinary = areTypesSure ? types[i] == oidBytea || types[i] == 0 || !protocol_.TakesOnlyTexts
                                                  : value.Get<Bytes>() && !FindBuiltInType(types[i]);
            formats.push_back(takesBinary && CanWriteBinary(types[i], value) ? BinaryFormat : TextFormat);
        }
    }
    auto& out = request_->BeginBind(portal, statement, formats, formats.size());
    const auto* format = formats.data();
    for (int item = items.Begin; item < items.End; ++item) {
        for (std::size_t i = 0; i < count; ++i) {
            WriteValue(out, i, item, types[i], *format++ == BinaryFormat);
        }
    }
    request_->EndBind(way_.Formats);
}

void StatementRun::WriteValue(ByteBuffer& out, std::size_t param, int item, std::uint32_t type, bool isBinary) const {
    const auto& desc = params_[sql_.Bound[param]];
    const auto& value = desc.GetItemValue(item);
    try {
        WriteParam(out, value, isBinary ? type : GetLastingForm(type), isBinary, settings_);
    } catch (const EConvertError& error) {
        if (!way_.IsDescribed) Forget();  // by now another type may take the value
        std::string message = "Parameter \"" + desc.Name + '"';
        if (desc.GetArraySize() > 1) message += " in row " + std::to_string(item + 1);
        message.append(": ").append(error.what());
        const auto* number = value.Get<double>();
        const bool isInteger = type == oidInt2 || type == oidInt4 || type == oidInt8;
        if (isInteger && number && std::isfinite(*number) && !sql_.IsCall) {
            message += ". To pass a number with a fraction, write ::float behind the marker";
        }
        throw EConvertError(message);
    }
}
