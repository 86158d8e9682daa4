import os
import subprocess
import sys
import time
import unittest

import postgresql
from database import DatabaseTest, connect, run_program

SERVER = os.path.join(os.path.dirname(__file__), "..", "support", "slow_server.py")


class WaitTest(unittest.TestCase):
    """However a server or network behaves, a wait ends in time or by Ctrl-C."""

    def start(self, *arguments):
        server = subprocess.Popen([sys.executable, SERVER, *arguments], stdout=subprocess.PIPE, encoding="ascii")
        self.addCleanup(server.stdout.close)
        self.addCleanup(server.wait)
        self.addCleanup(server.kill)
        return server.pid, int(server.stdout.readline())

    def test_connecting_has_one_deadline(self):
        for behaviour in "bytes", "notices", "passwords":
            with self.subTest(behaviour):
                _, port = self.start(behaviour)
                start = time.monotonic()
                with self.assertRaisesRegex(postgresql.Error, "timed out"):
                    connect(Server="127.0.0.1", Port=port, ConnectTimeout=1)
                self.assertLess(time.monotonic() - start, 8)

    def test_a_network_that_falls_silent(self):
        """One Ctrl-C ends connecting, the second any work. Closing needs none."""
        for work, interrupts in (("connect(Server='127.0.0.1', Port=port, ConnectTimeout=0)", 1),
                                 ("cursor.execute('SELECT 42')", 2), ("connection.commit()", 2), ("connection.close()", 0),
                                 ("connection.autocommit = True", 2), ("pass", 0)):
            for pooling in False, True:
                with self.subTest(work, pooling=pooling):
                    process, port = self.start("relay", os.environ["PGHOST"], os.environ["PGPORT"])
                    start = time.monotonic()
                    printed = run_program("""
import signal
port = %d
postgresql.connection_pool.enabled = %s
connection = connect(Server="127.0.0.1", Port=port, Autocommit=False)
cursor = connection.cursor().execute("SELECT 1")
os.kill(%d, signal.SIGSTOP)
for number in range(%d):
    threading.Timer(0.5 + number, os.kill, (os.getpid(), signal.SIGINT)).start()
try:
    %s
    print("done")
except KeyboardInterrupt:
    print("interrupted")
""" % (port, pooling, process, interrupts, work))
                    self.assertEqual(printed, "interrupted\n" if interrupts else "done\n")
                    self.assertLess(time.monotonic() - start, 20)


class BusyTest(DatabaseTest):
    def test_notices_that_nobody_reads_take_no_memory(self):
        self.cursor.execute("SET client_min_messages = notice")
        before = self.memory()
        self.cursor.execute("DO $$ BEGIN FOR i IN 1..300000 LOOP RAISE NOTICE 'x'; END LOOP; END $$")
        self.assertLess(self.memory() - before, 30000)

    @staticmethod
    def memory():
        with open("/proc/self/status") as status:
            return next(int(line.split()[1]) for line in status if line.startswith("VmHWM"))


if __name__ == "__main__":
    unittest.main()
