/*
 * Opens a TLS connection over the stream that a transport plan describes. Connect turns the plan
 * into Settings, which read the certificates and keys and merge the connection's options with
 * those of the program, and hands them to an SSLHandle. The handle passes bytes through as they
 * are until SetIsSecure(true) has done the handshake; from then on they go through the secure
 * connection. The security options point into the Settings, so both are kept alive together. A
 * stop source that the handle owns cancels downloads of revocation lists when it shuts down.
 */
#include "tunnel/SSLIOHandler.h"

#include <algorithm>
#include <cerrno>

#include "crypto/Der.h"
#include "crypto/cipher/AesHardware.h"
#include "http/Fetch.h"
#include "net/Socket.h"
#include "pki/CrlCache.h"
#include "pki/File.h"
#include "pki/KeyFile.h"
#include "pki/TrustStore.h"
#include "runtime/OnFailure.h"
#include "runtime/Text.h"
#include "tls/ClientOptions.h"
#include "tls/SecureConnection.h"
#include "tunnel/SsoStorage.h"

using enum TQsErrorCode;

namespace {

using enum TQsSSLCipherAlgorithm;

// Taken when neither the connection nor the program names suites. The ChaCha20 suites stand last
// here, and UsualSuites moves them to the front where the processor has no instructions for AES.
constexpr TQsSSLCipherAlgorithm defaultSuites[] = {
    caAES_256_GCM_SHA384,
    caAES_128_GCM_SHA256,
    caECDHE_RSA_AES_256_GCM_SHA384,
    caECDHE_RSA_AES_128_GCM_SHA256,
    caECDHE_ECDSA_AES_256_GCM_SHA384,
    caECDHE_ECDSA_AES_128_GCM_SHA256,
    caDHE_RSA_AES_256_GCM_SHA384,
    caDHE_RSA_AES_128_GCM_SHA256,
    caECDHE_RSA_AES_256_CBC_SHA,
    caECDHE_RSA_AES_128_CBC_SHA,
    caECDHE_RSA_AES_256_CBC_SHA384,
    caECDHE_RSA_AES_128_CBC_SHA256,
    caECDHE_RSA_3DES_168_CBC_SHA,
    caECDHE_ECDSA_AES_256_CBC_SHA,
    caECDHE_ECDSA_AES_128_CBC_SHA,
    caECDHE_ECDSA_AES_256_CBC_SHA384,
    caECDHE_ECDSA_AES_128_CBC_SHA256,
    caECDHE_ECDSA_3DES_168_CBC_SHA,
    caDHE_RSA_AES_256_CBC_SHA,
    caDHE_RSA_AES_128_CBC_SHA,
    caDHE_RSA_AES_256_CBC_SHA256,
    caDHE_RSA_AES_128_CBC_SHA256,
    caDHE_RSA_3DES_168_CBC_SHA,
    caRSA_AES_256_GCM_SHA384,
    caRSA_AES_128_GCM_SHA256,
    caRSA_AES_256_CBC_SHA,
    caRSA_AES_128_CBC_SHA,
    caRSA_AES_256_CBC_SHA256,
    caRSA_AES_128_CBC_SHA256,
    caRSA_3DES_168_CBC_SHA,
    caCHACHA20_POLY1305_SHA256,
    caECDHE_RSA_CHACHA20_POLY1305_SHA256,
    caECDHE_ECDSA_CHACHA20_POLY1305_SHA256,
};

// Names divided by commas. Suites without a certificate are only for options that trust any certificate.
std::vector<TQsSSLCipherAlgorithm> ParseSuites(const TSSLOptions& options) {
    std::vector<TQsSSLCipherAlgorithm> suites;
    for (const auto name : SplitText(options.Cipher, ",")) {
        // Empty pieces are skipped, so "A,,B" gives two suites. An empty setting gives an empty
        // list, which Settings take as a sign to use other suites.
        if (Trim(name).empty()) continue;
        const auto suite = TCipherSuites::CipherSuiteByName(Trim(name));
        const auto* info = TCipherSuites::Find(suite);
        // One unknown name fails the whole list instead of being left out.
        if (!info || (info->KeyExchange == TQsSuiteKeyExchange::Anonymous && !options.TrustServerCertificate))
            throw EQsError(seInvalidCipherAlgorithm);
        suites.push_back(suite);
    }
    return suites;
}

std::vector<TQsSSLCipherAlgorithm> UsualSuites() {
    std::vector suites(std::begin(defaultSuites), std::end(defaultSuites));
    // Without instructions for AES, ChaCha20 is much faster.
    if (!HasAesInstructions()) {
        // Stable, so the order within the ChaCha20 suites and within the others stays as it is in
        // the table.
        std::ranges::stable_partition(suites, [](auto suite) {
            return TCipherSuites::Find(suite)->Cipher == TCipherSuiteInfo::CipherKind::ChaCha20Poly1305;
        });
    }
    return suites;
}

// With the authorities between it and the root, which the server may not know.
TQsOwnCertificate MakeOwnCertificate(const TQsStorage& storage, TQsCertificate::Ptr certificate, const TQsKey& key) {
    // Counts the own certificate, too. The limit also ends the loop when authorities have signed
    // each other in a circle.
    constexpr std::size_t maxLength = 8;
    std::vector chain{std::move(certificate)};
    while (chain.size() < maxLength) {
        const auto issuers = storage.FindBySubject(chain.back()->GetIssuerName());
        // Several authorities can have the same name, so the signature decides. Self-issued ones
        // are passed over, which ends the chain below the root: with a leaf, an intermediate and a
        // root in the storage it holds the first two.
        const auto issuer = std::ranges::find_if(
            issuers, [&](const auto& other) { return !other->GetIsSelfIssued() && chain.back()->IsSignedBy(other->GetKey()); });
        if (issuer == issuers.end()) break;
        chain.push_back(*issuer);
    }
    return {std::move(chain), key};
}

// All that have a key: the server says whose certificates it takes.
std::vector<TQsOwnCertificate> FindOwnCertificates(const TQsStorage& storage) {
    std::vector<TQsOwnCertificate> found;
    // Certificates without a private key are not offered themselves, but MakeOwnCertificate can
    // still use them as links of a chain.
    for (const auto& certificate : storage.GetCertificates())
        if (const auto key = storage.FindPrivateKeyOf(certificate->GetKey()))
            found.push_back(MakeOwnCertificate(storage, certificate, *key));
    return found;
}

std::vector<TQsOwnCertificate> ReadWallet(const std::string& location) {
    TSsoFileStorage wallet;
    wallet.SetWalletLocation(location);
    return FindOwnCertificates(wallet);
}

std::optional<TQsOwnCertificate> FindOwnCertificate(const TQsStorage& storage, const std::string& name) {
    const auto certificate = storage.FindCertificate(name);
    // A name that is not there is no error here, while a certificate without its key is one.
    if (!certificate) return std::nullopt;
    const auto key = storage.FindPrivateKeyOf(certificate->GetKey());
    if (!key) throw EQsError(seCertificateMustBePrivate);
    return MakeOwnCertificate(storage, certificate, *key);
}

TQsKey ReadOwnKey(const TSSLOptions& options) {
    if (!options.Key.empty()) return ImportKeyFromFile(options.Key, options.KeyPassword);
    try {
        // Without a file for the key, the key is expected in the same file as the certificate.
        return ImportKeyFromFile(options.Cert, options.KeyPassword);
    } catch (const EQsError& error) {
        if (error.ErrorCode != seWrongDataFormat) throw;
        throw EQsError(seCertificateMustBePrivate);  // there is nothing but certificates
    }
}

TQsOwnCertificate ReadOwnCertificate(const TSSLOptions& options) {
    CheckFileName(options.Cert, "SSL Cert");
    CheckFileName(options.Key, "SSL Key");
    TQsOwnCertificate own{TQsCertificate::ImportAllFromFile(options.Cert), ReadOwnKey(options)};
    own.CheckKey();
    return own;
}

// The attributes of a name in any order; "ST=" and "S=" are the same.
std::vector<std::string> SplitExpectedName(std::string_view name) {
    std::vector<std::string> parts;
    for (const auto piece : SplitText(name, ",")) {
        std::string part(Trim(piece));
        if (const auto state = part.find("ST="); state != std::string::npos) part.replace(state, 3, "S=");
        parts.push_back(std::move(part));
    }
    // Sorting both sides makes the order irrelevant: "ST=Utah, CN=db" becomes "CN=db", "S=Utah",
    // and so does "CN=db, S=Utah".
    std::ranges::sort(parts);
    return parts;
}

bool HasExpectedName(const TQsCertificate& certificate, std::string_view expected) {
    // The encoded name is a sequence of parts. Each part is wrapped in a sequence of its own, so
    // that it can be decoded as a complete name with a single part.
    std::vector<std::string> parts;
    // Each part by itself: a value may look like several.
    for (auto names = DerReader(certificate.GetSubjectName().Encode()).Enter(); !names.AtEnd();)
        parts.push_back(TQsDistinguishedName::Decode(Der(DerTag::Sequence, names.ReadElement())).GetText());
    std::ranges::sort(parts);
    // The lists must agree as a whole: a part that is missing or extra on either side makes the
    // names differ, and so does upper or lower case.
    return parts == SplitExpectedName(expected);
}

// Whom a connection trusts, together with what the program's own storage knows.
class AnchorsWithStorage final : public TrustAnchors {
public:
    // Both are kept by reference and must outlive this object.
    AnchorsWithStorage(const TrustAnchors& anchors, const TQsSSLClientOptions& options) : anchors_(anchors), options_(options) {}

    std::vector<TQsCertificate::Ptr> FindBySubject(const TQsDistinguishedName& subject) const override {
        auto found = anchors_.FindBySubject(subject);
        // The storage adds to the other anchors and never replaces them. Its revocation lists are
        // used whether or not its certificates are trusted.
        if (options_.TrustStorageCertificates)
            std::ranges::copy(options_.Storage->FindBySubject(subject), std::back_inserter(found));
        return found;
    }
    std::vector<TQsCRL::Ptr> GetCRLs() const override {
        return options_.DisableCRLValidation ? std::vector<TQsCRL::Ptr>() : options_.Storage->GetCRLs();
    }

private:
    const TrustAnchors& anchors_;
    const TQsSSLClientOptions& options_;
};

// The options of a connection in the words of TLS, with everything that they refer to.
struct Settings {
    // What has to be looked up during a handshake ends with the connection.
    Settings(const TransportPlan& plan, std::stop_token end) : program_(plan.Handlers.TlsOptions) {
        using enum TQsSSLProtocol;
        const TSSLOptions& options = plan.SSLOptions;
        CheckFileName(options.CA, "SSL CA Cert");
        // Holds only without options of the program, which bring their own protocols.
        Security.Protocols = {spTls1, spTls11, spTls12};
        Security.CipherSuites = ParseSuites(options);
        Security.DisableInsertEmptyFragment = true;
        Security.UseSecureSessionResumption = options.UseSecureSessionResumption;
        if (!options.Cert.empty()) Security.OwnCertificate = ReadOwnCertificate(options);
        if (!options.WalletPath.empty()) Security.ClientCertificates = ReadWallet(options.WalletPath);
        Security.ServerName = options.ServerName;
        Security.AnnouncedName = plan.Host;  // some providers find the database by it

        auto& rules = Security.Certificates;
        rules.IgnoreServerCertificateConstraints = options.IgnoreServerCertificateConstraints;
        // Naming a CA file turns this on as well, as a CA certificate from the storage does in
        // ApplyStorage.
        rules.IgnoreServerCertificateInsecurity = options.IgnoreServerCertificateInsecurity || !options.CA.empty();
        rules.IgnoreServerCertificateValidity = options.IgnoreServerCertificateValidity;
        rules.TrustSelfSignedCertificate = options.TrustSelfSignedCertificate;
        rules.TrustServerCertificate = options.TrustServerCertificate;
        // The rules get a plain pointer to a member, so Settings must stay where they were built.
        // Connect makes them in place on the heap.
        if (!options.CA.empty()) rules.Anchors = &authorities_.emplace(TQsCertificate::ImportAllFromFile(options.CA));
        // Fetching a list may take as long as any wait of the connection, and no longer than the caller has time.
        rules.Chain.ObtainCRL = [timeout = plan.Timeout, proxy = plan.ProxyOptions, end](const auto& url, const auto& issuer) {
            // Runs during a handshake, perhaps long after the constructor has returned. That is
            // why the timeout, the proxy and the stop token are captured as copies and not through
            // the plan.
            return SharedCrlCache().Obtain(url, issuer, [&](const std::string& address) {
                // The time starts anew with each download. When the rest is negative, Fetch gets
                // its default limits instead of a number of milliseconds.
                const int left = AfterSeconds(timeout).Left();
                return Fetch(address, left < 0 ? FetchLimits{} : FetchLimits{.Milliseconds = left}, proxy, end);
            });
        };
        if (!options.ServerCertDN.empty()) {
            // A wrong name does not throw here; it joins the other errors of the chain, whose
            // first certificate is the server's.
            rules.OnCertificateValidation = [expected = options.ServerCertDN](auto chain, auto& errors) {
                if (!HasExpectedName(*chain.front(), expected)) errors.Insert(TQsCertificateStatus::csInvalidSubjectName);
            };
        }
        // Has to follow everything above, since it wraps the two callbacks and the anchors that
        // were set there.
        if (program_) ApplyProgramOptions(!options.WalletPath.empty());
        // The last choice: suites of the connection come first, then those of the program, then
        // the usual ones.
        if (Security.CipherSuites.empty()) Security.CipherSuites = UsualSuites();
    }

    TQsSecurityOptions Security;

private:
    void ApplyProgramOptions(bool hasWallet) {
        Security.Protocols = program_->Protocols;
        // Unlike the protocols, suites that the connection names win over the program's.
        if (Security.CipherSuites.empty()) Security.CipherSuites = program_->CipherSuites;
        Security.Compression = program_->Compression;
        Security.NamedGroups = program_->NamedGroups;
        Security.KeyShareGroups = program_->KeyShareGroups;
        Security.MinDHEKeyLength = program_->MinDHEKeyLength;
        Security.ClientHelloExtensions = program_->ClientHelloExtensions;
        // Can only switch it off; otherwise the default mode of the security options stays.
        if (!program_->UseExtendedMasterSecret) Security.ExtendedMasterSecretMode = TQsExtendedMasterSecretMode::emsmDisable;
        Security.UseSecureRenegotiation = program_->UseSecureRenegotiation;
        Security.UseSignatureAlgorithmsExtension = program_->UseSignatureAlgorithmsExtension;
        Security.UseClientInitiatedRenegotiation = program_->UseClientInitiatedRenegotiation;
        Security.DisableInsertEmptyFragment = program_->DisableInsertEmptyFragment;
        Security.OnCertificateRequest = program_->OnCertificateRequest;
        // With a wallet the storage is left out entirely: its certificates, its authorities and
        // its revocation lists.
        if (!hasWallet) ApplyStorage();

        auto& rules = Security.Certificates;
        // The earlier function is moved into the new one before the assignment replaces it. The
        // program is asked first, and the download follows only if the program has no list and
        // allows loading over HTTP. With neither, the result is null.
        rules.Chain.ObtainCRL = [program = program_, download = std::move(rules.Chain.ObtainCRL)](const auto& url,
                                                                                                  const auto& issuer) {
            const auto list = program->OnObtainCRL ? program->OnObtainCRL(url, issuer) : nullptr;
            return list || !program->AllowLoadCRLByHttp ? list : download(url, issuer);
        };
        // Comes after the wrapping, so it turns off the program's own callback along with the
        // download.
        if (program_->DisableCRLValidation) rules.Chain.ObtainCRL = nullptr;
        if (program_->OnServerCertificateValidation) {
            // The check of the name runs first, so the program's callback already finds its result
            // among the errors. The function is empty when no name was expected, hence the test.
            rules.OnCertificateValidation = [program = program_, checkName = std::move(rules.OnCertificateValidation)](
                                                auto chain, auto& errors) {
                if (checkName) checkName(chain, errors);
                program->OnServerCertificateValidation(chain, errors);
            };
        }
    }

    // Files that the connection names step back behind certificates of the storage.
    void ApplyStorage() {
        const auto& storage = program_->Storage;
        const std::string &own = program_->ClientCertificateName, &authority = program_->CACertificateName;
        if (!storage) {
            // No storage is fine as long as no option depends on one.
            if (!own.empty() || !authority.empty() || program_->TrustStorageCertificates) throw EQsError(seStorageNoSet);
            return;
        }
        if (!own.empty()) {
            // Takes the place of a certificate read from a file, even if the storage has none of
            // that name: then the connection has no own certificate.
            Security.OwnCertificate = FindOwnCertificate(*storage, own);
        } else if (Security.ClientCertificates.empty()) {
            Security.ClientCertificates = FindOwnCertificates(*storage);
        }
        auto& rules = Security.Certificates;
        if (!authority.empty()) {  // one that is not there never means all those of this machine
            const auto found = storage->FindCertificate(authority);
            // If nothing was found, the span has length 0 and the set is empty. The pointer to it
            // is still not null, so the step below does not turn to the store of the machine. A
            // set read from a CA file is replaced.
            rules.Anchors = &authorities_.emplace(std::span(&found, found ? 1 : 0));
            rules.IgnoreServerCertificateInsecurity = true;
        }
        // Last, because it wraps the anchors chosen so far: the authority from the storage, or
        // else the CA file, or else what this machine trusts.
        rules.Anchors = &withStorage_.emplace(rules.Anchors ? *rules.Anchors : SystemTrustStore(), *program_);
    }

    // withStorage_ refers to the two members before it, so it is declared last and destroyed
    // first.
    const std::shared_ptr<const TQsSSLClientOptions> program_;
    std::optional<CertificateSet> authorities_;
    std::optional<AnchorsWithStorage> withStorage_;
};

// Streams have one code for all that took too long, and who reads an error knows the settings.
template <class Action> auto WithUsualErrors(Action action) {
    try {
        return action();
    } catch (const SocketException& failure) {
        // Only this one code is translated; every other socket error goes on unchanged.
        if (failure.ErrorCode != TSecureConnection::ReadingTimedOut) throw;
        throw SocketException(failure.what(), EAGAIN);
    } catch (const EQsError& failure) {
        if (failure.ErrorCode != seCertNotTrusted) throw;
        // The code stays the same, so callers that test for it still work; only the text grows.
        throw EQsError(seCertNotTrusted,
                       std::string(failure.what()) +
                           ". Set SSL CA Cert to the file of its authority; for Http Url, this machine must trust it");
    }
}

class SSLHandle final : public TVkIOHandle {
public:
    // Does not start the handshake: a new handle is unencrypted until SetIsSecure(true).
    SSLHandle(std::unique_ptr<TVkVio> stream, std::shared_ptr<const TQsSecurityOptions> options, const TransportPlan& plan,
              std::stop_source end)
        : end_(std::move(end)),
          stream_(std::move(stream)),
          secure_(*stream_, std::move(options), plan.SessionInfo),
          program_(plan.Handlers.TlsOptions) {}
    ~SSLHandle() override { SSLHandle::Shutdown(); }

    // The destructor calls this too, so it can run twice for one handle.
    void Shutdown() override {
        // A process that was forked off has only a copy of the session. A farewell from there
        // would end the connection for the parent, so it leaves that out and just lets the stream
        // shut down.
        if (!forkMark_.Inherited()) end_.request_stop();
        if (isSecure_ && !forkMark_.Inherited()) {
            // One second, so that a peer that no longer reads cannot hold up the end for long.
            stream_->SetSendTimeout(1);  // for the farewell
            secure_.Shutdown();
        }
        stream_->Shutdown();
    }

    std::size_t ReadNoWait(std::span<std::byte> to) override {
        // An empty buffer must not reach the code below, where a count of 0 means that the peer
        // has ended the connection.
        if (to.empty()) return 0;
        if (!isSecure_) return Checked(stream_->ReadNoWait(to));
        const std::size_t count = WithUsualErrors([&] { return secure_.Receive(to); });
        // The peer has ended the encrypted data. Usually the stream is closed at once; a program
        // that wants it left open gets an error instead if more data follows the end.
        if (count == 0 && program_) {
            if (!program_->DisableCloseSocketOnShutdownAlert) {
                stream_->Shutdown();
            } else if (secure_.HasDataAfterEnd()) {
                throw EQsError(seDataSentAfterShutdown);
            }
        }
        return count;
    }
    std::size_t Write(std::span<const std::byte> from) override {
        if (!isSecure_) return Checked(stream_->Write(from));
        secure_.Send(from);
        // Send gives no count, so a failure shows only as an exception.
        return from.size();
    }
    bool WaitForData(int milliseconds) override {
        return isSecure_ ? secure_.WaitForData(milliseconds) : stream_->WaitForData(milliseconds);
    }
    int GetTimeout() const override { return stream_->GetReceiveTimeout(); }
    void SetTimeout(int seconds) override { stream_->SetReceiveTimeout(seconds); }
    void SetSendTimeout(int seconds) override { stream_->SetSendTimeout(seconds); }

    // Once encrypted, a connection stays so.
    void SetIsSecure(bool secure) override {
        // Asking for the present state again does nothing, so there is no second handshake.
        if (secure == isSecure_) return;
        if (!secure) throw EQsError(seInvalidOperation);
        const OnFailure ending([this] { stream_->Shutdown(); });  // what comes next is not for everybody's eyes
        WithUsualErrors([&] { secure_.Handshake(); });
        // Set only after success. A Shutdown during the handshake therefore skips the farewell and
        // goes straight to the stream.
        isSecure_ = true;
    }
    bool GetIsSecure() const override { return isSecure_; }
    std::shared_ptr<const TQsSSLSessionInfo> GetSessionInfo() const override {
        return isSecure_ ? std::make_shared<const TQsSSLSessionInfo>(secure_.GetSessionInfo()) : nullptr;
    }
    std::shared_ptr<Socket> GetSocket() const override { return stream_->GetSocket(); }
    void Renegotiate() override {
        if (!isSecure_) throw EQsError(seConnectionNotSecure);
        WithUsualErrors([&] { secure_.Renegotiate(); });
    }

private:
    std::size_t Checked(std::size_t count) const {
        // A count of 0 can be the end of the data or a failure; the error code of the stream tells
        // which, and only a failure raises.
        if (count == 0 && stream_->LastErrorCode() != 0) stream_->RaiseLastError("");
        return count;
    }

    const ForkMark forkMark_;
    std::stop_source end_;
    // Declared before secure_, which works on it by reference: it is made earlier and destroyed
    // later.
    const std::unique_ptr<TVkVio> stream_;
    TSecureConnection secure_;
    const std::shared_ptr<const TQsSSLClientOptions> program_;
    std::atomic<bool> isSecure_ = false;
};

}  // namespace

std::unique_ptr<TVkIOHandle> TSSLIOHandler::Connect(const TransportPlan& plan, std::stop_token stop) {
    // Behind an SSH server the host may be empty; a direct connection needs one.
    if (plan.Host.empty() && !plan.SSHOptions.Enabled) throw EQsError(seWrongHostname);
    if (plan.Port == 0) throw EQsError(seWrongPort);
    // Separate from `stop`, which is for the opening of the stream: this one lasts as long as the
    // handle.
    std::stop_source end;
    // Made before the stream is opened, so a wrong file or option fails without any contact with
    // the server.
    const auto settings = std::make_shared<const Settings>(plan, end.get_token());
    // This pointer leads to the security options but owns the whole Settings. The anchors that the
    // options point to thus live as long as the handle uses them.
    return std::make_unique<SSLHandle>(plan.Open(false, stop),
                                       std::shared_ptr<const TQsSecurityOptions>(settings, &settings->Security), plan, end);
}
