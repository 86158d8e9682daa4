/*
 * Sends the values of one run, or of several rows at once, in a Bind message, choosing text or
 * binary for each value by itself.
 */
#include "pg/statement/ParamBinder.h"

#include <algorithm>

#include "pg/format/Encoders.h"

ParamBinder::ParamBinder(const TParamDescs& params, const ParsedSql& sql, const KnownStatement& known,
                         const CodecSettings& settings, bool allAsText)
    : params_(params), bound_(sql.Bound), types_(known.WireTypes), settings_(settings) {
    const auto isMissing = [&](int index) { return index >= params.Count(); };
    if (std::ranges::any_of(bound_, isMissing)) throw Exception("Invalid parameters specified");
    // One format code stands for all result columns, and 0 means text.
    static constexpr std::int16_t text[] = {0};
    resultFormats_ = allAsText ? std::span(text) : std::span(known.ResultFormats);
}

void ParamBinder::Bind(PgRequest& request, std::string_view portal, int item, int rows) {
    item_ = item;
    // The values of all rows lie in one list: 3 bound parameters and 4 rows give 12 formats and 12
    // values.
    formats_.resize(bound_.size() * static_cast<std::size_t>(rows));
    for (std::size_t i = 0; i < formats_.size(); ++i) {
        formats_[i] = SurvivesCasts(Type(i)) && CanWriteBinary(Type(i), Value(i));
    }
    const auto write = [this](std::size_t index, ByteBuffer& out) {
        return WriteValue(out, Value(index), Type(index), formats_[index] != 0, settings_);
    };
    request.Bind(portal, "", formats_, formats_.size(), write, resultFormats_);
}
