#include "ssh/SSHShell.h"

#include "crypto/QsError.h"

void TQsSSHShell::Prepare(TSsh2Channel& channel) {
    for (const auto& [name, value] : Environment)
        if (!Trim(name).empty()) channel.SendEnv(Trim(name), Trim(value));
    if (!TerminalInfo.TerminalType.empty()) channel.SendPtyRequest(TerminalInfo);
    if (command_.empty()) {
        channel.SendShellRequest();
    } else {
        channel.SendExecRequest(command_);
    }
}

void TQsSSHShell::SendWindowChange() {
    if (GetConnected()) Channel()->SendWindowChange(TerminalInfo);
}

void TQsSSHShell::StartCommand(std::string_view command) {
    Disconnect();
    command_ = command;
    const struct Forget {
        std::string& Command;
        ~Forget() { Command.clear(); }
    } forget{command_};
    Connect();
}

std::string TQsSSHShell::ExecuteCommand(std::string_view command) {
    StartCommand(command);
    const auto channel = Channel();
    channel->SendEOF();
    std::string output;
    for (std::string part; WaitForData(1, -1) && !(part = ReadString()).empty();) output += part;
    if (!channel->WaitForExit()) throw EQsError(TQsErrorCode::seConnectionClosed);  // long after the output, perhaps
    channel->CloseChannel();
    return output;
}
