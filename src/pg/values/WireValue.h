#pragma once

#include <string_view>

#include "data/SharedObject.h"

// A value whose cells hold its wire form, see StorageTypes.h.
class TPgWireValue : public TVkSharedObject {
public:
    virtual void ReadWire(std::string_view bytes) = 0;  // what a decoder has checked
};
