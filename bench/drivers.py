"""The drivers that are compared, each with the same pieces of work."""
import asyncio
import os
import socket
import subprocess
import threading

HOST, PORT, DATABASE, USER, PASSWORD = (
    os.environ[key] for key in ("PGHOST", "PGPORT", "PGDATABASE", "PGUSER", "PGPASSWORD"))

CREATE = "CREATE TEMPORARY TABLE IF NOT EXISTS batch (a int8, b text)"
INSERT = "INSERT INTO batch VALUES ({}, {})"
BATCH = [(number, "v%d" % number) for number in range(20000)]

THREADS = 8


def in_threads(work):
    threads = [threading.Thread(target=work) for _ in range(THREADS)]
    for thread in threads:
        thread.start()
    for thread in threads:
        thread.join()


class DbApi:
    """Work that is written alike for all drivers of this interface."""

    def __init__(self, errors, marker):
        self.errors, self.marker = errors, marker
        self.connection = None
        self.renew()

    def renew(self):
        if self.connection:
            self.connection.close()
        self.connection = self.open()
        self.connection.autocommit = True
        self.cursor = self.connection.cursor()

    def fetch(self, statement):
        self.cursor.execute(statement)
        self.cursor.fetchall()

    def repeat(self, statement, values):
        statement = statement.replace("{}", self.marker)
        for row in values:
            self.cursor.execute(statement, row)
            if self.cursor.description:
                self.cursor.fetchall()

    def repeat_refused(self, statement, values):
        for row in values:
            try:
                self.repeat(statement, [row])
            except self.errors.IntegrityError:
                continue
            raise AssertionError("the server takes " + statement)

    def follow(self, steps):
        for statement, row in steps:
            self.repeat(statement, [row])

    def transact(self, steps, commits):
        self.connection.autocommit = False
        self.follow(steps)
        self.connection.commit() if commits else self.connection.rollback()
        self.connection.autocommit = True

    def insert(self):
        self.cursor.execute(CREATE)
        self.cursor.execute("TRUNCATE batch")
        self.cursor.executemany(INSERT.replace("{}", self.marker), BATCH)

    def connect(self, count):
        for _ in range(count):
            self.open().close()


class Postgresql(DbApi):
    def __init__(self, port=PORT, **settings):
        import postgresql
        self.open = lambda: postgresql.connect(Server=HOST, Port=port, Database=DATABASE, UserId=USER, Password=PASSWORD,
                                               **settings)
        self.pool = postgresql.connection_pool
        super().__init__(postgresql, "?")

    def borrow(self, count):
        def work():
            for _ in range(count // THREADS):
                connection = self.open()
                connection.cursor().execute("SELECT 1").fetchall()
                connection.close()
        self.pool.enabled = True
        in_threads(work)
        self.pool.enabled = False


class Psycopg2(DbApi):
    def __init__(self, port=PORT, **settings):
        import psycopg2.pool
        login = dict(host=HOST, port=port, dbname=DATABASE, user=USER, password=PASSWORD, **settings)
        self.open = lambda: psycopg2.connect(**login)
        self.open_pool = lambda: psycopg2.pool.ThreadedConnectionPool(THREADS, THREADS, **login)
        self.pool = None
        super().__init__(psycopg2, "%s")

    def borrow(self, count):
        """Without DISCARD ALL, which the other two do: this pool leaves that to the program."""
        def work():
            for _ in range(count // THREADS):
                connection = self.pool.getconn()
                connection.autocommit = True
                cursor = connection.cursor()
                cursor.execute("SELECT 1")
                cursor.fetchall()
                self.pool.putconn(connection)
        self.pool = self.pool or self.open_pool()
        in_threads(work)


class Asyncpg:
    """Each piece of work is one call of the event loop, so that the loop itself costs next to nothing."""

    def __init__(self, port=PORT):
        import asyncpg
        self.errors = asyncpg
        self.run = asyncio.new_event_loop().run_until_complete
        login = dict(host=HOST, port=port, database=DATABASE, user=USER, password=PASSWORD)
        self.open = lambda: asyncpg.connect(**login)
        self.open_pool = lambda: asyncpg.create_pool(min_size=THREADS, max_size=THREADS, **login)
        self.connection = self.run(self.open())
        self.pool = None

    def renew(self):
        self.run(self.connection.close())
        self.connection = self.run(self.open())

    def borrow(self, count):
        async def work():
            for _ in range(count // THREADS):
                async with self.pool.acquire() as connection:
                    await connection.fetch("SELECT 1")

        async def work_all():
            self.pool = self.pool or await self.open_pool()
            await asyncio.gather(*[work() for _ in range(THREADS)])
        self.run(work_all())

    def fetch(self, statement):
        self.run(self.connection.fetch(statement))

    @staticmethod
    def number(statement):
        return statement.format(*["$%d" % (number + 1) for number in range(statement.count("{}"))])

    def repeat(self, statement, values):
        statement = self.number(statement)

        async def work():
            for row in values:
                await self.connection.fetch(statement, *row)
        self.run(work())

    def repeat_refused(self, statement, values):
        statement = self.number(statement)

        async def work():
            for row in values:
                try:
                    await self.connection.fetch(statement, *row)
                except self.errors.IntegrityConstraintViolationError:
                    continue
                raise AssertionError("the server takes " + statement)
        self.run(work())

    async def take(self, steps):
        for statement, row in steps:
            await self.connection.fetch(self.number(statement), *row)

    def follow(self, steps):
        self.run(self.take(steps))

    def transact(self, steps, commits):
        async def work():
            transaction = self.connection.transaction()
            await transaction.start()
            await self.take(steps)
            await (transaction.commit() if commits else transaction.rollback())
        self.run(work())

    def insert(self):
        async def work():
            await self.connection.execute(CREATE)
            await self.connection.execute("TRUNCATE batch")
            await self.connection.executemany(self.number(INSERT), BATCH)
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
            Psycopg2(self.forward()).connection.close()


DRIVERS = {"postgresql": Postgresql, "psycopg2": Psycopg2, "asyncpg": Asyncpg}
