"""Puts a server two milliseconds away: one for each direction.

    far_server.py HOST PORT

prints the port where it listens, then serves until it is killed."""
import queue
import socket
import sys
import threading
import time

DELAY = 0.001


def carry(source, target):
    """What is on its way does not hold up what comes behind it."""
    waiting = queue.SimpleQueue()
    threading.Thread(target=deliver, args=(waiting, target), daemon=True).start()
    data = True
    while data:
        try:
            data = source.recv(1 << 20)
        except OSError:
            data = b""
        waiting.put((time.perf_counter() + DELAY, data))


def deliver(waiting, target):
    data = True
    while data:
        arrival, data = waiting.get()
        time.sleep(max(0, arrival - time.perf_counter()))
        try:
            target.sendall(data) if data else target.shutdown(socket.SHUT_WR)
        except OSError:
            return


def main():
    with socket.create_server(("127.0.0.1", 0)) as listener:
        print(listener.getsockname()[1], flush=True)
        while True:
            client = listener.accept()[0]
            server = socket.create_connection(sys.argv[1:])
            for source, target in (client, server), (server, client):
                source.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
                threading.Thread(target=carry, args=(source, target), daemon=True).start()


if __name__ == "__main__":
    main()
