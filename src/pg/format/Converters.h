#pragma once

#include "data/convert/ConverterManager.h"

// The common converters and those of the server's own types: numerics become all other numbers, and numerics, dates, times and
// geometries become texts and come out of them. Such a value is a Ref<TVkSharedObject>, at Source and at Dest; reading it from a
// text that is none raises what SetAsString of its class raises.
//
// The fetch converters tell which storage type of a column a rule's type is made from.
const TConverterManager& GetPgConverters();
