"""Runs the same work through several drivers in turn and prints each one's best time.

The number in brackets is the time divided by that of the first driver. Only figures of one run compare.
"""
import asyncio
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

    def small_queries(self, count):
        for number in range(count):
            self.cursor.execute("SELECT :n::int4 + 1", (number,)).fetchone()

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

    def small_queries(self, count):
        for number in range(count):
            self.cursor.execute("SELECT %s::int4 + 1", (number,))
            self.cursor.fetchone()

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

    def small_queries(self, count):
        async def work():
            for number in range(count):
                await self.connection.fetchrow("SELECT $1::int4 + 1", number)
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

WORK = {
    "mixed_200k": lambda driver: driver.fetch(MIXED),
    "ints_200k_x5": lambda driver: driver.fetch(INTEGERS),
    "text_100k": lambda driver: driver.fetch(TEXT),
    "small_3000": lambda driver: driver.small_queries(3000),
    "executemany_20k": lambda driver: driver.insert(),
    "connect_50": lambda driver: driver.connect(50),
    "numeric_200k": lambda driver: driver.fetch(NUMERIC),
    "point_200k": lambda driver: driver.fetch(POINT),
}

KILOBYTES = "SELECT repeat('x', 1000) FROM generate_series(1, 5000)"

TLS_WORK = {
    "tls_rows_100mb": lambda driver: [driver.fetch(KILOBYTES) for _ in range(20)],
    "tls_small_3000": lambda driver: driver.small_queries(3000),
    "tls_insert_20k": lambda driver: driver.insert(),
    "tls_connect_50": lambda driver: driver.connect(50),
}

SSH_WORK = {
    "ssh_rows_100mb": lambda driver: [driver.fetch(KILOBYTES) for _ in range(20)],
    "ssh_small_1000": lambda driver: driver.small_queries(1000),
    "ssh_connect_5": lambda driver: driver.connect(5),
}


def measure(work, drivers):
    """The best time of each driver. They take turns, because the machine is not equally fast at every moment."""
    best = [float("inf")] * len(drivers)
    for _ in range(ROUNDS):
        for index, driver in enumerate(drivers):
            started = time.perf_counter()
            work(driver)
            best[index] = min(best[index], time.perf_counter() - started)
    return best


def compare(names, drivers, works):
    print("%-16s" % "ms" + "".join("%20s" % name for name in names))
    for name, work in works.items():
        best = measure(work, drivers)
        print("%-16s" % name + "".join(
            "%20s" % ("%.1f (%.2f)" % (1000 * value, value / best[0])) for value in best), flush=True)


def main():
    names = sys.argv[1:] or list(DRIVERS)
    compare(names, [DRIVERS[name]() for name in names], WORK)
    if {"postgresql", "psycopg2"} <= set(names):
        encrypted = Postgresql(SSLMode="smRequire", SSLTrustServerCertificate=True)
        compare(["postgresql", "psycopg2"], [encrypted, Psycopg2(sslmode="require")], TLS_WORK)
        with SshServer() as gateway:
            behind = Postgresql(UseSSH=True, SSHHostName="127.0.0.1", SSHPort=gateway.port, SSHUserName=gateway.user,
                                SSHClientKey=gateway.client_key, SSHStoragePath=gateway.folder)
            compare(["postgresql", "psycopg2 + ssh -L"], [behind, Psycopg2BehindSsh(gateway)], SSH_WORK)


if __name__ == "__main__":
    main()
