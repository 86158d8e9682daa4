#!/usr/bin/env python3
"""Speaks protocol 2.0 for the real server of PGHOST and PGPORT, which has given it up.

    protocol20_bridge.py [VERSION]      the version that the server is said to have

Prints its port and serves until its input ends. Roles log in without a password.
"""
import os
import socket
import struct
import sys
import threading

from protocol20 import row, serve

SERVER = os.environ["PGHOST"], int(os.environ["PGPORT"])
VERSION = b"".join(map(os.fsencode, sys.argv[1:]))


def frame(code, body):
    return code + struct.pack("!i", len(body) + 4) + body


class Session:
    def __init__(self, client):
        self.client, self.server = client, socket.create_connection(SERVER)
        self.from_client, self.from_server = client.makefile("rb"), self.server.makefile("rb")
        self.copies = False  # The server waits for data.

    def serve(self):
        size, code = struct.unpack("!ii", self.from_client.read(8))
        startup = self.from_client.read(size - 8)
        if code != 2 << 16:  # a request to cancel
            self.server.sendall(struct.pack("!ii", size, code) + startup)
            self.server.recv(1)
            return self.client.close()
        fields = zip((b"database", b"user", b"options"), struct.unpack_from("64s32s64s", startup))
        body = struct.pack("!i", 3 << 16) + b"".join(k + b"\0" + v.rstrip(b"\0") + b"\0" for k, v in fields) + b"\0"
        self.server.sendall(frame(b"", body))
        threading.Thread(target=self.answer, daemon=True).start()
        while True:
            code = self.from_client.read(1)
            if self.copies:
                line = code if code == b"\n" else code + self.from_client.readline()
                self.copies = line != b"\\.\n"
                self.server.sendall(frame(b"d", line) if self.copies else frame(b"c", b""))
            elif code == b"Q":
                text = b"".join(iter(lambda: self.from_client.read(1), b"\0"))
                self.server.sendall(frame(b"Q", text + b"\0"))
            else:  # the end, or what no server would understand
                return self.server.sendall(frame(b"X", b""))

    def answer(self):
        while True:
            code = self.from_server.read(1)
            if not code:
                return self.client.close()
            body = self.from_server.read(struct.unpack("!i", self.from_server.read(4))[0] - 4)
            if code == b"G":
                self.copies = True
            self.client.sendall(self.translate(code, body))

    def translate(self, code, body):
        if code in b"EN":
            fields = {field[:1]: field[1:] for field in body.split(b"\0")}
            return code + fields[b"S"] + b":  " + fields[b"M"] + b"\n\0"
        if code == b"T":
            columns, rest = b"", body[2:]
            while rest:
                name, rest = rest.split(b"\0", 1)
                columns += name + b"\0" + rest[6:16]
                rest = rest[18:]
            return b"Pblank\0T" + body[:2] + columns
        if code == b"D":
            values = read_row(body)
            return row(*values) if values[0] != b"server_version" else row(values[0], VERSION or values[1])
        if code == b"A":
            return code + body[:body.index(b"\0", 4) + 1]
        return {b"S": b"", b"G": b"G", b"H": b"H", b"d": body, b"c": b"\\.\n", b"I": b"I\0", b"Z": b"Z"}.get(code, code + body)


def read_row(body):
    values, at = [], 2
    while at < len(body):
        size = struct.unpack_from("!i", body, at)[0]
        at += 4
        values.append(body[at:at + size] if size >= 0 else None)
        at += max(size, 0)
    return values


serve(Session)
