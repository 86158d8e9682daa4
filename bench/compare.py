"""Runs the same work through several drivers in turn and prints each one's best time.

The number in brackets is the time divided by that of the first driver. Only figures of one run compare.
"""
import argparse
import contextlib
import multiprocessing
import os
import statistics
import subprocess
import sys
import time

sys.path.append(os.path.join(os.path.dirname(os.path.abspath(__file__)), "..", "tests", "support"))
from ssh_server import SshServer  # noqa: E402
from drivers import DRIVERS, HOST, PORT, Postgresql, Psycopg2, Psycopg2BehindSsh  # noqa: E402

ROUNDS = 5

MIXED = ("SELECT i, i * 1.5::float8, 'row number ' || i, i % 2 = 0, timestamp '2024-01-01' + i * interval '1 second'"
         " FROM generate_series(1, 200000) i")
INTEGERS = "SELECT i, i + 1, i + 2, i + 3, i + 4 FROM generate_series(1, 200000) i"
TEXT = "SELECT repeat('x', 200) || i FROM generate_series(1, 100000) i"
NUMERIC = "SELECT i * 1.25 FROM generate_series(1, 200000) i"
POINT = "SELECT point(i, i * 0.5) FROM generate_series(1, 200000) i"

LONG_TEXT = "SELECT repeat('x', 10000) || i FROM generate_series(1, 10000) i"
MILLION = "SELECT i, 'row number ' || i, i * 0.5::float8 FROM generate_series(1, 1000000) i"

WIDE = "SELECT " + ", ".join("i + %d" % column for column in range(400)) + " FROM generate_series(1, 1000) i"

# Statements that programs repeat. "{}" is a parameter. Their databases have functions, some of which make temporary tables.
TABLES = """
CREATE TABLE customers AS SELECT i AS id, 'customer ' || i AS name FROM generate_series(1, 10000) i;
CREATE TABLE orders AS SELECT i AS id, i % 10000 + 1 AS customer, 0 AS version FROM generate_series(1, 100000) i;
ALTER TABLE customers ADD PRIMARY KEY (id);
ALTER TABLE orders ADD PRIMARY KEY (id);
CREATE FUNCTION choose(wanted int) RETURNS void LANGUAGE plpgsql AS $$
BEGIN
    CREATE TEMPORARY TABLE chosen ON COMMIT DROP AS SELECT * FROM customers WHERE id = wanted;
END $$;
VACUUM ANALYZE;
"""
SUM = "SELECT {}::int4 + 1"
CUSTOMER = "SELECT * FROM customers WHERE id = {}"
JOIN = "SELECT o.id, c.name FROM orders o JOIN customers c ON c.id = o.customer WHERE o.id = {}"
UPDATE = "UPDATE orders SET version = version + 1 WHERE id = {}"
FORTY = [(JOIN, CUSTOMER)[number % 2].replace("SELECT", "SELECT %d," % number) for number in range(40)]
PARAMETERS = "SELECT " + ", ".join(["{}::int4"] * 20)

# Ordinary programs do a little of everything, on a connection that has not warmed up.
ORDERS = "SELECT id, version FROM orders WHERE id IN ({}, {}, {})"
ADD = "INSERT INTO customers VALUES ({}, {})"
FAMILY = """SELECT a.name, e.name FROM customers a JOIN customers b ON b.id = a.id / 2 JOIN customers c ON c.id = b.id / 2
JOIN customers d ON d.id = c.id / 2 JOIN customers e ON e.id = d.id / 2 WHERE a.id = {}"""
REQUEST = [("SET LOCAL statement_timeout = 5000", ()), (CUSTOMER, (7,)), (ORDERS, (7, 8, 9)), (UPDATE, (7,))]


def keys(count):
    return [(number,) for number in range(1, count + 1)]


def visit(number):
    """What a page of a shop runs each time."""
    return [(CUSTOMER, (number,)), (JOIN, (number,)), (UPDATE, (number,))]


def use_temporary_table(driver):
    driver.repeat("CREATE TEMPORARY TABLE chosen (id int)", [()])
    driver.repeat("INSERT INTO chosen VALUES ({})", keys(3))
    driver.repeat("SELECT name FROM customers JOIN chosen USING (id)", [()])
    driver.repeat("DROP TABLE chosen", [()])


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
    "in_turn_3000": lambda driver: driver.follow([step for number in range(1, 1001) for step in visit(number)]),
    "open_in_turn_3000": lambda driver: driver.transact([step for number in range(1, 1001) for step in visit(number)], True),
    "open_forty_2000": lambda driver: driver.transact([(text, key) for key in keys(50) for text in FORTY], True),
    "commits_300": lambda driver: [driver.transact(visit(number), True) for number in range(1, 301)],
    "open_join_3000": lambda driver: driver.transact([(JOIN, key) for key in keys(3000)], True),
    "parameters_3000": lambda driver: driver.repeat(PARAMETERS, [tuple(range(20))] * 3000),
    "executemany_20k": lambda driver: driver.insert(),
    "connect_50": lambda driver: driver.connect(50),
    "pool_2000": lambda driver: driver.borrow(2000),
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

ORDINARY_WORK = {
    "first_3": lambda driver: driver.repeat(CUSTOMER, keys(3)),
    "new_texts_10": lambda driver: [driver.repeat(CUSTOMER + " AND id <> %d" % number, [(7,)]) for number in range(10)],
    "requests_4": lambda driver: [driver.transact(REQUEST, commits) for commits in (True, False) * 2],
    "duplicates_10": lambda driver: driver.repeat_refused(ADD, [(1, "again")] * 10),
    "temporary_2": lambda driver: [use_temporary_table(driver) for _ in range(2)],
}

NEAR_WORK = {**ORDINARY_WORK, "family_300": lambda driver: driver.repeat(FAMILY, keys(300))}

FAR_WORK = {"far_" + name: work for name, work in ORDINARY_WORK.items()}

ALL_WORK = {**WORK, **NEAR_WORK, **FAR_WORK, **TLS_WORK, **SSH_WORK}


class Program:
    """A driver in a process of its own, as in a program that uses it: they share no memory that one of them has warmed up."""

    def __init__(self, driver, *arguments, **settings):
        self.pipe, pipe = multiprocessing.Pipe()
        self.process = multiprocessing.Process(target=self.serve, args=(pipe, driver, arguments, settings), daemon=True)

    def serve(self, pipe, driver, arguments, settings):
        driver = driver(*arguments, **settings)
        while True:
            pipe.send(self.run(driver, ALL_WORK[pipe.recv()]))

    @staticmethod
    def run(driver, work):
        started = time.perf_counter()
        work(driver)
        return time.perf_counter() - started

    def measure(self, name):
        self.pipe.send(name)
        return self.pipe.recv()


class ShortProgram(Program):
    """Does its work on a new connection each time. How long that takes to open has a row of its own."""

    @staticmethod
    def run(driver, work):
        times = []
        for _ in range(10):
            driver.renew()
            times.append(Program.run(driver, work))
        return statistics.median(times)


def compare(names, programs, works, pattern):
    """Prints the best time of each driver. They take turns, because the machine is not equally fast at every moment."""
    works = [name for name in works if pattern in name]
    if not works:
        return
    for program in programs:
        program.process.start()
    print("%-18s" % "ms" + "".join("%20s" % name for name in names))
    for name in works:
        rounds = [[program.measure(name) for program in programs] for _ in range(ROUNDS)]
        best = [min(times) for times in zip(*rounds)]
        print("%-18s" % name + "".join(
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


@contextlib.contextmanager
def far_server():
    command = ["setpriv", "--pdeathsig", "KILL", sys.executable, sys.path[0] + "/far_server.py", HOST, PORT]
    with subprocess.Popen(command, stdout=subprocess.PIPE, text=True) as process:
        yield process.stdout.readline().strip()
        process.kill()


def main():
    options = argparse.ArgumentParser()
    options.add_argument("drivers", nargs="*", metavar="DRIVER", help="of: " + ", ".join(DRIVERS))
    options.add_argument("--rows", default="", metavar="PART", help="only the rows whose names have this part")
    options.add_argument("--busy", action="store_true", help="while every core is busy with something else")
    options = options.parse_args()
    names = options.drivers or list(DRIVERS)

    run_script(TABLES)
    with busy_cores(os.cpu_count() if options.busy else 0):
        compare(names, [Program(DRIVERS[name]) for name in names], WORK, options.rows)
        compare_ordinary(names, options.rows)
        if {"postgresql", "psycopg2"} <= set(names):
            compare_encrypted(options.rows)


def run_script(sql):
    subprocess.run(["psql", "-XqAt", "-v", "ON_ERROR_STOP=1"], input=sql, text=True, check=True)


def compare_ordinary(names, rows):
    compare(names, [ShortProgram(DRIVERS[name]) for name in names], NEAR_WORK, rows)
    with far_server() as port:
        compare(names, [ShortProgram(DRIVERS[name], port=port) for name in names], FAR_WORK, rows)


def compare_encrypted(rows):
    encrypted = Program(Postgresql, SSLMode="smRequire", SSLTrustServerCertificate=True)
    compare(["postgresql", "psycopg2"], [encrypted, Program(Psycopg2, sslmode="require")], TLS_WORK, rows)
    with SshServer() as gateway:
        behind = Program(Postgresql, UseSSH=True, SSHHostName="127.0.0.1", SSHPort=gateway.port, SSHUserName=gateway.user,
                         SSHClientKey=gateway.client_key, SSHStoragePath=gateway.folder)
        compare(["postgresql", "psycopg2 + ssh -L"], [behind, Program(Psycopg2BehindSsh, gateway)], SSH_WORK, rows)


if __name__ == "__main__":
    main()
