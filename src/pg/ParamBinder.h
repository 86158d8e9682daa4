#pragma once

#include <string_view>
#include <vector>

#include "access/Params.h"
#include "pg/CodecSettings.h"
#include "pg/CommandText.h"
#include "pg/ExtendedQuery.h"
#include "pg/KnownStatements.h"

class TPgSQLConnection;

// Writes the values of a command into Bind messages, each in the form that its parameter's type takes best.
class ParamBinder {
public:
    ParamBinder(const TParamDescs& params, const ParsedSql& sql, const KnownStatement& known, TPgSQLConnection& connection,
                bool allAsText);
    ParamBinder(const ParamBinder&) = delete;

    // The unnamed statement with the values of `rows` items of the parameter arrays, one item's behind the other's.
    void Bind(PgRequest& request, std::string_view portal, int item, int rows = 1);

private:
    const Variant& Value(std::size_t index) const {
        return params_[index % params_.size()]->GetItemValue(item_ + static_cast<int>(index / params_.size()));
    }

    std::vector<const TParamDesc*> params_;  // for $1, $2...
    std::vector<std::uint32_t> types_;
    std::vector<std::int16_t> formats_;  // of all values of the Bind at hand
    std::vector<std::int16_t> resultFormats_;
    CodecSettings settings_;
    int item_ = 0;
    ParameterWriter write_;
};
