"""Times reading and writing a JSON document of 50 MB beside Python's json and bson.

Usage: bench/compare_json.py PROGRAM, where PROGRAM is the json_bench of a release build."""

import sys

import json
import random
import subprocess
import tempfile
import time

import bson


def record(number):
    rng = random.Random(number)
    return {"id": number, "name": "Customer %d" % number, "active": number % 3 == 0, "balance": rng.uniform(-1e4, 1e4),
            "tags": ["red", "gr\u00fcn", "blue"][: number % 4], "address": {"street": "Main \"Road\" %d" % number, "zip": None},
            "notes": "Lorem ipsum dolor sit amet, consectetur adipiscing elit. " * (number % 3)}


document = {"rows": [record(number) for number in range(230_000)]}


def best(action):
    times = []
    for _ in range(3):
        start = time.perf_counter()
        action()
        times.append(time.perf_counter() - start)
    return min(times)


with tempfile.NamedTemporaryFile("w", suffix=".json") as file:
    text = json.dumps(document, ensure_ascii=False)
    file.write(text)
    file.flush()
    runs = [dict(line.split() for line in subprocess.check_output([sys.argv[1], file.name], text=True).splitlines())
            for _ in range(3)]
packed = bson.encode(document)
python = {"read": best(lambda: json.loads(text)), "write": best(lambda: json.dumps(document, ensure_ascii=False)),
          "read-bson": best(lambda: bson.decode(packed)), "write-bson": best(lambda: bson.encode(document))}
print("%.1f MB" % (len(text.encode()) / 1e6))
for name, theirs in python.items():
    ours = min(float(run[name]) for run in runs)
    print("%-10s  ours %.2f s  Python %.2f s  %.2f" % (name, ours, theirs, ours / theirs))
