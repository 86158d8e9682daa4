#pragma once

#include "python/PyRef.h"  // datetime.h wants Python.h before it

#include <datetime.h>

// What the module finds when it is imported.
extern PyDateTime_CAPI* DateTimeCAPI;  // makes dates and times; the checking macros of datetime.h do not work without their own
extern PyTypeObject* ArrayType;        // array.array, or nullptr
