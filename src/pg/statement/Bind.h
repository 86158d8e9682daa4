#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "access/Params.h"
#include "pg/protocol/Request.h"
#include "pg/values/CodecSettings.h"
#include "sql/ParsedSql.h"

inline constexpr int MaxParameters = 65535;  // of one statement

// Writes the values of a command into Bind messages, each in the form that its parameter's type takes best.
// All arguments of the constructor must outlive the binder.
class ParamBinder {
public:
    // `types` are those of the server's parameters. They are sure only when the server was asked just now; only then numbers
    // and dates travel in the binary format.
    ParamBinder(const ParsedSql& sql, const TParamDescs& params, std::span<const std::uint32_t> types, bool areSure,
                const CodecSettings& settings)
        : sql_(sql), params_(params), types_(types), areSure_(areSure), settings_(settings) {}
    ParamBinder(const ParamBinder&) = delete;

    // Adds a Bind with the values of `rows` items of the parameter arrays, item after item.
    void Bind(PgRequest& request, std::string_view portal, std::string_view statement,
              std::span<const std::int16_t> resultFormats, int item, int rows);

private:
    const Variant& Value(std::size_t param, int item) const { return params_[sql_.Bound[param]].GetItemValue(item); }
    void Write(ByteBuffer& out, std::size_t param, int item, bool isBinary) const;

    const ParsedSql& sql_;
    const TParamDescs& params_;
    const std::span<const std::uint32_t> types_;
    const bool areSure_;
    const CodecSettings& settings_;
    std::vector<std::int16_t> formats_;
};
