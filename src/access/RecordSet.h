#pragma once

#include "access/Command.h"
#include "data/MemData.h"

// The rows that a command returns.
class TVkRecordSet : public TMemData {
public:
    // Reads every row at open. Otherwise they come in blocks of FetchRows, as navigation asks for them.
    bool FetchAll = true;
    int FetchRows = 25;
    // With FetchAll off: only the current block stays in memory, and there is no way back.
    bool UniDirectional = false;

    virtual TVkCommand& GetCommand() = 0;

    // The statement has rows, as the server described them.
    virtual bool ReturnsRows() const = 0;

    // From any thread: the reading under way ends with "Query opening was canceled during data fetching".
    virtual void BreakFetch() = 0;
};
