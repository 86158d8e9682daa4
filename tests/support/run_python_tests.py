"""Runs the Python tests, or those whose name contains the argument, and closes with their numbers."""
import faulthandler
import os
import signal
import sys
import unittest

TESTS = os.path.join(os.path.dirname(os.path.abspath(__file__)), "..", "python")


class CountingResult(unittest.TextTestResult):
    passed = 0

    def startTest(self, test):
        faulthandler.dump_traceback_later(600, exit=True)  # A test that hangs shows where.
        super().startTest(test)

    def addSuccess(self, test):
        super().addSuccess(test)
        self.passed += 1


def main():
    signal.signal(signal.SIGINT, signal.default_int_handler)  # Shells make what runs in the background ignore Ctrl-C.
    loader = unittest.TestLoader()
    if len(sys.argv) > 1:
        loader.testNamePatterns = ["*%s*" % sys.argv[1]]
    result = unittest.TextTestRunner(verbosity=2, descriptions=False, resultclass=CountingResult).run(loader.discover(TESTS))

    broken = [test for test, _ in result.failures + result.errors] + result.unexpectedSuccesses
    failed = {getattr(test, "test_case", test).id() for test in broken}  # Sub-tests count as the test they are in.
    sys.stderr.flush()
    print("%d passed, %d failed, %d skipped" % (result.passed, len(failed), len(result.skipped)), flush=True)
    return 1 if failed else 0


if __name__ == "__main__":
    sys.exit(main())
