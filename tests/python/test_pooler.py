"""Behind a pooler in transaction mode each transaction may run in another session of the server."""
import os
import shutil
import socket
import subprocess
import tempfile
import time
import unittest
import unittest.mock

import postgresql
from database import close, connect, create_table, psql, run_program
from server import ENVIRONMENT, free_port

RUNS = 10  # After which a statement would have a plan, if it were the server's own session.


@unittest.skipUnless(shutil.which("pgbouncer"), "pgbouncer is not installed")
class PoolerTest(unittest.TestCase):
    SESSIONS = 3

    def setUp(self):
        self.folder = tempfile.mkdtemp(prefix="pooler-test-")
        self.addCleanup(shutil.rmtree, self.folder, ignore_errors=True)
        self.port = free_port()
        with open(self.folder + "/settings", "w") as file:
            file.write("[databases]\n%(PGDATABASE)s = host=%(PGHOST)s port=%(PGPORT)s user=%(PGUSER)s password=%(PGPASSWORD)s\n"
                       "[pgbouncer]\nlisten_addr = 127.0.0.1\nunix_socket_dir =\nauth_type = any\nadmin_users = %(PGUSER)s\n"
                       "pool_mode = transaction\nserver_round_robin = 1\n" % os.environ +
                       "listen_port = %d\ndefault_pool_size = %d\n" % (self.port, self.SESSIONS))
        launcher = []
        if os.getuid() == 0:  # It refuses to run as root.
            shutil.chown(self.folder, "postgres")
            launcher = ["setpriv", "--reuid", "postgres", "--regid", "postgres", "--clear-groups"]
        with open(self.folder + "/log", "w") as log:
            process = subprocess.Popen(launcher + ["pgbouncer", self.folder + "/settings"], env=ENVIRONMENT, stdout=log,
                                       stderr=log)
        self.addCleanup(process.wait)
        self.addCleanup(process.terminate)
        for _ in range(500):
            self.assertIsNone(process.poll(), open(self.folder + "/log").read())
            try:
                socket.create_connection(("127.0.0.1", self.port)).close()
                return
            except OSError:
                time.sleep(0.02)
        self.fail("the pooler does not start")

    def connect(self, **parameters):
        connection = connect(Server="127.0.0.1", Port=self.port, **parameters)
        self.addCleanup(close, connection)
        return connection

    def test_known_texts(self):
        create_table("pooled", "a int PRIMARY KEY, b int")
        psql("INSERT INTO pooled SELECT i, 0 FROM generate_series(1, 5) i")
        clients = [self.connect(Autocommit=autocommit) for autocommit in (True, False, True, False, False)]
        rounds = 12
        for number in range(rounds):
            if number == 6:
                psql("ALTER TABLE pooled ADD c text DEFAULT 'new'")
            for key, client in enumerate(clients, 1):
                cursor = client.cursor()
                cursor.execute("UPDATE pooled SET b = b + :n WHERE a = :a", (1, key))
                row = cursor.execute("SELECT * FROM pooled WHERE a = :a", (key,)).fetchone()
                self.assertEqual(row, (key, number + 1) + (("new",) if number >= 6 else ()))
                self.assertEqual(cursor.execute("SELECT :x::text || 'y'", (str(key),)).fetchone(), (str(key) + "y",))
                client.commit()
        self.assertEqual(psql("SELECT sum(b) FROM pooled"), str(rounds * len(clients)))

    def test_batches(self):
        create_table("pooled", "a int")
        program = "for autocommit in True, False:\n" \
                  "    connection = connect(Autocommit=autocommit)\n" \
                  "    connection.cursor().executemany('INSERT INTO pooled VALUES (:a)', [(a,) for a in range(1000)])\n" \
                  "    connection.commit()"
        run_program(program, PGHOST="127.0.0.1", PGPORT=str(self.port))  # One that hangs is ended.
        self.assertEqual(psql("SELECT count(*) FROM pooled"), "2000")

    def test_nothing_is_left_in_the_sessions(self):
        clients = [self.connect(Autocommit=False) for _ in range(self.SESSIONS)]
        for number, client in enumerate(clients * RUNS):
            cursor = client.cursor()
            cursor.execute("SELECT 42")
            cursor.execute("SELECT %d + :x" % number, (7,))  # A value for a new text is tried first.
            if number % 3:
                client.commit()
            else:
                with self.assertRaises(postgresql.Error):
                    cursor.execute("SELECT %d + :x::smallint" % number, (70000,))
                client.rollback()
        sessions = set()
        for client in clients:  # Their transactions are open side by side, each in a session of its own.
            cursor = client.cursor()
            sessions.add(cursor.execute("SELECT pg_backend_pid()").fetchone())
            self.assertEqual(cursor.execute("SELECT statement FROM pg_prepared_statements").fetchall(), [])
        self.assertEqual(len(sessions), self.SESSIONS)

    def test_a_schema_is_refused(self):
        """Others would find it in their sessions."""
        for schema in "pg_catalog", "größe":
            with self.assertRaisesRegex(postgresql.Error, "set the search path of the user on the server"):
                self.connect(Schema=schema)
        for _ in range(2 * self.SESSIONS):
            self.assertEqual(self.connect().cursor().execute("SELECT current_schema()").fetchone(), ("public",))

    def test_the_pooler_says_why_it_ends_a_session(self):
        self.connect(Database="pgbouncer").cursor().execute("SET query_wait_timeout = 1")
        for _ in range(self.SESSIONS):
            self.connect(Autocommit=False).cursor().execute("SELECT 1")
        with self.assertRaisesRegex(postgresql.Error, "query_wait_timeout"):
            self.connect().cursor().execute("SELECT 1")

    def test_the_console_of_the_pooler(self):
        """It knows no SQL."""
        for settings in {}, {"Autocommit": False}, {"CharacterSet": "UTF8"}:
            with self.subTest(**settings):
                cursor = self.connect(Database="pgbouncer", **settings).cursor()
                for _ in range(2):
                    rows = cursor.execute("SHOW POOLS").fetchall()
                    names = [column.name for column in cursor.description]
                    self.assertIn("pgbouncer", [row[names.index("database")] for row in rows])
                    self.assertIsInstance(rows[0][names.index("cl_active")], int)
                cursor.connection.commit()
                with self.assertRaises(postgresql.Error):
                    cursor.execute("SELECT 1")
                cursor.execute("RELOAD")
                self.assertIsNone(cursor.description)


if __name__ == "__main__":
    unittest.main()
