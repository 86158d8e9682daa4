import os
import unittest

from database import run_program

RESIDENT = """
def resident():
    with open("/proc/self/statm") as file:
        return int(file.read().split()[1]) * os.sysconf("SC_PAGESIZE") >> 20  # in megabytes

cursor = connect().cursor()
cursor.execute("SELECT 1").fetchall()
cursor.execute("CREATE TEMP TABLE stored (a text)")
before = resident()
"""


@unittest.skipIf("asan" in os.environ.get("LD_PRELOAD", ""), "the sanitizer keeps freed memory, and needs a lot of it")
class MemoryTest(unittest.TestCase):
    """What a large result has taken goes back to the system, what a batch has taken serves the next one, and what is too large
    for the process is told."""

    def measure(self, program):
        return int(run_program(RESIDENT + program + "print(resident() - before)"))

    def test_results(self):
        self.assertLess(self.measure("""
for _ in range(6):
    rows = cursor.execute("SELECT repeat('x', 10000) || i FROM generate_series(1, 10000) i").fetchall()
    assert len(rows) == 10000
    del rows
cursor.execute("SELECT 1").fetchall()
import resource
assert resource.getrusage(resource.RUSAGE_SELF).ru_maxrss >> 10 > before + 150
"""), 40)

    def test_results_while_another_thread_waits(self):
        self.assertLess(self.measure("""
cursor.execute("SELECT pg_advisory_lock(1)")
threading.Thread(target=connect().cursor().execute, args=["SELECT pg_advisory_lock(1)"], daemon=True).start()
time.sleep(0.5)
cursor.execute("SELECT i, i FROM generate_series(1, 2000000) i")
assert resident() - before > 100
cursor.execute("SELECT 1")
"""), 60)

    def test_results_of_many_threads(self):
        self.assertLess(self.measure("""
import concurrent.futures
one, all_there = threading.Lock(), threading.Barrier(16)
def read(_):
    all_there.wait()
    with one:
        connect().cursor().execute("SELECT repeat('x', 3000), repeat('x', 3000) FROM generate_series(1, 5000)").fetchall()
threads = concurrent.futures.ThreadPoolExecutor(16)
list(threads.map(read, range(16)))
"""), 120)

    def test_batches(self):
        self.assertLess(self.measure("""
for _ in range(4):
    cursor.executemany("INSERT INTO stored VALUES (:a)", [("x" * 1000,)] * 100000)
assert cursor.rowcount == 100000
"""), 150)

    def test_too_large_values(self):
        self.assertEqual(run_program("""
import resource
cursor = connect().cursor()
cursor.execute("SELECT 1")
with open("/proc/self/statm") as file:
    size = int(file.read().split()[0]) * os.sysconf("SC_PAGESIZE")
resource.setrlimit(resource.RLIMIT_AS, (size + (64 << 20), resource.RLIM_INFINITY))
for statement, values in ("SELECT length(:a)", ["x" * (40 << 20)]), ("SELECT repeat('x', 100 << 20)", ()), ("SELECT 1", ()):
    try:
        cursor.execute(statement, values)
    except (MemoryError, postgresql.Error) as error:
        print(repr(error))
"""), "MemoryError()\nMemoryError()\nInterfaceError('connection is closed')\n")


if __name__ == "__main__":
    unittest.main()
