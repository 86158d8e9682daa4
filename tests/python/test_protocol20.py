import datetime
import os
import subprocess
import sys
import unittest

import postgresql
from database import DatabaseTest, create_table, psql

BRIDGE = os.path.join(os.path.dirname(os.path.abspath(__file__)), "..", "support", "protocol20_bridge.py")


class Protocol20Test(DatabaseTest):
    """Statements on servers up to version 13, to which the old protocol may speak. It has no statements with parameters."""

    def connect(self, version="13.16", **parameters):
        bridge = subprocess.Popen([sys.executable, BRIDGE, version], stdin=subprocess.PIPE, stdout=subprocess.PIPE)
        self.addCleanup(bridge.communicate)
        return super().connect(Server="127.0.0.1", Port=int(bridge.stdout.readline()), UserId="login_trust",
                               ProtocolVersion="pv20", **parameters)

    def setUp(self):
        super().setUp()
        create_table("old", "id int PRIMARY KEY DEFERRABLE INITIALLY DEFERRED, t text, b bytea, f float8, at timestamptz")
        psql("GRANT ALL ON old TO login_trust")

    def test_values(self):
        at = datetime.datetime(2024, 1, 2, 3, 4, 5, 6, datetime.timezone.utc)
        row = (5, "it's \\ $1 'é'; -- \n", b"\0\xff'\\", 0.1 + 0.2, at)
        for version in "13.16", "9.6.24", "8.4.22", "7.4.30":
            with self.subTest(version):
                connection = self.connect(version, Autocommit=True)
                cursor = connection.cursor()
                for _ in range(4):  # The first run learns, the later ones know.
                    cursor.execute("INSERT INTO old VALUES (:id, :t, :b, :f, :at)", row)
                    got = cursor.execute("SELECT * FROM old WHERE id = :id", (5,)).fetchall()
                    self.assertEqual([(*r[:2], r[2].value, *r[3:]) for r in got], [row])
                    cursor.execute("DELETE FROM old RETURNING t")
                    self.assertEqual(cursor.fetchall(), [(row[1],)])
                if version > "8.2" or version == "13.16":  # Others do not tell what a parameter is.
                    self.assertEqual(cursor.execute("SELECT 3 / :x", (2.0,)).fetchone(), (1.5,))

    def test_all_rows_or_none(self):
        for autocommit in True, False:
            self.connection.autocommit = autocommit
            for count in 99, 100, 2500:
                with self.subTest(autocommit=autocommit, count=count):
                    rows = [(i, count - 1 - i) for i in range(count)]
                    with self.assertRaisesRegex(postgresql.Error, "division by zero"):
                        self.cursor.executemany("INSERT INTO old (id, f) VALUES (:id, 1 / CAST(:f AS int))", rows)
                    self.connection.rollback()
                    self.assertEqual(psql("SELECT count(*) FROM old"), "0")
                    self.cursor.executemany("INSERT INTO old (id, f) VALUES (:id, :f)", rows)
                    self.assertEqual(self.cursor.rowcount, count)
                    self.connection.commit()
                    self.assertEqual(psql("SELECT count(*) FROM old; TRUNCATE old"), str(count))

    def test_copy(self):
        for statement, expected in (("COPY (SELECT 1) TO STDOUT", b"1\n"), ("COPY old FROM STDIN", None)):
            for autocommit in True, False:
                with self.subTest(statement, autocommit=autocommit):
                    self.connection.autocommit = autocommit
                    if expected:
                        self.assertEqual(self.fetch(statement).value, expected)
                    else:
                        with self.assertRaisesRegex(postgresql.Error, "executemany"):
                            self.cursor.execute(statement)
                    self.connection.rollback()
                    self.assertEqual(self.fetch("SELECT CAST(:n AS int)", (42,)), 42)

    def test_transactions(self):
        """The server does not tell whether one is open."""
        self.connection.autocommit = False
        insert = "INSERT INTO old (id) VALUES (:id)"
        self.cursor.execute(insert, (1,))
        self.cursor.execute("SAVEPOINT s")
        self.assertRaises(postgresql.Error, self.cursor.execute, "SELECT 1 / CAST(:n AS int)", (0,))
        self.assertRaises(postgresql.Error, self.cursor.execute, "SELECT 1")
        self.cursor.execute("ROLLBACK TO SAVEPOINT s")
        self.cursor.execute(insert, (2,))
        self.connection.commit()
        self.cursor.execute(insert, (1,))
        self.assertRaises(postgresql.Error, self.connection.commit)  # now the key is checked
        self.cursor.execute(insert, (3,))
        self.connection.rollback()
        self.assertEqual(psql("SELECT id FROM old ORDER BY 1"), "1\n2")

    def test_floats_come_whole(self):
        self.assertEqual(self.fetch("SHOW extra_float_digits"), "2")  # Servers of today do without.

    def test_settings_return_to_what_they_were(self):
        self.connection.autocommit = False
        self.cursor.execute("SET client_encoding TO latin1")
        self.assertEqual(self.fetch("SELECT CAST(:t AS text)", ("é",)), "é")
        self.connection.rollback()
        self.assertEqual(self.fetch("SELECT CAST(:t AS text)", ("€",)), "€")


if __name__ == "__main__":
    unittest.main()
