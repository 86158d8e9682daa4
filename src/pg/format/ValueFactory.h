#pragma once

#include "data/DataTypes.h"
#include "data/SharedObject.h"

// A null value of the class that stands for the type; nullptr when none does, as for integers and texts.
Ref<TVkSharedObject> NewValueObject(TDataType type);
