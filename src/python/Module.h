#pragma once

#include "python/PyRef.h"  // datetime.h wants Python.h before it

#include <datetime.h>

// Makes dates and times. The checking macros of datetime.h do not work without a pointer of their own.
extern PyDateTime_CAPI DateTimeCAPI;
