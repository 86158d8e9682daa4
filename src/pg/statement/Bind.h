#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "access/Params.h"
#include "pg/protocol/Request.h"
#include "pg/session/KnownStatements.h"
#include "pg/values/CodecSettings.h"
#include "sql/ParsedSql.h"

// Writes the values of a command into Bind messages, each in the form that its parameter's type takes best.
// What it is made of must outlive it.
class ParamBinder {
public:
    ParamBinder(const TParamDescs& params, const ParsedSql& sql, const KnownStatement& known, const CodecSettings& settings,
                bool allAsText);
    ParamBinder(const ParamBinder&) = delete;

    // With the values of `rows` items of the parameter arrays, one item's behind the other's.
    void Bind(PgRequest& request, std::string_view portal, std::string_view statement, int item, int rows = 1);

private:
    const Variant& Value(std::size_t param, int item) const { return params_[bound_[param]].GetItemValue(item); }

    const TParamDescs& params_;
    const std::span<const int> bound_;  // for $1, $2...: the index of its parameter
    const std::span<const std::uint32_t> types_;
    const std::span<const std::uint32_t> declaredTypes_;
    const CodecSettings settings_;
    std::span<const std::int16_t> resultFormats_;
    std::vector<std::int16_t> formats_;
};
