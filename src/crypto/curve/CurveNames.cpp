/*
 * Maps curves to their object identifier, SSH name and coordinate size through one constant table.
 * The enum value is the row index, so lookups by curve index directly, while lookups by text scan
 * the rows and turn the row found back into the enum value. A new curve therefore needs its row at
 * the position of its enum value.
 */
#include "crypto/curve/CurveNames.h"

#include "crypto/QsError.h"
#include "runtime/Text.h"

namespace {

struct Curve {
    std::string_view Oid, SSHName;
    // The field's bits rounded up to whole bytes: 521 bits give 66, 163 bits give 21.
    std::size_t ByteSize;
};

// In the order of TQsECName.
constexpr Curve Curves[] = {
    {"1.3.101.110", "ssh-ed25519", 32},       // x25519
    {"1.3.132.0.8", "1.3.132.0.8", 20},       // secp160r1
    {"1.3.132.0.30", "1.3.132.0.30", 20},     // secp160r2
    {"1.3.132.0.9", "1.3.132.0.9", 20},       // secp160k1
    {"1.2.840.10045.3.1.1", "nistp192", 24},  // secp192r1
    {"1.3.132.0.31", "1.3.132.0.31", 24},     // secp192k1
    {"1.3.132.0.33", "nistp224", 28},         // secp224r1
    {"1.3.132.0.32", "1.3.132.0.32", 28},     // secp224k1
    {"1.2.840.10045.3.1.7", "nistp256", 32},  // secp256r1
    {"1.3.132.0.10", "1.3.132.0.10", 32},     // secp256k1
    {"1.3.132.0.34", "nistp384", 48},         // secp384r1
    {"1.3.132.0.35", "nistp521", 66},         // secp521r1
    {"1.3.132.0.2", "1.3.132.0.2", 21},       // sect163r1
    {"1.3.132.0.15", "1.3.132.0.15", 21},     // sect163r2
    {"1.3.132.0.1", "nistk163", 21},          // sect163k1
    {"1.3.132.0.24", "1.3.132.0.24", 25},     // sect193r1
    {"1.3.132.0.25", "1.3.132.0.25", 25},     // sect193r2
    {"1.3.132.0.27", "nistb233", 30},         // sect233r1
    {"1.3.132.0.26", "nistk233", 30},         // sect233k1
    {"1.3.132.0.3", "1.3.132.0.3", 30},       // sect239k1
    {"1.3.132.0.17", "1.3.132.0.17", 36},     // sect283r1
    {"1.3.132.0.16", "nistk283", 36},         // sect283k1
    {"1.3.132.0.37", "nistb409", 52},         // sect409r1
    {"1.3.132.0.36", "nistk409", 52},         // sect409k1
    {"1.3.132.0.39", "1.3.132.0.39", 72},     // sect571r1
    {"1.3.132.0.38", "nistt571", 72},         // sect571k1
};

const Curve& Get(TQsECName name) {
    // The cast is to an unsigned type, so a negative value turns huge and the one comparison
    // rejects it too.
    const auto index = static_cast<std::size_t>(name);
    if (index >= std::size(Curves)) throw EQsError(TQsErrorCode::seUnknownEllipticCurveId);
    return Curves[index];
}

// The member pointer selects the column, so one scan serves both kinds of text. The distance from
// the start of the table is the enum value: "NISTP256" matches row 8, which is secp256r1. The
// first match wins, so texts within a column have to differ.
TQsECName Find(std::string_view Curve::*text, std::string_view wanted) {
    for (const Curve& curve : Curves)
        if (EqualsNoCase(curve.*text, wanted)) return static_cast<TQsECName>(&curve - Curves);
    throw EQsError(TQsErrorCode::seUnknownEllipticCurveId);
}

}  // namespace

std::string_view ECNameToOID(TQsECName name) { return Get(name).Oid; }
std::string_view ECNameToSSHName(TQsECName name) { return Get(name).SSHName; }
std::size_t ECNameToByteSize(TQsECName name) { return Get(name).ByteSize; }
TQsECName ECNameByOID(std::string_view oid) { return Find(&Curve::Oid, oid); }
TQsECName ECNameBySSHName(std::string_view name) { return Find(&Curve::SSHName, name); }
