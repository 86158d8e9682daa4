#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

// Sends events to other sessions of a server, and listens to theirs.
class TVkAlerter {
public:
    virtual ~TVkAlerter() = default;
    TVkAlerter(const TVkAlerter&) = delete;
    TVkAlerter& operator=(const TVkAlerter&) = delete;

    std::vector<std::string> EventNames;  // to listen to, from the next Start on
    std::function<void(const std::string& name, const std::string& message)> OnEvent;
    std::function<void(const std::string& name, std::int32_t processId, const std::string& message)> OnEventExtra;

    virtual void SendEvent(std::string_view name, std::string_view message) = 0;
    virtual void Start() = 0;  // does nothing when active
    virtual void Stop() = 0;   // does nothing when not active
    bool GetActive() const { return active_; }

protected:
    TVkAlerter() = default;

    bool active_ = false;
};
