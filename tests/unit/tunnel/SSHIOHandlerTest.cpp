/*
 * Checks that the SSH handler asks for its HTTP tunnel with the host name trimmed and with port 22
 * in place of 0; the tunnel callback notes the target and throws, so nothing is connected.
 */
#include "tunnel/SSHIOHandler.h"

#include <gtest/gtest.h>

#include "net/Transport.h"
#include "net/Vio.h"
#include "runtime/Error.h"

namespace {

TEST(SSHIOHandler, ReachesTheGatewayAtItsUsualPort) {
    TransportPlan plan;
    plan.SSHOptions = {.Enabled = true, .Hostname = " gate ", .Port = 0, .Username = "me", .ServerKey = {}, .Path = "/tmp"};
    plan.HttpOptions.Enabled = true;
    std::string reached;
    plan.Handlers.HttpTunnel = [&](const TransportPlan& way) -> std::unique_ptr<TVkVio> {
        reached = way.Host + ":" + std::to_string(way.Port);
        throw Exception("far enough");
    };
    EXPECT_THROW(TSSHIOHandler::Connect(plan, {}), Exception);
    EXPECT_EQ(reached, "gate:22");
}

}  // namespace
