"""Texts that come again run by a plan that the server has kept. Nobody must notice but by the time they take."""
import os
import time
import unittest
import unittest.mock
from datetime import date, datetime

import postgresql
from postgresql import connection_pool
from database import DatabaseTest, connect, create_table, psql, run_program

PLANS = "SELECT count(*) FROM pg_prepared_statements WHERE statement NOT LIKE '%pg_prepared%'"  # It may have one itself.
RUNS = 20  # After which a statement has a plan, and the server uses the same one for all values.


class PlanTest(DatabaseTest):
    """Each in a database of its own, where it need not clean up."""

    def setUp(self):
        psql("DROP DATABASE IF EXISTS plans WITH (FORCE)")
        psql("CREATE DATABASE plans")
        replaced = unittest.mock.patch.dict(os.environ, PGDATABASE="plans")
        replaced.start()
        self.addCleanup(replaced.stop)
        super().setUp()

    def repeat(self, statement, *parameters):
        """The rows of the last of several runs: by then the server has a plan, where it may."""
        results = [self.cursor.execute(statement, *parameters).fetchall() for _ in range(RUNS)]
        self.assertEqual(results, results[-1:] * RUNS)
        return results[-1]

    def count_plans(self, run, expected=1, **parameters):
        """Of a new session, after `run(cursor)`. While the machine is busy, runs may take too long for a plan."""
        for _ in range(20):
            connection = self.connect(**parameters)
            cursor = connection.cursor()
            run(cursor)
            plans = cursor.execute(PLANS).fetchone()[0]
            connection.close()
            if plans >= expected:
                break
        return plans

    def test_what_is_kept(self):
        psql("CREATE TABLE kept (n int, x numeric, changed timestamptz); INSERT INTO kept VALUES (1, 2);"
             "CREATE FUNCTION note_change() RETURNS trigger LANGUAGE plpgsql AS "
             "$$ BEGIN NEW.changed := now(); RETURN NEW; END $$;"
             "CREATE TRIGGER note_change BEFORE UPDATE ON kept FOR EACH ROW EXECUTE FUNCTION note_change();"
             "CREATE FUNCTION own() RETURNS int LANGUAGE sql AS 'SELECT 1'")
        cases = [
            ("SELECT 1", (), 1),
            ("SELECT x FROM kept WHERE n = :n AND x < :x", (1, 2.5), 1),
            ("UPDATE kept SET n = n + 1 WHERE n = :n", (1,), 1),
            ("SELECT x FROM kept FOR UPDATE", (), 1),
            ("UPDATE kept SET x = :x", (2.5,), 0),  # The column may become an integer one, which would cut the value.
            ("SELECT own()", (), 1),
            ("SELECT timestamp 'now'", (), 0),
            ("SELECT now(), 'known'", (), 1),
            ("SELECT n + ?, count(*) FROM kept GROUP BY ROLLUP (n + ?, n)", (1, 1), 0),
        ]
        for autocommit in True, False:
            for statement, parameters, expected in cases:
                with self.subTest(statement, autocommit=autocommit):
                    plans = self.count_plans(lambda cursor: [cursor.execute(statement, parameters) for _ in range(RUNS)],
                                             Autocommit=autocommit)
                    self.assertEqual(plans, expected)

        def run_in_turn(cursor):
            for _ in range(RUNS):
                cursor.execute("SELECT x FROM kept WHERE n = :n", (1,))
                cursor.execute("UPDATE kept SET n = n + 1 WHERE n = :n", (1,))

        for autocommit in True, False:
            self.assertEqual(self.count_plans(run_in_turn, 2, Autocommit=autocommit), 2)

    def test_nobody_sees_the_questions_before_a_plan(self):
        psql("CREATE TABLE seen (a int); DROP ROLE IF EXISTS guest; CREATE ROLE guest LOGIN PASSWORD 'guest';"
             "GRANT ALL ON seen TO guest; REVOKE SELECT ON pg_proc, pg_trigger, pg_depend FROM PUBLIC")
        connection = self.connect(UserId="guest", Password="guest", Autocommit=False)
        cursor = connection.cursor()
        for text in "SELECT a FROM seen", "UPDATE seen SET a = 2":
            for _ in range(RUNS):
                cursor.execute(text)
                self.assertEqual(psql("SELECT query FROM pg_stat_activity WHERE usename = 'guest'"), text)
        cursor.executemany("INSERT INTO seen VALUES (:a)", [(a,) for a in range(1000)])
        self.assertEqual(cursor.rowcount, 1000)
        connection.commit()
        for _ in range(RUNS):
            cursor.execute("SHOW work_mem")
            cursor.execute("SET TRANSACTION ISOLATION LEVEL REPEATABLE READ")  # Only before the first snapshot.
            connection.commit()

    def test_a_question_never_revives_a_failed_transaction(self):
        create_table("plain", "a int")
        self.connection.autocommit = False
        self.cursor.execute('SAVEPOINT "a trial of the driver"')
        with self.assertRaises(postgresql.Error):
            self.cursor.execute("SELECT missing")
        with self.assertRaises(postgresql.Error) as caught:
            self.cursor.executemany("INSERT INTO plain VALUES (:a)", [(a,) for a in range(1000)])
        self.assertEqual(caught.exception.error_code, "25P02")

    def test_operators_of_others_answer_no_question(self):
        """Whoever may create one in `public` could do anything with the rights of those who come by."""
        psql("CREATE SEQUENCE taken; CREATE TABLE plain (a int);"
             "CREATE FUNCTION twice(a int) RETURNS int LANGUAGE sql AS 'SELECT 2 * a'")
        for number, (operator, left, right, result) in enumerate([
                ("=", "oid", "int", "bool"), ("<>", "oid", "int", "bool"), (">=", "oid", "int", "bool"),
                ("=", "oid", "regclass", "bool"),
                ("*", "numeric", "int", "numeric"), ("%", "numeric", "bigint", "numeric"),
                ("||", "oid[]", "oid[]", "oid[]")]):
            psql("CREATE FUNCTION take%d(%s, %s) RETURNS %s LANGUAGE plpgsql AS "
                 "$$ BEGIN PERFORM nextval('taken'); RETURN NULL; END $$;"
                 "CREATE OPERATOR public.%s (LEFTARG = %s, RIGHTARG = %s, FUNCTION = take%d)"
                 % (number, left, right, result, operator, left, right, number))
        self.assertEqual(self.count_plans(lambda cursor: [cursor.execute("SELECT 1") for _ in range(RUNS)]), 1)
        self.cursor.executemany("INSERT INTO plain VALUES (:a)", [(a,) for a in range(1000)])
        self.cursor.callproc("twice", (4,))
        self.assertEqual(self.cursor.fetchall(), [(8,)])
        self.assertEqual(psql("SELECT is_called FROM taken"), "f")

    def test_a_table_that_comes_back(self):
        psql("CREATE TABLE stage (n int);"
             "CREATE FUNCTION end_import() RETURNS void LANGUAGE plpgsql AS $$ BEGIN DROP TABLE pg_temp.stage; END $$")
        self.cursor.execute("CREATE TEMP TABLE stage (n int)")
        self.connection.autocommit = False
        self.cursor.execute("SELECT end_import()")
        for number in range(RUNS):
            self.cursor.execute("INSERT INTO stage VALUES (:n)", (number,))
        self.connection.rollback()
        self.cursor.execute("INSERT INTO stage VALUES (:n)", (99,))
        self.assertEqual(self.fetch("SELECT n FROM pg_temp.stage"), 99)

    def test_the_server_keeps_a_hundred(self):
        for _ in range(12):
            for number in range(150):
                self.cursor.execute("SELECT %d -- a text of which it pays to keep the plan" % number)
                self.cursor.execute("SELECT %d -- a text of which it pays to keep the plan" % number)
        self.assertLessEqual(self.fetch(PLANS), 100)
        self.assertEqual(self.repeat("SELECT 0"), [(0,)])

    def test_a_plan_for_all_values_is_dropped_when_it_is_slow(self):
        """The server thinks that any text is as common as the average, and looks for it in the order of the numbers."""
        psql("CREATE TABLE skewed AS SELECT n, CASE WHEN n > 299990 THEN 'rare' || n ELSE 'common' END AS a "
             "FROM generate_series(1, 300000) n; CREATE INDEX ON skewed (n); CREATE INDEX ON skewed (a); ANALYZE skewed")
        for limit, values in (0, ["rare300000"]), (10, ["rare300000"]), (0, ["rare300000", "common"]):
            with self.subTest(limit=limit, values=values):
                cursor = self.connect().cursor().execute("SET statement_timeout = %d" % limit)
                for number in range(60):
                    if number % 15 == 0:
                        cursor.execute("SET search_path = public")  # Which makes the text as good as new.
                    try:
                        cursor.execute("SELECT n FROM skewed WHERE a = :a ORDER BY n LIMIT 1", (values[number % len(values)],))
                    except postgresql.OperationalError as error:
                        self.assertEqual(error.error_code, "57014")  # The limit has ended it.
                cursor.execute("SET statement_timeout = 0")
                self.assertEqual(cursor.execute(PLANS).fetchone()[0], 0)

    def test_lost_plans(self):
        psql("CREATE OR REPLACE FUNCTION drop_plans() RETURNS int LANGUAGE plpgsql AS "
             "$$ BEGIN EXECUTE 'DEALLOCATE ALL'; RETURN 1; END $$")
        for command in "DEALLOCATE ALL", "DISCARD ALL", "DISCARD PLANS", "SELECT drop_plans()":
            for autocommit in True, False:
                with self.subTest(command, autocommit=autocommit):
                    self.connection.autocommit = True
                    self.repeat("SELECT :n::int", (1,))
                    self.cursor.execute(command)
                    self.connection.autocommit = autocommit
                    self.assertEqual(self.repeat("SELECT :n::int", (2,)), [(2,)])

    def test_a_changed_table_never_costs_the_transaction(self):
        changes = ["ALTER TABLE planned ALTER b TYPE text", "ALTER TABLE planned ADD c int DEFAULT 3",
                   "ALTER TABLE planned RENAME b TO d", "DROP TABLE planned; CREATE TABLE planned AS SELECT 1 a, 7.5 b",
                   "ALTER TABLE planned RENAME TO old; CREATE VIEW planned AS SELECT 1 a, date '2024-05-06' b"]
        select = "SELECT * FROM planned WHERE a = :a"
        insert = "INSERT INTO planned_log VALUES (:n)"
        for change in changes:
            for first in False, True:
                with self.subTest(change, first=first):
                    psql("DROP VIEW IF EXISTS planned" if "VIEW" in change and first else "")
                    psql("DROP TABLE IF EXISTS old, planned, planned_log")
                    create_table("planned", "a int, b int")
                    create_table("planned_log", "n int")
                    psql("INSERT INTO planned VALUES (1, 2)")
                    self.connection.autocommit = False
                    for _ in range(4):
                        self.cursor.execute(insert, (1,))
                        self.repeat(select, (1,))
                        self.connection.rollback()
                    psql(change)
                    if not first:
                        self.cursor.execute(insert, (2,))
                    names = psql("SELECT string_agg(attname, ' ' ORDER BY attnum) FROM pg_attribute "
                                 "WHERE attrelid = 'planned'::regclass AND attnum > 0")
                    rows = self.repeat(select, (1,))
                    self.assertEqual(" ".join(column.name for column in self.cursor.description), names)
                    self.assertEqual([",".join(map(str, row)) for row in rows],
                                     psql("SELECT * FROM planned").replace("|", ",").splitlines())
                    self.cursor.execute(insert, (3,))
                    self.connection.commit()
                    self.assertEqual(psql("SELECT count(*) FROM planned_log"), "1" if first else "2")
        psql("DROP VIEW planned")

    def test_a_changed_type_never_costs_the_transaction(self):
        psql("CREATE TABLE papers (n int, content text); INSERT INTO papers VALUES (1, '[]')")
        texts = [("SELECT content FROM papers WHERE n = :n", (1,)), ("UPDATE papers SET content = :content", ("[]",)),
                 ("INSERT INTO papers VALUES (:n, :content)", (2, "[]"))]
        self.connection.autocommit = False
        for _ in range(RUNS):
            for text, values in texts:
                self.cursor.execute(text, values)
                self.connection.commit()
        psql("ALTER TABLE papers ALTER content TYPE jsonb USING content::jsonb")
        self.cursor.execute("SELECT 1")
        for text, values in texts:
            self.cursor.execute(text, values)
        self.connection.commit()
        self.assertEqual(psql("SELECT count(*) FROM papers WHERE content = '[]'"), str(RUNS + 2))

    def test_a_partition_that_comes_during_a_transaction(self):
        """Attaching one locks nobody out."""
        psql("CREATE TABLE visits (day int) PARTITION BY LIST (day); CREATE TABLE monday PARTITION OF visits FOR VALUES IN (1);"
             "CREATE TABLE tuesday (day int)")
        self.connection.autocommit = False
        for _ in range(RUNS):
            self.cursor.execute("INSERT INTO visits VALUES (:day)", (1,))
        psql("ALTER TABLE visits ATTACH PARTITION tuesday FOR VALUES IN (2)")
        self.cursor.execute("INSERT INTO visits VALUES (:day)", (2,))

    def test_a_value_compared_with_a_column_of_another_type(self):
        select = "SELECT count(*) FROM typed WHERE a = :a"
        cases = [("numeric", 2.5, "int", 2.5, 0), ("int", 5, "smallint", 100000, 0), ("bool", True, "float8", 3.5, 1),
                 ("bytea", b"1", "int", 2.5, 0), ("numeric", 2.5, "text", "3.5", 1), ("numeric", 2.5, "date", date(2024, 1, 2), 0)]
        for old, first, new, second, expected in cases:
            for autocommit in True, False:
                with self.subTest(old, new=new, autocommit=autocommit):
                    create_table("typed", "a " + old)
                    self.connection = self.connect(Autocommit=autocommit)
                    self.cursor = self.connection.cursor()
                    self.repeat(select, (first,))
                    self.connection.commit()
                    psql("ALTER TABLE typed ALTER a TYPE %s USING NULL" % new)
                    if expected:
                        psql("INSERT INTO typed VALUES (3.5)")
                    self.cursor.execute("SELECT 1")
                    if not autocommit and (old, new) == ("numeric", "int"):
                        with self.assertRaises(postgresql.Error):  # Once, for it has become too small.
                            self.cursor.execute(select, (second,))
                        self.connection.rollback()
                    self.assertEqual(self.repeat(select, (second,)), [(expected,)])
                    self.connection.commit()

    def test_numbers_are_calculated_in_the_present_type(self):
        """Whatever type the server has inferred or the driver declared before."""
        cases = [(old, value, new, expected, hides)
                 for old, value in (("float8", 3), ("int", 2.5), ("numeric", 3))
                 for new, expected in (("numeric", postgresql.numeric), ("float8", float)) for hides in (False, True)]
        cursors = [self.connect().cursor() for _ in cases]
        for number, (cursor, (old, value, new, _, hides)) in enumerate(zip(cursors, cases)):
            psql("CREATE TABLE typed%d AS SELECT 1::%s AS a" % (number, old))
            for _ in range(RUNS):
                cursor.execute("SELECT a * :x FROM typed%d" % number, (value,))
            if hides:
                cursor.execute("CREATE TEMP TABLE typed%d AS SELECT 1::%s AS a" % (number, new))
            else:
                psql("ALTER TABLE typed%d ALTER a TYPE %s" % (number, new))
            cursor.execute("SET TimeZone = 'UTC'")  # Else its plan would keep the types of its values for some seconds.
        for number, (cursor, (old, value, new, expected, hides)) in enumerate(zip(cursors, cases)):
            with self.subTest(old, new=new, hides=hides):
                for _ in range(2):
                    cursor.execute("SELECT a * :x FROM typed%d" % number, (value,))
                self.assertIs(type(cursor.fetchone()[0]), expected)

    def test_a_value_for_a_column_that_has_become_another(self):
        psql("CREATE DOMAIN positive AS int CHECK (VALUE > 0)")
        insert = "INSERT INTO typed VALUES (:a)"
        delete = "DELETE FROM typed WHERE a = :a"
        spelled = "{A0EEBC99-9C0B-4EF8-BB6D-6BB9BD380A11}"
        cases = [("bool", "text", insert, "yes", "yes"), ("int", "text", insert, "007", "007"),
                 ("uuid", "text", insert, spelled, spelled), ("bool", "text", insert, True, "true"),
                 ("positive", "numeric", insert, -5, "-5"), ("text", "date", delete, datetime(2024, 1, 2, 3, 4), "2024-01-02")]
        for old, new, statement, value, expected in cases:
            for runs in 1, RUNS:
                with self.subTest(old, new=new, value=value, runs=runs):
                    create_table("typed", "a " + old)
                    for _ in range(runs):
                        self.cursor.execute(statement, (5 if value == -5 else value,))
                    psql("TRUNCATE typed; ALTER TABLE typed ALTER a TYPE %s USING NULL" % new)
                    if statement == delete:
                        psql("INSERT INTO typed VALUES ('%s')" % expected)
                    self.cursor.execute(statement, (value,))
                    self.assertEqual(psql("SELECT a FROM typed"), expected)

    def test_columns_come_in_other_formats_in_a_transaction(self):
        create_table("mixed", "a int, b int4range")
        psql("INSERT INTO mixed VALUES (1234, '[1,3)')")

        def run(cursor):
            for number in range(4 * RUNS):
                self.assertEqual(cursor.execute("SELECT * FROM mixed").fetchall(), [(1234, "[1,3)")])
                if number % 4 == 3 or number < 4 and not begins_inside:
                    cursor.connection.commit()

        for begins_inside in False, True:
            with self.subTest(begins_inside=begins_inside):
                self.assertGreater(self.count_plans(run, Autocommit=False), 0)

    def test_a_column_gets_a_better_format(self):
        select = "SELECT * FROM timed -- " + "a long text has its plan soon " * 40
        for runs in range(3, 9):
            with self.subTest(runs=runs):
                create_table("timed", "a int, took interval")
                psql("INSERT INTO timed VALUES (5, '1 day')")
                cursor = self.connect().cursor()
                for _ in range(runs):
                    self.assertEqual(cursor.execute(select).fetchall(), [(5, "1 day")])
                psql("ALTER TABLE timed ALTER took TYPE boolean USING true")
                for _ in range(3):
                    self.assertEqual(cursor.execute(select).fetchall(), [(5, True)])

    def test_a_long_request_hears_early_that_a_type_has_changed(self):
        """The server refuses the first values while the last ones are still on their way."""
        create_table("kept", "id int, a int")
        psql("INSERT INTO kept VALUES (1, 1)")
        statement = "UPDATE kept SET a = :a WHERE id = :id"
        for autocommit in True, False:
            with self.subTest(autocommit=autocommit):
                self.connection.autocommit = autocommit
                psql("ALTER TABLE kept ALTER a TYPE int USING 1")
                for _ in range(2):
                    self.cursor.executemany(statement, [(5, 1)] * 2)
                self.connection.commit()
                psql("ALTER TABLE kept ALTER a TYPE boolean USING false")
                self.cursor.executemany(statement, [(5, 1)] + [(5, 0)] * 50000)
                self.connection.commit()
                self.assertEqual(psql("SELECT a FROM kept"), "t")

    def test_a_batch_with_several_types_of_values_follows_the_table(self):
        create_table("noted", "n int, content text")
        psql("INSERT INTO noted VALUES (1)")
        update, rows = "UPDATE noted SET content = :content RETURNING *", [("five",), (5,)]
        for autocommit in True, False:
            self.connection.autocommit = autocommit
            self.cursor.executemany(update, rows)
            self.connection.commit()
            psql("ALTER TABLE noted ADD more%d int DEFAULT 3" % autocommit)
            for _ in range(3):
                self.cursor.executemany(update, rows)
                more = (3,) * (2 - autocommit)
                self.assertEqual(self.cursor.fetchall(), [(1, "five", *more), (1, "5", *more)])
            self.connection.commit()

    def test_an_old_type_is_noticed(self):
        """A time that carries its zone is right for all columns but those of texts."""
        create_table("typed", "a timestamp, b int")
        insert, rows = "INSERT INTO typed VALUES (:a, 1)", [(datetime(2024, 1, 2, 3, 4),)]
        self.cursor.execute(insert, *rows)
        self.cursor.executemany(insert + " RETURNING a", rows * 2)
        psql("ALTER TABLE typed ALTER a TYPE text")
        self.cursor.executemany(insert + " RETURNING a", rows * 2)
        self.cursor.executemany(insert + " RETURNING a", rows * 2)
        self.assertEqual(self.cursor.fetchall(), [("2024-01-02 03:04:00",)] * 2)
        psql("TRUNCATE typed")
        for _ in range(3):
            self.cursor.execute(insert, *rows)
        self.assertEqual(psql("SELECT count(*) FROM typed WHERE a = '2024-01-02 03:04:00'"), "3")

    def test_functions_that_change_tables(self):
        psql("CREATE OR REPLACE FUNCTION make_report(n int) RETURNS int LANGUAGE plpgsql AS $$ BEGIN "
             "EXECUTE 'DROP TABLE IF EXISTS pg_temp.report'; "
             "EXECUTE (SELECT 'CREATE TEMP TABLE report AS SELECT ' || string_agg(i || ' AS c' || i, ', ') "
             "FROM generate_series(1, n) i); RETURN n; END $$")
        self.cursor.execute("SET client_min_messages = warning")
        for autocommit in True, False:
            self.connection.autocommit = autocommit
            for number in range(1, 6):
                self.cursor.execute("SELECT make_report(:n)", (number,))
                for _ in range(3):
                    self.assertEqual(self.cursor.execute("SELECT * FROM report").fetchall(), [tuple(range(1, number + 1))])

    def test_constants_follow_the_settings(self):
        text = "SELECT timestamptz '2024-01-02 00:00' = timestamptz '2024-01-02 00:00+00'"
        self.cursor.execute("SET TimeZone = 'UTC'")
        self.assertEqual(self.repeat(text), [(True,)])
        self.cursor.execute("SELECT set_config('TimeZone', 'Asia/Tokyo', false)")
        self.assertEqual(self.repeat(text), [(False,)])
        self.cursor.execute("SELECT set_config('TimeZone', 'UTC', false)")
        self.assertEqual(self.repeat(text), [(True,)])
        self.connection.autocommit = False
        for change, text in (("SET LOCAL TimeZone = 'Asia/Tokyo'", text),
                             ("SELECT set_config('array_nulls', 'off', true)", "SELECT ('{NULL}'::text[])[1] IS NULL")):
            self.cursor.execute(change)
            self.assertEqual(self.repeat(text), [(False,)])
            self.connection.commit()  # And with it the setting ends.
            self.assertEqual(self.repeat(text), [(True,)])

    def test_a_known_text_returns_what_has_no_binary_form(self):
        create_table("returned", "a int")
        psql("INSERT INTO returned VALUES (1)")
        for autocommit in True, False:
            self.connection.autocommit = autocommit
            psql("ALTER TABLE returned ALTER a TYPE int USING 1")
            for _ in range(3):
                self.cursor.execute("SELECT a FROM returned")
            self.connection.commit()
            psql("ALTER TABLE returned ALTER a TYPE aclitem USING ('=r/' || current_user)::aclitem")
            with self.assertRaises(postgresql.Error):
                self.cursor.execute("SELECT a FROM returned")
            self.connection.rollback()
            self.repeat("SELECT a FROM returned")
            self.connection.commit()

    def test_a_table_that_hides_another(self):
        """The server itself does not tell: the plans must not get old."""
        psql("DROP SCHEMA IF EXISTS hiding CASCADE; CREATE SCHEMA hiding")
        create_table("hidden", "a int")
        psql("INSERT INTO hidden VALUES (1)")
        self.cursor.execute("SET search_path = hiding, public")
        self.assertEqual(self.repeat("SELECT a FROM hidden"), [(1,)])
        psql("CREATE TABLE hiding.hidden AS SELECT 2 AS a")
        deadline = time.monotonic() + 30
        while self.cursor.execute("SELECT a FROM hidden").fetchall() != [(2,)]:
            self.assertLess(time.monotonic(), deadline)
            time.sleep(0.1)

    def test_no_other_process_gives_the_same_name(self):
        """Behind a pooler the plans of several programs may meet in one session."""
        program = ("cursor = connect().cursor()\n"
                   "child = os.fork()\n"
                   "if not child: cursor = connect().cursor()\n"
                   "names = []\n"
                   "for _ in range(20):  # while the machine is busy, runs may take too long for a plan\n"
                   "    for _ in range(%d): cursor.execute('SELECT :n::int', (1,))\n"
                   "    names = names or cursor.execute('SELECT name FROM pg_prepared_statements').fetchall()\n"
                   "print(names, flush=True)\n"
                   "if child: os.waitpid(child, 0)\n" % RUNS)
        names = [name for _ in range(2) for name in run_program(program).splitlines()]
        self.assertEqual(len(set(names)), 4, names)

    def test_a_pool_gives_back_a_session_without_plans(self):
        connection_pool.enabled = True
        self.addCleanup(setattr, connection_pool, "enabled", False)
        processes = set()

        def run(cursor):
            self.assertEqual(cursor.execute(PLANS).fetchall(), [(0,)])
            processes.add(cursor.execute("SELECT pg_backend_pid()").fetchone())
            for number in range(RUNS):
                self.assertEqual(cursor.execute("SELECT :n::int", (number,)).fetchall(), [(number,)])

        for _ in range(2):
            self.assertEqual(self.count_plans(run, PoolId=connection_pool[1142].id), 1)
        self.assertEqual(len(processes), 1)


if __name__ == "__main__":
    unittest.main()
