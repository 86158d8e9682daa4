#include <algorithm>

#include "pg/statement/Command.h"
#include "runtime/Number.h"

// A batch is one request: the server runs all of it or nothing. Statements are never put together from values.

void TPgSQLCommand::CheckBatch(int items) const {
    if (!CanBatch()) throw Exception("The SQL statement is not allowable for a bulk operation");
    for (const int param : parsed_->Bound) {
        if (param < Params.Count() && Params[param].GetArraySize() < items) throw Exception("Invalid batch parameters count");
    }
}

// Lists of rows are several times faster than single ones; beyond a hundred there is nothing more to gain.
int TPgSQLCommand::GetListRows() const {
    constexpr int enough = 100, maxParameters = 65535;
    if (!parsed_->CanRepeatValues()) return 1;
    const auto markers = static_cast<int>(parsed_->Bound.size());
    return markers == 0 ? enough : std::clamp(maxParameters / markers, 1, enough);
}

// VALUES ($1, $2),($3, $4): the markers go on counting from row to row.
std::string TPgSQLCommand::RepeatValues(int rows) const {
    const auto& sql = parsed_->Text;
    auto text = sql.substr(0, parsed_->ValuesStart);
    for (int row = 0; row < rows; ++row) {
        if (row > 0) text += ',';
        const auto firstNumber = static_cast<std::size_t>(row) * parsed_->Bound.size();
        auto copied = parsed_->ValuesStart;
        for (const auto& marker : parsed_->Markers) {
            const auto digits = std::string_view(sql).substr(marker.Start + 1, marker.End - marker.Start - 1);
            const auto number = firstNumber + TryParseDecimal<std::size_t>(digits).value();
            text.append(sql, copied, marker.Start - copied).append("$").append(std::to_string(number));
            copied = marker.End;
        }
        text.append(sql, copied, parsed_->ValuesEnd - copied);
    }
    return text.append(sql, parsed_->ValuesEnd);
}
