#!/usr/bin/env python3
"""A scripted peer: accepts one connection on loopback and carries out its arguments in order.

Prints the port first, then one line of hex for each `recv`.
  send:HEX        sends these bytes at once
  trickle:HEX     sends them one by one
  drip:COUNT      sends COUNT bytes (0, 1, 2... modulo 251) in pieces of growing size
  recv:COUNT      receives exactly that many bytes and prints them
  answer:COUNT    receives COUNT bytes and sends each piece back before it reads on
  sleep:SECONDS   waits
  line            waits for a line of its standard input
  end             ends its sending, and may still receive
  reset           ends the connection with a reset; otherwise it is closed in the end
  full            instead of all this: never accepts, with a full queue of connections
"""
import select
import socket
import struct
import sys
import time


def receive(connection, count):
    data = b""
    while len(data) < count:
        piece = connection.recv(count - len(data))
        if not piece:
            break
        data += piece
    return data


def trickle(connection, data):
    for byte in data:
        connection.sendall(bytes([byte]))
        time.sleep(0.0002)


def drip(connection, count):
    data = bytes(i % 251 for i in range(count))
    at, size = 0, 1
    while at < count:
        connection.sendall(data[at:at + size])
        at += size
        size = size * 2 if size < 4096 else 1
        time.sleep(0.0002)


def answer(connection, count):
    while count:
        piece = connection.recv(min(count, 65536))
        if not piece:
            break
        connection.sendall(piece)
        count -= len(piece)


def main(actions):
    full = actions == ["full"]
    listener = socket.create_server(("127.0.0.1", 0), backlog=0 if full else 1)
    listeners = [listener]
    try:  # Whom somebody else takes to "localhost" may come to either address.
        listeners.append(socket.create_server(("::1", listener.getsockname()[1]), family=socket.AF_INET6))
    except OSError:  # A machine without IPv6.
        pass
    if full:
        waiting = []
        for _ in range(4):
            waiting.append(socket.socket())
            waiting[-1].setblocking(False)
            waiting[-1].connect_ex(listener.getsockname())
        time.sleep(0.1)
    print(listener.getsockname()[1], flush=True)
    if full:
        sys.stdin.read()
        return
    connection, _ = select.select(listeners, [], [])[0][0].accept()
    connection.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
    for action in actions:
        name, _, value = action.partition(":")
        if name == "send":
            connection.sendall(bytes.fromhex(value))
        elif name == "trickle":
            trickle(connection, bytes.fromhex(value))
        elif name == "drip":
            drip(connection, int(value))
        elif name == "recv":
            print(receive(connection, int(value)).hex(), flush=True)
        elif name == "answer":
            answer(connection, int(value))
        elif name == "sleep":
            time.sleep(float(value))
        elif name == "line":
            sys.stdin.readline()
        elif name == "end":
            connection.shutdown(socket.SHUT_WR)
        elif name == "reset":
            connection.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
        else:
            sys.exit(f"unknown action {action}")
    connection.close()


main(sys.argv[1:])
