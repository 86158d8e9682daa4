/*
 * Turns the parameters that a parsed statement binds into Bind messages: the constructor fixes
 * their order, types and result formats, and each Bind chooses a format for every value before
 * write_ encodes it.
 */
#include "pg/ParamBinder.h"

#include "pg/Connection.h"
#include "pg/Encoders.h"

ParamBinder::ParamBinder(const TParamDescs& params, const ParsedSql& sql, const KnownStatement& known,
                         TPgSQLConnection& connection, bool allAsText)
    : settings_(connection.GetCodecSettings()) {
    for (const int index : sql.Bound) {
        if (index >= params.Count()) throw Exception("Invalid parameters specified");
        params_.push_back(&params[index]);
    }
    for (const auto type : known.ParamTypes) types_.push_back(connection.GetTypes().GetWireType(type));
    if (allAsText) {
        resultFormats_ = {0};
    } else {
        resultFormats_ = known.ResultFormats;
    }
    // The lambda holds the address of this object, which is why it cannot be copied.
    write_ = [this](std::size_t index, ByteBuffer& out) {
        return WriteValue(out, Value(index), types_[index % types_.size()], formats_[index] != 0, settings_);
    };
}

void ParamBinder::Bind(PgRequest& request, std::string_view portal, int item, int rows) {
    item_ = item;
    const auto count = params_.size() * static_cast<std::size_t>(rows);
    formats_.resize(count);
    // Values are numbered across rows: with 3 parameters, i = 4 is the second parameter of the
    // second row.
    for (std::size_t i = 0; i < count; ++i) {
        const auto type = types_[i % types_.size()];
        formats_[i] = SurvivesCasts(type) && CanWriteBinary(type, Value(i));
    }
    request.Bind(portal, "", formats_, count, write_, resultFormats_);
}
