#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <utility>

#include "pg/session/KnownStatements.h"
#include "pg/statement/Bind.h"

class TPgSQLProtocol;

// Items next to each other whose values are of the same kinds, and what is known of the text for these.
struct ItemRange {
    int Begin = 0;
    int End = 0;
    std::shared_ptr<KnownStatement> Known;
    ParameterTypes OtherTypes;  // in place of those that are declared else

    const ParameterTypes& GetTypes() const { return OtherTypes.empty() ? Known->DeclaredTypes : OtherTypes; }
};

// Adds the runs of a batch to a request, which the server runs as a whole or not at all. Statements are never put together from
// values. Where kinds of values take turns, each has a statement of its own.
class BatchWriter {
public:
    // asLists: see InsertList.h. All arguments must outlive the writer.
    BatchWriter(PgRequest& request, TPgSQLProtocol& protocol, const ParsedSql& sql, const TParamDescs& params, bool areTypesSure,
                bool asLists, const CodecSettings& settings);

    void UseUnnamed(const KnownStatement& known) { names_[{&known, 1}]; }  // the request has parsed it already
    void Add(const ItemRange& items, std::span<const std::int16_t> resultFormats);

private:
    const std::string& GetStatement(const ItemRange& items, int rows);

    PgRequest& request_;
    TPgSQLProtocol& protocol_;
    const ParsedSql& sql_;
    const TParamDescs& params_;
    const bool areTypesSure_;
    const int listRows_;  // in a whole list
    const CodecSettings& settings_;
    std::map<std::pair<const KnownStatement*, int>, std::string> names_;  // of the statements for so many rows
    bool isFirst_ = true;
};
