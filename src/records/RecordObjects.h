#pragma once

#include <memory>

#include "access/Connection.h"

// What a provider makes for its connections.
struct TVkRecordObjects {
    std::unique_ptr<TVkRecordSet> (*NewRecordSet)(TVkConnection&);
    std::unique_ptr<TVkLoader> (*NewLoader)(TVkConnection&);
    std::unique_ptr<TVkMetaData> (*NewMetaData)(TVkConnection&);
};
