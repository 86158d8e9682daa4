#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "crypto/Algorithms.h"
#include "pki/AlgorithmOids.h"
#include "pki/Key.h"
#include "runtime/EventHandler.h"
#include "runtime/SecretText.h"
#include "runtime/Text.h"
#include "ssh/SshNames.h"

// What connections, channels and the client of SSH have in common.

// Calls a handler of the program, which may replace itself or destroy its owner. What it raises harms nobody else.
template <class Handler, class... Args> void Notify(Handler handler, const Args&... args) noexcept {
    try {
        if (handler) handler(args...);
    } catch (...) {
    }
}

enum class TQsSSHAuthentication : std::uint8_t { atPublicKey, atPassword, atKeyboardInteractive };

// Algorithms in the order of preference, each once. As a text, their names in SSH with commas between.
template <class T, std::string_view (*ToName)(T), T (*FromName)(std::string_view)> class TQsSSHAlgorithms
    : public std::vector<T> {
public:
    using std::vector<T>::vector;

    std::string GetAsString() const {
        std::string names;
        for (T algorithm : *this) AddToList(names, ToName(algorithm), ",");
        return names;
    }
    // Several names may stand for one algorithm. An unknown one raises EQsError.
    void SetAsString(std::string_view names) {
        TQsSSHAlgorithms read;
        for (std::string_view name : SplitText(names, ",")) {
            if (Trim(name).empty()) continue;
            const T algorithm = FromName(Trim(name));
            if (std::ranges::find(read, algorithm) == read.end()) read.push_back(algorithm);
        }
        *this = std::move(read);
    }
};

using TQsSSHCiphers = TQsSSHAlgorithms<TQsSymmetricAlgorithm, CipherToSSHName, SSHNameToCipher>;
using TQsSSHHMacAlgorithms = TQsSSHAlgorithms<TQsHMACAlgorithm, HMACToSSHName, SSHNameToHMAC>;
using TQsSSHKeyExchangeAlgorithms = TQsSSHAlgorithms<TQsKeyExchangeAlgorithm, KeyExchangeToSSHName, SSHNameToKeyExchange>;
// Servers are offered the signatures of these instead: HostKeyAlgorithmNames.
using TQsSSHHostKeyAlgorithms =
    TQsSSHAlgorithms<TQsAsymmetricAlgorithm, PublicKeyAlgorithmToSSHName, SSHNameToPublicKeyAlgorithm>;

// The terminal of a shell.
struct TQsTerminalInfo {
    std::uint32_t Cols = 80;
    std::uint32_t Rows = 25;
    std::uint32_t Width = 640;  // in pixels, as Height
    std::uint32_t Height = 480;
    std::string TerminalType = "vt100";  // empty: none
};

// A channel that the server opens.
struct TChannelRequest {
    std::string Host;  // where its data go to here
    int Port = 0;
    std::uint32_t RemoteChannel = 0;
    std::uint32_t WindowSize = 0;
    std::uint32_t MaxPacketSize = 0;
    std::function<void(const std::exception& error)> OnError;  // of whoever has asked the server to listen
};

// What both sides have settled on.
struct TQsSSHConnectionInfo {
    std::string ServerVersion;  // how the server has introduced itself
    std::string HostKeyAlgorithm;
    TQsKeyExchangeAlgorithm KeyExchange{};
    TQsSymmetricAlgorithm CipherClient{}, CipherServer{};  // of what the client sends, and the server
    TQsHMACAlgorithm HMACClient{}, HMACServer{};
};

// Options that name the same key.
inline bool operator==(const TQsKey& a, const TQsKey& b) {
    if (!a.IsReady() || !b.IsReady()) return a.IsReady() == b.IsReady();
    return a.GetIsPrivate() == b.GetIsPrivate() && a.EqualsPublic(b);
}

// Everything that one SSH connection is made with.
struct TSshConnectionParameters {
    std::string ClientVersion = "SSH-2.0-Nolvex_10.5";

    TQsSSHKeyExchangeAlgorithms KeyExchangeAlgorithms{
        TQsKeyExchangeAlgorithm::keCurve25519Sha256, TQsKeyExchangeAlgorithm::keECDHSha2Nistp521,
        TQsKeyExchangeAlgorithm::keECDHSha2Nistp384, TQsKeyExchangeAlgorithm::keECDHSha2Nistp256,
        TQsKeyExchangeAlgorithm::keDHExchSha256,     TQsKeyExchangeAlgorithm::keDHGroup16Sha512,
        TQsKeyExchangeAlgorithm::keDHGroup18Sha512,  TQsKeyExchangeAlgorithm::keDHGroup14Sha256};
    TQsSSHHostKeyAlgorithms HostKeyAlgorithms{TQsAsymmetricAlgorithm::aaRSA, TQsAsymmetricAlgorithm::aaEC};
    TQsSSHCiphers CiphersClient{TQsSymmetricAlgorithm::saAES256_ctr, TQsSymmetricAlgorithm::saAES192_ctr,
                                TQsSymmetricAlgorithm::saAES128_ctr, TQsSymmetricAlgorithm::saAES256_gcm,
                                TQsSymmetricAlgorithm::saAES128_gcm, TQsSymmetricAlgorithm::saChacha20Poly1305};
    TQsSSHCiphers CiphersServer = CiphersClient;  // of what the server sends
    TQsSSHHMacAlgorithms HMACAlgorithms{TQsHMACAlgorithm::hmacSHA2_256, TQsHMACAlgorithm::hmacSHA2_512};

    TQsSSHAuthentication Authentication = TQsSSHAuthentication::atPassword;
    std::string User;
    SecretBytes Password;
    TQsKey PrivateKey;
    TQsKey HostKey;  // the one the server is known by

    std::uint32_t WindowSize = 1048576;    // what a channel takes before it has been read
    std::uint32_t MaxPacketSize = 131072;  // and in one message
    std::uint64_t RekeyLimit = 0;          // bytes sent until the keys are renewed; 0: only when the server asks
    int ServerAliveInterval = 0;           // seconds between questions whether the server is still there; 0: none
    int ServerAliveCountMax = 3;           // so many may stay without an answer
    int MsgIgnoreRate = 0;                 // percent of the messages that are followed by one without meaning

    // Those about the login are called while connecting, the others on the receiving thread. They may wait for the server, and
    // open and end connections.
    EventHandler<void(const std::string& text)> OnBanner;
    EventHandler<bool(const TQsKey& key)> OnServerKeyValidate;  // about a server key that is not HostKey; without it: refused
    // Without it a single prompt is answered by the password.
    EventHandler<std::vector<SecretText>(const std::string& name, const std::string& instruction,
                                         const std::vector<std::string>& prompts)>
        OnAuthenticationPrompt;
    EventHandler<void()> OnDisconnected;
    EventHandler<void(const std::exception& error)> OnError;
    EventHandler<void(const TChannelRequest& request)> OnAcceptForwardedConnection;

    bool operator==(const TSshConnectionParameters&) const = default;
};
