#pragma once

#include <exception>
#include <string>

// What the action says when it fails, or "no error".
template <class Action> std::string ErrorOf(Action action) {
    try {
        action();
    } catch (const std::exception& error) {
        return error.what();
    }
    return "no error";
}
