"""What the peers that speak protocol 2.0 have in common."""
import socket
import struct
import sys
import threading


def row(*values):
    """A data row. None is NULL."""
    bits = "".join("0" if value is None else "1" for value in values)
    bits += "0" * (-len(bits) % 8)
    data = b"".join(struct.pack("!i", len(value) + 4) + value for value in values if value is not None)
    return b"D" + bytes(int(bits[i:i + 8], 2) for i in range(0, len(bits), 8)) + data


def serve(session):
    """Prints a port and serves each client by a session of its own, until the input of the program ends."""
    listener = socket.create_server(("127.0.0.1", 0))

    def accept():
        while True:
            client = listener.accept()[0]
            client.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
            threading.Thread(target=session(client).serve, daemon=True).start()

    print(listener.getsockname()[1], flush=True)
    threading.Thread(target=accept, daemon=True).start()
    sys.stdin.read()
