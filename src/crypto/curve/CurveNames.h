#pragma once

#include <cstddef>
#include <string_view>

#include "crypto/Algorithms.h"

// What the named curves are called in certificates and in SSH. A curve without an SSH name goes by its object identifier.
std::string_view ECNameToOID(TQsECName name);
std::string_view ECNameToSSHName(TQsECName name);
// Bytes of a coordinate.
std::size_t ECNameToByteSize(TQsECName name);

// Letters compare without regard to case. Unknown: seUnknownEllipticCurveId.
TQsECName ECNameByOID(std::string_view oid);
TQsECName ECNameBySSHName(std::string_view name);
