"""Has CMake build the module for the interpreter that asks."""
import os
import subprocess
import sys

from setuptools import Extension, setup
from setuptools.command.build_ext import build_ext

MISSING = """
The driver cannot be built here: what is missing stands above. On Debian this brings all of it:

    sudo apt-get install cmake g++ libfmt-dev ninja-build python3-dev
"""


class CMakeBuild(build_ext):
    def build_extension(self, extension):
        module = os.path.abspath(self.get_ext_fullpath(extension.name))
        try:
            subprocess.check_call(["cmake", "--fresh", "-S", ".", "-B", self.build_temp, "-G", "Ninja",
                                   "-DBUILD_TESTING=OFF", "-DCMAKE_MODULE_LINKER_FLAGS=-s",
                                   "-DPython3_EXECUTABLE=" + sys.executable,
                                   "-DCMAKE_LIBRARY_OUTPUT_DIRECTORY=" + os.path.dirname(module)])
        except (OSError, subprocess.CalledProcessError) as error:
            sys.exit(str(error) + "\n" + MISSING)
        subprocess.check_call(["cmake", "--build", self.build_temp, "--target", extension.name])


setup(packages=[], ext_modules=[Extension("postgresql", [])], cmdclass={"build_ext": CMakeBuild})
