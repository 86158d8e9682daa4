#pragma once

#include <cstddef>
#include <vector>

#include "access/Params.h"
#include "data/FieldDesc.h"

class RowReader;
class TPgSQLCommand;
struct Item;
struct RunOptions;

// What a statement returns, in the output parameters of its command: a batch sets one value for each run, a single run one for
// each row. Without a row they are null.
class OutputParams {
public:
    explicit OutputParams(TPgSQLCommand& command) : command_(command) {}

    bool AreWanted() const;  // there are some, and SetsOutputs is on

    // These do nothing unless the parameters are wanted. A reader for a batch must have counted the rows (WantsCounts).
    void Set(const RowReader& reader, const RunOptions& options, bool isBatch);
    void Add(const RowReader& reader, std::size_t firstRow);  // of a single run, whose rows from this one on have come later

private:
    void Read(const RowReader& reader, const std::vector<const Item*>& rows, std::size_t place, bool keepsOthers);
    void CheckType(const TParamDesc& param, const TFieldDesc& field) const;

    TPgSQLCommand& command_;
};
