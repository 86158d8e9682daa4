#include "pg/session/Connection.h"

#include <utility>

#include "pg/format/Converters.h"
#include "pg/protocol/Request.h"
#include "pg/protocol/TextQuery.h"

namespace {

using C = TPgSQLConnection;
using Row = PropRow<C>;

constexpr Row WriteOnly(Row row) {
    row.Get = nullptr;
    return row;
}

template <auto Option> constexpr Row TypeOption(Prop id) {
    return {id, [](C& owner, const Variant& value) { owner.TypeOptions().*Option = value.ToBool(); },
            [](const C& owner) { return Variant(owner.TypeOptions().*Option); }};
}

using O = PgTypeOptions;
constexpr Row rows[] = {
    WriteOnly(TypeOption<&O::EnableBCD>(Prop::prEnableBCD)),
    WriteOnly(TypeOption<&O::EnableFMTBCD>(Prop::prEnableFMTBCD)),
    StoredProp<C, &C::LastInsertOID>(Prop::prLastInsertId),
    {Prop::prUseUnicode,
     [](C& owner, const Variant& value) {
         auto& options = owner.TypeOptions();
         options.UseUnicode = value.ToBool() || options.WireCompatibleMode;
     },
     [](const C& owner) { return Variant(owner.TypeOptions().UseUnicode); }},
    {PgProp::prSchema, [](C& owner, const Variant& value) { owner.SetSchema(value.ToText()); },
     [](const C& owner) { return Variant(owner.GetSchema()); }},
    {PgProp::prCharset, [](C& owner, const Variant& value) { owner.SetCharset(value.ToText()); },
     [](const C& owner) { return Variant(owner.GetCharset()); }},
    TypeOption<&O::PgDateTimeObjects>(PgProp::prPgDateTimeObjects),
    TypeOption<&O::IntervalAsString>(PgProp::prIntervalAsString),
    TypeOption<&O::GeometricObjects>(PgProp::prGeometricObjects),
    TypeOption<&O::CompositeTypes>(PgProp::prCompositeTypes),
    {PgProp::prProtocolVersion,
     [](C& owner, const Variant& value) { owner.SetProtocolVersion(PropFromVariant<TProtocolVersion>(value)); },
     [](const C& owner) { return PropToVariant(owner.GetProtocolVersion()); }},
    StoredProp<C, &C::SSLMode>(PgProp::prSSLMode),
    WriteOnly(StoredProp<C, &C::ApplicationName>(PgProp::prApplicationName)),
    {PgProp::prBCDPrecision,
     [](C& owner, const Variant& value) {
         auto& options = owner.TypeOptions();
         ParsePrecisionScale(value.ToText(), options.BCDPrecision, options.BCDScale);
     }},
    TypeOption<&O::DomainTypes>(PgProp::prDomainTypes),
    {PgProp::prImmediateNotices, [](C& owner, const Variant& value) { owner.SetImmediateNotices(value.ToBool()); },
     [](const C& owner) { return Variant(owner.GetImmediateNotices()); }},
    StoredProp<C, &C::MessagesCharset>(PgProp::prMessagesCharset),
    TypeOption<&O::WireCompatibleMode>(PgProp::prWireCompatibleMode),
    StoredProp<C, &C::RedshiftMode>(PgProp::prRedshiftMode),
    TypeOption<&O::EnablePgGIS>(PgProp::prEnablePgGIS),
    TypeOption<&O::PgNumericObjects>(PgProp::prPgNumericObjects),
    TypeOption<&O::VectorTypes>(PgProp::prVectorTypes),
    TypeOption<&O::ArrayTypes>(PgProp::prArrayTypes),
};

}  // namespace

TPgSQLConnection::TPgSQLConnection() : TVkConnection(PgDBTypeInfos) {
    protocol_.OnNotice = [this](const TPgErrors& notices) {
        if (OnNotice) OnNotice(notices);
    };
    protocol_.OnNotification = [this](const std::string& channel, std::int32_t processId, const std::string& payload) {
        if (OnNotification) OnNotification(channel, processId, payload);
    };
    protocol_.OnParameterStatus = [this](const std::string& name, const std::string& value) { ReadServerParameter(name, value); };
}

TPgSQLConnection::~TPgSQLConnection() = default;  // the session ends with its protocol

// Settings

void TPgSQLConnection::SetProp(Prop id, const Variant& value) {
    if (!SetPropFrom(rows, *this, id, value)) TVkConnection::SetProp(id, value);
}

Variant TPgSQLConnection::GetProp(Prop id) const {
    Variant value;
    return GetPropFrom(rows, *this, id, value) ? value : TVkConnection::GetProp(id);
}

void TPgSQLConnection::Assign(const TPgSQLConnection& source) {
    TVkConnection::Assign(source);
    SSLMode = source.SSLMode;
    ApplicationName = source.ApplicationName;
    MessagesCharset = source.MessagesCharset;
    RedshiftMode = source.RedshiftMode;
    TypeOptions() = source.TypeOptions();
    SetProtocolVersion(source.protocolVersion_);
    SetImmediateNotices(source.GetImmediateNotices());
    SetCharset(source.charset_);
    SetSchema(source.schema_);
}

void TPgSQLConnection::SetProtocolVersion(TProtocolVersion version) {
    if (version == protocolVersion_) return;
    Disconnect();
    protocolVersion_ = TypeOptions().WireCompatibleMode ? TProtocolVersion::pv30 : version;
}

// The session

std::shared_ptr<const TransportPlan> TPgSQLConnection::MakeTransportPlan() const {
    auto plan = std::make_shared<TransportPlan>();
    plan->Host = Server;
    plan->Port = Port != 0 ? Port : RedshiftMode ? 5439 : TypeOptions().WireCompatibleMode ? 8812 : 5432;
    plan->IPVersion = IPVersion;
    plan->Timeout = ConnectionTimeout;
    plan->HttpOptions = HttpOptions;
    plan->ProxyOptions = ProxyOptions;
    plan->SSLOptions = SSLOptions;
    plan->SSHOptions = SSHOptions;
    plan->Handlers = Handlers;

    // Who asks for a check gets it, whatever the settings say that only matter without one.
    if (SSLMode == TSSLMode::smVerifyCA || SSLMode == TSSLMode::smVerifyFull) {
        plan->SSLOptions.TrustServerCertificate = false;
        plan->SSLOptions.IgnoreServerCertificateValidity = false;
        plan->SSLOptions.IgnoreServerCertificateConstraints = false;
    }
    if (SSLMode == TSSLMode::smVerifyFull) plan->SSLOptions.ServerName = Server;
    return plan;
}

LoginOptions TPgSQLConnection::MakeLogin() const {
    return {.User = Username,
            .Password = Password,
            .Database = Database,
            .ApplicationName = ApplicationName,
            .MessagesCharset = MessagesCharset,
            .SSLMode = SSLMode,
            .ProtocolVersion = protocolVersion_};
}

void TPgSQLConnection::Connect() {
    if (connected_ && !protocol_.IsBroken() && !IsInherited()) return;
    Disconnect();
    try {
        protocol_.RedshiftMode = RedshiftMode;
        protocol_.Connect(MakeTransportPlan(), MakeLogin());
        connected_ = true;
        SessionOpened();
        cancelTarget_ = protocol_.GetCancelTarget();
        SetUpSession();
    } catch (const EPgError& error) {
        Disconnect();
        try {
            DoError(error);
        } catch (const EFailOver&) {
            return;  // the handler has connected
        }
        Disconnect();
        throw;
    } catch (...) {
        Disconnect();
        throw;
    }
}

void TPgSQLConnection::Disconnect() {
    if (!connected_) return;
    connected_ = false;
    if (!IsInherited()) cancelTarget_.store(nullptr);
    protocol_.Terminate();
    protocol_.ServerVersionFull.clear();
    protocol_.IsRedshift = false;
    transaction_.waitingBegin_.clear();
    knownStatements_ = {};
    types_.Options = std::exchange(types_, {}).Options;  // the next database has other types
}

TPgSQLProtocol& TPgSQLConnection::GetProtocol() {
    if (!connected_) throw Exception("Operation is not allowed when the connection is closed");
    if (IsInherited()) throw EPgError(TPgSeverity::sFatal, "The connection belongs to the parent process");
    return protocol_;
}

void TPgSQLConnection::Ping() {
    auto& protocol = GetProtocol();
    protocol.SetTimeout(ConnectionTimeout);
    struct final : ResultHandler {
    } nobody;
    PgRequest request(protocol, nobody);
    request.Parse("", "");  // is answered in any state of a transaction
    request.Run();
}

bool TPgSQLConnection::CheckIsValid() noexcept {
    try {
        Ping();
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

void TPgSQLConnection::CancelQuery() {
    if (IsInherited()) return;
    if (const auto target = cancelTarget_.load()) target->SendCancelRequest();
}

void TPgSQLConnection::ProcessPgError(const EPgError& error) {
    const EPgError raised = error;  // the handler may do anything with the connection
    DoError(raised);
    throw raised;
}

std::string TPgSQLConnection::GetServerVersionFull() {
    auto& protocol = GetProtocol();
    if (protocol.ServerVersionFull.empty()) protocol.ReadServerVersion();
    return protocol.ServerVersionFull;
}

bool TPgSQLConnection::VersionIsEqualOrHigher(int major, int minor) const {
    if (!connected_) return false;
    return std::pair(protocol_.MajorVersion, protocol_.MinorVersion) >= std::pair(major, minor);
}
