#!/usr/bin/env python3
"""A stand-in for a server that speaks only protocol 2.0, which today's servers have given up.

Prints its port and serves until its input ends. The user's name chooses how the login goes: trust, password, crypt or
md5; the password is "secretpw". It understands a few texts, see `answer`; any other query returns itself as its one row.
"""
import hashlib
import struct
import threading

from protocol20 import row, serve

PASSWORD = b"secretpw"
CRYPTED = b"abLZt3uEKpz7w"  # crypt(3) of the password with the salt "ab"
MD5_SALT = b"\x01\x02\xfe\xff"
KEY = struct.pack("!ii", 4711, -42)  # process and secret

canceled = threading.Event()
settings = {b"client_encoding": b"LATIN1", b"DateStyle": b"ISO, MDY", b"server_version": b"8.4.22",
            b"standard_conforming_strings": b"off"}


def md5(data):
    return hashlib.md5(data).hexdigest().encode()


def columns(*names):
    return b"T" + struct.pack("!h", len(names)) + b"".join(name + b"\0" + struct.pack("!ihi", 25, -1, -1) for name in names)


class Session:
    def __init__(self, connection):
        self.connection = connection
        self.file = connection.makefile("rb")
        self.copied = b""

    def serve(self):
        size, code = struct.unpack("!ii", self.file.read(8))
        if code == 80877102:
            if self.file.read(8) == KEY:
                canceled.set()
            return self.connection.close()
        startup = self.file.read(size - 8)
        if (size, code, len(startup)) != (296, 2 << 16, 288):
            return self.send(b"EFATAL:  unsupported startup packet\n\0")
        user = startup[64:96].rstrip(b"\0")
        if not self.log_in(user):
            self.send(b"EFATAL:  password authentication failed\n\0")
            return self.connection.close()
        self.send(b"R\0\0\0\0" + b"K" + KEY + b"Z")
        while True:
            code = self.file.read(1)
            if code in (b"", b"X"):
                return self.connection.close()
            if code == b"Q":
                self.query(self.read_text())
            elif code == b"F":
                self.call_function()
            else:
                self.send(b"EFATAL:  what is " + code + b"?\n\0")
                return self.connection.close()

    def send(self, data):
        for start in range(0, len(data), 7):  # no message comes in one piece
            self.connection.sendall(data[start:start + 7])

    def read_text(self):
        return b"".join(iter(lambda: self.file.read(1), b"\0"))

    def log_in(self, user):
        question, answer = {
            b"trust": (None, None),
            b"password": (b"R\0\0\0\3", PASSWORD),
            b"crypt": (b"R\0\0\0\4ab", CRYPTED),
            b"md5": (b"R\0\0\0\5" + MD5_SALT, b"md5" + md5(md5(PASSWORD + user) + MD5_SALT)),
        }[user]
        if not question:
            return True
        self.send(question)
        size = struct.unpack("!i", self.file.read(4))[0]
        return self.file.read(size - 4) == answer + b"\0"

    def query(self, text):
        if not text:
            return self.send(b"I\0Z")
        for statement in text.split(b"\n;"):
            reply = self.answer(statement)
            self.send(reply)
            if reply.startswith(b"E"):
                break
        self.send(b"Z")

    def answer(self, text):
        if b"pg_settings" in text:
            return columns(b"name", b"setting") + b"".join(row(*item) for item in settings.items()) + b"CSELECT\0"
        if text.startswith(b"SET client_encoding TO "):
            settings[b"client_encoding"] = text.split()[-1]
            return b"CSET\0"
        if b"pg_prepared_statements" in text:
            return columns(b"parameter_types") + row(b"{25,25,17}") + b"CSELECT\0"
        if text.split()[0] in (b"BEGIN", b"COMMIT", b"ROLLBACK", b"PREPARE", b"DEALLOCATE"):
            return b"C" + text.split()[0] + b"\0"
        if text == b"fail":
            return b"NNOTICE:  it will fail: now\n\0EERROR:  it failed: as told\n\0"
        if text == b"nulls":
            return (b"Pblank\0" + columns(*(b"%d" % i for i in range(9))) + row(b"1", None, b"", None, None, None, None, b"8", b"9")
                    + row(*[None] * 9) + b"CSELECT\0")
        if text == b"listen":
            return b"CLISTEN\0" + b"A" + struct.pack("!i", 99) + b"channel\0"
        if text == b"sleep":
            canceled.wait()
            return b"EERROR:  canceling statement due to user request\n\0"
        if text.startswith(b"COPY") and text.endswith(b"STDOUT"):
            return b"H" + self.copied + b"\\.\nCCOPY\0"
        if text.startswith(b"COPY"):
            self.send(b"G")
            lines = list(iter(self.file.readline, b"\\.\n"))
            self.copied = b"".join(lines)
            return b"CCOPY\0"
        return columns(b"text") + row(text) + b"CSELECT\0"

    def call_function(self):
        self.read_text()
        function, count = struct.unpack("!ii", self.file.read(8))
        values = []
        for _ in range(count):
            size = struct.unpack("!i", self.file.read(4))[0]
            values.append(self.file.read(size) if size >= 0 else None)
        if function != 1:
            return self.send(b"V0Z")
        self.send(b"VG" + struct.pack("!i", len(values[0])) + values[0] + b"0Z")


serve(Session)
