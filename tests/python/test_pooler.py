"""Behind a pooler in transaction mode each transaction may run in another session of the server, or on another server."""
import os
import shutil
import socket
import subprocess
import sys
import tempfile
import time
import unittest
import unittest.mock
from datetime import date, datetime, timezone

import postgresql
from database import close, connect, create_table, psql, run_program
from server import ENVIRONMENT, Server, free_port

RUNS = 130  # After which a statement would have a plan, if it were the server's own session.


@unittest.skipUnless(shutil.which("pgbouncer"), "pgbouncer is not installed")
class PoolerTest(unittest.TestCase):
    SESSIONS = 3

    def setUp(self):
        self.start("transaction")

    def start(self, mode):
        self.folder = tempfile.mkdtemp(prefix="pooler-test-")
        self.addCleanup(shutil.rmtree, self.folder, ignore_errors=True)
        self.port = free_port()
        self.lead_to(os.environ, mode)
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

    def lead_to(self, server, mode="transaction"):
        with open(self.folder + "/settings", "w") as file:
            file.write("[databases]\n%s = host=%s port=%s user=%s password=%s\n"
                       "[pgbouncer]\nlisten_addr = 127.0.0.1\nlisten_port = %d\nunix_socket_dir =\nauth_type = any\n"
                       "admin_users = %s\npool_mode = %s\ndefault_pool_size = %d\nserver_round_robin = 1\n"
                       % (os.environ["PGDATABASE"], server["PGHOST"], server["PGPORT"], server["PGUSER"], server["PGPASSWORD"],
                          self.port, os.environ["PGUSER"], mode, self.SESSIONS))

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

    def test_a_schema_is_that_of_its_connection(self):
        """In each transaction, and of nobody else, whichever way a statement goes."""
        def run(*texts):
            return lambda cursor, owner: [cursor.execute(text % owner if "%" in text else text) for text in texts]

        add, literal = "INSERT INTO owned VALUES (:owner)", "INSERT INTO owned VALUES ('%s')"
        cases = {
            "a value": (lambda cursor, owner: cursor.execute(add, (owner,)), 1),
            "a value that is described": (lambda cursor, owner: cursor.execute(
                "INSERT INTO owned SELECT :owner WHERE 1.5 = :number", (owner, 1.5)), 1),
            "many": (lambda cursor, owner: cursor.executemany(add, [(owner,)] * 300), 300),
            "a procedure": (lambda cursor, owner: cursor.callproc("add_one", (owner,)), 1),
            "a block": (run("DO $$ BEGIN INSERT INTO owned VALUES ('%s'); END $$"), 1),
            "a script": (run(literal + "; CREATE TABLE made (); DROP TABLE made"), 1),
            "transactions in SQL": (run(
                "BEGIN ISOLATION LEVEL SERIALIZABLE", literal, "SAVEPOINT here", literal, "ROLLBACK TO here", literal,
                "COMMIT AND CHAIN", literal, "ROLLBACK AND CHAIN", literal, "COMMIT"), 3),
            "its own path, for a transaction": (run(
                "BEGIN", "SET LOCAL search_path = pg_catalog", "SAVEPOINT here", "ROLLBACK TO here", "SHOW search_path", "COMMIT",
                literal), 1),
            "its own path, behind a function in SQL": (run(
                "SET LOCAL search_path = pg_catalog; CREATE OR REPLACE FUNCTION public.one() RETURNS int BEGIN ATOMIC SELECT 1;"
                " SELECT CASE WHEN true THEN 1 END; END; SELECT 1 / (current_schema() = 'pg_catalog')::int; COMMIT; " + literal), 1),
        }
        psql("DROP SCHEMA IF EXISTS north, \"So uth\" CASCADE; CREATE SCHEMA north; CREATE SCHEMA \"So uth\"")
        create_table("owned", "owner text")
        psql("CREATE TABLE north.owned (owner text); CREATE TABLE \"So uth\".owned (owner text);"
             "CREATE OR REPLACE PROCEDURE add_one(owner text) LANGUAGE plpgsql AS $$ BEGIN INSERT INTO owned VALUES (owner); END $$")
        found = " UNION ALL ".join("SELECT '%s', owner, count(*) FROM %s.owned GROUP BY owner" % (name.strip('"'), name)
                                   for name in ("public", "north", '"So uth"'))
        for mode in "transaction", "session":
            if mode == "session":
                self.start(mode)
            for autocommit in True, False:
                clients = [("north", self.connect(Schema="north, public", Autocommit=autocommit)),
                           ("So uth", self.connect(Schema='"So uth", public', Autocommit=autocommit)),
                           ("public", self.connect(Autocommit=autocommit))]
                for name, (action, rows) in cases.items():
                    with self.subTest(name, mode=mode, autocommit=autocommit):
                        psql('TRUNCATE owned, north.owned, "So uth".owned')
                        for _ in range(2):
                            for owner, client in clients:
                                action(client.cursor(), owner)
                                client.commit()
                        self.assertEqual(sorted(psql(found).splitlines()),
                                         sorted("%s|%s|%d" % (owner, owner, 2 * rows) for owner, _ in clients))
                for _, client in clients:
                    client.close()

    def test_what_ends_transactions_keeps_the_schema(self):
        """Also when it fails halfway. Nobody else gets it, neither then nor afterwards."""
        add = "INSERT INTO owned VALUES (%d)"
        halves = "BEGIN %s; COMMIT; %s; %%s END" % (add, add)
        cases = [("VACUUM owned;;", 0, None), ("CREATE INDEX CONCURRENTLY ON owned (a)", 0, None), ("VACUUM nothing", 0, 0),
                 ("CALL add_two(:a)", 2, None), ("CALL add_two(:a, 0)", 1, 0),
                 ("DO '%s'" % halves % (1, 2, ""), 2, None), ("DO $$ %s $$" % halves % (3, 4, "PERFORM 1 / 0;"), 1, 0),
                 ("%s; COMMIT; %s" % (add, add) % (5, 6), 2, None),
                 ("BEGIN; %s; COMMIT AND CHAIN; %s; COMMIT; SELECT 'é', nonsense" % (add, add) % (7, 8), 2, 106)]
        psql("DROP SCHEMA IF EXISTS north CASCADE; CREATE SCHEMA north; CREATE TABLE north.owned (a int)")
        create_table("owned", "a int")
        psql("CREATE OR REPLACE PROCEDURE add_two(a int, b int DEFAULT 1) LANGUAGE plpgsql AS "
             "$$ BEGIN INSERT INTO owned VALUES (a); COMMIT; INSERT INTO owned VALUES (a / b); END $$")
        for mode in "transaction", "session":
            if mode == "session":
                self.start(mode)
            cursor = self.connect(Schema="north, public").cursor()
            others = [self.connect().cursor() for _ in range(self.SESSIONS - 1)]
            for text, rows, position in cases:
                with self.subTest(text, mode=mode):
                    psql("TRUNCATE north.owned")
                    values = ((10,),) if ":a" in text else ()
                    if position is None:
                        cursor.execute(text, *values)
                    else:
                        with self.assertRaises(postgresql.Error) as caught:
                            cursor.execute(text, *values)
                        self.assertEqual(caught.exception.position, position)
                    for other in others * 2:
                        self.assertEqual(other.execute("SELECT current_schema()").fetchone(), ("public",))
                    cursor.connection.rollback()
                    self.assertEqual(psql("SELECT count(*) FROM north.owned"), str(rows))
            cursor.connection.close()  # so that the next one gets a session
            psql("TRUNCATE north.owned")
            cursor = self.connect(Schema="north, public", Autocommit=False).cursor()
            with self.assertRaisesRegex(postgresql.Error, "invalid transaction termination"):
                cursor.executemany("CALL add_two(:a)", [(1,), (2,)])
            cursor.connection.close()
            self.assertEqual(psql("SELECT count(*) FROM north.owned"), "0")
        self.assertEqual(psql("SELECT count(*) FROM owned"), "0")

    def test_a_program_may_set_its_own_path(self):
        """As long as the pooler keeps sessions apart."""
        psql("DROP SCHEMA IF EXISTS north CASCADE; CREATE SCHEMA north")
        self.start("session")
        for text in ("SET search_path = pg_catalog", "SET SESSION SCHEMA 'pg_catalog'",
                     "SELECT set_config('search_path', 'pg_catalog', false)"):
            with self.subTest(text):
                connection = self.connect(Schema="north", Autocommit=False)
                cursor = connection.cursor()
                for end, expected in (connection.rollback, "north"), (connection.commit, "pg_catalog"):
                    cursor.execute(text)
                    end()
                    self.assertEqual(cursor.execute("SELECT current_schema()").fetchone(), (expected,))
                connection.close()

    def test_the_console_of_the_pooler(self):
        """It knows no SQL."""
        for settings in {}, {"Autocommit": False}, {"Schema": "public", "CharacterSet": "UTF8"}:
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

    def test_another_server_has_other_numbers_for_types(self):
        """A database is moved while programs stay connected: the pooler is led to the new server in a pause."""
        moment = datetime(2024, 5, 6, 7, 8, 9, tzinfo=timezone.utc)
        cases = [("whole", "bigint", 1500), ("amount", "float8", 1500), ("truth", "bool", True), ("day", "date", date(2024, 5, 6)),
                 ("instant", "timestamptz", moment), ("code", "text", "A1"), ("part", "float8", 0.1 + 0.2)]

        def lead_to(server):
            self.lead_to(server.environment)
            subprocess.run(["psql", "-Xq", "-h", "127.0.0.1", "-p", str(self.port), "-c", "PAUSE", "-c", "RELOAD", "-c", "RESUME",
                            "pgbouncer"], env=ENVIRONMENT, check=True, stdout=subprocess.DEVNULL)

        with Server() as old, Server() as new:
            new.configure("extra_float_digits = 0")
            for server, order in (old, cases), (new, cases[::-1]):
                with unittest.mock.patch.dict(os.environ, server.environment):
                    psql("".join("CREATE DOMAIN %s AS %s;" % case[:2] for case in order) +
                         "CREATE TABLE sales (%s)" % ", ".join("%s_ %s" % (name, name) for name, _, _ in cases))
            lead_to(old)
            cursor = self.connect().cursor()
            for server in old, new, old:
                lead_to(server)
                for number, (name, _, value) in enumerate(cases * 2):
                    for text in ("INSERT INTO sales (%s_) VALUES (:v) RETURNING %s_",
                                 "INSERT INTO sales (%s_) SELECT :v RETURNING %s_, " + str(number)):
                        with self.subTest(name, text=text):
                            self.assertEqual(cursor.execute(text % (name, name), (value,)).fetchone()[0], value)


class PlainPoolerTest(unittest.TestCase):
    def test_a_pooler_that_looks_like_the_server(self):
        """It passes on the server's process number, and what one client sets once would be there for the others."""
        psql("DROP SCHEMA IF EXISTS north CASCADE; CREATE SCHEMA north; CREATE TABLE north.owned (owner text)")
        create_table("owned", "owner text")
        psql("GRANT ALL ON SCHEMA north TO PUBLIC; GRANT ALL ON owned, north.owned TO PUBLIC")
        peer = subprocess.Popen([sys.executable, os.path.join(os.path.dirname(__file__), "..", "support", "plain_pooler.py"),
                                 "login_trust", "2"], env=ENVIRONMENT, stdin=subprocess.PIPE, stdout=subprocess.PIPE)
        self.addCleanup(peer.communicate)
        login = {"Server": "127.0.0.1", "Port": int(peer.stdout.readline()), "UserId": "login_trust"}
        other = connect(**login, Autocommit=False)
        clients = [("north", connect(**login, Schema="north")), ("public", connect(**login)),
                   ("public", connect(**login, CharacterSet="LATIN1"))]
        for client in other, *(client for _, client in clients):
            self.addCleanup(client.close)
        for number in range(RUNS):
            if number % 5 == 0:  # From now on the others have the second session, then the first one again.
                other.cursor().execute("SELECT 1") if number % 10 else other.commit()
            for owner, client in clients:
                cursor = client.cursor()
                cursor.execute("INSERT INTO owned VALUES (:owner)", (owner,))
                self.assertEqual(cursor.execute("SELECT :text || 'é'", ("é",)).fetchone(), ("éé",))
        other.commit()
        self.assertEqual(psql("SELECT 'north', owner, count(*) FROM north.owned GROUP BY 2 UNION ALL "
                              "SELECT 'public', owner, count(*) FROM owned GROUP BY 2 ORDER BY 1"),
                         "north|north|%d\npublic|public|%d" % (RUNS, 2 * RUNS))


if __name__ == "__main__":
    unittest.main()
