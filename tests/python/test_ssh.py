import hashlib
import json
import os
import re
import shutil
import signal
import struct
import subprocess
import sys
import tempfile
import threading
import time
import unittest

import postgresql
from database import LOGIN_PASSWORD, NO_THREADS, DatabaseTest, run_program
from ssh_server import ENVIRONMENT, SshServer, make_key
from test_proxy import start_proxy

SUPPORT = os.path.dirname(sys.modules["ssh_server"].__file__)


class SshTest(DatabaseTest):
    """Connections go through an OpenSSH server, unless a test says otherwise."""

    @classmethod
    def setUpClass(cls):
        cls.server = cls.start_server("RekeyLimit 1M")

    @classmethod
    def start_server(cls, *settings, **options):
        server = SshServer(*settings, **options)
        server.__enter__()
        cls.addClassCleanup(server.__exit__)
        return server

    def setUp(self):
        self.storage = tempfile.mkdtemp(dir=self.server.folder)

    def settings(self, server):
        return {"UseSSH": True, "SSHHostName": "127.0.0.1", "SSHPort": server.port, "SSHUserName": server.user,
                "SSHClientKey": server.client_key, "SSHStoragePath": self.storage}

    def connect(self, server=None, **parameters):
        return super().connect(**{**self.settings(server or self.server), **parameters})

    def start_peer(self, name, *options):
        """A test server of tests/support. Returns its port."""
        peer = subprocess.Popen(["/usr/bin/python3", os.path.join(SUPPORT, name), *options], env=ENVIRONMENT,
                                stdin=subprocess.PIPE, stdout=subprocess.PIPE)
        self.addCleanup(peer.communicate)
        return int(peer.stdout.readline())

class SessionTest(SshTest):
    def test_large_values_both_ways_while_keys_change(self):
        cursor = self.connect().cursor()
        text = os.urandom(16000000).hex()
        self.assertEqual(cursor.execute("SELECT md5(:t)", (text,)).fetchone(),
                         (hashlib.md5(text.encode()).hexdigest(),))
        rows = cursor.execute("SELECT repeat(md5(CAST(i AS text)), 32) FROM generate_series(1, 32000) i").fetchall()
        self.assertEqual(len(rows), 32000)
        for i, (value,) in enumerate(rows):
            if value != hashlib.md5(str(i + 1).encode()).hexdigest() * 32:
                self.fail("row %d" % i)

    def test_statements_outlast_the_time_for_connecting(self):
        cursor = self.connect(**{"Connect Timeout": 2}).cursor()
        self.assertEqual(cursor.execute("SELECT 1 FROM pg_sleep(3)").fetchone(), (1,))

    def test_a_statement_can_be_interrupted(self):
        cursor = self.connect().cursor()
        started = time.monotonic()
        with self.assertRaises(KeyboardInterrupt):
            threading.Timer(0.5, os.kill, (os.getpid(), signal.SIGINT)).start()
            cursor.execute("SELECT pg_sleep(30)")
        self.assertLess(time.monotonic() - started, 20)
        self.assertEqual(cursor.execute("SELECT 2").fetchone(), (2,))

    def test_tls_inside(self):
        """The second login is refused without TLS, then tried again with it."""
        for settings in ({"SSL Mode": "smRequire"}, {"SSL Mode": "smAllow", "UserId": "login_tls", "Password": LOGIN_PASSWORD}):
            with self.subTest(settings):
                cursor = self.connect(**settings, **{"Trust Server Certificate": True, "Connect Timeout": 5}).cursor()
                with self.assertRaises(KeyboardInterrupt):
                    threading.Timer(0.3, os.kill, (os.getpid(), signal.SIGINT)).start()
                    cursor.execute("SELECT pg_sleep(30)")
                self.assertEqual(cursor.execute("SELECT ssl FROM pg_stat_ssl, pg_sleep(5.5) WHERE pid = pg_backend_pid()")
                                 .fetchone(), (True,))

    def test_threads_with_connections_of_their_own(self):
        results = []

        def work(number):
            cursor = self.connect().cursor()
            for i in range(20):
                results.append(cursor.execute("SELECT CAST(:n AS int) + CAST(:i AS int)", (number, i)).fetchone()[0] == number + i)
        threads = [threading.Thread(target=work, args=(number,)) for number in range(16)]
        for thread in threads:
            thread.start()
        for thread in threads:
            thread.join()
        self.assertEqual(results, [True] * 320)

    def test_a_forked_child_leaves_the_connection_alone(self):
        cursor = self.connect().cursor()
        child = os.fork()
        if child == 0:
            del cursor
            os._exit(0)
        self.assertEqual(os.waitpid(child, 0)[1], 0)
        self.assertEqual(cursor.execute("SELECT 1").fetchone(), (1,))

    def test_no_more_threads_may_be_made(self):
        for path, mode in (self.server.folder, 0o755), (self.server.client_key, 0o644), (self.storage, 0o777):
            os.chmod(path, mode)  # For the user that the program becomes.
        self.assertEqual(run_program(NO_THREADS + """
cursor = connect().cursor()
print(cursor.execute("SELECT length(:text)", ("x" * 10000000,)).fetchone())
time.sleep(0.3)
print(cursor.execute("SELECT 42").fetchone(), flush=True)
os._exit(0)
""", TEST_SETTINGS=json.dumps(self.settings(self.server))), "(10000000,)\n(42,)\n")

    def test_a_gateway_that_dies(self):
        def count_threads():
            return len(os.listdir("/proc/self/task"))
        threads = count_threads()
        gateway = self.start_server()
        idle = self.connect(gateway)
        cursor = self.connect(gateway).cursor()
        end = threading.Timer(0.5, gateway.stop)
        end.start()
        with self.assertRaises(postgresql.OperationalError):
            cursor.execute("SELECT pg_sleep(30)")
        end.join()
        with self.assertRaises(postgresql.Error):
            cursor.execute("SELECT 1")
        with self.assertRaisesRegex(postgresql.OperationalError, "Connection refused"):
            self.connect(gateway)
        # Nothing goes on for a connection that is lost, also before anybody notices.
        limit = time.monotonic() + 20
        while count_threads() > threads:
            self.assertLess(time.monotonic(), limit)
            time.sleep(0.01)
        with self.assertRaises(postgresql.Error):
            idle.cursor().execute("SELECT 1")

    def test_other_transports_below(self):
        with tempfile.TemporaryDirectory() as folder:
            proxy, port = start_proxy(folder)
        self.addCleanup(proxy.wait)
        self.addCleanup(proxy.terminate)
        roads = {"proxy": {"Proxy Host Name": "127.0.0.1", "Proxy Port": port, "Proxy User Name": "me",
                           "Proxy Password": "secret"},
                 "HTTP tunnel": {"UseHttp": True, "HttpUrl": "http://127.0.0.1:%d/" % self.start_peer("http_tunnel.py")}}
        for name, settings in roads.items():
            with self.subTest(name):
                cursor = self.connect(**settings).cursor()
                self.assertEqual(cursor.execute("SELECT length(:t)", ("x" * 300000,)).fetchone(), (300000,))

    def test_the_ip_version_is_that_of_the_database(self):
        for version in ("ivIPv4", "ivIPv6", "ivIPBoth"):
            with self.subTest(version):
                self.connect(IPVersion=version)

    def test_a_database_that_cannot_be_reached(self):
        with self.assertRaisesRegex(postgresql.OperationalError, "SSH server cannot connect to .+: Connection refused"):
            self.connect(Port=1)


class TrustTest(SshTest):
    def stored(self):
        return os.listdir(self.storage)

    def assertRefused(self, file, server=None, **parameters):
        with self.assertRaisesRegex(postgresql.OperationalError, "Host key not verified.*" + re.escape(file)):
            self.connect(server, **parameters)

    def test_trust_on_first_use(self):
        self.connect()
        (stored,) = self.stored()
        self.assertTrue(stored.startswith("127.0.0.1"))
        with open(os.path.join(self.storage, stored)) as learnt, open(self.server.path("host_rsa.pub")) as known:
            self.assertEqual(learnt.read().split()[:2], known.read().split()[:2])
        self.connect()
        self.assertRefused(stored, self.start_server())  # Another server at the same address has other keys.
        self.assertEqual(self.stored(), [stored])
        os.truncate(os.path.join(self.storage, stored), 100)
        with self.assertRaisesRegex(postgresql.OperationalError, "Cannot use the file.*" + re.escape(stored)):
            self.connect()

    def test_a_known_server_key(self):
        for kind in ("rsa", "ecdsa", "ed25519"):
            with self.subTest(kind):
                self.connect(SSHServerKey=self.server.path("host_%s.pub" % kind))
                self.connect()
        self.assertRefused("client.pub", SSHServerKey=self.server.path("client.pub"))
        self.connect()

    def test_a_refused_login_leaves_nothing_behind(self):
        other = self.start_server()
        with self.assertRaisesRegex(postgresql.OperationalError, "Authentication failed"):
            self.connect(other, SSHUserName="nobody-of-that-name")
        self.assertEqual(self.stored(), [])
        self.connect()

    def test_meeting_a_gateway_at_the_same_time(self):
        def meet(server):
            barrier.wait()
            try:
                results.append((server, self.connect(server)))
            except postgresql.OperationalError as error:
                self.assertIn("Host key not verified", str(error))
        servers = [self.server, self.start_server()]
        for _ in range(5):
            self.storage = tempfile.mkdtemp(dir=self.server.folder)
            results, barrier = [], threading.Barrier(8)
            threads = [threading.Thread(target=meet, args=(servers[i % 2],)) for i in range(8)]
            for thread in threads:
                thread.start()
            for thread in threads:
                thread.join()
            self.assertEqual(len({server for server, _ in results}), 1)
            self.assertEqual(len(results), 4)
            self.assertEqual(len(self.stored()), 1)

    def test_private_keys_are_never_written(self):
        key = make_key(os.path.join(self.server.folder, "127.0.0.1"), "-t", "ed25519", "-N", "secret phrase")
        self.server.authorize(key)  # It is named like the host.
        for _ in range(2):
            self.connect(SSHClientKey=key, SSHClientKeyPassword="secret phrase")
        (stored,) = self.stored()
        with open(os.path.join(self.storage, stored)) as file:
            self.assertTrue(file.read().startswith("ssh-rsa "))

    def test_a_folder_that_cannot_be_written(self):
        with self.assertRaises(postgresql.Error):
            self.connect(SSHStoragePath="/proc/nowhere")
        settings = {"UseSSH": True, "SSHHostName": "127.0.0.1", "SSHPort": self.server.port,
                    "SSHUserName": self.server.user, "SSHClientKey": self.server.client_key}
        program = """
os.chdir("/proc")
os.environ["HOME"] = %r
try:
    print(connect(**%r).cursor().execute("SELECT 1").fetchone())
except postgresql.OperationalError as error:
    print(error)
"""
        other = {**settings, "SSHPort": self.start_server().port, "SSHClientKey": ""}
        for home in (self.storage, "/proc"):
            self.assertEqual(run_program(program % (home, {**settings, "SSHServerKey": self.server.path("host_rsa.pub")})), "(1,)\n")
        self.assertEqual(run_program(program % (self.storage, settings)), "(1,)\n")
        self.assertIn("Host key not verified", run_program(program % (self.storage, other)))
        self.assertRegex(run_program(program % ("/proc", settings)), "Cannot create the file.*SSH Server Key.*SSH Storage Path")

    def test_nothing_is_written_before_the_login(self):
        """So nothing is left when the program is killed meanwhile."""
        port = self.start_peer("ssh_liar.py", "stall", "2300", str(self.server.port))
        login = threading.Thread(target=self.assertRaises, args=(postgresql.Error, self.connect),
                                 kwargs={"SSHPort": port, "SSHUserName": "me" * 1000, "Connect Timeout": 1})
        login.start()
        while login.is_alive():
            self.assertEqual(self.stored(), [])
            time.sleep(0.001)

    def work_in(self, folder, home):
        """The folder where the driver looks for keys when none is named."""
        self.addCleanup(os.chdir, os.getcwd())
        os.chdir(folder)
        self.addCleanup(os.environ.__setitem__, "HOME", os.environ.get("HOME", ""))
        os.environ["HOME"] = home

    def test_other_spellings_of_a_host(self):
        """Older programs have stored keys under them."""
        self.work_in("/", self.storage)
        self.connect(SSHHostName="LocalHost", SSHStoragePath=None)
        self.storage += "/.config/postgresql/ssh"
        (stored,) = self.stored()
        self.assertTrue(stored.startswith("localhost"))
        os.rename(f"{self.storage}/{stored}", f"{self.storage}/{stored.upper().replace('.PUB', '.pub')}")
        for host in "localhost", "LOCALHOST", "LocalHost":
            with self.subTest(host):
                self.connect(SSHHostName=host, SSHStoragePath=None)
                self.assertRefused("LOCALHOST", self.start_server(), SSHHostName=host, SSHStoragePath=None)
        self.assertEqual(len(self.stored()), 1)

    def test_a_key_in_the_current_folder(self):
        """Older programs have learned it there, perhaps before others could write to the folder. From then on it is known everywhere."""
        self.connect()
        (stored,), impostor = self.stored(), self.start_server()
        for mode in 0o755, 0o777, 0o1777, 0o775:
            with self.subTest(oct(mode)):
                home = tempfile.mkdtemp(dir=self.server.folder)
                self.work_in(self.storage, home)
                os.chmod(self.storage, mode)
                self.assertRefused(f"{self.storage}/{stored}", impostor, SSHStoragePath=None)
                self.connect(SSHStoragePath=None)
                self.connect(SSHHostName="localhost", SSHStoragePath=None)
                self.assertEqual(self.stored(), [stored])
                self.assertEqual(len(os.listdir(home + "/.config/postgresql/ssh")), 2)
                os.chdir("/")
                self.assertRefused(f"{home}/.config/postgresql/ssh/{stored}", impostor, SSHStoragePath=None)
                self.connect(SSHStoragePath=None)

    @unittest.skipUnless(os.getuid() == 0, "only root can do what others do")
    def test_keys_that_others_have_put_there(self):
        us, other = 0, 65534
        impostor = self.start_server()
        impostor.authorize(self.server.client_key)
        planted = tempfile.mkdtemp(dir=self.storage)
        self.connect(impostor, SSHStoragePath=planted)
        (name,) = os.listdir(planted)
        home = tempfile.mkdtemp(dir=self.storage)
        self.work_in("/proc/self", home)
        self.connect(SSHStoragePath=None)
        for case, (folder_mode, folder_owner, file_owner, file_mode, link) in {
                "a folder for all": (0o1777, us, other, 0o644, False), "without a sticky bit": (0o777, us, other, 0o644, False),
                "for a group": (0o775, us, other, 0o644, False), "of somebody else": (0o755, other, other, 0o644, False),
                "a key of somebody else": (0o755, us, other, 0o644, False), "a key that all may write": (0o755, us, us, 0o666, False),
                "a link to such a key": (0o755, us, other, 0o644, True)}.items():
            with self.subTest(case):
                folder = tempfile.mkdtemp(dir=self.storage)
                path = os.path.join(folder, name)
                file = path + ".target" if link else path
                shutil.copy(os.path.join(planted, name), file)
                if link:
                    os.symlink(file, path)
                os.chmod(file, file_mode)
                os.chown(file, file_owner, file_owner)
                os.chmod(folder, folder_mode)
                os.chown(folder, folder_owner, folder_owner)
                os.chdir(folder)
                self.assertRefused("/.config/postgresql/ssh/" + name, impostor, SSHStoragePath=None)
                self.connect(SSHStoragePath=None)
                os.environ["HOME"] = tempfile.mkdtemp(dir=self.storage)  # Nothing is known there.
                self.connect(SSHStoragePath=None)
                self.assertRefused(name, impostor, SSHStoragePath=None)
                os.environ["HOME"] = home

    @unittest.skipUnless(os.getuid() == 0, "only root can do what others do")
    def test_homes_where_others_can_write(self):
        """They can take away the key that was learned there, so it is kept elsewhere."""
        impostor = self.start_server()
        impostor.authorize(self.server.client_key)
        for case, (home_mode, owner) in {"others have made the folder": (0o1777, 65534), "they can move it": (0o777, 0)}.items():
            with self.subTest(case):
                home, current = tempfile.mkdtemp(dir=self.storage), tempfile.mkdtemp(dir=self.storage)
                folder = home + "/.config/postgresql/ssh"
                os.makedirs(folder)
                os.chown(folder, owner, owner)
                os.chmod(home, home_mode)
                self.work_in(current, home + "/")
                self.connect(SSHStoragePath=None)
                shutil.rmtree(home + "/.config")
                self.assertRefused(current, impostor, SSHStoragePath=None)

    @unittest.skipUnless(os.getuid() == 0, "only root can do what others do")
    def test_a_known_gateway_stays_known(self):
        """In a container that has the folder of its host, and after `chmod -R 777 ~`."""
        impostor = self.start_server()
        impostor.authorize(self.server.client_key)
        home = tempfile.mkdtemp(dir=self.storage)
        self.work_in(tempfile.mkdtemp(dir=self.storage), home)
        os.mkdir(home + "/.config")
        os.chown(home + "/.config", 65534, 65534)
        self.connect(SSHStoragePath=None)
        made = os.stat(home + "/.config/postgresql/ssh")  # His programs on the host read it, but he may put a link in its way.
        self.assertEqual((made.st_uid, oct(made.st_mode & 0o777)), (0, "0o755"))
        for top, owner, mode in ("/.config", 65534, 0o755), ("/.config", 65534, 0o777), ("", 0, 0o777):
            with self.subTest(top + "/", owner=owner, mode=oct(mode)):
                for path, _, files in os.walk(home + top):
                    for name in [path, *(os.path.join(path, file) for file in files)]:
                        os.chown(name, owner, owner)
                        os.chmod(name, mode)
                self.assertRefused(home, impostor, SSHStoragePath=None)
                self.connect(SSHStoragePath=None)


class LoginTest(SshTest):
    def connect_to_peer(self, *options, script="ssh_peer.py", **parameters):
        settings = {"SSHPort": self.start_peer(script, *options), "SSHUserName": "me", "SSHPassword": "secret", "SSHClientKey": "",
                    "SSHStoragePath": tempfile.mkdtemp(dir=self.storage)}
        return self.connect(**{**settings, **parameters})

    def test_user_keys(self):
        kinds = [("-t", "rsa", "-b", "2048"), ("-t", "ecdsa", "-b", "256"), ("-t", "ecdsa", "-b", "384"),
                 ("-t", "ecdsa", "-b", "521"), ("-t", "ed25519")]
        forms = {"RFC4716": (), "PEM": ("-m", "PEM"), "PKCS8": ("-m", "PKCS8")}
        for kind in kinds:
            for form, option in forms.items():
                for phrase in ("", "a phrase"):
                    if "ed25519" in kind and option:
                        continue  # There is no such form of it.
                    with self.subTest(" ".join(kind), form=form, phrase=phrase):
                        key = os.path.join(tempfile.mkdtemp(dir=self.storage), "user")
                        make_key(key, *kind, *option, "-N", phrase)
                        self.server.authorize(key)
                        self.connect(SSHClientKey=key, SSHClientKeyPassword=phrase)

    def test_a_key_that_comes_a_moment_later(self):
        late = os.path.join(self.storage, "late")
        coming = threading.Timer(0.7, os.symlink, (self.server.client_key, late))
        coming.start()
        self.addCleanup(coming.join)
        self.connect(SSHClientKey=late, SSHHostName=" 127.0.0.1 ")
        with self.assertRaisesRegex(postgresql.OperationalError, "Cannot open the file"):
            self.connect(SSHClientKey=late + ".never", **{"Connect Timeout": 1})

    def test_files_that_hold_no_such_key(self):
        """They are refused at once."""
        with open(self.server.path("host_rsa.pub")) as file:
            key = file.read()
        path = os.path.join(self.storage, "given")
        started = time.monotonic()
        for setting, content, reason in (("SSHServerKey", "127.0.0.1 " + key, "given.*begins like"), ("SSHServerKey", key[:100], "given"),
                                         ("SSHClientKey", "-----BEGIN PRIVATE KEY-----\nMC4C", "given"),
                                         ("SSHClientKey", key, "must be a private key")):
            with open(path, "w") as file:
                file.write(content)
            with self.subTest(setting, content=content), self.assertRaisesRegex(postgresql.OperationalError, reason):
                self.connect(**{setting: path})
        self.assertLess(time.monotonic() - started, 4)

    def test_putty_keys(self):
        for version in ("2", "3"):
            for phrase in ("", "a phrase"):
                with self.subTest(version=version, phrase=phrase), tempfile.NamedTemporaryFile("w") as new:
                    new.write(phrase)
                    new.flush()
                    key = os.path.join(self.storage, "user.ppk")
                    subprocess.run(["puttygen", self.server.client_key, "-O", "private", "-o", key, "--new-passphrase",
                                    new.name, "--ppk-param", "version=" + version], check=True, env=ENVIRONMENT)
                    self.connect(SSHClientKey=key, SSHClientKeyPassword=phrase)

    def test_passwords(self):
        for login in ("password", "keyboard-interactive"):
            with self.subTest(login):
                self.connect_to_peer("login=" + login)
                with self.assertRaisesRegex(postgresql.OperationalError, "Authentication failed") as refused:
                    self.connect_to_peer("login=" + login, SSHPassword="wrong word")
                self.assertNotIn("wrong word", str(refused.exception))

    def test_a_user_that_the_server_does_not_know(self):
        with self.assertRaisesRegex(postgresql.OperationalError, "Authentication failed"):
            self.connect(SSHUserName="nobody-of-that-name")
        with self.assertRaisesRegex(postgresql.OperationalError, "No SSH password or key was given"):
            self.connect(SSHClientKey=None)

    def test_what_a_server_may_take(self):
        for options in (("window=4294967295", "packet=4294967295"), ("window=3000", "packet=1000")):
            with self.subTest(options):
                cursor = self.connect_to_peer(*options).cursor()
                self.assertEqual(cursor.execute("SELECT length(:t)", ("x" * 100000,)).fetchone(), (100000,))
        with self.assertRaisesRegex(postgresql.OperationalError, "takes no data"):
            self.connect_to_peer("packet=0")

    def test_servers_that_speak_something_else(self):
        for greeting in (b"SSH-2.0-x\r\n" + b"\xff" * 100, b"x" * 9000, b"x\n" * 2000, b"SSH-1.5-old\r\n", b"SSH-2.0-x\n\0\0\0\0"):
            with self.subTest(greeting[:20]), self.assertRaises(postgresql.OperationalError):
                self.connect_to_peer("greeting", greeting.hex(), script="ssh_liar.py")
        with self.assertRaisesRegex(postgresql.OperationalError, "timed out"):
            self.connect_to_peer("greeting", b"220 Mail\r\n".hex(), script="ssh_liar.py", **{"Connect Timeout": 1})

    def test_key_exchanges_that_would_keep_no_secret(self):
        def text(data):
            return struct.pack(">I", len(data)) + data
        group, reply = b"\x1f", b"\x1f" + text(b"key")
        generator, signature = text(b"\2"), text(b"")
        cases = [
            ("diffie-hellman-group14-sha256", reply + text(b"") + signature, "out of range"),
            ("diffie-hellman-group14-sha256", reply + text(b"\1") + signature, "out of range"),
            ("diffie-hellman-group14-sha256", reply + text(b"\0" + b"\xff" * 256) + signature, "out of range"),
            ("diffie-hellman-group-exchange-sha256", group + text(b"") + generator, "Illegal"),
            ("diffie-hellman-group-exchange-sha256", group + text(b"\x7f" + b"\xff" * 63) + generator, "Illegal"),
            ("diffie-hellman-group-exchange-sha256", group + text(b"\x7f" + b"\xfe" * 255) + generator, "Illegal"),
            ("diffie-hellman-group-exchange-sha256", group + text(b"\x7f" + b"\xff" * 60000) + generator, "Illegal"),
            ("diffie-hellman-group-exchange-sha256", group + text(b"\x7f" + b"\xff" * 255) + text(b"\1"), "Illegal"),
            ("ecdh-sha2-nistp256", reply + text(b"\0") + signature, "point"),
            ("curve25519-sha256", reply + text(bytes(32)) + signature, "Infinitive"),
            ("curve25519-sha256", b"\x15", "unexpected packet"),
            ("curve25519-sha256", b"\1" + bytes(4) + text(b"Go away") + text(b""), "Go away"),
            ("curve25519-sha256", b"\x1f\xff\xff\xff\xff", "Unexpected end"),
        ]
        for method, answer, error in cases:
            with self.subTest(method, answer=answer[:20], error=error):
                with self.assertRaisesRegex(postgresql.OperationalError, error):
                    self.connect_to_peer("exchange", method, answer.hex(), script="ssh_liar.py")

    def test_messages_that_make_no_sense(self):
        channel = struct.pack(">I", 1)
        cases = [
            (b"\x5e" + channel + b"\xff\xff\xff\xff", "Unexpected end"),  # Data longer than their message.
            (b"\x5c" + channel + struct.pack(">III", 1, 0, 0), "closed the connection"),  # It refuses to open what is open.
            (b"\x15", "unexpected packet"),  # New keys that nobody asked for.
        ]
        for message, error in cases:
            with self.subTest(error), self.assertRaisesRegex(postgresql.OperationalError, error):
                self.connect_to_peer("answer=" + message.hex(), **{"Connect Timeout": 5})

    def test_nobody_on_the_way_removes_a_message(self):
        server = self.start_server("Ciphers chacha20-poly1305@openssh.com")  # It looks at one message at a time.
        for added in range(3):
            with self.subTest(added), self.assertRaisesRegex(postgresql.OperationalError, "unexpected packet"):
                self.connect(server, SSHPort=self.start_peer("ssh_liar.py", "swap", str(added), str(server.port)))

    def test_a_changed_bit_ends_the_connection(self):
        # In the key exchange, in the login, and in the data.
        for position in (100, 1300, 1500, 1900, 2300, 2700, 3500, 10000, 50000):
            with self.subTest(position), self.assertRaises(postgresql.OperationalError):
                port = self.start_peer("ssh_liar.py", "flip", str(position), str(self.server.port))
                cursor = self.connect(SSHPort=port, **{"Connect Timeout": 5}).cursor()
                cursor.execute("SELECT repeat('x', 100000)")


if __name__ == "__main__":
    unittest.main()
