/*
 * Decodes a distinguished name into attributes for display and lookup, and at the same time builds
 * a key for comparing names. The key holds text folded and in one string type, so names that
 * differ only in case, blanks or encoding get the same key. The encoded bytes are kept beside it
 * unchanged. Lookups and texts work on the decoded attributes and never on the key.
 */
#include "pki/DistinguishedName.h"

#include <fmt/printf.h>

#include <algorithm>

#include "crypto/Der.h"
#include "crypto/QsError.h"
#include "runtime/Text.h"

namespace {

constexpr std::string_view OrganizationUnit = "2.5.4.11", Organization = "2.5.4.10";

constexpr std::pair<std::string_view, std::string_view> ShortNames[] = {
    {TQsDistinguishedName::CommonName, "CN"},
    {"2.5.4.4", "SN"},
    {"2.5.4.5", "SERIALNUMBER"},
    {"2.5.4.6", "C"},
    {"2.5.4.7", "L"},
    {"2.5.4.8", "S"},
    {"2.5.4.9", "STREET"},
    {Organization, "O"},
    {OrganizationUnit, "OU"},
    {"2.5.4.12", "T"},
    {"2.5.4.42", "G"},
    {"2.5.4.43", "I"},
    {TQsDistinguishedName::EMail, "E"},
    {"0.9.2342.19200300.100.1.25", "DC"},
    {"0.9.2342.19200300.100.1.1", "UID"},
};

// For an identifier that is not in the table the result is the argument itself, so it lives no
// longer than the caller's string.
std::string_view GetShortName(std::string_view oid) {
    for (const auto& [known, name] : ShortNames) {
        if (known == oid) return name;
    }
    return oid;
}

// For these types the key ignores which one was used: the same text as PrintableString and as
// Utf8String matches. A value of another type must match byte for byte.
constexpr std::uint8_t ComparedAsText[] = {DerTag::Utf8String, DerTag::PrintableString, DerTag::IA5String,    DerTag::T61String,
                                           DerTag::BmpString,  DerTag::UniversalString, DerTag::VisibleString};

bool IsBlank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

std::string Fold(std::string_view value) {
    while (!value.empty() && IsBlank(value.front())) value.remove_prefix(1);
    while (!value.empty() && IsBlank(value.back())) value.remove_suffix(1);
    std::string folded;
    for (const char c : value) {
        if (!IsBlank(c)) {
            // Only ASCII letters are folded.
            folded += LowerAscii(c);
        } else if (folded.back() != ' ') {
            folded += ' ';
        }
    }
    return folded;
}

// Reads one attribute and gives its part of the match key.
Bytes ReadAttribute(DerReader reader, TQsDistinguishedName::Attribute& to) {
    // Taken with its tag and length, so that it can go into the key as it is.
    const auto oid = reader.ReadElement();
    to.Oid = DerReader(oid).ReadOid();
    const auto element = reader.ReadElement();
    reader.Finish();
    const DerReader value(element);
    if (std::ranges::any_of(ComparedAsText, [&](std::uint8_t tag) { return value.NextIs(tag); })) {
        to.Value = DerReader(element).ReadText();
        return Der(DerTag::Sequence, {oid, Der(DerTag::Utf8String, AsBytes(Fold(to.Value)))});
    }
    // A value that is no text is shown as the hex digits of its whole element: the integer 5,
    // encoded as 02 01 05, gives "#020105".
    to.Value = value.NextIs(DerTag::NumericString) ? DerReader(element).ReadText() : "#" + BytesToHex(element);
    return Der(DerTag::Sequence, {oid, element});
}

}  // namespace

TQsDistinguishedName TQsDistinguishedName::Decode(std::span<const std::byte> der) {
    TQsDistinguishedName name;
    name.der_.assign(der.begin(), der.end());
    DerReader names = DerReader::EnterWhole(der);
    while (!names.AtEnd()) {
        RelativeName& relative = name.names_.emplace_back();
        DerReader attributes = names.Enter(DerTag::Set);
        std::vector<Bytes> keys;
        // Runs at least once, so no relative name is without an attribute; GetDisplayText takes
        // the first one without asking.
        do {
            keys.push_back(ReadAttribute(attributes.Enter(), relative.emplace_back()));
        } while (!attributes.AtEnd());
        // The order within a set has no meaning. Sorted, the same attributes give the same key
        // however they were written.
        std::ranges::sort(keys);
        Bytes all;
        for (const Bytes& key : keys) all.insert(all.end(), key.begin(), key.end());
        // Each relative name is a complete set in the key, and there is no header around them all,
        // as its length would differ. So the key of a higher name is the beginning of the keys
        // below it, which the check of name constraints uses.
        const Bytes set = Der(DerTag::Set, all);
        name.matchKey_.insert(name.matchKey_.end(), set.begin(), set.end());
    }
    return name;
}

const std::string* TQsDistinguishedName::FindValue(std::string_view oid) const {
    for (const RelativeName& relative : names_) {
        for (const Attribute& attribute : relative) {
            // The first match in encoded order wins. The pointer leads into this name and must not
            // outlive it.
            if (attribute.Oid == oid) return &attribute.Value;
        }
    }
    return nullptr;
}

const std::string& TQsDistinguishedName::GetValueByOId(std::string_view oid) const {
    if (const std::string* value = FindValue(oid)) return *value;
    constexpr auto code = TQsErrorCode::seDistinguishedNameNotFound;
    throw EQsError(code, fmt::sprintf(QsErrorMessage(code), std::string(oid)));
}

std::string TQsDistinguishedName::GetText() const {
    std::string text;
    for (const RelativeName& relative : names_) {
        // Relative names are parted by "; ", attributes of the same one by ", ", as in "O=Example;
        // CN=a, E=b".
        std::string_view separator = text.empty() ? "" : "; ";
        for (const Attribute& attribute : relative) {
            text.append(separator).append(GetShortName(attribute.Oid)).append("=").append(attribute.Value);
            separator = ", ";
        }
    }
    return text;
}

std::string TQsDistinguishedName::GetDisplayText() const {
    // The order is the preference: a common name wins wherever it stands. Without any of these the
    // first attribute has to do, and an empty name gives an empty text.
    for (const std::string_view oid : {CommonName, OrganizationUnit, Organization, EMail}) {
        if (const std::string* value = FindValue(oid)) return *value;
    }
    return names_.empty() ? std::string() : names_.front().front().Value;
}
