import unittest

import postgresql
from database import DatabaseTest, connect, create_table, psql


def stored():
    """The rows that another session sees."""
    return psql("SELECT coalesce(string_agg(id::text, ' ' ORDER BY id), '') FROM entries")


class TransactionTest(DatabaseTest):
    def setUp(self):
        super().setUp()
        create_table("entries", "id int PRIMARY KEY DEFERRABLE INITIALLY DEFERRED")

    def insert(self, number):
        self.cursor.execute("INSERT INTO entries VALUES (:id)", (number,))

    def test_autocommit(self):
        self.assertIs(self.connection.autocommit, True)
        self.insert(1)
        self.assertEqual(stored(), "1")
        self.connection.rollback()
        self.connection.commit()
        self.assertEqual(stored(), "1")
        self.cursor.execute("VACUUM entries")  # Refused inside a transaction.

    def test_commit_and_rollback(self):
        self.connection.autocommit = False
        self.insert(1)
        self.assertEqual(stored(), "")
        self.connection.commit()
        self.assertEqual(stored(), "1")
        self.insert(2)  # The same text again begins a transaction, too.
        self.connection.rollback()
        self.assertEqual(stored(), "1")

    def test_a_transaction_that_waits_for_its_program_holds_nothing(self):
        """With a snapshot it would keep others' VACUUM from its work and CREATE INDEX CONCURRENTLY waiting."""
        psql("INSERT INTO entries SELECT generate_series(1, 200000)")
        connection = self.connect(Autocommit=False)
        cursor = connection.cursor()
        process = cursor.execute("SELECT pg_backend_pid()").fetchone()[0]

        def fail_half_way():
            cursor.execute("SAVEPOINT before")
            with self.assertRaises(postgresql.PgOperationalError):
                cursor.execute("SELECT 1 / (id - 100000) FROM entries")
            cursor.execute("ROLLBACK TO before")

        runs = {
            "rows": lambda: cursor.execute("SELECT * FROM entries WHERE id < :n", (10,)),
            "sorted on the disk": lambda: cursor.execute("SELECT * FROM entries ORDER BY id::text").fetchone(),
            "a value that is tried": lambda: cursor.execute("SELECT :day, :n * 2.5, id FROM entries LIMIT 2", ("2024-02-29", 1.5)),
            "callproc": lambda: cursor.callproc("query_to_xml", ("SELECT * FROM entries LIMIT 2", True, True, "")),
            "RETURNING": lambda: cursor.executemany("UPDATE entries SET id = id WHERE id = :id RETURNING id", [(1,), (2,)]),
            "a failure": fail_half_way,
        }
        for name, run in runs.items():
            for time in "first", "second", "third":
                with self.subTest(name, time=time):
                    run()
                    self.assertEqual(psql("SELECT state, backend_xmin FROM pg_stat_activity WHERE pid = %d" % process),
                                     "idle in transaction|")
                    files = "SELECT file FROM pg_ls_dir('base/pgsql_tmp', true, false) file WHERE file LIKE 'pgsql_tmp%d.%%'"
                    self.assertEqual(psql(files % process), "")
            connection.rollback()

    def test_every_statement_begins_a_transaction(self):
        psql("CREATE OR REPLACE FUNCTION enter(int) RETURNS int LANGUAGE sql AS 'INSERT INTO entries VALUES ($1) RETURNING id';"
             "CREATE OR REPLACE PROCEDURE enter_too(id int) LANGUAGE sql AS 'INSERT INTO entries VALUES ($1)'")
        self.connection.autocommit = False
        statements = {
            "SELECT": lambda: self.cursor.execute("SELECT enter(5)").fetchall(),
            "WITH": lambda: self.cursor.execute("WITH w AS (INSERT INTO entries VALUES (5) RETURNING id) SELECT * FROM w"),
            "RETURNING": lambda: self.cursor.execute("INSERT INTO entries VALUES (5) RETURNING id").fetchall(),
            "one row": lambda: self.cursor.executemany("INSERT INTO entries VALUES (:id)", [(5,)]),
            "batch": lambda: self.cursor.executemany("INSERT INTO entries VALUES (:id)", [(5,), (6,)]),
            "loop": lambda: self.cursor.executemany("SELECT enter(:id)", [(5,), (6,)]),
            "function": lambda: self.cursor.callproc("enter", (5,)),
            "procedure": lambda: self.cursor.callproc("enter_too", (5,)),
            "DO": lambda: self.cursor.execute("DO $$ BEGIN INSERT INTO entries VALUES (5); END $$"),
            "DDL": lambda: self.cursor.execute("ALTER TABLE entries RENAME TO renamed"),
        }
        for name, run in statements.items():
            for attempt in 1, 2:
                with self.subTest(name, attempt=attempt):
                    run()
                    self.connection.rollback()
                    self.assertEqual(stored(), "")

    def test_switching_autocommit_on_commits(self):
        self.connection.autocommit = False
        self.insert(1)
        self.connection.autocommit = True
        self.assertEqual(stored(), "1")
        with self.assertRaisesRegex(postgresql.ProgrammingError, "^invalid param type$"):
            self.connection.autocommit = 1

    def test_leaving_without_commit_rolls_back(self):
        for leave in connect(Autocommit=False).close, None:
            connection = leave.__self__ if leave else connect(Autocommit=False)
            self.assertIs(connection.autocommit, False)
            connection.cursor().execute("INSERT INTO entries VALUES (7)")
            if leave:
                leave()
            del connection, leave
            psql("BEGIN; LOCK TABLE entries; COMMIT")  # Waits until the server has ended the transaction.
            self.assertEqual(stored(), "")

    def test_transactions_by_statements(self):
        self.cursor.execute("BEGIN")
        self.insert(1)
        self.assertEqual(stored(), "")
        self.cursor.execute("ROLLBACK")
        self.cursor.execute("BEGIN")
        self.insert(2)
        self.cursor.execute("COMMIT")
        self.assertEqual(stored(), "2")

    def test_a_commit_that_fails(self):
        self.connection.autocommit = False
        self.insert(1)
        self.insert(1)
        with self.assertRaises(postgresql.IntegrityError) as caught:
            self.connection.commit()
        self.assertEqual(caught.exception.error_code, "23505")
        self.insert(2)
        self.connection.rollback()
        self.assertEqual(stored(), "")
        self.insert(3)
        self.connection.commit()
        self.assertEqual(stored(), "3")

    def test_a_failed_statement(self):
        self.connection.autocommit = False
        self.cursor.execute("ROLLBACK")  # Of nothing, and nothing is open afterwards.
        with self.assertRaises(postgresql.OperationalError):
            self.cursor.execute("SELECT 1/0")
        self.insert(1)  # The failure was alone in its transaction.
        with self.assertRaises(postgresql.OperationalError):
            self.cursor.execute("SELECT 1/0")
        with self.assertRaises(postgresql.OperationalError) as caught:
            self.insert(2)
        self.assertEqual(caught.exception.error_code, "25P02")
        self.connection.rollback()
        self.insert(3)
        self.connection.commit()
        self.assertEqual(stored(), "3")

    def test_a_refused_text_frees_the_locks_of_its_transaction(self):
        """Whoever notes the failure elsewhere must not have to wait for the rollback."""
        self.connection.autocommit = False
        for text in "SELECT missing(:x)", "SELECT * FROM entries WHERE id = :x AND", "INSERT INTO entries VALUES (:x, :x)":
            self.insert(1)
            with self.assertRaises(postgresql.OperationalError):
                self.cursor.execute(text, (7,))
            psql("BEGIN; LOCK TABLE entries; COMMIT")
            self.connection.rollback()

    def test_a_batch_is_stored_whole_or_not_at_all(self):
        psql("ALTER TABLE entries ADD CHECK (id < 250)")
        with self.assertRaises(postgresql.OperationalError):
            self.cursor.executemany("INSERT INTO entries VALUES (:id)", [(number,) for number in range(300)])
        self.assertEqual(stored(), "")
        self.insert(1)
        self.assertEqual(stored(), "1")

    def test_runs_one_after_the_other_are_one_statement_for_their_transaction(self):
        """Each value is written into the block, so every row is a request of its own."""
        self.connection.autocommit = False
        with self.assertRaisesRegex(postgresql.OperationalError, "division by zero"):
            self.cursor.executemany("DO $$ BEGIN INSERT INTO entries VALUES (6 / :id); END $$", [(1,), (2,), (0,), (3,)])
        self.insert(7)  # Nothing is open, for nothing came before the rows.
        self.connection.commit()
        self.assertEqual(stored(), "7")

    def test_a_long_batch_that_fails_leaves_the_transaction_open(self):
        self.connection.autocommit = False
        self.insert(-1)
        with self.assertRaises(postgresql.OperationalError):
            self.cursor.executemany("INSERT INTO entries VALUES (1 / :id)", [(70000 - number,) for number in range(70001)])
        self.insert(-2)
        self.connection.commit()
        self.assertEqual(stored(), "-2 -1")

    def test_a_trigger_sees_the_rows_of_a_batch_one_by_one(self):
        psql("DROP VIEW IF EXISTS door; CREATE VIEW door AS SELECT * FROM entries;"
             "CREATE OR REPLACE FUNCTION check_sum() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN "
             "IF (SELECT sum(id) FROM entries) > 100 THEN RAISE 'too much'; END IF; RETURN NULL; END $$;"
             "CREATE TRIGGER check_sum AFTER INSERT ON entries FOR EACH ROW EXECUTE FUNCTION check_sum()")
        for table in "entries", "door":
            for rows in [(60,), (60,), (-60,)], [(number,) for number in [60, 60, -60] + [0] * 1000]:
                with self.subTest(table, rows=len(rows)):
                    with self.assertRaisesRegex(postgresql.OperationalError, "too much"):
                        self.cursor.executemany("INSERT INTO %s VALUES (:id)" % table, rows)
        psql("DROP VIEW door")

    def test_functions_of_a_table_see_the_rows_of_a_batch_one_by_one(self):
        """A function that only reads sees what was there before the statement."""
        psql("CREATE OR REPLACE FUNCTION stored_sum() RETURNS bigint STABLE SECURITY DEFINER LANGUAGE sql AS "
             "'SELECT coalesce(sum(id), 0) FROM entries'; GRANT ALL ON entries TO login_trust")
        cursor = self.connect(UserId="login_trust").cursor()
        ways = [("ADD CHECK (stored_sum() + id <= 100)", "violates check constraint"),
                ("ENABLE ROW LEVEL SECURITY; CREATE POLICY limited ON entries WITH CHECK (stored_sum() + id <= 100)",
                 "violates row-level security")]
        for way, message in ways:
            with self.subTest(message):
                psql("ALTER TABLE entries " + way)
                with self.assertRaisesRegex(postgresql.OperationalError, message):
                    cursor.executemany("INSERT INTO entries VALUES (:id)", [(number % 100,) for number in range(1000)])
                psql("ALTER TABLE entries DROP CONSTRAINT IF EXISTS entries_id_check")
        psql("DROP POLICY limited ON entries; ALTER TABLE entries DISABLE ROW LEVEL SECURITY, ADD next bigint DEFAULT stored_sum()")
        self.cursor.executemany("INSERT INTO entries VALUES (:id)", [(number,) for number in range(1, 1001)])
        self.assertEqual(psql("SELECT count(DISTINCT next) FROM entries"), "1000")
        # Domains have such functions, too.
        psql("ALTER TABLE entries DROP next; DROP DOMAIN IF EXISTS total; CREATE DOMAIN total AS bigint DEFAULT stored_sum();"
             "ALTER TABLE entries ADD next total")
        self.cursor.executemany("INSERT INTO entries VALUES (:id)", [(number,) for number in range(1001, 2001)])
        self.assertEqual(psql("SELECT count(DISTINCT next) FROM entries WHERE id > 1000"), "1000")

    def test_the_server_chooses_the_isolation_level(self):
        self.cursor.execute("SET SESSION CHARACTERISTICS AS TRANSACTION ISOLATION LEVEL SERIALIZABLE")
        self.connection.autocommit = False
        self.assertEqual(self.fetch("SHOW transaction_isolation"), "serializable")

    def test_a_known_text_whose_table_is_gone(self):
        connection = self.connect(Autocommit=False)
        cursor = connection.cursor()
        texts = "INSERT INTO staged (id) VALUES (?)", "SELECT id FROM staged WHERE id = ?"
        cursor.execute("CREATE TEMP TABLE staged (id int) ON COMMIT DROP")
        for text in texts:
            cursor.execute(text, (1,))
        connection.commit()
        for text in texts:
            cursor.execute("CREATE TEMP TABLE other (id int) ON COMMIT DROP")
            with self.subTest(text), self.assertRaisesRegex(postgresql.Error, '^relation "staged" does not exist$'):
                cursor.execute(text, (1,))
            connection.rollback()


class LostCommitTest(DatabaseTest):
    def test_a_commit_that_the_server_turned_into_a_rollback(self):
        create_table("entries", "id int PRIMARY KEY")
        for commit in "COMMIT", "END", "/* now */ commit work", "PREPARE TRANSACTION 'never'":
            with self.subTest(commit):
                self.cursor.execute("BEGIN")
                self.cursor.execute("INSERT INTO entries VALUES (1)")
                with self.assertRaises(postgresql.Error):
                    self.cursor.execute("INSERT INTO entries VALUES (1)")
                with self.assertRaisesRegex(postgresql.OperationalError, "rolled back"):
                    self.cursor.execute(commit)
                for rollback in "ROLLBACK", "ABORT":
                    self.cursor.execute("BEGIN")
                    with self.assertRaises(postgresql.Error):
                        self.cursor.execute("SELECT 1/0")
                    self.cursor.execute(rollback)
        self.assertEqual(psql("SELECT count(*) FROM entries"), "0")

    def test_a_session_lost_in_the_first_statement(self):
        connection = self.connect(Autocommit=False)
        with self.assertRaises(postgresql.Error):
            connection.cursor().execute("SELECT pg_terminate_backend(pg_backend_pid())")
        with self.assertRaises(postgresql.Error):
            connection.commit()


if __name__ == "__main__":
    unittest.main()
