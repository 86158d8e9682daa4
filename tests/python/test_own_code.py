"""Python code of the program may run while the driver works with its objects: methods of its own classes, finalizers, whatever the
collector starts. None of it can harm the driver, and what it returns counts as Python would take it."""
import datetime
import gc
import os
import time
import unittest
import weakref

import postgresql
from database import DatabaseTest, create_table, psql, run_program


class NotLoaded(Exception):
    pass


def raise_not_loaded(self):
    raise NotLoaded


def with_methods(base, **methods):
    return type("Own" + base.__name__.title(), (base,), methods)


class ContainerTest(DatabaseTest):
    """What a program passes as its rows and values."""

    def test_rows_are_read_when_they_come(self):
        def fill(row, keys):
            for row[keys[0]], row[keys[1]] in enumerate(("one", "two", "three")):
                yield row

        def fill_text():
            text = postgresql.binary(b"")
            for number, text.value in enumerate((b"one", b"two", b"three")):
                yield iter((number, text))

        create_table("lines", "n int, word text")
        lazy_list = with_methods(list, __iter__=lambda self: fill([0, ""], (0, 1)), __len__=lambda self: 3)
        for what, rows in {"a list": fill([0, ""], (0, 1)), "a dict": fill({}, ("n", "word")), "a value": fill_text(),
                           "a list that is filled while it is read": lazy_list()}.items():
            with self.subTest(what):
                psql("TRUNCATE lines")
                self.cursor.executemany("INSERT INTO lines VALUES (:n, :word)", rows)
                self.assertEqual(psql("SELECT * FROM lines"), "0|one\n1|two\n2|three")

    def test_a_length_of_its_own(self):
        """Either the error of the program's own method arrives or the driver's, and nothing has run."""
        create_table("things", "n int, name text")
        insert = "INSERT INTO things VALUES (:n, :name)"
        unloaded = {base: with_methods(base, __len__=raise_not_loaded) for base in (list, tuple, dict)}
        execute, executemany, callproc = self.cursor.execute, self.cursor.executemany, self.cursor.callproc
        for run, values, error in (
                (executemany, unloaded[list]([(2, "two")]), NotLoaded),
                (executemany, unloaded[tuple]([(2, "two")]), NotLoaded),
                (executemany, [(1, "one"), unloaded[list]([2, "two"])], NotLoaded),
                (execute, unloaded[list]([2, "two"]), NotLoaded),
                (execute, unloaded[dict](n=2, name="two"), NotLoaded),
                (execute, with_methods(tuple, __len__=lambda self: 3)((2, "two")), postgresql.Error),
                (execute, with_methods(tuple, __len__=lambda self: 2)((2,)), RuntimeError),
                (execute, with_methods(list, __len__=lambda self: 1 << 60)([2, "two"]), postgresql.Error),
                (executemany, with_methods(list, __len__=lambda self: 1 << 60)([(2, "two")]), RuntimeError),
                (executemany, with_methods(dict, __len__=lambda self: 2)({1: (2, "two")}), RuntimeError)):
            with self.subTest(run.__name__, values=type(values), error=error), self.assertRaises(error):
                run(insert, values)
        for values, error in (unloaded[tuple]((1,)), NotLoaded), (with_methods(tuple, __len__=lambda self: 2)((1,)), RuntimeError):
            with self.assertRaises(error):
                callproc("abs", values)
        self.assertEqual(psql("SELECT count(*) FROM things"), "0")

    def test_endless_values(self):
        with self.assertRaisesRegex(postgresql.OperationalError, "^incorrect number of parameter values"):
            self.cursor.execute("SELECT CAST(:a AS int)", iter(int, 1))


class CursorTest(DatabaseTest):
    """Code that uses the very cursor whose values are being read."""

    def test_a_select_for_each_row(self):
        create_table("target", "n int")

        def read_rows():
            for n in range(1, 6):
                row = self.cursor.execute("SELECT CAST(:n AS int) * 10 AS tenfold", (n,)).fetchone()
                self.assertEqual(self.cursor.description[0].name, "tenfold")
                yield row

        self.cursor.executemany("INSERT INTO target VALUES (:n)", read_rows())
        self.assertEqual((self.cursor.rowcount, self.cursor.description), (5, None))
        with self.assertRaisesRegex(postgresql.ProgrammingError, "^the cursor does not return rows$"):
            self.cursor.fetchall()
        self.assertEqual(psql("SELECT sum(n) FROM target"), "150")

    def test_code_that_ends_the_cursor(self):
        named = self.connection.cursor("once")
        for cursor, action, error, message in (
                (self.connection.cursor(), lambda cursor: cursor.close(), postgresql.InterfaceError, "^the cursor already closed$"),
                (named, lambda cursor: cursor.execute("SELECT 1"), postgresql.ProgrammingError, "^named cursor can not be"),
                (self.connection.cursor(), lambda _: self.connection.close(), postgresql.InterfaceError, "closed$")):
            for run, arguments in (cursor.execute, ("SELECT CAST(:n AS int)",)), (cursor.callproc, ("abs",)):
                def values():
                    try:
                        action(cursor)
                    except postgresql.Error:  # In the second round.
                        pass
                    yield 1

                with self.subTest(message, run=run.__name__), self.assertRaisesRegex(error, message):
                    run(*arguments, values())

    def test_code_that_declares_other_types(self):
        def values():
            self.cursor.setinputsizes(*declared)
            yield "-5"

        for declared in (), (postgresql.numeric, str):
            for run, arguments in (self.cursor.execute, ("SELECT abs(:n)",)), (self.cursor.callproc, ("abs",)):
                with self.subTest(run.__name__, declared=declared):
                    self.cursor.setinputsizes(int)
                    run(*arguments, values())
                    self.assertEqual(self.cursor.fetchone(), (5,))

    def test_moments_of_a_class_of_its_own(self):
        def moment(**methods):
            return with_methods(datetime.datetime, **methods)(2024, 1, 1, tzinfo=datetime.timezone.utc)

        for value, error in ((moment(utcoffset=lambda self: 3600), TypeError),
                             (moment(utcoffset=lambda self: datetime.timedelta(days=400)), ValueError),
                             (moment(__eq__=lambda self, other: raise_not_loaded(self)), NotLoaded),
                             (with_methods(datetime.datetime, astimezone=lambda self: 5)(2024, 1, 1, fold=1), TypeError)):
            with self.subTest(value), self.assertRaises(error):
                self.cursor.execute("SELECT CAST(:moment AS timestamptz)", (value,))


class CollectorTest(DatabaseTest):
    def test_cycles_are_collected(self):
        """A connection is closed when nobody can reach it, whatever refers to whom."""
        def declare(cursor):
            class Price(float):
                def store(self):
                    return cursor

            cursor.setinputsizes(Price)

        def own(make, member):
            def tie(cursor):
                class Corner(postgresql.point):
                    pass

                corner = Corner(1, 2)
                corner.owner = make(corner)
                corner.cursor = cursor
                setattr(corner.owner, member, corner)

            return tie

        def put_into_row(cursor):
            row = cursor.execute("SELECT path '((1,2),(3,4))'").fetchone()
            row[0].points.append([row, cursor])

        for what, tie in {"setinputsizes": declare, "lseg": own(lambda end: postgresql.lseg(end, end), "start"),
                          "path": own(lambda corner: postgresql.path([corner]), "points"),
                          "circle": own(lambda center: postgresql.circle(center, 1), "center"),
                          "vector": own(lambda _: postgresql.vector([1]), "value"), "a fetched row": put_into_row}.items():
            with self.subTest(what):
                class Connection(type(self.connection)):
                    pass

                connection = Connection(self.connection.connectstring)
                tie(connection.cursor())
                connection = weakref.ref(connection)
                gc.collect()
                self.assertIsNone(connection())

    def test_the_collector_comes_at_any_moment(self):
        """With its lowest threshold it comes whenever an object is made, and runs the finalizers of the program."""
        run_program("""
import gc

class Report:
    def __init__(self, connection):
        self.cursor, self.connection = connection.cursor(), connection
        self.myself = self

    def __del__(self):
        try:
            self.cursor.execute("SELECT 1").fetchall()
            self.cursor.close()
            self.connection.close()
        except postgresql.Error:
            pass

columns = ", ".join("%d AS column%d" % (n, n) for n in range(40))
for action in ("connection.close()", "cursor.close()", "cursor.description", "cursor.fetchall()", "cursor.execute('SELECT 1')",
               "connection.cursor().execute('SELECT :a::int', [1])", "del cursor, connection") * 5:
    connection = connect()
    gc.disable()
    cursor = connection.cursor().execute("SELECT %s, ARRAY[1] FROM generate_series(1, 3)" % columns)
    for _ in range(5):
        Report(connection).cursor.execute("SELECT " + columns)
    gc.enable()
    gc.set_threshold(1)
    try:
        exec(action)
    except postgresql.Error:
        pass
    gc.set_threshold(700)
""", PYTHONMALLOC="debug")

    def test_values_that_are_replaced_while_they_are_read(self):
        run_program("""
import datetime

class Elements(list):
    def __iter__(self):
        value.value = None
        return iter([1.0, 2.0])

class Element:
    def __float__(self):
        value.value = None
        return 1.0

class Name(str):
    def __str__(self):
        value.value = None
        return "1"

class End(postgresql.point):
    def __repr__(self):
        for member in members:
            setattr(value, member, None)
        return "an end"

cursor = connect().cursor()
for value, members, new in (
        (postgresql.vector([1.0]), ["value"], lambda: Elements([1.0] * 10)),
        (postgresql.vector([1.0]), ["value"], lambda: [Element(), Element()]),
        (postgresql.sparsevec(3, 1, {1: 1.0}), ["value"], lambda: {Name(i): Element() for i in range(9)}),
        (postgresql.lseg(1, 2, 3, 4), ["start", "end"], lambda: End(1, 2)),
        (postgresql.box(1, 2, 3, 4), ["upperright", "lowerleft"], lambda: End(1, 2)),
        (postgresql.circle(1, 2, 3), ["center"], lambda: End(1, 2)),
        (postgresql.path([postgresql.point(1, 2)]), ["points"], lambda: [End(1, 2), End(1, 2)])):
    for use in type(value), str, repr, lambda value: cursor.execute("SELECT CAST(:v AS text)", (value,)):
        for member in members:
            setattr(value, member, new())
        try:
            use(value)
        except (postgresql.Error, RuntimeError, TypeError):
            pass
""", PYTHONMALLOC="debug")

    def test_values_in_each_other(self):
        run_program("""
for value, member in (postgresql.lseg(1, 2, 3, 4), "start"), (postgresql.numeric(1), "digits"):
    inner = value
    for _ in range(300000):
        outer = type(value)(value)
        setattr(outer, member, inner)
        inner = outer
    del inner, outer
""")


class EndTest(unittest.TestCase):
    def test_the_end_of_a_program_whose_threads_read(self):
        """Python ends its threads where they ask for its lock, also one that holds a connection, and runs finalizers after that."""
        for _ in range(3):
            run_program("""
import types

class Store:
    def __init__(self):
        self.connection = connect()

    def __del__(self):
        self.connection.close()

module = sys.modules["stores"] = types.ModuleType("stores")  # Python empties the modules when it ends.
module.all = [Store() for _ in range(8)]
for store in module.all:
    sql = "SELECT n, repeat('x', 50) FROM (SELECT pg_sleep(0.5)) AS wait, generate_series(1, 100000) AS n"
    threading.Thread(target=store.connection.cursor().execute, args=(sql,), daemon=True).start()
del store
time.sleep(0.3)
sys.setswitchinterval(5)  # The main thread is busy when the rows arrive.
end = time.time() + 1
while time.time() < end:
    pass
""")


if __name__ == "__main__":
    unittest.main()
