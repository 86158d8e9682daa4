#pragma once

#include <string_view>

#include "data/DataTypes.h"
#include "pg/values/CodecSettings.h"
#include "runtime/Variant.h"

// The one way in for texts that people write as values: into fields, rows, parameters and the loader. The server's own texts
// arrive by Decoders.h.

// What a text means in a column of the type: the same as if it stood as a constant in a statement of the session, whatever date
// style that has. Two things are as people mean them: a time without a zone is local, with the offset of its own date, and a text
// for a bytea is its bytes.
//
// `type` is the type's own code: the SubDataType of a field or attribute, or PgBuiltInType::DataType. The value is a bool, an
// int64, a double, a Currency, bytes, or an object of the class that stands for the type, and WriteValue sends it exactly. Where
// nobody but the server reads the texts of a type, it is the text itself.
//
// Raises EConvertError for a text that has no such value.
Variant ReadText(std::string_view text, TDataType type, const CodecSettings& settings);

// The same for a text inside another one, as a row has it. There bytes are spelled as the server spells them: \x41
Variant ReadInnerText(std::string_view text, TDataType type, const CodecSettings& settings);
