#pragma once

#include <optional>
#include <string>
#include <vector>

#include "pg/format/Decoders.h"
#include "pg/format/TypeRegistry.h"

// The members of columns of row types. Each has a field of its own behind that of its column, so that filters, sort orders and
// programs can use it by its path: address.city
class RowMembers {
public:
    // Adds the fields of all members. Those that the same columns had before, among `kept`, are used again.
    static void Describe(TFieldDescs& fields, const TFieldDescs& kept);

    // For fields that Describe has seen. `settings` are those of the session that the next rows come from.
    RowMembers(const TFieldDescs& fields, const TPgSQLTypes& types, const CodecSettings& settings);
    void SetSettings(const CodecSettings& settings);

    // Fills the cells of the members from those of their columns.
    void Fill(Cell* cells, Arena& memory) const;
    // The same for a new record, whose first cells hold the columns.
    void Read(Cell* cells, Arena& memory) const;
    // Writes the new text of a member into the rows that hold it. All other members keep the text that the server gave them.
    static void Write(const TFieldDescs& fields, const TFieldDesc& member, std::optional<std::string> text, Cell* cells,
                      Arena& memory);

private:
    struct Member {
        std::size_t Index;  // of its cell
        Decoder Decode;
    };
    struct Row {
        std::size_t Index;
        std::vector<Member> Members;
    };
    void ReadRow(const Row& row, Cell* cells, Arena& memory) const;

    std::vector<std::size_t> columns_;  // for each column the index of its cell
    std::vector<Row> rows_;             // outer ones first
    CodecSettings settings_;
};
