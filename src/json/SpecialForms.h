#pragma once

#include <memory>

#include "json/JsonValue.h"

// JSON text spells the kinds of values that only BSON has as objects of a fixed form, {"$oid":"00ff..."} for instance. An object
// is just an object when it has other members, or when what they hold is no value of that kind.

// The value that an object stands for, which takes the scope of a code out of it; or nullptr.
std::unique_ptr<TVkJSONValue> ReadSpecialForm(TVkJSONObject& object);
bool HasSpecialForm(const TVkJSONObject& object);
