#pragma once

#include "runtime/SecretText.h"

// The password as SCRAM wants it, by what Python knows of Unicode: the server keeps "m²" as "m2" (RFC 4013). Empty when that
// changes nothing.
SecretText PreparePassword(const SecretText& password);
