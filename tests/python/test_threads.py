import asyncio
import os
import signal
import sys
import threading
import time
import unittest

import postgresql
from database import NO_THREADS, DatabaseTest, connect, create_table, psql, run_program

PATIENCE = 60  # Seconds after which a thread counts as stuck.


class ThreadTest(DatabaseTest):
    def run_threads(self, *targets):
        """Runs the functions side by side and returns their results."""
        results = [None] * len(targets)

        def run(index, target):
            try:
                results[index] = target()
            except Exception as error:
                results[index] = error

        threads = [threading.Thread(target=run, args=item, daemon=True) for item in enumerate(targets)]
        for thread in threads:
            thread.start()
        for thread in threads:
            thread.join(PATIENCE)
            self.assertFalse(thread.is_alive(), "a thread is stuck")
        return results

    def test_queries_run_side_by_side(self):
        cursors = [self.connect().cursor() for _ in range(6)]
        times = self.run_threads(*[lambda cursor=cursor: cursor.execute(
            "SELECT clock_timestamp(), pg_sleep(2)::text, clock_timestamp()").fetchone() for cursor in cursors])
        self.assertLess(max(begin for begin, _, _ in times), min(end for _, _, end in times))

    def test_one_connection_for_all_threads(self):
        def work(number):
            cursor = self.connection.cursor()
            for length in range(200):
                row = cursor.execute("SELECT CAST(:n AS int), repeat('x', :length)", (number, length)).fetchone()
                self.assertEqual(row, (number, "x" * length))
            return number

        self.assertEqual(self.run_threads(*[lambda n=n: work(n) for n in range(6)]), list(range(6)))

    def test_waiting_for_the_row_of_another_thread(self):
        create_table("accounts", "id int, balance int")
        psql("INSERT INTO accounts VALUES (1, 0)")
        statement = "UPDATE accounts SET balance = balance + 1 WHERE id = 1"
        first, second = self.connect(Autocommit=False), self.connect()
        first.cursor().execute(statement)

        def commit_when_the_other_waits():
            while psql("SELECT count(*) FROM pg_stat_activity WHERE wait_event_type = 'Lock'") == "0":
                pass
            first.commit()

        self.assertEqual(self.run_threads(commit_when_the_other_waits, lambda: second.cursor().execute(statement).rowcount),
                         [None, 1])
        self.assertEqual(psql("SELECT balance FROM accounts"), "2")

    def test_closing_under_a_running_query(self):
        for _ in range(5):
            connection = connect()
            cursor = connection.cursor()
            finished = threading.Event()  # a busy machine may see nothing of the sleep

            def close():
                while not finished.is_set() and psql("SELECT count(*) FROM pg_stat_activity WHERE wait_event = 'PgSleep'") == "0":
                    pass
                connection.close()

            def ask():
                try:
                    return cursor.execute("SELECT pg_sleep(0.2)::text, 42").fetchall()
                finally:
                    finished.set()

            _, answer = self.run_threads(close, ask)
            self.assertTrue(answer == [("", 42)] or isinstance(answer, postgresql.Error), answer)

    def test_signals_during_a_wait(self):
        calls = []
        self.addCleanup(signal.signal, signal.SIGALRM, signal.signal(signal.SIGALRM, lambda *_: calls.append(1)))
        self.addCleanup(signal.setitimer, signal.ITIMER_REAL, 0)
        signal.setitimer(signal.ITIMER_REAL, 0.005, 0.005)
        self.assertEqual(self.cursor.execute("SELECT pg_sleep(1)::text, 42").fetchall(), [("", 42)])
        rows = self.cursor.execute("SELECT repeat('x', 1000) FROM generate_series(1, 50000)").fetchall()
        connect().close()
        signal.setitimer(signal.ITIMER_REAL, 0)
        self.assertEqual(len(rows), 50000)
        self.assertTrue(calls)

    def test_ctrl_c_ends_the_statement(self):
        for autocommit in True, False:
            self.connection.autocommit = autocommit
            interrupt = threading.Timer(0.3, os.kill, (os.getpid(), signal.SIGINT))
            start = time.monotonic()
            with self.assertRaises(KeyboardInterrupt):
                interrupt.start()
                self.cursor.execute("SELECT pg_sleep(20)")
            self.assertLess(time.monotonic() - start, 10)
            self.connection.rollback()
            self.assertEqual(self.fetch("SELECT 42"), 42)


    def test_a_handler_of_the_program_learns_of_ctrl_c_once(self):
        """Also the one of asyncio, which hears of each signal at once: otherwise "once ends in good order, twice at once" ends
        at once."""
        def wait_for_the_server():
            self.cursor.execute("SELECT pg_sleep(1)")

        def wait_for_another_thread():
            other = threading.Thread(target=wait_for_the_server)
            other.start()
            time.sleep(0.1)
            self.cursor.execute("SELECT 1")
            other.join()

        async def count_interrupts(wait):
            calls = []
            asyncio.get_running_loop().add_signal_handler(signal.SIGINT, calls.append, None)
            interrupt = threading.Timer(0.3, os.kill, (os.getpid(), signal.SIGINT))
            interrupt.start()
            wait()
            await asyncio.sleep(0.1)
            return len(calls)

        for wait in wait_for_the_server, wait_for_another_thread:
            with self.subTest(wait.__name__):
                self.assertEqual(asyncio.run(count_interrupts(wait)), 1)


class ProcessTest(unittest.TestCase):
    def test_the_interpreter_ends_while_a_thread_waits(self):
        run_program("""
cursor = connect().cursor()
threading.Thread(target=cursor.execute, args=("SELECT pg_sleep(1)",), daemon=True).start()
time.sleep(0.3)
""")

    def test_ctrl_c_in_a_child_that_a_thread_has_forked(self):
        self.assertEqual(run_program("""
import signal

def child():
    signal.signal(signal.SIGINT, signal.default_int_handler)
    cursor = connect().cursor()
    start = time.monotonic()
    try:
        threading.Timer(0.3, os.kill, (os.getpid(), signal.SIGINT)).start()
        cursor.execute("SELECT pg_sleep(20)")
    except KeyboardInterrupt:
        os.write(1, b"in time" if time.monotonic() - start < 10 else b"too late")
    os._exit(0)

def work():
    connect().close()
    process = os.fork()
    if process == 0:
        child()
    os.waitpid(process, 0)

thread = threading.Thread(target=work)
thread.start()
thread.join()
"""), "in time")

    def test_the_first_generators_of_two_threads(self):
        """Whatever Python reads from a disk for one of them, the other one can run meanwhile."""
        self.assertEqual(run_program("""
def work():
    os.write(1, b"%d " % connect().cursor().execute("SELECT :a::int", (number for number in (5,))).fetchone())

class Disk:
    def find_spec(self, name, path, target=None):
        threads.pop().start()
        time.sleep(0.1)

sys.modules.pop("collections.abc", None)
sys.meta_path.insert(0, Disk())
threads = [threading.Thread(target=work) for _ in range(2)]
first = threads.pop()
first.start()
first.join()
"""), "5 5 ")

    @unittest.skipIf(sys.version_info < (3, 13), "older versions have another module for it")
    def test_a_second_interpreter(self):
        """As web servers have one for each program."""
        self.assertEqual(run_program("""
import _interpreters
import signal
work = '''if True:
    import decimal
    number, price = connect().cursor().execute("SELECT :a::int, 1.5", (number for number in (5,))).fetchone()
    print(number, price == decimal.Decimal("1.5"), int(price))
'''
for _ in range(2):
    other = _interpreters.create("legacy")
    print(_interpreters.run_string(other, "import sys; sys.path[:] = %r; from database import connect\\n%s" % (sys.path, work)))
    _interpreters.destroy(other)
    exec(work)
signal.signal(signal.SIGINT, signal.default_int_handler)
start = time.monotonic()
try:
    threading.Timer(0.3, os.kill, (os.getpid(), signal.SIGINT)).start()
    connect().cursor().execute("SELECT pg_sleep(20)")
except KeyboardInterrupt:
    print(time.monotonic() - start < 10)
"""), "5 True 1\nNone\n5 True 1\n" * 2 + "True\n")

    def test_signals_are_for_the_threads_of_the_program(self):
        """One that it blocks waits until it unblocks it, although the pool has threads of its own."""
        self.assertEqual(run_program("""
import signal
postgresql.connection_pool.enabled = True
connect().close()
signal.signal(signal.SIGTERM, lambda *_: print("the end"))
signal.pthread_sigmask(signal.SIG_BLOCK, {signal.SIGTERM})
for step in 1, 2:
    print(connect(Server="localhost", Schema="public").cursor().execute("SELECT :n::int", (step,)).fetchone()[0], flush=True)
    os.kill(os.getpid(), signal.SIGTERM)
    time.sleep(0.1)
print(len(os.listdir("/proc/self/task")) > 1)
signal.pthread_sigmask(signal.SIG_UNBLOCK, {signal.SIGTERM})
"""), "1\n2\nTrue\nthe end\n")

    def test_another_thread_reads_the_clock(self):
        """The C library has no name for the time zone meanwhile. Log files make all programs do that."""
        self.assertEqual(run_program("""
import itertools
ends = threading.Event()

def read_clock():
    while not ends.is_set():
        list(map(time.localtime, range(1000)))

thread = threading.Thread(target=read_clock)
thread.start()
cursor = connect().cursor()
cursor.execute("CREATE TEMP TABLE clocks (a int)")
rows = list(itertools.product((1, "1"), repeat=10))  # All of other types.
for number in range(20):
    cursor.executemany("DELETE FROM clocks WHERE a IN (0%s) -- %d" % (", ?" * 10, number), rows)
ends.set()
thread.join()
print("fine")
"""), "fine\n")

    @unittest.skipIf("LD_PRELOAD" in os.environ, "the sanitizer's own allocator may be locked in a forked child")
    def test_children_read_the_clock(self):
        """They are forked while other threads send dates, write to a log and look for hosts."""
        self.assertEqual(run_program("""
import datetime, logging, signal
ends = threading.Event()

class Log:  # Python's own files have locks that a child inherits.
    def write(self, text):
        pass

logging.basicConfig(stream=Log(), format="%(asctime)s")

def work(server):
    cursor = connect(Server=server).cursor()
    while not ends.is_set():
        cursor.execute("SELECT " + ", ".join(["CAST(? AS timestamptz)"] * 300), [datetime.datetime(2024, 1, 1)] * 300)
        connect(Server="localhost").close()
        logging.warning("still here")

threads = [threading.Thread(target=work, args=(server,)) for server in ("localhost", "127.0.0.1", "localhost")]
for thread in threads:
    thread.start()
ended = []
for _ in range(30):
    child = os.fork()
    if child == 0:
        signal.alarm(20)
        logging.warning("a child")
        connect(Server="localhost").cursor().execute("SELECT CAST(? AS timestamptz)", (datetime.datetime(2024, 1, 1),))
        os._exit(0)
    ended.append(os.waitpid(child, 0)[1])
ends.set()
print(set(ended))
"""), "{0}\n")

    def test_open_connections_at_the_end(self):
        run_program("""
postgresql.connection_pool.enabled = True
connections = [connect(Autocommit=False) for _ in range(3)]
cursors = [connection.cursor().execute("SELECT 1") for connection in connections]
connections.pop().close()
connections.append(connections)  # A cycle that only the end of the interpreter breaks.
""")

    def test_a_forked_child_leaves_the_session_alone(self):
        self.assertEqual(run_program("""
connection = connect()
cursor = connection.cursor().execute("SELECT 1")
child = os.fork()
if child == 0:
    for use in cursor.fetchone, connection.cursor, connection.cursor, connection.close, connection.close, cursor.close:
        try:
            use()
        except postgresql.Error as error:
            print(error, flush=True)
    del cursor, connection, use
    sys.exit()
status = os.waitpid(child, 0)[1]
print(status, cursor.execute("SELECT 42").fetchone())
"""), "The connection belongs to the parent process\nconnection is closed\n0 (42,)\n")

    def test_all_descriptors_are_closed(self):
        """As daemons do. The numbers of the connections go to others, whom nobody may disturb."""
        for forks in True, False:
            for pooled in True, False:
                with self.subTest(forks=forks, pooled=pooled):
                    self.assertEqual(run_program("""
import socket
forks, postgresql.connection_pool.enabled = %r
connection, idle = connect(), connect()
idle.close()
if forks and os.fork() > 0:
    os.wait()
    print(connection.cursor().execute("SELECT 42").fetchone())
    sys.exit()
os.dup2(1, 200)
os.closerange(0, 200)
pairs = [socket.socketpair() for _ in range(10)]
for pair in pairs:
    pair[0].send(b"theirs")
    pair[1].send(b"theirs")
try:
    connection.cursor().execute("SELECT 42")
except postgresql.OperationalError:
    connection = connect()
for pair in pairs:
    pair[0].send(b"!")
    pair[1].send(b"!")
    assert pair[0].recv(10) + pair[1].recv(10) == b"theirs!theirs!"
os.write(200, b"%%d " %% connection.cursor().execute("SELECT 43").fetchone())
os._exit(0)
""" % ((forks, pooled),)), "43 (42,)\n" if forks else "43 ")

    def test_no_more_threads_may_be_made(self):
        """As in some containers."""
        self.assertEqual(run_program(NO_THREADS + """
for postgresql.connection_pool.enabled in False, True:
    print(connect(Server="localhost").cursor().execute("SELECT 42").fetchone(), flush=True)
os._exit(0)
"""), "(42,)\n" * 2)


if __name__ == "__main__":
    unittest.main()
