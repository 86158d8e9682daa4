/*
 * Gives each conversion status its message for users, by a plain table lookup.
 */
#include "data/convert/ConvertInfo.h"

const char* GetConvertStatusMessage(TConvertStatus status) {
    // The value of the status is the index, so the order must be that of TConvertStatus:
    // csInvalidValueScale is 8 and finds "%s has invalid scale". A new status needs its message at
    // the same place.
    static constexpr const char* messages[] = {
        "",
        "Binary value is too long: %s",
        "String value is too long: %s",
        "Date or time value was truncated: %s",
        "Fractional part was truncated: %s",
        "Invalid binary value: %s",
        "Invalid blob value: %s",
        "Value can't be converted: %s",
        "%s has invalid scale",
        "Value is too long: %s",
        "Value is out of range: %s",
        "%s is an invalid boolean value",
        "%s is an invalid GUID value",
        "%s is an invalid Interval value",
        "%s is an invalid date or time value",
        "%s is an invalid SQLTimeStamp value",
        "%s is an invalid integer value",
        "%s is an invalid numeric value",
    };
    return messages[static_cast<int>(status)];
}
