import os
import re
import subprocess
import sys
import tempfile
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
