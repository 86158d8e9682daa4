"""Runs a command beside a PostgreSQL server of its own, which is gone when the command has ended.

    server.py COMMAND [ARGUMENTS...]

PGHOST, PGPORT, PGUSER, PGPASSWORD and PGDATABASE name a superuser who logs in over TCP with SCRAM, and
the server's own programs (psql, pg_dump) come first in PATH. The roles of LOGINS exist as well, one for each
way to log in; their password is LOGIN_PASSWORD. Any other role that a test creates logs in with SCRAM.
"""
import glob
import hashlib
import os
import pwd
import secrets
import shutil
import signal
import socket
import subprocess
import sys
import tempfile
import time

BUILD = os.path.join(os.path.dirname(os.path.abspath(__file__)), "..", "..", "build")

# Of other programs, where a test runs with the libraries of the sanitizers.
ENVIRONMENT = {name: value for name, value in os.environ.items() if name != "LD_PRELOAD"}

LOGIN_PASSWORD = "login password"
LOGINS = ("login_trust", "login_password", "login_md5", "login_scram", "login_tls", "login_clear")

ACCESS = """
hostssl   all login_clear    all reject
hostnossl all login_tls      all reject
host      all login_trust    all trust
host      all login_password all password
host      all login_md5      all md5
host      all login_scram    all scram-sha-256
host      all all            all scram-sha-256
"""

SETTINGS = """
listen_addresses = '127.0.0.1,::1'
unix_socket_directories = ''
max_connections = 200
shared_buffers = 256MB
fsync = off
synchronous_commit = off
full_page_writes = off
wal_level = minimal
max_wal_senders = 0
ssl = on
timezone = 'UTC'
log_timezone = 'UTC'
"""

ROLES = "".join("CREATE ROLE %s LOGIN PASSWORD '%s';\n" % (name, LOGIN_PASSWORD) for name in LOGINS) + """
SET password_encryption = 'md5';
ALTER ROLE login_md5 PASSWORD '%s';
""" % LOGIN_PASSWORD


class Server:
    """A fresh cluster in a temporary folder on a free port. Use it in a `with` statement."""

    def __init__(self):
        self._programs = _server_programs()
        # PostgreSQL refuses to run as root. The death signal ends it even when this process is killed.
        self._launcher = ["setpriv", "--pdeathsig", "QUIT"]
        if os.getuid() == 0:
            self._launcher += ["--reuid", "postgres", "--regid", "postgres", "--clear-groups"]
        self._folder = None
        self._process = None
        self._configured = 0
        self.environment = {}

    def __enter__(self):
        try:
            self._folder = tempfile.mkdtemp(prefix="postgresql-test-")
            if os.getuid() == 0:
                owner = pwd.getpwnam("postgres")
                os.chown(self._folder, owner.pw_uid, owner.pw_gid)
            self._create_cluster()
            self._start()
            return self
        except BaseException:
            self.__exit__()
            raise

    def __exit__(self, *_):
        if self._process:
            self._process.send_signal(signal.SIGQUIT)
            self._process.wait()
        if self._folder:
            shutil.rmtree(self._folder, ignore_errors=True)

    def _path(self, name):
        return os.path.join(self._folder, name)

    def _run(self, *command, **options):
        command = self._launcher + list(command)
        done = subprocess.run(command, cwd=self._folder, env=ENVIRONMENT, stderr=subprocess.PIPE, **options)
        if done.returncode:
            raise RuntimeError("%s failed:\n%s" % (" ".join(command), done.stderr.decode(errors="replace")))

    def _create_cluster(self):
        """Unpacks the cluster that an earlier run has kept in the build folder, or makes it."""
        recipe = "\n".join((self._programs, ACCESS, SETTINGS, ROLES)).encode()
        kept = os.path.join(BUILD, "cluster-%s.tar" % hashlib.sha256(recipe).hexdigest()[:12])
        if not os.path.exists(kept):
            self._initialize_cluster()
            os.makedirs(BUILD, exist_ok=True)
            descriptor, unfinished = tempfile.mkstemp(dir=BUILD)  # Only its owner may read the password inside.
            with os.fdopen(descriptor, "wb") as archive:
                self._run("tar", "-c", "data", "password", stdout=archive)
            os.replace(unfinished, kept)
        else:
            with open(kept, "rb") as archive:
                self._run("tar", "-x", stdin=archive)

    def _initialize_cluster(self):
        self._run("tee", "password", input=secrets.token_hex(16).encode(), stdout=subprocess.DEVNULL)
        self._run(self._programs + "/initdb", "--pgdata=data", "--username=postgres", "--pwfile=password",
                  "--auth=scram-sha-256", "--encoding=UTF8", "--locale=C.UTF-8", "--no-sync",
                  stdout=subprocess.DEVNULL)
        self._run("tee", "data/pg_hba.conf", input=ACCESS.encode(), stdout=subprocess.DEVNULL)
        self._run("tee", "-a", "data/postgresql.conf", input=SETTINGS.encode(), stdout=subprocess.DEVNULL)
        self._run("openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-days", "3650",
                  "-keyout", "data/server.key", "-out", "data/server.crt", "-subj", "/CN=localhost",
                  "-addext", "subjectAltName=DNS:localhost,IP:127.0.0.1,IP:::1", stdout=subprocess.DEVNULL)
        self._run(self._programs + "/postgres", "--single", "-D", "data", "postgres",
                  input=ROLES.encode(), stdout=subprocess.DEVNULL)

    def _start(self):
        for _ in range(5):  # Another program may take the port before the server does.
            port = free_port()
            with open(self._path("log"), "ab") as log:
                self._process = subprocess.Popen(
                    self._launcher + [self._programs + "/postgres", "-D", "data", "-p", str(port)],
                    cwd=self._folder, env=ENVIRONMENT, stdin=subprocess.DEVNULL, stdout=log, stderr=log,
                    start_new_session=True)  # Ctrl-C is for the command, not for the server.
            if self._wait_until_ready():
                break
        else:
            with open(self._path("log"), errors="replace") as log:
                raise RuntimeError("the PostgreSQL server does not start:\n" + log.read())
        with open(self._path("password")) as file:
            password = file.read()
        self.environment = {
            "PGHOST": "127.0.0.1", "PGPORT": str(port), "PGDATABASE": "postgres",
            "PGUSER": "postgres", "PGPASSWORD": password,
            "PGSSLMODE": "disable", "PGSSLROOTCERT": self._path("data/server.crt"),
            # Debian has other servers in /usr/sbin, where the programs of ordinary users are not looked for.
            "PATH": os.pathsep.join((self._programs, os.environ.get("PATH", os.defpath), "/usr/sbin")),
        }

    def configure(self, settings="", certificate=None, authority=None, access=ACCESS):
        """Other settings, certificate and pg_hba.conf for the sessions that begin from now on. `certificate` is the path of
        a chain and a key without their endings. `authority` is the path of the one that vouches for clients."""
        self._configured += 1
        contents = {"postgresql.auto.conf": "%s\ntest.configured = %d\n" % (settings, self._configured),
                    "pg_hba.conf": access + "\nhost all all ::1/128 scram-sha-256\n"}
        paths = {"server.crt": certificate + ".chain.crt", "server.key": certificate + ".key"} if certificate else {}
        if authority:
            paths["clients.crt"] = authority
            contents["postgresql.auto.conf"] += "ssl_ca_file = 'clients.crt'\n"
        for name, path in paths.items():
            with open(path) as file:
                contents[name] = file.read()
        for name, content in contents.items():
            with open(self._path("data/" + name), "w") as file:  # Owner and permissions stay.
                file.write(content)
        self._process.send_signal(signal.SIGHUP)
        for _ in range(1000):
            done = subprocess.run(["psql", "-XAtqc", "SELECT current_setting('test.configured', true)"], text=True,
                                  env={**ENVIRONMENT, **self.environment, "PGHOST": "::1"},
                                  stdout=subprocess.PIPE, stderr=subprocess.DEVNULL)
            if done.stdout.strip() == str(self._configured):
                return
            time.sleep(0.01)
        with open(self._path("log"), errors="replace") as log:
            raise RuntimeError("the server does not take its new settings:\n" + log.read()[-2000:])

    def become_standby(self, settings):
        """From now on the server only replays what another one writes, which is nothing, and answers who reads. It has these
        settings, and another port."""
        for is_standby in False, True:  # The first start makes the log one that can be replayed.
            self._process.send_signal(signal.SIGINT)
            self._process.wait()
            with open(self._path("data/postgresql.auto.conf"), "w") as file:
                file.write("wal_level = replica\n" + settings)
            if is_standby:
                self._run("touch", "data/standby.signal")
            self._start()

    def _wait_until_ready(self):
        while self._process.poll() is None:
            try:
                with open(self._path("data/postmaster.pid")) as file:
                    if file.read().split()[-1] == "ready":
                        return True
            except (OSError, IndexError):
                pass  # The server has not written the file yet.
            time.sleep(0.01)
        return False


def _server_programs():
    """The folder of the newest installed server."""
    folders = glob.glob("/usr/lib/postgresql/*/bin/postgres")
    if not folders:
        sys.exit("No PostgreSQL server is installed (Debian's package is called postgresql).")
    return os.path.dirname(max(folders, key=lambda path: int(path.split("/")[4])))


def free_port():
    """For a program that is told where to listen. It is below those that the system hands out by itself: another test, or any
    connection, could have got one of them before the program does."""
    while True:
        with socket.socket() as probe:
            try:
                probe.bind(("127.0.0.1", 10000 + secrets.randbelow(22768)))
                return probe.getsockname()[1]
            except OSError:
                pass  # Somebody has it.


def main():
    if len(sys.argv) < 2:
        sys.exit(__doc__)
    signal.signal(signal.SIGTERM, lambda number, _: sys.exit(128 + number))
    signal.signal(signal.SIGHUP, signal.getsignal(signal.SIGTERM))
    with Server() as server:
        command = subprocess.Popen(sys.argv[1:], env={**os.environ, **server.environment})
        signal.signal(signal.SIGINT, signal.SIG_IGN)  # The terminal sends it to the command as well.
        for number in (signal.SIGTERM, signal.SIGHUP):
            signal.signal(number, lambda number, _: command.send_signal(number))
        status = command.wait()
    return status if status >= 0 else 128 - status


if __name__ == "__main__":
    sys.exit(main())
