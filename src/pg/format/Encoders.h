#pragma once

#include <cstdint>
#include <string>

#include "pg/values/CodecSettings.h"
#include "runtime/Bytes.h"
#include "runtime/Variant.h"

// Which Variant stands for which value, beside the obvious ones:
//
//   a date                       DateTime, or a TSQLTimeStamp at midnight
//   a date and time              TSQLTimeStamp; with a zone of its own TSQLTimeStampOffset
//   a time of day                the same two with year, month and day 0
//   a server type's own value    a reference to its object: TPgNumeric, TPgInterval, TPgTimeStamp...
//
// A type with time zone gets the instant that a value with a zone names; a value without one is local time, with the offset of
// its own date. Types without time zone get the fields as they are.

// Whether the value is best sent to a parameter of that type in the binary format.
// For a type of the user's own pass the OID that TPgSQLTypes::GetWireType gives.
bool CanWriteBinary(std::uint32_t typeOid, const Variant& value);

bool IsNumberType(std::uint32_t typeOid);
bool IsIntegerType(std::uint32_t typeOid);

// Appends the value's bytes, without a length; false for NULL, which has none. The server receives exactly the given value.
// A value that the type cannot hold raises EConvertError, and then nothing has been appended.
bool WriteValue(ByteBuffer& out, const Variant& value, std::uint32_t typeOid, bool binary, const CodecSettings& settings);

// The same with the length word in front, -1 for NULL.
void WriteParam(ByteBuffer& out, const Variant& value, std::uint32_t typeOid, bool binary, const CodecSettings& settings);

// The text that the server reads back as the value, in UTF-8. The settings tell how the session writes money.
std::string ValueToText(const Variant& value, std::uint32_t typeOid, const CodecSettings& settings = {});

// Whether that text depends on how the session writes money.
bool SpellsMoney(const Variant& value, std::uint32_t typeOid);

// The value as a constant in SQL text: null, 5, (-5), E'it''s'. With insideDollars it can stand between dollar quotes, which it
// never closes. The type counts for bytes and Booleans, which other values may stand for; 0 leaves it to the value.
std::string ValueToLiteral(const Variant& value, bool insideDollars, std::uint32_t typeOid = 0,
                           const CodecSettings& settings = {});
