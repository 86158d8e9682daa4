#include "records/pg/Loader.h"

#include <algorithm>
#include <utility>

#include "pg/format/Encoders.h"
#include "pg/protocol/TextQuery.h"
#include "pg/session/Connection.h"
#include "pg/statement/LargeObject.h"
#include "pg/values/TypeCodes.h"
#include "records/pg/RecordSet.h"
#include "runtime/OnFailure.h"
#include "sql/PgDialect.h"

namespace {

// Flags and the length of an extension follow the signature; both are 0.
constexpr std::string_view BinaryHeader{"PGCOPY\n\377\r\n\0\0\0\0\0\0\0\0\0", 19};

std::string EscapeForCopy(std::string_view text) {
    std::string escaped;
    for (const char c : text) {
        const char letter = c == '\t' ? 't' : c == '\n' ? 'n' : c == '\r' ? 'r' : c;
        if (letter != c || c == '\\') escaped += '\\';
        escaped += letter;
    }
    return escaped;
}

}  // namespace

TPgSQLLoader::TPgSQLLoader(TPgSQLConnection& connection)
    : TVkLoader(std::make_unique<TPgSQLRecordSet>(connection), PgSQLInfo), connection_(connection) {}

TPgSQLLoader::~TPgSQLLoader() { InternalReset(); }

// Errors end the load, and those of the session go the way they take for every statement.
template <class Action> void TPgSQLLoader::Guarded(Action&& action) {
    if (use_.expired()) GiveUp();  // the connection may be gone as well
    CheckUse();
    connection_.TellErrors([&] {
        const OnFailure giveUp([this] { GiveUp(); });
        action();
    });
}

void TPgSQLLoader::CheckUse() const {
    if (use_.expired()) throw InvalidOperationException("The COPY has ended");
}

void TPgSQLLoader::InternalPrepare() {
    use_ = connection_.GetProtocol().GetUse();
    TPgSQLCommand target(connection_);
    target.SetSQL("SELECT " + GetColumnsSQL(", ") + " FROM " + GetTableSQL());
    target.Prepare();
    types_.clear();
    for (const auto& field : target.GetColumns()) types_.push_back(connection_.GetTypes().GetWireType(field.TypeOID));
    // Protocol 2.0 describes nothing in advance.
    for (auto i = types_.size(); i < Columns.size(); ++i)
        types_.push_back(GetTypeOid(Columns[i].DataType, Columns[i].SubDataType));
    settings_ = connection_.GetCodecSettings();
    const auto mayHoldMoney = [](auto type) { return !FindBuiltInType(type); };
    mayLackMoneyForm_ = std::ranges::any_of(types_, mayHoldMoney) && !connection_.IsMoneyFormKnown();
    binary_ = !ForceTextCopy && !connection_.Settings.SpeaksProtocol20();
}

// The server reads more texts than the driver does. So the rows travel in binary form as long as each of their values would in a
// statement, and from the first other one on as texts. Both parts are one transaction.
void TPgSQLLoader::WriteRow(std::span<const Variant> given) {
    Guarded([&] {
        std::vector<Variant> sent;
        if (std::ranges::any_of(given, BlobOf)) given = sent = GetSentValues(given);
        if (mayLackMoneyForm_) ReadMoneyForm(given);
        const bool fitsBinary = std::ranges::equal(types_, given, CanWriteBinary);
        if (copy_ && binary_ && !fitsBinary) EndCopy();
        if (!copy_) Start(binary_ && fitsBinary);
        if (binary_) {
            message_.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(given.size()));
            for (std::size_t i = 0; i < given.size(); ++i) WriteParam(message_, given[i], types_[i], true, settings_);
        } else {
            for (std::size_t i = 0; i < given.size(); ++i) {
                if (i > 0) message_.Append("\t");
                WriteText(given[i], types_[i]);
            }
            message_.Append("\n");
        }
        if (message_.Size() < FlushSize) return;
        copy_->Write(message_.Data());
        message_.Clear();
    });
}

void TPgSQLLoader::Start(bool isBinary) {
    binary_ = isBinary;
    BeginWork();
    const auto target = GetTableSQL() + "(" + GetColumnsSQL(", ") + ")";
    copy_.emplace(connection_.GetProtocol(), (binary_ ? "COPY BINARY " : "COPY ") + target + " FROM STDIN",
                  &connection_.GetInternalTransaction());
    if (binary_) message_.Append(BinaryHeader);
}

void TPgSQLLoader::BeginWork() {
    if (!connection_.GetInternalTransaction().BeginWork()) return;
    hasBegun_ = true;
    commits_ = connection_.AutoCommit;
}

void TPgSQLLoader::EndCopy() {
    if (!copy_) return;
    if (binary_) message_.AppendBE<std::int16_t>(-1);
    copy_->Write(message_.Data());
    hasPart_ = true;
    copy_->Finish();
    copy_.reset();
    connection_.GetInternalTransaction().StatementDone();
    message_.Clear();
    CheckUse();  // a handler may have closed the session
}

// A large object is written first, since a session that takes in rows can do nothing else.
std::vector<Variant> TPgSQLLoader::GetSentValues(std::span<const Variant> given) {
    std::vector<Variant> sent;
    for (std::size_t i = 0; i < given.size(); ++i) {
        if (AsksServer(given[i], types_[i], connection_)) {
            EndCopy();
            BeginWork();
        }
        sent.push_back(GetSentValue(given[i], types_[i], connection_));
    }
    return sent;
}

// Only arrays and rows have money as text here.
void TPgSQLLoader::ReadMoneyForm(std::span<const Variant> values) {
    bool isFound = false;
    for (std::size_t i = 0; i < values.size(); ++i) {
        isFound |= !FindBuiltInType(types_[i]) && SpellsMoney(values[i], types_[i]);
    }
    if (!isFound) return;
    EndCopy();
    connection_.ReadMoneyForm();
    settings_.Money = connection_.GetCodecSettings().Money;
    mayLackMoneyForm_ = false;
}

void TPgSQLLoader::WriteText(const Variant& value, std::uint32_t typeOid) {
    if (value.IsNull()) return message_.Append("\\N");
    const auto text = EscapeForCopy(ValueToText(value, typeOid, settings_));
    message_.Append(settings_.ClientEncoding ? settings_.ClientEncoding->Encode(text) : text);
}

void TPgSQLLoader::InternalFinish() {
    Guarded([this] {
        EndCopy();
        if (hasBegun_ && commits_) connection_.GetInternalTransaction().Commit();
        hasBegun_ = hasPart_ = false;
    });
}

void TPgSQLLoader::InternalReset() {
    copy_.reset();
    message_.Clear();
    const bool hasBegun = std::exchange(hasBegun_, false), hasPart = std::exchange(hasPart_, false);
    if (use_.expired()) return;  // the connection may be gone by now, or have another user
    if (hasBegun) return connection_.GetInternalTransaction().StatementFailed();
    // A part of the load must not be committed. So the program's transaction fails, as it does when rows were on their way.
    try {
        if (hasPart && connection_.GetProtocol().TransactionStatus() == 'T') {
            QueryText(connection_.GetProtocol(), "load given up by the client");
        }
    } catch (const std::exception&) {
        // It has.
    }
}
