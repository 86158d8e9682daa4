"""Makes the certificates of tests/support/certificates.py and, in the same folder, those that only the chain check meets:
below authorities that limit what they vouch for, or that vouch for each other.

    make_certificates.py FOLDER
"""
import os
import sys

sys.path.insert(0, os.path.join(os.path.dirname(os.path.abspath(__file__)), "..", "..", "support"))
import certificates  # noqa: E402
from certificates import der  # noqa: E402


def create(folder):
    make = certificates.Maker(folder)
    make.issuers.update(root="root", p256="root", issues_to_clients="root")
    make.authority("limited_names", "root", nameConstraints="critical,permitted;DNS:example.com,excluded;DNS:no.example.com")
    for name, host in (("allowed_name", "db.example.com"), ("forbidden_name", "db.example.org"), ("excluded_name", "no.example.com")):
        make.server(name, "limited_names", subject="/O=Test", subjectAltName="DNS:" + host)
    make.authority("excluded_host", "root", nameConstraints="critical,excluded;DNS:no.example.com")
    for name, host in (("excluded_by_star", "*.example.com"), ("excluded_with_dot", "no.example.com.")):
        make.server(name, "excluded_host", subject="/O=Test", subjectAltName="DNS:" + host)
    make.authority("limited_people", "root",
                   nameConstraints="critical,permitted;email:example.com,permitted;URI:.example.com,excluded;email:root@example.com")
    for name, others in (("allowed_person", "email:me@EXAMPLE.com,URI:https://db.example.com:1/x"), ("host_of_person", "email:me@db.example.com"),
                         ("excluded_person", "email:root@example.com"), ("forbidden_link", "URI:https://example.com/"),
                         ("link_to_nowhere", "URI:urn:example.com")):
        make.server(name, "limited_people", subjectAltName="DNS:localhost," + others)
    make.server("person_in_subject", "limited_people", subject="/CN=localhost/emailAddress=me@example.org")
    make.server("forbidden_common_name", "limited_names", subject="/CN=db.example.org", subjectAltName=None)
    make.server("no_host_as_common_name", "limited_names", subject="/CN=Postgres main, v1.2", subjectAltName="IP:127.0.0.1")
    for name, common_name in (("short_common_name", "localhost"), ("masked_common_name", "[d,]b.example.org"),
                              ("allowed_common_name", "db.example.com")):
        make.server(name, "limited_names", subject="/CN=" + common_name, subjectAltName=None)
    make.server("any_purpose", extendedKeyUsage="anyExtendedKeyUsage")
    make.authority("between", "issues_to_clients")
    make.server("far_below_issues_to_clients", "between")
    make.authority("limited_kind", "root", nameConstraints="critical,permitted;RID:1.2.3")
    make.server("unknown_name_kind", "limited_kind", subjectAltName="RID:1.2.3,DNS:localhost")

    # Each name is compared with each limit: a thousand times a thousand is much, and honest.
    for name, count in ("many_names", 1000), ("endless_names", 2000):
        allowed, excluded = ([der(0x82, b"%x.example.%s" % (i, end)) for i in range(count)] for end in (b"com", b"org"))
        make.authority(name + "_limits", "root",
                       nameConstraints="critical,DER:" + der(0x30, der(0xA1, *(der(0x30, host) for host in excluded))).hex())
        make.server(name, name + "_limits", subject="/O=Test", subjectAltName="DER:" + der(0x30, *allowed).hex())

    make.authority("explicit_policy", "root", certificatePolicies="1.2.3,1.2.4", policyConstraints="critical,requireExplicitPolicy:0")
    make.server("with_policy", "explicit_policy", certificatePolicies="1.2.4")
    make.server("without_policy", "explicit_policy")
    make.server("other_policy", "explicit_policy", certificatePolicies="1.2.5")
    make.authority("mapping", "explicit_policy", certificatePolicies="1.2.3", policyMappings="1.2.3:1.2.6")
    make.server("mapped_policy", "mapping", certificatePolicies="1.2.6")
    make.server("unmapped_policy", "mapping", certificatePolicies="1.2.3")

    # One root under two certificates, and two authorities that only have each other.
    make.authority("renewed_root", "root", subject="/O=Test/CN=renewed_root")
    make.authority("new_root", "new_root", subject="/O=Test/CN=renewed_root", key="renewed_root")
    make.server("below_renewed_root", "renewed_root")
    # An authority that has changed its key and vouches for the new one by the old.
    make.authority("new_key", "root", subject="/O=Test/CN=root")
    make.server("below_new_key", "new_key")
    make.authority("circle_a", "circle_a")
    make.authority("circle_b", "circle_a")
    make.authority("circle_a_by_b", "circle_b", subject="/O=Test/CN=circle_a", key="circle_a")
    make.server("below_circle", "circle_b")

    ldap, good, missing = "URI:ldap:///CN=root", "URI:http://localhost:1/root.crl", "URI:HTTP://localhost:1/missing.crl"
    make.server("two_ways_to_crl", crlDistributionPoints=",".join((missing, ldap, good)))
    make.server("lost_crl", crlDistributionPoints=",".join((ldap, missing)))
    make.server("relative_crl", crlDistributionPoints="DER:" + der(0x30, der(0x30, der(
        0xA0, der(0xA1, bytes.fromhex("300806035504030c0131"))))).hex())
    # Whoever has a certificate can sign others; and an authority may have lost its key.
    make.server("list_of_stranger", "p256", crlDistributionPoints="URI:http://localhost:1/stranger.crl")
    make.authority("plain_root", "plain_root", basicConstraints=None)
    make.server("list_of_plain_root", "plain_root", crlDistributionPoints="URI:http://localhost:1/plain_root.crl")
    make.revocation_list("plain_root", "plain_root")
    make.authority("lost_authority", "root", crlDistributionPoints="URI:http://localhost:1/lost.crl")
    make.server("list_of_lost_authority", "lost_authority", crlDistributionPoints="URI:http://localhost:1/thief.crl")
    make.openssl("ca", "-config", "lost_authority.cnf", "-revoke", "lost_authority.crt")
    make.revocation_list("lost", "root")
    make.revocation_list("long", "root", **{"1.2.3.4": "DER:" + "00" * (1 << 20)})
    make.revocation_list("delta", "root", **{"2.5.29.27": "critical,DER:020101"})
    make.revocation_list("indirect", "root", issuingDistributionPoint="critical,indirectCRL:TRUE")
    make.revocation_list("only_authorities", "root", issuingDistributionPoint="critical,onlyCA:TRUE")
    make.revocation_list("other_point", "root", issuingDistributionPoint="critical,fullname:URI:http://localhost:1/other.crl")
    make.revocation_list("unknown_extension", "root", **{"1.2.3.4": "critical,DER:0500"})
    make.clean()


if __name__ == "__main__":
    if len(sys.argv) != 2:
        sys.exit(__doc__)
    os.makedirs(sys.argv[1], exist_ok=True)
    certificates.create(sys.argv[1])
    create(sys.argv[1])
