"""Answers one request a line with what OpenSSL and Python's own code make of it, in hex."""

import base64
import ctypes
import ctypes.util
import hashlib
import hmac
import math
import re
import secrets
import subprocess
import sys
import tempfile

crypto = ctypes.CDLL(ctypes.util.find_library("crypto"))
for function in ("EVP_CIPHER_fetch", "EVP_CIPHER_CTX_new", "EVP_MD_fetch", "EVP_MD_CTX_new", "OSSL_PROVIDER_load"):
    getattr(crypto, function).restype = ctypes.c_void_p
for provider in (b"default", b"legacy"):
    crypto.OSSL_PROVIDER_load(None, provider)

SET_IV_LENGTH, GET_TAG, SET_RC2_KEY_BITS = 0x09, 0x10, 0x03


def check(result):
    if result <= 0:
        raise RuntimeError("OpenSSL refuses the request")


class Encryption:
    """One message through an EVP cipher."""

    def __init__(self, name, key, iv, sizes_iv=False):
        cipher = ctypes.c_void_p(crypto.EVP_CIPHER_fetch(None, name.encode(), None))
        if not cipher:
            raise RuntimeError(f"OpenSSL has no {name}")
        self.context = ctypes.c_void_p(crypto.EVP_CIPHER_CTX_new())
        check(crypto.EVP_EncryptInit_ex(self.context, cipher, None, None, None))
        check(crypto.EVP_CIPHER_CTX_set_key_length(self.context, len(key)))
        if name.startswith("RC2"):
            check(crypto.EVP_CIPHER_CTX_ctrl(self.context, SET_RC2_KEY_BITS, 8 * len(key), None))
        if sizes_iv:
            check(crypto.EVP_CIPHER_CTX_ctrl(self.context, SET_IV_LENGTH, len(iv), None))
        check(crypto.EVP_EncryptInit_ex(self.context, None, None, key, iv))
        check(crypto.EVP_CIPHER_CTX_set_padding(self.context, 0))

    def update(self, data, authenticate_only=False):
        out = None if authenticate_only else ctypes.create_string_buffer(len(data) + 64)
        size = ctypes.c_int()
        check(crypto.EVP_EncryptUpdate(self.context, out, ctypes.byref(size), data, len(data)))
        return out and out.raw[: size.value]

    def tag(self):
        check(crypto.EVP_EncryptFinal_ex(self.context, ctypes.create_string_buffer(64), ctypes.byref(ctypes.c_int())))
        tag = ctypes.create_string_buffer(16)
        check(crypto.EVP_CIPHER_CTX_ctrl(self.context, GET_TAG, 16, tag))
        return tag.raw


def answer_hash(name, data):
    if name == "md5sha1":
        return hashlib.md5(data).digest() + hashlib.sha1(data).digest()
    if name != "md4":
        return hashlib.new(name, data).digest()
    context = ctypes.c_void_p(crypto.EVP_MD_CTX_new())
    digest = ctypes.create_string_buffer(16)
    check(crypto.EVP_DigestInit_ex(context, ctypes.c_void_p(crypto.EVP_MD_fetch(None, b"MD4", None)), None))
    check(crypto.EVP_DigestUpdate(context, data, ctypes.c_size_t(len(data))))
    check(crypto.EVP_DigestFinal_ex(context, digest, None))
    return digest.raw


def answer_blake2b(size, key, data):
    return hashlib.blake2b(data, digest_size=size, key=key).digest()


def answer_hmac(name, key, data):
    return hmac.new(key, data, name).digest()


def answer_pbkdf2(name, password, salt, iterations, size):
    return hashlib.pbkdf2_hmac(name, password, salt, iterations, size)


def answer_hkdf(name, salt, secret, info, size):
    options = f"-keylen {size} -kdfopt digest:{name} -kdfopt hexkey:{secret.hex()} -kdfopt hexinfo:{info.hex()}"
    return openssl(f"kdf -binary {options} {salt and '-kdfopt hexsalt:' + salt.hex() or ''} -out {{out}} HKDF")


def answer_pkcs12kdf(name, purpose, password, salt, iterations, size):
    options = f"-keylen {size} -kdfopt digest:{name} -kdfopt id:{purpose} -kdfopt iter:{iterations}"
    encoded = (password.decode() + "\0").encode("utf-16-be")
    return openssl(f"kdf -binary {options} -kdfopt hexpass:{encoded.hex()} -kdfopt hexsalt:{salt.hex()} -out {{out}} PKCS12KDF")


def answer_base64(data):
    return base64.b64encode(data)


def answer_cipher(name, key, iv, data):
    return Encryption(name, key, iv).update(data)


def answer_aead(name, key, iv, aad, data):
    encryption = Encryption(name, key, iv, sizes_iv=True)
    if aad:
        encryption.update(aad, authenticate_only=True)
    return encryption.update(data) + encryption.tag()


def answer_sshchacha(key, nonce, data):
    """Key stream from block 1, and the plain Poly1305 of the result under the key from block 0."""
    encrypted = Encryption("ChaCha20", key, (1).to_bytes(4, "little") + nonce).update(data)
    one_time = Encryption("ChaCha20", key, bytes(4) + nonce).update(bytes(32))
    factor = int.from_bytes(one_time[:16], "little") & 0x0FFFFFFC0FFFFFFC0FFFFFFC0FFFFFFF
    total = 0
    for start in range(0, len(encrypted), 16):
        total = (total + int.from_bytes(encrypted[start : start + 16] + b"\1", "little")) * factor % (2**130 - 5)
    tag = (total + int.from_bytes(one_time[16:], "little")) % 2**128
    return encrypted + tag.to_bytes(16, "little")


def answer_bcrypt(password, setting):
    """The 23 bytes at the end of what crypt(3) returns."""
    crypt = ctypes.CDLL(ctypes.util.find_library("crypt")).crypt
    crypt.restype = ctypes.c_char_p
    text = crypt(password, setting)[29:].decode()
    own = "./ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789"
    usual = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/"
    return base64.b64decode(text.translate(str.maketrans(own, usual)) + "=")


def answer_number(operation, *numbers):
    """Python's own integers, whose division rounds down where ours rounds towards zero."""
    a, b, m = (int(number, 16) for number in numbers)
    result = {
        "sum": lambda: a + b,
        "difference": lambda: a - b,
        "product": lambda: a * b,
        "quotient": lambda: abs(a) // abs(b) * (1 if (a < 0) == (b < 0) else -1),
        "residue": lambda: a % abs(b),
        "gcd": lambda: math.gcd(a, b),
        "bits": lambda: ((a & b) << 1) + (a | m) - (b ^ m),
        "inverse": lambda: pow(a, -1, abs(m)) if math.gcd(a, m) == 1 else -1,
        "power": lambda: pow(abs(a), abs(b), abs(m)),
        "shifts": lambda: (a << b % 200) + (abs(a) >> b % 200),
        "decimal": lambda: int(str(a)),
    }[operation]()
    return f"{result:X}".encode()


def der(tag, *contents):
    content = b"".join(contents)
    size = len(content)
    return bytes([tag]) + (bytes([size]) if size < 128 else bytes([0x81, size]) if size < 256 else b"\x82" + size.to_bytes(2, "big")) + content


def der_oid(oid):
    first, second, *rest = map(int, oid.split("."))
    encoded = bytes([40 * first + second])
    for number in rest:
        groups = [number & 127]
        while number := number >> 7:
            groups.insert(0, number & 127 | 128)
        encoded += bytes(groups)
    return der(6, encoded)


def openssl(command, **files):
    """Runs the program with each {name} replaced by a file of these bytes. {out} is what it writes."""
    with tempfile.TemporaryDirectory() as folder:
        for name, content in files.items():
            with open(f"{folder}/{name}", "wb") as file:
                file.write(content)
        arguments = re.sub(r"\{(\w+)\}", rf"{folder}/\1", command).split()
        result = subprocess.run(["openssl", *arguments], capture_output=True)
        if "{out}" not in command:
            return b"\1" if result.returncode == 0 else b"\0"
        if result.returncode != 0:
            raise RuntimeError(result.stderr.decode())
        with open(f"{folder}/out", "rb") as file:
            return file.read()


EC_KEY = "1.2.840.10045.2.1"


def private_key(oid, private):
    if not oid.startswith("1.3.101."):
        return der(0x30, der(2, b"\1"), der(4, private), der(0xA0, der_oid(oid)))
    return der(0x30, der(2, b"\0"), der(0x30, der_oid(oid)), der(4, der(4, private)))


def public_key(oid, point):
    algorithm = [der_oid(oid)] if oid.startswith("1.3.101.") else [der_oid(EC_KEY), der_oid(oid)]
    return der(0x30, der(0x30, *algorithm), der(3, b"\0", point))


def answer_derive(oid, private, peer):
    keys = {"key": private_key(oid, private), "peer": public_key(oid, peer)}
    return openssl("pkeyutl -derive -keyform DER -inkey {key} -peerform DER -peerkey {peer} -out {out}", **keys)


def answer_sign(oid, private, data):
    raw = "-rawin " if oid.startswith("1.3.101.") else ""
    return openssl(f"pkeyutl -sign {raw}-keyform DER -inkey {{key}} -in {{data}} -out {{out}}", key=private_key(oid, private), data=data)


def answer_verify(oid, point, data, signature):
    raw = "-rawin " if oid.startswith("1.3.101.") else ""
    command = f"pkeyutl -verify {raw}-pubin -keyform DER -inkey {{key}} -in {{data}} -sigfile {{signature}}"
    return openssl(command, key=public_key(oid, point), data=data, signature=signature)


def answer_key(command):
    """A private key in the old form of its algorithm: the bare numbers."""
    form = "rsa -traditional" if command.startswith("genrsa") else "dsa"
    pem = openssl(command.replace("+", " -out {out} ", 1).replace("+", " "))
    return openssl(form + " -in {key} -outform DER -out {out}", key=pem)


def answer_pkeyutl(arguments, key, data, signature=b""):
    """Signs, verifies, encrypts or decrypts, with the options joined by "+"."""
    command = f"pkeyutl {arguments.replace('+', ' ')} -keyform DER -inkey {{key}} -in {{data}} "
    return openssl(command + ("-sigfile {signature}" if signature else "-out {out}"), key=key, data=data, signature=signature)


def answer_exchange(prime, generator, public):
    """A fresh public value of another side, and behind it the secret."""
    p, g, y = (int.from_bytes(number, "big") for number in (prime, generator, public))
    secret = secrets.randbelow(p - 2) + 1
    return pow(g, secret, p).to_bytes(len(prime), "big") + pow(y, secret, p).to_bytes(len(prime), "big")


def answer_dhprime(group):
    pem = openssl(f"genpkey -genparam -algorithm DH -pkeyopt group:{group} -out {{out}}")
    sequence = base64.b64decode(b"".join(pem.splitlines()[1:-1]))
    prime = sequence[sequence.index(b"\xff" * 8) :]
    return prime[: prime.rindex(b"\xff" * 8) + 8]


def argument(text):
    kind, value = text.split(":", 1)
    return {"x": bytes.fromhex, "n": int, "s": str}[kind](value)


for line in sys.stdin:
    request, *arguments = line.split()
    try:
        answer = globals()["answer_" + request](*map(argument, arguments)).hex()
    except Exception as error:
        answer = repr(error)
    print(answer, flush=True)
