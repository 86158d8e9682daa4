#!/usr/bin/env python3
"""A tunnel script on a web server: carries a database connection in HTTP requests.

    http_tunnel.py [CERTIFICATE KEY]     with a certificate it speaks HTTPS

Prints its port; ends with its standard input. The driver's source says what the actions mean. The path says how the script
behaves, as words with "-" between them:

  slow         gives each reply late and byte by byte, the longer ones in pieces
  short        never waits for data: "OK:" and nothing
  serial       one request at a time for each tunnel, apart from the first
  login        asks for the user me with the password secret
  moved        sends the client on to the same address without this word
  elsewhere    the same at another host, which wants no login
  endless      never ends a reply
  NAME.N.HOW   the request number N for the action NAME (r, w, s, l) goes wrong, after its work was done:
               gone (no reply), cutN (N bytes of the reply), 502, 303 (to the same address),
               error ("ER:broken"), odd (something else)

/log answers with the actions of all requests; /connections with the number of HTTP connections.
"""
import base64
import collections
import http.server
import secrets
import select
import socket
import socketserver
import ssl
import sys
import threading
import time
import urllib.parse

tunnels = {}
log = []
connections = []


class Tunnel:
    def __init__(self, target):
        self.server = socket.create_connection(target)
        self.server.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        self.number = secrets.randbelow(1 << 31)  # One that nobody has from before this script was started again.
        self.reading = threading.Lock()
        self.serial = threading.Lock()
        self.counts = collections.Counter()

    def has_data(self, seconds):
        return bool(select.select([self.server], [], [], seconds)[0])

    def read(self, patience):
        with self.reading:
            if not self.has_data(patience):
                return b"OK:"
            data = self.server.recv(1000000)
            return b"OK:" + data if data else b"ER:"


class Handler(http.server.BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"
    disable_nagle_algorithm = True

    def setup(self):
        super().setup()
        connections.append(self)

    def log_message(self, *_):
        pass

    def do_GET(self):
        body = self.rfile.read(int(self.headers.get("Content-Length", 0)))
        path, _, query = self.path.partition("?")
        if path in ("/log", "/connections"):
            return self.reply(" ".join(log).encode() if path == "/log" else b"%d" % len(connections))
        self.modes = path.strip("/").split("-")
        for word, host in ("moved", ""), ("elsewhere", "http://localhost:%d" % self.server.server_address[1]):
            if word in self.modes:
                return self.redirect(302, host + self.path.replace(word, "guest" if host else "here"))
        if "guest" in self.modes and "Authorization" in self.headers:
            return self.reply(b"whose login is this?", 400)
        if "login" in self.modes:
            if self.headers.get("Authorization") != "Basic " + base64.b64encode(b"me:secret").decode():
                return self.reply(b"no", 401)
        query = dict(urllib.parse.parse_qsl(query))
        action = query["a"]
        log.append(action)
        if action in "ct":
            return self.reply(getattr(self, "open" if action == "c" else "tell")(query))
        tunnel = tunnels.get(int(query["port"]))
        if not tunnel:
            return self.reply(b"ER:no such tunnel")
        tunnel.counts[action] += 1
        number = tunnel.counts[action]
        if "serial" in self.modes:
            with tunnel.serial:
                data = self.act(tunnel, action, body)
        else:
            data = self.act(tunnel, action, body)
        for mode in self.modes:
            if mode.startswith("%s.%d." % (action, number)):
                return self.fail(mode.split(".")[2], data)
        self.reply(data)

    do_POST = do_GET

    def open(self, query):
        try:
            tunnel = Tunnel((query["s"], int(query["p"])))
        except OSError as error:
            return b"ER:" + str(error).encode()
        tunnels[tunnel.number] = tunnel
        tunnels[query["id"]] = tunnel
        return b"OK:"

    def tell(self, query):
        tunnel = tunnels.get(query["id"])
        return b"OK:%d\n%d\n" % (tunnel.number, 3 if "idle" in self.modes else 60) if tunnel else b"ER:not yet"

    def act(self, tunnel, action, body):
        if action == "r":
            return tunnel.read(0 if "short" in self.modes else 2)
        if action == "w":
            try:
                tunnel.server.sendall(body)
            except OSError as error:
                return b"ER:" + str(error).encode()
        if action == "s" and not tunnel.has_data(1):
            return b"ER:"
        if action == "x":
            tunnel.server.shutdown(socket.SHUT_RDWR)
        return b"OK:"

    def fail(self, how, data):
        self.close_connection = True
        if how.startswith("cut"):
            self.send_response(200)
            self.send_header("Content-Length", len(data))
            self.send_header("Connection", "close")
            self.end_headers()
            self.wfile.write(data[:int(how[3:])])
        elif how == "502":
            self.reply(b"bad gateway", 502)
        elif how == "303":
            self.redirect(303, self.path)
        elif how in ("error", "odd"):
            self.reply(b"ER:broken" if how == "error" else b"<html>")

    def redirect(self, status, address):
        self.send_response(status)
        self.send_header("Location", address)
        self.send_header("Content-Length", 0)
        self.end_headers()

    def reply(self, data, status=200):
        self.send_response(status)
        if "endless" in getattr(self, "modes", ()):
            self.end_headers()
            while True:  # until the client goes
                self.wfile.write(data)
                data = b"1" * 1000000
        if "slow" not in getattr(self, "modes", ()):
            self.send_header("Content-Length", len(data))
            self.end_headers()
            return self.wfile.write(data)
        self.send_header("Transfer-Encoding", "chunked")
        self.end_headers()
        time.sleep(0.01)
        while data:
            piece = data[:1 if len(data) < 100 else len(data) // 2]
            data = data[len(piece):]
            for part in (b"%x\r" % len(piece), b"\n", piece, b"\r", b"\n"):
                self.wfile.write(part)
        self.wfile.write(b"0\r\n\r\n")


class Server(socketserver.ThreadingTCPServer):
    daemon_threads = True
    request_queue_size = 50

    def handle_error(self, *_):
        pass  # Clients may go when they like.


with Server(("127.0.0.1", 0), Handler) as server:
    if len(sys.argv) > 1:
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(*sys.argv[1:])
        server.socket = context.wrap_socket(server.socket, server_side=True, do_handshake_on_connect=False)
    threading.Thread(target=server.serve_forever, daemon=True).start()
    print(server.server_address[1], flush=True)
    sys.stdin.read()
