#include "pki/DistinguishedName.h"

#include <fmt/printf.h>

#include "crypto/Der.h"
#include "crypto/QsError.h"
#include "runtime/Text.h"

namespace {

constexpr std::string_view CommonName = "2.5.4.3", OrganizationUnit = "2.5.4.11", Organization = "2.5.4.10",
                           EMail = "1.2.840.113549.1.9.1";

constexpr std::pair<std::string_view, std::string_view> ShortNames[] = {
    {CommonName, "CN"},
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
    {EMail, "E"},
    {"0.9.2342.19200300.100.1.25", "DC"},
    {"0.9.2342.19200300.100.1.1", "UID"},
};

std::string_view GetShortName(std::string_view oid) {
    for (const auto& [known, name] : ShortNames) {
        if (known == oid) return name;
    }
    return oid;
}

// Nearly every value is a text. Others are shown, and compared, as they are encoded.
std::string ReadValue(DerReader& attribute) {
    for (const std::uint8_t tag : {DerTag::Utf8String, DerTag::PrintableString, DerTag::IA5String, DerTag::T61String,
                                   DerTag::BmpString, DerTag::UniversalString, DerTag::NumericString, DerTag::VisibleString}) {
        if (attribute.NextIs(tag)) return attribute.ReadText();
    }
    return "#" + BytesToHex(attribute.ReadElement());
}

std::string Fold(std::string_view value) {
    std::string folded;
    for (const char c : Trim(value)) {
        const bool isBlank = c == ' ' || (c >= '\t' && c <= '\r');
        if (!isBlank) {
            folded += LowerAscii(c);
        } else if (folded.back() != ' ') {
            folded += ' ';
        }
    }
    return folded;
}

}  // namespace

TQsDistinguishedName TQsDistinguishedName::Decode(std::span<const std::byte> der) {
    TQsDistinguishedName name;
    name.der_.assign(der.begin(), der.end());
    DerReader whole(der);
    DerReader names = whole.Enter();
    whole.Finish();
    while (!names.AtEnd()) {
        RelativeName& relative = name.names_.emplace_back();
        DerReader attributes = names.Enter(DerTag::Set);
        do {
            DerReader attribute = attributes.Enter();
            Attribute& added = relative.emplace_back();
            added.Oid = attribute.ReadOid();
            added.Value = ReadValue(attribute);
            attribute.Finish();
            // The length keeps a value from looking like the next attribute.
            const std::string value = Fold(added.Value);
            name.matchKey_ += added.Oid + "=" + std::to_string(value.size()) + ":" + value + (attributes.AtEnd() ? ";" : "+");
        } while (!attributes.AtEnd());
    }
    return name;
}

const std::string* TQsDistinguishedName::FindValue(std::string_view oid) const {
    for (const RelativeName& relative : names_) {
        for (const Attribute& attribute : relative) {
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
        std::string_view separator = text.empty() ? "" : "; ";
        for (const Attribute& attribute : relative) {
            text.append(separator).append(GetShortName(attribute.Oid)).append("=").append(attribute.Value);
            separator = ", ";
        }
    }
    return text;
}

std::string TQsDistinguishedName::GetDisplayText() const {
    for (const std::string_view oid : {CommonName, OrganizationUnit, Organization, EMail}) {
        if (const std::string* value = FindValue(oid)) return *value;
    }
    return names_.empty() ? std::string() : names_.front().front().Value;
}
