import hashlib
import http.server
import json
import os
import socket
import subprocess
import sys
import tempfile
import threading
import time
import unittest

import postgresql
import test_failures
import test_threads
from database import run_program
from test_proxy import start_proxy

SUPPORT = os.path.join(os.path.dirname(os.path.abspath(__file__)), "..", "support")
sys.path.append(SUPPORT)
import certificates  # noqa: E402
import server  # noqa: E402
from ssh_server import SshServer  # noqa: E402

IN_USE = "SELECT ssl, version, cipher FROM pg_stat_ssl WHERE pid = pg_backend_pid()"

SUITES = {  # Of the driver, and what the server calls them.
    "rsa2048": {
        "ECDHE_RSA_AES_256_GCM_SHA384": "ECDHE-RSA-AES256-GCM-SHA384",
        "ECDHE_RSA_AES_128_GCM_SHA256": "ECDHE-RSA-AES128-GCM-SHA256",
        "ECDHE_RSA_CHACHA20_POLY1305_SHA256": "ECDHE-RSA-CHACHA20-POLY1305",
        "ECDHE_RSA_AES_256_CBC_SHA384": "ECDHE-RSA-AES256-SHA384",
        "ECDHE_RSA_AES_128_CBC_SHA256": "ECDHE-RSA-AES128-SHA256",
        "ECDHE_RSA_AES_256_CBC_SHA": "ECDHE-RSA-AES256-SHA",
        "ECDHE_RSA_AES_128_CBC_SHA": "ECDHE-RSA-AES128-SHA",
        "RSA_AES_256_GCM_SHA384": "AES256-GCM-SHA384",
        "RSA_AES_128_GCM_SHA256": "AES128-GCM-SHA256",
        "RSA_AES_256_CBC_SHA256": "AES256-SHA256",
        "RSA_AES_128_CBC_SHA256": "AES128-SHA256",
        "RSA_AES_256_CBC_SHA": "AES256-SHA",
        "tls-rsa-with-aes-128-cbc-sha": "AES128-SHA",
    },
    "p256": {
        "ECDHE_ECDSA_AES_256_GCM_SHA384": "ECDHE-ECDSA-AES256-GCM-SHA384",
        "ECDHE_ECDSA_AES_128_GCM_SHA256": "ECDHE-ECDSA-AES128-GCM-SHA256",
        "ECDHE_ECDSA_CHACHA20_POLY1305_SHA256": "ECDHE-ECDSA-CHACHA20-POLY1305",
        "ECDHE_ECDSA_AES_256_CBC_SHA384": "ECDHE-ECDSA-AES256-SHA384",
        "ECDHE_ECDSA_AES_128_CBC_SHA": "ECDHE-ECDSA-AES128-SHA",
    },
}


class TlsTest(unittest.TestCase):
    """All tests share one server, which shows other certificates as they ask for them."""

    @classmethod
    def setUpClass(cls):
        cls.folder = cls.enter(tempfile.TemporaryDirectory())
        port = cls.list_port = server.free_port()
        subprocess.run([sys.executable, certificates.__file__, cls.folder, "http://localhost:%d" % port], check=True,
                       env=server.ENVIRONMENT)
        lists = cls.enter(subprocess.Popen([sys.executable, "-u", "-m", "http.server", str(port), "--bind", "127.0.0.1"],
                                           cwd=cls.folder, env=server.ENVIRONMENT, stdout=subprocess.PIPE,
                                           stderr=subprocess.DEVNULL))
        cls.addClassCleanup(lists.terminate)
        lists.stdout.readline()  # Now it listens.
        cls.server = cls.enter(server.Server())

    @classmethod
    def enter(cls, manager):
        value = manager.__enter__()
        cls.addClassCleanup(manager.__exit__, None, None, None)
        return value

    def configure(self, certificate="rsa2048", settings="", **options):
        self.server.configure(settings, certificate=self.path(certificate), **options)

    def path(self, name):
        return os.path.join(self.folder, name)

    def settings(self, **parameters):
        """Of a session that trusts the root and checks everything."""
        environment = self.server.environment
        settings = {"Server": "localhost", "IP Version": "ivIPv4", "Port": environment["PGPORT"], "UserId": "postgres",
                    "Password": environment["PGPASSWORD"], "Database": "postgres", "SSLMode": "smVerifyFull",
                    "SSLCACert": self.path("root.crt")}
        settings.update(parameters)
        return settings

    def connect(self, **parameters):
        connection = postgresql.connect(**self.settings(**parameters))
        self.addCleanup(connection.close)
        return connection

    def in_use(self, **parameters):
        """What the server says about the encryption of a new session."""
        return self.connect(**parameters).cursor().execute(IN_USE).fetchone()

    def assert_refused(self, reason, **parameters):
        with self.assertRaisesRegex(postgresql.OperationalError, reason):
            self.connect(**parameters)

    def test_certificates(self):
        for name in ("rsa2048", "rsa4096", "rsapss", "p256", "p384", "p521", "ed25519", "through_intermediate", "signed_pss",
                     "with_crl", "with_unread_crl", "no_purpose", "below_for_both", "common_name"):
            with self.subTest(name):
                self.configure(name)
                self.assertEqual(self.in_use()[:2], (True, "TLSv1.2"))
        for name, authority in (("signed_p384", "root_p384"), ("signed_p521", "root_p521"), ("signed_ed25519", "root_ed25519"),
                                ("signed_rsapss", "root_rsapss"), ("self_signed", "self_signed")):
            with self.subTest(name):
                self.configure(name)
                self.assertTrue(self.in_use(SSLCACert=self.path(authority + ".crt"))[0])

    def test_refused_certificates(self):
        for name, reason in (
                ("wrong_host", "subject name is not complies"),
                ("wildcard", "subject name is not complies"),
                ("nul_name", "subject name is not complies"),
                ("expired", "not within its validity period"),
                ("not_yet_valid", "not within its validity period"),
                ("self_signed", "not trusted"),
                ("unknown_authority", "not trusted.*Set SSL CA Cert"),
                ("issued_by_server", "key usage"),
                ("path_too_long", "basic constraints"),
                ("issuer_without_cert_sign", "key usage"),
                ("only_for_clients", "key usage"),
                ("for_clients", "key usage"),
                ("below_issues_to_clients", "key usage"),
                ("unknown_critical", "unknown critical extension"),
                ("changed_signature", "signature is not valid"),
                ("revoked", "revoked"),
                ("unreachable_crl", "CRL is not found: http://.*/missing.crl, http://.*/also_missing.crl$"),
                ("expired_crl", "CRL is not valid: http://localhost:%d/" % self.list_port)):
            with self.subTest(name):
                self.configure(name)
                self.assert_refused(reason)

    def test_revocation_lists_take_the_way_of_the_connection(self):
        """Through a proxy that opens tunnels to the server alone, as most do for few ports."""
        self.configure("with_crl")
        with tempfile.TemporaryDirectory() as folder:
            log = os.path.join(folder, "log")
            process, port = start_proxy(folder, "BasicAuth me secret\nLogFile \"%s\"\nConnectPort %s" % (
                log, self.server.environment["PGPORT"]))
            try:
                run_program("postgresql.connect(**%r)" % self.settings(**{
                    "Proxy Host Name": "127.0.0.1", "Proxy Port": port, "Proxy User Name": "me", "Proxy Password": "secret"}),
                    HOME=folder)  # Where no list is kept yet.
            finally:
                process.terminate()
                process.wait()
            with open(log) as lines:
                self.assertIn("http://localhost:%d/root.crl" % self.list_port, lines.read())

    def test_what_each_mode_checks(self):
        trusting = {"SSLTrustServerCertificate": "True"}
        unknown = {"SSLCACert": ""}
        for certificate, parameters, reason in (
                ("unknown_authority", {"SSLMode": "smRequire"}, "not trusted"),
                ("unknown_authority", {"SSLMode": "smPrefer"}, "not trusted"),
                ("unknown_authority", {"SSLMode": "smVerifyCA", **trusting}, "not trusted"),
                ("unknown_authority", {"SSLMode": "smRequire", **trusting}, None),
                ("unknown_authority", {"SSLMode": "smDisable", "UseSSL": "True", **trusting}, None),
                ("rsa2048", {"SSLMode": "smRequire", **unknown}, "not trusted"),
                ("expired", {"SSLMode": "smRequire"}, None),
                ("expired", {"SSLMode": "smVerifyCA"}, "validity period"),
                ("wrong_host", {"SSLMode": "smVerifyCA"}, None),
                ("rsa2048", {"SSLMode": "smVerifyFull", "Server": "127.0.0.1"}, "subject name")):
            with self.subTest(certificate, **parameters):
                self.configure(certificate)
                if reason:
                    self.assert_refused(reason, **parameters)
                else:
                    self.assertTrue(self.in_use(**parameters)[0])

    def test_the_host_is_asked_for_in_each_mode(self):
        """Some providers find the database by it."""
        program = """if True:
            import socket, ssl, sys
            context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
            context.load_cert_chain(*sys.argv[1:])
            context.sni_callback = lambda session, name, own: print(name, flush=True)
            with socket.create_server(("127.0.0.1", 0)) as listener:
                print(listener.getsockname()[1], flush=True)
                while True:
                    client, _ = listener.accept()
                    client.recv(8)
                    client.sendall(b"S")
                    try:
                        context.wrap_socket(client, server_side=True).close()
                    except OSError:
                        client.close()
        """
        with subprocess.Popen([sys.executable, "-c", program, self.path("rsa2048.crt"), self.path("rsa2048.key")],
                              env=server.ENVIRONMENT, stdout=subprocess.PIPE, text=True) as peer:
            try:
                port = int(peer.stdout.readline())
                for mode in "smPrefer", "smRequire", "smVerifyCA", "smVerifyFull":
                    for host, name in ("localhost", "localhost"), ("127.0.0.1", "None"):
                        with self.subTest(mode, host=host):
                            self.assert_refused("", Port=port, SSLMode=mode, Server=host)
                            self.assertEqual(peer.stdout.readline().strip(), name)
            finally:
                peer.terminate()

    def test_the_server_is_the_host_that_was_asked_for(self):
        """Whichever way leads there. Without a name it is localhost."""
        script = subprocess.Popen([sys.executable, os.path.join(SUPPORT, "http_tunnel.py")], env=server.ENVIRONMENT,
                                  stdin=subprocess.PIPE, stdout=subprocess.PIPE)
        self.addCleanup(script.communicate)
        with SshServer() as gateway:
            ways = ({},
                    {"UseSSH": True, "SSHHostName": "127.0.0.1", "SSHPort": gateway.port, "SSHUserName": gateway.user,
                     "SSHClientKey": gateway.client_key, "SSHStoragePath": gateway.folder},
                    {"UseHttp": True, "HttpUrl": "http://127.0.0.1:%d/" % int(script.stdout.readline())})
            for certificate in "rsa2048", "wrong_host":
                self.configure(certificate)
                for way in ways:
                    for host in "localhost", "":
                        with self.subTest(certificate, host=host, way=list(way)[:1]):
                            if certificate == "rsa2048":
                                self.assertTrue(self.in_use(Server=host, **way)[0])
                            else:
                                self.assert_refused("subject name", Server=host, **way)

    def test_servers_that_refuse_encryption_or_insist_on_it(self):
        self.configure(settings="ssl = off")
        self.assertFalse(self.in_use(SSLMode="smPrefer")[0])
        for mode in ("smRequire", "smVerifyCA", "smVerifyFull"):
            self.assert_refused("SSL connection is not allowed", SSLMode=mode)
        self.configure(access="hostssl all all all scram-sha-256")
        self.assertTrue(self.in_use(SSLMode="smAllow")[0])
        self.assert_refused("no encryption. Try SSLMode=smRequire$", SSLMode="smDisable")

    def test_a_cancel_request_is_encrypted_as_its_session_is(self):
        """Whoever reads the key in it can end all that the session does."""
        program = """
import contextlib, signal, socket
signal.signal(signal.SIGINT, signal.default_int_handler)
settings = %r
listener = socket.create_server(("127.0.0.1", 0))

def pass_on(source, target):
    with contextlib.suppress(OSError):  # a cancelled session ends as it likes
        while data := source.recv(65536):
            target.sendall(data)
        target.shutdown(socket.SHUT_WR)

def relay():
    while True:
        client, _ = listener.accept()
        print(client.recv(8, socket.MSG_PEEK)[4:].hex(), flush=True)
        server = socket.create_connection(("127.0.0.1", settings["Port"]))
        threading.Thread(target=pass_on, args=(client, server), daemon=True).start()
        threading.Thread(target=pass_on, args=(server, client), daemon=True).start()

threading.Thread(target=relay, daemon=True).start()
cursor = postgresql.connect(**{**settings, "Port": listener.getsockname()[1]}).cursor()
try:
    threading.Timer(0.5, os.kill, (os.getpid(), signal.SIGINT)).start()
    cursor.execute("SELECT pg_sleep(30)")
except KeyboardInterrupt:
    os._exit(0)
"""
        start, ask_for_tls, cancel = "00030000", "04d2162f", "04d2162e"
        for access, hellos in (("hostssl", [start, ask_for_tls, ask_for_tls]), ("hostnossl", [start, cancel])):
            with self.subTest(access):
                self.configure(access=access + " all all all scram-sha-256")
                self.assertEqual(run_program(program % self.settings(SSLMode="smAllow")).split(), hellos)

    def test_cipher_suites_and_versions(self):
        for certificate, suites in SUITES.items():
            self.configure(certificate, "ssl_ciphers = 'ALL'")
            for ours, theirs in suites.items():
                with self.subTest(ours):
                    self.assertEqual(self.in_use(**{"SSL Cipher List": ours}), (True, "TLSv1.2", theirs))
        self.assert_refused("Invalid cipher algorithm", SSLCipherList="NOT_A_SUITE")
        self.assert_refused("Invalid cipher algorithm", SSLCipherList="ANON_AES_128_CBC_SHA")
        self.configure(settings="ssl_min_protocol_version = 'TLSv1.3'")
        self.assert_refused("does not take TLS 1.2 or older")

    def test_client_certificates(self):
        self.configure(access="hostssl all all all cert", authority=self.path("root.crt"))
        for certificate, key, password in (
                ("client", "client", ""), ("client", "client_pkcs1", ""), ("client_p256", "client_p256", ""),
                ("client", "client_encrypted", certificates.CLIENT_PASSWORD), ("client_p256", "client_sec1", ""),
                ("client_ed25519", "client_ed25519", ""), ("client_rsapss384", "client_rsapss384", "")):
            with self.subTest(key):
                self.assertTrue(self.in_use(SSLCert=self.path(certificate + ".crt"), SSLKey=self.path(key + ".key"),
                                            SSLKeyPassword=password, Password="")[0])
        self.assert_refused("certificate")
        self.assert_refused("must have a private key", SSLCert=self.path("client.crt"))
        self.assert_refused("encrypted.key.*Password", SSLCert=self.path("client.crt"), SSLKey=self.path("client_encrypted.key"))
        self.assert_refused("client.key.*no certificate", SSLCACert=self.path("client.key"))
        for files in (("client", "client_p256"), ("client", "missing"), ("missing", "client")):
            with self.subTest(files), self.assertRaises(postgresql.Error):
                self.connect(SSLCert=self.path(files[0] + ".crt"), SSLKey=self.path(files[1] + ".key"))

    def test_large_data_both_ways(self):
        self.configure()
        connection = self.connect()
        cursor = connection.cursor()
        block = os.urandom(1 << 20) * 25
        for _ in range(4):
            (digest, data), = cursor.execute("SELECT md5(CAST(:b AS bytea)), CAST(:b AS bytea)", (block,)).fetchall()
            self.assertEqual(digest, hashlib.md5(block).hexdigest())
            self.assertEqual(data, block)
        cursor.execute("CREATE TEMPORARY TABLE large (n int, b bytea)")
        cursor.executemany("INSERT INTO large VALUES (:n, :b) RETURNING b", [(n, block[:8 << 20]) for n in range(6)])
        cursor.executemany("INSERT INTO large VALUES (:n, :b)", [(n, b"x") for n in range(100000)])
        self.assertEqual(cursor.execute("SELECT count(*), sum(length(b)) FROM large").fetchone(), (100006, 100000 + (48 << 20)))

    def test_servers_that_want_new_handshakes(self):
        self.configure()
        terminator = [sys.executable, os.path.join(SUPPORT, "tls_terminator.py"), self.server.environment["PGPORT"],
                      self.path("rsa2048.crt"), self.path("rsa2048.key"), "100000"]
        with subprocess.Popen(terminator, env=server.ENVIRONMENT, stdout=subprocess.PIPE) as peer:
            try:
                connection = self.connect(Port=int(peer.stdout.readline()))
                cursor = connection.cursor()
                cursor.execute("CREATE TEMPORARY TABLE echoed (n int, b bytea)")
                block = os.urandom(300000)
                for n in range(20):
                    # The statement after an answer finds the handshake under way.
                    rows = cursor.execute("SELECT n, CAST(:b AS bytea) FROM generate_series(1, 3) n", (block[n:],)).fetchall()
                    self.assertEqual(rows, [(i, block[n:]) for i in (1, 2, 3)])
                    cursor.executemany("INSERT INTO echoed VALUES (:n, :b)", [(n, block[:1000])] * 1000)
                self.assertEqual(cursor.execute("SELECT count(*) FROM echoed").fetchone(), (20000,))
            finally:
                peer.terminate()

    def test_new_handshakes_fetch_new_revocation_lists(self):
        """Also when more time has passed since connecting than that was allowed to take."""
        make = certificates.Maker(self.folder)
        make.issuers["root"] = "root"
        fetched = []

        class Lists(http.server.BaseHTTPRequestHandler):
            def do_GET(self):
                make.revocation_list("short", "root", ("-crlsec", "10"))
                self.send_response(200)
                self.end_headers()
                self.wfile.write(make.read("short.crl").encode())
                fetched.append(self.path)

            def log_message(self, *_):
                pass

        with http.server.HTTPServer(("127.0.0.1", 0), Lists) as lists, tempfile.TemporaryDirectory() as home:
            threading.Thread(target=lists.serve_forever, daemon=True).start()
            make.server("short_list", crlDistributionPoints="URI:http://localhost:%d/" % lists.server_port)
            terminator = [sys.executable, os.path.join(SUPPORT, "tls_terminator.py"), self.server.environment["PGPORT"],
                          self.path("short_list.crt"), self.path("short_list.key"), "100000"]
            with subprocess.Popen(terminator, env=server.ENVIRONMENT, stdout=subprocess.PIPE) as peer:
                try:
                    settings = self.settings(Port=int(peer.stdout.readline()), ConnectTimeout=4)
                    self.assertEqual(run_program("""if True:
                        cursor = postgresql.connect(**%r).cursor()
                        time.sleep(11)
                        for _ in range(3):
                            print(len(cursor.execute("SELECT repeat('x', 100000)").fetchone()[0]))""" % settings, HOME=home),
                        "100000\n" * 3)
                finally:
                    peer.terminate()
                    lists.shutdown()
        self.assertEqual(len(fetched), 2)

    def test_ctrl_c_ends_the_wait_for_revocation_lists(self):
        """However many addresses there are to try."""
        make = certificates.Maker(self.folder)
        make.issuers["root"] = "root"
        with socket.create_server(("127.0.0.1", 0)) as silent:
            address = "URI:http://127.0.0.1:%d/" % silent.getsockname()[1]
            make.server("silent_lists", crlDistributionPoints=",".join(address + str(number) for number in range(16)))
            self.configure("silent_lists")
            start = time.monotonic()
            self.assertEqual(run_program("""if True:
                import signal
                signal.signal(signal.SIGINT, signal.default_int_handler)
                try:
                    threading.Timer(0.5, os.kill, (os.getpid(), signal.SIGINT)).start()
                    postgresql.connect(**%r)
                except KeyboardInterrupt:
                    print("interrupted")""" % self.settings(ConnectTimeout=40)), "interrupted\n")
            self.assertLess(time.monotonic() - start, 30)

    def test_servers_that_do_not_speak_tls(self):
        for actions, reason in ((["send:5345"], "nexpected"), (["send:53", "recv:200", "send:4500000008"], "message type"),
                                (["send:53"], "closed|reset"), (["send:53", "sleep:60"], "timed out"),
                                (["send:53", "recv:200", "send:15030300020246"], "does not take TLS 1.2 or older")):
            with self.subTest(actions), subprocess.Popen(
                    [sys.executable, os.path.join(SUPPORT, "net_peer.py"), "recv:8", *actions],
                    env=server.ENVIRONMENT, stdout=subprocess.PIPE) as peer:
                port = int(peer.stdout.readline())
                try:
                    self.assert_refused(reason, Port=port, ConnectTimeout=2 if reason == "timed out" else 30)
                finally:
                    peer.terminate()


class Encrypted:
    """Makes other tests run over TLS."""

    @classmethod
    def setUpClass(cls):
        os.environ["TEST_SETTINGS"] = json.dumps({"SSLMode": "smRequire", "SSLTrustServerCertificate": "True"})
        cls.addClassCleanup(os.environ.pop, "TEST_SETTINGS")
        super().setUpClass()

    def test_it_is_encrypted(self):
        self.assertTrue(self.cursor.execute(IN_USE).fetchone()[0])


class EncryptedThreadTest(Encrypted, test_threads.ThreadTest):
    pass


class EncryptedFailureTest(Encrypted, test_failures.FailureTest):
    pass


class EncryptedProcessTest(Encrypted, test_threads.ProcessTest):
    test_it_is_encrypted = None
