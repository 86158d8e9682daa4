"""Makes certificates for tests, good and bad ones, with the openssl command.

    certificates.py FOLDER [URL]

Every certificate NAME is in NAME.crt, its key in NAME.key; NAME.chain.crt also holds the authorities between it and the
root, as a server sends them. Trust root.crt. Servers are called "localhost" unless their name says otherwise. The
revocation lists are ISSUER.crl; certificates that name one say that it is at URL/ISSUER.crl. Use create() from Python.
"""
import base64
import os
import shutil
import subprocess
import sys
import time

CLIENT_PASSWORD = "client password"  # of client_encrypted.key

KEYS = {
    "rsa768": ["rsa:768"],
    "rsa2048": ["rsa:2048"],
    "rsa4096": ["rsa:4096"],
    "rsapss": ["rsa-pss", "-pkeyopt", "rsa_keygen_bits:2048"],
    "rsapss384": ["rsa-pss", "-pkeyopt", "rsa_keygen_bits:2048", "-pkeyopt", "rsa_pss_keygen_md:sha384",
                  "-pkeyopt", "rsa_pss_keygen_mgf1_md:sha384", "-pkeyopt", "rsa_pss_keygen_saltlen:48"],
    "p256": ["ec", "-pkeyopt", "ec_paramgen_curve:P-256"],
    "p384": ["ec", "-pkeyopt", "ec_paramgen_curve:P-384"],
    "p521": ["ec", "-pkeyopt", "ec_paramgen_curve:P-521"],
    "ed25519": ["ed25519"],
}

CONFIGURATION = """
[ca]
default_ca = issuer
[issuer]
database = {0}.db
new_certs_dir = .
certificate = {0}.crt
private_key = {0}.key
policy = names
preserve = yes
unique_subject = no
rand_serial = yes
default_md = sha256
[names]
commonName = optional
[req]
distinguished_name = names
[extensions]
{1}
"""  # Of the issuer, and the extensions.

AUTHORITY = {"basicConstraints": "critical,CA:TRUE", "keyUsage": "critical,keyCertSign,cRLSign",
             "subjectKeyIdentifier": "hash", "authorityKeyIdentifier": "keyid"}
SERVER = {"basicConstraints": "CA:FALSE", "keyUsage": "critical,digitalSignature,keyEncipherment",
          "extendedKeyUsage": "serverAuth", "subjectAltName": "DNS:localhost", "authorityKeyIdentifier": "keyid"}
CLIENT = {**SERVER, "extendedKeyUsage": "clientAuth", "subjectAltName": None}


class Maker:
    def __init__(self, folder):
        self.folder = folder
        self.issuers = {}

    def openssl(self, *arguments, **options):
        done = subprocess.run(("openssl",) + arguments, cwd=self.folder, stdout=subprocess.PIPE, stderr=subprocess.PIPE, **options)
        if done.returncode:
            raise RuntimeError("openssl %s failed:\n%s" % (" ".join(arguments), done.stderr.decode(errors="replace")))
        return done.stdout

    def path(self, name):
        return os.path.join(self.folder, name)

    def write(self, name, text):
        with open(self.path(name), "w") as file:
            file.write(text)

    def read(self, name):
        with open(self.path(name)) as file:
            return file.read()

    def configure(self, name, issuer, extensions):
        self.write(name + ".cnf", CONFIGURATION.format(
            issuer, "\n".join("%s = %s" % (key, value) for key, value in extensions.items() if value)))

    def add(self, name, issuer, extensions, key="p256", subject="/CN=localhost", days=(-1, 3650), digest="sha256",
            options=(), **changes):
        """One certificate for a new key, or for that of another certificate. `changes` are extensions to replace, or with
        None to leave out."""
        self.configure(name, issuer, {**extensions, **changes})
        if not os.path.exists(self.path(issuer + ".db")):
            self.write(issuer + ".db", "")
        start, end = (time.strftime("%Y%m%d%H%M%SZ", time.gmtime(time.time() + 86400 * day)) for day in days)
        if key not in KEYS:
            shutil.copy(self.path(key + ".key"), self.path(name + ".key"))
        keys = ["-newkey", *KEYS[key], "-keyout"] if key in KEYS else ["-key"]
        self.openssl("req", "-new", "-nodes", *keys, name + ".key", "-subj", subject, "-config", name + ".cnf",
                     "-out", name + ".csr")
        self.openssl("ca", "-batch", "-notext", "-preserveDN", "-config", name + ".cnf", "-extensions", "extensions",
                     "-in", name + ".csr", "-out", name + ".crt", "-startdate", start, "-enddate", end, "-md", digest,
                     *(["-selfsign"] if issuer == name else []), *options)
        self.issuers[name] = issuer
        chain = self.read(name + ".crt")
        while issuer != self.issuers[issuer]:
            chain += self.read(issuer + ".crt")
            issuer = self.issuers[issuer]
        self.write(name + ".chain.crt", chain)

    def authority(self, name, issuer, subject=None, **options):
        self.add(name, issuer, AUTHORITY, subject=subject or "/O=Test/CN=" + name, **options)

    def server(self, name, issuer="root", **options):
        self.add(name, issuer, SERVER, **options)

    def revocation_list(self, name, issuer, dates=("-crldays", "30"), **extensions):
        self.configure(name + "-crl", issuer, extensions)
        self.openssl("ca", "-gencrl", "-config", name + "-crl.cnf", "-out", name + ".crl", *dates,
                     *(["-crlexts", "extensions"] if extensions else []))

    def clean(self):
        for name in os.listdir(self.folder):
            if not name.endswith((".crt", ".key", ".crl")):
                os.remove(self.path(name))


def create(folder, url="http://localhost:1"):
    make = Maker(folder)
    make.authority("root", "root", key="rsa2048")
    make.authority("intermediate", "root")
    make.authority("other_root", "other_root")

    for key in ("rsa2048", "rsa4096", "rsapss", "p256", "p384", "p521", "ed25519"):
        make.server(key, key=key)
    make.server("through_intermediate", "intermediate")
    make.server("signed_pss", options=["-sigopt", "rsa_padding_mode:pss", "-sigopt", "rsa_pss_saltlen:48"], digest="sha384")
    for key in ("p384", "p521", "ed25519", "rsapss"):
        make.authority("root_" + key, "root_" + key, key=key, digest="null" if key == "ed25519" else "sha384")
        make.server("signed_" + key, "root_" + key, digest="null" if key == "ed25519" else "sha384")
    make.server("with_crl", crlDistributionPoints="URI:%s/root.crl" % url)
    make.server("with_unread_crl", crlDistributionPoints="URI:ldap:///CN=root?certificateRevocationList,URI:https://localhost:1/list")
    make.server("no_purpose", extendedKeyUsage=None)
    make.authority("for_both", "root", extendedKeyUsage="critical,serverAuth,clientAuth")
    make.server("below_for_both", "for_both", extendedKeyUsage="clientAuth,serverAuth")

    # Names.
    make.server("wrong_host", subject="/CN=localhost", subjectAltName="DNS:db.example.com")
    make.server("wildcard", subject="/CN=wildcard", subjectAltName="DNS:*.example.com")
    make.server("common_name", subjectAltName=None)
    make.server("nul_name", subject="/CN=nul", subjectAltName="DER:" + der(0x30, der(0x82, b"localhost\0.example.com")).hex())

    # What no client may accept, though it trusts root.crt.
    make.server("expired", days=(-20, -10))
    make.server("not_yet_valid", days=(10, 20))
    make.server("self_signed", "self_signed")
    make.server("unknown_authority", "other_root")
    make.server("issued_by_server", "rsa2048")
    make.authority("short_path", "root", basicConstraints="critical,CA:TRUE,pathlen:0")
    make.authority("below_short_path", "short_path")
    make.server("path_too_long", "below_short_path")
    make.authority("no_cert_sign", "root", keyUsage="critical,cRLSign")
    make.server("issuer_without_cert_sign", "no_cert_sign")
    make.server("wrong_key_usage", keyUsage="critical,keyAgreement")
    make.server("only_for_clients", extendedKeyUsage="critical,clientAuth")
    make.server("for_clients", extendedKeyUsage="clientAuth,emailProtection")
    make.authority("issues_to_clients", "root", extendedKeyUsage="clientAuth")
    make.server("below_issues_to_clients", "issues_to_clients", extendedKeyUsage=None)
    make.server("unknown_critical", **{"1.2.3.4": "critical,DER:0500"})
    make.server("signed_md5", digest="md5")
    make.server("signed_sha1", digest="sha1")
    make.server("short_key", key="rsa768")
    make.server("changed_signature")
    change_signature(make.path("changed_signature.crt"))
    change_signature(make.path("changed_signature.chain.crt"))
    make.server("revoked", crlDistributionPoints="URI:%s/root.crl" % url)
    make.server("unreachable_crl", crlDistributionPoints="URI:{0}/missing.crl,URI:{0}/also_missing.crl".format(url))
    make.server("expired_crl", crlDistributionPoints="URI:%s/expired.crl" % url)

    make.openssl("ca", "-config", "root.cnf", "-revoke", "revoked.crt")
    make.revocation_list("root", "root")
    make.revocation_list("expired", "root", ("-crl_lastupdate", "20200101000000Z", "-crl_nextupdate", "20200201000000Z"))
    make.revocation_list("other_root", "other_root")

    # Client certificates for the user "postgres", their keys in every common form.
    for name, key in (("client", "rsa2048"), ("client_p256", "p256"), ("client_ed25519", "ed25519"),
                      ("client_rsapss384", "rsapss384")):
        make.add(name, "root", CLIENT, key=key, subject="/CN=postgres")
    make.openssl("rsa", "-in", "client.key", "-traditional", "-out", "client_pkcs1.key")
    make.openssl("ec", "-in", "client_p256.key", "-out", "client_sec1.key")
    make.openssl("pkcs8", "-topk8", "-in", "client.key", "-out", "client_encrypted.key", "-passout", "pass:" + CLIENT_PASSWORD)

    make.clean()


def der(tag, *contents):
    content = b"".join(contents)
    if len(content) < 128:
        return bytes([tag, len(content)]) + content
    size = len(content).to_bytes((len(content).bit_length() + 7) // 8, "big")
    return bytes([tag, 128 + len(size)]) + size + content


def change_signature(path):
    """Turns one bit near the end of the first certificate in a file."""
    with open(path) as file:
        begin, rest = file.read().split("-----BEGIN CERTIFICATE-----\n", 1)
    text, rest = rest.split("-----END", 1)
    content = bytearray(base64.b64decode(text))
    content[-1] ^= 1
    with open(path, "w") as file:
        file.write(begin + "-----BEGIN CERTIFICATE-----\n" + base64.encodebytes(content).decode() + "-----END" + rest)


if __name__ == "__main__":
    if len(sys.argv) < 2:
        sys.exit(__doc__)
    os.makedirs(sys.argv[1], exist_ok=True)
    create(*sys.argv[1:])
