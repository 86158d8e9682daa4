#pragma once

#include "unit/net/Peer.h"

// A web server from tests/support, which explains its paths.
class HttpPeer : public SupportProgram {
public:
    explicit HttpPeer(const std::string& program) : SupportProgram(program), port_(ReadLine()) {}

    std::string Url(const std::string& path, const std::string& host = "127.0.0.1") const {
        return "http://" + host + ":" + port_ + path;
    }

private:
    const std::string port_;
};
