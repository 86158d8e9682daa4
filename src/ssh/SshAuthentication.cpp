#include "ssh/SshAuthentication.h"

#include "crypto/QsError.h"
#include "crypto/SshData.h"
#include "pki/SshKey.h"
#include "ssh/SshMessages.h"

using enum TQsErrorCode;

namespace {

class Login {
public:
    Login(const TSshConnectionParameters& parameters, SshTransport& transport, std::span<const std::byte> sessionId)
        : parameters_(parameters), transport_(transport), sessionId_(sessionId) {}

    void Run() {
        RequestService();
        if (TryNothing() || TryConfigured()) return;
        std::string text = QsErrorMessage(seAuthenticationFailed) + ("\r\n" + methods_);
        if (parameters_.Password.empty() && !parameters_.PrivateKey.IsReady()) text += "\r\nNo SSH password or key was given";
        throw EQsError(seAuthenticationFailed, text);
    }

private:
    void RequestService();
    bool TryConfigured();
    bool TryNothing() { return Try(Request("none")); }  // also asks for the methods
    bool TryPassword() { return Try(Request("password").WriteBoolean(false).WriteString(parameters_.Password)); }
    bool TryKeyboard();
    bool TryMore();
    bool TryKey();
    bool TryKey(const std::string& algorithm, std::span<const std::byte> blob);

    TSSHDataStream Request(std::string_view method) const;
    bool Try(const TSSHDataStream& request);
    TSSHDataReader ReadReply();
    void AnswerPrompts(TSSHDataReader reader);
    bool IsSuccess(TSSHDataReader reader);
    bool GoesOnWith(std::string_view method) const;

    const TSshConnectionParameters& parameters_;
    SshTransport& transport_;
    const std::span<const std::byte> sessionId_;
    std::string signatures_;   // which the server takes; empty when it has not said so
    std::string methods_;      // that may go on
    bool isAccepted_ = false;  // what was tried last; but it is not enough
};

// The next message that decides something.
TSSHDataReader Login::ReadReply() {
    for (;;) {
        TSSHDataReader reader(transport_.Receive());
        switch (reader.PeekByte()) {
            case SSH_MSG_USERAUTH_BANNER:
                reader.ReadByte();
                if (parameters_.OnBanner) parameters_.OnBanner(std::string(reader.ReadText()));
                break;
            case SSH_MSG_EXT_INFO: {
                reader.ReadByte();
                for (std::uint32_t count = reader.ReadUInt32(); count > 0; --count) {
                    const bool isWanted = reader.ReadText() == "server-sig-algs";
                    const auto value = reader.ReadText();
                    if (isWanted) signatures_ = value;
                }
                break;
            }
            default:
                return reader;
        }
    }
}

void Login::RequestService() {
    constexpr std::string_view service = "ssh-userauth";
    transport_.Send(TSSHDataStream(SSH_MSG_SERVICE_REQUEST).WriteString(service).Data());
    TSSHDataReader reply = ReadReply();
    if (reply.ReadByte() != SSH_MSG_SERVICE_ACCEPT) throw EQsError(seUnexpectedPacketType);
    if (reply.ReadText() != service) throw EQsError(seInvalidMessage);
}

TSSHDataStream Login::Request(std::string_view method) const {
    TSSHDataStream request(SSH_MSG_USERAUTH_REQUEST);
    request.WriteString(parameters_.User).WriteString("ssh-connection").WriteString(method);
    return request;
}

bool Login::Try(const TSSHDataStream& request) {
    transport_.Send(request.Data());
    return IsSuccess(ReadReply());
}

bool Login::IsSuccess(TSSHDataReader reply) {
    switch (reply.ReadByte()) {
        case SSH_MSG_USERAUTH_SUCCESS:
            return true;
        case SSH_MSG_USERAUTH_FAILURE:
            methods_ = reply.ReadText();
            isAccepted_ = reply.ReadBoolean();
            return false;
        default:  // such as a request to change the password
            throw EQsError(seUnexpectedPacketType);
    }
}

bool Login::TryConfigured() {
    switch (parameters_.Authentication) {
        case TQsSSHAuthentication::atPublicKey:
            return TryKey();
        case TQsSSHAuthentication::atPassword:
            return TryPassword() || (isAccepted_ && parameters_.OnAuthenticationPrompt && TryMore());
        case TQsSSHAuthentication::atKeyboardInteractive:
            return TryKeyboard();
    }
    return false;
}

bool Login::TryKeyboard() {
    transport_.Send(Request("keyboard-interactive").WriteString("").WriteString("").Data());
    constexpr int maxRounds = 100;
    for (int round = 0; round < maxRounds; ++round) {
        TSSHDataReader reply = ReadReply();
        if (reply.PeekByte() != SSH_MSG_USERAUTH_INFO_REQUEST) return IsSuccess(reply);
        reply.ReadByte();
        AnswerPrompts(reply);
    }
    throw EQsError(seUnexpectedPacketType);
}

bool Login::GoesOnWith(std::string_view method) const {
    return std::ranges::any_of(SplitText(methods_, ","), [&](auto name) { return EqualsNoCase(name, method); });
}

// For a server that wants more than what was tried first, such as a code that is good once, or does not take that. It gets the
// password once.
bool Login::TryMore() {
    const bool hasPassword = !parameters_.Password.empty();
    const bool triesPassword = hasPassword && GoesOnWith("password");
    if (triesPassword && TryPassword()) return true;
    const bool hasAnswers = parameters_.OnAuthenticationPrompt || (hasPassword && !triesPassword);
    return hasAnswers && GoesOnWith("keyboard-interactive") && TryKeyboard();
}

void Login::AnswerPrompts(TSSHDataReader reader) {
    const std::string name(reader.ReadText());
    const std::string instruction(reader.ReadText());
    reader.ReadString();  // language
    const std::uint32_t count = reader.ReadUInt32();
    constexpr std::size_t leastPrompt = 5;  // an empty text and whether to show the answer
    if (count > reader.GetRest() / leastPrompt) throw EQsError(seInvalidMessage);
    std::vector<std::string> prompts(count);
    for (std::string& prompt : prompts) {
        prompt = reader.ReadText();
        reader.ReadBoolean();
    }

    std::vector<SecretText> answers;
    if (parameters_.OnAuthenticationPrompt) {
        answers = transport_.Ask([&] { return parameters_.OnAuthenticationPrompt(name, instruction, prompts); });
    } else if (count == 1) {
        answers.emplace_back(AsText(parameters_.Password));
    }
    answers.resize(count);
    TSSHDataStream response(SSH_MSG_USERAUTH_INFO_RESPONSE);
    response.WriteUInt32(count);
    for (const std::string_view answer : answers) response.WriteString(answer);
    transport_.Send(response.Data());
}

// An RSA key signs in several ways, of which servers take some only.
bool Login::TryKey() {
    const TQsKey& key = parameters_.PrivateKey;
    if (!key.IsReady()) throw EQsError(sePrivateKeyNotFound);
    std::vector<std::string> algorithms{"ssh-rsa", "rsa-sha2-256", "rsa-sha2-512"};
    if (key.GetAlgorithm() != TQsAsymmetricAlgorithm::aaRSA) {
        algorithms = {PublicKeyToSSHName(key.GetAlgorithm(), key.GetEC() ? key.GetEC()->Curve : TQsECName{})};
    } else if (signatures_.find("rsa-sha2-256") != std::string::npos) {
        algorithms = {"rsa-sha2-256", "rsa-sha2-512"};
    } else if (signatures_.find("rsa-sha2-512") != std::string::npos) {
        algorithms = {"rsa-sha2-512"};
    }
    const Bytes blob = ExportSSHPublicKeyBlob(key);
    for (const std::string& algorithm : algorithms) {
        transport_.Send(Request("publickey").WriteBoolean(false).WriteString(algorithm).WriteString(blob).Data());
        const TSSHDataReader reply = ReadReply();
        if (reply.PeekByte() == SSH_MSG_USERAUTH_PK_OK) return TryKey(algorithm, blob);
        if (IsSuccess(reply)) return true;
    }
    return false;
}

bool Login::TryKey(const std::string& algorithm, std::span<const std::byte> blob) {
    TSSHDataStream request = Request("publickey");
    request.WriteBoolean(true).WriteString(algorithm).WriteString(blob);
    TSSHDataStream signedData;
    signedData.WriteString(sessionId_).WriteBytes(request.Data());
    const TQsSignatureScheme scheme{.Hash = SSHSignatureNameToHash(algorithm), .Form = TQsSignatureForm::Ssh};
    TSSHDataStream signature;
    signature.WriteString(algorithm).WriteString(parameters_.PrivateKey.Sign(signedData.Data(), scheme));
    return Try(request.WriteString(signature.Data())) || TryMore();
}

}  // namespace

void AuthenticateUser(const TSshConnectionParameters& parameters, SshTransport& transport, std::span<const std::byte> sessionId) {
    Login(parameters, transport, sessionId).Run();
}
