"""What the tests share: connections of the driver, and the server's own client as an independent witness."""
import json
import os
import subprocess
import sys
import unittest

import postgresql

LOGIN_PASSWORD = "login password"  # Of the roles that tests/support/server.py makes.


def connect(**parameters):
    """A new connection for the superuser of the test server, or as the parameters say."""
    settings = {"Server": os.environ["PGHOST"], "Port": os.environ["PGPORT"], "Database": os.environ["PGDATABASE"],
                "UserId": os.environ["PGUSER"], "Password": os.environ["PGPASSWORD"]}
    settings.update(json.loads(os.environ.get("TEST_SETTINGS", "{}")))  # Of whoever runs tests in another way.
    settings.update(parameters)
    return postgresql.connect(**settings)


def psql(statement):
    """What another session sees or does: the text answer of the server's own client, without the driver."""
    environment = dict(os.environ, PGCLIENTENCODING="UTF8",
                       PGOPTIONS="-c client_min_messages=warning -c lock_timeout=20s")
    environment.pop("LD_PRELOAD", None)
    done = subprocess.run(["psql", "-XAtq", "-v", "ON_ERROR_STOP=1"], input=statement, env=environment,
                          stdout=subprocess.PIPE, stderr=subprocess.PIPE, encoding="utf-8")
    if done.returncode:
        raise AssertionError("psql: " + done.stderr)
    return done.stdout[:-1]


def run_program(program, **environment):
    """Runs a Python program of its own, which has `connect` and the usual modules, and returns what it prints."""
    return run_bare_program("from database import connect\nimport os, postgresql, sys, threading, time\n" + program, **environment)


def run_bare_program(program, **environment):
    environment = dict(os.environ, PYTHONPATH=os.pathsep.join(filter(None, sys.path)), **environment)
    # Newer versions warn of every fork beside a thread, and some transports have one.
    done = subprocess.run([sys.executable, "-W", "ignore:This process:DeprecationWarning", "-c", program], env=environment, stdout=subprocess.PIPE,
                          stderr=subprocess.PIPE, timeout=300, encoding="utf-8")
    if done.returncode or done.stderr:
        raise AssertionError("the program ends with %d:\n%s" % (done.returncode, done.stderr))
    return done.stdout


# The beginning of a program that may have no thread but its first one.
NO_THREADS = """
import resource
if os.getuid() == 0:  # who may have any number
    os.setgroups([])
    os.setgid(54321)
    os.setuid(54321)
resource.setrlimit(resource.RLIMIT_NPROC, (1, 1))
try:
    threading.Thread(target=print, args=("a second thread",)).start()
except RuntimeError:
    pass
"""


def create_table(name, columns):
    psql("DROP TABLE IF EXISTS %s; CREATE TABLE %s (%s)" % (name, name, columns))


def close(connection):
    """Closes a connection that the test may have closed already."""
    try:
        connection.close()
    except postgresql.Error:
        pass


class DatabaseTest(unittest.TestCase):
    """Gives each test an open connection and a cursor."""

    def setUp(self):
        self.connection = self.connect()
        self.cursor = self.connection.cursor()

    def connect(self, **parameters):
        connection = connect(**parameters)
        self.addCleanup(close, connection)
        return connection

    def fetch(self, statement, *parameters):
        """The only value of the only row."""
        (row,) = self.cursor.execute(statement, *parameters).fetchall()
        (value,) = row
        return value
