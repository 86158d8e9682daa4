#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "runtime/Bytes.h"

// Whom a certificate is about or by whom it was made: "CN=db.example.com; O=Example".
class TQsDistinguishedName {
public:
    struct Attribute {
        std::string Oid;
        std::string Value;
        bool operator==(const Attribute&) const = default;
    };
    using RelativeName = std::vector<Attribute>;  // nearly always one

    TQsDistinguishedName() = default;
    explicit TQsDistinguishedName(std::vector<RelativeName> names) : names_(std::move(names)) {}  // without encoding
    static TQsDistinguishedName Decode(std::span<const std::byte> der);

    const std::vector<RelativeName>& GetNames() const { return names_; }
    const Bytes& Encode() const { return der_; }  // as it was read

    // The same relative names in the same order. Letters compare without regard to case, runs of blanks as one.
    bool Equals(const TQsDistinguishedName& other) const;
    // The first attribute of that kind; none: seDistinguishedNameNotFound.
    const std::string& GetValueByOId(std::string_view oid) const;
    const std::string* FindValue(std::string_view oid) const;  // nullptr: none
    std::string GetText() const;         // all of it: names joined by "; ", the pairs of one by ", "
    std::string GetDisplayText() const;  // the common name, or else what comes closest to one

private:
    std::vector<RelativeName> names_;
    Bytes der_;
};
