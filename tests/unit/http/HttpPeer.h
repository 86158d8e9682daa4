#pragma once

#include "unit/net/Peer.h"

// A web server from tests/support, which explains its paths.
class HttpPeer : public Process {
public:
    explicit HttpPeer(const std::string& program) : Process({PythonProgram, Find(program)}), port_(ReadLine()) {}

    std::string Url(const std::string& path, const std::string& host = "127.0.0.1") const {
        return "http://" + host + ":" + port_ + path;
    }

private:
    static std::string Find(const std::string& program) {
        return std::filesystem::path(__FILE__).parent_path().parent_path().parent_path() / "support" / program;
    }

    const std::string port_;
};
