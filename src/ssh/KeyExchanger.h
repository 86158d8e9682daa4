#pragma once

#include "crypto/asymmetric/DiffieHellman.h"
#include "crypto/curve/EcCryptography.h"
#include "ssh/SshTransport.h"
#include "ssh/SshTypes.h"

// One key exchange of SSH-2 (RFC 4253, 4419, 5656, 8731): agrees on algorithms, checks who the server is and renews the keys of
// both directions. The thread that receives hands in the messages.
class TKeyExchanger {
public:
    // Without a session identifier it is the first exchange of the connection.
    TKeyExchanger(const TSshConnectionParameters& parameters, TQsSSHConnectionInfo info, SshTransport& transport,
                  Bytes sessionId = {});

    // The client begins. Without it the server has: its KEXINIT is then the first message.
    void Start();
    // The next message of the exchange; true when it was the last one. Raises EQsError, after which the connection is of no use.
    bool ProcessMessage(std::span<const std::byte> message);

    const Bytes& SessionId() const { return sessionId_; }  // the hash of the first exchange
    const TQsKey& ServerKey() const { return serverKey_; }
    const TQsSSHConnectionInfo& Info() const { return info_; }  // what it was told, with what has been agreed on

private:
    enum class Step { Init, Group, Reply, NewKeys };
    struct Method;

    void ChooseAlgorithms(std::span<const std::byte> kexInit);
    void SendFirstMessage();
    void TakeGroup(std::span<const std::byte> message);
    void TakeReply(std::span<const std::byte> message);
    void CheckHostKey(std::span<const std::byte> keyBlob, std::span<const std::byte> signatureBlob);
    void CheckTrust();
    SshKeySource Keys(std::string_view letters) const;

    const TSshConnectionParameters& parameters_;
    TQsSSHConnectionInfo info_;
    SshTransport& transport_;
    Bytes sessionId_;

    Step step_ = Step::Init;
    bool serverBegan_ = true;
    const std::string hostKeyNames_;
    Bytes clientInit_, serverInit_;  // the two KEXINIT messages
    const Method* method_ = nullptr;
    TBigInteger groupP_, groupG_;  // of a group exchange
    std::optional<DiffieHellman> diffieHellman_;
    const TQsCustomECCryptography* curve_ = nullptr;
    TQsECKeyPair keyPair_;

    SecretBytes secret_;  // K, as it enters the hashes
    Bytes hash_;          // H
    TQsKey serverKey_;
};
