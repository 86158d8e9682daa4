"""Answers one request a line with what OpenSSL and Python's own code make of it, in hex."""

import base64
import ctypes
import ctypes.util
import hashlib
import hmac
import math
import sys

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
        "inverse": lambda: pow(a, -1, abs(m)) if math.gcd(a, m) == 1 else -1,
        "power": lambda: pow(abs(a), abs(b), abs(m)),
        "shifts": lambda: (a << b % 200) + (abs(a) >> b % 200),
        "decimal": lambda: int(str(a)),
    }[operation]()
    return f"{result:X}".encode()


def argument(text):
    kind, value = text.split(":", 1)
    return {"x": bytes.fromhex, "n": int, "s": str}[kind](value)


for line in sys.stdin:
    request, *arguments = line.split()
    print(globals()["answer_" + request](*map(argument, arguments)).hex())
