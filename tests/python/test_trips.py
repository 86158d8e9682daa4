import datetime
import itertools
import os
import socket
import threading
import unittest
from contextlib import suppress

from database import DatabaseTest, create_table

DAY, NOON, LATER = datetime.date(2024, 2, 3), datetime.datetime(2024, 2, 3, 12), datetime.datetime(2024, 2, 3, 14)


class Relay:
    """Counts how often the driver speaks after the server has answered, and the errors among the answers."""

    def __init__(self):
        self.trips = self.errors = 0
        self.is_answered = True
        self.listener = socket.create_server(("127.0.0.1", 0))
        self.port = self.listener.getsockname()[1]
        threading.Thread(target=self.accept, daemon=True).start()

    def accept(self):
        with self.listener, self.listener.accept()[0] as client, \
                socket.create_connection((os.environ["PGHOST"], int(os.environ["PGPORT"]))) as server:
            for end in client, server:
                end.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
            threading.Thread(target=self.pass_on, args=(client, server, False), daemon=True).start()
            self.pass_on(server, client, True)

    def pass_on(self, source, target, is_answer):
        with suppress(OSError):
            while data := source.recv(1 << 18):
                self.trips += self.is_answered and not is_answer
                self.errors += is_answer and data.count(b"SERROR\0")
                self.is_answered = is_answer
                target.sendall(data)
            target.shutdown(socket.SHUT_WR)


class RoundTripTest(DatabaseTest):
    """Far servers: each question costs time. And what works leaves no errors in the server's log."""

    def test_new_and_known_statements(self):
        create_table("bookings", "id int, room varchar(9), price numeric, day date, start timestamptz, until timestamptz, during tstzrange,"
                                 " tags text[], doc jsonb")
        where = "SELECT id FROM bookings WHERE "
        cases = [  # The trips of the first run. Each later one takes one.
            ("INSERT INTO bookings (id, room, price, day) VALUES (?, ?, ?, ?)", (1, "7", "9.99", None), 1),
            ("INSERT INTO bookings (id, room, day) VALUES (?, ?, ?)", (1, "7", DAY), 1),
            ("INSERT INTO bookings (id, price, day, start) VALUES (?, ?, ?, ?)", (1, 9.99, DAY, NOON), 2),
            ("INSERT INTO bookings (id, price) VALUES (?, round(? * ?, 2))", (1, 9.99, 1.19), 1),
            ("UPDATE bookings SET price = CASE id WHEN ? THEN ? WHEN ? THEN ? END", (1, 9.99, 2, 1.5), 1),
            ("UPDATE bookings SET price = price + ? WHERE id = ?", (1, 7), 1), (where + "price < ?", (9.99,), 2), (where + "id < ?", (9.99,), 2),
            (where + "(:v IS NULL OR room ILIKE '%' || :v || '%') AND (:w IS NULL OR day > :w)", {"v": "a", "w": None}, 1),
            ("VALUES (?, ?)", (1, DAY), 1), ("TABLE bookings LIMIT ?", (1,), 1),
            (where + "now() - start > ? * interval '1 day'", (30,), 1), (where + "price * ? < 9", (9.99,), 2),
            (where + "day >= :v AND day < :v + 7", DAY, 1), (where + "start >= :v AND start < :v + interval '1 day'", NOON, 1),
            (where + "(start, until) OVERLAPS (?, ?)", (NOON, LATER), 1), (where + "NOT :v AND during && tstzrange(:a, :b)",
                                                                         {"v": True, "a": NOON, "b": LATER}, 1)]
        for autocommit in True, False:
            relay = Relay()
            connection = self.connect(Server="127.0.0.1", Port=relay.port)
            connection.autocommit = autocommit
            cursor = connection.cursor()
            cursor.execute("SELECT 1")
            for text, values, most in cases:
                with self.subTest(text, values=values, autocommit=autocommit):
                    counts, errors = [], relay.errors
                    for _ in range(3):
                        before = relay.trips
                        cursor.execute(text, values if isinstance(values, (tuple, dict)) else {"v": values})
                        counts.append(relay.trips - before)
                    self.assertLessEqual(counts[0], most)
                    self.assertEqual(counts[1:], [1, 1])
                    self.assertEqual(relay.errors, errors)
            with self.subTest("money, whose form is known after two runs", autocommit=autocommit):
                for run in range(4):
                    before = relay.trips
                    cursor.execute("UPDATE bookings SET room = ? WHERE price::money > ?", ("1", 2.5))
                    self.assertLessEqual(relay.trips - before, 2 if run > 1 else 8)
            with self.subTest("a text column takes a number once the server has refused it", autocommit=autocommit):
                cursor.execute("SET LOCAL work_mem = '8MB'")
                for run in range(3):
                    before = relay.trips
                    cursor.execute(where + "room = ?", (7,))
                    self.assertLessEqual(relay.trips - before, 1 if run else 3 + (not autocommit))
            with self.subTest("what is wrong in itself", autocommit=autocommit):
                connection.commit()
                for value in 7, "a", 2.5:
                    before = relay.trips
                    with suppress(connection.Error):
                        cursor.execute("SELECT missing(?, room) FROM bookings", (value,))
                    self.assertLessEqual(relay.trips - before, 3 if autocommit else 5)
                    connection.rollback()
            with self.subTest("updates with gaps", autocommit=autocommit):
                before = relay.trips
                for price, day, room in itertools.product((9.99, None), (DAY, None), ("7", None)):
                    cursor.execute("UPDATE bookings SET price = coalesce(?, price), day = coalesce(?, day), room = coalesce(?, room)", (price, day, room))
                self.assertLessEqual(relay.trips - before, 8 + 2)
            with self.subTest("an import, and a wrong value", autocommit=autocommit):
                rows = [(day, price) for day in (None, "2024-02-03", "") for price in (None, "", "5")] * 4
                before, errors = relay.trips, relay.errors
                for _ in range(2):
                    cursor.executemany("INSERT INTO bookings (day, price) VALUES (nullif(:day, '')::date, nullif(:price, '')::numeric)", rows)
                self.assertLessEqual(relay.trips - before, 4)
                self.assertEqual(relay.errors, errors)
                connection.commit()
                for value, most in ("5", 1), ("x", 1), ("6", 1 + (not autocommit)):
                    before = relay.trips
                    with suppress(connection.Error):
                        cursor.execute(where + "id = :v", {"v": value})
                    self.assertLessEqual(relay.trips - before, most)
                connection.rollback()


if __name__ == "__main__":
    unittest.main()
