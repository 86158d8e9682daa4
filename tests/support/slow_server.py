#!/usr/bin/env python3
"""Servers and networks that keep a client waiting. Prints the port, then serves until it is killed.

  relay HOST PORT   passes everything on to a real server. Stopped with SIGSTOP it is a network that has fallen silent.
                    A statement with "FLOOD x" is answered as by the next one
  narrow HOST PORT  the same for a server that gets 8 MB a second
  flood CODE        sends one kind of message on and on, without a pause
  bytes             sends a message that never ends, a byte at a time
  notices           has notices for the client, but never a session
  passwords         asks for the password again and again
"""
import socket
import sys
import threading
import time

MESSAGES = {
    "bytes": b"",
    "notices": b"N\0\0\0\x0dSNOTICE\0\0",
    "passwords": b"R\0\0\0\x0c\0\0\0\5salt",
}

FLOODS = {
    b"N": b"SNOTICE\0C00000\0Mhello\0\0",
    b"A": b"\0\0\0\1x\0y\0",
    b"C": b"SELECT 1\0",
    b"G": b"\0\0\0",
    b"R": b"\0\0\0\5salt",
}


def flood(client, code):
    """Whatever the client says is not listened to, but read."""
    threading.Thread(target=drain, args=(client,), daemon=True).start()
    message = code + (len(FLOODS[code]) + 4).to_bytes(4, "big") + FLOODS[code]
    while True:
        client.sendall(message * 5000)


def drain(client):
    try:
        while client.recv(65536):
            pass
    except OSError:
        pass


def pump(source, target, delay=0):
    try:
        while data := source.recv(65536):
            time.sleep(len(data) * delay)
            if b"FLOOD " in data:
                flood(source, data.partition(b"FLOOD ")[2][:1])
            target.sendall(data)
        target.shutdown(socket.SHUT_WR)
    except OSError:
        pass


def serve(client, mode, *server):
    if mode in ("relay", "narrow"):
        remote = socket.create_connection((server[0], int(server[1])))
        threading.Thread(target=pump, args=(remote, client), daemon=True).start()
        return pump(client, remote, 1 / 8e6 if mode == "narrow" else 0)
    try:
        if mode == "flood":
            flood(client, server[0].encode())
        if mode == "bytes":
            client.sendall(b"N\0\0\xff\xff")
        while True:
            client.sendall(MESSAGES[mode] or b"x")
            time.sleep(0.2)
    except OSError:
        pass


listener = socket.create_server(("127.0.0.1", 0))
print(listener.getsockname()[1], flush=True)
while True:
    threading.Thread(target=serve, args=(listener.accept()[0], *sys.argv[1:]), daemon=True).start()
