#include "ssh/KeyExchanger.h"

#include "crypto/CipherFactory.h"
#include "crypto/QsError.h"
#include "crypto/SshData.h"
#include "crypto/math/DHGroupPrimes.h"
#include "pki/SshKey.h"
#include "ssh/SshMessages.h"

using enum TQsErrorCode;

// What tells one method from another.
struct TKeyExchanger::Method {
    enum class Family { Curve, FixedGroup, GroupExchange };

    TQsKeyExchangeAlgorithm Algorithm;
    Family Kind;
    TQsHashAlgorithm Hash;
    TQsECName Curve{};
    std::size_t GroupBits = 0;

    static const Method& Of(TQsKeyExchangeAlgorithm algorithm) {
        using enum TQsKeyExchangeAlgorithm;
        using enum Family;
        using enum TQsHashAlgorithm;
        static constexpr Method methods[] = {
            {keCurve25519Sha256, Family::Curve, haSHA2_256, TQsECName::x25519},
            {keECDHSha2Nistp521, Family::Curve, haSHA2_512, TQsECName::secp521r1},
            {keECDHSha2Nistp384, Family::Curve, haSHA2_384, TQsECName::secp384r1},
            {keECDHSha2Nistp256, Family::Curve, haSHA2_256, TQsECName::secp256r1},
            {keDHExchSha256, GroupExchange, haSHA2_256},
            {keDHGroup16Sha512, FixedGroup, haSHA2_512, {}, 4096},
            {keDHGroup18Sha512, FixedGroup, haSHA2_512, {}, 8192},
            {keDHGroup14Sha256, FixedGroup, haSHA2_256, {}, 2048},
            {keDHGroup14Sha1, FixedGroup, haSHA1, {}, 2048},
            {keDHGroup1Sha1, FixedGroup, haSHA1, {}, 1024},
            {keDHExchSha1, GroupExchange, haSHA1},
        };
        return *std::ranges::find(methods, algorithm, &Method::Algorithm);
    }
};

namespace {

// The bits of the groups that we ask for.
constexpr std::uint32_t leastGroup = 1024, bestGroup = 2048, greatestGroup = 8192;

// Of a secret exponent: twice the strength of what it protects is enough.
std::size_t SecretBits(std::size_t groupBits, bool isFixed) { return isFixed || groupBits < 2048 ? 512 : 1024; }

// The first name of ours that the server knows, too.
std::string ChooseAlgorithm(const std::string& ours, std::string_view theirs, TQsErrorCode error) {
    for (std::string_view name : SplitText(ours, ","))
        for (std::string_view other : SplitText(theirs, ","))
            if (EqualsNoCase(name, other)) return std::string(name);
    throw EQsError(error, std::string(QsErrorMessage(error)) + " (" + ours + " <-> " + std::string(theirs) + ")");
}

// The signatures that we take of a server. Those of the key that it is known by come first: a server has keys of several kinds.
std::string HostKeyNames(const TSshConnectionParameters& parameters) {
    std::string names;
    for (const auto algorithm : parameters.HostKeyAlgorithms) AddToList(names, HostKeyAlgorithmNames(algorithm), ",");
    if (!parameters.HostKey.IsReady()) return names;
    const auto kind = parameters.HostKey.GetAlgorithm();
    const TEcKey* ec = parameters.HostKey.GetEC();
    const std::string known = ec ? PublicKeyToSSHName(kind, ec->Curve) : std::string();
    std::string first, others;
    for (std::string_view name : SplitText(names, ",")) {
        const bool fits = ec ? name == known : SSHNameToPublicKeyAlgorithm(name) == kind;
        (fits ? first : others).append(name).append(",");
    }
    const std::string ordered = first + others;
    return ordered.substr(0, ordered.size() - 1);
}

// Names in the list of methods that are none. The server is asked to tell which signatures it takes (RFC 8308), and in the first
// exchange for a strict one: see SshTransport::BeStrict.
constexpr std::string_view wantsExtensions = "ext-info-c", isStrictClient = "kex-strict-c-v00@openssh.com",
                           isStrictServer = "kex-strict-s-v00@openssh.com";

TSSHDataReader Expect(std::span<const std::byte> message, std::uint8_t number) {
    TSSHDataReader reader(message);
    if (reader.ReadByte() != number) throw EQsError(seUnexpectedPacketType);
    return reader;
}

}  // namespace

TKeyExchanger::TKeyExchanger(const TSshConnectionParameters& parameters, TQsSSHConnectionInfo info, SshTransport& transport,
                             Bytes sessionId)
    : parameters_(parameters),
      info_(std::move(info)),
      transport_(transport),
      sessionId_(std::move(sessionId)),
      hostKeyNames_(HostKeyNames(parameters)) {}

void TKeyExchanger::Start() {
    serverBegan_ = false;
    std::byte cookie[16];
    DefaultRandom().Random(cookie);
    TSSHDataStream init(SSH_MSG_KEXINIT);
    init.WriteBytes(cookie);
    const auto writeNames = [&init](const std::string& names, TQsErrorCode error) {
        if (names.empty()) throw EQsError(error);
        init.WriteString(names);
    };
    if (parameters_.KeyExchangeAlgorithms.empty()) throw EQsError(seVerifyKeyExAlgFailed);
    std::string methods = parameters_.KeyExchangeAlgorithms.GetAsString();
    AddToList(methods, wantsExtensions, ",");
    if (sessionId_.empty()) AddToList(methods, isStrictClient, ",");
    init.WriteString(methods);
    writeNames(hostKeyNames_, seVerifyHostKeyFailed);
    writeNames(parameters_.CiphersClient.GetAsString(), seVerifyEncAlgFailed);
    writeNames(parameters_.CiphersServer.GetAsString(), seVerifyEncAlgFailed);
    for (int direction = 0; direction < 2; ++direction)
        writeNames(parameters_.HMACAlgorithms.GetAsString(), seVerifyMacAlgFailed);
    for (int direction = 0; direction < 2; ++direction) init.WriteString("none");  // compression
    for (int direction = 0; direction < 2; ++direction) init.WriteString("");      // languages
    init.WriteBoolean(false).WriteUInt32(0);
    clientInit_ = init.ToBytes();
    transport_.StartKeyExchange(clientInit_);
}

bool TKeyExchanger::ProcessMessage(std::span<const std::byte> message) {
    switch (step_) {
        case Step::Init:
            if (clientInit_.empty()) {
                Start();
                serverBegan_ = true;
            }
            ChooseAlgorithms(message);
            SendFirstMessage();
            break;
        case Step::Group:
            TakeGroup(message);
            break;
        case Step::Reply:
            TakeReply(message);
            transport_.SendNewKeys(MakeProtection(info_.CipherClient, info_.HMACClient, Keys("ACE")));
            step_ = Step::NewKeys;
            break;
        case Step::NewKeys:
            Expect(message, SSH_MSG_NEWKEYS).Finish();
            transport_.SetIncomingProtection(MakeProtection(info_.CipherServer, info_.HMACServer, Keys("BDF")));
            return true;
    }
    return false;
}

void TKeyExchanger::ChooseAlgorithms(std::span<const std::byte> kexInit) {
    serverInit_.assign(kexInit.begin(), kexInit.end());
    TSSHDataReader reader = Expect(kexInit, SSH_MSG_KEXINIT);
    reader.ReadBytes(16);
    const auto choose = [&reader](const std::string& ours, TQsErrorCode error) {
        return ChooseAlgorithm(ours, reader.ReadText(), error);
    };
    const auto methods = reader.ReadText();
    if (sessionId_.empty() && std::ranges::count(SplitText(methods, ","), isStrictServer) > 0) transport_.BeStrict();
    info_.KeyExchange = SSHNameToKeyExchange(
        ChooseAlgorithm(parameters_.KeyExchangeAlgorithms.GetAsString(), methods, seInvalidKeyExchangeAlgorithm));
    info_.HostKeyAlgorithm = choose(hostKeyNames_, seVerifyHostKeyFailed);
    info_.CipherClient = SSHNameToCipher(choose(parameters_.CiphersClient.GetAsString(), seVerifyEncAlgFailed));
    info_.CipherServer = SSHNameToCipher(choose(parameters_.CiphersServer.GetAsString(), seVerifyEncAlgFailed));
    // A cipher that authenticates by itself needs no MAC, so a server may know none of ours.
    const auto chooseMac = [&](TQsSymmetricAlgorithm cipher) {
        if (!AuthenticatesItself(cipher))
            return SSHNameToHMAC(choose(parameters_.HMACAlgorithms.GetAsString(), seVerifyMacAlgFailed));
        reader.ReadString();
        return TQsHMACAlgorithm{};
    };
    info_.HMACClient = chooseMac(info_.CipherClient);
    info_.HMACServer = chooseMac(info_.CipherServer);
    for (int direction = 0; direction < 2; ++direction) choose("none", seVerifyCompressAlgFailed);
    for (int direction = 0; direction < 2; ++direction) reader.ReadString();  // languages
    const bool hasGuessed = reader.ReadBoolean();
    reader.ReadUInt32();
    reader.Finish();
    if (hasGuessed) throw EQsError(seInvalidMessage);
    method_ = &Method::Of(info_.KeyExchange);
}

void TKeyExchanger::SendFirstMessage() {
    TSSHDataStream message;
    step_ = Step::Reply;
    switch (method_->Kind) {
        case Method::Family::Curve:
            curve_ = &GetECCryptography(method_->Curve);
            keyPair_ = curve_->GenerateKeyPair();
            message.WriteByte(SSH_MSG_KEX_ECDH_INIT).WriteString(keyPair_.PublicPoint);
            break;
        case Method::Family::FixedGroup:
            diffieHellman_.emplace(ModpPrime(method_->GroupBits), 2, SecretBits(method_->GroupBits, true));
            message.WriteByte(SSH_MSG_KEXDH_INIT).WriteBigInteger(diffieHellman_->PublicValue());
            break;
        case Method::Family::GroupExchange:
            message.WriteByte(SSH_MSG_KEX_DH_GEX_REQUEST);
            message.WriteUInt32(leastGroup).WriteUInt32(bestGroup).WriteUInt32(greatestGroup);
            step_ = Step::Group;
            break;
    }
    transport_.SendAtOnce(message.Data());
}

void TKeyExchanger::TakeGroup(std::span<const std::byte> message) {
    TSSHDataReader reader = Expect(message, SSH_MSG_KEX_DH_GEX_GROUP);
    groupP_ = reader.ReadMPInt();
    groupG_ = reader.ReadMPInt();
    reader.Finish();
    // A short group keeps no secret, an even modulus makes no group, and a very long one only keeps us busy.
    const std::size_t bits = groupP_.BitCount();
    if (bits < leastGroup || bits > greatestGroup || !groupP_.IsOdd() || groupG_ < 2 || groupG_ > groupP_ - 2)
        throw EQsError(seIllegalKeyShareParameters);
    diffieHellman_.emplace(groupP_, groupG_, SecretBits(bits, false));
    transport_.SendAtOnce(TSSHDataStream(SSH_MSG_KEX_DH_GEX_INIT).WriteBigInteger(diffieHellman_->PublicValue()).Data());
    step_ = Step::Reply;
}

void TKeyExchanger::TakeReply(std::span<const std::byte> message) {
    const bool isGroupExchange = method_->Kind == Method::Family::GroupExchange;
    TSSHDataReader reader = Expect(message, isGroupExchange ? SSH_MSG_KEX_DH_GEX_REPLY : SSH_MSG_KEXDH_REPLY);
    const auto keyBlob = reader.ReadString();

    TSSHDataStream hashed;
    for (const std::string* version : {&parameters_.ClientVersion, &std::as_const(info_).ServerVersion})
        hashed.WriteString(*version);
    hashed.WriteString(clientInit_).WriteString(serverInit_).WriteString(keyBlob);
    if (isGroupExchange) {
        hashed.WriteUInt32(leastGroup).WriteUInt32(bestGroup).WriteUInt32(greatestGroup);
        hashed.WriteBigInteger(groupP_).WriteBigInteger(groupG_);
    }
    if (curve_) {
        const auto serverPoint = reader.ReadString();
        hashed.WriteString(keyPair_.PublicPoint).WriteString(serverPoint);
        secret_ = curve_->ComputeSharedSecret(keyPair_.PrivateValue, serverPoint);
    } else {
        const TBigInteger serverValue = reader.ReadMPInt();
        hashed.WriteBigInteger(diffieHellman_->PublicValue()).WriteBigInteger(serverValue);
        try {
            secret_ = diffieHellman_->ComputeSharedSecret(serverValue);
        } catch (const EQsError&) {
            throw EQsError(seServerF_OutOfRange);
        }
    }
    const auto signature = reader.ReadString();
    reader.Finish();

    hashed.WriteMPInt(secret_);
    hash_ = CipherFactory::CreateHash(method_->Hash)->ComputeHash(hashed.Data());
    if (sessionId_.empty()) sessionId_ = hash_;
    CheckHostKey(keyBlob, signature);
    CheckTrust();
}

void TKeyExchanger::CheckHostKey(std::span<const std::byte> keyBlob, std::span<const std::byte> signatureBlob) {
    const auto kindOf = [](std::string_view name) { return SSHNameToPublicKeyAlgorithm(name); };
    const auto kind = kindOf(info_.HostKeyAlgorithm);
    TSSHDataReader reader(signatureBlob);
    const std::string name(reader.ReadText());
    const auto signature = reader.ReadString();
    reader.Finish();
    if (kindOf(TSSHDataReader(keyBlob).ReadText()) != kind || kindOf(name) != kind) throw EQsError(seVerifyHostKeyFailed);
    // Some servers sign in another way than agreed, which is good as long as it was on offer.
    if (name != info_.HostKeyAlgorithm) info_.HostKeyAlgorithm = ChooseAlgorithm(hostKeyNames_, name, seVerifyHostKeyFailed);

    serverKey_ = ImportSSHPublicKeyBlob(keyBlob);
    const TQsSignatureScheme scheme{.Hash = SSHSignatureNameToHash(name), .Form = TQsSignatureForm::Ssh};
    if (!serverKey_.VerifySign(hash_, signature, scheme)) throw EQsError(seHostKeyNotVerifed);
}

// An exchange that the server begins renews the keys of a session whose server has been checked.
void TKeyExchanger::CheckTrust() {
    if (serverBegan_ || (parameters_.HostKey.IsReady() && parameters_.HostKey.EqualsPublic(serverKey_))) return;
    if (!transport_.Ask([&] { return parameters_.OnServerKeyValidate(serverKey_); })) throw EQsError(seHostKeyNotVerifed);
}

// The letters stand for IV, cipher key and MAC key of one direction (RFC 4253, section 7.2).
SshKeySource TKeyExchanger::Keys(std::string_view letters) const {
    return [this, letters](SshKeyPurpose purpose, std::size_t size) {
        TSSHDataStream start;
        start.WriteMPInt(secret_).WriteBytes(hash_);
        const auto hash = CipherFactory::CreateHash(method_->Hash);
        SecretBytes key;
        while (key.size() < size) {
            hash->Initialize();
            hash->TransformBlock(start.Data());
            if (key.empty()) {
                hash->TransformBlock(AsBytes(letters.substr(static_cast<std::size_t>(purpose), 1)));
                hash->TransformBlock(sessionId_);
            } else {
                hash->TransformBlock(key);
            }
            const auto block = hash->TransformFinalBlock();
            key.insert(key.end(), block.begin(), block.end());
        }
        key.resize(size);
        return key;
    };
}
