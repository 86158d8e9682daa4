/*
 * Joins the record layer and a client or server handshake into one engine. Process takes records
 * one by one: application data becomes a view for Take, and everything else goes to the handshake,
 * whose answers wait in the output until Flush. Write turns data into records and stops when a
 * renegotiation begins. Whatever writes records does so under writeLock_, because reader and
 * writers share the output and the handshake. Both directions count records and ask for new keys
 * at RecordsPerKey.
 */
#include "tls/SecureController.h"

#include "tls/ClientHandshakeLayer.h"
#include "tls/ServerHandshakeLayer.h"

using enum TQsAlertDescription;
using enum TQsErrorCode;

namespace {

constexpr std::size_t writePiece = 16 * TRecordLayer::MaxFragment;
// More records without data in a row only keep a reader busy.
constexpr int maxEmptyRecords = 100;

std::unique_ptr<THandshakeLayer> MakeHandshake(const TQsSecurityOptions& options, TRecordLayer& records,
                                               std::shared_ptr<const TQsSSLSessionInfo> resumed) {
    if (options.Protocols.IsEmpty()) throw EQsError(seNormalConnectionIsNotSupported);
    if (options.CipherSuites.empty()) throw EQsError(seInvalidCipherAlgorithm);
    if (options.Compression == TQsCompression::csRequired) throw EQsError(seCompressionNotSupported);
    if (options.ConnectionEnd == TQsSSLConnectionEnd::ceServer) return std::make_unique<TServerHandshakeLayer>(options, records);
    return std::make_unique<TClientHandshakeLayer>(options, records, std::move(resumed));
}

}  // namespace

// The handshake gets references to the options and the records, so both are declared before it and
// outlive it.
TSecureController::TSecureController(std::shared_ptr<const TQsSecurityOptions> options,
                                     std::shared_ptr<const TQsSSLSessionInfo> resumed)
    : options_(std::move(options)), handshake_(MakeHandshake(*options_, records_, std::move(resumed))) {}

void TSecureController::Start() { handshake_->StartHandshake(); }

bool TSecureController::Process() {
    hasAnswer_ = false;
    // The next record waits until Take has emptied the present one, since data_ holds only one
    // view.
    while (data_.empty() && !IsClosedByPeer()) {
        try {
            const auto content = records_.Next();
            if (!content) return false;
            ProcessRecord(*content);
            CheckReadKeys();
        } catch (const EQsAlertError& failure) {
            // Unwinding has already released the lock taken in ProcessRecord or CheckReadKeys, so
            // taking it again cannot block on this same thread.
            std::lock_guard guard(writeLock_);
            handshake_->SendAlert(failure.Alert);
            throw;
        } catch (const EQsError& failure) {
            std::lock_guard guard(writeLock_);
            if (failure.ErrorCode != seFailureAlert)
                handshake_->SendAlert(failure.ErrorCode == seInvalidMessage ? adDecodeError : adIllegalParameter);
            throw;
        }
    }
    return true;
}

void TSecureController::ProcessRecord(const TRecordContent& content) {
    // A handshake is as long as its messages, however small the pieces are in which they come.
    const bool isPiece = IsHandshaking() && !content.Data.empty();
    // Only application data with content resets the count. Handshake pieces with content leave it
    // alone, and any other record adds one: 100 pass, the next one raises.
    if (!content.Data.empty() && content.Type == TQsContentType::ctApplicationData) {
        emptyRecords_ = 0;
    } else if (!isPiece && ++emptyRecords_ > maxEmptyRecords) {
        throw EQsAlertError(adUnexpectedMessage, seUnexpectedPacket);
    }
    if (content.Type != TQsContentType::ctApplicationData) {
        std::lock_guard guard(writeLock_);  // answers never come between the records of other data
        handshake_->ProcessRecord(content);
        // Set even if nothing was written; flushing an empty output does nothing.
        hasAnswer_ = true;
    } else if (IsHandshaking()) {
        throw EQsAlertError(adUnexpectedMessage, seErrorHandshakeProcedure);
    } else {
        data_ = content.Data;
    }
}

bool TSecureController::MayRenewKeys() const {
    return GetSessionInfo().Protocol == TQsSSLProtocol::spTls13 || options_->ConnectionEnd == TQsSSLConnectionEnd::ceServer ||
           options_->UseClientInitiatedRenegotiation;
}

void TSecureController::RenewKeys() {
    if (MayRenewKeys() && !IsRenegotiating()) handshake_->Renegotiate();
}

// The peer is asked for new keys, and has time for as many records again.
void TSecureController::CheckReadKeys() {
    const std::uint64_t count = records_.ReadSequence();
    // Equality makes the request once, not at every later record. With a limit of 1000 it goes out
    // at 1000, and a peer still on the old keys is refused at 2000.
    if (count == options_->RecordsPerKey) {
        std::lock_guard guard(writeLock_);
        RenewKeys();
        hasAnswer_ = true;
    } else if (count / 2 >= options_->RecordsPerKey && MayRenewKeys()) {
        throw EQsAlertError(adUnexpectedMessage, seErrorHandshakeProcedure);
    }
}

std::size_t TSecureController::Take(std::span<std::byte> to) {
    const std::size_t count = std::min(to.size(), data_.size());
    std::copy_n(data_.begin(), count, to.begin());
    data_ = data_.subspan(count);
    return count;
}

std::span<const std::byte> TSecureController::Write(std::span<const std::byte> data, Sink sink) {
    std::lock_guard guard(writeLock_);
    while (!data.empty() && !IsRenegotiating()) {
        const auto piece = data.first(std::min(data.size(), writePiece));
        // One piece makes several records, so the count can jump over the limit. Comparing before
        // and after catches that once: with a limit of 1000, a step from 992 to 1008 renews, and
        // the next piece does not ask again.
        const bool hasFreshKeys = records_.WriteSequence() < options_->RecordsPerKey;
        records_.Write(TQsContentType::ctApplicationData, piece);
        if (hasFreshKeys && records_.WriteSequence() >= options_->RecordsPerKey) RenewKeys();
        FlushLocked(sink);
        data = data.subspan(piece.size());
    }
    return data;
}

void TSecureController::Flush(Sink sink) {
    std::lock_guard guard(writeLock_);
    FlushLocked(sink);
}

// The caller holds writeLock_, so the sink must not call Write or Flush. If it raises, the bytes
// stay in the output.
void TSecureController::FlushLocked(Sink sink) {
    ByteBuffer& output = records_.Output();
    if (output.IsEmpty()) return;
    sink(output.Data());
    output.Clear();
}

void TSecureController::Renegotiate() {
    std::lock_guard guard(writeLock_);
    handshake_->Renegotiate();
}

void TSecureController::Shutdown(Sink sink) {
    // Waiting here could last as long as a writer is stuck in its sink. The reader may hold the
    // lock too, and then the notice is also left out.
    std::unique_lock lock(writeLock_, std::try_to_lock);
    if (!lock) return;
    handshake_->SendCloseNotify();
    FlushLocked(sink);
}
