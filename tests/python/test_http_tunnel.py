import os
import signal
import subprocess
import sys
import tempfile
import threading
import time
import unittest
import urllib.request

import postgresql
from database import LOGIN_PASSWORD, DatabaseTest, create_table, psql, run_program
from test_proxy import start_proxy

SCRIPT = os.path.join(os.path.dirname(os.path.abspath(__file__)), "..", "support", "http_tunnel.py")


class TunnelTest(DatabaseTest):
    """Each test has a tunnel script of its own; the word in its address says how it behaves."""

    def setUp(self):
        self.address = "http://127.0.0.1:%d/" % self.start_script()

    def start_script(self, *arguments):
        """Returns its port."""
        environment = dict(os.environ)
        environment.pop("LD_PRELOAD", None)
        script = subprocess.Popen([sys.executable, SCRIPT, *arguments], env=environment,
                                  stdin=subprocess.PIPE, stdout=subprocess.PIPE)
        self.addCleanup(script.wait)
        self.addCleanup(script.stdout.close)
        self.addCleanup(script.stdin.close)
        return int(script.stdout.readline())

    def tunnel(self, behaviour="", **parameters):
        return self.connect(UseHttp=True, HttpUrl=self.address + behaviour, **parameters)

    def ask(self, what):
        with urllib.request.urlopen(self.address + what) as answer:
            return answer.read().decode()

    def test_data_both_ways(self):
        data = os.urandom(5000000)
        for behaviour in "", "slow", "short", "serial", "moved":
            with self.subTest(behaviour):
                cursor = self.tunnel(behaviour).cursor()
                self.assertEqual(cursor.execute("SELECT CAST(:data AS bytea), 'é'", (data,)).fetchall(), [(data, "é")])
                cursor.execute("SELECT n, repeat('x', n % 1000) FROM generate_series(1, 5000) n")
                self.assertTrue(all(row == (n, "x" * (n % 1000)) for n, row in enumerate(cursor.fetchall(), 1)))

    def test_live_connections_are_used_again(self):
        cursor = self.tunnel().cursor()
        for number in range(50):
            cursor.execute("SELECT %d" % number)
        self.assertGreater(self.ask("log").count("r"), 50)
        self.assertLess(int(self.ask("connections")), 10)

    def test_logins(self):
        for user in "login_trust", "login_password", "login_md5", "login_scram":
            self.tunnel(UserId=user, Password=LOGIN_PASSWORD).close()
        with self.assertRaisesRegex(postgresql.OperationalError, "^Authentication failed$"):
            self.tunnel(UserId="login_scram", Password="wrong")
        self.tunnel("login", HttpUserName="me", HttpPassword="secret").close()
        with self.assertRaisesRegex(postgresql.Error, "^Cannot establish HTTP connection: Unauthorized"):
            self.tunnel("login", HttpUserName="me", HttpPassword="wrong")
        self.tunnel("moved-login", HttpUserName="me", HttpPassword="secret").close()
        self.tunnel("elsewhere", HttpUserName="me", HttpPassword="secret").close()
        with self.assertRaisesRegex(postgresql.Error, "^Cannot establish HTTP connection: .*refused"):
            self.tunnel(Port=1)

    def test_an_answer_may_take_longer_than_connecting(self):
        for behaviour, seconds in ("", 3), ("short", 1):
            cursor = self.tunnel(behaviour, ConnectionTimeout=2).cursor()
            self.assertEqual(cursor.execute("SELECT pg_sleep(%d)::text, 42" % seconds).fetchone(), ("", 42))

    def test_an_idle_tunnel_is_kept_alive(self):
        good, unlucky, lost = [self.tunnel(behaviour) for behaviour in ("idle", "idle-l.1.gone", "idle-l.1.error")]
        time.sleep(2.5)
        self.assertIn("l", self.ask("log"))
        for connection in good, unlucky:
            self.assertEqual(connection.cursor().execute("SELECT 42").fetchone(), (42,))
        with self.assertRaisesRegex(postgresql.Error, "broken"):
            lost.cursor().execute("SELECT 42")

    def test_ctrl_c(self):
        connection = self.tunnel()
        cursor = connection.cursor()
        start = time.monotonic()
        with self.assertRaises(KeyboardInterrupt):
            threading.Timer(0.3, os.kill, (os.getpid(), signal.SIGINT)).start()
            cursor.execute("SELECT pg_sleep(20)")
        self.assertLess(time.monotonic() - start, 10)
        self.assertEqual(cursor.execute("SELECT 42").fetchone(), (42,))

    def test_several_threads(self):
        results = []

        def work(number):
            cursor = self.tunnel().cursor()
            for length in range(30):
                row = (number, "x" * length * 1000)
                results.append(cursor.execute("SELECT CAST(:n AS int), CAST(:text AS text)", row).fetchone() == row)

        threads = [threading.Thread(target=work, args=(number,), daemon=True) for number in range(6)]
        for thread in threads:
            thread.start()
        for thread in threads:
            thread.join(60)
        self.assertEqual(results, [True] * 180)

    def test_through_a_proxy(self):
        for rules in "", "\nConnectPort 443":  # as Debian installs them, proxies open no other tunnels
            with self.subTest(rules), tempfile.TemporaryDirectory() as folder:
                proxy, port = start_proxy(folder, "BasicAuth me secret" + rules)
                self.addCleanup(proxy.wait)
                self.addCleanup(proxy.terminate)
                settings = {"Proxy Host Name": "127.0.0.1", "Proxy Port": port, "Proxy User Name": "me"}
                cursor = self.tunnel(**settings, **{"Proxy Password": "secret"}).cursor()
                self.assertEqual(cursor.execute("SELECT repeat('x', 1000000)").fetchone(), ("x" * 1000000,))
                with self.assertRaisesRegex(postgresql.Error, "^Cannot establish HTTP connection: "):
                    self.tunnel(**settings, **{"Proxy Password": "wrong"})

    def test_with_encryption(self):
        with tempfile.TemporaryDirectory() as folder:
            certificate, key = os.path.join(folder, "certificate"), os.path.join(folder, "key")
            subprocess.run(["openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-subj", "/CN=gate",
                            "-keyout", key, "-out", certificate], stderr=subprocess.DEVNULL, check=True)
            port = self.start_script(certificate, key)
        self.address = "https://127.0.0.1:%d/" % port
        with self.assertRaisesRegex(postgresql.Error, "ertificate"):
            self.tunnel()
        data = os.urandom(5000000)
        for mode in "smDisable", "smRequire":
            cursor = self.tunnel(HttpTrustServerCertificate=True, SSLMode=mode, SSLCACert=os.environ["PGSSLROOTCERT"]).cursor()
            self.assertEqual(cursor.execute("SELECT CAST(:data AS bytea)", (data,)).fetchone(), (data,))
            self.assertEqual(cursor.execute("SELECT ssl FROM pg_stat_ssl WHERE pid = pg_backend_pid()").fetchone(),
                             (mode == "smRequire",))

    def test_the_end_of_the_database_session(self):
        for behaviour in "", "short":
            connection = self.tunnel(behaviour)
            cursor = connection.cursor()
            psql("SELECT pg_terminate_backend(%d)" % cursor.execute("SELECT pg_backend_pid()").fetchone())
            for error in postgresql.OperationalError, postgresql.InterfaceError:
                with self.assertRaises(error):
                    cursor.execute("SELECT 1")

    def test_a_broken_exchange_ends_the_session_and_repeats_nothing(self):
        """Whatever happened to the request or its reply: a right answer or an error, then errors."""
        create_table("written", "n int")
        cases = ["%s.%d.%s" % (action, number, how) for action in "rw" for number in (1, 3, 5, 6, 7, 8)
                 for how in ("gone", "cut2", "502", "303", "error", "odd")]
        done = [0] * len(cases)
        failures = 0
        for number, case in enumerate(cases):
            with self.subTest(case):
                try:
                    cursor = self.tunnel(case).cursor()
                    for _ in range(3):
                        cursor.execute("INSERT INTO written VALUES (%d)" % number)
                        done[number] += 1
                        self.assertEqual(cursor.execute("SELECT repeat('x', 100)").fetchone(), ("x" * 100,))
                except postgresql.Error:
                    failures += 1
                    if done[number]:
                        with self.assertRaises(postgresql.Error):
                            cursor.execute("INSERT INTO written VALUES (%d)" % number)
        self.assertEqual(failures, len(cases))
        written = psql("SELECT count(w) FROM generate_series(0, %d) i LEFT JOIN written w ON n = i GROUP BY i ORDER BY i"
                       % (len(cases) - 1))
        for case, confirmed, found in zip(cases, done, map(int, written.split())):
            self.assertIn(found - confirmed, (0, 1), case)

    def test_processes(self):
        settings = "UseHttp=True, HttpUrl='%s'" % self.address
        self.assertEqual(run_program("""
connection = connect(%s)
cursor = connection.cursor().execute("SELECT 1")
child = os.fork()
if child == 0:
    del cursor, connection
    connect(%s).cursor().execute("SELECT 1")
    sys.exit()
status = os.waitpid(child, 0)[1]
print(status, cursor.execute("SELECT 42").fetchone())
threading.Thread(target=cursor.execute, args=("SELECT pg_sleep(1)",), daemon=True).start()
time.sleep(0.3)
""" % (settings, settings)), "0 (42,)\n")


if __name__ == "__main__":
    unittest.main()
