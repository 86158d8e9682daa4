#pragma once

#include <string>
#include <string_view>
#include <vector>

class ProtocolState;

// A small result as text, for questions that the driver itself asks. NULL reads as an empty text.
class TPgSQLResultSet {
public:
    TPgSQLResultSet(int fieldCount, std::vector<std::string> values) : fieldCount_(fieldCount), values_(std::move(values)) {}

    int RowCount() const { return fieldCount_ == 0 ? 0 : static_cast<int>(values_.size()) / fieldCount_; }
    int FieldCount() const { return fieldCount_; }
    const std::string& GetValue(int column, int row) const {
        return values_.at(static_cast<std::size_t>(row * fieldCount_ + column));
    }

private:
    int fieldCount_;
    std::vector<std::string> values_;  // row after row
};

// Runs commands as they are written. Several statements give the last result with columns.
TPgSQLResultSet QueryText(ProtocolState& protocol, std::string_view query);

// For one question, see QualifyQuestion, whose answer must have so many columns. Any other answer ends the session.
TPgSQLResultSet AskForRows(ProtocolState& protocol, std::string_view question, int columns);
// For a question with one row and one column.
std::string AskForValue(ProtocolState& protocol, std::string_view question);
