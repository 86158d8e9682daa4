#pragma once

#include <iosfwd>
#include <memory>
#include <span>
#include <string_view>

#include "json/JsonReader.h"
#include "json/JsonValue.h"

// Turns documents into values. What follows the first value is not looked at; without one the result is nullptr.
// JSONException for everything malformed, and for more than 512 containers inside one another; another Exception for bytes that
// neither text nor BSON has there.
namespace TJSONDeserializer {

std::unique_ptr<TVkJSONValue> FromText(std::string_view text);
std::unique_ptr<TVkJSONValue> FromStream(std::istream& stream);  // of JSON text, from its position
std::unique_ptr<TVkJSONValue> FromBinary(std::span<const std::byte> bson);
std::unique_ptr<TVkJSONValue> FromBinaryStream(std::istream& stream);  // one BSON document; stops behind it
// The next value of a document that the caller goes on reading.
std::unique_ptr<TVkJSONValue> FromReader(TCustomJSONReader& reader);
std::unique_ptr<TVkJSONValue> FromReader(TCustomJSONReader& reader, TVkJSONTag tag);  // whose tag has been read

}  // namespace TJSONDeserializer
