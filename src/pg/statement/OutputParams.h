#pragma once

#include <cstddef>

class RowReader;
class TPgSQLCommand;
struct RunOptions;

// What a statement returns, in the output parameters of its command: a batch sets one value for each run, a single run one for
// each row. Without a row they are null.

bool WantsOutputs(const TPgSQLCommand& command);  // there are some, and SetsOutputs is on

// These do nothing unless the parameters are wanted. The reader of a batch must have counted the rows (WantsCounts).
void SetOutputs(const TPgSQLCommand& command, const RowReader& reader, const RunOptions& options);
// Of a single run, whose rows from this one on have come later.
void AddOutputs(const TPgSQLCommand& command, const RowReader& reader, std::size_t firstRow);
