/*
 * Calls functions of the server by OID through a PgRequest and builds the large object operations
 * on that. Those that work on a descriptor get the OID from Load, which asks the server once per
 * object, and send their arguments in big-endian form. Opening and unlinking take an object's OID
 * and go through CallFor as SQL instead, so that an absent object gives -1 and not an error.
 */
#include "pg/protocol/FunctionCall.h"

#include <algorithm>

#include "pg/protocol/TextQuery.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Number.h"

namespace {

// NULL counts as 0. A length other than two or four bytes cannot be an integer that was asked for,
// so it is raised as unexpected.
std::int32_t ToInteger(const std::optional<Bytes>& value, ProtocolState& protocol) {
    if (!value) return 0;
    if (value->size() == 2) return LoadBE<std::uint16_t>(value->data());
    if (value->size() != 4) protocol.RaiseUnexpected();
    return LoadBE<std::int32_t>(value->data());
}

std::array<std::byte, 4> ToWire(std::int32_t value) {
    std::array<std::byte, 4> bytes;
    StoreBE<std::int32_t>(bytes.data(), value);
    return bytes;
}

// In the order of TPgSQLLargeObjectsAPI::Function.
constexpr std::string_view FunctionNames[]{"lo_creat", "lowrite", "loread", "lo_lseek", "lo_tell", "lo_close", "lo_truncate"};

// Finds some others, too.
constexpr std::string_view FunctionsQuery =
    "SELECT proname, oid FROM pg_catalog.pg_proc WHERE proname ~ '^lo'"
    " AND pronamespace = (SELECT oid FROM pg_catalog.pg_namespace WHERE nspname = 'pg_catalog')";

}  // namespace

// The handler copies the result, since it is only lent a span, and is declared first so that it
// outlives the request. An empty optional stands for NULL.
std::optional<Bytes> CallFunction(ProtocolState& protocol, std::uint32_t function, std::span<const FunctionArgument> arguments) {
    struct final : ResultHandler {
        void OnFunctionResult(std::optional<std::span<const std::byte>> value) override {
            if (value) Value = ToBytes(*value);
        }
        std::optional<Bytes> Value;
    } result;
    PgRequest request(protocol, result);
    request.CallFunction(function, arguments);
    request.Run();
    return std::move(result.Value);
}

std::int32_t CallIntFunction(ProtocolState& protocol, std::uint32_t function, std::span<const std::int32_t> arguments) {
    std::vector<std::array<std::byte, 4>> values(arguments.size());
    std::ranges::transform(arguments, values.begin(), ToWire);
    const std::vector<FunctionArgument> spans(values.begin(), values.end());
    return ToInteger(CallFunction(protocol, function, spans), protocol);
}

// The position of a name in FunctionNames is its index in functions_: "loread" is found at 2,
// which is Read. loaded_ is set last, so a query that fails is asked again by the next call. A
// name that the server does not return keeps the OID 0.
std::uint32_t TPgSQLLargeObjectsAPI::Load(Function function) {
    if (!loaded_) {
        const auto found = AskForRows(protocol_, FunctionsQuery, 2);
        for (int row = 0; row < found.RowCount(); ++row) {
            const auto* name = std::ranges::find(FunctionNames, found.GetValue(0, row));
            // The pattern also matches names such as lower, which have no place in the table.
            if (name == std::end(FunctionNames)) continue;
            functions_[static_cast<std::size_t>(name - FunctionNames)] = ToOid(found.GetValue(1, row));
        }
        loaded_ = true;
    }
    return functions_[function];
}

std::int32_t TPgSQLLargeObjectsAPI::Call(Function function, std::initializer_list<std::int32_t> arguments) {
    return CallIntFunction(protocol_, Load(function), arguments);
}

// By itself the function would fail, and the transaction with it.
std::int32_t TPgSQLLargeObjectsAPI::CallFor(std::uint32_t objectId, const std::string& function) {
    // The server calls the function once for each row found, so without the object there is no row
    // and no call. The text goes into the SQL as it is: callers here pass fixed names and a
    // number, and "oid" in them is the column of that row.
    const auto found = AskForRows(
        protocol_,
        "SELECT pg_catalog." + function + " FROM pg_catalog.pg_largeobject_metadata WHERE oid = " + std::to_string(objectId), 1);
    if (found.RowCount() == 0) return -1;
    const auto result = TryParseInt64(found.GetValue(0, 0));
    if (!result) protocol_.RaiseUnexpected();
    return NarrowTo<std::int32_t>(*result);
}

// An OID is unsigned but comes back as a signed integer: 3000000000 arrives as -1294967296, and
// the cast restores it.
std::uint32_t TPgSQLLargeObjectsAPI::LOCreate(std::int32_t mode) { return static_cast<std::uint32_t>(Call(Create, {mode})); }

std::int32_t TPgSQLLargeObjectsAPI::LOOpen(std::uint32_t objectId, std::int32_t mode) {
    return CallFor(objectId, "lo_open(oid, " + std::to_string(mode) + ")");
}

// The count may be smaller than what was given, and the caller has to deal with the rest. A larger
// one is impossible and raised.
std::int32_t TPgSQLLargeObjectsAPI::LOWrite(std::int32_t descriptor, std::span<const std::byte> from) {
    const auto wireDescriptor = ToWire(descriptor);
    const FunctionArgument arguments[]{wireDescriptor, from};
    const auto written = ToInteger(CallFunction(protocol_, Load(Write), arguments), protocol_);
    if (written > std::ssize(from)) protocol_.RaiseUnexpected();
    return written;
}

std::size_t TPgSQLLargeObjectsAPI::LORead(std::int32_t descriptor, std::span<std::byte> to) {
    const auto wireDescriptor = ToWire(descriptor), wireSize = ToWire(NarrowTo<std::int32_t>(to.size()));
    const FunctionArgument arguments[]{wireDescriptor, wireSize};
    const auto value = CallFunction(protocol_, Load(Read), arguments).value_or(Bytes());
    // Checked before the copy, which would otherwise run past the end of the caller's buffer. A
    // NULL result has become zero bytes by now.
    if (value.size() > to.size()) protocol_.RaiseUnexpected();
    std::ranges::copy(value, to.begin());
    return value.size();
}

std::int32_t TPgSQLLargeObjectsAPI::LOSeek(std::int32_t descriptor, std::int32_t offset, std::int32_t whence) {
    return Call(Seek, {descriptor, offset, whence});
}

std::int32_t TPgSQLLargeObjectsAPI::LOTell(std::int32_t descriptor) { return Call(Tell, {descriptor}); }
std::int32_t TPgSQLLargeObjectsAPI::LOClose(std::int32_t descriptor) { return Call(Close, {descriptor}); }

std::int32_t TPgSQLLargeObjectsAPI::LOUnlink(std::uint32_t objectId) { return CallFor(objectId, "lo_unlink(oid)"); }

std::int32_t TPgSQLLargeObjectsAPI::LOTruncate(std::int32_t descriptor, std::int32_t length) {
    return Load(Truncate) == 0 ? 0 : Call(Truncate, {descriptor, length});
}
