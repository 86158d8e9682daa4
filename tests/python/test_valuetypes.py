import random
import struct
import unittest
from decimal import Decimal

import postgresql
from database import DatabaseTest
from postgresql import box, circle, halfvec, line, lseg, numeric, path, point, polygon, sparsevec, vector

NEGATIVE, NAN, INFINITY, MINUS_INFINITY = 0x4000, 0xC000, 0xD000, 0xF000
WRONG_COUNT = "^incorrect number of arguments$"
WRONG_TYPE = "^incorrect argument type$"
INVALID = "^invalid argument$"


class ValueTest(unittest.TestCase):
    def assert_refused(self, message, kind, *calls):
        for arguments in calls:
            with self.subTest(kind=kind.__name__, arguments=arguments):
                with self.assertRaisesRegex(postgresql.ProgrammingError, message):
                    kind(*arguments)


class NumericTest(ValueTest):
    def test_fields(self):
        for value, expected in [
            ("12.50", (0, 2, 0, (12, 5000))), (5, (0, 0, 0, (5,))), (-7.25, (0, 2, NEGATIVE, (7, 2500))),
            ("0", (0, 0, 0, ())), ("NaN", (0, 0, NAN, ())), (postgresql.NaN, (0, 0, NAN, ())),
            (float("-inf"), (0, 0, MINUS_INFINITY, ())), (postgresql.Infinity, (0, 0, INFINITY, ())),
            ("123456789012345678901234.5", (5, 1, 0, (1234, 5678, 9012, 3456, 7890, 1234, 5000))),
        ]:
            number = numeric(value)
            self.assertEqual((number.weight, number.scale, number.sign, number.digits), expected, value)
            copy = numeric(number)
            self.assertEqual((copy.weight, copy.scale, copy.sign, copy.digits), expected)
            self.assertIs(copy.digits, number.digits)

    def test_texts_against_decimal(self):
        generator = random.Random(5)
        for _ in range(2000):
            text = "%s%d.%0*d" % (generator.choice(["", "-"]), generator.randrange(10 ** generator.randrange(1, 40)),
                                  generator.randrange(1, 30), generator.randrange(10 ** generator.randrange(1, 20)))
            expected = Decimal(text)
            shown = str(numeric(text))
            self.assertEqual(Decimal(shown), expected)
            self.assertFalse("." in shown and shown.endswith("0"))
            self.assertEqual((float(numeric(text)), int(numeric(text))), (float(expected), int(expected)))
            for form in ".2f", ">30,.1f", "+.3e":
                self.assertEqual(format(numeric(text), form), format(expected, form))
            other = generator.choice([text, str(generator.randrange(10 ** 20)), "-1.5"])
            for operation in "__eq__", "__ne__", "__lt__", "__le__", "__gt__", "__ge__":
                result = getattr(expected, operation)(Decimal(other))
                for right in numeric(other), Decimal(other):
                    self.assertIs(getattr(numeric(text), operation)(right), result)

    def test_as_a_number(self):
        self.assertEqual("%s %.1f %d" % ((numeric("2.50"),) * 3) + f" {numeric('2.50')}", "2.5 2.5 2 2.5")
        self.assertEqual(float(numeric("-Infinity")), float("-inf"))
        self.assertRaises(OverflowError, int, numeric("Infinity"))
        self.assertRaises(ValueError, int, numeric("NaN"))
        self.assertRaises(ValueError, format, numeric(1), "wrong")

    def test_comparison_with_other_types(self):
        self.assertTrue(numeric("1.0") == 1 and numeric("1.0") == "1" and 1 == numeric(1))
        self.assertTrue(numeric(weight=0, scale=0, sign=0, digits=(1,)) == 1)
        self.assertTrue(numeric("Infinity") > numeric(10 ** 6) and numeric(5) > -postgresql.Infinity)
        self.assertTrue(numeric(postgresql.NaN) == numeric("NaN") and numeric(postgresql.NaN) != 1)
        self.assertFalse(numeric(postgresql.NaN) != numeric("NaN") or numeric(postgresql.NaN) < 1)
        for nan, number in (postgresql.NaN, numeric("NaN")), (numeric("NaN"), postgresql.NaN):
            self.assertTrue(nan == number and nan != numeric(1))
            self.assertFalse(nan != number or nan == numeric(1) or nan < number or nan >= numeric(1))
        self.assertTrue(Decimal("0.10") == numeric("0.1") != Decimal(0.1) > numeric("0.1") < Decimal("1E+999999"))
        self.assertFalse(numeric(1) == None or numeric(1) != None)  # noqa: E711
        with self.assertRaisesRegex(postgresql.ProgrammingError, "^illegal comparison$"):
            numeric(1) < "abc"
        for size in 2 ** 63, 10 ** 40:
            self.assertTrue(numeric(str(size)) == size == numeric(str(size)) < size + 1 and numeric(str(-size)) != size)

    def test_truth_and_hash(self):
        nothing = [numeric("0"), numeric("-0.00"), numeric("0e5"), numeric(0, 2, 0, (0, 0)), numeric(0, 0, NEGATIVE, ())]
        self.assertEqual([(bool(value), hash(value)) for value in nothing], [(False, hash(0))] * len(nothing))
        for text in "0.001", "-5", "1e-40", "NaN", "Infinity", "-Infinity":
            self.assertTrue(numeric(text), text)

        generator = random.Random(9)
        for _ in range(1000):
            whole = generator.choice([-1, 1]) * generator.randrange(10 ** generator.randrange(1, 45))
            half = float(generator.randrange(-10 ** 6, 10 ** 6)) / 1024
            exact = Decimal(whole).scaleb(-generator.randrange(50))
            for equal in whole, half, exact:
                number = numeric(format(equal, "f") if equal is exact else str(equal))
                self.assertEqual(({equal: 5}[number], {number: 5}[equal]), (5, 5))
            self.assertEqual({float(whole): 5}[numeric(str(int(float(whole))))], 5)
        self.assertEqual(len({numeric("12.5"), numeric("12.50"), numeric(0, 1, 0, (12, 5000, 0)), Decimal("12.5"), 12.5}), 1)
        self.assertEqual(len({numeric("NaN"), numeric(postgresql.NaN), numeric("-Infinity"), float("-inf")}), 2)

    def test_misuse(self):
        self.assert_refused(WRONG_COUNT, numeric, (), (1, 2), (1, 2, 3, 4, 5))
        self.assert_refused(WRONG_TYPE, numeric, (True,), (None,), ([],))
        self.assert_refused("^Invalid NUMERIC string: 'x1'$", numeric, ("x1",))
        with self.assertRaises(OverflowError):
            numeric(2 ** 63)

    def test_foreign_digits(self):
        for digits in None, [1], (10000,), (-1,), ("1",), (2 ** 70,):
            number = numeric(0, 0, 0, digits)
            self.assertIn("digits=" + str(digits), repr(number))
            for use in str, bool, hash:
                with self.assertRaisesRegex(postgresql.ProgrammingError, "^Invalid numeric value$"):
                    use(number)
        number.digits = (2,)
        self.assertEqual(str(number), "2")
        self.assertRegex(repr(number),
                         "^<postgresql.numeric object at 0x[0-9a-f]+; weight=0, scale=0, sign=0, digits=\\(2,\\)>$")


class GeometricTest(ValueTest):
    def test_forms(self):
        one, two = point(1, 2.5), point(-3, 4)
        for kind, calls, text in [
            (point, [(1, 2.5), (one,), ("(1, 2.5)",), (" 1,2.5 ",)], "(1,2.5)"),
            (line, [(1, -1, 0), ("{1,-1,0}",), (line(1, -1, 0),)], "{1,-1,0}"),
            (lseg, [(one, two), (1, 2.5, -3, 4), ("[(1,2.5),(-3,4)]",), ("1,2.5,-3,4",), (lseg(one, two),)], "[(1,2.5),(-3,4)]"),
            (box, [(one, two), (1, 2.5, -3, 4), ("(1,2.5),(-3,4)",), (box(one, two),)], "((1,2.5),(-3,4))"),
            (circle, [(one, 3), (1, 2.5, 3), ("<(1,2.5),3>",), ("((1,2.5),3)",), (circle(one, 3),)], "<(1,2.5),3>"),
            (path, [([one, two],), ("((1,2.5),(-3,4))",), ("[(1,2.5),(-3,4)]",)], "[(1,2.5),(-3,4)]"),
            (polygon, [([one, two],), ("((1,2.5),(-3,4))",), ("[(1,2.5),(-3,4)]",)], "((1,2.5),(-3,4))"),
        ]:
            for arguments in calls:
                self.assertEqual(str(kind(*arguments)), text, (kind, arguments))

    def test_points_are_copied_and_lists_shared(self):
        corner, points = point(1, 2), [point(3, 4)]
        segment, figure = lseg(corner, corner), path(points)
        corner.x = 5
        self.assertEqual(segment.start.x, 1)
        self.assertIs(figure.points, points)

    def test_texts(self):
        self.assertEqual(str(point(0.1, 1e20)), "(0.1,1E20)")
        self.assertEqual(str(point("(NaN,-Infinity)")), "(NaN,-Infinity)")
        self.assertRegex(repr(line(1, 2, 3)), "^<postgresql.line object at 0x[0-9a-f]+; a=1, b=2, c=3>$")
        self.assertRegex(repr(circle(1, 2, 3)), "; center=<postgresql.point object at 0x[0-9a-f]+; x=1, y=2>, radius=3>$")
        self.assertRegex(repr(path("(1,2)")), "^<postgresql.path .*; points=\\[<postgresql.point .*; x=1, y=2>\\]$")

    def test_misuse(self):
        for kind in point, line, lseg, box, circle, path, polygon:
            self.assert_refused(WRONG_COUNT, kind, (), (1, 2, 3, 4, 5))
            self.assert_refused(WRONG_TYPE, kind, (None,), (5,))
            self.assert_refused(INVALID, kind, ("abc",), ("(1,)",), ("1,2,3,4,5",))
        self.assert_refused(WRONG_TYPE, point, (True, 1), ("1", 2))
        self.assert_refused(INVALID, point, ("3",), ("(1,2",), ("",))
        self.assert_refused(INVALID, lseg, ("(1,2)",), ("(1,2),(3,4),(5,6)",))
        self.assert_refused(WRONG_TYPE, path, ([1, 2],), ((point(1, 2),),), (path([]),))
        with self.assertRaises(TypeError):
            path(points=[])

    def test_foreign_members(self):
        segment, ring, figure = lseg(1, 2, 3, 4), circle(1, 2, 3), path([point(1, 2)])
        segment.start = "x"
        del ring.center
        figure.points.append(None)
        for value in segment, ring, figure:
            repr(value)
            with self.assertRaisesRegex(postgresql.ProgrammingError, WRONG_TYPE):
                str(value)


class VectorTest(ValueTest):
    def test_dense(self):
        items = [1, 2.5]
        for value, fields, text in [
            (vector(items), (2, 5, [1, 2.5]), "[1.0, 2.5]"),
            (vector("[1, 2.5]"), (2, 5, [1.0, 2.5]), "[1.0, 2.5]"),
            (vector("x[0.1]y"), (1, 5, [struct.unpack("f", struct.pack("f", 0.1))[0]]), "[0.1]"),
            (vector(3, 2, [1.234, 2, 3]), (3, 2, [1.234, 2, 3]), "[1.23, 2.0, 3.0]"),
            (halfvec((1, 2)), (2, 2, [1, 2]), "[1.0, 2.0]"),
            (vector("[]"), (0, 5, None), "[]"),
        ]:
            self.assertEqual((value.dimensions, value.scale, value.value), fields)
            self.assertEqual((str(value), value.isnull), (text, fields[2] is None))
            copy = type(value)(value)
            self.assertEqual((copy.dimensions, copy.scale, copy.value), fields)
        self.assertIsNot(vector(items).value, items)
        self.assertRegex(repr(vector(items)),
                         "^<postgresql.vector object at 0x[0-9a-f]+; isnull=False; dimensions=2; items=\\[1.0, 2.5\\]$")

    def test_half_precision(self):
        generator = random.Random(7)
        for number in [0.1, 65504.0, 5.96e-8, 1e-9, -2.5] + [generator.uniform(-1, 1) * 10 ** generator.randrange(-7, 5)
                                                             for _ in range(500)]:
            expected = struct.unpack("e", struct.pack("e", number))[0]
            self.assertAlmostEqual(halfvec("[%r]" % number).value[0], expected, delta=abs(expected) * 1e-14)
        self.assertEqual(halfvec("[65520,-1e6]").value, [float("inf"), float("-inf")])

    def test_sparse(self):
        value = sparsevec("{3:2,1:1.5}/5")
        self.assertEqual((value.dimensions, value.count, value.scale, value.value), (5, 2, 5, {1: 1.5, 3: 2.0}))
        self.assertEqual(str(value), "{1: 1.5, 3: 2.0}/5")
        self.assertRegex(repr(value), "isnull=False; dimensions=5; count=2, items={1: 1.5, 3: 2.0}/5$")
        self.assertEqual((sparsevec(5, 1, {2: 0.5}).scale, sparsevec(5, 1, 3, {2: 0.5}).scale), (5, 3))
        self.assertFalse(sparsevec("{}/5").isnull)
        self.assertTrue(sparsevec(5, 0, None).isnull)

    def test_misuse(self):
        for kind in vector, halfvec:
            self.assert_refused(WRONG_COUNT, kind, (), (1, 2), (1, 2, 3, 4))
            self.assert_refused(WRONG_TYPE, kind, (None,), (5,), ({1: 2},))
            self.assert_refused(INVALID, kind, ("1,2",), ("[1,,2]",), ("[1,2",), ("[a]",))
            with self.assertRaises(TypeError):
                kind(dimensions=2, scale=5, value=[1, 2])
        self.assert_refused(WRONG_TYPE, sparsevec, ({2: 0.5},), ([1],))
        self.assert_refused(INVALID, sparsevec, ("{1:1}",), ("{1:1}/x",), ("{1:1}/1001",))
        many = "[" + "1," * 2000 + "1]"
        self.assert_refused(INVALID, vector, (many,))
        self.assertEqual(halfvec(many).dimensions, 2001)


class FetchedTest(DatabaseTest):
    def test_rows_in_sets_and_dicts(self):
        """Python tells the same rows apart as the server does."""
        self.cursor.execute(
            "CREATE TEMP TABLE sales AS SELECT (i % 7 / 4.0)::numeric(9, 2) AS price,"
            " decode(repeat('ab', i % 3), 'hex') AS data FROM generate_series(1, 1000) i")
        rows = self.cursor.execute("SELECT * FROM sales").fetchall()
        self.assertEqual(len(set(rows)), self.fetch("SELECT count(DISTINCT sales::text) FROM sales"))
        for column, is_true in enumerate(["price <> 0", "data <> ''"]):
            self.assertEqual(sum(bool(row[column]) for row in rows), self.fetch("SELECT count(*) FROM sales WHERE " + is_true))


if __name__ == "__main__":
    unittest.main()
