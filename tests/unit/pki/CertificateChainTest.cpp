/*
 * Judges prepared certificates with VerifyChain and compares the whole set of complaints, where an
 * empty set means acceptance. The certificate in question comes first in the chain, and the others
 * only help to find a way to an anchor. Anchors come separately, from a CertificateSet or from a
 * storage, which may also hold revocation lists. Further lists come through the ObtainCRL
 * callback. The later tests turn to time limits and damaged input.
 */
#include "pki/CertificateChain.h"

#include <algorithm>
#include <fstream>
#include <map>
#include <random>

#include "TestCertificates.h"
#include "crypto/QsError.h"
#include "pki/Storage.h"
#include "pki/TrustStore.h"
#include "runtime/Error.h"
#include "runtime/TimeLimit.h"

namespace {

using enum TQsCertificateStatus;
using StatusSet = TQsCertificateStatusSet;
using Chain = std::vector<TQsCertificate::Ptr>;

// Builds the anchors from test certificates by name, apart from anything that a peer sends in its
// chain.
CertificateSet Trust(const std::vector<std::string>& names) {
    Chain certificates;
    for (const std::string& name : names) certificates.push_back(TestCertificates::Load(name));
    return CertificateSet(certificates);
}

// Looks for the list in the test folder under whatever follows the last slash, so "a/b.crl"
// becomes "b.crl". Without a slash, rfind gives npos, and adding 1 wraps to 0, which keeps the
// whole text. A null result tells VerifyChain that there is no list.
TQsCRL::Ptr FindCRL(const std::string& url, const TQsCertificate&) {
    const std::string file = TestCertificates::GetFileName(url.substr(url.rfind('/') + 1));
    return std::filesystem::exists(file) ? TQsCRL::Import(ReadFile(file)) : nullptr;
}

}  // namespace

// GoogleTest finds this through the type of its argument, which would not work from inside the
// unnamed namespace. The set is passed by value, so emptying it from the highest status down
// leaves the caller's set as it was.
void PrintTo(StatusSet set, std::ostream* out) {
    for (; !set.IsEmpty(); set.Remove(set.Max())) *out << static_cast<int>(set.Max()) << ' ';
}

// What the root vouches for, and what is wrong with the others. OpenSSL has to come to the same end.
TEST(CertificateChain, JudgesAsOpenSSLDoes) {
    // The keys are also the file names that the shell command below puts together. The sets are
    // compared as a whole, so one complaint too many fails just like a missing one.
    const std::map<std::string, StatusSet> cases{
        {"rsa2048", {}},
        {"rsa4096", {}},
        {"rsapss", {}},
        {"p256", {}},
        {"p384", {}},
        {"p521", {}},
        {"ed25519", {}},
        {"through_intermediate", {}},
        {"signed_pss", {}},
        {"expired", {csExpired}},
        {"not_yet_valid", {csExpired}},
        {"self_signed", {csOtherError, csUntrustedRoot}},
        {"unknown_authority", {csUntrustedRoot}},
        {"issued_by_server", {csInvalidBasicConstraints, csInvalidKeyUsage}},
        {"path_too_long", {csInvalidBasicConstraints}},
        {"issuer_without_cert_sign", {csInvalidKeyUsage}},
        {"unknown_critical", {csUnknownCriticalExtension}},
        {"signed_md5", {csForbiddenSignature}},
        {"signed_sha1", {csInsecureSignature}},
        {"short_key", {csInsecureSignature}},
        {"changed_signature", {csUntrustedRoot, csInvalidSignature}},
        {"allowed_name", {}},
        {"forbidden_name", {csInvalidSubjectName}},
        {"excluded_name", {csInvalidSubjectName}},
        {"forbidden_common_name", {csInvalidSubjectName}},
        {"allowed_person", {}},
        {"host_of_person", {csInvalidSubjectName}},
        {"excluded_person", {csInvalidSubjectName}},
        {"person_in_subject", {csInvalidSubjectName}},
        {"forbidden_link", {csInvalidSubjectName}},
        {"link_to_nowhere", {csUnknownCriticalExtension}},
        {"unknown_name_kind", {csUnknownCriticalExtension}},
        {"many_names", {}},
        {"endless_names", {csUnknownCriticalExtension}},
        {"no_host_as_common_name", {}},
        {"with_policy", {}},
        {"without_policy", {csInvalidPolicies}},
        {"other_policy", {csInvalidPolicies}},
        {"mapped_policy", {}},
        {"unmapped_policy", {csInvalidPolicies}},
        {"below_renewed_root", {}},
        {"below_new_key", {}},
        {"below_circle", {csUntrustedRoot}},
    };
    const CertificateSet trusted = Trust({"root"});
    std::string names;
    for (const auto& [name, expected] : cases) {
        EXPECT_EQ(VerifyChain(TestCertificates::LoadChain(name), trusted), expected) << name;
        names += name + " ";
    }

    // The semicolon before echo matters: the exit status is printed for rejected certificates too,
    // where && would drop their lines. OpenSSL's own messages are discarded, so that the output
    // consists of pairs of name and status only.
    const std::string command =
        "cd '" + TestCertificates::GetFileName("") + "' && for name in " + names +
        "; do openssl verify -auth_level 1 -policy_check -policy 2.5.29.32.0 -CAfile root.crt -untrusted $name.chain.crt "
        "$name.crt >/dev/null 2>&1; echo $name $?; done";
    FILE* output = popen(command.c_str(), "r");
    char name[100];
    int status;
    std::size_t count = 0;
    // The width of 99 leaves room for the terminating zero in name. Only acceptance is compared,
    // since an exit status does not say which of our complaints OpenSSL shares.
    for (; fscanf(output, "%99s %d", name, &status) == 2; ++count) EXPECT_EQ(cases.at(name).IsEmpty(), status == 0) << name;
    pclose(output);
    // If the cd fails, the loop above reads nothing and finds nothing to object to. The count
    // turns that silence into a failure.
    EXPECT_EQ(count, cases.size());
}

TEST(CertificateChain, TrustsOnlyWhatWeAdded) {
    // Loads just the named certificates in the given order and adds no issuers, so a test decides
    // exactly what the peer leaves out.
    const auto rootless = [](std::initializer_list<const char*> names) {
        Chain chain;
        for (const char* name : names) chain.push_back(TestCertificates::Load(name));
        return chain;
    };
    const StatusSet untrusted{csUntrustedRoot}, selfSigned{csOtherError, csUntrustedRoot};
    const CertificateSet trusted = Trust({"root"});
    // Sending an authority along does not make it an anchor. Adding our own root to the chain, as
    // in the next line, does not help either, because it did not issue this certificate.
    EXPECT_EQ(VerifyChain(rootless({"unknown_authority", "other_root"}), trusted), untrusted);
    EXPECT_EQ(VerifyChain(rootless({"unknown_authority", "other_root", "root"}), trusted), untrusted);
    EXPECT_EQ(VerifyChain(rootless({"other_root"}), trusted), selfSigned);
    EXPECT_EQ(VerifyChain(rootless({"through_intermediate"}), trusted), untrusted);
    // An intermediate among the anchors does not end the search by itself. It only serves as a
    // link, and the same call succeeds below once the root is there too.
    EXPECT_EQ(VerifyChain(rootless({"through_intermediate"}), Trust({"intermediate"})), untrusted);
    // In any order, with more than is needed, or with the rest among the anchors.
    EXPECT_EQ(VerifyChain(rootless({"through_intermediate", "root", "other_root", "p256", "intermediate"}), trusted),
              StatusSet{});
    EXPECT_EQ(VerifyChain(rootless({"through_intermediate"}), Trust({"intermediate", "root"})), StatusSet{});
    // A certificate that the user named himself.
    EXPECT_EQ(VerifyChain(rootless({"self_signed"}), Trust({"root", "self_signed"})), StatusSet{});
    // Being named is not enough for p256, unlike self_signed above: its issuer is neither in the
    // chain nor among the anchors.
    EXPECT_EQ(VerifyChain(rootless({"p256"}), Trust({"p256"})), untrusted);
    // An empty chain has no certificate to judge, so it raises an error instead of returning a
    // set, which might be taken for a verdict.
    EXPECT_THROW(VerifyChain({}, trusted), EQsError);
}

// Whoever may not speak for a host does not get there by a name that only stands for it.
TEST(CertificateChain, ExcludedNamesStayExcluded) {
    for (const char* name : {"excluded_by_star", "excluded_with_dot"}) {
        const auto chain = TestCertificates::LoadChain(name);
        // The host check has to say yes first. Otherwise the refusal below would prove little, as
        // the certificate would be of no use for this host anyway.
        EXPECT_TRUE(IsIssuedForHost(*chain[0], "no.example.com")) << name;
        EXPECT_EQ(VerifyChain(chain, Trust({"root"})), StatusSet{csInvalidSubjectName}) << name;
    }
}

// The peer sends the old certificate of a root, which leads nowhere here. We know the root by its new one.
TEST(CertificateChain, FindsTheOtherWay) {
    const auto chain = TestCertificates::LoadChain("below_renewed_root");
    EXPECT_EQ(VerifyChain(chain, Trust({"new_root"})), StatusSet{});
    // With both certificates of the root among the anchors there are two ways up, and having a
    // choice must not produce a complaint.
    EXPECT_EQ(VerifyChain(chain, Trust({"new_root", "root"})), StatusSet{});
    EXPECT_EQ(VerifyChain(chain, Trust({"other_root"})), StatusSet{csUntrustedRoot});
}

// Authorities that vouch for each other, a thousand times over, cost a moment and no more.
TEST(CertificateChain, EndsWhereCertificatesRunInCircles) {
    Chain chain{TestCertificates::Load("below_circle")};
    // Makes 1001 certificates with the first one. A search that tried every order of the copies
    // would not come to an end, and this test would show it by hanging, as it measures no time
    // itself.
    for (int i = 0; i < 500; ++i) {
        chain.push_back(TestCertificates::Load("circle_b"));
        chain.push_back(TestCertificates::Load("circle_a_by_b"));
    }
    EXPECT_EQ(VerifyChain(chain, Trust({"root"})), StatusSet{csUntrustedRoot});
    // The same pile is accepted as soon as one member of the circle is an anchor, so neither the
    // copies nor the circle count against a chain.
    EXPECT_EQ(VerifyChain(chain, Trust({"circle_a"})), StatusSet{});
}

TEST(CertificateChain, ChecksTheDatesItIsAskedFor) {
    const auto certificate = TestCertificates::Load("expired");
    // The last moment, GetNotAfter() itself, still belongs to the validity period, and the
    // complaint starts one step later.
    for (const auto& [time, expected] : {std::pair{certificate->GetNotAfter(), StatusSet{}},
                                         {certificate->GetNotAfter() + 1, {csExpired}},
                                         {certificate->GetNotBefore() - 1, {csExpired}}}) {
        // Only the first element goes to VerifyChain. The root is in the array so that its start
        // date can be read below: a time before that date brings csExpired from the root, even
        // where the certificate itself is still valid. If it ended ten days ago and the root began
        // yesterday, its last moment is flagged all the same.
        const Chain chain{certificate, TestCertificates::Load("root")};
        const auto errors = VerifyChain(std::span(chain).first(1), Trust({"root"}), {.Time = time});
        // The root itself is a day old.
        EXPECT_EQ(errors.Contains(csExpired), !expected.IsEmpty() || time < chain[1]->GetNotBefore());
    }
}

TEST(CertificateChain, AsksWhetherItWasRevoked) {
    const CertificateSet trusted = Trust({"root"});
    // Spelling out std::pair in the first element fixes the type of the list, which lets the
    // others be plain braces.
    for (const auto& [name, expected] : {std::pair{"p256", StatusSet{}},
                                         {"with_crl", {}},
                                         {"revoked", {csCertificateIsRevoked}},
                                         {"unreachable_crl", {csCRLNotFound}},
                                         {"two_ways_to_crl", {}},
                                         {"lost_crl", {csCRLNotFound}},
                                         {"with_unread_crl", {}},
                                         {"relative_crl", {}},
                                         {"expired_crl", {csCRLIsNotValid}}}) {
        EXPECT_EQ(VerifyChain(TestCertificates::LoadChain(name), trusted, {.ObtainCRL = FindCRL}), expected) << name;
        // Without a callback, and with anchors that bring no lists, revocation is not looked at.
        // Even the revoked certificate then gives an empty set, so callers who care have to supply
        // a source.
        EXPECT_EQ(VerifyChain(TestCertificates::LoadChain(name), trusted), StatusSet{}) << name;
    }
    // Instead of the list that was asked for, somebody hands us another one.
    for (const auto& [list, expected] : {std::pair{"root", StatusSet{}},
                                         {"other_root", {csCRLIsNotValid}},
                                         {"delta", {csCRLIsNotValid}},
                                         {"indirect", {csCRLIsNotValid}},
                                         {"only_authorities", {csCRLIsNotValid}},
                                         {"other_point", {csCRLIsNotValid}},
                                         {"unknown_extension", {csCRLIsNotValid}}}) {
        // Ignores the address and hands over the same list whatever is asked for. A list that does
        // not fit is reported as csCRLIsNotValid here, and not taken as a sign that nothing was
        // revoked.
        const auto obtain = [&](const std::string&, const TQsCertificate&) { return TestCertificates::LoadCRL(list); };
        EXPECT_EQ(VerifyChain(TestCertificates::LoadChain("with_crl"), trusted, {.ObtainCRL = obtain}), expected) << list;
    }
    // Nobody is asked about certificates that we do not trust anyway.
    const auto mustNotAsk = [](const std::string&, const TQsCertificate&) -> TQsCRL::Ptr {
        ADD_FAILURE();
        return nullptr;
    };
    // The result is dropped on purpose, since this is only about the callback staying silent.
    VerifyChain(TestCertificates::LoadChain("revoked"), Trust({"other_root"}), {.ObtainCRL = mustNotAsk});
}

// Who keeps lists at hand needs no network. One that cannot be believed counts as none.
TEST(CertificateChain, KnowsWhatItsStorageSays) {
    for (const auto& [lists, expected] : {std::pair{std::vector{"root"}, StatusSet{csCertificateIsRevoked}},
                                          {{"other_root", "only_authorities", "expired"}, {}},
                                          {{"other_root", "root"}, {csCertificateIsRevoked}}}) {
        // A fresh storage for each case keeps the lists of one from answering for the next. It
        // serves as the source of both the anchor and the lists.
        TQsMemoryStorage storage;
        storage.AddCertificate("root", TestCertificates::Load("root"));
        for (const char* list : lists) storage.AddCRL(TestCertificates::LoadCRL(list));
        EXPECT_EQ(VerifyChain(TestCertificates::LoadChain("revoked"), storage), expected);
        EXPECT_EQ(VerifyChain(TestCertificates::LoadChain("p256"), storage), StatusSet{});
        const auto findNothing = [](const std::string&, const TQsCertificate&) { return TQsCRL::Ptr(); };
        // The callback finds nothing, so only the storage can answer. Here expected merely tells
        // whether the storage holds the list of the root: it is empty just in the case without it,
        // and there the result has to be csCRLNotFound.
        EXPECT_EQ(VerifyChain(TestCertificates::LoadChain("with_crl"), storage, {.ObtainCRL = findNothing}),
                  expected.IsEmpty() ? StatusSet{csCRLNotFound} : StatusSet{});
    }
}

// A folder keeps all of it for the next start of the program, takes bundles, and gives back what it was given.
TEST(CertificateChain, KnowsWhatAFolderSays) {
    // The process ID keeps test programs that run at the same time out of each other's folder.
    const auto folder = std::filesystem::temp_directory_path() / ("pki_folder_" + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    std::filesystem::copy_file(TestCertificates::GetFileName("p256.chain.crt"), folder / "bundle.crt");
    // Each of these two storages is gone at the end of its line. What next finds must therefore
    // come from the files, as after a restart.
    TQsFileStorage(folder.string()).AddCertificate("root", TestCertificates::Load("root"));
    TQsFileStorage(folder.string()).AddCRL(TestCertificates::LoadCRL("root"));

    TQsFileStorage next(folder.string());
    EXPECT_EQ(VerifyChain(TestCertificates::LoadChain("p256"), next), StatusSet{});
    EXPECT_EQ(VerifyChain(TestCertificates::LoadChain("revoked"), next), StatusSet{csCertificateIsRevoked});
    // An item goes by its file name without the extension, including the bundle that was copied in
    // without the help of a storage.
    EXPECT_EQ(next.GetNames(TQsItemKind::ikCertificate), (std::vector<std::string>{"bundle", "root"}));
    // Has to be an ASSERT, because the next lines take element 0. The name of the list is asked
    // for, as AddCRL was not given one.
    ASSERT_EQ(next.GetNames(TQsItemKind::ikCRL).size(), 1U);
    EXPECT_TRUE(next.DeleteItem(TQsItemKind::ikCRL, next.GetNames(TQsItemKind::ikCRL)[0]));
    // The deletion counts at once for the same object, which had already used this list for its
    // verdict above.
    EXPECT_EQ(VerifyChain(TestCertificates::LoadChain("revoked"), next), StatusSet{});
    std::filesystem::remove_all(folder);
}

// However long it takes to check what a peer has sent.
TEST(CertificateChain, KeepsToTheTimeLimit) {
    const auto chain = TestCertificates::LoadChain("p521");
    const CertificateSet trusted = Trust({"root"});
    // The limit is not passed to VerifyChain. It takes effect by existing, so it has to stay in
    // scope while the loop runs.
    const TimeLimit limit(Deadline(100));
    // One check may well finish in time. The many rounds only make sure that the work outlasts the
    // limit, and the exception ends the loop early.
    EXPECT_THROW(for (int i = 0; i < 1000000; ++i) VerifyChain(chain, trusted), SocketException);
}

// Whatever is changed in a certificate or a list, it is refused or no longer trusted.
TEST(CertificateChain, SurvivesChangedBytes) {
    // The fixed seed gives the same sequence of changes on each run, as long as the test files
    // stay the same.
    std::mt19937 random(1);
    // Makes one to three random edits to a copy: flipping a bit, overwriting, removing or doubling
    // a byte. The data needs at least three bytes, since two removals may come before the last
    // draw, and a remainder by zero is undefined.
    const auto change = [&](Bytes data) {
        for (unsigned count = 1 + random() % 3; count > 0; --count) {
            const std::size_t at = random() % data.size();
            switch (random() % 4) {
                case 0:
                    // The remainder binds tighter than the shift, so exactly one bit is flipped: a
                    // draw of 13 gives 13 % 8 = 5 and the mask 0x20.
                    data[at] ^= static_cast<std::byte>(1 << random() % 8);
                    break;
                case 1:
                    data[at] = static_cast<std::byte>(random());
                    break;
                case 2:
                    data.erase(data.begin() + static_cast<std::ptrdiff_t>(at));
                    break;
                default:
                    data.insert(data.begin() + static_cast<std::ptrdiff_t>(at), data[random() % data.size()]);
            }
        }
        return data;
    };
    const CertificateSet trusted = Trust({"root", "root_ed25519"});
    int read = 0;
    for (const char* name : {"p256", "revoked", "with_policy", "allowed_name", "signed_pss", "signed_ed25519"}) {
        const Chain good = TestCertificates::LoadChain(name);
        // Without this, a chain that was refused from the start would pass all the rounds below.
        // The revoked one is fine here, because nobody supplies a list.
        ASSERT_TRUE(VerifyChain(good, trusted).IsEmpty()) << name;
        for (int i = 0; i < 1500; ++i) {
            // Only the pointer in the copied vector is replaced, so good remains the starting
            // point for the next round.
            Chain chain = good;
            auto& changed = chain[random() % chain.size()];
            const Bytes data = change(changed->GetRawData());
            // Edits can cancel out, for instance when a byte is overwritten with its own value.
            // Such data would rightly be accepted, so it is skipped.
            if (data == changed->GetRawData()) continue;
            try {
                changed = TQsCertificate::Import(data);
            } catch (const EQsError&) {
                continue;
            }
            ++read;
            // Reads the name only to see that damaged data does no harm there. It stands outside
            // the try block, so an exception would fail the test.
            changed->GetSubjectName().GetText();
            // Which complaint comes up depends on the byte that was hit, so any will do. The hex
            // dump allows a failure to be repeated by hand.
            EXPECT_FALSE(VerifyChain(chain, trusted).IsEmpty()) << name << " " << BytesToHex(data);
        }
    }
    const auto root = TestCertificates::Load("root");
    const auto list = TestCertificates::LoadCRL("root");
    // Checking at the list's own start date makes the result independent of the day on which the
    // test runs.
    ASSERT_TRUE(list->IsValid(*root, list->GetThisUpdate()));
    for (int i = 0; i < 3000; ++i) {
        const Bytes data = change(list->GetRawData());
        if (data == list->GetRawData()) continue;
        try {
            const auto changed = TQsCRL::Import(data);
            ++read;
            // Still inside the try block, so an EQsError from IsValid counts as a refusal, just
            // like one from the import.
            EXPECT_FALSE(changed->IsValid(*root, list->GetThisUpdate())) << BytesToHex(data);
        } catch (const EQsError&) {
            continue;
        }
    }
    // Of up to 6 * 1500 + 3000 = 12000 changed inputs, more than 500 have to get past the import.
    // Otherwise the checks behind it would hardly have been tried.
    EXPECT_GT(read, 500);
}
