import base64
import os
import re
import resource
import socket
import subprocess
import time
import unittest

import postgresql
from database import LOGIN_PASSWORD, DatabaseTest, close, connect, psql
from server import Server

# Every name that a setting has, with a value that leaves an ordinary login working.
SETTINGS = [
    (("Connection Timeout", "ConnectionTimeout", "Connect Timeout", "ConnectTimeout"), "20"),
    (("IP Version", "IPVersion"), "ivIPv4"),
    (("EnablePgGIS",), "False"),
    (("Use SSL", "UseSSL"), "False"),
    (("SSL CA Cert", "SSL CACert", "SSLCACert"), "ca.pem"),
    (("SSL Cert", "SSLCert"), "client.pem"),
    (("SSL Cipher List", "SSL Cipher", "SSL Chipher List", "SSL CipherList", "SSL ChipherList",
      "SSLCipherList", "SSLChipherList"), "AES128-SHA"),
    (("SSL Key", "SSLKey"), "client.key"),
    (("SSL Key Password", "SSLKeyPassword"), "secret"),
    (("SSL Mode", "SSLMode"), "smDisable"),
    (("Ignore Server Certificate Validity", "SSLIgnoreServerCertificateValidity"), "False"),
    (("Ignore Server Certificate Constraints", "SSLIgnoreServerCertificateConstraints"), "False"),
    (("Trust Server Certificate", "SSLTrustServerCertificate"), "True"),
    (("Ignore Server Certificate Insecurity", "SSLIgnoreServerCertificateInsecurity"), "True"),
    (("Use Http", "UseHttp"), "False"),
    (("Http Url", "HttpUrl"), "http://localhost/tunnel"),
    (("Http User Name", "Http Username", "HttpUsername"), "somebody"),
    (("Http Password", "HttpPassword"), "secret"),
    (("Http Token", "HttpToken"), "secret"),
    (("Http Authentication Type", "HttpAuthenticationType"), "atBearerToken"),
    (("Http Trust Server Certificate", "HttpTrustServerCertificate"), "True"),
    (("Proxy Host Name", "Proxy Hostname", "ProxyHostname"), ""),
    (("Proxy Port", "ProxyPort"), "3128"),
    (("Proxy User Name", "Proxy Username", "ProxyUsername"), "somebody"),
    (("Proxy Password", "ProxyPassword"), "secret"),
    (("Use SSH", "UseSSH"), "False"),
    (("SSH Host Name", "SSH Hostname", "SSHHostname"), "localhost"),
    (("SSH Port", "SSHPort"), "2222"),
    (("SSH User Name", "SSH Username", "SSHUsername"), "somebody"),
    (("SSH Password", "SSHPassword"), "secret"),
    (("SSH Client Key", "SSH ClientKey", "SSHClientKey"), "id"),
    (("SSH Client Key Password", "SSH ClientKeyPassword", "SSHClientKeyPassword"), "secret"),
    (("SSH Server Key", "SSH ServerKey", "SSHServerKey"), "host"),
    (("SSH Storage Path", "SSH StoragePath", "SSHStoragePath"), "/tmp"),
    (("Protocol", "Protocol Version", "ProtocolVersion"), "pv30"),
    (("Schema", "Initial Schema", "InitialSchema"), "public"),
    (("Character Set", "CharacterSet", "Charset"), "UTF8"),
    (("Use Unicode", "UseUnicode"), "True"),
    (("Multiple Connections", "MultipleConnections"), "False"),
    (("Uuid With Braces", "UuidWithBraces"), "False"),
    (("DisablePooling", "disable_pooling"), "True"),
    (("PoolId", "pool_id"), "3"),
    (("Autocommit",), "False"),
    (("TimeKind",), "UTC"),
]

# Without these, settings of a protected road are refused.
SWITCHED_OFF = {"SSL Mode": "smDisable", "Use Http": False, "Use SSH": False}


def query(connection, statement):
    return connection.cursor().execute(statement).fetchone()[0]


class LoginTest(unittest.TestCase):
    def login(self, **parameters):
        connection = connect(**parameters)
        self.addCleanup(close, connection)
        return connection

    def test_each_way_to_log_in(self):
        networks = [("127.0.0.1", "ivIPv4")]
        if os.path.exists("/proc/net/if_inet6") and open("/proc/net/if_inet6").read():
            networks += [("::1", "ivIPv6"), ("::1", "ivIPBoth")]
        for server, version in networks:
            for role in "login_trust", "login_password", "login_md5", "login_scram":
                with self.subTest(server=server, role=role):
                    login = dict(Server=server, IPVersion=version, UserId=role)
                    self.assertEqual(query(self.login(Password=LOGIN_PASSWORD, **login), "SELECT current_user"), role)
                    if role != "login_trust":
                        for wrong in "login passwore", "":
                            with self.assertRaises(postgresql.OperationalError) as caught:
                                self.login(Password=wrong, **login)
                            self.assertNotIn("passwore", str(caught.exception))
                            self.assertEqual("No password was given" in str(caught.exception), not wrong)

    def test_a_refused_login_says_why(self):
        for wrong, code in ((dict(UserId="login_md5"), "28P01"), (dict(Database="no such database"), "3D000")):
            with self.subTest(**wrong), self.assertRaises(postgresql.PgOperationalError) as caught:
                self.login(**wrong)
            self.assertEqual((caught.exception.error_code, caught.exception.severity), (code, "FATAL"))
        with self.assertRaisesRegex(postgresql.OperationalError, "^Authentication failed$") as caught:
            self.login(Password="wrong")
        self.assertEqual((caught.exception.error_code, caught.exception.severity), ("28P01", "FATAL"))
        self.assertIn("password authentication failed for user", caught.exception.detail_msg)

    def test_any_password_works_as_a_keyword_argument(self):
        psql("DROP ROLE IF EXISTS odd; CREATE ROLE odd LOGIN")
        for password in ('semi;colon="x"', '"quoted"', "a/*b", " blanks ", "it's \\ back", "пароль", "--", "%s", "True",
                         "SSLMode=a;PWD: b", "x" * 500):
            with self.subTest(password=password):
                psql("ALTER ROLE odd PASSWORD $password$%s$password$" % password)
                self.assertEqual(query(self.login(UserId="odd", Password=password), "SELECT current_user"), "odd")
                text = 'Server=%s;Port=%s;Database=postgres;User=odd;Password="%s"' % (
                    os.environ["PGHOST"], os.environ["PGPORT"], password.replace('"', '""'))
                connection = postgresql.connect(text)
                self.assertEqual(postgresql.connect(connection.connectstring).connectstring, text)
                connection.close()

    def test_servers_that_are_elsewhere_than_the_program_thinks(self):
        """The error says what to do."""
        for server, message in (("::1", "IPVersion=ivIPv6"), ("/var/run/postgresql", "Server=localhost"),
                                ("/tmp/.s.PGSQL.5432", "peer")):
            with self.subTest(server), self.assertRaisesRegex(postgresql.OperationalError, message):
                self.login(Server=server)
        with self.assertRaisesRegex(postgresql.OperationalError, "IPVersion=ivIPv4"):
            self.login(Server="127.0.0.1", IPVersion="ivIPv6")

    def test_a_standby_of_a_server_with_serializable_transactions(self):
        """It refuses each query that does not name another level."""
        with Server() as server:
            server.become_standby("default_transaction_isolation = serializable\nclient_encoding = latin1\n")
            login = {"Server": "127.0.0.1", "Port": server.environment["PGPORT"], "Password": server.environment["PGPASSWORD"]}
            for schema, expected in (None, None), ('shop, "So uth", default', 'shop,"So uth","default"'), ('""', ""):
                with self.subTest(schema):
                    connection = self.login(Schema=schema, **login)
                    if schema:
                        self.assertEqual(query(connection, "SHOW search_path"), expected)
                    connection.cursor().execute("BEGIN ISOLATION LEVEL REPEATABLE READ")
                    self.assertEqual(query(connection, "SHOW client_encoding"), "UTF8")
                    self.assertEqual(query(connection, "SELECT 'é'"), "é")
            with open(server._path("log")) as log:
                log.seek(0, os.SEEK_END)
                for autocommit in True, False:
                    with self.assertRaisesRegex(postgresql.OperationalError, "cannot use serializable mode"):
                        query(self.login(Autocommit=autocommit, **login), "SELECT 1.5 :: float8")
                self.assertEqual(re.findall("STATEMENT: *(.*)", log.read()), ["SELECT 1.5 :: float8"] * 2)

    def test_passwords_that_have_another_usual_form(self):
        """For SCRAM the server keeps that one, unless the password has something that the rules refuse."""
        def set_password(role, password):
            psql("SET password_encryption = '%s'; ALTER ROLE %s PASSWORD '%s'" % (
                "md5" if role == "login_md5" else "scram-sha-256", role, password))
        for role in "login_scram", "login_md5", "login_password":
            self.addCleanup(set_password, role, LOGIN_PASSWORD)
            for password in ("m²", "5µm", "wait…", "my\u00a0password", "a\u200bb", "geho\u0308rt", "pass\u00adword", "ﾊﾟｽ", "㍿",
                             "\u00ad", "²\x7f", "²\u0378", "²😀", "a\u0340", "²\ue000", "\U0002f868", "aℵ", "a\ufc5e",
                             "\u05d0²\u05d0", "\u05d0²", "\u05d0a²\u05d0"):
                with self.subTest(role=role, password=ascii(password)):
                    set_password(role, password)
                    self.assertEqual(query(self.login(UserId=role, Password=password), "SELECT current_user"), role)

    def test_nobody_listens(self):
        with socket.socket() as unused:
            unused.bind(("127.0.0.1", 0))
            with self.assertRaises(postgresql.OperationalError):
                self.login(Port=unused.getsockname()[1])

    def test_a_silent_server_ends_in_a_time_out(self):
        with socket.socket() as silent:
            silent.bind(("127.0.0.1", 0))
            silent.listen()
            with self.assertRaises(postgresql.OperationalError):
                self.login(Port=silent.getsockname()[1], ConnectTimeout=1)

    def test_many_open_files(self):
        limits = resource.getrlimit(resource.RLIMIT_NOFILE)
        if limits[1] != resource.RLIM_INFINITY and limits[1] < 1200:
            self.skipTest("this user may not open 1200 files")
        resource.setrlimit(resource.RLIMIT_NOFILE, (max(limits[0], 1200), limits[1]))
        self.addCleanup(resource.setrlimit, resource.RLIMIT_NOFILE, limits)
        for _ in range(1100):
            self.addCleanup(os.close, os.open(os.devnull, os.O_RDONLY))
        self.assertEqual(query(self.login(), "SELECT 42"), 42)

    def test_what_must_be_encrypted_never_goes_in_the_clear(self):
        for wish in (dict(SSLMode="smRequire"), dict(SSLMode="smVerifyCA"), dict(SSLMode="smVerifyFull"),
                     dict(UseSSL=True), dict(UseSSL=True, SSLMode="smDisable"), dict(UseSSL=True, SSLMode="smAllow"),
                     {"SSLMode": "smRequire", "SSL Mode": "smDisable"}, dict(Schema="public;SSLMode=smRequire")):
            with self.subTest(**wish):
                # login_clear is refused on an encrypted connection, so it gets in only when the wish is ignored.
                with self.assertRaises(postgresql.OperationalError):
                    self.login(UserId="login_clear", Password=LOGIN_PASSWORD, **wish)
        login = "Server=%s;Port=%s;Database=postgres;User=login_clear;Password=%s;" % (
            os.environ["PGHOST"], os.environ["PGPORT"], LOGIN_PASSWORD)
        postgresql.connect(login + "Schema=public").close()
        for separator in "", " ", "\n", "\u00a0", ",", "\uff1b", "?", "'", "/*;*/":
            for wish in "SSLMode=smRequire", "SSL Mode = smVerifyFull", "sslmode=require", "UseSSL: True", "ssl=true":
                for setting in "Schema=public", "TimeKind=tkUTC":
                    with self.subTest(setting + separator + wish), self.assertRaises(postgresql.OperationalError):
                        postgresql.connect(login + setting + separator + wish)

    def test_a_closed_session_leaves_the_server(self):
        endings = {"close()": lambda connection: connection.close(), "dropped": lambda connection: None}
        for name, end in endings.items():
            with self.subTest(name):
                connection = connect()
                process = query(connection, "SELECT pg_backend_pid()")
                end(connection)
                del connection
                for _ in range(100):
                    left = psql("SELECT count(*) FROM pg_stat_activity WHERE pid = %d" % process)
                    if left == "0":
                        break
                    time.sleep(0.05)
                self.assertEqual(left, "0")


class ParameterTest(unittest.TestCase):
    def setUp(self):
        self.text = "Port=%(PGPORT)s;Database=%(PGDATABASE)s" % os.environ
        self.login = {"Server": os.environ["PGHOST"], "UserId": "login_scram", "Password": LOGIN_PASSWORD}

    def check(self, *arguments, **parameters):
        connection = postgresql.connect(*arguments, **parameters)
        self.addCleanup(close, connection)
        self.assertEqual(query(connection, "SELECT current_user"), "login_scram")
        return connection

    def test_names_of_the_login(self):
        for key, names in (("Server", ("Data Source", "Server", "Host", "host")),
                           ("UserId", ("User ID", "UserID", "UID", "User", "User Name", "UserName", "user")),
                           ("Password", ("Password", "PWD", "password"))):
            others = {name: value for name, value in self.login.items() if name != key}
            for name in names:
                with self.subTest(name):
                    self.check("%s;%s=%s" % (self.text, name, self.login[key]), **others)
                    self.check(self.text, **{name: self.login[key]}, **others)

    def test_every_setting_is_known_by_all_its_names(self):
        for names, value in SETTINGS:
            others = {name: off for name, off in SWITCHED_OFF.items() if name not in names}
            for name in names:
                with self.subTest(name):
                    self.check("%s;%s=%s" % (self.text, name, value), **others, **self.login).close()
                    self.check(self.text, **{name.upper(): value}, **others, **self.login).close()

    def test_a_forgotten_switch(self):
        """Whoever names a certificate or a gateway must not end up without it."""
        self.addCleanup(setattr, postgresql.connection_pool, "enabled", False)
        for name, value, switches in (("SSLCACert", "ca.pem", ("SSL Mode", "Use SSL")), ("SSL Cert", "client.pem", ("SSL Mode", "Use SSL")),
                                      ("Trust Server Certificate", "False", ("SSL Mode", "Use SSL")), ("SSHPort", "22", ("Use SSH",)),
                                      ("SSH Host Name", "gate", ("Use SSH",)), ("HttpUrl", "http://localhost/", ("Use Http",))):
            pair = "%s=%s" % (name, value)
            with self.subTest(name):
                for text, parameters in ((self.text + ";" + pair, {}), (pair + ";" + self.text, {switches[0]: None}), (self.text, {name: value})):
                    with self.assertRaisesRegex(postgresql.OperationalError, "has no effect without " + switches[0]):
                        self.check(text, **parameters, **self.login)
                for switch in switches:
                    off = SWITCHED_OFF.get(switch, False)
                    for postgresql.connection_pool.enabled in False, True:
                        self.check("%s;%s;%s=%s" % (pair, self.text, switch, off), **self.login)
                        connection = self.check("%s;%s=%s" % (self.text, switch, off), **{name: value}, **self.login)
                        self.check(connection.connectstring)
        self.check(self.text, SSLCACert="", SSHHostName="", **self.login)  # They ask for nothing.

    def test_quoted_values(self):
        psql("""DROP ROLE IF EXISTS "a;b=""c"; CREATE ROLE "a;b=""c" LOGIN PASSWORD 'x=;"y'""")
        connection = postgresql.connect(
            ' server = %s ; %s; ; User = "a;b=""c" ;Password="x=;""y";' % (os.environ["PGHOST"], self.text))
        self.addCleanup(close, connection)
        self.assertEqual(query(connection, "SELECT current_user"), 'a;b="c')

    def test_effects(self):
        psql("CREATE SCHEMA IF NOT EXISTS elsewhere; GRANT USAGE ON SCHEMA elsewhere TO PUBLIC")
        value = "'a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11'::uuid"
        for parameters, statement, expected in (
                ({"Schema": "elsewhere"}, "SELECT current_schema()", "elsewhere"),
                ({}, "SELECT current_schema()", "public"),
                ({}, "SHOW client_encoding", "UTF8"),
                ({"Character Set": "LATIN1"}, "SHOW client_encoding", "LATIN1"),
                ({"Character Set": "LATIN1"}, "SELECT 'é' || length('é')", "é1"),
                ({"Use Unicode": True}, "SELECT 'é€😀'", "é€😀"),
                ({}, "SELECT " + value, "{a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11}"),
                ({"Uuid With Braces": False}, "SELECT " + value, "a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11")):
            with self.subTest(parameters):
                self.assertEqual(query(self.check(self.text, **parameters, **self.login), statement), expected)

    def test_what_is_none_is_not_given(self):
        names = [name for names, _ in SETTINGS for name in names[:1]]
        connection = self.check(None, Port=os.environ["PGPORT"], Database=os.environ["PGDATABASE"], PWD=None, UID=None,
                                **dict.fromkeys(names), **self.login)
        self.assertEqual(query(connection, "SHOW search_path"), '"$user", public')
        self.assertNotIn("None", connection.connectstring)
        for arguments, parameters in ((None,), {}), ((), {"Server": None}):
            with self.assertRaisesRegex(postgresql.ProgrammingError, "^no arguments specified$"):
                postgresql.connect(*arguments, **parameters)

    def test_pairs_without_semicolons(self):
        """Nothing is sent, and no text shows the password."""
        address = "Server=%(PGHOST)s;Port=%(PGPORT)s" % os.environ
        for text in ("Server=no.invalid,Port=1,User=me,Password=Hu5h==", address + ";User=me, Password=Hu5h", address + "&User=me&Password=Hu5h",
                     address + ",Password=Hu5h;User=me", "Password=Hu5h,User=me," + address, address + "|User=me|Password=Hu5h",
                     address + ";User=me;Password:Hu5h==", address + ";User=me,Password:Hu5h", address + ";Pasword:Hu5h;User=me",
                     address + ";Password Hu5h=;User=me", "{'Server': 'no.invalid', 'Password': 'Hu5h'}",
                     "postgresql://me:Hu5h@no.invalid/shop", "postgresql://me:Hu5h@no.invalid/shop?sslmode=require", "postgres://me:Hu5h=5@no.invalid/",
                     "host=no.invalid dbname=shop", "host=no.invalid dbname=shop user=me password=Hu5h", "dbname=shop password=Hu5h"):
            with self.subTest(text), self.assertRaisesRegex(postgresql.OperationalError,
                                                            "(separated by semicolons|no pair of name and value|is unknown).* is written like") as caught:
                postgresql.connect(text)
            self.assertNotIn("Hu5h", str(caught.exception))
        for address in "http://no.invalid/a,b?user=me&password=x", "no.invalid/?user=me&password=x":
            self.check(self.text + ";UseHttp=False;HttpUrl=" + address, **self.login)

    def test_mistakes(self):
        for text, error, message in (
                ("Nonsense=1", postgresql.OperationalError, "Connection parameter name is unknown: Nonsense"),
                ("dbname=x", postgresql.OperationalError, "Connection parameter name is unknown: dbname. A connection is written like Server="),
                ("DSN=x", postgresql.OperationalError, "Connection parameter name is unknown: DSN"),
                ("=5", postgresql.OperationalError, "Connection parameter name missing"),
                ("port=1", postgresql.OperationalError, "Connection parameter can't be added twice: port"),
                ("SSL Mode=require", postgresql.OperationalError, "Invalid connection parameter or value"),
                ("SSL Mode=", postgresql.OperationalError, "Invalid connection parameter or value"),
                ("Use SSL=yes", postgresql.OperationalError, "Invalid connection parameter or value"),
                ("Proxy Port=abc", postgresql.OperationalError, "Invalid connection parameter or value")):
            with self.subTest(text), self.assertRaises(error) as caught:
                self.check(self.text + ";" + text, **self.login)
            self.assertIn(message, str(caught.exception))
        with self.assertRaisesRegex(postgresql.ProgrammingError, "^no arguments specified$"):
            postgresql.connect()
        with self.assertRaisesRegex(postgresql.ProgrammingError, "^incorrect number of arguments$"):
            postgresql.connect("Server=a", "Port=1")
        with self.assertRaises(TypeError):
            postgresql.connect(5)
        self.check(self.text + ";DSN=", **self.login)

    def test_connectstring(self):
        server, port = os.environ["PGHOST"], os.environ["PGPORT"]
        connection = self.check("Server=%s;Port=%s" % (server, port), Database="postgres", user="login_scram",
                                PWD=LOGIN_PASSWORD)
        self.assertEqual(connection.connectstring, "Server=%s;Port=%s;Database=postgres;user=login_scram;PWD=%s"
                         % (server, port, LOGIN_PASSWORD))

    def test_no_secret_in_any_text(self):
        secret = "Hu5h;Hu5h"
        names = [name for names, value in SETTINGS if value == "secret" for name in names]
        connection = self.check(self.text, **{name: secret for names, value in SETTINGS if value == "secret"
                                              for name in names[:1]}, **SWITCHED_OFF, **self.login)
        self.assertNotIn("Hu5h", repr(connection))
        self.assertNotIn(LOGIN_PASSWORD, repr(connection))
        for name in names + ["Password", "PWD"]:
            login = {"Server": self.login["Server"], "UserId": "login_scram", name: secret}
            for mistake in {}, {"Nonsense": 1}, {"SSLMode": "x"}, {"Port": 1}:
                with self.subTest(name, mistake=mistake), self.assertRaises(postgresql.Error) as caught:
                    postgresql.connect(self.text, **login, **mistake)
                self.assertNotIn("Hu5h", str(caught.exception) + repr(caught.exception))
        # From an environment in another encoding.
        for arguments, parameters in (("Password=Hu5h\udce4",), {}), ((), {"Password": "Hu5h\udce4"}):
            with self.assertRaises(UnicodeError) as caught:
                postgresql.connect(*arguments, **parameters)
            self.assertNotIn("Hu5h", repr(caught.exception))

    def test_no_login_of_an_address_in_any_text(self):
        for address in "https://me:Hu5h@no.invalid/tunnel", "https://Hu5h@no.invalid/", "https://no.invalid/tunnel.php?key=Hu5h", \
                       "https://me:Hu5h/Hu5h?Hu5h#Hu5h@no.invalid/", "me:Hu5h@no.invalid":
            with self.subTest(address):
                self.assertNotIn("Hu5h", repr(self.check(self.text, UseHttp=False, HttpUrl=address, **self.login)))
                for wrong in {"Server": address}, {"Proxy Host Name": address, "Proxy Port": 1}, {"UseHttp": True, "HttpUrl": address}, \
                             {"Port": address}, {"SSLMode": address}:
                    with self.assertRaises(postgresql.Error) as caught:
                        postgresql.connect(**{"Server": self.login["Server"], "Connect Timeout": 2, **wrong})
                    self.assertNotIn("Hu5h", str(caught.exception))

    def test_a_key_in_the_place_of_its_file(self):
        """Programs that have it from a vault pass it so."""
        key = subprocess.run(["openssl", "genpkey", "-algorithm", "ed25519"], stdout=subprocess.PIPE, text=True, check=True).stdout
        secret = key.split("\n")[1]
        packed = base64.b64encode(key.encode()).decode()
        binary = base64.b64decode(secret)
        tls = {"SSLMode": "smRequire", "SSLTrustServerCertificate": True}
        ssh = {"UseSSH": True, "SSHHostName": "127.0.0.1", "SSHPort": 1, "SSHUserName": "me"}
        for name, others in (("SSL CA Cert", tls), ("SSL Cert", tls), ("SSL Key", dict(tls, SSLCert=os.environ["PGSSLROOTCERT"])),
                             ("SSH Client Key", ssh), ("SSH Server Key", ssh)):
            for form in key, key.replace("\n", "\\n"), secret, packed, binary.decode("latin-1"), str(binary):
                with self.subTest(name, form=form):
                    with self.assertRaisesRegex(postgresql.OperationalError, "^%s must be the name of a file" % name) as caught:
                        self.check(self.text, **others, **self.login, **{name: form})
                    self.assertNotIn(form, str(caught.exception))
                    self.assertNotIn(form, repr(self.check(self.text, **SWITCHED_OFF, **self.login, **{name: form})))  # It is not used.


class ConnectionTest(DatabaseTest):
    def test_closed(self):
        cursor = self.cursor
        self.assertIn("connected=True", repr(self.connection))
        self.assertIsInstance(self.connection.id, int)
        self.connection.close()
        self.assertIn("connected=False", repr(self.connection))
        self.assertEqual([getattr(self.connection, name) for name in ("id", "pooled", "pool_id", "autocommit")], [None] * 4)
        for use in (self.connection.close, self.connection.cursor, self.connection.commit, self.connection.rollback,
                    self.connection.cleartypecast, lambda: setattr(self.connection, "autocommit", False)):
            with self.assertRaisesRegex(postgresql.InterfaceError, "^connection is closed$"):
                use()
        with self.assertRaises(postgresql.InterfaceError):
            cursor.execute("SELECT 1")

    def test_a_lost_session(self):
        """It shows before the next statement, which still tells why."""
        psql("SELECT pg_terminate_backend(%d)" % self.fetch("SELECT pg_backend_pid()"))
        deadline = time.monotonic() + 20
        while "connected=True" in repr(self.connection) and time.monotonic() < deadline:
            time.sleep(0.01)
        self.assertIn("connected=False", repr(self.connection))
        with self.assertRaisesRegex(postgresql.OperationalError, "^terminating connection") as raised:
            self.cursor.execute("SELECT 1")
        self.assertEqual(raised.exception.severity, "FATAL")

    def test_exceptions_of_the_connection(self):
        for name in ("Warning", "Error", "InterfaceError", "DatabaseError", "DataError", "OperationalError",
                     "IntegrityError", "InternalError", "ProgrammingError", "NotSupportedError"):
            self.assertIs(getattr(self.connection, name), getattr(postgresql, name))

    def test_a_cursor_keeps_its_connection(self):
        self.assertEqual(connect().cursor().execute("SELECT 42").fetchall(), [(42,)])


if __name__ == "__main__":
    unittest.main()
