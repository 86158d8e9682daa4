"""Runs the same work through several drivers in turn and prints each one's best time.

The number in brackets is the time divided by that of the first driver. Only figures of one run compare.
"""
import argparse
import asyncio
import contextlib
import multiprocessing
import os
import socket
import subprocess
import sys
import time

sys.path.append(os.path.join(os.path.dirname(os.path.abspath(__file__)), "..", "tests", "support"))
from ssh_server import SshServer  # noqa: E402

ROUNDS = 5
HOST, PORT, DATABASE, USER, PASSWORD = (
    os.environ[key] for key in ("PGHOST", "PGPORT", "PGDATABASE", "PGUSER", "PGPASSWORD"))

MIXED = ("SELECT i, i * 1.5::float8, 'row number ' || i, i % 2 = 0, timestamp '2024-01-01' + i * interval '1 second'"
         " FROM generate_series(1, 200000) i")
INTEGERS = "SELECT i, i + 1, i + 2, i + 3, i + 4 FROM generate_series(1, 200000) i"
TEXT = "SELECT repeat('x', 200) || i FROM generate_series(1, 100000) i"
NUMERIC = "SELECT i * 1.25 FROM generate_series(1, 200000) i"
POINT = "SELECT point(i, i * 0.5) FROM generate_series(1, 200000) i"

LONG_TEXT = "SELECT repeat('x', 10000) || i FROM generate_series(1, 10000) i"
MILLION = "SELECT i, 'row number ' || i, i * 0.5::float8 FROM generate_series(1, 1000000) i"

WIDE = "SELECT " + ", ".join("i + %d" % column for column in range(400)) + " FROM generate_series(1, 1000) i"

# Statements that programs repeat. "{}" is a parameter.
TABLES = """
CREATE TABLE customers AS SELECT i AS id, 'customer ' || i AS name FROM generate_series(1, 10000) i;
CREATE TABLE orders AS SELECT i AS id, i % 10000 + 1 AS customer, 0 AS version FROM generate_series(1, 100000) i;
ALTER TABLE customers ADD PRIMARY KEY (id);
ALTER TABLE orders ADD PRIMARY KEY (id);
VACUUM ANALYZE;
"""
SUM = "SELECT {}::int4 + 1"
JOIN = "SELECT o.id, c.name FROM orders o JOIN customers c ON c.id = o.customer WHERE o.id = {}"
UPDATE = "UPDATE orders SET version = version + 1 WHERE id = {}"
PARAMETERS = "SELECT " + ", ".join(["{}::int4"] * 20)

CREATE = "CREATE TEMPORARY TABLE IF NOT EXISTS batch (a int8, b text)"
BATCH = [(number, "v%d" % number) for number in range(20000)]


class Postgresql:
    def __init__(self, **settings):
        import postgresql
        self.open = lambda: postgresql.connect(Server=HOST, Port=PORT, Database=DATABASE, UserId=USER, Password=PASSWORD,
                                               **settings)
        self.cursor = self.open().cursor()

    def fetch(self, statement):
        self.cursor.execute(statement).fetchall()

    def repeat(self, statement, values):
        statement = statement.replace("{}", "?")
        for row in values:
            self.cursor.execute(statement, row)
            if self.cursor.description:
                self.cursor.fetchall()

    def insert(self):
        self.cursor.execute(CREATE)
        self.cursor.execute("TRUNCATE batch")
        self.cursor.executemany("INSERT INTO batch VALUES (:a, :b)", BATCH)

    def connect(self, count):
        for _ in range(count):
            self.open().close()


class Psycopg2:
    def __init__(self, port=PORT, **settings):
        import psycopg2
        self.open = lambda: psycopg2.connect(host=HOST, port=port, dbname=DATABASE, user=USER, password=PASSWORD, **settings)
        connection = self.open()
        connection.autocommit = True
        self.cursor = connection.cursor()

    def fetch(self, statement):
        self.cursor.execute(statement)
        self.cursor.fetchall()

    def repeat(self, statement, values):
        statement = statement.replace("{}", "%s")
        for row in values:
            self.cursor.execute(statement, row)
            if self.cursor.description:
                self.cursor.fetchall()

    def insert(self):
        self.cursor.execute(CREATE)
        self.cursor.execute("TRUNCATE batch")
        self.cursor.executemany("INSERT INTO batch VALUES (%s, %s)", BATCH)

    def connect(self, count):
        for _ in range(count):
            self.open().close()


class Asyncpg:
    """Each piece of work is one call of the event loop, so that the loop itself costs next to nothing."""

    def __init__(self):
        import asyncpg
        self.run = asyncio.new_event_loop().run_until_complete
        self.open = lambda: asyncpg.connect(host=HOST, port=PORT, database=DATABASE, user=USER, password=PASSWORD)
        self.connection = self.run(self.open())

    def fetch(self, statement):
        self.run(self.connection.fetch(statement))

    def repeat(self, statement, values):
        statement = statement.format(*["$%d" % (number + 1) for number in range(statement.count("{}"))])

        async def work():
            for row in values:
                await self.connection.fetch(statement, *row)
        self.run(work())

    def insert(self):
        async def work():
            await self.connection.execute(CREATE)
            await self.connection.execute("TRUNCATE batch")
            await self.connection.executemany("INSERT INTO batch VALUES ($1, $2)", BATCH)
        self.run(work())

    def connect(self, count):
        async def work():
            for _ in range(count):
                await (await self.open()).close()
        self.run(work())


class Psycopg2BehindSsh(Psycopg2):
    """Through a port that the ssh program forwards. Connecting starts that program, too."""

    def __init__(self, gateway):
        self.command = ["ssh", "-F", "none", "-p", str(gateway.port), "-i", gateway.client_key, "-o", "LogLevel=ERROR",
                        "-o", "StrictHostKeyChecking=no", "-o", "UserKnownHostsFile=/dev/null", "-S", gateway.path("control")]
        self.target = "%s@127.0.0.1" % gateway.user
        super().__init__(self.forward())

    def forward(self):
        with socket.socket() as probe:
            probe.bind(("127.0.0.1", 0))
            port = probe.getsockname()[1]
        subprocess.run(self.command + ["-fNM", "-L", "%d:%s:%s" % (port, HOST, PORT), self.target], check=True,
                       stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
        return port

    def connect(self, count):
        for _ in range(count):
            subprocess.run(self.command + ["-O", "exit", self.target], stderr=subprocess.DEVNULL)
            Psycopg2(self.forward()).cursor.connection.close()


DRIVERS = {"postgresql": Postgresql, "psycopg2": Psycopg2, "asyncpg": Asyncpg}


def keys(count):
    return [(number,) for number in range(1, count + 1)]


WORK = {
    "mixed_200k": lambda driver: driver.fetch(MIXED),
    "ints_200k_x5": lambda driver: driver.fetch(INTEGERS),
    "text_100k": lambda driver: driver.fetch(TEXT),
    "text_10kb_10k": lambda driver: driver.fetch(LONG_TEXT),
    "million_rows": lambda driver: driver.fetch(MILLION),
    "wide_400x1000": lambda driver: driver.fetch(WIDE),
    "small_3000": lambda driver: driver.repeat(SUM, keys(3000)),
    "join_3000": lambda driver: driver.repeat(JOIN, keys(3000)),
    "update_3000": lambda driver: driver.repeat(UPDATE, keys(3000)),
    "parameters_3000": lambda driver: driver.repeat(PARAMETERS, [tuple(range(20))] * 3000),
    "executemany_20k": lambda driver: driver.insert(),
    "connect_50": lambda driver: driver.connect(50),
    "numeric_200k": lambda driver: driver.fetch(NUMERIC),
    "point_200k": lambda driver: driver.fetch(POINT),
}

KILOBYTES = "SELECT repeat('x', 1000) FROM generate_series(1, 5000)"

TLS_WORK = {
    "tls_rows_100mb": lambda driver: [driver.fetch(KILOBYTES) for _ in range(20)],
    "tls_small_3000": lambda driver: driver.repeat(SUM, keys(3000)),
    "tls_insert_20k": lambda driver: driver.insert(),
    "tls_connect_50": lambda driver: driver.connect(50),
}

SSH_WORK = {
    "ssh_rows_100mb": lambda driver: [driver.fetch(KILOBYTES) for _ in range(20)],
    "ssh_small_1000": lambda driver: driver.repeat(SUM, keys(1000)),
    "ssh_connect_5": lambda driver: driver.connect(5),
}

ALL_WORK = {**WORK, **TLS_WORK, **SSH_WORK}


class Program:
    """A driver in a process of its own, as in a program that uses it: they share no memory that one of them has warmed up."""

    def __init__(self, driver, *arguments, **settings):
        self.pipe, pipe = multiprocessing.Pipe()
        multiprocessing.Process(target=self.serve, args=(pipe, driver, arguments, settings), daemon=True).start()

    @staticmethod
    def serve(pipe, driver, arguments, settings):
        driver = driver(*arguments, **settings)
        while True:
            work = ALL_WORK[pipe.recv()]
            started = time.perf_counter()
            work(driver)
            pipe.send(time.perf_counter() - started)

    def measure(self, name):
        self.pipe.send(name)
        return self.pipe.recv()


def compare(names, programs, works, pattern):
    """Prints the best time of each driver. They take turns, because the machine is not equally fast at every moment."""
    print("%-16s" % "ms" + "".join("%20s" % name for name in names))
    for name in works:
        if pattern not in name:
            continue
        rounds = [[program.measure(name) for program in programs] for _ in range(ROUNDS)]
        best = [min(times) for times in zip(*rounds)]
        print("%-16s" % name + "".join(
            "%20s" % ("%.1f (%.2f)" % (1000 * value, value / best[0])) for value in best), flush=True)


@contextlib.contextmanager
def busy_cores(count):
    """Each core has something else to do as well."""
    others = [subprocess.Popen([sys.executable, "-c", "while True: pass"]) for _ in range(count)]
    try:
        yield
    finally:
        for process in others:
            process.kill()
            process.wait()


def main():
    options = argparse.ArgumentParser()
    options.add_argument("drivers", nargs="*", metavar="DRIVER", help="of: " + ", ".join(DRIVERS))
    options.add_argument("--rows", default="", metavar="PART", help="only the rows whose names have this part")
    options.add_argument("--busy", action="store_true", help="while every core is busy with something else")
    options = options.parse_args()
    names = options.drivers or list(DRIVERS)

    subprocess.run(["psql", "-XqAt", "-v", "ON_ERROR_STOP=1"], input=TABLES, text=True, check=True)
    with busy_cores(os.cpu_count() if options.busy else 0):
        compare(names, [Program(DRIVERS[name]) for name in names], WORK, options.rows)
        if {"postgresql", "psycopg2"} <= set(names):
            compare_encrypted(options.rows)


def compare_encrypted(rows):
    encrypted = Program(Postgresql, SSLMode="smRequire", SSLTrustServerCertificate=True)
    compare(["postgresql", "psycopg2"], [encrypted, Program(Psycopg2, sslmode="require")], TLS_WORK, rows)
    with SshServer() as gateway:
        behind = Program(Postgresql, UseSSH=True, SSHHostName="127.0.0.1", SSHPort=gateway.port, SSHUserName=gateway.user,
                         SSHClientKey=gateway.client_key, SSHStoragePath=gateway.folder)
        compare(["postgresql", "psycopg2 + ssh -L"], [behind, Program(Psycopg2BehindSsh, gateway)], SSH_WORK, rows)


if __name__ == "__main__":
    main()
