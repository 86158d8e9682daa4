/*
 * Leads a new connection to the point where the server takes queries. Run makes attempts: each
 * opens a stream, sends the startup message, answers the requests for authentication and waits for
 * the session. A further attempt follows only after mode_ or applicationName_ has changed in a way
 * that rules out the same retry again. ReadMessage deals with errors, notices and parameters on
 * the way, so the other methods see only what they wait for. Everything gathers in result_, which
 * is moved out at the end, so an object serves for one Run.
 */
#include "pg/protocol/Login.h"

#include <algorithm>

#include "crypto/hash/Hash.h"
#include "net/Transport.h"
#include "pg/protocol/EncodingNames.h"
#include "pg/protocol/ErrorResponse.h"
#include "pg/protocol/OpenStream.h"
#include "pg/protocol/Protocol20.h"
#include "pg/protocol/Scram.h"
#include "pg/protocol/UnixCrypt.h"

namespace {

// The major version is in the upper 16 bits: 3 * 65536 + 0.
constexpr std::int32_t ProtocolVersion30 = 196608;

// A server that sends more before the session begins only wants to keep us busy.
constexpr int MaxMessages = 1000;

constexpr std::string_view PlainScram = "SCRAM-SHA-256";
constexpr std::string_view BoundScram = "SCRAM-SHA-256-PLUS";

// The number that begins the body of an 'R' message.
enum class Request : std::int32_t { Ok = 0, Cleartext = 3, Crypt = 4, MD5 = 5, Sasl = 10 };

[[noreturn]] void RaiseUnknownMethod() { throw EPgError(TPgSeverity::sFatal, "Unknown auth method"); }

// Hashing in two steps gives the digest of both parts joined, without a further string that holds
// the password.
std::string HexMd5(std::string_view first, std::span<const std::byte> second) {
    THash_MD5 hash;
    hash.TransformBlock(AsBytes(first));
    return BytesToHex(hash.TransformFinalBlock(second));
}

}  // namespace

// Keeps only a reference to the settings, so they must outlive the login. A mode from smVerifyCA
// on is left as it is, so that the options never weaken it.
TPgSQLLogin::TPgSQLLogin(std::shared_ptr<const TransportPlan> plan, const PgSettings& settings)
    : plan_(std::move(plan)),
      settings_(settings),
      // TLS switched on in the options is never taken for a mere wish.
      mode_(plan_->SSLOptions.Enabled && settings.SSLMode < TSSLMode::smVerifyCA ? TSSLMode::smRequire : settings.SSLMode),
      applicationName_(settings.ApplicationName) {}

TPgSQLLogin::Result TPgSQLLogin::Run() {
    for (;;) {
        Open();
        SendStartupMessage();
        try {
            Authenticate();
        } catch (std::exception& error) {
            auto* const pgError = dynamic_cast<EPgError*>(&error);
            // A failure that did not come as an EPgError counts as well, such as one of the
            // stream. After the change the condition is false, so this happens once.
            if (mode_ == TSSLMode::smAllow && (!pgError || pgError->Severity == TPgSeverity::sFatal)) {
                mode_ = TSSLMode::smPrefer;  // once more, encrypted if the server can
                continue;
            }
            if (!pgError) throw;
            const std::string text = error.what();
            // Starts from the original text each time, so where several conditions hold, the last
            // advice replaces the others. The error was caught by reference, so the throw below
            // passes on the changed message.
            const auto add = [&](const char* advice) { pgError->SetMessage(text + ". " + advice); };
            if (text == ServerClosedConnection && settings_.Database.empty())
                add("Try to specify the database name in the connection settings.");
            if (text.find("search_path") != text.npos) add(SchemaIsNotKept);
            if (text.ends_with(", no encryption") && mode_ == TSSLMode::smDisable) add("Try SSLMode=smRequire");
            if (pgError->ErrorCode == "28P01" && settings_.Password.empty()) add("No password was given");
            throw;
        }
        try {
            WaitForSession();
            return std::move(result_);
        } catch (const EPgError& error) {
            // Servers before 9.0 do not know the parameter that carries the name.
            if (error.Severity != TPgSeverity::sFatal || error.ErrorCode != "42704" || applicationName_.empty()) throw;
            // The loop starts over with a new connection. An empty name is not sent and fails the
            // test above, so there is no third try for this reason.
            applicationName_.clear();
        }
    }
}

void TPgSQLLogin::Open() {
    net_.SetVio(nullptr);  // that of the last attempt: some servers have few places
    net_ = OpenStream(*plan_, mode_);
    // The wrapper takes over the open stream and stands in its place, so the rest of the login is
    // the same for both protocols.
    if (settings_.SpeaksProtocol20()) net_.SetVio(std::make_unique<TPgSQLProtocol20>(net_.TakeVio()));
}

void TPgSQLLogin::SendStartupMessage() {
    {
        // The startup message is the one without a code byte, hence 0. The block ends the message
        // before it is flushed.
        auto message = net_.Message(0);
        net_.Out().AppendBE<std::int32_t>(ProtocolVersion30);
        const auto write = [this](std::string_view name, std::string_view value) {
            net_.WriteCString(name);
            net_.WriteCString(value);
        };
        write("user", settings_.Username);
        write("database", settings_.Database);
        if (!applicationName_.empty()) write("application_name", applicationName_);
        if (settings_.TellsSchemaAtLogin()) write("search_path", WriteSearchPath(settings_.Schema));
        write("client_encoding", settings_.GetClientEncoding());  // which no change of the server's settings replaces
        // An empty name ends the list of parameters.
        net_.Out().AppendBE<char>(0);
    }
    net_.Flush();
}

// Passwords

void TPgSQLLogin::Authenticate() {
    // Goes on until the server says Ok: after each answer the next message is either that, another
    // request or an error.
    for (;;) {
        const auto message = ReadMessage();
        if (message.Code != 'R') RaiseUnexpectedResponse();
        WireReader request(message.Body);
        switch (static_cast<Request>(request.ReadInt32())) {
            case Request::Ok:
                return;
            case Request::Cleartext:
                SendPassword(settings_.Password);
                break;
            case Request::Crypt:
                SendPassword(TUnixCrypt::Crypt(request.ReadBytes(2), AsBytes(settings_.Password)));
                break;
            case Request::MD5: {
                const SecretText stored = HexMd5(settings_.Password, AsBytes(settings_.Username));  // as good as the password
                // The inner digest covers the password followed by the user name, in this order,
                // and its hex text is hashed again with the four bytes of salt.
                SendPassword("md5" + HexMd5(stored, request.ReadBytes(4)));
                break;
            }
            case Request::Sasl:
                AuthenticateSasl(request);
                break;
            default:
                RaiseUnknownMethod();
        }
    }
}

void TPgSQLLogin::SendPassword(std::string_view password) {
    // The code, the length and the closing zero take 1 + 4 + 1 bytes. Growth in the middle of
    // writing would leave a copy of the password behind that the wiping in Flush does not reach.
    net_.Out().Extend(password.size() + 6);  // so that it is written to one place only
    net_.Out().Clear();
    {
        auto message = net_.Message('p');
        net_.WriteCString(password);
    }
    net_.Flush(true);
}

void TPgSQLLogin::AuthenticateSasl(WireReader mechanisms) {
    bool offersPlain = false, offersBound = false;
    // The names end with an empty one. They lie in the receive buffer, so all are looked at before
    // the next message is read.
    for (auto name = mechanisms.ReadCString(); !name.empty(); name = mechanisms.ReadCString()) {
        offersPlain |= name == PlainScram;
        offersBound |= name == BoundScram;
    }
    // Empty when the server does not offer the bound variant or the stream has nothing to bind to.
    const auto binding = offersBound ? net_.Vio()->EndpointBinding() : Bytes();
    if (binding.empty() && !offersPlain && !offersBound) RaiseUnknownMethod();

    const auto& password = settings_.PreparedPassword.empty() ? settings_.Password : settings_.PreparedPassword;
    ScramClient scram(password, ScramClient::NewNonce(), binding);
    {
        auto message = net_.Message('p');
        const auto first = scram.ClientFirst();
        // Only this first answer names the mechanism and gives the length of its data; the second
        // one is the bare data.
        net_.WriteCString(binding.empty() ? PlainScram : BoundScram);
        net_.Out().AppendBE<std::uint32_t>(static_cast<std::uint32_t>(first.size()));
        net_.Out().Append(first);
    }
    net_.Flush();

    const auto readAnswer = [this] {
        const auto message = ReadMessage();
        if (message.Code != 'R') RaiseUnexpectedResponse();
        // Skips the request's number; a body of fewer than four bytes gives an empty text instead
        // of a span past its end. The text is valid until the next message is read.
        return AsText(message.Body.subspan(std::min<std::size_t>(4, message.Body.size())));
    };
    const auto final = scram.ClientFinal(readAnswer());
    {
        auto message = net_.Message('p');
        net_.Out().Append(final);
    }
    net_.Flush();
    std::string_view signature;
    try {
        signature = readAnswer();
    } catch (EPgError& refusal) {
        // The server's own words are kept as the detail first, because SetMessage replaces what
        // what() returns.
        refusal.DetailMsg = refusal.what();
        refusal.SetMessage("Authentication failed");
        throw;
    } catch (const std::exception&) {
        ScramClient::RaiseFailed();
    }
    scram.CheckServerFinal(signature);
}

// The session

void TPgSQLLogin::WaitForSession() {
    // Stay 0 and empty when the server sends no 'K' message before 'Z'.
    std::int32_t processId = 0;
    Bytes key;
    for (;;) {
        const auto message = ReadMessage();
        WireReader body(message.Body);
        if (message.Code == 'Z') {
            result_.TransactionStatus = static_cast<char>(body.ReadByte());
            result_.Cancel = std::make_shared<CancelTarget>(plan_, net_.Vio()->GetIsSecure(), processId, std::move(key));
            // Until here a message larger than the receive buffer is refused; rows and values may
            // need more.
            return net_.AllowLongMessages();
        }
        if (message.Code != 'K') RaiseUnexpectedResponse();
        processId = body.ReadInt32();
        // A copy, because the next message overwrites the buffer.
        key = ToBytes(body.Rest());
        if (key.size() < 4 || key.size() > 256) throw Exception("Invalid secret key length: " + std::to_string(key.size()));
    }
}

// The next message that the login waits for; an error is raised.
ServerMessage TPgSQLLogin::ReadMessage() {
    const auto* given = FindClientEncoding(settings_.MessagesCharset);
    for (;;) {
        // The count is not reset between attempts, so the limit holds for the whole login.
        if (++messages_ > MaxMessages) RaiseUnexpectedResponse();
        const auto message = net_.ReadMessage();
        // Chosen anew for each message, since an 'S' message may have changed the client encoding.
        // A charset from the settings takes precedence if it is known.
        const auto& encoding = given ? *given : net_.Parameters.TextEncoding();
        switch (message.Code) {
            case 'E':
            case TPgSQLNet::BareError:
                throw ReadErrorResponse(message, encoding);
            case 'N':
                result_.Notices.push_back(ReadErrorResponse(message, encoding));
                break;
            case 'S': {
                WireReader body(message.Body);
                // Read in a statement of its own, because the order in which arguments are
                // evaluated is not fixed.
                const auto name = body.ReadCString();
                net_.Parameters.Set(name, body.ReadCString());
                break;
            }
            default:
                return message;
        }
    }
}
