/*
 * Opens the connection of a plan and brings it to the point where the login can start. The host is
 * checked first, then the transport is opened, and only then is TLS negotiated, as the request for
 * it must be the first thing the server hears. Failures of the transport, of the sockets and of
 * TLS leave here as fatal EPgErrors, so that callers have one kind to handle;
 * NotSupportedException passes unchanged.
 */
#include "pg/protocol/OpenStream.h"

#include "net/Transport.h"
#include "pg/protocol/ErrorResponse.h"
#include "pg/values/PgError.h"

namespace {

constexpr std::int32_t SslRequestCode = 80877103;

void StartTls(TPgSQLNet& net, TSSLMode mode) {
    {
        auto message = net.Message(0);
        net.Out().AppendBE<std::int32_t>(SslRequestCode);
    }
    net.Flush();
    // Peeking leaves the byte in the buffer: an 'E' starts a whole error message, which
    // ReadMessage needs from its first byte, while the answer to the request is a single byte.
    if (net.PeekByte() == 'E') throw EPgError(ReadErrorResponse(net.ReadMessage(), net.Parameters.TextEncoding()));
    if (net.ReadByte() != 'S') {
        if (mode != TSSLMode::smPrefer) throw EPgError(TPgSeverity::sFatal, "SSL connection is not allowed");
        return;
    }
    // Whatever follows the answer in the clear was put there by someone else.
    if (net.HasBuffered()) RaiseUnexpectedResponse();
    net.Vio()->SetIsSecure(true);
}

// Programs for other drivers name the folder where the server has its socket.
void CheckHost(const std::string& host) {
    if (!host.starts_with('/') && !host.starts_with('@')) return;
    throw EPgError(TPgSeverity::sFatal, "Server=" + ShowSetting(host) +
                                            " is a socket of the file system. Only TCP is supported: use Server=localhost, and a"
                                            " user with a password, because logins of the kind \"peer\" need such a socket");
}

}  // namespace

TPgSQLNet OpenStream(const TransportPlan& plan, TSSLMode mode) {
    CheckHost(plan.Host);
    // smAllow begins in the clear just as smDisable does; the other modes ask the server for TLS.
    const bool withTls = mode != TSSLMode::smDisable && mode != TSSLMode::smAllow;
    TPgSQLNet net;
    try {
        net.SetVio(plan.Open(withTls));
        if (withTls) StartTls(net, mode);
    } catch (const EPgError&) {
        throw;
    } catch (const NotSupportedException&) {
        throw;  // trying again would not help
    } catch (const SocketException& error) {
        throw EPgError(TPgSeverity::sFatal, error.ErrorCode, error.what());
    } catch (const EVkError& error) {
        throw EPgError(TPgSeverity::sFatal, error.ErrorCode, error.what());
    } catch (const Exception& error) {
        throw EPgError(TPgSeverity::sFatal, error.what());
    }
    return net;
}
