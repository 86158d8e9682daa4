#pragma once

#include <string>

#include "json/JsonValue.h"

// Turns values into documents.
namespace TJSONSerializer {

std::string ToText(const TVkJSONValue& value);

// BSON of an object or an array. JSONException when something in it has no BSON form.
Bytes ToBinary(const TVkJSONValue& value);

}  // namespace TJSONSerializer
