import datetime
import time
import unittest

import postgresql
from database import DatabaseTest, psql

ROUTINES = """
DROP SCHEMA IF EXISTS calls CASCADE;
DROP SCHEMA IF EXISTS "Other Calls" CASCADE;
CREATE SCHEMA calls;
CREATE SCHEMA "Other Calls";
SET search_path = calls;

CREATE FUNCTION nothing() RETURNS void LANGUAGE sql AS '';
CREATE FUNCTION answer() RETURNS int LANGUAGE sql AS 'SELECT 42';
CREATE FUNCTION add(a int, b int DEFAULT 10, c int DEFAULT 100) RETURNS int LANGUAGE sql AS 'SELECT a + b + c';
CREATE FUNCTION unnamed(int, text) RETURNS text LANGUAGE sql AS 'SELECT $1 || $2';
CREATE FUNCTION outputs(a int, OUT b int, INOUT c text, OUT d date) LANGUAGE sql
    AS $$ SELECT a * 2, c || '!', date '2024-02-29' $$;
CREATE FUNCTION one_output(a int, OUT b text) LANGUAGE sql AS $$ SELECT 'it''s ' || a $$;
CREATE FUNCTION total(name text, VARIADIC n int[]) RETURNS text LANGUAGE sql
    AS $$ SELECT name || (SELECT sum(i) FROM unnest(n) i) $$;
CREATE FUNCTION numbers(a int) RETURNS SETOF int LANGUAGE sql AS 'SELECT generate_series(1, a)';
CREATE FUNCTION pairs(a int) RETURNS TABLE(i int, t text) LANGUAGE sql
    AS $$ SELECT i, 'n' || i FROM generate_series(1, a) i $$;
CREATE FUNCTION alike(v int, int, "V" int) RETURNS text LANGUAGE sql AS $$ SELECT concat_ws(',', $1, $2, $3) $$;
CREATE FUNCTION kind(anyelement) RETURNS text LANGUAGE sql AS 'SELECT pg_typeof($1)::text';

CREATE FUNCTION over(a date) RETURNS text LANGUAGE sql AS $$ SELECT 'date' $$;
CREATE FUNCTION over(a text) RETURNS text LANGUAGE sql AS $$ SELECT 'text' $$;
CREATE FUNCTION over(a numeric) RETURNS text LANGUAGE sql AS $$ SELECT 'numeric' $$;
CREATE FUNCTION over(a int) RETURNS text LANGUAGE sql AS $$ SELECT 'int' $$;
CREATE FUNCTION over(a bool) RETURNS text LANGUAGE sql AS $$ SELECT 'bool' $$;
CREATE FUNCTION over(a int, b int) RETURNS text LANGUAGE sql AS $$ SELECT 'int, int' $$;
CREATE FUNCTION near(a numeric) RETURNS text LANGUAGE sql AS $$ SELECT 'numeric' $$;
CREATE FUNCTION near(a bigint) RETURNS text LANGUAGE sql AS $$ SELECT 'bigint' $$;
CREATE FUNCTION near(a float8) RETURNS text LANGUAGE sql AS $$ SELECT 'float8' $$;

CREATE TABLE done(i int);
CREATE PROCEDURE work(a int) LANGUAGE sql AS 'INSERT INTO done VALUES (a)';
CREATE PROCEDURE swap(INOUT a int, INOUT b text) LANGUAGE sql AS 'SELECT length(b), a::text';
CREATE PROCEDURE more(a int, INOUT b int DEFAULT 10) LANGUAGE sql AS 'SELECT a + b';
CREATE PROCEDURE results(a int, OUT b int, OUT c text) LANGUAGE sql AS $$ SELECT a + 1, NULL::text $$;
CREATE PROCEDURE work_in_steps() LANGUAGE plpgsql
    AS 'BEGIN INSERT INTO done VALUES (7); COMMIT; INSERT INTO done VALUES (8); ROLLBACK; END';

CREATE FUNCTION "Other Calls"."It's ""quoted""; DROP TABLE done"("An Argument" int) RETURNS int LANGUAGE sql AS 'SELECT $1';
CREATE FUNCTION "Other Calls".add(a int, b int) RETURNS text LANGUAGE sql AS $$ SELECT 'other' $$;
"""


class CallProcTest(DatabaseTest):
    @classmethod
    def setUpClass(cls):
        psql(ROUTINES)

    @classmethod
    def tearDownClass(cls):
        psql('DROP SCHEMA calls CASCADE; DROP SCHEMA "Other Calls" CASCADE')

    def setUp(self):
        super().setUp()
        self.cursor.execute("SET search_path = calls")

    def test_results(self):
        day = datetime.date(2024, 2, 29)
        for call, expected in (
                (("nothing",), None),
                (("answer",), (42,)),
                (("answer", ()), (42,)),
                (("answer", None), (42,)),
                (("ADD", (1, 2, 3)), (6, 1, 2, 3)),
                (("add", [1]), (111, 1)),
                (("add", 1), (111, 1)),
                (("add", 1, 2), (103, 1, 2)),
                (("add", {"c": 3, "A": 1}), (14, 1, 3)),
                (("add", (None, 1, 2, 3)), (6, 1, 2, 3)),
                (("unnamed", (1, "x")), ("1x", 1, "x")),
                (("unnamed", {"2": "x", "1": 1}), ("1x", 1, "x")),
                (("outputs", (5, "é")), (5, 10, "é!", day)),
                (("outputs", (5, None, "é", None)), (5, 10, "é!", day)),
                (("outputs", {"a": 5, "c": "é"}), (5, 10, "é!", day)),
                (("one_output", (5,)), (5, "it's 5")),
                (("total", ("=", 1, 2, 3)), ("=6", "=", 1, 2, 3)),
                (("total", {"name": "=", "n": "{4,5}"}), ("=9", "=", "{4,5}")),
                (("alike", {"v": 1, "2": 2, "V": 3}), ("1,2,3", 1, 2, 3)),
                (("alike", {"V_1": 3, "2": 2, "v": 1}), ("1,2,3", 1, 2, 3)),
                (("kind", (5,)), ("integer", 5)),
                (("kind", ("5",)), ("text", "5")),
                (("kind", (day,)), ("date", day)),
                (("swap", (5, "four")), (4, "5")),
                (("more", (5,)), (5, 15)),
                (("more", (5, 6)), (5, 11)),
                (("results", (5,)), (5, 6, None)),
                (("results", (5, 0, "")), (5, 6, None)),
                (("upper", ("x",)), ("X", "x")),
                (("pg_catalog.concat", ("a", 1, None)), ("a1", "a", 1, None)),
                (("calls.answer",), (42,)),
                (('"calls"."answer"',), (42,)),
                (('"Other Calls".add', (1, 2)), ("other", 1, 2)),
                (('"Other Calls"."It\'s ""quoted""; DROP TABLE done"', (5,)), (5, 5)),
                (('"Other Calls"."It\'s ""quoted""; DROP TABLE done"', {"An Argument": 5}), (5, 5))):
            for autocommit in True, False:
                with self.subTest(call, autocommit=autocommit):
                    self.connection.autocommit = autocommit
                    self.assertEqual(self.cursor.callproc(*call), expected)

    def test_rows(self):
        self.assertEqual(self.cursor.callproc("numbers", (3,)), (3,))
        self.assertEqual(self.cursor.fetchall(), [(1,), (2,), (3,)])
        self.assertEqual(self.cursor.callproc("pairs", (2,)), (2,))
        self.assertEqual([item.name for item in self.cursor.description], ["i", "t"])
        self.assertEqual(self.cursor.rowcount, 2)
        self.assertEqual(self.cursor.fetchall(), [(1, "n1"), (2, "n2")])
        self.cursor.callproc("outputs", (5, "x"))
        self.assertEqual(self.cursor.fetchone()[:2], (10, "x!"))

        self.cursor.callproc("nothing")
        self.assertIsNone(self.cursor.description)
        with self.assertRaisesRegex(postgresql.ProgrammingError, "the cursor does not return rows"):
            self.cursor.fetchone()
        self.assertEqual(self.cursor.execute("SELECT 1").fetchall(), [(1,)])

    def test_overloads(self):
        for values, expected in (((1,), "int"), (("1",), "text"), ((1.5,), "numeric"), ((10 ** 12,), "numeric"),
                                 ((postgresql.Numeric("1"),), "numeric"), ((True,), "bool"),
                                 ((datetime.date(2024, 2, 29),), "date"), ((1, 2), "int, int")):
            with self.subTest(values):
                self.assertEqual(self.cursor.callproc("over", values)[0], expected)
        # Where no type is the value's own, the server decides.
        for name, value in ("near", 1), ("near", 10 ** 12), ("over", None):
            with self.subTest(name, value=value):
                literal = "NULL" if value is None else value
                self.assertEqual(self.cursor.callproc(name, (value,))[0], self.fetch("SELECT %s(%s)" % (name, literal)))
        # By number, in the order in which they were made.
        for name, value, expected in (("over:1", "2024-02-29", "date"), ("over:4", 1, "int"), ("calls.over:2", 1, "text")):
            with self.subTest(name):
                self.assertEqual(self.cursor.callproc(name, (value,))[0], expected)

        # The casts that choose one name the types in full, also where a schema is called like the beginning of another type.
        for schema in "time", "values":
            self.cursor.execute('DROP SCHEMA IF EXISTS "%s" CASCADE; CREATE SCHEMA "%s"' % (schema, schema))
            self.addCleanup(psql, 'DROP SCHEMA "%s" CASCADE' % schema)
            self.cursor.execute('CREATE TYPE "%s".kind AS ENUM (\'a\')' % schema)
            for kind in '"%s".kind' % schema, "int":
                self.cursor.execute('CREATE FUNCTION "%s".show(%s) RETURNS text LANGUAGE sql AS \'SELECT $1::text\'' % (schema, kind))
            self.assertEqual(self.cursor.callproc('"%s".show' % schema, ("a",)), ("a", "a"))

        # The order of the search path decides between equals.
        self.cursor.execute('SET search_path = "Other Calls", calls')
        self.assertEqual(self.cursor.callproc("add", (1, 2))[0], "other")
        self.assertEqual(self.cursor.callproc("calls.add", (1, 2))[0], 103)
        self.assertEqual(self.cursor.callproc("answer"), (42,))

    def test_procedures_and_transactions(self):
        def count():
            return psql("SELECT array_agg(i ORDER BY i) FROM calls.done")

        psql("TRUNCATE calls.done")
        self.assertEqual(self.cursor.callproc("work", (1,)), (1,))
        self.assertEqual(count(), "{1}")
        self.assertIsNone(self.cursor.callproc("work_in_steps"))
        self.assertEqual(count(), "{1,7}")

        self.connection.autocommit = False
        self.cursor.callproc("work", (2,))
        self.assertEqual(count(), "{1,7}")
        self.connection.rollback()
        self.cursor.callproc("work", (3,))
        self.connection.commit()
        self.assertEqual(count(), "{1,3,7}")

    def test_what_this_session_changes_shows_at_once(self):
        function = "CREATE %s FUNCTION %s RETURNS %s LANGUAGE plpgsql AS $$ BEGIN INSERT INTO calls.done VALUES (%d); %s END $$"
        drop = "DROP FUNCTION calls.changing; "
        steps = (
            (function % ("", "calls.changing(a int)", "text", 1, "RETURN 'text';"), (5,), ("text", 5), [("text",)]),
            (function % ("", '"Other Calls".changing(a int)', "text", 2, "RETURN 'hides';"), (5,), ("hides", 5), [("hides",)]),
            ("SELECT set_config('search_path', 'calls', false)", (5,), ("text", 5), [("text",)]),
            ('SET search_path = "Other Calls", calls', (5,), ("hides", 5), [("hides",)]),
            ('DROP FUNCTION "Other Calls".changing', (5,), ("text", 5), [("text",)]),
            (function % ("", "calls.changing(a text)", "text", 3, "RETURN 'other';"), ("5",), ("other", "5"), [("other",)]),
            (drop.replace("changing", "changing(int)"), (None,), ("other", None), [("other",)]),
            (drop + function % ("", "calls.changing(a int)", "SETOF int", 4, "RETURN NEXT a;"), ("5",), ("5",), [(5,)]),
            (drop + function % ("", "calls.changing(a int)", "SETOF int", 5, "RETURN;"), (5,), (5,), []),
            (drop + function % ("", "calls.changing(a int)", "int", 6, "RETURN a + 1;"), (5,), (6, 5), [(6,)]),
            (function % ("OR REPLACE", "calls.changing(a int, OUT b int)", "int", 7, "b := a + 2;"), (5,), (5, 7), [(7,)]),
            (drop + function % ("", "calls.changing(a int, b int)", "int", 8, "RETURN a + b;"), (5, 6), (11, 5, 6), [(11,)]),
            (drop + "CREATE AGGREGATE calls.changing(int) (SFUNC = int4pl, STYPE = int, INITCOND = 7)", (5,), (12, 5), [(12,)]),
            ("DROP AGGREGATE calls.changing(int); CREATE PROCEDURE calls.changing(INOUT a int) LANGUAGE sql AS 'SELECT a + 9'",
             (5,), (14,), [(14,)]))
        psql("TRUNCATE calls.done")
        self.cursor.execute('SET search_path = "Other Calls", calls')
        for autocommit in True, False:
            self.connection.autocommit = autocommit
            for change, values, expected, rows in steps:
                with self.subTest(change, autocommit=autocommit):
                    self.cursor.execute(change)
                    for _ in range(3):
                        self.assertEqual(self.cursor.callproc("changing", values), expected)
                        self.assertEqual(self.cursor.fetchall(), rows)
            # Each call has called one function, and once.
            count = "SELECT string_agg(i || '*' || n, ' ' ORDER BY i) FROM (SELECT i, count(*) n FROM calls.done GROUP BY i) c"
            self.assertEqual(self.fetch(count), "1*9 2*6 3*6 4*3 5*3 6*3 7*3 8*3")
            self.cursor.execute("DROP PROCEDURE calls.changing; TRUNCATE calls.done")

        # A transaction that is undone takes its routines along.
        self.cursor.execute("CREATE FUNCTION calls.changing() RETURNS int LANGUAGE sql AS 'SELECT 1'")
        self.cursor.callproc("changing")
        self.connection.rollback()
        with self.assertRaisesRegex(postgresql.OperationalError, "not found$"):
            self.cursor.callproc("changing")

    def test_temporary_routines(self):
        """The session's own schema for them goes by another name."""
        self.cursor.execute("CREATE FUNCTION pg_temp.twice(a int) RETURNS int LANGUAGE sql AS 'SELECT 2 * a'")
        self.cursor.execute("CREATE PROCEDURE pg_temp.halve(INOUT a int) LANGUAGE sql AS 'SELECT a / 2'")
        for name, expected in ("pg_temp.twice", (8, 4)), ("PG_TEMP.Twice", (8, 4)), ('"pg_temp"."halve"', (2,)):
            with self.subTest(name):
                self.assertEqual(self.cursor.callproc(name, (4,)), expected)
        with self.assertRaisesRegex(postgresql.Error, "not found"):
            self.connect().cursor().callproc("pg_temp.twice", (4,))

    def test_what_others_change(self):
        """Where no function like the known one is left, the new one is called at once. After a second everything is right."""
        create = "CREATE FUNCTION calls.%s RETURNS %s LANGUAGE sql AS $$ SELECT %s $$; "
        replace = "DROP FUNCTION calls.%s; " + create
        changes = (  # of a function with an integer
            ("joined", create % ("joined(a text)", "text", "a || '!'"), "5", ("5!", "5"), "5!"),
            ("retyped", replace % ("retyped", "retyped(a text)", "text", "a || '!'"), "5", ("5!", "5"), "5!"),
            ("longer", replace % ("longer", "longer(a int8, b int DEFAULT 7)", "int8", "a + b"), 5, (12, 5), 12),
            ("split", replace % ("split", "split(a int, OUT b int)", "int", "a + 2"), 5, (5, 7), 7),
            ("rows", replace % ("rows", "rows(a int)", "SETOF int", "a + 3"), 5, (5,), 8))
        work = "DROP FUNCTION calls.work_now; CREATE PROCEDURE calls.work_now(INOUT a int) LANGUAGE sql AS 'SELECT a + 4'"
        hide = (create % ("hidden(a int)", "text", "'new'")).replace("calls", '"Other Calls"')
        names = [change[0] for change in changes] + ["work_now", "hidden"]
        psql("".join(create % (name + "(a int)", "int", "a") for name in names))

        inside = self.connect()
        inside.autocommit = False
        cursors = self.cursor, inside.cursor()
        for cursor in cursors:
            cursor.execute('SET search_path = "Other Calls", calls')
            for name in names:
                self.assertEqual(cursor.callproc(name, (5,)), (5, 5))
        psql("".join(change[1] + ";" for change in changes) + work + ";" + hide)
        for cursor in cursors:
            # Within a transaction the server itself notices changes only when it locks another table.
            cursor.execute("SELECT FROM calls.done")
            for name, _, value, _, result in changes:
                with self.subTest(name, inside=cursor is not self.cursor):
                    cursor.callproc(name, (value,))
                    self.assertEqual(cursor.fetchone(), (result,))
        # What the server refuses is looked up again, where no transaction is lost.
        self.assertEqual(self.cursor.callproc("work_now", (5,)), (9,))
        time.sleep(1)
        for cursor in cursors:
            for name, _, value, expected, _ in changes + (("work_now", "", 5, (9,), 9), ("hidden", "", 5, ("new", 5), "new")):
                with self.subTest(name, inside=cursor is not self.cursor):
                    self.assertEqual(cursor.callproc(name, (value,)), expected)

    def test_values_with_names_find_them_in_another_order(self):
        """Another session replaces the routine between two calls. What comes back has names as well."""
        def returns(text):
            return "RETURNS text LANGUAGE sql AS $$ SELECT %s $$" % text

        def selects(*columns):
            return "LANGUAGE sql AS $$ SELECT %s $$" % ", ".join(columns)

        shown = returns("concat_ws(' ', source, target)")
        values = {"source": 1, "TARGET": 2}
        cases = (
            ("FUNCTION move(source int, target int) " + shown, "FUNCTION move(target int, source int) " + shown,
             values, ("1 2", 1, 2), ("1 2", 1, 2)),
            ("FUNCTION move(source int, other int DEFAULT 0, target int DEFAULT 0) " + shown,
             "FUNCTION move(target int, source int DEFAULT 0) " + shown, values, ("1 2", 1, 2), ("1 2", 1, 2)),
            ("FUNCTION move(source int, target int, VARIADIC more int[]) " + shown,
             "FUNCTION move(target int, source int, VARIADIC more int[]) " + shown,
             {"more": "{3}", "source": 1, "target": 2}, ("1 2", 1, 2, "{3}"), ("1 2", 1, 2, "{3}")),
            ("FUNCTION move(source int, target int, OUT less int, OUT more int) " + selects("source - target", "source + target"),
             "FUNCTION move(target int, source int, OUT more int, OUT less int) " + selects("source + target", "source - target"),
             values, (1, 2, -1, 3), (1, 2, -1, 3)),
            ("PROCEDURE move(source int, INOUT target int, INOUT other int) " + selects("target * 10", "other * 10"),
             "PROCEDURE move(INOUT other int, INOUT target int, source int) " + selects("other * 10", "target * 10"),
             dict(values, other=3), (1, 20, 30), (1, 20, 30)),
            # The server takes these by their places, so the catalog is asked each time.
            ("FUNCTION move(source int, target int, VARIADIC more int[] DEFAULT '{}') " + shown,
             "FUNCTION move(target int, source int, VARIADIC more int[] DEFAULT '{}') " + shown,
             values, ("1 2", 1, 2), ("1 2", 2, 1)),
            ("FUNCTION move(source int, target int, int) " + shown, "FUNCTION move(target int, source int, int) " + shown,
             dict(values, **{"3": 3}), ("1 2", 1, 2, 3), ("1 2", 2, 1, 3)),
            ("PROCEDURE move(source int, target int, OUT source int) " + selects("$1 - $2"),
             "PROCEDURE move(target int, source int, OUT target int) " + selects("$2 - $1"), values, (1, 2, -1), (2, 1, -1)),
        )
        others = self.connect().cursor()
        others.execute("SET search_path = calls")
        for first, second, values, before, after in cases:
            kind = first.split()[0]
            for _ in range(50):  # What is called is remembered for a second. On a busy machine that may be too short.
                others.execute("CREATE " + first)
                start = time.monotonic()
                results = [self.cursor.callproc("move", values)]
                others.execute("BEGIN; DROP %s move; CREATE %s; COMMIT" % (kind, second))
                results.append(self.cursor.callproc("move", values))
                seconds = time.monotonic() - start
                others.execute("DROP %s move" % kind)
                if seconds < 1:
                    break
            with self.subTest(first):
                self.assertEqual(results, [before, after])

    def test_failures(self):
        psql("TRUNCATE calls.done")
        missing = '^Stored procedure "%s"."%s" not found$'
        for call, message in (
                (("no_such",), missing % ("calls", "no_such")),
                (('public."No such"',), missing % ("public", "No such")),
                (("add:2", (1,)), missing % ("calls", "add")),
                (("answer(); DROP TABLE done; --",), "not found$"),
                (('answer"(); DROP TABLE done; --',), "not found$"),
                (("answer'; DROP TABLE done; --",), "not found$"),
                (("add",), "^incorrect number of parameter values$"),
                (("add", (1, 2, 3, 4)), "^incorrect number of parameter values$"),
                (("add", {"b": 1}), "^incorrect number of parameter values$"),
                (("add", {"a": 1, "A": 2}), "^incorrect number of parameter values$"),
                (("add", {"a": 1, "x": 1}), "^parameter `x` not found$"),
                (("add", (2.5,)), "is an invalid integer$"),
                (("add", ("x",)), "invalid")):
            with self.subTest(call):
                with self.assertRaisesRegex(postgresql.OperationalError, message):
                    self.cursor.callproc(*call)
                self.assertEqual(self.cursor.callproc("answer"), (42,))
        self.assertEqual(psql("SELECT count(*) FROM calls.done"), "0")

    def test_what_fails_inside_a_function_is_not_called_again(self):
        psql("CREATE SEQUENCE calls.counter; CREATE FUNCTION calls.fails(a int) RETURNS int LANGUAGE plpgsql AS"
             " 'BEGIN PERFORM nextval(''calls.counter''); RETURN no_such_function(a); END'")
        for _ in range(3):
            with self.assertRaisesRegex(postgresql.OperationalError, "no_such_function"):
                self.cursor.callproc("fails", (1,))
        self.assertEqual(psql("SELECT last_value FROM calls.counter"), "3")

    def test_cursor_name_can_be_fetched_from(self):
        psql("CREATE FUNCTION calls.open_rows() RETURNS refcursor LANGUAGE plpgsql AS"
             " 'DECLARE c refcursor; BEGIN OPEN c FOR SELECT 5; RETURN c; END'")
        self.connection.autocommit = False
        (name,) = self.cursor.callproc("open_rows")
        self.assertEqual(self.fetch('FETCH ALL FROM "%s"' % name), 5)


if __name__ == "__main__":
    unittest.main()
