import os
import re
import signal
import subprocess
import sys
import tempfile
import time
import unittest

import postgresql

ROOT = os.path.join(os.path.dirname(os.path.abspath(__file__)), "..", "..")


def can_build():
    """Of the interpreters of a machine, usually one has what building takes. Nothing is fetched for a test."""
    try:
        import setuptools
        import wheel
    except ImportError:
        return False
    return int(setuptools.__version__.split(".")[0]) >= 61 and "LD_PRELOAD" not in os.environ


class InstallTest(unittest.TestCase):
    @unittest.skipUnless(can_build(), "this Python cannot build packages, or runs with sanitizers")
    def test_first_program_after_pip_install(self):
        with open(os.path.join(ROOT, "README.md")) as file:
            program = re.search("```python\n(.+?)```", file.read(), re.DOTALL).group(1)
        environment = {name: value for name, value in os.environ.items() if not name.startswith("PYTHON")}

        with tempfile.TemporaryDirectory() as folder:
            def run(*command):
                done = subprocess.run(command, env=environment, stdout=subprocess.PIPE, stderr=subprocess.STDOUT, cwd=folder,
                                      encoding="utf-8")
                self.assertEqual(done.returncode, 0, done.stdout)
                return done.stdout

            run(sys.executable, "-m", "venv", "--system-site-packages", folder)
            python = os.path.join(folder, "bin", "python")
            run(python, "-m", "pip", "install", "--no-build-isolation", "--no-index", ROOT)
            self.assertEqual(run(python, "-c", program), "Earth 1\nMars 2\n")

            described = run(python, "-m", "pip", "show", "--files", "postgresql")
            self.assertIn("\nVersion: %s\n" % postgresql.version, described)
            files = [name for name in described.partition("Files:\n")[2].split() if "dist-info" not in name]
            self.assertEqual(len(files), 1, files)
            module = os.path.join(re.search("Location: (.+)", described).group(1), files[0])
            self.assertLess(os.path.getsize(module), 6_000_000)  # Without what only a debugger reads.


# Replaces the folders of the machine for one process, and apt-get.
INSTALL = """
mount --bind sbin /usr/sbin && mount --bind etc /etc/postgresql-common || exit 99
source %s/tests/support/prepare.sh
PATH=$PWD/bin:$PATH
install_packages no-such-package
""" % ROOT


@unittest.skipUnless(subprocess.run(["unshare", "-rm", "true"], stderr=subprocess.DEVNULL).returncode == 0,
                     "this machine lets nobody replace its folders")
class PackagesTest(unittest.TestCase):
    """While packages are installed, Debian is told to start no services. That must go with it."""

    def install(self, apt_get, end=None, policy=None, count=1):
        """Returns the statuses, and the files that are there meanwhile and afterwards."""
        with tempfile.TemporaryDirectory() as folder:
            for name in "sbin", "etc", "bin":
                os.mkdir(os.path.join(folder, name))
            if policy:
                with open(os.path.join(folder, "sbin", "policy-rc.d"), "w") as file:
                    file.write(policy)
            program = os.path.join(folder, "bin", "apt-get")
            with open(program, "w") as file:
                file.write("#!/bin/sh\ntouch started\n" + apt_get)
            os.chmod(program, 0o755)

            def files():
                return sorted(name for place in ("sbin", "etc") for _, _, names in os.walk(os.path.join(folder, place)) for name in names)
            runs = [subprocess.Popen(["unshare", "-rm", "bash", "-c", INSTALL], cwd=folder, start_new_session=True, stderr=subprocess.DEVNULL)
                    for _ in range(count)]
            while runs[0].poll() is None and not os.path.exists(os.path.join(folder, "started")):
                time.sleep(0.01)
            meanwhile = files()
            if end:
                end(runs[0].pid)
            return [run.wait() for run in runs], meanwhile, files()

    def test_every_end(self):
        ours = ["none-for-tests.conf", "policy-rc.d"]
        for case, arguments, status in (
                ("done", ("sleep 0.1",), 0), ("failed", ("sleep 0.1; exit 100",), 100),
                ("Ctrl-C", ("exec sleep 5", lambda pid: os.killpg(pid, signal.SIGINT)), 130),
                ("closed terminal", ("exec sleep 5", lambda pid: os.killpg(pid, signal.SIGHUP)), 143),
                ("kill", ("exec sleep 1", lambda pid: os.kill(pid, signal.SIGTERM)), 143)):
            with self.subTest(case):
                self.assertEqual(self.install(*arguments), ([status], ours, []))
        self.assertEqual(self.install("sleep 0.1", policy="#!/bin/sh\nexit 7\n"), ([0], ours, ["policy-rc.d"]))
        self.assertEqual(self.install("ls sbin/policy-rc.d && sleep 0.1 && ls sbin/policy-rc.d", count=2), ([0, 0], ours, []))
