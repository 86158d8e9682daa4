"""The administrator changes settings for everybody while programs are connected. What they read stays what is stored."""
import os
import re
import unittest
import unittest.mock
from datetime import date, datetime, timezone

import postgresql
from database import close, connect
from server import Server

MOMENTS = "date '2024-02-03', timestamp '2024-02-03 04:05:06.7', timestamptz '2024-07-01 12:00+00'"
SAME_MOMENTS = date(2024, 2, 3), datetime(2024, 2, 3, 4, 5, 6, 700000), datetime(2024, 7, 1, 12, tzinfo=timezone.utc)

# (settings before, settings afterwards, what is read, and what must come)
CHANGES = [
    ("datestyle = 'ISO, MDY'", "datestyle = 'German'", MOMENTS, SAME_MOMENTS),
    ("datestyle = 'ISO, MDY'", "datestyle = 'Postgres, MDY'", MOMENTS, SAME_MOMENTS),
    ("datestyle = 'SQL, MDY'", "datestyle = 'SQL, DMY'", MOMENTS, SAME_MOMENTS),
    ("datestyle = 'SQL, DMY'", "datestyle = 'ISO, DMY'", MOMENTS, SAME_MOMENTS),
    ("datestyle = 'German'\ntimezone = 'Asia/Tokyo'", "datestyle = 'German'\ntimezone = 'Europe/Moscow'", MOMENTS, SAME_MOMENTS),
    ("", "client_encoding = 'LATIN1'", "'é'::text", ("é",)),
]

STATEMENTS = [
    "SELECT %s",
    "SELECT %s FROM generate_series(1, 3000)",  # The first ones become Python's before the last ones have come.
    "SELECT %s, ARRAY[1]",  # Which has no binary form here.
    "INSERT INTO stored SELECT 1 RETURNING %s",
    "INSERT INTO stored SELECT 1 RETURNING %s, ARRAY[1]",
    "SELECT %s WHERE $$a$$ = 'a'",
    "SELECT 1; SELECT %s",
]


class ReloadTest(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.server = Server()
        cls.server.__enter__()
        cls.addClassCleanup(cls.server.__exit__)

    def setUp(self):
        replaced = unittest.mock.patch.dict(os.environ, self.server.environment)
        replaced.start()
        self.addCleanup(replaced.stop)

    def connect(self, **parameters):
        connection = connect(**parameters)
        self.addCleanup(close, connection)
        return connection.cursor()

    def test_rows_are_read_as_they_were_written(self):
        count = "SELECT count(*) FROM stored"
        for before, after, columns, expected in CHANGES:
            self.server.configure(before)
            programs = []
            for statement in STATEMENTS:
                for autocommit in True, False:
                    for is_known in True, False:
                        text = statement % columns
                        cursor = self.connect(Autocommit=autocommit)
                        cursor.execute("CREATE TEMP TABLE stored (n int)")
                        for _ in range(3):
                            cursor.execute(text if is_known else "SELECT 1")
                        cursor.connection.commit()
                        cursor.execute("INSERT INTO stored VALUES (1)")  # Without autocommit this must not be lost.
                        stored = cursor.execute(count).fetchone()[0] + text.startswith("INSERT")
                        programs.append((cursor, text, stored, autocommit, is_known))
            self.server.configure(after)
            for cursor, text, stored, autocommit, is_known in programs:
                with self.subTest(after, text=text, autocommit=autocommit, is_known=is_known):
                    rows = cursor.execute(text).fetchall()
                    self.assertEqual({row[:len(expected)] for row in rows}, {expected})
                    self.assertEqual(cursor.execute(count).fetchone()[0], stored)
                cursor.connection.close()

    def test_the_log_has_only_what_the_program_runs(self):
        self.server.configure("log_statement = 'all'")
        cursor = self.connect()
        cursor.execute("CREATE TEMP TABLE logged (x float8)")
        texts = ["INSERT INTO logged VALUES (1.5) RETURNING x", "SELECT x FROM logged"] * 2
        with open(self.server._path("log")) as log:
            log.seek(0, os.SEEK_END)
            for text in texts:
                cursor.execute(text)
            self.assertEqual(re.findall("(?:execute .*?|statement): (.*)", log.read()), texts)

    def test_what_a_pooled_session_knows_needs_no_trial(self):
        self.server.configure("log_statement = 'all'")
        postgresql.connection_pool.enabled = True
        self.addCleanup(setattr, postgresql.connection_pool, "enabled", False)
        self.connect().execute("CREATE TABLE pooled (x float8, n int)")
        with open(self.server._path("log")) as log:
            for _ in range(2):
                log.seek(0, os.SEEK_END)
                cursor = self.connect(Autocommit=False, PoolId=2000)
                cursor.execute("INSERT INTO pooled VALUES (:x, :n)", (1.5, 2))
                self.assertEqual(cursor.execute("SELECT x FROM pooled WHERE x < :x AND n = :n", (2, 2)).fetchone(), (1.5,))
                cursor.connection.rollback()
                cursor.connection.close()
            self.assertTrue(self.connect(Autocommit=False, PoolId=2000).connection.pooled)
            statements = re.findall("(?:execute .*?|statement): (.*)", log.read())
            self.assertEqual([text for text in statements if text != "DISCARD ALL"],
                             ["BEGIN", "INSERT INTO pooled VALUES ($1, $2)", "SELECT x FROM pooled WHERE x < $1 AND n = $2", "ROLLBACK"])


if __name__ == "__main__":
    unittest.main()
