"""A pooler that lends each transaction the first free session of the server, and knows nothing of settings.

    plain_pooler.py USER SESSIONS

USER logs in without a password. Clients are told at the login what the server has told the first session, its process number
included. Prints the port and ends with its standard input.
"""
import os
import queue
import select
import socket
import struct
import sys
import threading


def read(stream):
    """The code of the next message, and the whole of it."""
    data = b""
    while len(data) < 5 or len(data) < 1 + struct.unpack_from("!i", data, 1)[0]:
        size = 5 if len(data) < 5 else 1 + struct.unpack_from("!i", data, 1)[0]
        part = stream.recv(size - len(data))
        if not part:
            raise EOFError
        data += part
    return data[:1], data


def log_in(user):
    """A new session, and all that the server says until it is ready."""
    session = socket.create_connection((os.environ["PGHOST"], os.environ["PGPORT"]))
    session.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
    startup = b"".join(text.encode() + b"\0" for text in ("user", user, "database", os.environ["PGDATABASE"], ""))
    session.sendall(struct.pack("!ii", len(startup) + 8, 3 << 16) + startup)
    greeting = [read(session)]
    while greeting[-1][0] != b"Z":
        greeting.append(read(session))
    return session, b"".join(message for _, message in greeting)


def lend(client, session, message):
    """Runs one transaction, which begins with this message."""
    requests = 0
    while True:
        requests += message[:1] in (b"S", b"Q")
        session.sendall(message)
        while client not in select.select([client, session], [], [])[0]:
            code, answer = read(session)
            client.sendall(answer)
            requests -= code == b"Z"
            if code == b"Z" and requests == 0 and answer[-1:] == b"I":
                return
        message = read(client)[1]


def serve(client, sessions, greeting):
    client.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
    client.recv(65536)
    client.sendall(greeting)
    code, message = read(client)
    while code != b"X":
        number, session = sessions.get()
        lend(client, session, message)
        sessions.put((number, session))
        code, message = read(client)


def main():
    opened = [log_in(sys.argv[1]) for _ in range(int(sys.argv[2]))]
    sessions = queue.PriorityQueue()
    for number, (session, _) in enumerate(opened):
        sessions.put((number, session))
    listener = socket.create_server(("127.0.0.1", 0))
    print(listener.getsockname()[1], flush=True)
    threading.Thread(target=lambda: (sys.stdin.read(), os._exit(0)), daemon=True).start()
    while True:
        threading.Thread(target=serve, args=(listener.accept()[0], sessions, opened[0][1]), daemon=True).start()


if __name__ == "__main__":
    main()
