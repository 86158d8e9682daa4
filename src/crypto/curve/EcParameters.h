#pragma once

#include <string_view>

#include "crypto/Algorithms.h"

// The numbers behind a named curve, in hex:
//   y^2 = x^3 + Ax + B        over the prime P, for the secp curves
//   y^2 + xy = x^3 + Ax^2 + B over the binary polynomial P, for the sect curves
// (GX, GY) is the base point and N its order.
struct TQsECParameters {
    std::string_view P, A, B, GX, GY, N;
};

// Every curve but x25519, whose numbers are part of its code.
const TQsECParameters& GetECParameters(TQsECName name);
