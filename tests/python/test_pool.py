import os
import signal
import socket
import threading
import time
import unittest

import postgresql
from database import DatabaseTest, connect, psql, run_bare_program, run_program
from postgresql import connection_pool


def session(connection):
    """The server's number for the session."""
    return connection.cursor().execute("SELECT pg_backend_pid()").fetchone()[0]


class SettingsTest(unittest.TestCase):
    def test_defaults(self):
        for pool, number in (connection_pool, 0), (connection_pool[50], 50), (connection_pool[-1], -1):
            self.assertEqual((pool.id, pool.min_size, pool.max_size, pool.lifetime, pool.validate), (number, 0, 100, 0, False))
        self.assertIs(connection_pool.enabled, False)

    def test_each_pool_has_its_own(self):
        connection_pool[51].max_size = 10
        self.assertEqual([connection_pool[51].max_size, connection_pool[52].max_size, connection_pool.max_size], [10, 100, 100])
        self.assertEqual([pool.id for pool in connection_pool if 50 < pool.id < 53], [51, 52])
        self.assertIn("max_connections = 10,", repr(connection_pool[51]))
        self.assertIn("enabled=False, size = 0, max_connections = 100, lifetime = 0, validate = False", repr(connection_pool))

    def test_what_they_refuse(self):
        pool = connection_pool[53]
        for name, value, error, message in (
                ("min_size", -1, postgresql.OperationalError, "Invalid pool size"),
                ("max_size", -1, postgresql.OperationalError, "Invalid value"),
                ("max_size", 2 ** 70, postgresql.OperationalError, "Invalid value"),
                ("lifetime", -1, postgresql.OperationalError, "Invalid connection lifetime"),
                ("max_size", "10", postgresql.ProgrammingError, "invalid param type"),
                ("max_size", True, postgresql.ProgrammingError, "invalid param type"),
                ("validate", 1, postgresql.ProgrammingError, "invalid param type")):
            with self.subTest(name, value=value):
                before = getattr(pool, name)
                with self.assertRaisesRegex(error, message):
                    setattr(pool, name, value)
                self.assertEqual(getattr(pool, name), before)
        with self.assertRaisesRegex(postgresql.ProgrammingError, "invalid param type"):
            connection_pool.enabled = 1
        with self.assertRaisesRegex(postgresql.ProgrammingError, "invalid param type"):
            del pool.max_size


class PoolTest(DatabaseTest):
    next_id = 1000

    def setUp(self):
        connection_pool.enabled = True
        self.addCleanup(setattr, connection_pool, "enabled", False)
        PoolTest.next_id += 1
        self.pool = connection_pool[PoolTest.next_id]  # No test finds the sessions of another.

    def connect(self, **parameters):
        return super().connect(**dict(dict(PoolId=self.pool.id), **parameters))

    def reuse(self, **parameters):
        """Closes a connection and opens it again. Tells whether the session is the same."""
        connection = self.connect(**parameters)
        before = connection.id, session(connection)
        connection.close()
        again = self.connect(**parameters)
        self.assertEqual((again.id, session(again)) == before, again.pooled)
        return again.pooled

    def test_the_same_session_comes_back(self):
        connection = self.connect()
        self.assertIs(connection.pooled, False)
        self.assertEqual(connection.pool_id, self.pool.id)
        connection.close()
        self.assertTrue(self.reuse())

    def test_connections_that_are_not_shared(self):
        self.assertFalse(self.reuse(DisablePooling=True))
        self.connect().close()
        self.assertFalse(self.connect(DisablePooling=True).pooled)
        self.assertFalse(self.connect(TimeKind="UTC").pooled)
        self.assertFalse(self.connect(PoolId=self.pool.id + 500000).pooled)
        self.assertTrue(self.connect().pooled)
        connection_pool.enabled = False
        self.assertFalse(self.reuse())

    def test_a_failed_login_leaves_nothing_behind(self):
        for _ in range(2):
            with self.assertRaises(postgresql.OperationalError):
                self.connect(Password="wrong")

    def test_changed_settings_lead_to_another_pool(self):
        for name, value in ("min_size", 1), ("max_size", 10), ("lifetime", 100000), ("validate", True):
            with self.subTest(name):
                self.connect().close()
                setattr(self.pool, name, value)
                self.assertFalse(self.connect().pooled)

    def test_max_size_limits_what_is_kept(self):
        for size in 2, 0:
            self.pool.max_size = size
            connections = [self.connect() for _ in range(4)]
            for connection in connections:
                connection.close()
            self.assertEqual([self.connect().pooled for _ in range(4)].count(True), size)

    def test_lifetime_is_in_milliseconds(self):
        for lifetime, is_kept in (60000, True), (100, False):
            self.pool.lifetime = lifetime
            connection = self.connect()
            time.sleep(0.2)
            connection.close()
            self.assertIs(self.connect().pooled, is_kept)

    def test_what_one_user_does_is_no_matter_for_the_next(self):
        psql("DROP TABLE IF EXISTS pool_table; CREATE TABLE pool_table (id int); DROP ROLE IF EXISTS pool_role; CREATE ROLE pool_role")
        count = "SELECT count(*) FROM "
        for begin, action, question, answer in (
                (False, "INSERT INTO pool_table VALUES (1)", count + "pool_table", 0),
                (True, "BEGIN READ ONLY", "SHOW transaction_read_only", "off"),
                (True, "SET ROLE pool_role", "SELECT current_user::text", os.environ["PGUSER"]),
                (True, "SET search_path = pg_catalog", "SHOW search_path", '"$user", public'),
                (True, "SET client_encoding = LATIN1", "SHOW client_encoding", "UTF8"),
                (True, "SET datestyle = German", "SELECT date '2024-02-01'::text", "2024-02-01"),
                (True, "CREATE TEMP TABLE pool_temporary (id int)", "SELECT to_regclass('pool_temporary')::text", None),
                (True, "CREATE TEMP TABLE pool_table AS SELECT text 'x' AS id", "SELECT sum(length(id::text)) FROM pool_table", None),
                (True, "LISTEN pool_channel", count + "pg_listening_channels()", 0),
                (True, "SELECT pg_advisory_lock(1)::text", count + "pg_locks WHERE locktype = 'advisory'", 0),
                (True, "DECLARE c CURSOR WITH HOLD FOR SELECT 1", count + "pg_cursors WHERE name = 'c'", 0)):
            with self.subTest(action):
                connection = self.connect()
                connection.autocommit = begin
                connection.addtypecast(["to_regclass", "count", "current_user"], bytes)
                connection.cursor().execute(action)
                connection.cursor().execute(question)
                before = connection.id
                connection.close()
                again = self.connect()
                self.assertEqual((again.id, again.autocommit), (before, True))
                self.assertEqual(again.cursor().execute(question).fetchall(), [(answer,)])
                again.close()

    def test_a_failed_transaction_does_not_come_back(self):
        connection = self.connect(Autocommit=False)
        cursor = connection.cursor()
        cursor.execute("SELECT 1")
        with self.assertRaises(postgresql.OperationalError):
            cursor.execute("SELECT 1 / 0")
        connection.close()
        again = self.connect(Autocommit=False)
        self.assertTrue(again.pooled)
        self.assertEqual(again.cursor().execute("SELECT 42").fetchall(), [(42,)])

    def test_a_closed_connection_does_not_reach_the_next_user(self):
        connection = self.connect()
        cursor = connection.cursor().execute("SELECT 1")
        connection.close()
        again = self.connect()
        with self.assertRaises(postgresql.InterfaceError):
            cursor.execute("SELECT 2")
        del cursor, connection
        self.assertTrue(again.pooled)
        self.assertEqual(again.cursor().execute("SELECT 42").fetchall(), [(42,)])

    def test_a_session_that_the_server_has_ended(self):
        for validate in False, True:
            self.pool.validate = validate
            connection = self.connect()
            process = session(connection)
            connection.close()
            psql("SELECT pg_terminate_backend(%d, 5000)" % process)
            again = self.connect()
            self.assertFalse(again.pooled)
            psql("SELECT pg_terminate_backend(%d, 5000)" % session(again))
            again.close()  # Lost in use: it is not kept either.
            self.assertFalse(self.connect().pooled)

    def test_others_have_its_locks_when_it_is_closed(self):
        psql("DROP TABLE IF EXISTS pool_seats; CREATE TABLE pool_seats AS SELECT 1 AS id")
        other = self.connect(Autocommit=False, DisablePooling=True)
        for _ in range(200):
            connection = self.connect(Autocommit=False)
            connection.cursor().execute("SELECT * FROM pool_seats FOR UPDATE")
            connection.close()
            other.cursor().execute("SELECT * FROM pool_seats FOR UPDATE NOWAIT")
            other.rollback()

    def test_closing_does_not_wait_long_for_the_server(self):
        connection = self.connect(Autocommit=False)
        process = session(connection)
        os.kill(process, signal.SIGSTOP)
        try:
            began = time.monotonic()
            connection.close()
            self.assertLess(time.monotonic() - began, 3)
        finally:
            os.kill(process, signal.SIGCONT)
        connection = self.connect(Autocommit=False)
        self.assertEqual(session(connection), process)

    def test_a_session_that_could_not_be_reset(self):
        """Somebody holds its temporary table, so that the server can neither drop it nor finish. Then that is canceled."""
        for is_taken_before in True, False:
            with self.subTest(is_taken_before=is_taken_before):
                connection = self.connect()
                process = session(connection)
                cursor = connection.cursor().execute("CREATE TEMP TABLE left_over (id int)")
                schema, = cursor.execute("SELECT pg_my_temp_schema()::regnamespace::text").fetchone()
                holder = self.connect(DisablePooling=True, Autocommit=False)
                holder.cursor().execute("LOCK TABLE %s.left_over" % schema)
                connection.close()

                def cancel():
                    while psql("SELECT wait_event_type FROM pg_stat_activity WHERE pid = %d" % process) != "Lock":
                        pass
                    psql("SELECT pg_cancel_backend(%d)" % process)
                if is_taken_before:
                    connection = self.connect()
                    threading.Timer(0.3, cancel).start()
                else:
                    cancel()
                    while psql("SELECT state FROM pg_stat_activity WHERE pid = %d" % process) == "active":
                        pass
                    connection = self.connect()
                    self.assertFalse(connection.pooled)
                answer = connection.cursor().execute("SELECT to_regclass('left_over')::text, pg_backend_pid()").fetchone()
                self.assertIsNone(answer[0])
                self.assertNotEqual(answer[1], process)
                holder.close()

    def test_many_threads(self):
        self.pool.max_size = 3
        failures, sessions = [], set()

        def work():
            try:
                for number in range(200):
                    connection = connect(PoolId=self.pool.id, Autocommit=False)
                    sessions.add(session(connection))
                    if connection.cursor().execute("SELECT CAST(:n AS int)", (number,)).fetchone() != (number,):
                        failures.append("wrong answer")
                    connection.close()
            except Exception as error:
                failures.append(error)

        threads = [threading.Thread(target=work, daemon=True) for _ in range(8)]
        for thread in threads:
            thread.start()
        for thread in threads:
            thread.join(300)
            self.assertFalse(thread.is_alive(), "a thread is stuck")
        self.assertEqual(failures, [])
        for _ in range(100):
            left = int(psql("SELECT count(*) FROM pg_stat_activity WHERE pid IN (%s)" % ",".join(map(str, sessions))))
            if left <= 3:
                break
            time.sleep(0.05)
        self.assertIn(left, (1, 2, 3))

    def test_a_server_that_does_not_answer(self):
        with socket.socket() as silent:
            silent.bind(("127.0.0.1", 0))
            silent.listen()
            port = silent.getsockname()[1]

            def login():
                with self.assertRaises(postgresql.OperationalError):
                    connect(Port=port, ConnectTimeout=60, PoolId=self.pool.id)

            thread = threading.Thread(target=login)
            thread.start()
            time.sleep(0.1)
            for _ in range(10):
                self.connect().close()
            self.assertTrue(thread.is_alive())
            silent.close()
            thread.join()


class ProcessTest(unittest.TestCase):
    def test_the_end_of_the_interpreter(self):
        began = float(run_program("""
postgresql.connection_pool.enabled = True
connection = connect()
process = connection.cursor().execute("SELECT pg_backend_pid()").fetchone()[0]
connection.close()
print(time.time())
"""))
        self.assertLess(time.time() - began, 20)

    def test_a_program_that_ends_python_last(self):
        """Such a host of Python has its own functions run at the end, behind the end of all libraries that were loaded later."""
        self.assertEqual(run_bare_program("""
import atexit, ctypes
host = ctypes.PyDLL(None)
host.__cxa_atexit(host.Py_FinalizeEx, None, None)

import postgresql
from database import connect
postgresql.connection_pool.enabled = True
atexit.register(lambda: print(connect().cursor().execute("SELECT 1").fetchall(), postgresql.connection_pool.enabled))
connect().close()
host.exit(0)
"""), "[(1,)] False\n")

    def test_the_end_is_nothing_for_the_log_of_the_server(self):
        path = os.path.join(psql("SHOW data_directory"), "..", "log")
        for end in "work(); connection.close()", "work(); connection.close(); time.sleep(0.1)", "work()", \
                   "worker = multiprocessing.get_context('fork').Process(target=work, args=(True,)); worker.start(); worker.join()":
            with self.subTest(end):
                began = os.path.getsize(path)  # the numbers of processes come again
                process = run_program("""
import multiprocessing
postgresql.connection_pool.enabled = True
def work(closes=False):
    global connection
    connection = connect()
    print(connection.cursor().execute("SELECT pg_backend_pid()").fetchone()[0], flush=True)
    if closes:
        connection.close()
%s
""" % end).strip()
                while psql("SELECT count(*) FROM pg_stat_activity WHERE pid = " + process) != "0":
                    time.sleep(0.01)
                with open(path, errors="replace") as log:
                    log.seek(began)
                    self.assertEqual([line for line in log if "[%s]" % process in line], [])

    def test_fork(self):
        self.assertEqual(run_program("""
postgresql.connection_pool.enabled = True
def session(connection):
    return connection.cursor().execute("SELECT pg_backend_pid()").fetchone()[0]

idle, used = connect(), connect()
first = session(idle)
idle.close()
child = os.fork()
if child == 0:
    used.close()
    connection = connect()
    print(connection.pooled, session(connection) != first, flush=True)
    connection.close()
    print(connect().pooled, flush=True)
    sys.exit()
status = os.waitpid(child, 0)[1]
connection = connect()
print(status, connection.pooled, session(connection) == first, session(used) > 0)
""", PYTHONWARNINGS="ignore"), "False True\nTrue\n0 True True True\n")


if __name__ == "__main__":
    unittest.main()
