#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

// What a command does to the transaction.
enum class TransactionRole : std::uint8_t {
    None,
    Begins,
    Ends,
    GoesOn,  // ends a transaction or a part of it, but leaves one open
};

// A statement for servers that take no values beside the text. All texts are in UTF-8 here.
struct PlainStatement {
    // hasEscapes: in plain 'texts' a backslash protects the quote behind it.
    PlainStatement(std::string text, bool hasEscapes);

    // Puts literals in the place of $1, $2... A $1 in a text or comment is no marker.
    std::string WithValues(std::span<const std::string> literals) const;

    struct Marker {
        std::size_t Number, Start, End;
    };
    std::string Text;
    std::vector<Marker> Markers;
    std::size_t ParamCount = 0;
    std::vector<TransactionRole> Commands;
    bool CanBePrepared = false;  // with the command PREPARE
    bool CanBeCursor = false;
};
