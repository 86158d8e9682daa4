#pragma once

#include "ssh/ClientChannel.h"

// The shell of the user on the server, or one command after the other.
class TQsSSHShell final : public TQsSSHCustomChannel {
public:
    explicit TQsSSHShell(TQsSSHClient& client) : TQsSSHCustomChannel(client) {}
    ~TQsSSHShell() override { End(); }

    TQsTerminalInfo TerminalInfo;  // without a type the server gives no terminal, and leaves the output as it is
    NameValues Environment;        // servers take few names

    void SendWindowChange();  // the size in TerminalInfo has changed

    // Runs the command and returns what it writes, once it has ended. What it writes as errors is dropped.
    std::string ExecuteCommand(std::string_view command);
    // The same, but its output is read as that of a shell.
    void StartCommand(std::string_view command) { Start(command); }
    std::uint32_t GetExitStatus() const { return Channel() ? Channel()->GetExitStatus() : 0; }  // once it has ended

private:
    std::shared_ptr<TSsh2Channel> Start(std::string_view command);
    std::shared_ptr<TSsh2Channel> Open(TSsh2Connection& connection) override { return connection.OpenSession(); }
    void Prepare(TSsh2Channel& channel) override { Prepare(channel, {}); }
    void Prepare(TSsh2Channel& channel, std::string_view command);  // empty: a shell
};

// A service that the server offers under a name, such as "sftp".
class TQsSSHSubSystem final : public TQsSSHCustomChannel {
public:
    TQsSSHSubSystem(TQsSSHClient& client, std::string subsystem)
        : TQsSSHCustomChannel(client), subsystem_(std::move(subsystem)) {}
    ~TQsSSHSubSystem() override { End(); }

private:
    std::shared_ptr<TSsh2Channel> Open(TSsh2Connection& connection) override { return connection.OpenSession(); }
    void Prepare(TSsh2Channel& channel) override { channel.SendSubsystemRequest(subsystem_); }

    const std::string subsystem_;
};
