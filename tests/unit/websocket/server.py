"""A WebSocket server of the websockets package, in the clear and over TLS, and one that breaks the rules. Prints their ports.
The argument is where the certificate of the server, for "localhost", is to be written."""

import asyncio
import logging
import ssl
import subprocess
import sys
from urllib.parse import parse_qs, urlsplit

from websockets.frames import Opcode
from websockets.legacy.framing import Frame
from websockets.legacy.handshake import build_response
from websockets.legacy.server import serve


ends = []


async def handle(socket):
    action = socket.path[1:]
    if action == "echo":
        async for message in socket:
            await socket.send(message)
    elif action == "headers":
        await socket.send(["%s: %s\n" % header for header in socket.request_headers.raw_items()])
    elif action == "pings":  # before, between and behind the fragments of a message
        async def pieces():
            for piece in ("one ", "two ", "three"):
                await (await socket.ping(piece))
                yield piece
        await socket.send(pieces())
        await socket.close(4321, "enough")
    elif action == "leave":  # without a reason, as browsers do it
        socket.transport.write(b"\x88\0")
        await socket.wait_closed()
        ends.append(socket.close_code)
    elif action == "ends":  # how those connections have ended
        await socket.send(str(ends))
    elif action == "idle":  # soon takes nothing more
        await asyncio.sleep(60)
    elif action == "drop":
        await socket.recv()
        socket.transport.abort()


async def misbehave(reader, writer):
    """Answers the handshake with what the address says, then sends the bytes of `then`, those of `answer` to the first frame,
    and no answer to anything else. With `report`, each frame that comes is described to the client, after `late` seconds; with
    `flood`, these bytes follow without end; with `trickle`, so many seconds pass before each byte of the handshake."""
    head = (await reader.readuntil(b"\r\n\r\n")).decode().split("\r\n")
    options = {name: values[0] for name, values in parse_qs(urlsplit(head[0].split()[1]).query).items()}
    headers = {name.lower(): value for name, value in (line.split(": ", 1) for line in head[1:] if line)}
    answer = {}
    build_response(answer, headers["sec-websocket-key"])
    answer.update((name, value) for name, value in options.items() if "-" in name or name in ("Upgrade", "Location"))
    text = "HTTP/1.1 %s\r\n" % options.get("status", "101 Switching Protocols")
    text += "".join("%s: %s\r\n" % header for header in answer.items() if header[1] != "none")
    for character in text if "trickle" in options else "":
        writer.write(character.encode())
        await asyncio.sleep(float(options["trickle"]))
    writer.write(text.encode() + b"\r\n" + bytes.fromhex(options.get("then", "")))
    if "answer" in options:
        await Frame.read(reader.readexactly, mask=True)
        writer.write(bytes.fromhex(options["answer"]))
    await asyncio.sleep(float(options.get("late", 0)))
    while "report" in options:
        frame = await Frame.read(reader.readexactly, mask=True)
        Frame(True, Opcode.TEXT, b"%d %d %d" % (frame.opcode, frame.fin, len(frame.data))).write(writer.write, mask=False)
    if "flood" in options:
        while not writer.is_closing():
            writer.write(bytes.fromhex(options["flood"]) * 10000)
            await writer.drain()
    await reader.read()
    writer.close()


def make_tls(certificate):
    subprocess.run(["openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-keyout", certificate + ".key", "-out", certificate,
                    "-subj", "/CN=localhost", "-addext", "subjectAltName=DNS:localhost"], check=True, stderr=subprocess.DEVNULL)
    context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    context.load_cert_chain(certificate, certificate + ".key")
    return context


async def main():
    options = {"subprotocols": ["chat"], "compression": None, "max_size": None}
    servers = [await serve(handle, "127.0.0.1", 0, **options),
               await serve(handle, "127.0.0.1", 0, ssl=make_tls(sys.argv[1]), **options),
               await asyncio.start_server(misbehave, "127.0.0.1", 0)]
    print(*(server.sockets[0].getsockname()[1] for server in servers), flush=True)
    await asyncio.get_running_loop().run_in_executor(None, sys.stdin.read)


logging.disable()  # clients go away without a word here
asyncio.run(main())
