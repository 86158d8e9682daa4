#!/usr/bin/env python3
"""A web server for the tests of the HTTP client. Prints its port; ends with its standard input.

  /echo          answers with the request: connection number, request line, headers, an empty line, body
  /log           the request lines that came before
  /raw?HEX       sends these bytes instead of an answer, and then closes the connection
  /trickle?HEX   the same byte by byte
  /endless?HEX   the same again and again
  /early?HEX     sends them without reading the body of the request, and then closes the connection
  /silent        never answers
  /status/N/K    status N to the first K requests of this kind, with the headers of the query, then /echo
  /digest/ALGORITHM[/userhash]   asks me:secret for a digest of each request, then /echo
  CONNECT N.K    as a proxy: refuses the first K requests for this host with status N, then opens the way to itself
  /upgrade       switches to a protocol that sends back what it gets, after a greeting of three bytes
"""
import collections
import hashlib
import http.server
import itertools
import re
import socketserver
import sys
import threading
import time
import urllib.parse

USER, PASSWORD, REALM = "mé", "secret", "a, b"
HASHES = {"MD5": "md5", "SHA-256": "sha256", "SHA-512-256": "sha512_256"}
connections = itertools.count(1)
nonces = itertools.count(1)
seen = collections.Counter()
log = []


class Handler(http.server.BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"
    disable_nagle_algorithm = True

    def setup(self):
        super().setup()
        self.number = next(connections)

    def log_message(self, *_):
        pass

    def read_body(self):
        if "chunked" not in self.headers.get("Transfer-Encoding", ""):
            return self.rfile.read(int(self.headers.get("Content-Length", 0)))
        body = b""
        while True:
            size = int(self.rfile.readline(), 16)
            body += self.rfile.read(size)
            self.rfile.readline()
            if not size:
                return body

    def answer(self, status, body=b"", headers=()):
        self.send_response(status)
        for name, value in headers:
            self.send_header(name, value)
        self.send_header("Content-Length", len(body))
        self.end_headers()
        if self.command != "HEAD":
            self.wfile.write(body)

    def echo(self):
        head = "%d\n%s\n%s" % (self.number, self.requestline, self.headers)
        self.answer(200, head.encode("latin-1") + self.body)

    def handle_request(self):
        self.body = b"" if self.path.startswith("/early") else self.read_body()
        path, _, query = self.path.partition("?")
        action, *arguments = path[1:].split("/")
        if action != "log":
            log.append(self.requestline)
        getattr(self, "do_" + action)(arguments, query)

    def do_echo(self, *_):
        self.echo()

    def do_log(self, *_):
        self.answer(200, "\n".join(log).encode())

    def do_raw(self, _, query):
        self.wfile.write(bytes.fromhex(query))
        self.close_connection = True

    do_early = do_raw

    def do_trickle(self, _, query):
        for byte in bytes.fromhex(query):
            self.wfile.write(bytes([byte]))
            time.sleep(0.0002)
        self.close_connection = True

    def do_endless(self, _, query):
        try:
            while True:
                self.wfile.write(bytes.fromhex(query) * 1000)
        except OSError:
            self.close_connection = True

    def do_silent(self, *_):
        self.close_connection = not self.connection.recv(1)

    def do_status(self, arguments, query):
        status, count = map(int, arguments)
        seen[self.path] += 1
        if seen[self.path] > count:
            return self.echo()
        self.answer(status, b"a page", urllib.parse.parse_qsl(query))

    def do_digest(self, arguments, _):
        def digest(*parts):
            return hashlib.new(HASHES[arguments[0]], ":".join(parts).encode()).hexdigest()

        given = dict(re.findall(r'(\w+)="?([^",]*)', self.headers.get("Authorization", "").replace(REALM, "REALM")))
        if given and given["nonce"] == "n%d=" % (next(nonces) - 1):
            user = digest(USER, REALM) if arguments[1:] else USER.encode().decode("latin-1")
            expected = digest(digest(USER, REALM, PASSWORD), given["nonce"], given["nc"], given["cnonce"], "auth",
                              digest(self.command, self.path))
            if (given["username"], given["uri"], given["response"]) == (user, self.path, expected):
                return self.echo()
        self.answer(401, b"no", [("WWW-Authenticate", 'Basic realm="x"'), ("WWW-Authenticate",
            'Digest realm="%s", qop="auth, auth-int", algorithm=%s, nonce="n%d=", opaque="o"%s'
            % (REALM, arguments[0], next(nonces), ", userhash=true" if arguments[1:] else ""))])

    def do_CONNECT(self):
        status, count = map(int, self.path.split(":")[0].split("."))
        log.append(self.requestline)
        seen[self.path] += 1
        if seen[self.path] > count:
            self.send_response(200)
            self.end_headers()
        else:
            self.answer(status, b"a page", [("Location", "/echo")])

    def do_upgrade(self, *_):
        self.wfile.write(b"HTTP/1.1 101 Switching Protocols\r\nUpgrade: echo\r\nConnection: Upgrade\r\n\r\nabc")
        while data := self.connection.recv(1000):
            self.wfile.write(data)
        self.close_connection = True

    do_GET = do_HEAD = do_POST = do_PUT = do_OPTIONS = do_DELETE = handle_request


class Server(socketserver.ThreadingTCPServer):
    daemon_threads = True
    request_queue_size = 50

    def handle_error(self, *_):
        pass  # Clients may go when they like.


with Server(("127.0.0.1", 0), Handler) as server:
    threading.Thread(target=server.serve_forever, daemon=True).start()
    print(server.server_address[1], flush=True)
    sys.stdin.read()
