import os
import re
import unittest

ROOT = os.path.join(os.path.dirname(os.path.abspath(__file__)), "..", "..")


def read(*path):
    with open(os.path.join(ROOT, *path)) as file:
        return file.read()


class LayoutTest(unittest.TestCase):
    def test_folders_include_only_what_they_link(self):
        """Inline code of a folder that is not linked slips past the linker."""
        allowed = {folder: {folder, *others.split()}
                   for folder, others in re.findall(r"^add_folder\((\S+)(.*)\)$", read("CMakeLists.txt"), re.MULTILINE)}
        self.assertIn("pg/values", allowed)
        linked = re.search(r"target_link_libraries\(postgresql PRIVATE ((?:[a-z]+ )+)", read("src", "python", "CMakeLists.txt"))[1].split()
        allowed["python"] = {"python", *linked, *(other for folder in linked for other in allowed[folder])}
        self.assertNotIn("records", allowed["python"])  # They are for programs in C++.

        # One library, whose folders have an order, too.
        layers = ["pg/format", "pg/protocol", "pg/catalog", "pg/session", "pg/statement"]
        below = allowed.pop("pg") - {"pg"}
        for folder in allowed:
            if "pg" in allowed[folder]:
                allowed[folder] |= set(layers)
        for height, layer in enumerate(layers, 1):
            allowed[layer] = below | set(layers[:height])

        def home(path):
            """The innermost of these folders that holds the file."""
            return max((folder for folder in allowed if path.startswith(folder + "/")), key=len, default=None)

        wrong = []
        for directory, _, names in os.walk(os.path.join(ROOT, "src")):
            for name in names:
                path = os.path.relpath(os.path.join(directory, name), os.path.join(ROOT, "src"))
                wrong += ["%s includes %s" % (path, header)
                          for header in re.findall(r'^#include "(.+?)"', read("src", path), re.MULTILINE)
                          if home(header) not in allowed.get(home(path), ())]
        self.assertEqual(wrong, [])

    def test_calls_that_have_one_place(self):
        """There, a thread gets its signal mask, and a lock of the C library is not held while another thread forks."""
        places = {r"std::j?thread\(|pthread_create": "runtime/Sync.cpp", r"localtime_r\(": "runtime/DateTime.cpp",
                  r"\b(new|free)locale\(": "runtime/Text.cpp", r"iconv_(open|close)\(": "runtime/Encoding.cpp", r"getaddrinfo\(": "net/Socket.cpp",
                  r"dl(open|sym)\(": "tunnel/OpenSSL.cpp",
                  r"\b(mktime|strftime|tzset|setlocale|strerror|getpw\w+|syslog)\(|std::(locale|[io]?fstream|\w?stringstream|async)\b|_category\(": None}
        for directory, _, names in os.walk(os.path.join(ROOT, "src")):
            for name in names:
                path = os.path.relpath(os.path.join(directory, name), os.path.join(ROOT, "src"))
                code = re.sub("//.*", "", read("src", path))
                for call, place in places.items():
                    if path != place:
                        self.assertIsNone(re.search(call, code), path)
