/*
 * Cuts a range of items into runs and adds a Bind and an Execute for each, parsing a statement
 * when a new kind of values or number of rows comes up. names_ lasts across calls of Add, so a
 * statement is parsed once in the request and used again by name.
 */
#include "pg/statement/BatchWriter.h"

#include <algorithm>

#include "pg/protocol/Protocol.h"
#include "pg/statement/InsertList.h"

BatchWriter::BatchWriter(PgRequest& request, TPgSQLProtocol& protocol, const ParsedSql& sql, const TParamDescs& params,
                         bool areTypesSure, bool asLists, const CodecSettings& settings)
    : request_(request),
      protocol_(protocol),
      sql_(sql),
      params_(params),
      areTypesSure_(areTypesSure),
      listRows_(asLists ? GetListRows(sql) : 1),
      settings_(settings) {}

void BatchWriter::Add(const ItemRange& items, std::span<const std::int16_t> resultFormats) {
    ParamBinder binder(sql_, params_, items.Known->WireTypes, areTypesSure_, settings_);
    const std::string* statement = nullptr;
    for (int item = items.Begin, parsedRows = 0; item < items.End; item += parsedRows) {
        const int rows = std::min(listRows_, items.End - item);
        // With lists of 100 rows, 250 items take runs of 100, 100 and 50: two statements, the
        // first used twice.
        if (rows != parsedRows) statement = &GetStatement(items, rows);
        parsedRows = rows;
        binder.Bind(request_, "", *statement, resultFormats, item, rows);
        if (std::exchange(isFirst_, false)) request_.DescribePortal("");
        request_.Execute("");
    }
}

const std::string& BatchWriter::GetStatement(const ItemRange& items, int rows) {
    const auto [statement, isNew] = names_.try_emplace({items.Known.get(), rows});
    auto& name = statement->second;
    if (!isNew) return name;
    // The new entry counts already. The first keeps the empty name; a later one needs its own, as
    // another unnamed Parse would replace the first.
    if (names_.size() > 1) {
        name = protocol_.NewName();
        protocol_.CloseStatementLater(name);
    }
    const auto& types = items.GetTypes();
    ParameterTypes allTypes;
    for (int row = 0; row < rows; ++row) allTypes.insert(allTypes.end(), types.begin(), types.end());
    request_.Parse(name, rows == 1 ? sql_.Text : RepeatValues(sql_, rows), allTypes);
    return name;
}
