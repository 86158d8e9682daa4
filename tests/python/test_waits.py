import os
import subprocess
import sys
import time
import unittest
from concurrent.futures import ThreadPoolExecutor

import postgresql
from database import DatabaseTest, connect, create_table, psql, run_program
from ssh_server import SshServer

SERVER = os.path.join(os.path.dirname(__file__), "..", "support", "slow_server.py")


class WaitTest(unittest.TestCase):
    """However a server or network behaves, a wait ends in time or by Ctrl-C."""

    def start(self, *arguments):
        server = subprocess.Popen([sys.executable, SERVER, *arguments], stdout=subprocess.PIPE, encoding="ascii")
        self.addCleanup(server.stdout.close)
        self.addCleanup(server.wait)
        self.addCleanup(server.kill)
        return server.pid, int(server.stdout.readline())

    def test_connecting_has_one_deadline(self):
        for behaviour in "bytes", "notices", "passwords":
            with self.subTest(behaviour):
                _, port = self.start(behaviour)
                start = time.monotonic()
                with self.assertRaisesRegex(postgresql.Error, "timed out"):
                    connect(Server="127.0.0.1", Port=port, ConnectTimeout=1)
                self.assertLess(time.monotonic() - start, 30)

    def test_a_login_takes_few_messages(self):
        for code in "R", "N":
            with self.subTest(code):
                _, port = self.start("flood", code)
                start = time.monotonic()
                with self.assertRaisesRegex(postgresql.Error, "Unexpected server response"):
                    connect(Server="127.0.0.1", Port=port, ConnectTimeout=0)
                self.assertLess(time.monotonic() - start, 30)

    def flood(self, host, port, codes, **settings):
        """The answer never ends and never pauses. PORT in the settings is that of a relay in front of host and port."""
        _, relay = self.start("relay", host, str(port))
        settings = {key: str(value).replace("PORT", str(relay)) for key, value in settings.items()}
        for code, expected in codes.items():
            with self.subTest(code):
                self.assertEqual(run_program("""
import signal
signal.signal(signal.SIGINT, signal.default_int_handler)
cursor = connect(**%r).cursor()
try:
    for number in range(2):
        threading.Timer(0.5 + number, os.kill, (os.getpid(), signal.SIGINT)).start()
    cursor.execute("SELECT 'FLOOD %s'")
except (KeyboardInterrupt, postgresql.Error) as error:
    print(type(error).__name__, flush=True)
os._exit(0)
""" % (settings, code)), expected + "\n")

    def test_a_server_that_never_stops_talking(self):
        self.flood(os.environ["PGHOST"], os.environ["PGPORT"], {
            "N": "KeyboardInterrupt", "A": "KeyboardInterrupt", "C": "PgOperationalError", "G": "PgOperationalError"},
            Server="127.0.0.1", Port="PORT")

    def fall_silent(self, host, port, **settings):
        """Stops a relay in front of host and port. The settings lead through it where they say PORT."""
        def run(work, interrupts, pooling):
            process, relay = self.start("relay", host, str(port))
            way = {key: str(value).replace("PORT", str(relay)) for key, value in settings.items()}
            silent, printed = run_program("""
import signal
signal.signal(signal.SIGINT, signal.default_int_handler)  # whatever the shell of the tests has set
settings = %r
postgresql.connection_pool.enabled = %s
connection = connect(**settings, Autocommit=False)
cursor = connection.cursor().execute("SELECT 1")
relay = %d
os.kill(relay, signal.SIGSTOP)
while " T " not in open("/proc/%%d/stat" %% relay).read():
    pass
print(time.monotonic())
try:
    for number in range(%d):
        threading.Timer(0.5 + number, os.kill, (os.getpid(), signal.SIGINT)).start()
    %s
    print("done")
except KeyboardInterrupt:
    signal.signal(signal.SIGINT, signal.SIG_IGN)  # one that comes late
    print("interrupted")
""" % (way, pooling, process, interrupts, work)).split()
            return printed, time.monotonic() - float(silent)

        cases = [(*work, pooling) for pooling in (False, True) for work in (
            ("connect(**settings, ConnectTimeout=0)", 1), ("cursor.execute('SELECT 42')", 2), ("connection.commit()", 2),
            ("connection.close()", 0), ("pass", 0))]
        with ThreadPoolExecutor() as threads:
            for case, result in [(case, threads.submit(run, *case)) for case in cases]:
                with self.subTest(case):
                    printed, duration = result.result()
                    self.assertEqual(printed, "interrupted" if case[1] else "done")
                    self.assertLess(duration, 30)

    def test_a_pooled_session_of_a_dead_machine(self):
        """A new one must come about in the time for connecting."""
        for validates in False, True:
            with self.subTest(validates=validates):
                relay, port = self.start("relay", os.environ["PGHOST"], os.environ["PGPORT"])
                duration = float(run_program("""
import signal
postgresql.connection_pool.enabled = True
postgresql.connection_pool.validate = %r
settings = {"Server": "127.0.0.1", "Port": %d, "ConnectTimeout": 4}
connection = connect(**settings)
relay = %d
os.kill(relay, signal.SIGSTOP)
while " T " not in open("/proc/%%d/stat" %% relay).read():
    pass
connection.close()
start = time.monotonic()
try:
    connect(**settings).cursor().execute("SELECT 1")
except postgresql.Error:
    print(time.monotonic() - start)
""" % (validates, port, relay)))
                self.assertLess(duration, 7)

    def test_a_network_that_falls_silent(self):
        """One Ctrl-C ends connecting, the second any work. Closing needs none."""
        self.fall_silent(os.environ["PGHOST"], os.environ["PGPORT"], Server="127.0.0.1", Port="PORT")

    def test_a_silent_network_under_tls(self):
        self.fall_silent(os.environ["PGHOST"], os.environ["PGPORT"], Server="127.0.0.1", Port="PORT", SSLMode="smRequire",
                         **{"Trust Server Certificate": True})

    def test_a_silent_network_under_ssh(self):
        with SshServer() as server:
            self.fall_silent("127.0.0.1", server.port, UseSSH=True, SSHHostName="127.0.0.1", SSHPort="PORT",
                             SSHUserName=server.user, SSHClientKey=server.client_key, SSHStoragePath=server.folder)
            self.flood(os.environ["PGHOST"], os.environ["PGPORT"], {"N": "KeyboardInterrupt"},
                       Server="127.0.0.1", Port="PORT", UseSSH=True, SSHHostName="127.0.0.1", SSHPort=server.port,
                       SSHUserName=server.user, SSHClientKey=server.client_key, SSHStoragePath=server.folder)

    def test_a_silent_network_under_http(self):
        environment = {name: value for name, value in os.environ.items() if name != "LD_PRELOAD"}
        script = subprocess.Popen([sys.executable, os.path.join(os.path.dirname(SERVER), "http_tunnel.py")], env=environment,
                                  stdin=subprocess.PIPE, stdout=subprocess.PIPE)
        with script:
            self.fall_silent("127.0.0.1", int(script.stdout.readline()), UseHttp=True, HttpUrl="http://127.0.0.1:PORT/")


class BusyTest(DatabaseTest):
    def test_notices_that_nobody_reads_take_no_memory(self):
        self.cursor.execute("SET client_min_messages = notice")
        before = self.memory()
        self.cursor.execute("DO $$ BEGIN FOR i IN 1..300000 LOOP RAISE NOTICE 'x'; END LOOP; END $$")
        self.assertLess(self.memory() - before, 30000)

    def test_interrupting_a_server_that_never_pauses(self):
        """The server is told to stop, however fast its rows come."""
        printed = run_program("""
import signal
signal.signal(signal.SIGINT, signal.default_int_handler)
cursor = connect().cursor()
cursor.execute("CREATE TEMP SEQUENCE sent")
try:
    threading.Timer(0.3, os.kill, (os.getpid(), signal.SIGINT)).start()
    cursor.execute("SELECT nextval('sent'), repeat('x', 4000) FROM generate_series(1, 300000)")
except KeyboardInterrupt:
    cursor.execute("SELECT last_value < 300000 FROM sent")
    print(cursor.fetchone()[0])
""")
        self.assertEqual(printed, "True\n")

    def test_interrupting_work_on_many_rows(self):
        """Signals are heard while values are converted, on their way to the server and back."""
        printed = run_program("""
import signal
def give_up(number, frame):
    raise TimeoutError
signal.signal(signal.SIGALRM, give_up)
cursor = connect().cursor()
cursor.execute("CREATE TEMP TABLE stored (n int)")
rows = [(1,)] * 2_000_000
try:
    signal.setitimer(signal.ITIMER_REAL, 0.02)
    cursor.executemany("INSERT INTO stored VALUES (?)", rows)
except TimeoutError:
    print(cursor.execute("SELECT count(*) FROM stored").fetchone()[0])
cursor.rowtype = dict
cursor.execute("SELECT i, i AS j FROM generate_series(1, 500000) i")
try:
    signal.setitimer(signal.ITIMER_REAL, 0.02)
    cursor.fetchall()
except TimeoutError:
    print(cursor.rownumber, len(cursor.fetchall()))
""")
        self.assertEqual(printed, "0\n0 500000\n")

    def test_interrupting_an_upload(self):
        """The server does not listen while values are on their way. No more of them are sent, and none is stored."""
        create_table("uploads", "number int, content bytea")
        server = subprocess.Popen([sys.executable, SERVER, "narrow", os.environ["PGHOST"], os.environ["PGPORT"]],
                                  stdout=subprocess.PIPE, encoding="ascii")
        self.addCleanup(server.stdout.close)
        self.addCleanup(server.wait)
        self.addCleanup(server.kill)
        port = int(server.stdout.readline())
        cases = {"rows": "executemany('INSERT INTO uploads VALUES (?, ?)', [(n, bytes(1000000)) for n in range(40)])",
                 "one value": "execute('INSERT INTO uploads VALUES (?, ?)', (1, bytes(40000000)))",
                 "a later text": "execute('SELECT 1').execute('INSERT INTO uploads VALUES (?, ?)', (1, 'x' * 40000000))",
                 "the text itself": "execute('DO $$ BEGIN PERFORM length(:v), pg_sleep(20); END $$', ('x' * 20000000,))",
                 "one row after the other": "executemany('DO $$ BEGIN INSERT INTO uploads VALUES (:n, :c); END $$', "
                                            "[(n, 'x' * 100000) for n in range(1000)])"}
        for what, work in cases.items():
            for autocommit in True, False:
                stores_rows = what == "one row after the other" and autocommit  # Each is a transaction of its own.
                with self.subTest(what, autocommit=autocommit):
                    psql("TRUNCATE uploads")
                    self.assertEqual(run_program("""
import signal
signal.signal(signal.SIGINT, signal.default_int_handler)
connection = connect(Server="127.0.0.1", Port=%d, Autocommit=%s)
cursor = connection.cursor()
watcher = connect().cursor()
def interrupt():
    global pressed
    while %s and watcher.execute("SELECT count(*) FROM uploads").fetchone()[0] < 2:
        time.sleep(0.1)
    pressed = time.monotonic()
    os.kill(os.getpid(), signal.SIGINT)
threading.Timer(1, interrupt).start()
try:
    cursor.%s
except KeyboardInterrupt:
    print("interrupted" if time.monotonic() < pressed + 15 else "late")
if %s:
    connection.rollback()
cursor.execute("INSERT INTO uploads VALUES (-1)")
connection.commit()
""" % (port, autocommit, stores_rows, work, what == "a later text")), "interrupted\n")
                    stored = psql("SELECT number FROM uploads ORDER BY number LIMIT 3").split()
                    if stores_rows:
                        self.assertGreater(len(stored), 1)
                    else:
                        self.assertEqual(stored, ["-1"])

    def test_a_statement_cancelled_while_it_is_planned(self):
        """It does not run again, as one does whose values were refused."""
        self.cursor.execute("CREATE TEMP SEQUENCE planned")
        self.cursor.execute("CREATE FUNCTION pg_temp.plan_slowly(n int) RETURNS int IMMUTABLE LANGUAGE plpgsql AS "
                            "$$ BEGIN PERFORM nextval('planned'), pg_sleep(20); RETURN n; END $$")
        self.cursor.execute("SET statement_timeout = 300")
        with self.assertRaisesRegex(postgresql.Error, "statement timeout"):
            self.cursor.execute("SELECT pg_temp.plan_slowly(:n)", (5,))
        self.assertEqual(self.fetch("SELECT last_value FROM planned"), 1)

    @staticmethod
    def memory():
        with open("/proc/self/status") as status:
            return next(int(line.split()[1]) for line in status if line.startswith("VmHWM"))


if __name__ == "__main__":
    unittest.main()
