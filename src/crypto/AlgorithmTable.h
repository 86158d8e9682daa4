#pragma once

#include <cstddef>
#include <string_view>

#include "crypto/QsError.h"
#include "runtime/Text.h"

// Looking things up in the tables of algorithms: arrays of rows with an Algorithm and texts for it. They are searched from the
// front: of several rows for one algorithm, the first has the text that is written. What is not there raises `unknown`.

template <class Row, std::size_t Count, class Algorithm>
const Row& GetRow(const Row (&rows)[Count], Algorithm algorithm, TQsErrorCode unknown) {
    for (const Row& row : rows)
        if (row.Algorithm == algorithm) return row;
    throw EQsError(unknown);
}

// Letters compare without regard to case.
template <class Row, std::size_t Count>
auto FindByText(const Row (&rows)[Count], std::string_view Row::*column, std::string_view text, TQsErrorCode unknown) {
    for (const Row& row : rows)
        if (EqualsNoCase(row.*column, text)) return row.Algorithm;
    throw EQsError(unknown);
}
