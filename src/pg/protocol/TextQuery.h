#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class TPgSQLProtocol;

// A small result as text, for questions that the driver itself asks. NULL reads as an empty text.
class TPgSQLResultSet {
public:
    int RowCount() const { return fieldCount_ == 0 ? 0 : static_cast<int>(values_.size()) / fieldCount_; }
    int FieldCount() const { return fieldCount_; }
    const std::string& GetValue(int column, int row) const {
        return values_.at(static_cast<std::size_t>(row * fieldCount_ + column));
    }

private:
    friend class TextResults;

    std::vector<std::string> values_;  // row after row
    int fieldCount_ = 0;
};

// One result for each query. They leave in one write; each runs in a transaction of its own.
std::vector<TPgSQLResultSet> QueryTexts(TPgSQLProtocol& protocol, std::span<const std::string_view> queries);
TPgSQLResultSet QueryText(TPgSQLProtocol& protocol, std::string_view query);
