/*
 * Writes a Bind message in two passes over the same items and parameters: the first picks a format
 * for each value, the second writes the values in that order. A value that cannot be converted
 * raises an error that names its parameter. With several rows formats_ holds them all, so 3 items
 * of 2 parameters give 6 formats.
 */
#include "pg/statement/Bind.h"

#include <cmath>

#include "pg/format/Encoders.h"
#include "pg/values/TypeCodes.h"

void ParamBinder::Bind(PgRequest& request, std::string_view portal, std::string_view statement,
                       std::span<const std::int16_t> resultFormats, int item, int rows) {
    const int end = item + rows;
    formats_.clear();
    formats_.reserve(static_cast<std::size_t>(rows) * sql_.Bound.size());
    for (int i = item; i < end; ++i) {
        for (std::size_t param = 0; param < sql_.Bound.size(); ++param) {
            const auto type = types_[param];
            const auto& value = Value(param, i);
            // Bytes for a type that only the program knows have no text.
            const bool takesBinary = areSure_ ? type == oidBytea || type == 0 || !request.TakesOnlyTexts()
                                              : value.Get<Bytes>() && !FindBuiltInType(type);
            // Text is the fallback: also where binary is allowed, the value itself must fit the
            // type's binary form.
            formats_.push_back(takesBinary && CanWriteBinary(type, value) ? BinaryFormat : TextFormat);
        }
    }
    auto& out = request.BeginBind(portal, statement, formats_, formats_.size());
    const auto* format = formats_.data();
    for (int i = item; i < end; ++i) {
        for (std::size_t param = 0; param < sql_.Bound.size(); ++param) Write(out, param, i, *format++ == BinaryFormat);
    }
    request.EndBind(resultFormats);
}

void ParamBinder::Write(ByteBuffer& out, std::size_t param, int item, bool isBinary) const {
    try {
        WriteParam(out, Value(param, item), areSure_ ? types_[param] : GetLastingForm(types_[param]), isBinary, settings_);
    } catch (const EConvertError& error) {
        const auto& desc = params_[sql_.Bound[param]];
        std::string message = "Parameter \"" + desc.Name + '"';
        // Rows count from 1 in the message: item 4 is row 5.
        if (desc.GetArraySize() > 1) message += " in row " + std::to_string(item + 1);
        message.append(": ").append(error.what());
        const auto type = types_[param];
        const auto* number = Value(param, item).Get<double>();
        const bool isInteger = type == oidInt2 || type == oidInt4 || type == oidInt8;
        // A double such as 1.5 fails here when the parameter's type is an integer one. The cast
        // makes it a float8 parameter.
        if (isInteger && number && std::isfinite(*number) && !sql_.IsCall) {
            message += ". To pass a number with a fraction, write ::float behind the marker";
        }
        throw EConvertError(message);
    }
}
