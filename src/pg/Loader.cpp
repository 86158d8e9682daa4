/*
 * Bulk-loads rows into a table through COPY ... FROM STDIN. InternalPrepare learns the column
 * types, the first WriteRow starts the COPY and fixes its format, and the rows then gather in
 * message_, which goes out once it reaches FlushSize. InternalFinish sends the remainder and ends
 * the COPY. types_ is indexed by column position, so the values of a row have to follow the order
 * of Columns. An error while writing or finishing drops the load through GiveUp.
 */
#include "pg/Loader.h"

#include "pg/format/Encoders.h"
#include "pg/session/Connection.h"
#include "pg/statement/RecordSet.h"
#include "pg/values/TypeCodes.h"
#include "sql/PgDialect.h"

namespace {

// Flags and the length of an extension follow the signature; both are 0.
constexpr std::string_view BinaryHeader{"PGCOPY\n\377\r\n\0\0\0\0\0\0\0\0\0", 19};

// In the text format a tab ends a column and a line break ends a row, so both have to be escaped
// inside a value, and so does the backslash that starts an escape. A tab between a and b goes out
// as the four characters a\tb.
std::string EscapeForCopy(std::string_view text) {
    std::string escaped;
    for (const char c : text) {
        switch (c) {
            case '\\':
                escaped += "\\\\";
                break;
            case '\t':
                escaped += "\\t";
                break;
            case '\n':
                escaped += "\\n";
                break;
            case '\r':
                escaped += "\\r";
                break;
            default:
                escaped += c;
        }
    }
    return escaped;
}

}  // namespace

TPgSQLLoader::TPgSQLLoader(TPgSQLConnection& connection)
    : TVkLoader(std::make_unique<TPgSQLRecordSet>(connection), PgSQLInfo), connection_(connection) {}

TPgSQLLoader::~TPgSQLLoader() = default;

// Errors end the load, and those of the session go the way they take for every statement.
template <class Action> void TPgSQLLoader::Guarded(Action&& action) {
    try {
        action();
    } catch (const EPgError& error) {
        const EPgError raised = error;
        GiveUp();
        connection_.ProcessPgError(raised);
    } catch (...) {
        GiveUp();
        throw;
    }
}

void TPgSQLLoader::GiveUp() {
    Reset();
    // The exchange passes on what BeginStatement returned and clears it at once, so a later
    // failure cannot report the same start twice.
    connection_.GetInternalTransaction().StatementFailed(std::exchange(hasBegun_, false));
}

void TPgSQLLoader::InternalPrepare() {
    TPgSQLCommand target(connection_);
    // Only prepared here, not run: the descriptions of the result columns give the types without
    // reading a row.
    target.SetSQL("SELECT " + GetColumnsSQL(", ") + " FROM " + GetTableSQL());
    target.Prepare();
    types_.clear();
    for (const auto& field : target.GetColumns()) types_.push_back(connection_.GetTypes().GetWireType(field.TypeOID));
    // Protocol 2.0 describes nothing in advance.
    for (auto i = types_.size(); i < Columns.size(); ++i)
        types_.push_back(GetTypeOid(Columns[i].DataType, Columns[i].SubDataType));
    settings_ = connection_.GetCodecSettings();
}

// Begins the COPY, in the format that the first row takes best: the server reads more texts than the driver does.
void TPgSQLLoader::Start(std::span<const Variant> row) {
    binary_ = !ForceTextCopy && !connection_.Settings.SpeaksProtocol20();
    // A single value without a binary form for its column turns the whole load to text. Later rows
    // are not checked again.
    for (std::size_t i = 0; i < row.size(); ++i) binary_ = binary_ && CanWriteBinary(types_[i], row[i]);

    auto& protocol = connection_.GetProtocol();
    auto& transaction = connection_.GetInternalTransaction();
    hasBegun_ = transaction.BeginStatement();
    const auto target = GetTableSQL() + "(" + GetColumnsSQL(", ") + ")";
    copy_.emplace(protocol, (binary_ ? "COPY BINARY " : "COPY ") + target + " FROM STDIN", &transaction);
    // The header waits in front of the first row and leaves with the first flush.
    if (binary_) message_.Append(BinaryHeader);
}

void TPgSQLLoader::WriteRow(std::span<const Variant> values) {
    Guarded([&] {
        if (!copy_) Start(values);
        if (binary_) {
            message_.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(values.size()));
            for (std::size_t i = 0; i < values.size(); ++i) WriteParam(message_, values[i], types_[i], true, settings_);
        } else {
            for (std::size_t i = 0; i < values.size(); ++i) {
                if (i > 0) message_.Append("\t");
                WriteText(values[i], types_[i]);
            }
            message_.Append("\n");
        }
        // Rows below the threshold stay in memory, so an error of the server may surface at a
        // later row or at the end.
        if (message_.Size() < FlushSize) return;
        copy_->Write(message_.Data());
        message_.Clear();
    });
}

void TPgSQLLoader::WriteText(const Variant& value, std::uint32_t typeOid) {
    // The null mark bypasses EscapeForCopy. A text that reads \N gets its backslash doubled and
    // stays distinct from null.
    if (value.IsNull()) return message_.Append("\\N");
    const auto text = EscapeForCopy(ValueToText(value, typeOid));
    // Escaping comes before encoding: in encodings such as Shift JIS the second byte of a
    // character can equal a backslash.
    message_.Append(settings_.ClientEncoding ? settings_.ClientEncoding->Encode(text) : text);
}

void TPgSQLLoader::InternalFinish() {
    if (!copy_) return;  // no rows
    Guarded([&] {
        // In the binary format a count of -1, where a row would have its number of fields, marks
        // the end of the data.
        if (binary_) message_.AppendBE<std::int16_t>(-1);
        copy_->Write(message_.Data());
        copy_->Finish();
    });
    hasBegun_ = false;
    InternalReset();
}

void TPgSQLLoader::InternalReset() {
    copy_.reset();
    message_.Clear();
}
