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

// A parameter's type is what the server infers for it, and would narrow some values: a whole number compared with 2.5, a date
// with a time of day. Returns the type such a value is declared with, else 0. One that is stored in a column must fit there.
std::uint32_t GetOwnType(std::uint32_t typeOid, const Variant& value, bool isStored);

bool IsNumber(const Variant& value);
bool IsNumberType(std::uint32_t typeOid);

// The next two are about parameters whose type was that one a while ago, and may be another by now.

// Whether the value's text is right for any type, also when a plan of the server reads it as one of the old type. With 0, which
// is no type, it may also be refused.
bool FitsAnyType(std::uint32_t typeOid, const Variant& value, bool isStored);

// Whether a value of that type keeps all of itself when the server casts it to another one, or is refused. More casts apply to
// values that are stored in a column than to those that are only compared.
bool SurvivesCasts(std::uint32_t typeOid, bool isStored);

// Appends the value's bytes, without a length; false for NULL, which has none. The server receives exactly the given value.
// One that the type cannot hold raises EConvertError, and then nothing has been appended.
bool WriteValue(ByteBuffer& out, const Variant& value, std::uint32_t typeOid, bool binary, const CodecSettings& settings);

// The same with the length word in front, -1 for NULL.
void WriteParam(ByteBuffer& out, const Variant& value, std::uint32_t typeOid, bool binary, const CodecSettings& settings);

// The text that the server reads back as the value, in UTF-8.
std::string ValueToText(const Variant& value, std::uint32_t typeOid);

// The value as a constant in SQL text: null, 5, (-5), E'it''s'. With insideDollars it can stand between dollar quotes, which it
// never closes.
std::string ValueToLiteral(const Variant& value, bool insideDollars);
