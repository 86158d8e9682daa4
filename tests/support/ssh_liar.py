#!/usr/bin/python3
"""A server that does what no SSH server should.

    ssh_liar.py greeting HEX             sends these bytes to whoever connects, and listens
    ssh_liar.py exchange METHOD HEX...   begins a key exchange by that method, and answers each message of it by the next of these
    ssh_liar.py flip N PORT              relays to the server on that port, with one bit of its Nth byte changed
    ssh_liar.py stall N PORT             relays to the server on that port, and takes no more than N bytes for it
    ssh_liar.py swap N PORT              relays to the server on that port, with a message that means nothing before its Nth one,
                                         and without the first one that is encrypted

prints its port and runs until its input ends.
"""
import asyncio
import math
import socket
import struct
import sys


async def greet(greeting, reader, writer):
    writer.write(greeting)
    while await reader.read(65536):
        pass
    writer.close()


def packet(message):
    padding = 8 - (len(message) + 5) % 8 + 8
    return struct.pack(">IB", 1 + len(message) + padding, padding) + message + bytes(padding)


async def exchange(method, answers, reader, writer):
    lists = (method, "ssh-rsa", "aes256-ctr", "aes256-ctr", "hmac-sha2-256", "hmac-sha2-256", "none", "none", "", "")
    names = b"".join(struct.pack(">I", len(names)) + names.encode() for names in lists)
    writer.write(b"SSH-2.0-peer\r\n" + packet(b"\x14" + bytes(16) + names + bytes(5)))
    await reader.readline()
    await reader.readexactly(int.from_bytes(await reader.readexactly(4), "big"))
    for answer in answers:
        await reader.readexactly(int.from_bytes(await reader.readexactly(4), "big"))
        writer.write(packet(answer))
    await reader.read()
    writer.close()


async def relay(port, client_reader, client_writer, flip=-1, stall=math.inf):
    server_reader, server_writer = await asyncio.open_connection("127.0.0.1", port)

    async def copy(reader, writer, flip=-1, stall=math.inf):
        while data := bytearray(await reader.read(65536)):
            if 0 <= flip < len(data):
                data[flip] ^= 1
            flip -= len(data)
            writer.write(data)
            stall -= len(data)
            if stall < 0:
                await asyncio.Event().wait()
        writer.close()
    await asyncio.gather(copy(client_reader, server_writer, stall=stall), copy(server_reader, client_writer, flip),
                         return_exceptions=True)


NEW_KEYS = 21


async def pass_clear(reader, writer, added=-1):
    """Relays what is not encrypted yet."""
    writer.write(await reader.readline())
    message = None
    while message != NEW_KEYS:
        if added == 0:
            writer.write(packet(b"\2" + bytes(4)))
        added -= 1
        data = await reader.readexactly(4)
        data += await reader.readexactly(int.from_bytes(data, "big"))
        message = data[5]
        writer.write(data)


async def swap(added, port, client_reader, client_writer):
    server_reader, server_writer = await asyncio.open_connection("127.0.0.1", port)
    await asyncio.gather(pass_clear(client_reader, server_writer), pass_clear(server_reader, client_writer, added))
    await server_reader.read(65536)  # It tells its extensions before the client says anything more.

    async def copy(reader, writer):
        while data := await reader.read(65536):
            writer.write(data)
        writer.close()
    await asyncio.gather(copy(client_reader, server_writer), copy(server_reader, client_writer), return_exceptions=True)


def behaviour(kind, *arguments):
    if kind == "greeting":
        return lambda *streams: greet(bytes.fromhex(arguments[0]), *streams)
    if kind == "exchange":
        answers = [bytes.fromhex(answer) for answer in arguments[1:]]
        return lambda *streams: exchange(arguments[0], answers, *streams)
    if kind == "swap":
        return lambda *streams: swap(int(arguments[0]), int(arguments[1]), *streams)
    return lambda *streams: relay(int(arguments[1]), *streams, **{kind: int(arguments[0])})


async def main(arguments):
    listener = socket.socket()
    if arguments[0] == "stall":
        listener.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 4096)  # Nor does the system take much.
    listener.bind(("127.0.0.1", 0))
    server = await asyncio.start_server(behaviour(*arguments), sock=listener)
    print(server.sockets[0].getsockname()[1], flush=True)
    await asyncio.get_running_loop().run_in_executor(None, sys.stdin.read)


if __name__ == "__main__":
    asyncio.run(main(sys.argv[1:]))
