"""Runs test suites, as many at a time as there are cores, each beside a server of its own, and adds up their numbers.

    run_suites.py [--only PATTERN] [--cpp FOLDER]... [--python PROGRAM FOLDER]...

FOLDER is the build folder whose C++ tests run, or whose module the Python tests load. The status is 1 when a test fails, or
when one of the PATTERN is skipped: somebody wants to see it run. It is 2 when there is none.
"""
import argparse
import glob
import os
import re
import subprocess
import sys
import time
from concurrent.futures import ThreadPoolExecutor

SUPPORT = os.path.dirname(os.path.abspath(__file__))
PATIENCE = 1200  # Seconds after which a suite counts as stuck.
DULL = re.compile(r"\.\.\. ok$|^\[( +OK| RUN|-+) |^$")


class Suite:
    def __init__(self, name, folder, command):
        self.name = "%s (%s)" % (name, os.path.basename(folder))
        self.command = ["timeout", str(PATIENCE), sys.executable, os.path.join(SUPPORT, "server.py")] + command
        self.log = os.path.join(folder, "test-%s.log" % name.split()[0])

    def run(self):
        started = time.monotonic()
        with open(self.log, "wb") as log:
            status = subprocess.run(self.command, stdin=subprocess.DEVNULL, stdout=log, stderr=log).returncode
        self.seconds = time.monotonic() - started
        self.passed, self.failed, self.skipped = self.read_numbers(self.read_log())
        if status and not self.failed:
            self.failed = 1  # The suite itself broke down.

    def read_log(self):
        with open(self.log, errors="replace") as log:
            return log.read()


class CppSuite(Suite):
    def __init__(self, program, pattern):
        # Functions of the system's libraries are bound at the start as well, as Python does it for a module. Otherwise copies of
        # passwords are found on the stack.
        super().__init__(os.path.basename(program), os.path.dirname(program),
                         ["env", "LD_BIND_NOW=1", program] + (["--gtest_filter=*%s*" % pattern] if pattern else []))

    def read_numbers(self, log):
        return [int((re.findall(r"^\[  %s *\] (\d+) tests?[.,]" % result, log, re.MULTILINE) or [0])[-1])
                for result in ("PASSED", "FAILED", "SKIPPED")]


class PythonSuite(Suite):
    def __init__(self, program, folder, pattern):
        settings = ["PYTHONPATH=" + os.path.join(folder, "src", "python"), "PYTHONDONTWRITEBYTECODE=1"]
        if os.path.basename(folder) == "sanitized":
            # The interpreter is not built with the sanitizers, so their libraries have to be there before it.
            libraries = [subprocess.check_output(["g++", "-print-file-name=" + name], text=True).strip()
                         for name in ("libasan.so", "libstdc++.so")]
            # What is freed stays for a while, to be watched. More than this would pass for a leak.
            settings += ["LD_PRELOAD=" + " ".join(libraries), "ASAN_OPTIONS=detect_leaks=0:quarantine_size_mb=4", "PYTHONMALLOC=malloc"]
        version = subprocess.check_output([program, "-c", "import platform; print(platform.python_version())"], text=True)
        super().__init__("python " + version.strip(), folder,
                         ["env"] + settings + [program, os.path.join(SUPPORT, "run_python_tests.py")]
                         + ([pattern] if pattern else []))

    def read_numbers(self, log):
        numbers = re.findall(r"^(\d+) passed, (\d+) failed, (\d+) skipped$", log, re.MULTILINE)
        return [int(number) for number in numbers[-1]] if numbers else (0, 0, 0)


def main():
    arguments = argparse.ArgumentParser()
    arguments.add_argument("--only")
    arguments.add_argument("--cpp", action="append", default=[])
    arguments.add_argument("--python", action="append", default=[], nargs=2)
    arguments = arguments.parse_args()
    # The Python ones take the longest, so they start first.
    suites = [PythonSuite(program, folder, arguments.only) for program, folder in arguments.python]
    suites += [CppSuite(program, arguments.only)
               for folder in arguments.cpp for program in sorted(glob.glob(os.path.join(folder, "*_tests")))]

    def run(suite):
        suite.run()
        if not arguments.only or suite.passed + suite.failed + suite.skipped:
            print("%-32s %5d passed %4d failed %4d skipped %6.0f s"
                  % (suite.name, suite.passed, suite.failed, suite.skipped, suite.seconds), flush=True)

    with ThreadPoolExecutor(len(os.sched_getaffinity(0))) as pool:
        list(pool.map(run, suites))

    for suite in suites:
        if suite.failed or arguments.only and suite.skipped:
            print("\n==== %s: the end of %s\n" % (suite.name, suite.log))
            print("\n".join([line for line in suite.read_log().splitlines() if not DULL.search(line)][-200:]))
    passed, failed, skipped = (sum(getattr(suite, key) for suite in suites) for key in ("passed", "failed", "skipped"))
    if not passed + failed + skipped:
        print("No test matches.")
        return 2
    print("\n%d passed, %d failed, %d skipped" % (passed, failed, skipped))
    return 1 if failed or arguments.only and skipped else 0


if __name__ == "__main__":
    sys.exit(main())
