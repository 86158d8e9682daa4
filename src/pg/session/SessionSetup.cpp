#include <limits>
#include <tuple>

#include "pg/protocol/Request.h"
#include "pg/protocol/TextQuery.h"
#include "pg/session/Connection.h"
#include "pg/values/TimeLiteral.h"
#include "runtime/DateTime.h"
#include "runtime/Number.h"
#include "runtime/OnFailure.h"
#include "runtime/TimeLimit.h"
#include "sql/PgDialect.h"

// What a session must be told after the login, and what the value formats must know of it.

namespace {

// The style, its order, and that in which the server reads dates. The text is such as "ISO, MDY".
std::tuple<TDateStyle, TDateOrder, TDateOrder> ParseDateStyle(std::string_view value) {
    const auto text = UpperAscii(value);
    const auto has = [&](std::string_view part) { return text.find(part) != text.npos; };
    using enum TDateStyle;
    using enum TDateOrder;
    const auto order = has("DMY")         ? doDMY
                       : has("MDY")       ? doMDY
                       : has("HIDE_TIME") ? doHideTime
                       : has("SHOW_TIME") ? doShowTime
                                          : doYMD;
    const auto monthFirst = order == doDMY ? doDMY : doMDY;
    if (has("ISO")) return {dsISO, doYMD, order};
    if (has("SQL")) return {dsSQL, monthFirst, order};
    if (has("POSTGRES")) return {dsPostgres, monthFirst, order};
    if (has("GERMAN")) return {dsGerman, doDMY, order};
    if (has("REDWOOD")) return {dsRedwood, order == doMDY || order == doYMD ? doDMY : order, doMDY};
    return {dsUnknown, order, order};
}

}  // namespace

void TPgSQLConnection::ReadServerParameter(const std::string& name, const std::string& value) {
    auto& codec = session_->Codec;
    if (EqualsNoCase(name, "DateStyle")) {
        std::tie(codec.DateStyle, codec.DateOrder, codec.InputOrder) = ParseDateStyle(value);
    } else if (EqualsNoCase(name, "IntervalStyle")) {
        codec.SqlIntervals = EqualsNoCase(value, "sql_standard");
    } else if (EqualsNoCase(name, "integer_datetimes")) {
        codec.IntegerDateTimes = EqualsNoCase(value, "on");
    } else if (EqualsNoCase(name, "standard_conforming_strings")) {
        session_->HasEscapesInTexts = EqualsNoCase(value, "off");
    }
}

CodecSettings TPgSQLConnection::GetCodecSettings() const {
    auto settings = session_->Codec;
    const auto& encoding = session_->Protocol.TextEncoding();
    settings.ClientEncoding = encoding.IsUtf8() ? nullptr : &encoding;
    if (settings.DateStyle != TDateStyle::dsISO) settings.TimeZone = session_->Protocol.GetParameterStatus("TimeZone");
    settings.Money = known_->Money;
    settings.Abbreviations = known_->Abbreviations;
    settings.UuidWithBraces = Settings.UuidWithBraces;
    settings.ShownZoneOffset = Settings.TimeKind == TTimeKind::tkLocal ? GetUtcOffsetSeconds() : 0;
    return settings;
}

// Most servers need not be told anything.
void TPgSQLConnection::SetUpSession() {
    if (IsConsole()) return;
    if (session_->Protocol.MajorVersion < 9) session_->Protocol.ReadServerVersion();  // may be a server of another kind
    session_->Codec.WideMoney = VersionIsEqualOrHigher(8, 3);
    AskForSettings();
    const auto encoding = GetWantedEncoding();
    const bool hasEncoding = EqualsNoCase(encoding, session_->Protocol.GetParameterStatus("client_encoding"));
    if (!hasEncoding) SetEncoding(encoding);
    const bool knowsSchema = Settings.TellsSchemaAtLogin() || Settings.TypeOptions.WireCompatibleMode;
    if (!Settings.Schema.empty() && !knowsSchema) SetSearchPath(Settings.Schema);
    hadEscapes_ = session_->HasEscapesInTexts;
    changesWhenNew_ = session_->Protocol.CountChanges();
}

// A pooler may keep to itself what the server reports, and the value formats must know it all the same.
void TPgSQLConnection::AskForSettings() {
    if (Settings.TypeOptions.WireCompatibleMode || session_->Protocol.IsRedshift) return;
    std::string names;
    for (const char* name : {"DateStyle", "TimeZone", "integer_datetimes", "standard_conforming_strings"}) {
        if (session_->Protocol.GetParameterStatus(name).empty()) AddToList(names, name, ",");
    }
    if (names.empty()) return;
    if (VersionIsEqualOrHigher(8, 0)) {
        const auto found =
            AskForRows(GetProtocol(), "SELECT name, setting FROM pg_catalog.pg_settings WHERE name = ANY ('{" + names + "}')", 2);
        for (int row = 0; row < found.RowCount(); ++row) {
            session_->Protocol.SetParameterStatus(found.GetValue(0, row), found.GetValue(1, row));
        }
        return;
    }
    // Such a server does not tell, and has its times as floats.
    if (session_->Protocol.GetParameterStatus("DateStyle").empty()) session_->Codec.DateStyle = TDateStyle::dsUnknown;
    session_->Codec.IntegerDateTimes = EqualsNoCase(session_->Protocol.GetParameterStatus("integer_datetimes"), "on");
}

void TPgSQLConnection::ResetSession() {
    auto& protocol = GetProtocol();
    protocol.CheckUsable();  // whoever has the session must be able to give it back
    known_->Statements.Plans.End();
    protocol.StartAnew();
    use_ = protocol.GetUse();
    reset_ = std::make_unique<PgRequest>(protocol);
    reset_->KeepsMeaning = protocol.CountChanges() == changesWhenNew_;  // then the next user's texts mean what they did
    const auto transaction = protocol.WatchTransaction();
    if (transaction) reset_->Query("ROLLBACK");
    transaction_.SessionClosed();
    reset_->Query("DISCARD ALL");
    reset_->Start();
    // Others may have its locks once close() has returned, unless the server takes its time.
    for (const Farewell farewell; transaction && !reset_->HasFailed() && transaction->IsOpen;)
        if (!protocol.Stream().Vio()->WaitForData(1000)) break;
    // The next user's first text is parsed before the answer is read, so the meaning of a backslash must be right by now.
    if (protocol.IsBroken() || session_->HasEscapesInTexts != hadEscapes_) FinishReset();
}

// A new session is worth more than a long wait for an old one, and must fit into the same time.
Deadline TPgSQLConnection::GetPatience() const {
    constexpr int longest = 10;  // seconds, for both
    return Deadline((Settings.Timeout > 0 ? std::min(Settings.Timeout, longest) : longest) * 1000 / 2);
}

// A session whose reset fails is still as its last user left it, and is closed.
void TPgSQLConnection::FinishReset() {
    const auto reset = std::exchange(reset_, nullptr);
    if (!reset) return;
    const TimeLimit limit(GetPatience());
    const OnFailure close([this] { session_->Protocol.Break(); });
    reset->Run();
    SetUpSession();
}

bool TPgSQLConnection::LooksOpen() noexcept {
    if (!connected_ || IsInherited() || session_->Protocol.IsBroken()) return false;
    try {
        if (reset_) return !reset_->HasFailed();
        // A server that ends a session says so, and that waits in the socket.
        if (!session_->Protocol.IsCatchingUp()) session_->Protocol.Listen(0);
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

// The protocol follows by itself, also when a statement changes the encoding.
void TPgSQLConnection::SetEncoding(std::string_view name) {
    QueryText(GetProtocol(), "SET client_encoding TO " + PgSQLInfo.QuoteStr(name));
}

bool TPgSQLConnection::IsMoneyFormKnown() const { return known_->MoneyChanges == session_->Protocol.CountChanges(); }

// The country of the server decides, or a SET. The answer is $1,000.00, 1.000,00 € or ￥1,000.
void TPgSQLConnection::ReadMoneyForm() {
    if (IsMoneyFormKnown()) return;
    const auto answer = AskForValue(GetProtocol(), "SELECT '1000'::pg_catalog.money");
    const auto first = answer.find('1'), thousands = answer.find("000"), last = answer.find_last_of('0');
    const auto places = std::ranges::count(answer, '0') - 3;
    constexpr int most = std::numeric_limits<std::int32_t>::digits10;
    if (first > thousands || thousands == answer.npos || places > most) session_->Protocol.RaiseUnexpected();
    auto& money = known_->Money;
    money.Unit = 1;
    for (auto i = places; i > 0; --i) money.Unit *= 10;
    money.Point = places > 0 ? answer[thousands + 3] : '.';
    money.Separator = answer.substr(first + 1, thousands - first - 1);
    money.Symbol = Trim(answer.substr(0, first) + answer.substr(last + 1));
    known_->MoneyChanges = session_->Protocol.CountChanges();
}

void TPgSQLConnection::ReadAbbreviationsFor(std::string_view text) {
    const auto changes = session_->Protocol.CountChanges();
    if (known_->AbbreviationChanges == changes || !VersionIsEqualOrHigher(8, 2) || !HasZoneAbbreviation(text)) return;
    const auto found = AskForRows(GetProtocol(),
                                  "SELECT abbrev, pg_catalog.date_part('epoch', utc_offset) FROM pg_catalog.pg_timezone_abbrevs"
                                  " WHERE pg_catalog.current_setting('timezone_abbreviations') <> 'Default'",
                                  2);
    ZoneAbbreviations abbreviations;
    for (int row = 0; row < found.RowCount(); ++row) {
        abbreviations[found.GetValue(0, row)] = TryParseDecimal<int>(found.GetValue(1, row)).value_or(0);
    }
    known_->Abbreviations = abbreviations.empty() ? nullptr : std::make_shared<const ZoneAbbreviations>(std::move(abbreviations));
    known_->AbbreviationChanges = changes;
}

void TPgSQLConnection::SetCharset(std::string_view name) {
    Settings.Charset = name;
    if (connected_) TellErrors([this] { SetEncoding(GetWantedEncoding()); });
}

void TPgSQLConnection::SetSchema(std::string_view names) {
    const bool isIgnored = Settings.TypeOptions.WireCompatibleMode;
    if (connected_ && !isIgnored) TellErrors([&] { SetSearchPath(names.empty() ? "public" : names); });
    Settings.Schema = isIgnored ? "" : names;
}

void TPgSQLConnection::SetSearchPath(std::string_view names) {
    auto& protocol = GetProtocol();
    // Others would find it in their sessions. Redshift names its processes in its own way.
    if (!protocol.IsRedshift && !protocol.HasOwnSession()) throw EPgError(TPgSeverity::sError, SchemaIsNotKept);
    QueryText(protocol, "SET search_path TO " + WriteSearchPath(names));
}

std::string TPgSQLConnection::GetCurrentSchema() {
    return TellErrors([this] { return GetProtocol().GetCurrentSchema(); });
}

TPgSQLTypes::CatalogQuery CatalogQueryOf(TPgSQLConnection& connection) {
    return [&connection](const std::string& sql, int columns) {
        const auto result = AskForRows(connection.GetProtocol(), sql, columns);
        std::vector<std::vector<std::string>> rows(result.RowCount());
        for (int row = 0; row < result.RowCount(); ++row) {
            for (int column = 0; column < columns; ++column) rows[row].push_back(result.GetValue(column, row));
        }
        return rows;
    };
}

void LookUpTypes(TPgSQLConnection& connection, std::span<const std::uint32_t> oids) {
    auto& types = connection.GetTypes();
    types.LookUp(oids, CatalogQueryOf(connection));
    if (std::ranges::any_of(oids, [&](auto type) { return types.HasMoney(type); })) connection.ReadMoneyForm();
}
