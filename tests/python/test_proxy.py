import os
import socket
import subprocess
import tempfile
import time
import unittest

import postgresql
from database import DatabaseTest
from server import free_port


def start_proxy(folder, rules="BasicAuth me secret"):
    """An HTTP proxy, which asks for a login unless other rules are given. Returns its process and port."""
    port = free_port()
    settings = os.path.join(folder, "tinyproxy.conf")
    with open(settings, "w") as file:
        file.write("Listen 127.0.0.1\nPort %d\nMaxClients 10\n%s\n" % (port, rules))
    process = subprocess.Popen(["tinyproxy", "-d", "-c", settings], stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
    for _ in range(3000):
        try:
            socket.create_connection(("127.0.0.1", port)).close()
            break
        except OSError:
            time.sleep(0.01)
    return process, port


class ProxyTest(DatabaseTest):
    @classmethod
    def setUpClass(cls):
        with tempfile.TemporaryDirectory() as folder:
            process, port = start_proxy(folder)
        cls.addClassCleanup(process.wait)
        cls.addClassCleanup(process.terminate)
        cls.proxy = {"Proxy Host Name": "127.0.0.1", "Proxy Port": port}

    def test_a_session_through_the_proxy(self):
        connection = self.connect(**self.proxy, **{"Proxy User Name": "me", "Proxy Password": "secret"})
        self.assertNotIn("secret", repr(connection))
        cursor = connection.cursor()
        text = "é" * 500000
        self.assertEqual(cursor.execute("SELECT CAST(:t AS text)", (text,)).fetchone(), (text,))

    def test_a_refusal(self):
        for login, code in (({}, 407), ({"Proxy User Name": "me", "Proxy Password": "wrong"}, 401)):
            with self.subTest(login), self.assertRaisesRegex(postgresql.OperationalError, "^HTTP error: %d " % code):
                self.connect(**self.proxy, **login)


if __name__ == "__main__":
    unittest.main()
