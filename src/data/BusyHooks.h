#pragma once

#include <functional>
#include <string>

// A program that shows when it has to wait sets these. They are called around the opening of a pooled connection.
inline std::function<void()> BeginBusyHook;
inline std::function<void()> EndBusyHook;
inline std::function<std::string()> HostTitleHook;  // what the program calls itself

inline std::string GetHostTitle() { return HostTitleHook ? HostTitleHook() : std::string(); }

class BusyTime {
public:
    BusyTime() {
        if (BeginBusyHook) BeginBusyHook();
    }
    ~BusyTime() {
        if (EndBusyHook) EndBusyHook();
    }
    BusyTime(const BusyTime&) = delete;
    BusyTime& operator=(const BusyTime&) = delete;
};
