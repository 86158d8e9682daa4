"""Speaks TLS 1.2 for a PostgreSQL server, and begins a new handshake after every so many bytes of its answers.

    tls_terminator.py SERVER_PORT CERTIFICATE KEY BYTES

Prints the port that it listens on.
"""

import ctypes
import select
import socket
import sys

SET_MODE_OFF, AUTO_RETRY = 78, 4
SET_MAX_VERSION, TLS_1_2 = 124, 0x0303
PEM = 1

ssl = ctypes.CDLL("libssl.so.3")
ssl.TLS_server_method.restype = ssl.SSL_CTX_new.restype = ssl.SSL_new.restype = ctypes.c_void_p


def serve(client, server, session, limit):
    client.recv(8)  # asks for TLS
    client.sendall(b"S")
    ssl.SSL_set_fd(session, client.fileno())
    if ssl.SSL_accept(session) != 1:
        return
    data = ctypes.create_string_buffer(16384)
    sent = 0
    while True:
        if ssl.SSL_pending(session) or client in select.select([client, server], [], [])[0]:
            count = ssl.SSL_read(session, data, len(data))
            if count > 0:
                server.sendall(data.raw[:count])
            elif ssl.SSL_get_error(session, count) != 2:  # which wants more to read
                return
            continue
        answer = server.recv(16384)
        if not answer or ssl.SSL_write(session, answer, len(answer)) <= 0:
            return
        sent += len(answer)
        if sent >= limit:
            sent = 0
            ssl.SSL_renegotiate(session)
            ssl.SSL_do_handshake(session)  # asks for it, and goes on


def main(port, certificate, key, limit):
    context = ctypes.c_void_p(ssl.SSL_CTX_new(ctypes.c_void_p(ssl.TLS_server_method())))
    ssl.SSL_CTX_ctrl(context, SET_MODE_OFF, ctypes.c_long(AUTO_RETRY), None)
    ssl.SSL_CTX_ctrl(context, SET_MAX_VERSION, ctypes.c_long(TLS_1_2), None)
    ssl.SSL_CTX_set_session_id_context(context, b"pg", 2)
    if not (ssl.SSL_CTX_use_certificate_chain_file(context, certificate.encode()) == 1
            and ssl.SSL_CTX_use_PrivateKey_file(context, key.encode(), PEM) == 1):
        sys.exit("cannot read the certificate or its key")
    with socket.create_server(("127.0.0.1", 0)) as listener:
        print(listener.getsockname()[1], flush=True)
        while True:
            client, _ = listener.accept()
            with client, socket.create_connection(("127.0.0.1", port)) as server:
                session = ctypes.c_void_p(ssl.SSL_new(context))
                serve(client, server, session, limit)
                ssl.SSL_free(session)


main(int(sys.argv[1]), sys.argv[2], sys.argv[3], int(sys.argv[4]))
