#pragma once

#include <iosfwd>
#include <string>

#include "json/JsonValue.h"

// Turns values into documents.
namespace TJSONSerializer {

std::string ToText(const TVkJSONValue& value);
void ToStream(const TVkJSONValue& value, std::ostream& stream);

// BSON of an object or an array. JSONException when something in it has no BSON form.
Bytes ToBinary(const TVkJSONValue& value);
void ToBinary(const TVkJSONValue& value, std::ostream& stream);

}  // namespace TJSONSerializer
