"""Makes documents for the C++ tests and judges what came of them, with Python's own json, decimal and the bson package.

Everything goes through standard input and output, cut at NUL characters."""

import datetime
import decimal
import json
import random
import sys

import bson
from bson.decimal128 import Decimal128

rng = random.Random(11)
CHARACTERS = [chr(c) for c in range(1, 128)] + list("äß€\u2028\uffff😀𝄞") + ["\\", '"', "/", "\\u0041"]
KINDS = [
    # A value as bson takes it, and the same in the JSON text of the driver.
    (1.5, "1.5"),
    (1e300, "1E300"),
    (-0.0, "-0.0"),
    (5.0, "5.0"),
    ("a\"ä\n/", '"a\\"ä\\n\\/"'),
    ("", '""'),
    ({"x": {}}, '{"x":{}}'),
    ({'q"\\n/é': 1, "\n\x01": 2}, '{"q\\"\\\\n/é":1,"\\n\\u0001":2}'),
    ([1, [], "two"], '[1,[],"two"]'),
    (bson.Binary(b"\x00\xffabc?", 5), '{"$binary":"AP9hYmM/","$type":"5"}'),
    (b"", '{"$binary":"","$type":"0"}'),
    (bson.ObjectId("00ff0102030405060708090a"), '{"$oid":"00FF0102030405060708090A"}'),
    (True, "true"),
    (False, "false"),
    (datetime.datetime(2020, 1, 2, 3, 4, 5, 6000), '{"$date":"2020-01-02 03:04:05.006"}'),
    (datetime.datetime(1969, 12, 31, 23, 59, 59, 999000), '{"$date":"1969-12-31 23:59:59.999"}'),
    (datetime.datetime(1850, 6, 7, 18, 0, 0, 1000), '{"$date":"1850-06-07 18:00:00.001"}'),
    (None, "null"),
    (bson.Regex('^a"[/]', "im"), '{"$regex":"^a\\"[\\/]","$options":"im"}'),
    (bson.Code("f('é')"), '{"$code":"f(\'é\')"}'),
    (bson.Code("g()", {}), '{"$code":"g()","$scope":{}}'),
    (bson.Code("g()", {"n": 1, "s": "x"}), '{"$code":"g()","$scope":{"n":1,"s":"x"}}'),
    (-(2**31), "-2147483648"),
    (bson.Timestamp(7, 9), '{"$timestamp":{"t":7,"i":9}}'),
    (bson.Int64(-(2**63)), '{"$numberLong":"-9223372036854775808"}'),
    (Decimal128("-1.50"), '{"$numberDecimal":"-1.50"}'),
    (bson.MinKey(), '{"$minkey":1}'),
    (bson.MaxKey(), '{"$maxkey":1}'),
]
# Kinds that the package reads but does not write.
RAW_KINDS = [
    (b"\x06a\0", '{"$undefined":true}'),
    (b"\x0ca\0\x03\0\0\0db\0" + bytes(range(12)), '{"$ref":"db","$id":"000102030405060708090A0B"}'),
]


# Names that values of other kinds begin with in JSON text, and what may stand behind them.
NAMES = {"$oid": "00FF0102030405060708090A", "$numberLong": "5", "$date": "2020-01-02 03:04:05.006", "$regex": "^a", "$options": "i",
         "$timestamp": {"t": 1, "i": 2}, "$binary": "AAEC", "$type": "3", "$undefined": True, "$code": "f()", "$scope": {"x": 1},
         "$minkey": 1, "$maxkey": 1, "$ref": "db", "$id": "00FF0102030405060708090A", "$numberDecimal": "1.50"}


def text(length):
    return "".join(rng.choices(CHARACTERS, k=rng.randrange(length)))


def value(depth=0):
    kind = rng.randrange(9 if depth < 6 else 6)
    if kind < 2:
        return text(20)
    if kind == 2:
        return rng.choice([0, -1, 2**31, -(2**63), 2**200, rng.getrandbits(60)])
    if kind == 3:
        return rng.choice([0.1, -0.0, 1e308, 5e-324, 1e22, 123456789.125, rng.uniform(-1, 1)])
    if kind < 6:
        return rng.choice([True, False, None])
    if kind == 6:
        return [value(depth + 1) for _ in range(rng.randrange(5))]
    if rng.randrange(3) == 0:
        return special(lambda: value(depth + 1))
    return {text(6): value(depth + 1) for _ in range(rng.randrange(5))}


def special(other):
    """What has a special form, or nearly so."""
    start = rng.randrange(len(NAMES))
    return {name: rng.choice([plain, plain, plain, other()]) for name, plain in list(NAMES.items())[start:start + rng.randrange(1, 3)]}


def bson_value(depth=0):
    kind = rng.randrange(5 if depth < 6 else 2)
    if kind < 2:
        return rng.choice(KINDS)[0]
    if kind == 2:
        return [bson_value(depth + 1) for _ in range(rng.randrange(4))]
    if kind == 3:
        return special(lambda: bson_value(depth + 1))
    return {text(6): bson_value(depth + 1) for _ in range(rng.randrange(4))}


def in_json(made):
    """The value as the JSON text of the driver has it."""
    if isinstance(made, dict):
        return {name: in_json(inside) for name, inside in made.items()}
    if isinstance(made, list):
        return [in_json(inside) for inside in made]
    if type(made) in (str, int, float, bool, type(None)):
        return made
    return next(json.loads(written) for known, written in KINDS if type(known) is type(made) and known == made)


def document(body):
    return (len(body) + 5).to_bytes(4, "little") + body + b"\0"


def make_text():
    """Documents as programs write them: compact, indented, in ASCII or not."""
    nested = "x"
    for _ in range(250):
        nested = [{"deep": nested}]
    for made in [nested] + [value() for _ in range(400)]:
        yield json.dumps(made, ensure_ascii=rng.random() < 0.5, indent=rng.choice([None, None, 2, "\t"]),
                         separators=rng.choice([None, (",", ":")]))


def judge_text(pieces):
    """Each document, followed by the same one as it was written."""
    for given, written in zip(pieces[::2], pieces[1::2]):
        if repr(json.loads(given)) != repr(json.loads(written)):
            yield "%s\n became \n%s" % (given, written)


def make_bson():
    """The document {"a": value} in hex, and the JSON text of the value."""
    for made, written in KINDS:
        yield bson.encode({"a": made}).hex()
        yield written
    for body, written in RAW_KINDS:
        yield document(body).hex()
        yield written


def documents():
    """Whatever BSON can hold, the same with each call of this program."""
    return [{text(6): bson_value(), **special(bson_value)} for _ in range(1000)]


def judge_documents(pieces):
    """The JSON text of each."""
    for made, written in zip(documents(), pieces):
        if repr(in_json(made)) != repr(json.loads(written)):
            yield "%r\n became \n%s" % (made, written)


def make_decimals():
    """A text, its 16 bytes in hex or nothing when it is refused, and the text of those bytes."""
    texts = ["0", "-0", "0E-9999", "0E+9999", "1.0", "-Infinity", "inf", "NaN", "1E6112", "1E6145", "9" * 34 + "E6111", "9" * 35,
             "1E-6176", "1E-6177", "10E-6177", "0.000001", "0.0000001", "1.2.3", "abc", "1e", "1x", ".", "", "-", "+.5", "5.", "1e+5",
             "1e+-5", "1" + "0" * 60, "0." + "0" * 60 + "1", "12.50" + "0" * 40, "1E99999999999"]
    for _ in range(500):
        digits = "".join(rng.choices("0123456789", k=rng.randrange(1, 36)))
        point = rng.randrange(len(digits) + 1)
        texts.append("%s%s.%s%s" % (rng.choice(["", "-"]), digits[:point], digits[point:],
                                    rng.choice(["", "E%d" % rng.randrange(-6200, 6200), "e%d" % rng.randrange(-40, 40)])))
    for number in texts:
        try:
            packed = Decimal128(number)
            exact = packed.to_decimal()
            assert exact.is_nan() or exact == decimal.Decimal(number)
        except (decimal.DecimalException, ValueError):
            packed = None
        yield number
        yield packed.bid.hex() if packed else ""
        yield str(packed).replace("E+", "E") if packed else ""


ANSWERS = {"make-text": make_text, "make-bson": make_bson, "make-decimals": make_decimals,
           "make-documents": lambda: (bson.encode(made).hex() for made in documents()),
           "judge-documents": lambda: judge_documents(sys.stdin.read().split("\0")),
           "judge-text": lambda: judge_text(sys.stdin.read().split("\0"))}
sys.stdin.reconfigure(encoding="utf-8", newline="")
sys.stdout.reconfigure(encoding="utf-8", newline="")
sys.stdout.write("\0".join(ANSWERS[sys.argv[1]]()))
