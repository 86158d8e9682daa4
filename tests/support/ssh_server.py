#!/usr/bin/env python3
"""A real OpenSSH server on loopback, with keys and settings of its own, which is gone when it is no longer needed.

    ssh_server.py [SETTING...]

prints the port and the folder with the keys, and runs until its input ends. Settings are those of sshd_config, such as
"Ciphers aes256-ctr"; the first one of a name counts.
"""
import os
import pwd
import shutil
import signal
import socket
import subprocess
import sys
import tempfile
import time

from server import ENVIRONMENT, free_port

HOST_KEYS = ("rsa", "ecdsa", "ed25519")

SETTINGS = """
AddressFamily inet
ListenAddress 127.0.0.1
Port {port}
PidFile none
AuthorizedKeysFile {folder}/authorized_keys
StrictModes no
UsePAM no
PermitRootLogin yes
PrintMotd no
MaxStartups 200
MaxSessions 200
Subsystem sftp internal-sftp
SetEnv HOME={folder}
"""


def make_key(path, *arguments):
    subprocess.run(["ssh-keygen", "-q", "-f", path, *(arguments or ("-t", "ed25519")),
                    *(() if "-N" in arguments else ("-N", ""))], check=True, env=ENVIRONMENT)
    return path


def descendants(parent):
    """The processes that this one has started, and so on. Those that serve a connection leave its group."""
    try:
        with open("/proc/%d/task/%d/children" % (parent, parent)) as file:
            children = [int(child) for child in file.read().split()]
    except OSError:
        return []  # It has ended.
    return [process for child in children for process in descendants(child) + [child]]


class SshServer:
    """Use it in a `with` statement. The user is the one who runs the test and logs in with the key in `client_key`."""

    def __init__(self, *settings, host_keys=HOST_KEYS):
        self.settings = settings
        self.host_keys = host_keys
        self.user = pwd.getpwuid(os.getuid()).pw_name
        self._process = None

    def __enter__(self):
        self.folder = tempfile.mkdtemp(prefix="ssh-test-")
        try:
            for kind in self.host_keys:
                make_key(self.path("host_" + kind), "-t", kind)
            self.client_key = make_key(self.path("client"))
            self.authorize(self.client_key)
            if os.getuid() == 0:
                os.makedirs("/run/sshd", exist_ok=True)  # Where sshd locks in its unprivileged half.
            for _ in range(5):  # Another program may take the port before the server does.
                if self._start():
                    return self
            with open(self.path("log")) as log:
                raise RuntimeError("sshd does not start:\n" + log.read())
        except BaseException:
            self.__exit__()
            raise

    def __exit__(self, *_):
        self.stop()
        shutil.rmtree(self.folder, ignore_errors=True)

    def path(self, name):
        return os.path.join(self.folder, name)

    def authorize(self, key):
        with open(key + ".pub") as public, open(self.path("authorized_keys"), "a") as authorized:
            authorized.write(public.read())

    def stop(self):
        """Ends the server and its connections."""
        if self._process:
            for process in descendants(self._process.pid) + [self._process.pid]:
                try:
                    os.kill(process, signal.SIGKILL)
                except ProcessLookupError:
                    pass  # It has ended first.
            self._process.wait()
            self._process = None

    def _start(self):
        self.port = free_port()
        with open(self.path("config"), "w") as config:
            config.write("\n".join(self.settings) + SETTINGS.format(port=self.port, folder=self.folder))
            config.writelines("HostKey %s\n" % self.path("host_" + kind) for kind in self.host_keys)
        with open(self.path("log"), "a") as log:
            self._process = subprocess.Popen(
                ["setpriv", "--pdeathsig", "KILL", shutil.which("sshd") or "/usr/sbin/sshd", "-D", "-e",
                 "-f", self.path("config")], stdin=subprocess.DEVNULL, stdout=log, stderr=log,
                env=ENVIRONMENT, start_new_session=True)
        while self._process.poll() is None:
            try:
                socket.create_connection(("127.0.0.1", self.port)).close()
                return True
            except OSError:
                time.sleep(0.01)
        return False


def main():
    with SshServer(*sys.argv[1:]) as server:
        print(server.port, server.folder, flush=True)
        signal.signal(signal.SIGTERM, signal.SIG_IGN)  # It comes with the end of the input, and must not interrupt the cleaning.
        sys.stdin.read()


if __name__ == "__main__":
    main()
