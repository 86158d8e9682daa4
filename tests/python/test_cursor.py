import collections
import contextlib
import datetime
import gc
import inspect
import itertools
import json
import re
import types
import unittest
import weakref
from decimal import Decimal
from uuid import UUID

import postgresql
from database import DatabaseTest, create_table, psql


class TypeObjectTest(DatabaseTest):
    def test_type_objects_equal_the_codes_they_describe(self):
        self.cursor.execute("SELECT 'a'::varchar, 'b'::char(2), 1, 2.5::float8, now(), current_date, ''::bytea")
        expected = [postgresql.STRING] * 2 + [postgresql.NUMBER] * 2 + [postgresql.DATETIME] * 2 + [postgresql.BINARY]
        for column, family in zip(self.cursor.description, expected):
            for other in postgresql.STRING, postgresql.NUMBER, postgresql.DATETIME, postgresql.BINARY, postgresql.ROWID:
                self.assertEqual(other == column.type_code, other is family)
                self.assertEqual(column.type_code != other, other is not family)
        families = "STRING", "BINARY", "NUMBER", "DATETIME", "ROWID", "SPECIFIC"
        for column, expected in (("'a'::text", ["STRING", "BINARY"]), ("2.5::numeric", ["NUMBER", "SPECIFIC"]),
                                 ("'{}'::json", ["STRING"]), ("'{}'::jsonb", ["STRING"]), ("point(1, 2)", ["SPECIFIC"])):
            with self.subTest(column):
                code = self.cursor.execute("SELECT " + column).description[0].type_code
                self.assertEqual([name for name in families if getattr(postgresql, name) == code], expected)
        self.assertEqual({postgresql.STRING: 1}[postgresql.STRING], 1)
        self.assertNotEqual(postgresql.STRING, "text")

    def test_fetchmany_takes_its_size_by_name(self):
        self.cursor.execute("SELECT generate_series(1, 5)")
        self.assertEqual(self.cursor.fetchmany(size=2), [(1,), (2,)])

    def test_everything_is_documented(self):
        things = [postgresql, *vars(postgresql).values(), type(self.connection), type(self.cursor),
                  type(postgresql.connection_pool)]
        for thing in things:
            for text in (thing.__doc__, *(value.__doc__ for value in getattr(thing, "__dict__", {}).values())):
                self.assertNotIn("not available", text or "")

    def test_methods_tell_their_arguments(self):
        for thing, name, expected in ((self.connection, "cursor", "(name=None)"),
                                      (self.cursor, "execute", "(operation, /, *parameters)"),
                                      (self.cursor, "scroll", "(value, mode='relative')")):
            self.assertEqual(str(inspect.signature(getattr(thing, name))), expected)
        for thing in self.connection, self.cursor:
            for name, method in vars(type(thing)).items():
                if inspect.ismethoddescriptor(method) and not name.startswith("_"):
                    inspect.signature(method)  # Raises when the text cannot be read.


class ParameterTest(DatabaseTest):
    def test_markers(self):
        for statement, parameters, expected in (
                ("SELECT CAST(:a AS int) - CAST(:b AS int)", (5, 3), 2),
                ("SELECT CAST(:a AS int) - CAST(:b AS int)", [5, 3], 2),
                ("SELECT CAST(:a AS int) - CAST(:b AS int)", {"b": 3, "A": 5}, 2),
                ("SELECT CAST(:a AS int) - CAST(:b AS int)", types.MappingProxyType({"b": 3, "a": 5}), 2),
                ("SELECT CAST(:a AS int) - CAST(:b AS int)", collections.ChainMap({"b": 3}, {"a": 5, "b": 4}), 2),
                ("SELECT CAST(:a AS int) - CAST(:b AS int)", collections.UserDict(b=3, a=5), 2),
                ("SELECT CAST(:a AS int) - CAST(:a AS int) / 5", (5,), 4),
                ("SELECT CAST(:1 AS int) - CAST(:2 AS int)", (5, 3), 2),
                ("SELECT CAST(? AS int) - CAST(? AS int)", (5, 3), 2),
                ('SELECT CAST(:"a name" AS int)', {"a name": 5}, 5),
                ("SELECT :a::int", (5,), 5),
                ("SELECT CAST(:a AS int)", 5, 5),
                ("SELECT CAST(:a AS int) - CAST(:b AS int)", (number for number in (5, 3)), 2),
                ("SELECT ':a ?' /* :b ? */ || E'\\':c' -- :d", (), ":a ?':c"),
                ("SELECT '{\"k\": 1}'::jsonb \\? 'k'", (), True),
                ("SELECT (ARRAY[1,2,3])[2:3]::text", (), "{2,3}"),
                ("SELECT (ARRAY[1,2,3])[:i]", (2,), 2)):
            with self.subTest(statement, parameters=parameters):
                self.assertEqual(self.fetch(statement, parameters), expected)
        self.assertEqual(self.fetch("SELECT CAST(:a AS int) - CAST(:b AS int)", 5, 3), 2)

    def test_wrong_parameters(self):
        two = "SELECT CAST(:a AS int), CAST(:b AS int)"
        count = "incorrect number of parameter values"
        markers = count + ": the markers are :a, :b. A colon that is no marker needs a blank behind it, a question mark is written \\?"
        in_order = ". Values for question marks belong in a tuple or a list"
        many = ", ".join("n%d" % i for i in range(10)) + " ..."
        for statement, parameters, message in (
                (two, (), markers),
                (two, ((1, 2, 3),), markers),
                ("SELECT * FROM t WHERE n = %s", ((1,),), count + ": the statement has no marker, such as :name or ?"),
                (two, ({},), count + ": no value for :a, :b"),
                (two, ({"A": 1},), count + ": no value for :b"),
                (two, ({"a": 1, "b": 2, "x": 3, 4: 5},), count + ": no marker for x, int 4"),
                (two, ({"a": 1, "x": 2, "y": 3},), count + ": no value for :b; no marker for x, y"),
                (two, ({"a": 1, "x": 2},), "parameter `x` not found: no value for :b; no marker for x"),
                (two, ({"a": 1, "A": 2},), count + ": no value for :b; more than one value for :a"),
                (two, ({"a": 1, "b": 2, "B": 2},), count + ": more than one value for :b"),
                ("SELECT 1", ({"a": 1},), count + ": no marker for a"),
                ("SELECT CAST(? AS int)", ({"a": 1},), "parameter `a` not found: no value for :p1; no marker for a" + in_order),
                ("SELECT 1", ({"n%d" % i: i for i in range(11)},), count + ": no marker for " + many)):
            with self.subTest(statement, parameters=parameters):
                with self.assertRaises(postgresql.OperationalError) as raised:
                    self.cursor.execute(statement, *parameters)
                self.assertEqual(str(raised.exception), message)
        with self.assertRaisesRegex(postgresql.OperationalError, "^unsupported value type `set`$"):
            self.cursor.execute(two, (1, {2}))
        with self.assertRaisesRegex(postgresql.OperationalError, "no value for :b$"):
            self.cursor.executemany(two, [{"a": 1, "b": 2}, {"a": 1}])

    def test_what_to_pass_instead_of_a_value_of_another_type(self):
        """The advice is taken."""
        library_type = lambda module, name, *bases: type(name, bases, {"__module__": module, "__int__": lambda value: 7})
        integer = library_type("numpy", "integer")
        for value, statement, expected in (
                (Decimal("1E+2"), "SELECT (:x / 8)::text", "12.5000000000000000"),
                (UUID(int=5), "SELECT right(CAST(:x AS uuid)::text, 1)", "5"),
                (datetime.timedelta(days=-1, microseconds=1), "SELECT CAST(:x AS interval) = '-86399.999999 s'", True),
                ({"a": ["é"]}, "SELECT CAST(:x AS json) #>> '{a,0}'", "é"),
                ([1, [2]], "SELECT CAST(:x AS jsonb)->1->>0", "2"),
                ((3, 4), "SELECT CAST(:x AS jsonb)->>1", "4"),
                (bytearray(b"\0'"), "SELECT length(CAST(:x AS bytea))", 2),
                (library_type("numpy", "uint8", integer)(), "SELECT CAST(:x AS int)", 7)):
            with self.subTest(value):
                with self.assertRaises(postgresql.OperationalError) as raised:
                    self.cursor.execute(statement, (value,))
                advice = re.search("^unsupported value type `[^ ]*`. (?:Pass|Write .* pass) (.*)$", str(raised.exception))
                self.assertEqual(self.fetch(statement, (eval(advice[1]),)), expected)
        values = ["Smith, John", "{}"]
        with self.assertRaises(postgresql.OperationalError) as raised:
            self.cursor.execute("SELECT 'John' = ANY(:names)", (values,))
        markers = eval(re.search(r"', '\.join\(.*?\)\)", str(raised.exception))[0])
        self.assertEqual(self.fetch("SELECT ARRAY[%s]::text" % markers, values), '{"Smith, John","{}"}')
        self.assertIs(self.fetch("SELECT 'John' IN (%s)" % markers, values), False)

    def test_a_statement_that_takes_no_parameters(self):
        for marker, value in (":n::int", 1), (":n", 1), ("1 WHERE 1 < :n + 1", None):
            with self.assertRaisesRegex(postgresql.Error, "takes none"):
                self.cursor.execute("CREATE VIEW never AS SELECT " + marker, (value,))

    def test_a_body_without_values(self):
        body = "CREATE FUNCTION pg_temp.part(a int[], n int) RETURNS int[] LANGUAGE sql AS $$ SELECT a[n :n] WHERE '{\"k\": 1}' ? 'k' $$"
        self.cursor.execute(body)
        self.assertEqual(self.fetch("SELECT pg_temp.part('{5,6}', 2)::text"), "{6}")
        with self.assertRaisesRegex(postgresql.OperationalError, "^incorrect number of parameter values"):
            self.cursor.execute(body, (1,))

    def test_a_value_is_never_read_as_sql(self):
        psql("DROP TABLE IF EXISTS victim; CREATE TABLE victim ()")
        for value in ("'; DROP TABLE victim; --", "$$; DROP TABLE victim; --", "\\'; DROP TABLE victim; --"):
            for statement in "SELECT CAST(:x AS text)", "SELECT $$note :x$$":
                for conforming in "on", "off":
                    with self.subTest(statement, value=value, conforming=conforming):
                        self.cursor.execute("SET standard_conforming_strings = " + conforming)
                        try:
                            self.assertIn("DROP TABLE victim", self.fetch(statement, (value,)))
                        except postgresql.Error:
                            pass
                        self.assertEqual(psql("SELECT to_regclass('victim')"), "victim")

    def test_input_sizes(self):
        self.cursor.setinputsizes(int, 100)
        self.assertEqual(self.cursor.execute("SELECT CAST(:a AS int), CAST(:b AS text)", (1, "x")).fetchone(), (1, "x"))
        self.assertEqual(self.cursor.execute("SELECT CAST(:a AS int), CAST(:b AS float8)", (2.0, 0.1 + 0.2)).fetchone(),
                         (2, 0.1 + 0.2))
        with self.assertRaisesRegex(postgresql.OperationalError, "^invalid parameter value$"):
            self.cursor.execute("SELECT CAST(:a AS int), CAST(:b AS text)", (2.25, "x"))
        self.cursor.setinputsizes((10,))
        with self.assertRaisesRegex(postgresql.OperationalError, "^incorrect number of inputsizes, expected 2$"):
            self.cursor.execute("SELECT CAST(:a AS int), CAST(:b AS text)", (1, "x"))
        self.cursor.setinputsizes(3.5)
        with self.assertRaisesRegex(postgresql.OperationalError, "^invalid inputsize, must be an `int` or Type Object$"):
            self.cursor.execute("SELECT CAST(:a AS int)", (1,))
        self.cursor.setinputsizes()
        self.cursor.setoutputsize(10, 1)
        self.assertEqual(self.fetch("SELECT CAST(:a AS int)", (1,)), 1)


    def test_values_become_the_declared_type(self):
        self.cursor.execute("SET datestyle = 'ISO, DMY'")
        moment, midnight = datetime.datetime(2024, 3, 12, 10, 20, 30), datetime.datetime(2024, 3, 12)
        date, zone = midnight.date(), datetime.timezone(datetime.timedelta(hours=2))
        value, kind = "invalid parameter value", "invalid param type"
        for declared, given, expected in (
                (str, 5, "5"), (str, 0.1 + 0.2, "0.30000000000000004"), (str, date, "2024-03-12"), (10, moment, "2024-03-12 10:20:30"),
                (str, postgresql.numeric("1.50"), "1.50"), (str, postgresql.point(1, 2), "(1,2)"), (str, b"x", "x"),
                (int, "5", "5"), (int, 2.0, "2"), (int, 2.5, value), (int, "x", value), (int, date, value), (int, b"5", kind),
                (int, postgresql.numeric(7), "7"), (float, 2, "2"), (float, "2.5", "2.5"), (bool, "off", "false"),
                (datetime.date, date, "2024-03-12"), (datetime.date, "2024-03-12", "2024-03-12"), (datetime.date, moment, value),
                (datetime.date, "no date", value), (datetime.date, 5, value),
                (datetime.datetime, date, "2024-03-12 00:00:00"), (datetime.datetime, "2024-03-12 10:20:30.5", "2024-03-12 10:20:30.5"),
                (datetime.datetime, moment.replace(tzinfo=zone), "2024-03-12 10:20:30+02"), (datetime.datetime, "no date", value),
                (datetime.datetime, "10:20:30", value), (datetime.datetime, datetime.time(1, 2), value), (datetime.datetime, 5, value),
                (datetime.datetime, "2024-03-12T10:20Z", "2024-03-12 10:20:00+00"), (datetime.date, "3/12/2024", "2024-12-03"),
                (datetime.date, "infinity", "infinity"), (datetime.date, datetime.date(1899, 12, 30), "1899-12-30"),
                (datetime.time, "10:20:30", "10:20:30"), (datetime.time, datetime.time(1, 2), "01:02:00"),
                (datetime.time, "10:20+02", "10:20:00+02"), (datetime.time, moment, value), (datetime.time, "no time", value),
                (postgresql.numeric, "1.50", "1.50"), (postgresql.numeric, 5, "5"), (postgresql.numeric, "no number", value),
                (postgresql.point, "1,2", "(1,2)"), (postgresql.point, "no point", value), (postgresql.point, 5, value),
                (postgresql.path, postgresql.path("[(1,2),(3,4)]"), "[(1,2),(3,4)]"),
                (postgresql.vector, "[1,2.5]", "[1,2.5]"), (postgresql.vector, "no vector", value),
                (bytes, 5, kind), (list, "x", kind), (postgresql.geometric, "x", kind),
                (object, "x", "x"), (None, "x", "x"), (int, None, None)):
            with self.subTest(declared, given=given):
                self.cursor.setinputsizes(declared)
                if expected not in (value, kind):
                    self.assertEqual(self.fetch("SELECT CAST(:v AS text)", (given,)), expected)
                    continue
                with self.assertRaisesRegex(postgresql.OperationalError, "^%s$" % expected):
                    self.fetch("SELECT CAST(:v AS text)", (given,))
        self.cursor.setinputsizes(datetime.date)
        self.assertEqual(self.fetch("SELECT :v + 1", ("2024-03-12",)), date + datetime.timedelta(1))
        self.cursor.setinputsizes(bytes)
        self.assertEqual(bytes(self.fetch("SELECT CAST(:v AS bytea)", ("\\x41",))), b"\\x41")
        self.cursor.setinputsizes(int)
        self.assertEqual(self.cursor.callproc("abs", ("-5",))[0], 5)
        for arguments, message in (("no number",), value), ((1, 2), "incorrect number of inputsizes, expected 2"):
            with self.assertRaisesRegex(postgresql.OperationalError, "^%s$" % message):
                self.cursor.callproc("abs", arguments)


class FetchTest(DatabaseTest):
    FIVE = "SELECT i FROM generate_series(1, 5) i"

    def test_rows_without_columns(self):
        for _ in range(3):  # The server keeps the plan of a statement that comes again.
            self.assertEqual(self.cursor.execute("SELECT FROM generate_series(1, :n::int)", (2,)).fetchall(), [(), ()])
            self.assertEqual(self.cursor.rowcount, 2)

    def test_row_types(self):
        statement = "SELECT 1 AS a, NULL AS b, 'x' AS c"
        for kind, expected in ((list, [1, None, "x"]), ("DICT", {"a": 1, "b": None, "c": "x"}), ("tuple", (1, None, "x"))):
            self.cursor.rowtype = kind
            self.assertEqual(self.cursor.execute(statement).fetchone(), expected)
            self.assertIs(self.cursor.rowtype, type(expected))
        for wrong in "object", 5, set:
            with self.assertRaisesRegex(postgresql.ProgrammingError, "^invalid row type$"):
                self.cursor.rowtype = wrong

    def test_fetching(self):
        self.assertEqual(self.cursor.execute(self.FIVE).fetchone(), (1,))
        self.assertEqual(self.cursor.arraysize, 1)
        self.assertEqual(self.cursor.fetchmany(), [(2,)])
        self.cursor.arraysize = 2
        self.assertEqual(self.cursor.fetchmany(), [(3,), (4,)])
        self.assertEqual(self.cursor.fetchmany(9), [(5,)])
        self.assertEqual((self.cursor.fetchone(), self.cursor.fetchmany(), self.cursor.fetchall()), (None, [], []))
        with self.assertRaises(StopIteration):
            self.cursor.next()
        self.cursor.arraysize = 0
        self.assertEqual((self.cursor.execute(self.FIVE).fetchmany(), self.cursor.arraysize), ([(1,)], 1))
        self.assertEqual([number for number, in self.cursor], [2, 3, 4, 5])
        self.assertEqual(self.cursor.execute("SELECT 1 WHERE false").fetchall(), [])

    def test_scrolling(self):
        """Against a list: after any way of fetching, the next row is the one that rownumber names."""
        ways = {"nothing": lambda: None, "one": self.cursor.fetchone, "three": lambda: self.cursor.fetchmany(3),
                "all": self.cursor.fetchall, "beyond": lambda: (self.cursor.fetchall(), self.cursor.fetchone())}
        for name, fetch in ways.items():
            for mode in "relative", "absolute":
                for value in range(-6, 7):
                    with self.subTest(name, mode=mode, value=value):
                        self.cursor.execute(self.FIVE)
                        fetch()
                        before = self.cursor.rownumber
                        target = value + (before if mode == "relative" else 0)
                        if 0 <= target < 5:
                            self.assertIs(self.cursor.scroll(value, mode), self.cursor)
                        else:
                            with self.assertRaisesRegex(IndexError, "^invalid scroll value$"):
                                self.cursor.scroll(value, mode=mode.upper())
                            target = before
                        self.assertEqual(self.cursor.rownumber, target)
                        self.assertEqual(self.cursor.fetchall(), [(number,) for number in range(target + 1, 6)])
        with self.assertRaisesRegex(postgresql.ProgrammingError, "^invalid scroll mode$"):
            self.cursor.scroll(0, "sideways")

    def test_many_rows(self):
        rows = self.cursor.execute("SELECT i, i * 0.5::float8, 'row ' || i, i % 2 = 0, NULLIF(i % 3, 0),"
                                   " timestamp '2024-01-01' + i * interval '1 second' FROM generate_series(1, 100000) i").fetchall()
        start = datetime.datetime(2024, 1, 1)
        self.assertEqual(rows, [(i, i * 0.5, "row %d" % i, i % 2 == 0, i % 3 or None, start + datetime.timedelta(seconds=i))
                                for i in range(1, 100001)])

    def test_a_value_that_python_refuses(self):
        """The rows around it can be fetched, also when most of them were built while the server was sending."""
        self.cursor.execute("SELECT i, CASE i WHEN 30000 THEN date 'infinity' END FROM generate_series(1, 50000) i")
        with self.assertRaises(ValueError):
            self.cursor.fetchall()
        self.assertEqual(self.cursor.fetchmany(29999), [(number, None) for number in range(1, 30000)])
        with self.assertRaises(ValueError):
            self.cursor.fetchone()
        self.assertEqual(self.cursor.fetchall(), [(number, None) for number in range(30001, 50001)])

    def test_rows_outlive_everything(self):
        row = self.connect().cursor().execute("SELECT repeat('x', 100000), 12.5::numeric, point '(1,2)', bytea 'abc'").fetchone()
        self.assertEqual((row[0], str(row[1]), str(row[2]), row[3]), ("x" * 100000, "12.5", "(1,2)", b"abc"))


class DescriptionTest(DatabaseTest):
    def test_description(self):
        # type, type_code, display_size, precision, scale
        columns = [("int2", 515, None, None, None), ("int4", 511, None, None, None), ("int8", 501, None, None, None),
                   ("float4", 514, None, None, None), ("float8", 510, None, None, None), ("money", 512, None, None, None),
                   ("numeric(10,2)", 513, None, None, None), ("text", 517, None, None, None), ("bytea", 506, None, None, None),
                   ("date", 509, None, None, None), ("time", 518, None, None, None), ("timetz", 519, None, None, None),
                   ("timestamp", 520, None, None, None), ("timestamptz", 521, None, None, None), ("point", 562, None, None, None)]
        self.cursor.execute("SELECT " + ", ".join("NULL::%s AS c%d" % (kind, n) for n, (kind, *_) in enumerate(columns)))
        for number, (item, column) in enumerate(zip(self.cursor.description, columns)):
            with self.subTest(column[0]):
                self.assertEqual((item.name, item.type_code, item.display_size, item.precision, item.scale),
                                 ("c%d" % number,) + column[1:])
                self.assertEqual(tuple(item), (item.name, item.type_code, item.display_size, item.internal_size,
                                               item.precision, item.scale, item.null_ok))
                self.assertEqual(len(item), 7)
                self.assertEqual((item[:2], item[-1:], item[-2]), (tuple(item)[:2], (item.null_ok,), item.scale))
        self.cursor.execute("SELECT 'x'::varchar(20) AS v, 1 AS a, 2 AS a")
        varying, first, second = self.cursor.description
        self.assertEqual((varying.type_code, varying.type_code in postgresql.STRING), (508, True))
        self.assertIn("(CHARACTER VARYING)", repr(varying))
        self.assertNotEqual(first.name, second.name)
        with self.assertRaisesRegex(IndexError, "^index out of range$"):
            first[7]
        create_table("silent", "a int")
        self.assertIsNone(self.cursor.execute("INSERT INTO silent VALUES (1)").description)

    def test_counts(self):
        create_table("counted", "a int")
        cursor = self.cursor
        self.assertEqual((cursor.rowcount, cursor.rownumber, cursor.lastrowid, cursor.description), (-1, None, None, None))
        for statement, count in (("INSERT INTO counted SELECT generate_series(1, 7)", 7), ("UPDATE counted SET a = a", 7),
                                 ("SELECT * FROM counted", 7), ("DELETE FROM counted WHERE a > 4", 3),
                                 ("UPDATE counted SET a = 0 WHERE false", 0), ("CREATE TEMPORARY TABLE other ()", 0),
                                 ("MERGE INTO counted USING (VALUES (1), (2)) v (b) ON a = b WHEN MATCHED THEN DELETE", 2),
                                 ("WITH w AS (SELECT 1) INSERT INTO counted SELECT * FROM w", 1),
                                 ("VALUES (1), (2)", 2), ("TABLE counted", 3), ("SHOW server_version", 1)):
            with self.subTest(statement):
                self.assertEqual(cursor.execute(statement).rowcount, count)
        self.assertEqual(cursor.executemany("UPDATE counted SET a = :a", [(1,), (2,)]).rowcount, 6)
        self.assertEqual(cursor.lastrowid, 0)
        self.assertEqual(cursor.execute("SELECT 1").rownumber, 0)
        cursor.close()
        self.assertEqual((cursor.rowcount, cursor.rownumber, cursor.lastrowid), (-1, None, None))

    def test_states(self):
        cursor = self.connection.cursor("named")
        self.assertIs(cursor.connection, self.connection)
        self.assertIn("NEW", repr(cursor))
        with self.assertRaisesRegex(postgresql.ProgrammingError, "^cannot fetch from a cursor which is not executed yet$"):
            cursor.fetchone()
        self.assertIs(cursor.execute("SELECT 1"), cursor)
        with self.assertRaisesRegex(postgresql.ProgrammingError, "^named cursor can not be executed more than once$"):
            cursor.execute("SELECT 1")
        cursor.close()
        self.assertIn("CLOSED", repr(cursor))
        for use in cursor.close, cursor.fetchall, cursor.cleartypecast, lambda: cursor.execute("SELECT 1"), lambda: next(cursor):
            with self.assertRaisesRegex(postgresql.InterfaceError, "^the cursor already closed$"):
                use()
        with self.assertRaisesRegex(postgresql.ProgrammingError, "^the cursor does not return rows$"):
            self.cursor.execute("SET datestyle = 'ISO'").fetchone()
        for arguments, message in (((), "no query specified"), (("  ",), "invalid query specified"),
                                   ((b"SELECT 1",), "invalid query specified")):
            with self.assertRaisesRegex(postgresql.ProgrammingError, "^%s$" % message):
                self.cursor.execute(*arguments)
        with self.assertRaisesRegex(postgresql.ProgrammingError, "^cannot execute a cursor with an empty query$"):
            self.cursor.executemany("", [])

    def test_arguments_that_use_the_cursor(self):
        class Number:
            def __index__(self):
                cursor.execute("SET application_name = 'x'")
                return 1

        class Zone(datetime.tzinfo):
            def utcoffset(self, _):
                rows.update(dict.fromkeys(range(1000, 4000), (1,)))
                return datetime.timedelta()

        cursor = self.cursor
        for use in cursor.fetchmany, cursor.scroll:
            cursor.execute("SELECT 1")
            with self.assertRaisesRegex(postgresql.ProgrammingError, "does not return rows"):
                use(Number())
        rows = dict.fromkeys(range(1000), (datetime.datetime(2020, 1, 1, tzinfo=Zone()),))
        with self.assertRaisesRegex(RuntimeError, "changed during iteration"):
            cursor.executemany("SELECT CAST(:a AS text)", rows)
        self.assertEqual(self.fetch("SELECT 42"), 42)

    def test_a_cursor_that_its_connection_owns(self):
        class Connection(type(self.connection)):
            pass

        connection = Connection(self.connection.connectstring)
        connection.own_cursor = connection.cursor()
        connection = weakref.ref(connection)
        gc.collect()
        self.assertIsNone(connection())


class ReturningTest(DatabaseTest):
    def test_returning_runs_once(self):
        create_table("journal", "id serial, a int")
        insert = "INSERT INTO journal (a) VALUES (:a) RETURNING id, a * 2 AS double"
        for number in 1, 2:
            self.assertEqual(self.cursor.execute(insert, (number,)).fetchall(), [(number, number * 2)])
            self.assertEqual([item.name for item in self.cursor.description], ["id", "double"])
            self.assertEqual(self.cursor.rowcount, 1)
        self.assertEqual(self.cursor.executemany(insert, [(3,), (4,), (5,)]).fetchall(), [(3, 6), (4, 8), (5, 10)])
        self.assertEqual(self.cursor.execute("UPDATE journal SET a = a + 1 WHERE id < 3 RETURNING a").fetchall(), [(2,), (3,)])
        self.assertEqual(self.cursor.execute("DELETE FROM journal WHERE id = 5 RETURNING a").fetchall(), [(5,)])
        self.cursor.execute("INSERT INTO journal (a) VALUES (9) RETURNING id")  # Never fetched.
        self.assertEqual(psql("SELECT string_agg(id || ':' || a, ' ' ORDER BY id) FROM journal"), "1:2 2:3 3:3 4:4 6:9")


class ExecutemanyTest(DatabaseTest):
    def test_like_one_by_one(self):
        """A batch leaves the same table and the same count as its rows executed one by one."""
        pairs = [(1, "a"), (2, "it's \\ $$ \"b\""), (None, None), (-5, "é")]
        long = [(-number, "v%d" % number) for number in range(1101)]
        statements = [
            ("INSERT INTO batch VALUES (:a, :b)", pairs),
            ("INSERT INTO batch VALUES (:a, :b)", long[:999]), ("INSERT INTO batch VALUES (:a, :b)", long[:1000]),
            ("INSERT INTO batch VALUES (:a, :b)", long[:1001]), ("INSERT INTO batch VALUES (:a, :b)", long),
            ("INSERT INTO batch VALUES (:a, :b)", [{"b": "x", "a": 1}, {"a": 2, "b": "y"}]),
            ("INSERT INTO batch (a) VALUES (:a) RETURNING coalesce(a, 0)", [(1,), (2,), (3,)]),
            ("INSERT INTO batch (a) VALUES (:a), (:b)", [(1, 2), (3, 4)]),
            ("INSERT INTO batch (a) SELECT abs(:a::int)", [(-1,), (2,)]),
            ("INSERT INTO batch (a) VALUES ((SELECT count(*) FROM batch) + :a)", [(1,), (1,), (1,)]),
            ("INSERT INTO batch VALUES (:a, :b) ON CONFLICT (a) DO UPDATE SET b = excluded.b || :b", [(1, "x"), (1, "y")]),
            ("INSERT INTO batch (a, b) VALUES (:a, DEFAULT) -- note", [(1,), (2,)]),
            ("UPDATE batch SET a = a-:x WHERE a = 1000 -- note", [(-5,), (5,)]),
            ("UPDATE batch SET b = :b WHERE a = :a", [("x", 1000), ("y", 2000)]),
            ("DELETE FROM batch WHERE a = :a", [(1000,), (3000,)]),
            ("INSERT INTO batch (c) VALUES (:c)", [(0.1 + 0.2,), (1.7976931348623157e308,), (float("nan"),)]),
            ("INSERT INTO batch VALUES (:a, :b)", [(1, 5), (False, datetime.date(2024, 2, 3)), (2.0, 2.5), (None, "x"), ("4", True)]),
            ("INSERT INTO batch (d) VALUES (:d)", [(b"a\0",), ("\\x41",), (None,)]),
        ]
        for statement, rows in statements:
            with self.subTest(statement, rows=len(rows)):
                results = []
                for batch in False, True:
                    create_table("batch", "a int UNIQUE, b text DEFAULT 'none', c float8, d bytea")
                    psql("INSERT INTO batch (a) VALUES (1000), (2000)")
                    if batch:
                        count = self.cursor.executemany(statement, rows).rowcount
                    else:
                        count = sum(self.cursor.execute(statement, row).rowcount for row in rows)
                    results.append((count, psql("SELECT * FROM batch ORDER BY a, b, c")))
                self.assertEqual(*results)

    def test_all_or_nothing(self):
        create_table("batch", "a int UNIQUE")
        for statement in ("INSERT INTO batch VALUES (:a)", "INSERT INTO batch SELECT :a::int",
                          "MERGE INTO batch USING (SELECT :a::int a) s ON false WHEN NOT MATCHED THEN INSERT VALUES (s.a)"):
            with self.subTest(statement), self.assertRaises(postgresql.OperationalError):
                self.cursor.executemany(statement, [*range(1000), 0])
            self.assertEqual(psql("SELECT count(*) FROM batch"), "0")

    def test_edges(self):
        create_table("batch", "a int")
        insert = "INSERT INTO batch VALUES (:a)"
        self.cursor.executemany(insert, ((number,) for number in (1, 2)))
        self.cursor.executemany(insert, [3, 4])
        self.assertEqual(psql("SELECT string_agg(a::text, ' ' ORDER BY a) FROM batch"), "1 2 3 4")
        for statement in "UPDATE batch SET a = :a", insert, insert + " RETURNING a", "SELECT :a", "not even SQL":
            self.assertEqual(self.cursor.executemany(statement, iter([])).rowcount, 0)
            self.assertIsNone(self.cursor.description)
        self.assertEqual(psql("SELECT sum(a) FROM batch"), "10")
        self.cursor.executemany(insert, [number if number % 2 else str(number) for number in range(1000)])
        self.assertEqual(psql("SELECT count(DISTINCT cmin::text) FROM batch"), "10", "commands: lists of rows are much faster")
        columns = ", ".join("c%d int" % number for number in range(700))
        create_table("wide", columns)
        markers = ", ".join(":c%d" % number for number in range(700))
        self.cursor.executemany("INSERT INTO wide VALUES (%s)" % markers, [tuple(range(700))] * 1000)
        self.assertEqual(psql("SELECT count(*), sum(c699) FROM wide"), "1000|699000")


class CallprocTest(DatabaseTest):
    def test_routines(self):
        psql("""
            CREATE OR REPLACE FUNCTION add(a int, b int) RETURNS int LANGUAGE sql AS 'SELECT a + b';
            CREATE OR REPLACE FUNCTION nothing() RETURNS int LANGUAGE sql AS 'SELECT 7';
            CREATE OR REPLACE PROCEDURE twice(INOUT n int, note text) LANGUAGE plpgsql AS 'BEGIN n := n * 2; END';
            CREATE OR REPLACE FUNCTION series(n int) RETURNS SETOF int LANGUAGE sql AS 'SELECT generate_series(1, n)';
            CREATE SCHEMA IF NOT EXISTS "Odd one";
            CREATE OR REPLACE FUNCTION "Odd one"."It's"(text) RETURNS text LANGUAGE sql AS 'SELECT $1 || ''!''';
        """)
        self.assertEqual(self.cursor.callproc("add", (2, 3)), (5, 2, 3))
        self.assertEqual(self.cursor.callproc("add", {"a": 2, "b": 3}), (5, 2, 3))
        self.assertEqual(self.cursor.callproc("nothing"), (7,))
        self.assertEqual(self.cursor.callproc("twice", (21, "x")), (42, "x"))
        self.assertEqual(self.cursor.callproc('"Odd one"."It\'s"', ("x",)), ("x!", "x"))
        self.cursor.callproc("series", (3,))
        self.assertEqual(self.cursor.fetchall(), [(1,), (2,), (3,)])
        with self.assertRaisesRegex(postgresql.OperationalError, '^Stored procedure ".*"."missing" not found$'):
            self.cursor.callproc("missing")


class ParameterTypeTest(DatabaseTest):
    """The server infers types for the markers. They must not change the values."""

    def test_values_mean_what_they_do_in_the_text(self):
        constants = [(5, "5"), (-1, "-1"), (2 ** 40, str(2 ** 40)), (2.5, "2.5::float8"), (True, "true"), (False, "false"),
                     (b"\\x41\\", r"'\x5c7834315c'::bytea"), (datetime.date(2024, 2, 3), "date '2024-02-03'"),
                     (datetime.datetime(2024, 2, 3), "timestamp '2024-02-03'"),
                     (datetime.datetime(2024, 2, 3, 4, 5, tzinfo=datetime.timezone.utc), "timestamptz '2024-02-03 04:05+00'"),
                     (None, "NULL")]
        places = ["SELECT {}", "SELECT {}, {} UNION SELECT {}, {}", "SELECT greatest({}, {})", "SELECT CASE a WHEN 1 THEN {} ELSE {} END FROM kinds",
                  "SELECT a FROM kinds WHERE {} IN (SELECT {} UNION SELECT {})",
                  "SELECT max(v) FROM (VALUES ({}), ({})) list(v)", "SELECT count(*) FROM kinds WHERE small * {} > 0", "SELECT small + {} FROM kinds",
                  "SELECT list -> {}, list ->> {}, plain -> {} FROM kinds", "SELECT count(*) FROM kinds WHERE list - {} = list",
                  "SELECT substring(name, {}) FROM kinds", "SELECT overloaded({})", "SELECT abs({})", "SELECT to_json({})::text",
                  "SELECT count(*) FROM kinds WHERE ages @> {}", "SELECT count(*) FROM kinds WHERE days @> {}", "SELECT (numbers || {})::text FROM kinds",
                  "SELECT day - {} FROM kinds", "SELECT count(*) FROM kinds WHERE day < {}", "SELECT (price / {})::text FROM kinds",
                  "SELECT {}::bit(8)", "SELECT {}::oid", "SELECT nullif({}, '5')", "SELECT {} BETWEEN SYMMETRIC '2' AND '10'",
                  "SELECT count(*) FROM kinds WHERE {} BETWEEN {} AND {}", "SELECT a FROM kinds ORDER BY CASE a WHEN 1 THEN {} ELSE {} END",
                  "EXPLAIN (COSTS OFF) SELECT a FROM kinds WHERE a = {}",
                  "UPDATE kinds SET small = CASE a WHEN 1 THEN {} ELSE {} END RETURNING small",
                  "UPDATE kinds SET data = CASE a WHEN 1 THEN {} ELSE {} END RETURNING data::text",
                  "UPDATE kinds SET day = v.day FROM (VALUES ({}), ({})) v(day) RETURNING kinds.day"]
        create_table("kinds", "a int, small smallint, name text, list jsonb, plain json, ages int4range, days daterange, numbers int[],"
                              " day date, price money, data bytea")
        psql("""INSERT INTO kinds VALUES (1, 300, 'Jonathan', '[1, "5", 7, "x", 9, 10]', '[1]', '[1,9)', '[2024-01-01,2025-01-01)', '{1}',
                                          '2024-02-01', 1000, '')""")
        for kind in "int", "float8", "text", "bool", "bytea":
            psql("CREATE OR REPLACE FUNCTION overloaded(%s) RETURNS text LANGUAGE sql AS $$ SELECT '%s' $$" % (kind, kind))

        def run(connection, text, *values):
            """The rows with their types, or nothing when the server refuses the statement."""
            cursor = connection.cursor()
            if connection.autocommit:
                cursor.execute("BEGIN")
            try:
                cursor.execute(text, *values)
                return [[(type(value), str(value)) for value in row] for row in cursor.fetchall()]
            except postgresql.Error:
                return None
            finally:
                cursor.execute("ROLLBACK")

        for autocommit in True, False:
            connection = self.connect(Autocommit=autocommit)
            for place in places:
                for value, constant in constants:
                    if place.startswith("UPDATE"):  # Only in a SELECT a float stays one.
                        constant = constant.replace("::float8", "")
                    expected = run(self.connection, place.replace("{}", constant))
                    for number in range(3 if expected else 0):
                        with self.subTest(place, value=value, autocommit=autocommit, run=number):
                            self.assertEqual(run(connection, place.replace("{}", ":v"), (value,)), expected)

    def test_known_texts_are_about_the_tables_of_now(self):
        """What the session knows of a text must neither refuse a value nor cost the transaction when its names mean others."""
        for name, columns in ("small", "id int, n smallint"), ("wordy", "id bigint, n text"):
            psql("DROP SCHEMA IF EXISTS {0} CASCADE; CREATE SCHEMA {0}; CREATE TABLE {0}.named ({1});"
                 "INSERT INTO {0}.named VALUES (1, 5)".format(name, columns))
        undone = ["BEGIN", "DROP TABLE small.named", "CREATE TABLE small.named AS TABLE wordy.named", "SAVEPOINT here",
                  "ROLLBACK TO here", ("x", 1), "ROLLBACK"]
        orders = [[(5, 1)] * 3 + ["SET search_path = wordy", ("x", 1), (5, 1)], undone + [(6, 2 ** 40), (5, 1)]]
        for autocommit in True, False:
            for events in orders:
                connection = self.connect(Autocommit=autocommit, Schema="small")
                with self.subTest(events, autocommit=autocommit), contextlib.closing(connection):
                    cursor = connection.cursor()
                    cursor.execute("SELECT 1")
                    for event in events:
                        if isinstance(event, str):
                            cursor.execute(event)
                        else:
                            found = cursor.execute("SELECT id FROM named WHERE n = :n AND id = :id", event).fetchall()
                            self.assertEqual(found, [(1,)] if event == (5, 1) else [])
        create_table("counted", "n int")
        self.cursor.executemany("INSERT INTO counted VALUES (:n)", [(1,), (2,)])
        psql("ALTER TABLE counted ALTER n TYPE numeric")
        self.cursor.executemany("INSERT INTO counted VALUES (:n)", [(2.5,), (3,)])
        self.assertEqual(self.fetch("SELECT sum(n)::text FROM counted"), "8.5")

    def test_values_of_a_batch_mean_what_they_do_alone(self):
        create_table("told", "number int, kind text")
        for kind in "int", "float8", "text":
            psql("CREATE OR REPLACE FUNCTION overloaded(%s) RETURNS text LANGUAGE sql AS $$ SELECT '%s' $$" % (kind, kind))
        values = [5, None, 2.5, "x", 7, 7, None, 2 ** 40] * 3
        insert = "INSERT INTO told SELECT :number, overloaded(:value) WHERE :value IS NOT DISTINCT FROM :value"
        update = "UPDATE told SET number = :number, kind = overloaded(:value) WHERE number = :number"
        for statement in insert, update:
            for autocommit in True, False, True:
                with self.subTest(statement, autocommit=autocommit):
                    self.connection.autocommit = autocommit
                    self.cursor.executemany(statement, [(number, value) for number, value in enumerate(values)])
                    self.connection.commit()
                    told = [kind for kind, in self.cursor.execute("SELECT DISTINCT ON (number) kind FROM told ORDER BY number")]
                    self.assertEqual(told, ["int", "text", "float8", "text", "int", "int", "text", "float8"] * 3)

    def test_a_batch_of_many_types(self):
        """The server, whose memory they take, keeps only some of its statements."""
        create_table("told", "number int, statements int, types text")
        names = {5: "integer", True: "boolean", datetime.date(2024, 2, 3): "date", None: "text"}
        rows = list(itertools.product(names, repeat=5)) * 2
        self.cursor.executemany("INSERT INTO told SELECT ?::int, count(*), concat_ws(' ', %s) FROM pg_prepared_statements"
                                % ", ".join(["pg_typeof(?)"] * 5), [(number, *row) for number, row in enumerate(rows)])
        told = self.cursor.execute("SELECT types FROM told ORDER BY number").fetchall()
        self.assertEqual(told, [(" ".join(map(names.get, row)),) for row in rows])
        self.assertLess(self.fetch("SELECT max(statements) FROM told"), 600)

    def test_rows_of_a_batch_have_types_of_their_own(self):
        create_table("stock", "id int, number bigint, half numeric")
        psql("INSERT INTO stock VALUES (1, 7), (2, 7)")
        self.cursor.executemany("UPDATE stock SET half = coalesce(?, number) / 2 WHERE id = ?", [(2.5, 1), (None, 2)])
        self.assertEqual([float(half) for half, in self.cursor.execute("SELECT half FROM stock ORDER BY id")], [1.25, 3])
        for _ in range(2):  # 100.5 of a float8 is no number of a bigint
            with self.assertRaisesRegex(self.connection.Error, "values of several types"):
                self.cursor.executemany("UPDATE stock SET number = 0 WHERE id = ? RETURNING number * ?", [(1, 2), (2, 1.5)])
            self.assertEqual(self.fetch("SELECT sum(number) FROM stock"), 14)

    def test_a_value_means_the_same_beside_others(self):
        """Some have types that the text refuses. That must not cost those of the others."""
        create_table("visits", "code varchar(9), price numeric, day date")
        psql("INSERT INTO visits VALUES ('5', 7.5, '2024-02-03')")
        noon = datetime.datetime(2024, 2, 3, 12)
        cases = [("day = ?", noon, False), ("round(?, 2)::text", 2.555, "2.56"), ("left('abc', ?)", 2.0, "ab"), ("price * ?", 2, "15"),
                 ("day BETWEEN ? - id AND ?", noon.date(), True), ("to_json(?)::text", 2.5, "2.5")] + [("code = ?", 5, True)] * 5
        for order in cases, cases[::-1], cases * 2:
            text = "SELECT %s FROM visits, (VALUES (1)) ids(id)" % ", ".join(expression for expression, _, _ in order)
            values = [value for expression, value, _ in order for _ in range(expression.count("?"))]
            for run in range(2):
                with self.subTest(text, run=run):
                    row = self.cursor.execute(text, values).fetchone()
                    self.assertEqual([value if isinstance(value, bool) else str(value) for value in row], [expected for _, _, expected in order])
        self.cursor.execute("DELETE FROM visits WHERE code IN (%s) AND day = ?" % ", ".join("?" * 20), (*range(20), noon))
        self.assertEqual(self.cursor.rowcount, 0)
        self.cursor.execute("INSERT INTO visits (day, price) SELECT DISTINCT ?, ? FROM visits", (noon.date(), 2.5))
        self.cursor.execute("INSERT INTO visits (price, code) SELECT ?, code FROM visits WHERE day < ? GROUP BY 1, 2", (3.5, noon))
        self.assertEqual(self.cursor.rowcount, 2)
        self.assertEqual(self.fetch("SELECT day FROM visits WHERE price = 2.5"), noon.date())
        moment = noon.replace(tzinfo=datetime.timezone(datetime.timedelta(hours=9)))
        create_table("moments", "moment timestamptz")
        self.cursor.execute("INSERT INTO moments SELECT ? UNION ALL SELECT ?", (datetime.date(2024, 2, 1), moment))
        self.assertEqual(self.fetch("SELECT max(moment) FROM moments"), moment)

    def test_what_forms_and_reports_ask(self):
        """Each runs as the first statement of a session and again, in a transaction that goes on."""
        create_table("sales", "code varchar(9), price numeric, cost money, day date, sold timestamptz, doc jsonb, span interval DEFAULT '1 day'")
        psql("""INSERT INTO sales VALUES ('7', 7.5, 5, '2024-03-09', '2024-03-09 12:00', '{"group": 3.5}')""")
        day, text = datetime.date(2024, 3, 9), "2024-03-09"
        cases = [("code = coalesce(:v, code)", "7", True), ("cost < greatest(:v, cost)", 7.5, True), ("sold > :v AND sold < :v + 1", day, True),
                 ("sold > :v AND :v - day = 0", day, True), ("(SELECT doc -> 'group' = to_jsonb(:v))", 3.5, True),
                 ("round(price * (1 + :v / 100), 2) = 7.73", 3.0, True),
                 ("round(length(code) * (1 - ? / 100) * ?, 2) = 9", 10.0, True), ("price * :v = 8.925 AND doc <> to_jsonb(:v)", 1.19, True),
                 ("(SELECT same AND half = 1.75 FROM (SELECT s.doc ->> 'group' = ?, ? / 2) v(same, half))", 3.5, True),
                 ("lower(numrange(? / 2, price * ?)) = 1.5", 3.0, True), ("price - ? - ? = 7.3", 0.1, True),
                 ("round(price * (SELECT rate FROM (VALUES (:v)) v(rate)), 2) = 8.93", 1.19, True), ("day - date '2024-03-01' = ?", 8, True),
                 ("(SELECT sum(i) = 27.5 FROM generate_series(?, 5, ?) i)", 0.5, True),
                 ("length(ROW(?, ?)::text) = 5", "a", True), ("code <> :v AND :v * 1.5 > 11", "7.4", True), ("day = :v OR :v ISNULL", None, True)]
        for condition, value, expected in cases:
            connection = self.connect(Autocommit=False)
            cursor = connection.cursor()
            cursor.execute("SELECT 1")
            for run in range(3):
                with self.subTest(condition, value=value, run=run):
                    cursor.execute("SELECT %s FROM sales s" % condition, (value,) * max(1, condition.count("?")))
                    self.assertIs(cursor.fetchone()[0], expected)
            connection.close()
        self.connection.autocommit = False
        self.cursor.execute("DECLARE late CURSOR FOR SELECT code FROM sales WHERE day > ? - ? AND day < ? + ?", (day, 14, day, 14))
        self.assertEqual(self.fetch("FETCH ALL late"), "7")
        self.connection.autocommit = True
        day_and_days = "UPDATE sales SET sold = :day, day = :day + price::int WHERE code = :code"
        self.cursor.executemany(day_and_days, [(day, "7"), (day, "8")])
        self.assertEqual(self.fetch("SELECT day - sold::date FROM sales"), 8)
        self.assertEqual([self.fetch("SELECT count(*) FROM pg_class WHERE oid = :v", (oid,)) for oid in (1259, -1, -1)], [1, 0, 0])
        self.assertEqual(self.fetch("VALUES (to_jsonb(:v)::text)", (7,)), "7")
        columns = range(15)  # a bulk update
        create_table("days", "id int, " + ", ".join("d%d date" % column for column in columns))
        psql("INSERT INTO days (id) VALUES (1)")
        self.cursor.execute("UPDATE days SET " + ", ".join("d%d = CASE id WHEN ? THEN ? WHEN ? THEN ? END" % column for column in columns),
                            (1, day, 2, None) * len(columns))
        self.assertEqual(self.fetch("SELECT d14 FROM days"), day)
        for assigned, value, expected in (":v IS NULL", 5, False), (":v BETWEEN 1 AND 3", 2.5, True), (":v IN (2, 3)", 2.5, False):
            with self.subTest(assigned):
                psql("CREATE TABLE IF NOT EXISTS tasks (is_open bool); TRUNCATE tasks")
                self.assertIs(self.fetch("INSERT INTO tasks VALUES (%s) RETURNING is_open" % assigned, (value,)), expected)
                self.assertIs(self.fetch("UPDATE tasks SET is_open = %s RETURNING is_open" % assigned, (value,)), expected)

    def test_a_refused_type_is_tried_again_after_a_change(self):
        create_table("typed", "v int")
        psql("INSERT INTO typed VALUES (5); CREATE OR REPLACE FUNCTION told(text) RETURNS text LANGUAGE sql AS $$ SELECT 'text' $$")
        self.addCleanup(psql, "DROP FUNCTION IF EXISTS told(text), told(int), whole")
        found, told = ("SELECT count(*) FROM typed WHERE v = :v", (5,)), ("SELECT told(:v)", ("5",))
        self.assertEqual((self.fetch(*found), self.fetch(*told)), (1, "text"))
        self.cursor.execute("ALTER TABLE typed ALTER v TYPE text")
        self.cursor.execute("CREATE FUNCTION told(int) RETURNS text LANGUAGE sql AS $$ SELECT 'int' $$")
        for _ in range(2):
            self.assertEqual((self.fetch(*found), self.fetch(told[0], (5,))), (1, "int"))
        for kind in "bigint", "numeric":
            psql("DROP FUNCTION IF EXISTS whole; CREATE FUNCTION whole(%s) RETURNS int LANGUAGE sql AS $$ SELECT $1::int $$" % kind)
            self.assertEqual(self.fetch("SELECT whole(:v)", (7.0,)), 7)
        insert, path = "INSERT INTO typed VALUES (:v) RETURNING v", "C:\\temp"
        for kind, value in ("numeric", "5"), ("int", 7):
            self.cursor.execute("ALTER TABLE typed ALTER v TYPE %s USING NULL" % kind)
            for _ in range(2):
                self.fetch(insert, (value,))
            self.cursor.execute("ALTER TABLE typed ALTER v TYPE text")
            self.assertEqual(self.fetch(insert, (path,)), path)

    def test_values_are_not_narrowed(self):
        create_table("typed", "n int, small smallint, d date, r real")
        psql("INSERT INTO typed VALUES (3, 3, '2024-01-02', 65432.1)")
        cases = [("n / :x", 2.0, 1.5), ("n * :x", 1.5, 4.5), ("n > :x", 2.5, True), ("small < :x", 3, False), ("small < :x", 40000, True),
                 ("n = :x", 2 ** 40, False), ("d < :x", datetime.datetime(2024, 1, 2, 9), True), ("n / :x", 2, 1),
                 ("(r * :x)::numeric(9,2)::text", 0.31, "20283.95"), ("r = :x", 65432.1, True), ("r IN (:x, 1)", 65432.1, True)]
        for _ in range(4):
            for expression, value, expected in cases:
                with self.subTest(expression, value=value):
                    self.assertEqual(self.fetch("SELECT %s FROM typed" % expression, (value,)), expected)
        self.assertEqual(self.fetch("SELECT :b::int FROM to_json(:a)", (2.5, 1)), 2)  # of a text that needs a declared type
        self.cursor.executemany("UPDATE typed SET n = 100 / :x WHERE n > :y", [(8, 0), (5.0, 0), (8.0, 19), (2, 2 ** 40)])
        self.assertEqual(self.fetch("SELECT n FROM typed"), 13)  # 100 / 8, 100 / 5.0, 100 / 8.0 rounded as a numeric is
        share = "UPDATE typed SET n = 3 * :x RETURNING n"
        with self.assertRaises(postgresql.Error):
            self.cursor.executemany(share, [(1.5,), (True,)])
        self.assertEqual(self.fetch(share, (1.5,)), 5)  # 4.5 rounded so, also after a batch that was refused
        self.connection.autocommit = False
        self.cursor.execute("CREATE TEMP TABLE noted (small smallint, note jsonb)")
        for value in (-5, None):  # the server may refuse a number for the column, but not the other one
            self.cursor.execute("UPDATE noted SET note = :value WHERE small < :least", (value, 40000))

    def test_a_new_text_takes_what_a_known_one_does(self):
        """Its values leave before anybody knows the types of their parameters. In an open transaction that must cost nothing."""
        typed = {"bool": True, "smallint": 1, "int": 1, "text": "1", "date": datetime.date(2024, 2, 3), "time": datetime.time(12)}
        create_table("typed", ", ".join("%s_ %s" % (name, name) for name in typed))
        psql("INSERT INTO typed VALUES (true, 1, 1, '1', '2024-02-03', '12:00')")
        cases = [("bool_ = :v", 5, True), ("smallint_ < :v", 100000, True), ("int_ < :v", 2 ** 40, True), ("int_ < :v", 5, True),
                 ("text_ = :v", 1, True), ("text_ <> :v", "\\x31", True),
                 ("date_ = :v", 20240203, None), ("time_ = :v", 1200, None)]
        new = 0
        for autocommit in True, False:
            self.connection.autocommit = autocommit
            for condition, value, expected in cases:
                new += 1
                with self.subTest(condition, value=value, autocommit=autocommit):
                    statement = "SELECT %s -- %d" % (condition, new)
                    self.cursor.execute("SELECT 1")
                    transaction = self.fetch("SELECT pg_current_xact_id()")
                    for _ in range(2):
                        if expected is None:
                            with self.assertRaises(postgresql.Error):
                                self.fetch(statement.replace(" --", " FROM typed --"), value)
                        else:
                            self.assertEqual(self.fetch(statement.replace(" --", " FROM typed --"), value), expected)
                    if expected and not autocommit:
                        self.assertEqual(self.fetch("SELECT pg_current_xact_id()"), transaction)
                    self.connection.rollback()

    def test_the_most_parameters(self):
        for count in 65535, 65536:
            statement = "SELECT cardinality(ARRAY[%s]::int[])" % ", ".join("?" * count)
            if count == 65535:
                self.assertEqual(self.fetch(statement, (1,) * count), count)
            else:
                with self.assertRaisesRegex(postgresql.Error, "at most 65535 parameters"):
                    self.cursor.execute(statement, (1,) * count)

    def test_a_marker_whose_type_the_server_misses_is_named(self):
        create_table("typed", "name text, at timestamptz")
        unclear = "Write its type behind the marker"
        misfit = "If a marker is meant as another type, write the type behind it"
        # A number has a type of its own, which some of them take.
        floats = (7.5, "int"), (self.fetch("SELECT 7::numeric"), "int"), ("7", "text")
        for statement, advice, kinds in (
                ("SELECT 1 FROM typed WHERE at > current_date - {?}", misfit, floats),
                ("SELECT 'ü€ü€ü€ü€ü€ü€' FROM typed WHERE name = :name AND at > current_date - {:days}", misfit, floats),
                ("SELECT 1 FROM typed WHERE current_date - {:days} < at", misfit, floats),
                ("UPDATE typed SET name = :name, at = now() - {:age}", misfit, (("7 days", "interval"),)),
                ("SELECT generate_series({:first}, :last)", misfit, (("7", "text"),))):
            marker = statement[statement.index("{") + 1:statement.index("}")]
            statement = statement.replace("{", "").replace("}", "")
            for value, cast in kinds:
                values = (value,) * len(re.findall(r"\?|:\w", statement))
                for autocommit in True, False:
                    self.connection.autocommit = autocommit
                    for run in (lambda: self.cursor.execute(statement, values),
                                lambda: self.cursor.executemany(statement, [values] * 3)):
                        with self.subTest(statement, value=value, autocommit=autocommit):
                            self.cursor.execute("SELECT 1")
                            with self.assertRaises(postgresql.Error) as raised:
                                run()
                            self.assertTrue(str(raised.exception).endswith(". %s, such as %s::%s" % (advice, marker, cast)), raised.exception)
                            self.assertNotIn("$" if marker != "?" else "$$", str(raised.exception))
                            self.connection.rollback()

        for value in 7, 7.5:
            with self.assertRaisesRegex(postgresql.Error, r"A number is no interval, but :age \* interval '1 day' is one"):
                self.cursor.execute("UPDATE typed SET at = now() - :age", (value,))

    def test_a_place_that_takes_anything(self):
        for _ in range(2):
            for value, expected in (7, "7"), ("seven", "seven"), (None, ""):
                self.assertEqual(self.fetch("SELECT concat(:value, '')", (value,)), expected)
                self.assertEqual(self.fetch("SELECT :value IS NULL", (value,)), value is None)

    def test_advice_on_texts_that_are_meant_as_something_else(self):
        create_table("typed", "at date")
        for statement in "UPDATE typed SET at = coalesce(:day, :other)", "SELECT 1 FROM typed WHERE at = greatest(:day, '2000-01-01')":
            values = ("2024-02-29", None)[:statement.count(":")]
            with self.assertRaisesRegex(postgresql.Error, "write the type behind it, such as :day::date$"):
                self.cursor.execute(statement, values)
            self.cursor.execute(statement.replace(":day", ":day::date"), values)

    def test_advice_on_markers_is_for_those_without_a_type(self):
        for run in (lambda: self.cursor.callproc("lower", (1,)), lambda: self.cursor.execute("SELECT lower(:x::int)", (1,)),
                    lambda: self.cursor.execute("SELECT lower(1)")):
            with self.assertRaisesRegex(postgresql.Error, r"^function (pg_catalog\.)?lower\(integer\) does not exist$"):
                run()

    def test_advice_to_write_one_name_is_for_where_it_helps(self):
        create_table("visits", "name text, n int, day date")
        for statement, value in (
                ("SELECT date_trunc(?, day), count(*) FROM visits GROUP BY date_trunc(?,\n day)", "month"),
                ("SELECT CASE WHEN n > ? THEN 1 END, count(*) FROM visits GROUP BY name, case when n > ? then 1 end", 2),
                ("SELECT count(*) FROM visits GROUP BY ROLLUP (n/?) HAVING n / ? > 3", 2),
                ("SELECT DISTINCT name || ? AS guest FROM visits ORDER BY name || ?", " (guest)"),
                ("SELECT DISTINCT name FROM visits ORDER BY n", 2)):
            with self.subTest(statement):
                with self.assertRaises(postgresql.Error) as raised:
                    self.cursor.execute(statement, (value, value))
                try:
                    self.cursor.execute(statement.replace("?", ":name"), (value,))
                    helps = True
                except postgresql.Error:
                    helps = False
                self.assertEqual("write one :name" in str(raised.exception), helps)

    def test_a_report_has_the_same_value_where_it_groups(self):
        create_table("visits", "day date, at timestamp")
        create_table("reports", "day date, label text, month date, visits int")
        self.cursor.execute("INSERT INTO visits SELECT at, at FROM generate_series('2024-02-03'::timestamp, '2024-02-04', '1 hour') at")
        self.cursor.execute("INSERT INTO reports SELECT :since, :since, date_trunc(:unit, at), count(*) FROM visits"
                            " WHERE day >= :since AND at >= :since GROUP BY date_trunc(:unit, at)", ("2024-02-03 12:00", "month"))
        self.assertEqual(self.cursor.execute("SELECT * FROM reports").fetchall(),
                         [(datetime.date(2024, 2, 3), "2024-02-03 12:00", datetime.date(2024, 2, 1), 13)])
        counts = "SELECT count(CASE WHEN day >= :since THEN 1 END), count(CASE WHEN at >= :since THEN 1 END), date_trunc(:unit, at) AS month FROM visits"
        for groups in ("date_trunc(:unit, at)", "3 HAVING date_trunc(:unit, at) < now()", "month ORDER BY date_trunc(:unit, at)"):
            with self.subTest(groups):
                row = self.cursor.execute("%s GROUP BY %s" % (counts, groups), ("2024-02-03 12:00", "month")).fetchone()
                self.assertEqual(row, (25, 13, datetime.datetime(2024, 2, 1)))
        label = "(SELECT label FROM reports r WHERE r.visits > :least AND r.day <= v.day)"
        subtotals = "SELECT %s, day, count(*) FROM visits v GROUP BY ROLLUP (%s, day) ORDER BY 3, 2, 1" % (label, label)
        expected = self.cursor.execute(subtotals.replace(":least", "5")).fetchall()
        self.assertEqual(expected[-1], (None, None, 25))
        self.assertEqual(self.cursor.execute(subtotals, (5,)).fetchall(), expected)

    def test_what_does_not_fit_is_named(self):
        create_table("typed", "n int")
        insert = "INSERT INTO typed VALUES (:amount)"
        for run, message in [
                (lambda: self.cursor.execute(insert, (2.5,)), 'Parameter "amount": "2.5" is an invalid integer'),
                (lambda: self.cursor.executemany(insert, [(1,), (2.0,), (2.5,)]),
                 'Parameter "amount" in row 3: "2.5" is an invalid integer'),
                (lambda: self.cursor.execute(insert, (float("nan"),)), 'Parameter "amount": "NaN" is an invalid integer'),
                (lambda: self.cursor.execute("SELECT concat(?)", ("a\0b",)),
                 'Parameter "p1": Cannot convert type: a text has no zero characters, but bytes may'),
                (lambda: self.cursor.execute("SELECT to_json(:a), :b::int", (1, "x")), 'invalid input syntax for type integer: "x"'),
                (lambda: self.cursor.execute(insert, (2 ** 63,)),
                 "cannot create value from the int object beyond 64 bits. Pass postgresql.numeric(str(value))")]:
            with self.assertRaises(postgresql.Error) as raised:
                run()
            self.assertEqual(str(raised.exception), message)
            self.assertIn(raised.exception.error_code, ("", "22P02"))
        self.assertEqual(self.fetch("SELECT count(*) FROM typed"), 0)
        self.cursor.execute("INSERT INTO typed VALUES (:amount::float)", (2.5,))
        self.assertEqual(self.fetch("SELECT n FROM typed"), 2)


if __name__ == "__main__":
    unittest.main()
