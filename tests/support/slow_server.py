#!/usr/bin/env python3
"""Servers and networks that keep a client waiting. Prints the port, then serves until it is killed.

  relay HOST PORT   passes everything on to a real server. Stopped with SIGSTOP it is a network that has fallen silent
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


def pump(source, target):
    try:
        while data := source.recv(65536):
            target.sendall(data)
        target.shutdown(socket.SHUT_WR)
    except OSError:
        pass


def serve(client, mode, *server):
    if mode == "relay":
        remote = socket.create_connection((server[0], int(server[1])))
        threading.Thread(target=pump, args=(remote, client), daemon=True).start()
        return pump(client, remote)
    try:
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
