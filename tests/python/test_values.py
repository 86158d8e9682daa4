import json
import os
import random
import time
import unittest
from array import array
from datetime import date, datetime, timedelta, timezone
from datetime import time as clock
from decimal import Decimal

import postgresql
from database import DatabaseTest, create_table, psql, run_program

UTC = timezone.utc
INDIA = timezone(timedelta(hours=5, minutes=30))

# (type, text for the server, value in Python). A Decimal stands for the driver's own numeric type.
VALUES = [
    ("smallint", "-32768", -32768),
    ("smallint", "32767", 32767),
    ("integer", "-2147483648", -2147483648),
    ("integer", "2147483647", 2147483647),
    ("bigint", "-9223372036854775808", -9223372036854775808),
    ("bigint", "9223372036854775807", 9223372036854775807),
    ("oid", "4294967295", 4294967295),
    ("boolean", "true", True),
    ("boolean", "false", False),
    ("real", "1.1", 1.1),
    ("real", "-3.4028235e+38", -3.4028235e38),
    ("double precision", "0.30000000000000004", 0.1 + 0.2),
    ("double precision", "1.7976931348623157e+308", 1.7976931348623157e308),
    ("double precision", "5e-324", 5e-324),
    ("double precision", "-0", -0.0),
    ("double precision", "Infinity", float("inf")),
    ("double precision", "-Infinity", float("-inf")),
    ("money", "-1234567.89", -1234567.89),
    ("money", "-1314039065638721.75", Decimal("-1314039065638721.75")),  # a float, but one that is written as ...21.8
    ("money", "84676268720493056", Decimal("84676268720493056")),  # the same
    ("money", "509333317742191", 509333317742191.0),
    ("money", "70368744177663.99", 70368744177663.99),
    ("money", "-70368744177664.01", Decimal("-70368744177664.01")),  # where a float has no cents of its own any more
    ("money", "623121725646085.38", Decimal("623121725646085.38")),  # whose nearest float is halfway to .37
    ("money", "1033905827628016.39", Decimal("1033905827628016.39")),
    ("money", "92233720368547758.07", Decimal("92233720368547758.07")),
    ("money", "-92233720368547758.08", Decimal("-92233720368547758.08")),
    ("numeric", "0", Decimal("0")),
    ("numeric", "-12.50", Decimal("-12.5")),
    ("numeric(30,10)", "12345678901234567890.0123456789", Decimal("12345678901234567890.0123456789")),
    ("numeric", "1" + "0" * 131071, Decimal("1E131071")),
    ("numeric", "0." + "0" * 16382 + "7", Decimal("7E-16383")),
    ("numeric", "Infinity", Decimal("Infinity")),
    ("numeric", "-Infinity", Decimal("-Infinity")),
    ("text", "", ""),
    ("text", "naïve €😀 \\ 'quoted' \"twice\" $$ %s :a ?\n\t", "naïve €😀 \\ 'quoted' \"twice\" $$ %s :a ?\n\t"),
    ("text", "é" * 70000, "é" * 70000),
    ("varchar", "blanks stay  ", "blanks stay  "),
    ("varchar(3)", "äöü", "äöü"),
    ("varchar(40)", "forty characters at most, these are less", "forty characters at most, these are less"),
    ("char(5)", "ab", "ab"),
    ('"char"', "x", "x"),
    ("name", "é" * 31, "é" * 31),
    ("bytea", "\\x" + bytes(range(256)).hex(), bytes(range(256))),
    ("bytea", "", b""),
    ("date", "0001-01-01", date(1, 1, 1)),
    ("date", "9999-12-31", date(9999, 12, 31)),
    ("time", "00:00:00", clock(0)),
    ("time", "23:59:59.999999", clock(23, 59, 59, 999999)),
    ("timetz", "10:20:30.000001+00", clock(10, 20, 30, 1, UTC)),
    ("timestamp", "0001-01-01 00:00:00", datetime(1, 1, 1)),
    ("timestamp", "1999-12-31 23:59:59.999999", datetime(1999, 12, 31, 23, 59, 59, 999999)),
    ("timestamp", "9999-12-31 23:59:59.999999", datetime(9999, 12, 31, 23, 59, 59, 999999)),
    ("timestamptz", "2024-02-29 12:00:00.000001+00", datetime(2024, 2, 29, 12, 0, 0, 1, UTC)),
    ("timestamptz", "1970-01-01 00:00:00+00", datetime(1970, 1, 1, tzinfo=UTC)),
    ("uuid", "a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11", "{a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11}"),
]

# Types that come as the server's own text.
TEXTS = [
    ("json", '{"b": [1, 2.50], "a": "é"}'), ("jsonb", '{"a": "é", "b": [1, 2.50]}'), ("jsonb", "5"), ("jsonb", '"x"'),
    ("jsonpath", '$."a"[*]'), ("xml", "<a>é</a>"),
    ("bit(3)", "101"), ("varbit", "10101010101"), ("varbit", ""),
    ("inet", "192.168.0.1/24"), ("cidr", "10.0.0.0/8"), ("macaddr", "08:00:2b:01:02:03"),
    ("macaddr8", "08:00:2b:01:02:03:04:05"),
    ("interval", "1 year 2 mons -3 days +04:05:06.789"), ("interval", "00:00:00"),
    ("tsvector", "'cat':2A 'fat':1"), ("tsquery", "'fat' & 'cat'"),
    ("refcursor", "some cursor"), ("xid", "4294967295"), ("xid8", "18446744073709551615"), ("cid", "7"),
    ("tid", "(3,4)"), ("pg_lsn", "16/B374D848"), ("pg_snapshot", "10:20:10,14"), ("txid_snapshot", "10:20:10,14"),
    ("regclass", "pg_type"), ("regtype", "integer"), ("regproc", "now"), ("regprocedure", "abs(integer)"),
    ("regnamespace", "pg_catalog"), ("regrole", "postgres"), ("regconfig", "english"), ("regdictionary", "simple"),
    ("regoper", "||/"), ("regoperator", "+(integer,integer)"), ("regcollation", '"C"'),
    ("int2vector", "1 2 3"), ("oidvector", "1 2 3"), ("aclitem", "postgres=r/postgres"),
    ("int4range", "[1,5)"), ("numrange", "(1.50,)"), ("tstzrange", "empty"), ("daterange", "[2024-01-01,2024-02-01)"),
    ("tsrange", '["2024-01-01 00:00:00",)'), ("int8range", "[1,5)"),
    ("int4multirange", "{[1,3),[5,7)}"), ("int8multirange", "{}"), ("nummultirange", "{[1.5,2]}"),
    ("datemultirange", "{}"), ("tsmultirange", "{}"), ("tstzmultirange", "{}"),
    ("int4[]", "{{1,NULL},{3,4}}"), ("text[]", '{"a b"," c ","\\"",NULL}'), ("numeric[]", "{1.50}"),
]

# (type, text for the server, type in Python, text in Python)
SHAPES = [
    ("point", "(1,2.5)", "point", "(1,2.5)"),
    ("line", "{1,-1,0.1}", "line", "{1,-1,0.1}"),
    ("lseg", "[(0,0),(1,1)]", "lseg", "[(0,0),(1,1)]"),
    ("box", "(2,2),(0,0)", "box", "((2,2),(0,0))"),
    ("circle", "<(1,2),3>", "circle", "<(1,2),3>"),
    ("path", "[(0,0),(1,1),(2,0)]", "path", "[(0,0),(1,1),(2,0)]"),
    ("path", "((0,0),(1,1),(2,0))", "path", "[(0,0),(1,1),(2,0)]"),
    ("polygon", "((0,0),(1,1),(2,0))", "polygon", "((0,0),(1,1),(2,0))"),
    ("point", "(0.30000000000000004,1e-300)", "point", "(0.3,1E-300)"),
]

ALL_VALUES = [row[:2] for row in VALUES] + TEXTS + [row[:2] for row in SHAPES]


def short(text):
    return str(text)[:50]


def plain(value):
    """The driver's numeric as a Decimal, its binary as bytes."""
    if isinstance(value, postgresql.numeric):
        return Decimal(str(value))
    return value.value if isinstance(value, postgresql.binary) else value


class MissingTime(datetime):
    """No moment at all, like the one of pandas."""

    def __eq__(self, _):
        return False


class ValueTest(DatabaseTest):
    def literal(self, kind, text):
        """How the server writes the value, and the value as the driver fetches it."""
        quoted = "'%s'::%s" % (text.replace("'", "''"), kind)
        return self.cursor.execute("SELECT (%s)::text, %s" % (quoted, quoted)).fetchone()

    def test_fetch(self):
        for kind, text, expected in VALUES:
            with self.subTest(kind, text=short(text)):
                value = plain(self.literal(kind, text)[1])
                self.assertIs(type(value), type(expected))
                self.assertEqual(value, expected)
                if isinstance(expected, (float, datetime)):  # -0.0 equals 0.0, and one zone another.
                    self.assertEqual(str(value), str(expected))
        for kind, text in TEXTS:
            with self.subTest(kind, text=short(text)):
                self.assertEqual(*self.literal(kind, text))
        for kind, text, name, expected in SHAPES:
            with self.subTest(kind, text=text):
                value = self.literal(kind, text)[1]
                self.assertIs(type(value), getattr(postgresql, name))
                self.assertEqual(str(value), expected)

    def test_every_built_in_type_is_in_the_tables(self):
        tested = psql("".join("SELECT '%s'::regtype;" % kind for kind in {kind for kind, _ in ALL_VALUES})).split("\n")
        known = psql("SELECT oid::regtype FROM pg_type WHERE typnamespace = 'pg_catalog'::regnamespace"
                     " AND typtype IN ('b', 'r', 'm') AND typarray <> 0 AND typname <> 'gtsvector'").split("\n")
        self.assertEqual(set(known) - set(tested), set())

    def test_a_fetched_value_goes_back_unchanged(self):
        """As a parameter of a query, and as three rows of a batch with a null in the middle."""
        for kind, text in ALL_VALUES + [("numeric", "NaN"), ("double precision", "NaN")]:
            with self.subTest(kind, text=short(text)):
                written, value = self.literal(kind, text)
                self.assertEqual(self.fetch("SELECT CAST(:value AS %s)::text" % kind, (value,)), written)
                create_table("returned", "id serial, value " + kind)
                self.cursor.executemany("INSERT INTO returned (value) VALUES (:value)",
                                        [(value,), (None,), (value,)])
                self.assertEqual(self.cursor.execute("SELECT value::text FROM returned ORDER BY id").fetchall(),
                                 [(written,), (None,), (written,)])

    def test_null_of_every_type(self):
        for kind in sorted({kind for kind, _ in ALL_VALUES}):
            with self.subTest(kind):
                self.assertEqual(self.cursor.execute("SELECT NULL::%s, 7" % kind).fetchall(), [(None, 7)])

    def test_nan(self):
        self.assertNotEqual(*[self.literal("double precision", "NaN")[1]] * 2)
        self.assertEqual(str(self.literal("numeric", "NaN")[1]), "NaN")

    def test_parameters(self):
        """Python values that are not what a fetch returns."""
        for kind, value, expected in (
                ("numeric", 7, "7"), ("numeric", -1.25, "-1.25"), ("numeric", "12.50", "12.50"),
                ("numeric", postgresql.NaN, "NaN"), ("numeric", postgresql.Numeric("1e20"), "1" + "0" * 20),
                ("money", postgresql.Numeric("92233720368547758.07"), "$92,233,720,368,547,758.07"),
                ("money", postgresql.Numeric("-0.005"), "-$0.01"), ("money", postgresql.Numeric("0.00004"), "$0.00"),
                ("money", 2.675, "$2.68"), ("money", -8.345, "-$8.35"), ("money", 1.1149999, "$1.11"),
                ("money", 10000000000.005, "$10,000,000,000.01"),
                ("float8", 7, "7"), ("float8", 0.1 + 0.2, "0.30000000000000004"), ("int4", "7", "7"), ("int4", True, "1"),
                ("text", 7, "7"), ("text", date(2024, 1, 2), "2024-01-02"), ("text", clock(1, 2, 3, 4), "01:02:03.000004"),
                ("text", datetime(2024, 1, 2, 3, 4, 5, 678901), "2024-01-02 03:04:05.678901"),
                ("date", "2024-01-02", "2024-01-02"), ("date", datetime(2024, 1, 2, 3, 4), "2024-01-02"),
                ("timestamp", date(2024, 1, 2), "2024-01-02 00:00:00"), ("time", "01:02:03", "01:02:03"),
                ("bytea", b"a\0b", "\\x610062"), ("bytea", postgresql.Binary("a\0b"), "\\x610062"),
                ("bytea", postgresql.Binary(bytearray(b"\xff")), "\\xff"),
                ("uuid", "A0EEBC99-9C0B-4EF8-BB6D-6BB9BD380A11", "a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11"),
                ("json", json.dumps({"a": [1, None]}), '{"a": [1, null]}'),
                ("point", postgresql.Point(0.1 + 0.2, 1e-6), "(0.30000000000000004,1e-06)"),
                ("path", postgresql.Path("[(0,0),(1,1)]"), "[(0,0),(1,1)]"),
                ("path", postgresql.Path([postgresql.Point(0, 0), postgresql.Point(1, 1)]), "((0,0),(1,1))"),
                ("int4[]", "{1,2}", "{1,2}")):
            with self.subTest(kind, value=value):
                self.assertEqual(self.fetch("SELECT CAST(:value AS %s)::text" % kind, (value,)), expected)

    def test_every_date_is_a_date(self):
        for day in date(1899, 12, 30), date(1899, 12, 31):  # Day 0 is also how a program in C++ writes midnight.
            self.assertEqual(self.fetch("SELECT :day", (day,)), day)

    def test_what_does_not_fit_is_refused(self):
        create_table("narrow", "small smallint, word integer, big bigint, label varchar(3), flag boolean, day date")
        for column, value in (("small", 32768), ("small", 70000), ("word", -2147483649), ("word", 1 << 40), ("big", 1 << 63),
                              ("big", postgresql.Numeric("1e20")), ("small", 1e10), ("label", "four"), ("word", "x"),
                              ("day", "2024-02-30"), ("label", "\ud800"), ("label", "\0"), ("word", object()),
                              ("day", MissingTime(2024, 1, 2))):
            for rows in 1, 3:
                with self.subTest(column, value=value, rows=rows):
                    statement = "INSERT INTO narrow (%s) VALUES (:value)" % column
                    with self.assertRaises((postgresql.Error, OverflowError, ValueError)):
                        if rows == 1:
                            self.cursor.execute(statement, (value,))
                        else:
                            self.cursor.executemany(statement, [(None,), (value,), (None,)])
                    self.assertEqual(self.fetch("SELECT count(*) FROM narrow"), 0)
                self.cursor.execute("TRUNCATE narrow")

    def test_a_known_oid_takes_no_negative_number(self):
        self.cursor.execute("CREATE TEMP TABLE oids (value oid)")
        statement = "INSERT INTO oids VALUES (:value)"
        self.cursor.execute(statement, (4294967295,))
        for value in -5, 4294967296, -4294967291:
            with self.subTest(value), self.assertRaises(postgresql.Error):
                self.cursor.execute(statement, (value,))
        self.assertEqual(self.fetch("SELECT value FROM oids"), 4294967295)

    def test_random_numerics(self):
        chance = random.Random(7)
        numbers = [Decimal((chance.randrange(2), [chance.randrange(10) for _ in range(chance.randrange(1, 60))],
                            chance.randrange(-70, 20))) for _ in range(500)]
        texts = [format(number, "f") for number in numbers]
        rows = self.cursor.execute("SELECT unnest(CAST(:all AS numeric[]))", ("{%s}" % ",".join(texts),)).fetchall()
        self.assertEqual([Decimal(str(value)) for value, in rows], numbers)
        create_table("numbers", "id serial, value numeric")
        self.cursor.executemany("INSERT INTO numbers (value) VALUES (:value)", rows)
        stored = psql("SELECT value FROM numbers ORDER BY id").split("\n")
        self.assertEqual([Decimal(value) for value in stored], numbers)


class TimeTest(DatabaseTest):
    def set_local_zone(self, name):
        before = os.environ.get("TZ")

        def restore():
            os.environ.pop("TZ")
            if before is not None:
                os.environ["TZ"] = before
            time.tzset()

        self.addCleanup(restore)
        os.environ["TZ"] = name
        time.tzset()

    def test_beyond_the_calendar_of_python(self):
        for kind, text in (("date", "infinity"), ("date", "-infinity"), ("date", "0044-03-15 BC"), ("date", "10000-01-01"),
                           ("timestamp", "infinity"), ("timestamptz", "-infinity"), ("timestamp", "0044-03-15 BC"),
                           ("timestamptz", "294276-12-31 00:00+00"), ("time", "24:00:00"), ("timetz", "24:00:00+00")):
            with self.subTest(kind, text=text):
                self.cursor.execute("SELECT '%s'::%s" % (text, kind))
                with self.assertRaises((ValueError, OverflowError)):
                    self.cursor.fetchone()
                self.assertEqual(self.fetch("SELECT 42"), 42)

    def test_an_aware_value_keeps_its_instant(self):
        noon = datetime(2024, 7, 1, 12, 0, 0, 5, INDIA)
        for kind, value, expected in (("timestamptz", noon, "2024-07-01 06:30:00.000005+00"),
                                      ("timestamp", noon, "2024-07-01 12:00:00.000005"), ("date", noon, "2024-07-01"),
                                      ("timetz", noon.timetz(), "12:00:00.000005+05:30"),
                                      ("time", noon.timetz(), "12:00:00.000005")):
            with self.subTest(kind):
                self.assertEqual(self.fetch("SELECT CAST(:value AS %s)::text" % kind, (value,)), expected)
                create_table("instants", "value " + kind)
                self.cursor.executemany("INSERT INTO instants VALUES (:value)", [(value,), (value,)])
                self.assertEqual(psql("SELECT DISTINCT value FROM instants"), expected)

    def test_any_offset(self):
        for offset in (timedelta(hours=-3, minutes=-30), timedelta(minutes=-30), timedelta(hours=14),
                       timedelta(hours=4, minutes=51, seconds=7), timedelta(hours=-23, minutes=-59, microseconds=1)):
            with self.subTest(offset):
                value = datetime(2024, 1, 1, 12, tzinfo=timezone(offset))
                self.assertEqual(self.fetch("SELECT CAST(:value AS timestamptz)", (value,)), value)
        # Other types take the wall clock, also where the day in UTC is another one.
        for offset in timedelta(hours=4, minutes=51, seconds=7), timedelta(minutes=-30), timedelta(hours=-4, seconds=-56):
            for hour in 0, 23:
                value = datetime(1930, 1, 1, hour, 59, tzinfo=timezone(offset))
                row = self.cursor.execute("SELECT CAST(:a AS date), CAST(:b AS timestamp), CAST(:c AS time), CAST(:d AS timestamptz)",
                                          (value, value, value.timetz(), value)).fetchone()
                self.assertEqual(row, (value.date(), value.replace(tzinfo=None), value.time(), value))
        # Python compares aware times by their instant as well.
        value = clock(12, tzinfo=timezone(timedelta(hours=-3, minutes=-30)))
        self.assertEqual(self.fetch("SELECT CAST(:value AS timetz)", (value,)), value)

    def test_a_naive_value_is_local_time_of_its_own_date(self):
        self.set_local_zone("America/New_York")
        for month, offset in (1, 5), (7, 4):
            value = self.fetch("SELECT CAST(:value AS timestamptz)::text", (datetime(2024, month, 1, 12),))
            self.assertEqual(value, "2024-%02d-01 %d:00:00+00" % (month, 12 + offset))
            value = self.fetch("SELECT CAST(:value AS timestamptz)::text", (date(2024, month, 1),))
            self.assertEqual(value, "2024-%02d-01 %02d:00:00+00" % (month, offset))
        for fold, hour in (0, 5), (1, 6):  # The clock shows half past one twice.
            value = datetime(2024, 11, 3, 1, 30, fold=fold)
            row = self.cursor.execute("SELECT CAST(:a AS timestamptz)::text, CAST(:b AS timestamp)", (value, value)).fetchone()
            self.assertEqual(row, ("2024-11-03 %02d:30:00+00" % hour, value))
        # But one that is calculated with is what it is as a constant.
        for text in "SELECT age(:value, date '2024-01-01')::text", "SELECT age(:value, date '2024-01-01')::text UNION SELECT '5 mons'":
            self.assertIn(("4 mons",), self.cursor.execute(text, (date(2024, 5, 1),)).fetchall())
        # Except for the other end of a window.
        hours = "SELECT count(*) FROM generate_series(timestamptz '2024-06-29', '2024-07-04', '1 hour') at, make_interval(hours => 2) span WHERE "
        noon, day = datetime(2024, 7, 1, 12), date(2024, 7, 1)
        for window, start, count in (("at BETWEEN :a AND :a + interval '2 hours'", noon, 3), ("at >= ? AND at < ? + interval '2 hours'", noon, 2),
                                     ("at >= :a AND at < :a + 1", day, 24), ("at >= ? AND at < 1 + ?", day, 24),
                                     ("at >= ? AND at < ? + interval '1 day'", day, 24), ("at >= :a AND at < :a + (SELECT 1)", day, 24),
                                     ("EXISTS (SELECT 1 WHERE at >= ? AND at < ? + interval '1 day')", day, 24),
                                     ("at >= :a AND at < :a + 2 * interval '1 hour'", noon, 2), ("at > :a - span AND at <= :a", noon, 2),
                                     ("at >= :a AND at < least(span + :a, now())", noon, 2), ("at >= :a AND at < :a + 2 * interval '1 day'", day, 48),
                                     ("at >= :a AND round(extract(epoch FROM at - :a) / 3600, 1) < 2", noon, 2)):
            with self.subTest(window):
                self.assertEqual(self.fetch(hours + window, (start,) * max(1, window.count("?"))), count)
        # Also for a function.
        psql("CREATE OR REPLACE FUNCTION show_instant(a timestamptz) RETURNS text LANGUAGE sql AS 'SELECT a::text'")
        self.addCleanup(psql, "DROP FUNCTION show_instant")
        for value, expected in (datetime(2024, 7, 1, 12), "2024-07-01 16:00:00+00"), (date(2024, 7, 1), "2024-07-01 04:00:00+00"):
            self.assertEqual(self.cursor.callproc("show_instant", (value,))[0], expected)
        # Also in a column that had no zone a moment ago.
        insert = "INSERT INTO instants VALUES (:value)"
        for old in "date", "timestamp":
            for value, expected in (datetime(2024, 1, 1, 12), "2024-01-01 17:00:00+00"), (date(2024, 7, 1), "2024-07-01 04:00:00+00"):
                for run in (lambda: self.cursor.execute(insert, (value,)), lambda: self.cursor.executemany(insert, [(value,)] * 2),
                            lambda: self.cursor.executemany(insert, [(value,)] * 10)):
                    with self.subTest(old, value=value):
                        create_table("instants", "value " + old)
                        run()
                        self.assertEqual(psql("SELECT DISTINCT value::date FROM instants"), str(value)[:10])
                        psql("TRUNCATE instants; ALTER TABLE instants ALTER value TYPE timestamptz")
                        run()
                        self.assertEqual(psql("SELECT DISTINCT value FROM instants"), expected)

    def test_both_ends_of_a_window_are_reckoned_alike(self):
        self.set_local_zone("America/New_York")
        self.cursor.execute("SET TimeZone = 'Asia/Tokyo'")
        self.addCleanup(self.cursor.execute, "RESET TimeZone")
        noon = datetime(2024, 7, 1, 12)
        for kind in "timestamp", "timestamptz":
            for start in noon, noon.replace(tzinfo=timezone.utc), noon.date():
                for window in ("at > :a - interval '2 hours' AND at <= :a", "at >= :a AND at <= coalesce(:b, :a) OR at = :a - interval '2 hours'",
                               "at >= :a AND at < coalesce(:b, :a + interval '2 hours')",
                               "at >= :a AND at < CASE WHEN at > :a THEN :a + interval '2 hours' ELSE 'infinity' END",
                               "(at, interval '30 minutes') OVERLAPS (:a, least(:b, :a + interval '2 hours'))"):
                    with self.subTest(window, kind=kind, start=start):
                        values = {name: value for name, value in (("a", start), ("b", None)) if ":" + name in window}
                        hours = "SELECT count(*) FROM generate_series(%s '2024-06-29', '2024-07-04', '1 hour') at WHERE " % kind
                        self.assertEqual(self.fetch(hours + window, values), 2)

    def test_moments_that_are_calculated_with_are_constants(self):
        """Beside a column alone they are ours. The server knows our calendar once it has been told."""
        hours = "SELECT count(*), min(at)::text FROM generate_series(timestamptz '2026-02-01', '2026-05-01', '1 hour') at WHERE "
        self.set_local_zone("Europe/Berlin")
        self.addCleanup(self.cursor.execute, "RESET TIME ZONE")
        start, end = datetime(2026, 3, 1), datetime(2026, 4, 1)
        self.cursor.execute("SET TIME ZONE 'UTC'")
        for zone, window, values, expected in (("UTC", "at >= ? AND at < ?", (start, end), (743, "2026-02-28 23:00:00+00")),
                                               ("UTC", "at >= ? AND at < ?", (start.date(), end.date()), (743, "2026-02-28 23:00:00+00")),
                                               ("UTC", "at >= ? AND at < ? + interval '1 month'", (start,) * 2, (744, "2026-03-01 00:00:00+00")),
                                               ("Europe/Berlin", "at >= ? AND at < ? + interval '1 month'", (start,) * 2, (743, "2026-03-01 00:00:00+01"))):
            with self.subTest(window, zone=zone, values=values):
                self.cursor.execute("SET TIME ZONE '%s'" % zone)
                for _ in range(2):
                    self.assertEqual(self.cursor.execute(hours + window, values).fetchone(), expected)
        self.cursor.execute("SET TIME ZONE 'UTC'")
        create_table("visits", "at timestamp, day date DEFAULT '2024-02-03'")
        for change in "INSERT INTO visits VALUES (coalesce(:at, CURRENT_TIMESTAMP))", "UPDATE visits SET at = coalesce(:at, day)":
            noon = datetime(2026, 3, 1, 12)
            self.assertEqual(self.fetch(change + " RETURNING at", (noon,)), noon)

    def test_the_zone_of_fetched_values(self):
        for kind, expected in ("tkLocal", "2024-07-01T17:30:00+05:30"), ("tkUTC", "2024-07-01T12:00:00+00:00"):
            self.assertEqual(run_program("""
cursor = connect(TimeKind="%s").cursor()
print(cursor.execute("SELECT '2024-07-01 12:00+00'::timestamptz").fetchone()[0].isoformat())
""" % kind, TZ="Asia/Kolkata"), expected + "\n")

    def test_the_date_style_of_the_session_does_not_matter(self):
        values = [date(2024, 2, 3), datetime(2024, 2, 3, 4, 5, 6, 700000), datetime(2024, 2, 3, 4, 5, 6, 7, UTC)]
        self.cursor.execute("SET timezone = 'Asia/Shanghai'")  # Called CST there, like the time of Chicago.
        self.cursor.execute("CREATE TEMP TABLE styled (a date, b timestamp, c timestamptz)")
        for style in "ISO, DMY", "SQL, DMY", "SQL, MDY", "Postgres, DMY", "Postgres, MDY", "German, DMY":
            with self.subTest(style):
                self.cursor.execute("SET datestyle = '%s'" % style)
                row = self.cursor.execute("INSERT INTO styled VALUES (:a, :b, :c) RETURNING *", values)
                self.assertEqual(row.fetchone(), tuple(values))
                row = self.cursor.execute("SELECT CAST(:a AS date), CAST(:b AS timestamp), CAST(:c AS timestamptz)", values)
                self.assertEqual(row.fetchone(), tuple(values))
                for value in "'[2024-02-03,2024-03-04)'::daterange", "ARRAY[date '2024-02-03']":  # The server's own texts.
                    self.assertEqual(self.fetch("SELECT " + value), self.fetch("SELECT (%s)::text" % value))

    def test_a_new_text_reads_what_a_known_one_does(self):
        """Its columns come as texts, later ones in the server's own formats."""
        values = ["0.1::float4", "1e-7::float8", "'-0'::float8", "'NaN'::float8", "1.50", "0.00001", "'-Infinity'::numeric",
                  "'$1.50'::money", "32767::int2", "true", "'a'::\"char\"", "'a '::char(3)", "'\\x00ff'::bytea",
                  "'[1, 2]'::jsonb", "'101'::bit(3)", "'a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11'::uuid", "date '2024-02-29'",
                  "time '12:00:00.000001'",
                  "timetz '12:00+05:30'", "timestamp '0001-01-01'", "timestamptz '2014-10-25 21:30:00.5+00'",
                  "interval '-1 mon 2 days 00:00:01.5'", "point(1.5, 2)", "path '[(1,2),(3,4)]'", "'{1,NULL}'::int[]",
                  "int4range(1, 5)", "'1.2.3.4'::inet", "123::oid", "ROW(1, 'a')", "NULL::int"]
        self.cursor.execute("SET timezone = 'Europe/Moscow'")
        for value in values:
            with self.subTest(value):
                runs = set()
                for _ in range(4):
                    result = self.fetch("SELECT " + value)
                    own = getattr(result, "digits", None), getattr(result, "scale", None)
                    runs.add((type(result), str(result), *own, *self.cursor.description[0]))
                self.assertEqual(len(runs), 1, runs)

    def test_dates_and_times_that_come_as_text(self):
        moment = "'2024-03-05'::date, '2024-07-01 12:00+00'::timestamptz"
        expected = date(2024, 3, 5), datetime(2024, 7, 1, 12, tzinfo=UTC)
        for zone in "Asia/Shanghai", "Australia/Sydney", "Europe/Dublin", "America/New_York":
            for style in "SQL, DMY", "SQL, MDY", "Postgres, DMY", "German, DMY", "ISO, DMY":
                with self.subTest(zone=zone, style=style):
                    self.cursor.execute("SET datestyle = '%s'; SET timezone = '%s'" % (style, zone))
                    self.assertEqual(self.cursor.execute("SELECT 1; SELECT " + moment).fetchone(), expected)
                    self.cursor.execute("DECLARE moments CURSOR WITH HOLD FOR SELECT " + moment)
                    self.assertEqual(self.cursor.execute("FETCH 1 FROM moments").fetchone(), expected)
                    self.cursor.execute("CLOSE moments")

        # An hour that came twice, both times as MSK.
        self.cursor.execute("SET timezone = 'Europe/Moscow'; SET datestyle = 'SQL, DMY'")
        with self.assertRaises(postgresql.Error):
            self.cursor.execute("SELECT 1; SELECT '2014-10-25 21:30+00'::timestamptz")

        # What has changed data must be readable all the same.
        create_table("moments", "a timestamptz")
        for _ in range(5):
            self.cursor.execute("INSERT INTO moments VALUES ('2014-10-25 21:30+00') RETURNING a")
            self.assertEqual(self.cursor.fetchone(), (datetime(2014, 10, 25, 21, 30, tzinfo=UTC),))

    def test_a_text_that_sets_a_date_style_swaps_no_days(self):
        """The server does not tell which of its rows have which style. They are refused, but for those in ISO."""
        moment = "'2024-03-05'::date, '2024-03-05 10:00+00'::timestamptz"
        expected = date(2024, 3, 5), datetime(2024, 3, 5, 10, tzinfo=UTC)
        self.cursor.execute("CREATE TYPE pg_temp.mood AS ENUM ('fine')")
        self.cursor.execute("CREATE FUNCTION pg_temp.set_style(text) RETURNS text LANGUAGE sql AS $$"
                            " SELECT set_config('datestyle', $1, true) $$")
        scripts = [
            "SET datestyle = '{0}'; SELECT {1}", "SELECT {1}; SET datestyle = '{0}'", "SET LOCAL datestyle = '{0}'; SELECT {1}",
            "SET datestyle = '{0}'; SELECT {1}, 'fine'::pg_temp.mood; RESET datestyle", "BEGIN; SET datestyle = '{0}'; SELECT {1}; ROLLBACK",
            "BEGIN; SET datestyle = '{0}'; ROLLBACK; SELECT {1}", "RESET ALL; SELECT {1}", "SET datestyle = '{0}'; RESET ALL; SELECT {1}",
            "DO $$ BEGIN SET LOCAL datestyle = '{0}'; END $$; SELECT {1}", "SET LOCAL timezone = 'Asia/Shanghai'; SELECT {1}",
            "SELECT set_config('datestyle', '{0}', false); SELECT {1}", "SELECT set_config('datestyle', '{0}', true); SELECT {1}",
            "SELECT {1}, set_config('datestyle', '{0}', true) WHERE $$a$$ = 'a'", "SELECT {1}, set_config('datestyle', '{0}', false)",
            "SELECT pg_temp.set_style('{0}'); SELECT {1}", "SELECT {1}, pg_temp.set_style('{0}')"]
        styles = "ISO, DMY", "SQL, DMY", "SQL, MDY", "Postgres, DMY", "Postgres, MDY", "German"
        for before in styles:
            for other in styles:
                for script in scripts:
                    with self.subTest(script, before=before, other=other):
                        self.cursor.execute("SET timezone = 'America/Chicago'; SET datestyle = '%s'" % before)
                        try:
                            row = self.cursor.execute(script.format(other, moment)).fetchone()
                        except postgresql.Error:
                            self.assertNotEqual((before, other), ("ISO, DMY", "ISO, DMY"))
                        else:
                            self.assertEqual(row[:2], expected)

    def test_known_texts_return_all_digits(self):
        """Texts of floats lack some where the server is told so."""
        self.cursor.execute("CREATE TEMP TABLE readings AS SELECT 0.1::float8 + 0.2::float8 AS x; SET extra_float_digits = 0")
        for autocommit in True, False:
            self.connection.autocommit = autocommit
            for text in "SELECT x FROM readings", "UPDATE readings SET x = x RETURNING x":
                self.cursor.execute(text)
                self.assertEqual(self.fetch(text), 0.1 + 0.2)

    def test_ticks(self):
        self.set_local_zone("America/New_York")
        for moment in 0.0, 1.25, 1704110400.5, 1719835200.0:
            self.assertEqual(postgresql.TimestampFromTicks(moment), datetime.fromtimestamp(moment))
            self.assertEqual(postgresql.DateFromTicks(moment), datetime.fromtimestamp(moment).date())
            self.assertEqual(postgresql.TimeFromTicks(moment), datetime.fromtimestamp(moment).time())


class TypeCastTest(DatabaseTest):
    CASTS = [
        # column, target, value
        ("'%s'::text" % ("é" * 300), str, "é" * 300),
        ("'%s'::text" % ("é" * 300), 20, "é" * 20),
        ("'%s'::varchar(100)" % ("x" * 99), 20, "x" * 20),
        ("'42'::text", int, 42), ("'42'::varchar(9)", int, 42), ("'1.5'::text", float, 1.5),
        ("'2024-02-03'::varchar(20)", date, date(2024, 2, 3)),
        ("'2024-02-03 04:05:06.25'::varchar(30)", datetime, datetime(2024, 2, 3, 4, 5, 6, 250000)),
        ("42::int2", str, "42"), ("42::int4", float, 42.0), ("0::int8", bool, False), ("'12.50'::money", float, 12.5),
        ("1.5::float8", str, "1.5"), ("1.75::float8", int, 1), ("true", int, 1),
        ("12.75::numeric", int, 12), ("12.75::numeric", float, 12.75), ("12345678901234567890.75::numeric", str,
                                                                         "12345678901234567890.75"),
        ("9223372036854775807::numeric", int, 9223372036854775807),
        ("timestamp '2024-02-03 04:05:06.25'", date, date(2024, 2, 3)),
        ("timestamp '2024-02-03 04:05:06.25'", clock, clock(4, 5, 6, 250000)),
        ("date '2024-02-03'", datetime, datetime(2024, 2, 3)), ("date '2024-02-03'", str, "2024-02-03"),
        ("time '04:05:06.25'", str, "04:05:06.25"),
        ("'10:15:30'::text", clock, clock(10, 15, 30)),
        ("'92233720368547758.07'::money", str, "92233720368547758.07"),
        ("'92233720368547758.07'::money", int, 92233720368547758),
        ("'92233720368547758.07'::money", float, 92233720368547758.07),
    ]

    def test_casts(self):
        for column, target, expected in self.CASTS:
            with self.subTest(column[-40:], target=target):
                for caster in self.cursor, self.connection:
                    caster.addtypecast("cast_me", target)
                    value = self.fetch("SELECT %s AS cast_me" % column)
                    caster.cleartypecast()
                    self.assertIs(type(value), type(expected))
                    self.assertEqual(value, expected)

    def test_what_the_target_cannot_hold_raises(self):
        for column, target in (("'x'::text", int), ("1e20::numeric", int), ("1e300::float8", int), ("'NaN'::float8", int),
                               ("'no date'::text", date), ("point '(1,2)'", date)):
            with self.subTest(column, target=target):
                with self.assertRaises((postgresql.Error, ValueError, OverflowError)):
                    self.cursor.addtypecast("cast_me", target)
                    self.fetch("SELECT %s AS cast_me" % column)
                self.cursor.cleartypecast()
                self.assertEqual(self.fetch("SELECT 42"), 42)

    def test_forms(self):
        statement = "SELECT 1 AS a, 2.5::numeric AS b, 'x'::text AS c"
        description = self.cursor.execute(statement).description
        for arguments, expected in ((("a", str), ("1", 2.5, "x")), ((["a", "b"], str), ("1", "2.5", "x")),
                                    (({"a": float, "b": int},), (1.0, 2, "x")), ((511, str), ("1", 2.5, "x")),
                                    ((postgresql.NUMBER, str), ("1", "2.5", "x")), ((description[1], float), (1, 2.5, "x")),
                                    ((("A",), str), ("1", 2.5, "x")),
                                    (({postgresql.NUMBER: str, "c": bytes},), ("1", "2.5", b"x")),
                                    (([postgresql.NUMBER, "c"], str), ("1", "2.5", "x"))):
            with self.subTest(arguments):
                self.cursor.addtypecast(*arguments)
                self.assertEqual(self.cursor.execute(statement).fetchone(), expected)
                self.cursor.cleartypecast()
        for rule, column in ("PRICE", "price"), ("ärger", "Ärger"), ("ÉTÉ", "été"), ("цена", "ЦЕНА"), ("Σύνολο", "σύνολο"):
            with self.subTest(rule):
                self.cursor.addtypecast(rule, str)
                self.assertEqual(self.cursor.execute('SELECT 5 AS "%s", 5 AS other' % column).fetchone(), ("5", 5))
                self.cursor.cleartypecast()
        for arguments, message in (((), "incorrect number of arguments"), (("a", "str"), "invalid python type"),
                                   ((999, str), "invalid database type"), ((1.5, str), "incorrect argument type")):
            with self.subTest(arguments), self.assertRaisesRegex(postgresql.ProgrammingError, "^%s$" % message):
                self.cursor.addtypecast(*arguments)

    def test_a_type_object_casts_every_column_that_it_equals(self):
        columns = ["'a'::text", "'a'::varchar(3)", "'a'::char(3)", "'a'::name", "'a'::\"char\"", "'{}'::json", "'{}'::jsonb", "'<a/>'::xml",
                   "'{1,2}'::int[]", "inet '::1'", "cidr '::/0'", "bit '101'", "varbit '1'", "interval '1 day'", "int4range(1, 5)",
                   "ROW(1, 'a')", "1::int2", "1", "1::int8", "1::oid", "1::float4", "1::float8", "1::money", "1::numeric", "now()",
                   "current_date", "localtime", "localtimestamp", "timetz '10:00+02'", "'a'::bytea",
                   "'a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11'::uuid", "point(1, 2)", "true"]
        self.cursor.execute("SELECT " + ", ".join(columns))
        for name, targets in (("STRING", (str, bytes)), ("BINARY", (str, bytes)), ("NUMBER", (str, int, float)), ("DATETIME", (str,)),
                              ("ROWID", (str,)), ("SPECIFIC", (str,))):
            family = getattr(postgresql, name)
            plain = self.cursor.execute("SELECT " + ", ".join(columns)).fetchone()
            for target in targets:
                self.cursor.addtypecast(family, target)
                row = self.cursor.execute("SELECT " + ", ".join(columns)).fetchone()
                self.cursor.cleartypecast()
                for column, description, value, before in zip(columns, self.cursor.description, row, plain):
                    with self.subTest(name, target=target, column=column):
                        self.assertIs(type(value), target if description.type_code == family else type(before))
        for column in columns:  # The same by the description of a column.
            with self.subTest(column):
                self.cursor.addtypecast(self.cursor.execute("SELECT " + column).description[0], str)
                self.assertIs(type(self.fetch("SELECT " + column)), str)
                self.cursor.cleartypecast()


class UserTypeTest(DatabaseTest):
    # Base types with the names of the vector extension, over the server's own text functions.
    VECTORS = """
        DO $$
        DECLARE t text;
        BEGIN
          FOREACH t IN ARRAY ARRAY['vector', 'halfvec', 'sparsevec'] LOOP
            EXECUTE format('DROP TYPE IF EXISTS %I CASCADE', t);
            EXECUTE format('CREATE TYPE %I', t);
            EXECUTE format('CREATE FUNCTION %I(cstring) RETURNS %I LANGUAGE internal IMMUTABLE STRICT AS ''textin''',
                           t || '_in', t);
            EXECUTE format('CREATE FUNCTION %I(%I) RETURNS cstring LANGUAGE internal IMMUTABLE STRICT AS ''textout''',
                           t || '_out', t);
            EXECUTE format('CREATE TYPE %I (INPUT = %I, OUTPUT = %I, LIKE = text)', t, t || '_in', t || '_out');
          END LOOP;
        END $$"""

    def test_vectors(self):
        psql(self.VECTORS)
        for kind, text, name, members in (
                ("vector", "[1,2.5,1e-06]", "vector", dict(dimensions=3, isnull=False)),
                ("halfvec", "[1,0.5]", "halfvec", dict(dimensions=2, value=[1.0, 0.5])),
                ("sparsevec", "{1:1.5,3:2}/5", "sparsevec", dict(dimensions=5, count=2, value={1: 1.5, 3: 2.0}))):
            with self.subTest(kind):
                value = self.fetch("SELECT '%s'::%s" % (text, kind))
                self.assertIs(type(value), getattr(postgresql, name))
                self.assertEqual({key: getattr(value, key) for key in members}, members)
                code = self.cursor.description[0].type_code
                self.assertEqual(code, {"vector": 569, "halfvec": 570, "sparsevec": 571}[kind])
                cursor = self.connection.cursor()
                cursor.addtypecast(code, str)
                self.assertIs(type(cursor.execute("SELECT '%s'::%s" % (text, kind)).fetchone()[0]), str)
                create_table("vectors", "value " + kind)
                self.cursor.execute("INSERT INTO vectors VALUES (:value)", (value,))
                self.cursor.executemany("INSERT INTO vectors VALUES (:value)", [(value,), (value,)])
                stored = psql("SELECT DISTINCT value::text FROM vectors")
                if kind == "sparsevec":
                    self.assertEqual(stored, text)
                else:  # The elements have single precision.
                    self.assertEqual(array("f", json.loads(stored)), array("f", json.loads(text)))

    def test_types_of_the_open_transaction(self):
        self.connection.autocommit = False
        self.cursor.execute("CREATE TYPE mood AS ENUM ('sad', 'happy')")
        self.cursor.execute("CREATE TYPE pair AS (a int, b text)")
        self.cursor.execute("CREATE DOMAIN positive AS int CHECK (VALUE > 0)")
        self.assertEqual(self.cursor.execute("SELECT 'happy'::mood, ROW(1, 'it''s')::pair, 7::positive").fetchall(),
                         [("happy", "(1,it's)", 7)])
        self.connection.rollback()


class EncodingTest(DatabaseTest):
    def test_another_client_encoding(self):
        cursor = self.connect(CharacterSet="LATIN1").cursor()
        create_table("accents", "value text")
        cursor.execute("INSERT INTO accents VALUES (:value)", ("é",))
        cursor.executemany("INSERT INTO accents VALUES (:value)", [("é",), ("é",)])
        self.assertEqual(psql("SELECT DISTINCT value FROM accents"), "é")
        self.assertEqual(cursor.execute("SELECT value AS ü FROM accents LIMIT 1").fetchall(), [("é",)])
        self.assertEqual(cursor.description[0].name, "ü")
        with self.assertRaises((postgresql.Error, UnicodeError)):
            cursor.execute("INSERT INTO accents VALUES (:value)", ("€",))
        self.assertEqual(cursor.execute("SELECT count(*) FROM accents").fetchone(), (3,))

    def test_xml_in_another_client_encoding(self):
        for statement in "SELECT :value::xml", "INSERT INTO documents VALUES (:value) RETURNING *":
            cursor = self.connect(CharacterSet="LATIN1").cursor()
            cursor.execute("CREATE TEMP TABLE documents (value xml)")
            for run in range(3):
                with self.subTest(statement, run=run):
                    self.assertEqual(cursor.execute(statement, ("<a>é</a>",)).fetchall(), [("<a>é</a>",)])

    def test_a_database_in_another_encoding(self):
        psql("DROP DATABASE IF EXISTS latin")
        psql("CREATE DATABASE latin ENCODING 'LATIN1' TEMPLATE template0 LC_COLLATE 'C' LC_CTYPE 'C'")
        cursor = self.connect(Database="latin").cursor()
        self.assertEqual(cursor.execute("SELECT :value::text, octet_length(:value::text)", ("é",)).fetchall(), [("é", 1)])

    def test_texts_that_are_no_utf8(self):
        """Nobody converts the texts of such a database."""
        psql("DROP DATABASE IF EXISTS raw")
        psql("CREATE DATABASE raw ENCODING 'SQL_ASCII' TEMPLATE template0 LC_COLLATE 'C' LC_CTYPE 'C'")
        cursor = self.connect(Database="raw").cursor()
        cursor.execute("SET client_encoding = 'SQL_ASCII'")
        for rows in 1, 3000:
            cursor.execute("SELECT 'n' || chr(228) FROM generate_series(1, :rows::int)", (rows,))
            for error in postgresql.Error, UnicodeDecodeError:
                with self.subTest(rows=rows, error=error), self.assertRaisesRegex(error, "^'utf-8' codec can't decode byte 0xe4"):
                    cursor.fetchall()
        self.assertEqual(cursor.execute("SELECT 42").fetchone(), (42,))

    def test_characters_that_an_encoding_takes_for_others(self):
        """A yen sign that became a backslash would end the text around it."""
        psql("DROP TABLE IF EXISTS victim; CREATE TABLE victim ()")
        for encoding in "EUC_JP", "SJIS":
            cursor = self.connect(CharacterSet=encoding).cursor()
            self.assertEqual(cursor.execute("SELECT :value::text", ("表\\",)).fetchall(), [("表\\",)])
            for statement in "SELECT :value::text", "DO $$ BEGIN PERFORM :value; END $$":
                for value in "¥100", "‾", "¥'; DROP TABLE victim; END --":
                    with self.subTest(statement, encoding=encoding, value=value), self.assertRaises(postgresql.Error):
                        cursor.execute(statement, (value,))
        self.assertEqual(psql("SELECT count(*) FROM victim"), "0")

    def test_a_character_set_keeps_every_character(self):
        for encoding, text in (("BIG5", "£ あ Ж"), ("GB18030", "ḿ"), ("EUC_JIS_2004", "￥"), ("WIN1255", "ש\u05c1"),
                               ("WIN1258", "Việt Nam"), ("SJIS", "表 ～")):
            with self.subTest(encoding):
                cursor = self.connect(CharacterSet=encoding).cursor()
                row = cursor.execute("SELECT :a::text, ascii(right(:a, 1)), length(:a)", (text,)).fetchone()
                self.assertEqual(row, (text, ord(text[-1]), len(text)))

    def test_encodings_that_the_driver_does_not_know(self):
        for encoding in "LATIN10", "JOHAB", "SHIFT_JIS_2004":
            with self.subTest(encoding):
                self.cursor.execute("SET client_encoding = " + encoding)
                self.assertEqual(self.fetch("SELECT :value::text", ("plain",)), "plain")
                for statement in "SELECT length(:value)", "SELECT 'é' || :value", "SELECT chr(8222)":
                    with self.assertRaises(postgresql.Error):
                        self.cursor.execute(statement, ("é",) if ":" in statement else ())
                self.cursor.execute("SET client_encoding = UTF8")
                self.assertEqual(self.fetch("SELECT length(:value)", ("é",)), 1)

    def test_texts_with_escapes(self):
        """Where the server lets a backslash protect a quote, no value may end up outside of a text."""
        self.fetch("SELECT set_config('standard_conforming_strings', 'off', false)")
        self.cursor.execute("SET escape_string_warning = off")
        value = "'; DROP TABLE victim; --"
        self.assertEqual(self.fetch(r"SELECT 'a\' || $$ :a $$ || '"), "a' || $$ :a $$ || ")
        self.assertEqual(self.fetch(r"SELECT 'a\' :a ' || :a::text", (value,)), "a' :a " + value)
        self.assertEqual(self.fetch(r'SELECT "\" || :a::text FROM (SELECT 1 AS "\") x', (value,)), "1" + value)
        self.cursor.execute("SET standard_conforming_strings = on")
        self.assertEqual(self.fetch(r"SELECT 'a\' || :a::text || ' '", (value,)), "a\\" + value + " ")

    def test_a_changed_client_encoding(self):
        self.cursor.execute("SET client_encoding = 'LATIN1'")
        self.assertEqual(self.fetch("SELECT 'é' || CAST(:value AS text)", ("ü",)), "éü")


if __name__ == "__main__":
    unittest.main()
