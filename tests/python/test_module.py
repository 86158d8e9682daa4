import array
import datetime
import gc
import os
import subprocess
import sys
import time
import unittest
import weakref

import postgresql


class ModuleTest(unittest.TestCase):
    def test_constants(self):
        self.assertEqual((postgresql.apilevel, postgresql.threadsafety, postgresql.paramstyle, postgresql.version),
                         ("2.0", 2, "named", "1.3.0"))

    def test_exceptions(self):
        bases = {"Warning": Exception, "Error": Exception, "InterfaceError": postgresql.Error,
                 "DatabaseError": postgresql.Error, "PgOperationalError": postgresql.OperationalError}
        for name in "DataError OperationalError IntegrityError InternalError ProgrammingError NotSupportedError".split():
            bases[name] = postgresql.DatabaseError
        for name, base in bases.items():
            self.assertEqual(getattr(postgresql, name).__bases__, (base,), name)
        self.assertEqual(postgresql.PgIntegrityError.__bases__, (postgresql.IntegrityError, postgresql.PgOperationalError))

    def test_exports_only_its_entry(self):
        symbols = subprocess.run(["nm", "-D", "--defined-only", postgresql.__file__], stdout=subprocess.PIPE, check=True)
        self.assertEqual([line.split()[-1] for line in symbols.stdout.decode().splitlines()], ["PyInit_postgresql"])

    def test_no_thread_waits_for_what_another_one_makes(self):
        """A forked child does not have that other thread. MakeOnce in runtime/Sync.h needs no waiting."""
        symbols = subprocess.run(["nm", "-D", "--undefined-only", postgresql.__file__], stdout=subprocess.PIPE, check=True)
        self.assertNotIn("__cxa_guard_acquire", symbols.stdout.decode())

    def test_type_objects(self):
        codes = {"STRING": [507, 508], "BINARY": [506, 517], "NUMBER": [516, 502, 515, 511, 501, 514, 510, 512],
                 "DATETIME": [509, 518, 520, 519, 521], "ROWID": [523],
                 "SPECIFIC": [562, 558, 559, 553, 555, 561, 563, 513, 569, 570, 571]}
        for name, expected in codes.items():
            family = getattr(postgresql, name)
            self.assertEqual((family.name, [code for code, _ in family]), (name, expected))
        string = postgresql.STRING
        self.assertEqual(tuple(string), ((507, "Character"), (508, "Character Varying")))
        self.assertTrue(507 in string and "Character Varying" in string)
        self.assertFalse(506 in string or "Text" in string)
        self.assertEqual(str(postgresql.ROWID), str({523: "UUID"}))
        with self.assertRaisesRegex(postgresql.NotSupportedError, "^incorrect argument type$"):
            1.5 in string
        with self.assertRaisesRegex(IndexError, "^index out of range$"):
            string[2]

    def test_special_numbers(self):
        nan, infinity = postgresql.NaN, postgresql.Infinity
        self.assertTrue(nan == nan)
        self.assertFalse(nan != nan or nan < nan or nan == 1 or nan == float("nan"))
        self.assertTrue(nan != 1)
        self.assertIs(-infinity, -infinity)
        self.assertEqual([type(x).__name__ for x in (nan, infinity, -infinity)], ["NaN", "Infinity", "-Infinity"])


class DateTest(unittest.TestCase):
    def setUp(self):
        self.addCleanup(self.set_zone, os.environ.get("TZ"))

    def set_zone(self, zone):
        os.environ.pop("TZ", None)
        if zone:
            os.environ["TZ"] = zone
        time.tzset()

    def test_constructors(self):
        utc = datetime.timezone.utc
        self.assertEqual(postgresql.Date(2024, 2, 29), datetime.date(2024, 2, 29))
        self.assertEqual(postgresql.Time(10, 20, 30.5), datetime.time(10, 20, 30, 500000))
        self.assertEqual(postgresql.Time(1, 2, 3.25, None), datetime.time(1, 2, 3, 250000))
        self.assertEqual(postgresql.Timestamp(2024, 1, 31), datetime.datetime(2024, 1, 31))
        self.assertEqual(postgresql.Timestamp(2024, 1, 31, 5, 6, 7.000001, utc),
                         datetime.datetime(2024, 1, 31, 5, 6, 7, 1, utc))
        for wrong in [(2024, 2, 30), (2024, 1, 1, 0, 0, 60.0), (2024, 1, 1, 0, 0, 0.9999999), (2024, 1, 1, 0, 0, float("nan"))]:
            with self.assertRaises(ValueError):
                postgresql.Timestamp(*wrong)

    def test_ticks_are_local_time_of_that_moment(self):
        moments = [0, 1.5, -0.25, 1704067199.75, 1711846799.5, 1711846800, 1720000000.000001, 5e9]
        for zone in "UTC", "America/New_York", "Europe/Berlin", "Asia/Kolkata":
            self.set_zone(zone)
            for ticks in moments:
                expected = datetime.datetime.fromtimestamp(ticks)
                self.assertEqual(postgresql.TimestampFromTicks(ticks), expected)
                self.assertEqual(postgresql.DateFromTicks(ticks), expected.date())
                self.assertEqual(postgresql.TimeFromTicks(ticks), expected.time())

    def test_ticks_out_of_range(self):
        for make in postgresql.DateFromTicks, postgresql.TimeFromTicks, postgresql.TimestampFromTicks:
            for ticks in float("nan"), float("inf"), 1e300, 3e11, -7e10:
                with self.subTest(make.__name__, ticks=ticks), self.assertRaises(postgresql.ProgrammingError):
                    make(ticks)


class BinaryTest(unittest.TestCase):
    def test_values(self):
        numbers = array.array("i", [1, 2])
        for value, expected in [(b"abc", b"abc"), ("aé\0b", "aé\0b".encode()), (bytearray(b"xy"), b"xy"),
                                (numbers, numbers.tobytes()), (memoryview(b"abcd")[::2], b"ac"),
                                (postgresql.Binary(b"z"), b"z"), (b"", b"")]:
            binary = postgresql.Binary(value)
            self.assertEqual((binary.value, bytes(binary), str(binary)), (expected, expected, str(expected)))
        self.assertTrue(memoryview(binary).readonly)
        self.assertEqual(postgresql.binary(value=b"x").value, b"x")

    def test_holds_a_copy(self):
        source = bytearray(b"ab")
        binary = postgresql.Binary(source)
        source[0] = 0
        self.assertEqual(binary.value, b"ab")

    def test_comparison(self):
        binary = postgresql.Binary("a\0b")
        self.assertTrue(binary == b"a\0b" and binary == "a\0b" and binary == postgresql.Binary(b"a\0b"))
        self.assertTrue(binary != b"a" and binary != "a" and binary != 5)
        with self.assertRaises(TypeError):
            binary < b"b"

    def test_empty_and_as_a_key(self):
        for value in b"", b"a\0b", bytes(range(256)):
            binary = postgresql.Binary(value)
            self.assertEqual((bool(binary), len(binary)), (bool(value), len(value)))
            self.assertEqual(({value: 5}[binary], {binary: 5}[value]), (5, 5))
        never_filled = postgresql.binary.__new__(postgresql.binary)
        self.assertFalse(never_filled)
        self.assertIn(never_filled, {b""})

    def test_misuse(self):
        for wrong in [], [b"a", b"b"]:
            with self.assertRaisesRegex(postgresql.ProgrammingError, "^incorrect number of arguments$"):
                postgresql.Binary(*wrong)
        binary = postgresql.Binary(b"a")
        for wrong in 5, None:
            with self.assertRaisesRegex(BufferError, "^incorrect argument type$"):
                postgresql.Binary(wrong)
            with self.assertRaises(BufferError):
                binary.value = wrong
        self.assertIsNone(binary.value)
        self.assertEqual(str(binary), "b''")
        with self.assertRaises(BufferError):
            memoryview(binary)


class LifetimeTest(unittest.TestCase):
    """Every type can be subclassed, used without its constructor, and gives its references back."""

    MAKE = {
        "binary": lambda type: type(b"bytes"),
        "numeric": lambda type: type("12345678901234567890123456789.5"),
        "point": lambda type: type(1, 2),
        "line": lambda type: type(1, 2, 3),
        "lseg": lambda type: type("[(1,2),(3,4)]"),
        "box": lambda type: type(postgresql.point(1, 2), postgresql.point(3, 4)),
        "circle": lambda type: type(1, 2, 3),
        "path": lambda type: type("(1,2),(3,4)"),
        "polygon": lambda type: type([postgresql.point(1, 2)]),
        "vector": lambda type: type([1, 2]),
        "halfvec": lambda type: type("[1,2]"),
        "sparsevec": lambda type: type("{1:2}/3"),
    }

    def test_subclasses(self):
        for name, make in self.MAKE.items():
            subclass = type("Sub", (getattr(postgresql, name),), {"extra": 5})
            value = make(subclass)
            value.attribute = name
            self.assertEqual((type(value), value.extra, value.attribute), (subclass, 5, name))
            gone = weakref.ref(value)
            del value
            self.assertIsNone(gone(), name)

    def test_without_constructor(self):
        for name in self.MAKE:
            kind = getattr(postgresql, name)
            value = kind.__new__(kind)
            self.assertIn("postgresql." + name, repr(value))
            try:
                str(value)
            except postgresql.ProgrammingError:
                pass

    def test_releases_memory(self):
        def use():
            for name, make in self.MAKE.items():
                kind = getattr(postgresql, name)
                value = make(kind)
                repr(value), str(value)
                make(lambda *again: value.__init__(*again))
                for wrong in (), (None,), ("nonsense",), (1, 2, 3, 4, 5):
                    try:
                        kind(*wrong)
                    except (postgresql.ProgrammingError, BufferError):
                        pass

        for _ in range(3):
            use()
        gc.collect()
        before = sys.getallocatedblocks()
        for _ in range(200):
            use()
        gc.collect()
        self.assertLess(sys.getallocatedblocks() - before, 100)


if __name__ == "__main__":
    unittest.main()
