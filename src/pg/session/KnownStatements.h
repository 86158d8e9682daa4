#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "pg/protocol/Request.h"

// What the server said about a text.
struct KnownStatement {
    std::vector<std::uint32_t> ParamTypes;
    std::vector<std::uint32_t> WireTypes;      // the built-in types whose formats their values have
    std::vector<std::uint32_t> DeclaredTypes;  // the same, as the server is told; 0 leaves the type to it
    TPgSQLItemDescs Columns;                   // empty when it returns no rows
    std::vector<std::int16_t> ResultFormats;   // one for each column, or one for all: 0 text, 1 binary
    bool FitsAnyColumns = true;                // the formats are right however many columns there are

    bool HasSameTypes(const KnownStatement& other) const;
};

// The statements that ran before on a connection: their next run saves the round trip that asks for their types.
//
// A table may change meanwhile. So whoever uses an entry names its parameter types to the server, which then casts the
// values or refuses them, and reads the rows by the description that comes with them. Types whose casts can lose a part of
// a value without an error are not named: such values travel as text, for whatever type the server finds now.
class KnownStatements {
public:
    // Valid until the next call of any other function.
    const KnownStatement* Find(std::string_view sql) const;
    const KnownStatement& Learn(std::string_view sql, KnownStatement statement);
    KnownStatement Forget(std::string_view sql);  // returns what was known

    // A command ran that can change what a text means, such as CREATE or SET.
    void MeaningChanged();
    // A transaction has ended, or part of it was rolled back: what it changed may be undone.
    void TransactionEnded();
    // The session is as it was at its start.
    void SessionReset();

private:
    struct TextHash {
        using is_transparent = void;
        std::size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
    };

    void Clear();

    std::unordered_map<std::string, KnownStatement, TextHash, std::equal_to<>> statements_;
    std::size_t size_ = 0;  // of all texts
    bool changedInTransaction_ = false;
    bool changedInSession_ = false;
};
