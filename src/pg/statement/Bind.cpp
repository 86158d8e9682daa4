#include "pg/statement/Bind.h"

#include <algorithm>

#include "pg/format/Encoders.h"

ParamBinder::ParamBinder(const TParamDescs& params, const ParsedSql& sql, const KnownStatement& known,
                         const CodecSettings& settings, bool allAsText)
    : params_(params), bound_(sql.Bound), types_(known.WireTypes), declaredTypes_(known.DeclaredTypes), settings_(settings) {
    const auto isMissing = [&](int index) { return index >= params.Count(); };
    if (std::ranges::any_of(bound_, isMissing)) throw Exception("Invalid parameters specified");
    static constexpr std::int16_t text[] = {0};
    resultFormats_ = allAsText ? std::span(text) : std::span(known.ResultFormats);
}

void ParamBinder::Bind(PgRequest& request, std::string_view portal, std::string_view statement, int item, int rows) {
    const int end = item + rows;
    formats_.clear();
    for (int i = item; i < end; ++i) {
        for (std::size_t param = 0; param < bound_.size(); ++param) {
            formats_.push_back(declaredTypes_[param] != 0 && CanWriteBinary(types_[param], Value(param, i)));
        }
    }
    auto& out = request.BeginBind(portal, statement, formats_, formats_.size());
    const auto* format = formats_.data();
    for (int i = item; i < end; ++i) {
        for (std::size_t param = 0; param < bound_.size(); ++param) {
            WriteParam(out, Value(param, i), types_[param], *format++ != 0, settings_);
        }
    }
    request.EndBind(resultFormats_);
}
