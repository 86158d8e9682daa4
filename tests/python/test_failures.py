import datetime
import os
import pickle
import signal
import sys
import threading
import time
import unittest

import postgresql
from database import DatabaseTest, connect, create_table, psql
from server import Server


class FailureTest(DatabaseTest):
    """After each failure the next statement has its own answer."""

    def test_the_session_goes_on(self):
        create_table("codes", "id int PRIMARY KEY")
        psql("INSERT INTO codes VALUES (1)")
        execute = lambda *arguments: lambda cursor: cursor.execute(*arguments)
        failures = {
            "syntax": execute("SELEC 1"),
            "unknown table": execute("SELECT * FROM missing"),
            "in the middle of the rows": execute("SELECT 1 / (5000 - i) FROM generate_series(1, 10000) i"),
            "in the middle of long rows": execute(
                "SELECT repeat('x', 9000), 1 / (500 - i) FROM generate_series(1, 1000) i"),
            "no statement": execute(";"),
            "too few values": execute("SELECT CAST(:a AS int)"),
            "too many values": execute("SELECT CAST(:a AS int)", (1, 2)),
            "unknown name": execute("SELECT CAST(:a AS int)", {"b": 1}),
            "refused by the server": execute("SELECT CAST(:a AS int)", ("x",)),
            "number too large": execute("SELECT CAST(:a AS int)", (1 << 40,)),
            "second value refused": execute("SELECT CAST(:a AS text), CAST(:b AS int)", ("x" * 100000, 1 << 40)),
            "no value of SQL": execute("SELECT CAST(:a AS text)", (object(),)),
            "half a character": execute("SELECT CAST(:a AS text)", ("\ud800",)),
            "NUL": execute("SELECT CAST(:a AS text)", ("a\0b",)),
            "no date of Python": lambda cursor: cursor.execute(
                "SELECT date 'infinity' FROM generate_series(1, 9)").fetchall(),
            "loading": execute("COPY codes FROM STDIN"),
            "duplicate": execute("INSERT INTO codes VALUES (1)"),
            "duplicate with RETURNING": execute("INSERT INTO codes VALUES (1) RETURNING id"),
            "in the middle of a batch": lambda cursor: cursor.executemany(
                "INSERT INTO codes VALUES (:id)", [(number,) for number in range(250, -1, -1)]),
            "value in the middle of a batch": lambda cursor: cursor.executemany(
                "INSERT INTO codes VALUES (:id)", [(5,)] * 150 + [(1 << 40,)] + [(5,)] * 150),
            "in the middle of a loop": lambda cursor: cursor.executemany(
                "SELECT 1 / CAST(:n AS int)", [(1,), (0,), (1,)]),
            "cancelled": self.cancel,
            "unknown routine": lambda cursor: cursor.callproc("missing", (1,)),
            "exception with notices": execute(
                "DO $$ BEGIN FOR i IN 1..3000 LOOP RAISE NOTICE '%', repeat('n', 500); END LOOP; RAISE 'end'; END $$"),
        }
        for autocommit in True, False:
            connection = self.connect(Autocommit=autocommit)
            cursor = connection.cursor()
            for name, fail in failures.items():
                with self.subTest(name, autocommit=autocommit):
                    with self.assertRaises((postgresql.Error, ValueError, OverflowError)):
                        fail(cursor)
                    connection.rollback()
                    for number in 42, 43, 44:
                        self.assertEqual(cursor.execute("SELECT CAST(:n AS int)", (number,)).fetchall(), [(number,)])
                    connection.rollback()
        self.assertEqual(psql("SELECT id FROM codes"), "1")

    def cancel(self, cursor):
        process = cursor.execute("SELECT pg_backend_pid()").fetchone()[0]
        sleeping = "SELECT count(*) FROM pg_stat_activity WHERE pid = %d AND wait_event = 'PgSleep'" % process

        def cancel_when_sleeping():
            while psql(sleeping) == "0":
                time.sleep(0.01)
            psql("SELECT pg_cancel_backend(%d)" % process)

        thread = threading.Thread(target=cancel_when_sleeping)
        thread.start()
        try:
            cursor.execute("SELECT pg_sleep(20)")
        finally:
            thread.join()

    def test_answers_beside_the_rows(self):
        """Notices, notifications and changed settings between the messages of a result."""
        for statement in (
                "DO $$ BEGIN FOR i IN 1..3000 LOOP RAISE NOTICE '%', repeat('n', 500); END LOOP; END $$",
                "LISTEN here", "NOTIFY here, 'message'", "SET datestyle = 'German'", "SET client_encoding = 'LATIN1'",
                "SET standard_conforming_strings = off", "DISCARD ALL", "DEALLOCATE ALL", "-- nothing", "/* nothing */ ;"):
            with self.subTest(statement):
                try:
                    self.cursor.execute(statement)
                except postgresql.Error:
                    self.assertIn("nothing", statement)
                self.assertEqual(self.fetch("SELECT 42"), 42)

    def test_values_at_the_borders_of_buffers(self):
        for border in 8192, 65536, 1 << 20:
            for length in range(border - 24, border + 3):
                text, number = self.cursor.execute("SELECT repeat('x', :n), 42", (length,)).fetchone()
                self.assertEqual((len(text), number), (length, 42))

    def test_loading_is_refused_before_anything_runs(self):
        create_table("loaded", "id int")
        self.connection.autocommit = False
        self.cursor.execute("INSERT INTO loaded VALUES (1)")
        for statement in ("COPY loaded FROM STDIN", "INSERT INTO loaded VALUES (2); COPY loaded FROM STDIN",
                          "COMMIT; copy loaded (id) from stdin csv; SELECT 1"):
            with self.subTest(statement), self.assertRaisesRegex(postgresql.PgOperationalError, "Use executemany"):
                self.cursor.execute(statement)
        self.assertEqual(psql("SELECT count(*) FROM loaded"), "0")
        self.connection.commit()
        self.assertEqual(psql("SELECT id FROM loaded"), "1")

    def test_copy_to_stdout(self):
        self.cursor.execute("CREATE TEMP TABLE empty ()")
        for statement, expected in (("COPY (SELECT i, 'é' FROM generate_series(1, 20000) i) TO STDOUT",
                                     "".join("%d\té\n" % i for i in range(1, 20001)).encode()),
                                    ("COPY (SELECT 'a' WHERE false) TO STDOUT", b""),
                                    ("COPY (SELECT 1) TO STDOUT (FORMAT binary)",
                                     b"PGCOPY\n\xff\r\n\0" + bytes(8) + b"\0\1\0\0\0\4\0\0\0\1\xff\xff")):
            with self.subTest(statement):
                self.cursor.execute(statement)
                self.assertEqual((self.cursor.description[0].name, self.cursor.rowcount), ("STDOUT", 1))
                self.assertEqual(bytes(self.cursor.fetchone()[0]), expected)

    def test_details_of_a_server_error(self):
        psql("CREATE OR REPLACE FUNCTION complain() RETURNS void LANGUAGE plpgsql AS $$ BEGIN "
             "RAISE 'the message' USING ERRCODE = 'P7777', DETAIL = 'the detail', HINT = 'the hint'; END $$")
        with self.assertRaises(postgresql.PgOperationalError) as caught:
            self.cursor.execute("SELECT complain()")
        error = caught.exception
        self.assertIn("the message", str(error))
        self.assertEqual((error.error_code, error.severity, error.detail_msg, error.hint, error.position),
                         ("P7777", "ERROR", "the detail", "the hint", 0))
        self.assertIn("function complain()", error.call_stack)
        self.assertEqual((error.file_name, error.procedure_name), ("pl_exec.c", "exec_stmt_raise"))
        self.assertGreater(error.line_number, 0)
        # Tracebacks show them where Python has notes.
        notes = ["DETAIL:  the detail", "HINT:  the hint"] if sys.version_info >= (3, 11) else None
        for known in error, pickle.loads(pickle.dumps(error)):
            self.assertEqual((str(known), getattr(known, "__notes__", None)), ("the message", notes))

        with self.assertRaises(postgresql.PgOperationalError) as caught:
            self.cursor.execute("SELECT missing")
        self.assertFalse(hasattr(caught.exception, "__notes__"))
        self.assertEqual((caught.exception.error_code, caught.exception.position), ("42703", 8))
        self.assertNotIsInstance(caught.exception, postgresql.IntegrityError)

        # Handlers ask any error whether the session is gone.
        with self.assertRaises(postgresql.OperationalError) as caught:
            self.cursor.execute("SELECT ?")
        self.assertEqual((caught.exception.error_code, caught.exception.severity), ("", ""))

    def test_a_marker_where_a_name_or_a_keyword_belongs(self):
        create_table("goods", "id int, start int")
        for statement, marker in (
                ("CREATE TABLE :name (id int)", ":name"),
                ("DROP TABLE IF EXISTS ?", "?"),
                ("SELECT 'é' FROM :t WHERE id = 5", ":t"),
                ("SELECT * FROM goods ORDER BY start :direction", ":direction"),
                ("SELECT * FROM goods WHERE id = 1 ORDER BY abs(id) ? LIMIT 5", "?"),
                ("INSERT INTO goods (id, :column) VALUES (1, 2)", ":column"),
                ("UPDATE goods SET id = 1, :column = 2", ":column"),
                ("SELECT id:::type FROM goods", ":type"),
                ("SELECT id AS :alias FROM goods", ":alias"),
                ("COMMENT ON TABLE goods IS :what", ":what"),
                ("SELECT * FROM goods WHERE id :operator 5", ":operator"),
                ("GRANT SELECT ON goods TO :who", ":who"),
                # Or else an expression cannot stand there.
                ("INSERT INTO goods VALUES (1 :start)", ":start"),
                ("SELECT * FROM goods WHERE id :id AND start = 5", ":id"),
                ("SELECT * FROM goods WHERE id IN :list", ":list"),
                ("SELECT INTERVAL :time", ":time"),
                ("SET TimeZone TO :zone", ":zone"),
                ("ALTER USER me PASSWORD :password", ":password"),
                ("NOTIFY news, :text", ":text")):
            for autocommit in True, False:
                self.connection.autocommit = autocommit
                with self.subTest(statement, autocommit=autocommit):
                    with self.assertRaises(postgresql.PgOperationalError) as caught:
                        self.cursor.execute(statement, ("x",))
                    self.assertEqual(str(caught.exception), 'syntax error at or near "%s". A value cannot stand for a name '
                                                            "or a keyword, only for an expression" % marker)
                    self.assertEqual(caught.exception.error_code, "42601")
                self.connection.rollback()
        for operator, instead in ("is", "IS NOT DISTINCT FROM"), ("IS NOT", "IS DISTINCT FROM"):
            with self.assertRaisesRegex(postgresql.PgOperationalError, r"\. Write %s \?$" % instead):
                self.cursor.execute("SELECT * FROM goods WHERE id %s ?" % operator, (None,))

    def test_a_violated_constraint_belongs_to_both_families(self):
        self.cursor.execute("CREATE TEMP TABLE strict (id int PRIMARY KEY CHECK (id > 0))")
        for value, code in (0, "23514"), (None, "23502"):
            for family in postgresql.IntegrityError, postgresql.PgOperationalError:
                with self.subTest(code, family=family), self.assertRaises(family) as caught:
                    self.cursor.execute("INSERT INTO strict VALUES (:id)", (value,))
                self.assertEqual(caught.exception.error_code, code)
        # Tools give it the first name that they know.
        known = [base.__name__ for base in type(caught.exception).__mro__ if base.__name__ in dir(self.connection)]
        self.assertEqual(known[0], "IntegrityError")

    def test_a_lost_session(self):
        for autocommit in True, False:
            with self.subTest(autocommit=autocommit):
                connection = self.connect(Autocommit=autocommit)
                cursor, rows = connection.cursor(), connection.cursor()
                rows.execute("SELECT pg_backend_pid() FROM generate_series(1, 9)")
                psql("SELECT pg_terminate_backend(%d, 5000)" % rows.fetchone())
                with self.assertRaisesRegex(postgresql.OperationalError, "terminating connection"):
                    cursor.execute("SELECT 42")
                for use in (connection.cursor, connection.commit, connection.rollback, connection.cleartypecast,
                            lambda: setattr(connection, "autocommit", autocommit), lambda: cursor.execute("SELECT 42"),
                            lambda: cursor.executemany("SELECT :a::int", []), lambda: cursor.callproc("now"),
                            cursor.fetchone, rows.fetchone):
                    with self.assertRaisesRegex(postgresql.InterfaceError, "^connection is closed$"):
                        use()
                # As programs do that have to try again until the server is back.
                for close in (cursor.close, connection.close) * 2:
                    close()
        self.assertEqual(self.connect().cursor().execute("SELECT 42").fetchall(), [(42,)])


class CrashTest(unittest.TestCase):
    def test_the_reason_of_a_crash(self):
        with Server() as server:
            settings = dict(Port=server.environment["PGPORT"], Password=server.environment["PGPASSWORD"])
            cases = [("SELECT pg_sleep(:n)", 0, 20), ("SELECT length(:t::text)", "", "x" * 20000000)]
            cursors = [connect(**settings).cursor().execute(statement, (first,)) for statement, first, _ in cases]
            victim = connect(**settings).cursor()
            os.kill(victim.execute("SELECT pg_backend_pid()").fetchone()[0], signal.SIGKILL)
            for cursor, (statement, _, value) in zip(cursors, cases):
                with self.subTest(statement):
                    with self.assertRaisesRegex(postgresql.PgOperationalError, "crash of another") as caught:
                        cursor.execute(statement, (value,))
                    self.assertEqual((caught.exception.error_code, caught.exception.severity), ("57P02", "FATAL"))


class ChangedTableTest(DatabaseTest):
    """A known statement runs again after its table has changed: it is right or it raises."""

    def test_select(self):
        changes = [("ALTER TABLE changing ADD c text DEFAULT 'new'", (5, 6, "new")),
                   ("ALTER TABLE changing ALTER a TYPE float8", (5.0, 6, "new")),
                   ("ALTER TABLE changing ALTER b TYPE text", (5.0, "6", "new")),
                   ("ALTER TABLE changing ALTER b TYPE int[] USING ARRAY[6]", (5.0, "{6}", "new")),
                   ("ALTER TABLE changing DROP c", (5.0, "{6}")), ("ALTER TABLE changing DROP a, DROP b", ()),
                   ("ALTER TABLE changing ADD a int8 DEFAULT 7", (7,))]
        for own_session in True, False:
            for autocommit in True, False:
                with self.subTest(own_session=own_session, autocommit=autocommit):
                    create_table("changing", "a int8, b int4")
                    psql("INSERT INTO changing VALUES (5, 6)")
                    self.connection.autocommit = autocommit
                    try:
                        for change, expected in changes:
                            self.follow(change, own_session, expected)
                    finally:
                        self.connection.rollback()

    def follow(self, change, own_session, expected):
        select = "SELECT * FROM changing"
        self.cursor.execute(select)
        if own_session:
            self.connection.cursor().execute(change)
        else:
            self.connection.commit()
            psql(change)
        rows = self.cursor.execute(select).fetchall()
        self.assertEqual(rows, [expected])
        self.assertEqual([type(value) for value in rows[0]], [type(value) for value in expected])

    def test_what_has_run_is_not_sent_again(self):
        create_table("runs", "n int")
        psql("CREATE OR REPLACE FUNCTION note_run() RETURNS int LANGUAGE sql AS 'INSERT INTO runs VALUES (1) RETURNING 5';"
             "DROP VIEW IF EXISTS noted; CREATE VIEW noted AS SELECT note_run() AS x, ARRAY[1, 2] AS y")
        self.assertEqual(self.cursor.execute("SELECT * FROM noted").fetchall(), [(5, "{1,2}")])
        psql("DROP VIEW noted; CREATE VIEW noted AS SELECT ARRAY[1, 2] AS y, note_run() AS x")
        self.assertEqual(self.cursor.execute("SELECT * FROM noted").fetchall(), [("{1,2}", 5)])
        self.assertEqual(psql("SELECT count(*) FROM runs"), "2")
        psql("DROP VIEW noted")

    def test_values_mean_the_same_in_a_column_of_another_type(self):
        late = datetime.datetime(2024, 1, 1, 23, 0, tzinfo=datetime.timezone(datetime.timedelta(hours=-3)))
        cases = [("timestamp", "timestamptz", late, "2024-01-02 02:00:00+00"),
                 ("date", "timestamptz", late, "2024-01-02 02:00:00+00"),
                 ("time", "timetz", late.timetz(), "23:00:00-03"),
                 ("bytea", "text", b"a\\b", "a\\b"),
                 ("name", "text", "x" * 70, "x" * 70),
                 ("float8", "numeric", 0.1 + 0.2, "0.30000000000000004"),
                 ("text", "jsonb", '{"a":1}', '{"a": 1}'),
                 ("text", "uuid", "8c0b9f4e-7a50-4d4f-8f0f-0e2a9a2b5f10", "8c0b9f4e-7a50-4d4f-8f0f-0e2a9a2b5f10")]
        for before, after, value, expected in cases:
            for runs in 1, 4:
                for autocommit in True, False:
                    with self.subTest(before, after=after, value=value, runs=runs, autocommit=autocommit):
                        create_table("changing", "a " + before)
                        self.connection.autocommit = autocommit
                        for _ in range(runs):
                            self.cursor.execute("INSERT INTO changing VALUES (:a)", (value,))
                        self.connection.commit()
                        psql("TRUNCATE changing; ALTER TABLE changing ALTER a TYPE %s USING NULL" % after)
                        self.cursor.execute("SELECT 1")  # The next failure would cost the transaction.
                        self.cursor.execute("INSERT INTO changing VALUES (:a)", (value,))
                        self.connection.commit()
                        self.assertEqual(psql("SET TimeZone = UTC; SELECT a FROM changing"), expected)

    def test_insert(self):
        for kind in "float8", "text", "numeric", "int2", "date":
            for many in False, True:
                with self.subTest(kind, many=many):
                    create_table("changing", "a int8")
                    statement = "INSERT INTO changing VALUES (:a)"
                    run = ((lambda: self.cursor.executemany(statement, [(5,), (5,)])) if many
                           else lambda: self.cursor.execute(statement, (5,)))
                    run()
                    psql("TRUNCATE changing; ALTER TABLE changing ALTER a TYPE %s USING NULL" % kind)
                    try:
                        run()
                        self.assertEqual(psql("SELECT DISTINCT a FROM changing"), "5")
                    except postgresql.Error:
                        self.assertEqual(psql("SELECT count(*) FROM changing"), "0")
                        self.assertIn(kind, ("date", "text"))  # The server has no implicit way there.
                    self.assertEqual(self.fetch("SELECT 42"), 42)


if __name__ == "__main__":
    unittest.main()
