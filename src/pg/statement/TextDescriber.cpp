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

TextDescriber::TextDescriber(TPgSQLConnection& connection, const ParsedSql& sql, const std::string& text, CommandResult& result)
    : Sql(sql), connection_(connection), whole_(text), text_(text), result_(result) {
    Begin();
}

void TextDescriber::Use(const KnownStatement& known) {
    text_ = known.Text.empty() ? whole_ : whole_.substr(0, whole_.size() - Sql.Text.size()) + known.Text;
}

const ProtocolState& TextDescriber::GetProtocol() const { return connection_.GetProtocol(); }

void TextDescriber::Begin() {
    request_.emplace(connection_.GetProtocol(), result_);
    connection_.GetInternalTransaction().AddBegin(*request_);
}

StatementDescription TextDescriber::Describe(const ParameterTypes& declaredTypes) {
    const auto description = request_->Describe(text_, {&declaredTypes, 1}).front();
    GoOnWith(description, declaredTypes, true);
    return description;
}

void TextDescriber::GoOnWith(const StatementDescription& description, const ParameterTypes& declaredTypes, bool isParsed) {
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
    if (areUnknown) {
        request_->Run();
        request_.reset();
        LookUpTypes(connection_, oids);
        Begin();
    }
    if (areUnknown || !isParsed) request_->Parse("", text_, GetLasting(description.ParamTypes, declaredTypes));
}

ParameterTypes GetLasting(ParameterTypes inferred, const ParameterTypes& declaredTypes) {
    for (std::size_t i = 0; i < declaredTypes.size(); ++i) {
        if (declaredTypes[i] == oidUnknown) inferred[i] = oidUnknown;
    }
    return inferred;
}

const std::string& TextDescriber::GetServerZone(const std::string& zone) {
    auto& [known, taken] = connection_.GetKnownStatements().Zone;
    if (std::exchange(known, zone) == zone) return taken;
    taken = GetLastRule(zone);
    const std::string question = "SELECT timestamptz " + PgSQLInfo.QuoteStr("2000-01-01 " + zone);  // read when it is parsed
    if (taken != zone && TryDescribing(ParameterTypes(), &question)) taken = zone;
    return taken;
}

std::optional<StatementDescription> TextDescriber::TryDescribing(const ParameterTypes& declaredTypes, const std::string* other) {
    const auto descriptions = TryDescribing({&declaredTypes, 1}, other);
    return descriptions.empty() ? std::nullopt : std::optional(descriptions[0]);
}

std::vector<StatementDescription> TextDescriber::TryDescribing(std::span<const ParameterTypes> declaredTypes,
                                                               const std::string* other) {
    auto& protocol = connection_.GetProtocol();
    const char status = protocol.TransactionStatus();
    const bool isTrial = status == 'T';
    const auto& text = other ? *other : text_;
    try {
        if (isTrial) request_->Prelude(BeginTrial);
        auto descriptions = request_->Describe(text, declaredTypes);
        if (isTrial) request_->Prelude(EndTrial);
        if (!other) GoOnWith(descriptions.back(), declaredTypes.back(), !isTrial);
        return descriptions;
    } catch (const EPgError& error) {
        refusal_ = error;
        refusal_->Position -= static_cast<int>(whole_.size() - Sql.Text.size());  // a DECLARE in front
        // Or about the syntax of the other text, whose names are right.
        const bool isAboutTypes = IsAboutTypes(error.ErrorCode) || (other && error.ErrorCode == "42601");
        if (!isAboutTypes && !(isTrial && MayBeOurFault(error.ErrorCode))) throw;
        request_.reset();
        if (!UndoAttempt(protocol, status, isTrial)) throw;
        Begin();
        // What is wrong in itself ends the transaction, and frees its locks.
        if (!isAboutTypes) request_->Describe(text, declaredTypes.last(1));
        return {};
    }
}
