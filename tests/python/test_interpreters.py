"""Several programs in one process, each in an interpreter of its own, as some web servers run them."""
import unittest

from database import run_bare_program

SERVER = """
import sys

if sys.version_info >= (3, 13):
    import _interpreters as interpreters
    options = {"config": "legacy"}  # With one lock for all, as web servers have it.
else:
    import _xxsubinterpreters as interpreters
    options = {"isolated": False}

def run(program, code):
    error = interpreters.run_string(program, code)  # Older versions raise it.
    if error:
        raise RuntimeError(error)

def start():
    program = interpreters.create(**options)
    run(program, "import sys; sys.path[:] = %r" % sys.path)
    run(program, PROGRAM)
    return program

end = interpreters.destroy
PROGRAM = '''
from datetime import date, datetime, time, timezone
import postgresql
from database import connect

connection = connect()

def work():
    cursor = connection.cursor()
    values = date(2024, 1, 2), time(3, 4), datetime(2024, 1, 2, 3, 4), datetime(2024, 1, 2, 3, 4, tzinfo=timezone.utc), b"bytes"
    cursor.executemany("SELECT ?, ?, ?, ?, ?", (iter(values) for _ in range(2)))
    assert cursor.execute("SELECT ?, ?, ?, ?, ?", values).fetchall() == [values]
    cursor.execute("SELECT ?::numeric, ?::point", (-postgresql.Infinity, postgresql.point(1, 2)))
    assert [str(value) for value in cursor.fetchone()] == ["-Infinity", "(1,2)"]
    cursor.addtypecast(postgresql.DATETIME, str)
    assert cursor.execute("SELECT date '2024-01-02' AS day").fetchall() == [("2024-01-02",)]
    for wrong, error in ("SELECT 1 / 0", postgresql.OperationalError), ("", postgresql.ProgrammingError):
        try:
            cursor.execute(wrong)
        except error:
            continue
        assert False

work()
'''
"""


class InterpretersTest(unittest.TestCase):
    def run_server(self, code):
        run_bare_program(SERVER + code, PYTHONMALLOC="debug")  # What is used after its interpreter has ended is found.

    def test_some_are_reloaded(self):
        self.run_server("""
first, second = start(), start()
end(first)
end(start())
run(second, "work()")
exec(PROGRAM)
third = start()
run(second, "connection.close()")
end(second)
run(third, "work()")
run(third, "del sys.modules['postgresql']; import postgresql; work()")
work()
end(third)
work()
""")

    def test_the_process_ends_while_they_are_connected(self):
        for beside in "", "exec(PROGRAM)", "exec(PROGRAM); connection.close()":
            with self.subTest(beside):
                self.run_server("programs = start(), start()\n" + beside)

    def test_nothing_of_one_reaches_another(self):
        self.run_server("""
first, second = start(), start()
run(first, '''
postgresql.Error.mark = "of the first"
postgresql.connection_pool.enabled = True
postgresql.connection_pool.min_size = 1
for _ in range(2):
    session = connect(UserId="login_trust")
    is_pooled = session.pooled
    session.close()
assert is_pooled
''')
run(second, '''
assert not hasattr(postgresql.Error, "mark")
assert (postgresql.connection_pool.enabled, postgresql.connection_pool.min_size) == (False, 0)
postgresql.connection_pool.enabled = True
postgresql.connection_pool.min_size = 1
assert not connect(UserId="login_trust").pooled
''')
end(first)
end(second)
import time
from database import psql
limit = time.time() + 20
while psql("SELECT count(*) FROM pg_stat_activity WHERE usename = 'login_trust'") != "0":
    assert time.time() < limit, "their sessions stay open"
""")


if __name__ == "__main__":
    unittest.main()
