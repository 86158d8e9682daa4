/*
 * Puts questions about statement texts to the server through one shared request, which opens with
 * the connection's internal transaction. Describing leaves a text behind as the unnamed statement,
 * and parsed_ remembers which, so that GoOnWith need not send it again. Whenever the request is
 * replaced, after a type lookup or a refusal, Begin starts the next one and forgets that text. A
 * refusal because of types comes back as an empty answer, other errors as exceptions.
 */
#include "pg/statement/TextDescriber.h"

#include <algorithm>
#include <utility>

#include "pg/protocol/Trial.h"
#include "pg/session/Connection.h"
#include "pg/statement/CommandResult.h"
#include "pg/statement/Refusal.h"
#include "pg/values/TypeCodes.h"
#include "pg/values/ZoneHistory.h"
#include "sql/ParsedSql.h"
#include "sql/PgDialect.h"

TextDescriber::TextDescriber(TPgSQLConnection& connection, const ParsedSql& sql, const std::string& text,
                             std::optional<PgRequest>& request, CommandResult& result)
    : Sql(sql), connection_(connection), text_(text), request_(request), result_(result) {
    Begin();
}

const ProtocolState& TextDescriber::GetProtocol() const { return connection_.GetProtocol(); }

TypedText TextDescriber::GetText(const KnownStatement& known) const {
    // Only the statement at the end is exchanged: with 120 characters in text_ and 100 in
    // Sql.Text, the first 20 stay in front of known.Text.
    return {known.Text.empty() ? text_ : text_.substr(0, text_.size() - Sql.Text.size()) + known.Text, known.DeclaredTypes};
}

void TextDescriber::Begin() {
    parsed_ = {};
    request_.emplace(connection_.GetProtocol(), result_);
    connection_.GetInternalTransaction().AddBegin(*request_);
}

StatementDescription TextDescriber::Describe(const TypedText& text) {
    const auto description = request_->Describe({&text, 1}).front();
    parsed_ = text;
    LearnTypes(description);
    return description;
}

void TextDescriber::LearnTypes(const StatementDescription& description) {
    if (description.ParamTypes.size() != Sql.Bound.size()) {
        const bool takesNone = description.ParamTypes.empty();
        throw Exception(std::string("Invalid parameters specified") +
                        (takesNone ? ": a statement of this kind takes none. Its values must stand in the text" : ""));
    }
    auto& types = connection_.GetTypes();
    auto oids = description.ParamTypes;
    bool areUnknown = false;
    for (const auto type : description.ParamTypes) {
        areUnknown |= types.NeedsWireType(type);
        oids.push_back(FindElementType(type));  // which may be money
    }
    for (const auto& column : description.Columns) oids.push_back(column.TypeOID);
    areUnknown |= std::ranges::any_of(oids, [&, isKnown = connection_.IsMoneyFormKnown()](auto type) {
        return types.NeedsLookUp(type) || types.GetRowType(type) || (!isKnown && types.HasMoney(type));
    });
    if (!areUnknown) return;
    // The lookup makes requests of its own on this connection, so ours must be finished and gone
    // before it.
    request_->Run();
    request_.reset();
    LookUpTypes(connection_, oids);
    Begin();
}

void TextDescriber::GoOnWith(const KnownStatement& known, const ParameterTypes& types) {
    const auto text = GetText(known);
    if (parsed_ != text) request_->Parse("", text.Text, types);
}

const std::string& TextDescriber::GetServerZone(const std::string& zone) {
    auto& [known, taken] = connection_.GetKnownStatements().Zone;
    // The zone is noted before the server is asked, so a second call with it returns at once, even
    // if the name was refused and the rule stays.
    if (std::exchange(known, zone) == zone) return taken;
    taken = GetLastRule(zone);
    const std::string question = "SELECT timestamptz " + PgSQLInfo.QuoteStr("2000-01-01 " + zone);  // read when it is parsed
    if (taken != zone && TryDescribing({question, {}})) taken = zone;
    return taken;
}

std::optional<StatementDescription> TextDescriber::TryDescribing(const TypedText& text) {
    const auto descriptions = TryDescribing({&text, 1});
    return descriptions.empty() ? std::nullopt : std::optional(descriptions[0]);
}

std::vector<StatementDescription> TextDescriber::TryDescribing(std::span<const TypedText> texts) {
    auto& protocol = connection_.GetProtocol();
    const char status = protocol.TransactionStatus();
    const bool isTrial = status == 'T';
    try {
        if (isTrial) request_->Prelude(BeginTrial);
        auto descriptions = request_->Describe(texts);
        if (isTrial) request_->Prelude(EndTrial);
        // After a trial nothing counts as parsed, so GoOnWith parses anew. Otherwise the last text
        // of the batch is the unnamed statement, which is why texts must not be empty.
        parsed_ = isTrial ? TypedText() : texts.back();
        return descriptions;
    } catch (const EPgError& error) {
        refusal_ = error;
        // Counted from the start of the statement again: behind 20 characters in front, position
        // 27 becomes 7.
        refusal_->Position -= static_cast<int>(text_.size() - Sql.Text.size());  // a DECLARE in front
        // Or about the syntax of a question, whose names are right.
        const bool isAboutTypes = IsAboutTypes(error.ErrorCode) || error.ErrorCode == "42601";
        if (!isAboutTypes && !(isTrial && MayBeOurFault(error.ErrorCode))) throw;
        request_.reset();
        // If the attempt can't be undone, the caller gets the server's error instead of an empty
        // answer.
        if (!UndoAttempt(protocol, status, isTrial)) throw;
        Begin();
        return {};
    }
}
