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
  /cookie        sends the client back here until it has the cookie, then /echo
  /digest/ALGORITHM[/HOW...]   asks mé:secret for a digest of each request, then /echo. HOW: userhash, opaque; auth-int or
                 none, instead of a choice; stale: finds the first answer too old; single: all challenges in one line
  http://ANY/    as a proxy: answers itself
  CONNECT N.K    as a proxy: refuses the first K requests for this host with status N and their headers as the page, then opens
                 the way to itself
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
        self.target = re.sub("^http://[^/]*", "", self.path)
        path, _, query = self.target.partition("?")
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

    def do_cookie(self, *_):
        if "seen=1" in self.headers.get("Cookie", ""):
            return self.echo()
        self.answer(302, headers=[("Set-Cookie", "seen=1; Path=/"), ("Location", self.target)])

    def do_digest(self, arguments, _):
        algorithm, *how = arguments
        asked = {"realm": '"%s"' % REALM, "algorithm": algorithm, "nonce": '"n%d="' % next(nonces)}
        if "none" not in how:
            asked["qop"] = '"auth-int"' if "auth-int" in how else '"auth, auth-int"'
        if "opaque" in how:
            asked["opaque"] = '"o"'
        if "userhash" in how:
            asked["userhash"] = "true"
        if self.knows_password(asked):
            if "stale" not in how or seen[self.target]:
                return self.echo()
            seen[self.target] += 1
            asked["stale"] = "true"
        challenges = ['Basic realm="x, y"', "Negotiate", 'Digest realm="z", nonce="z", algorithm=unknown',
                      "Digest " + ", ".join("%s=%s" % item for item in asked.items())]
        if "single" in how:
            challenges = [", ".join(challenges)]
        self.answer(401, b"no", [("WWW-Authenticate", challenge) for challenge in challenges])

    def knows_password(self, asked):
        """Whether the request answers the challenge before this one, and says nothing that was not asked for."""
        given = dict(re.findall(r'(\w+)="?([^",]*)', self.headers.get("Authorization", "").replace(REALM, "REALM")))
        if not given or given["nonce"] != "n%d=" % (int(asked["nonce"][2:-2]) - 1):
            return False
        algorithm = asked["algorithm"].replace("-sess", "")
        is_session = algorithm != asked["algorithm"]

        def digest(*parts):
            data = b":".join(part if isinstance(part, bytes) else part.encode() for part in parts)
            return hashlib.new(HASHES[algorithm], data).hexdigest()

        secret = digest(USER, REALM, PASSWORD)
        if is_session:
            secret = digest(secret, given["nonce"], given["cnonce"])
        request = [self.command, self.target] + ([digest(self.body)] if given.get("qop") == "auth-int" else [])
        use = [given[name] for name in ("nc", "cnonce", "qop")] if "qop" in asked else []
        user = digest(USER, REALM) if "userhash" in asked else USER.encode().decode("latin-1")
        names = {"username", "uri", "response", *asked} | ({"nc", "cnonce"} if use else {"cnonce"} if is_session else set())
        return set(given) == names and (given["username"], given["uri"], given["response"]) == (
            user, self.target, digest(secret, given["nonce"], *use, digest(*request)))

    def do_CONNECT(self):
        status, count = map(int, self.path.split(":")[0].split("."))
        log.append(self.requestline)
        seen[self.path] += 1
        if seen[self.path] > count:
            self.send_response(200)
            self.end_headers()
        else:
            self.answer(status, str(self.headers).encode(), [("Location", "/echo")])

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
