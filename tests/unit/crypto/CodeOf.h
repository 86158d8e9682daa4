#pragma once

#include "crypto/QsError.h"

// The code that the action fails with, or seSuccess.
template <class Action> TQsErrorCode CodeOf(Action action) {
    try {
        action();
    } catch (const EQsError& error) {
        return error.ErrorCode;
    }
    return TQsErrorCode::seSuccess;
}
