#include <cmath>

#include "pg/format/Encoders.h"
#include "pg/session/Connection.h"
#include "pg/statement/StatementRun.h"
#include "pg/values/TypeCodes.h"

// The values go item after item, each in the form that its parameter's type takes best. Numbers and dates travel in the binary
// format only when the server was asked for the types just now.
void StatementRun::Bind(PgRequest& request, std::string_view portal, std::string_view statement, const ItemRange& items,
                        const CodecSettings& settings) const {
    const auto& types = items.Known->WireTypes;
    // Behind a pooler another server may have answered since, where numbers of types mean others.
    const bool areTypesSure = way_.IsDescribed && !(items.Known->NeedsServer && connection_.GetProtocol().GetLent());
    const auto count = types.size();
    std::vector<std::int16_t> formats;
    formats.reserve(static_cast<std::size_t>(items.End - items.Begin) * count);
    for (int item = items.Begin; item < items.End; ++item) {
        for (std::size_t i = 0; i < count; ++i) {
            const auto& value = params_[sql_.Bound[i]].GetItemValue(item);
            // Bytes for a type that only the program knows have no text.
            const bool takesBinary = areTypesSure ? types[i] == oidBytea || types[i] == 0 || !request.TakesOnlyTexts()
                                                  : value.Get<Bytes>() && !FindBuiltInType(types[i]);
            formats.push_back(takesBinary && CanWriteBinary(types[i], value) ? BinaryFormat : TextFormat);
        }
    }
    auto& out = request.BeginBind(portal, statement, formats, formats.size());
    const auto* format = formats.data();
    for (int item = items.Begin; item < items.End; ++item) {
        for (std::size_t i = 0; i < count; ++i) {
            const bool isBinary = *format++ == BinaryFormat;
            WriteValue(out, sql_.Bound[i], item, isBinary ? types[i] : GetLastingForm(types[i]), isBinary, settings);
        }
    }
    request.EndBind(way_.Formats);
}

void StatementRun::WriteValue(ByteBuffer& out, int param, int item, std::uint32_t type, bool isBinary,
                              const CodecSettings& settings) const {
    const auto& desc = params_[param];
    const auto& value = desc.GetItemValue(item);
    try {
        WriteParam(out, value, type, isBinary, settings);
    } catch (const EConvertError& error) {
        Forget();  // by now another type may take the value
        std::string message = "Parameter \"" + desc.Name + '"';
        if (desc.GetArraySize() > 1) message += " in row " + std::to_string(item + 1);
        message.append(": ").append(error.what());
        const auto* number = value.Get<double>();
        const bool isInteger = type == oidInt2 || type == oidInt4 || type == oidInt8;
        if (isInteger && number && std::isfinite(*number) && !sql_.IsCall) {
            message += ". To pass a number with a fraction, write ::float behind the marker";
        }
        throw EConvertError(message);
    }
}
