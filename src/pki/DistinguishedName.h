#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "runtime/Bytes.h"

// Whom a certificate is about or by whom it was made: "CN=db.example.com; O=Example".
class TQsDistinguishedName {
public:
    static constexpr std::string_view CommonName = "2.5.4.3";  // what names a host or a person
    static constexpr std::string_view EMail = "1.2.840.113549.1.9.1";
    struct Attribute {
        std::string Oid;
        std::string Value;
    };
    using RelativeName = std::vector<Attribute>;  // nearly always one

    TQsDistinguishedName() = default;
    static TQsDistinguishedName Decode(std::span<const std::byte> der);

    const std::vector<RelativeName>& GetNames() const { return names_; }
    const Bytes& Encode() const { return der_; }  // as it was read

    // The same relative names in the same order. Letters compare without regard to case, runs of blanks as one.
    bool Equals(const TQsDistinguishedName& other) const { return matchKey_ == other.matchKey_; }
    // Equal names, and no others, have equal keys: the encoding without the differences that do not count. OpenSSL names the
    // files of a certificate folder after its hash.
    const Bytes& GetMatchKey() const { return matchKey_; }
    // The first attribute of that kind; none: seDistinguishedNameNotFound.
    const std::string& GetValueByOId(std::string_view oid) const;
    const std::string* FindValue(std::string_view oid) const;  // nullptr: none
    std::string GetText() const;                               // names joined by "; ", the attributes of one by ", "
    std::string GetDisplayText() const;                        // the common name, or else what comes closest to one

private:
    std::vector<RelativeName> names_;
    Bytes der_;
    Bytes matchKey_;
};
