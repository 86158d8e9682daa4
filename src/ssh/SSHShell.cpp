#include "ssh/SSHShell.h"

#include "crypto/QsError.h"

void TQsSSHShell::Prepare(TSsh2Channel& channel, std::string_view command) {
    for (const auto& [name, value] : Environment)
        if (!Trim(name).empty()) channel.SendEnv(Trim(name), Trim(value));
    if (!TerminalInfo.TerminalType.empty()) channel.SendPtyRequest(TerminalInfo);
    if (command.empty()) {
        channel.SendShellRequest();
    } else {
        channel.SendExecRequest(command);
    }
}

void TQsSSHShell::SendWindowChange() {
    if (GetConnected()) Channel()->SendWindowChange(TerminalInfo);
}

std::shared_ptr<TSsh2Channel> TQsSSHShell::Start(std::string_view command) {
    return Begin([&](TSsh2Channel& channel) { Prepare(channel, command); }, true);
}

std::string TQsSSHShell::ExecuteCommand(std::string_view command) {
    const auto channel = Start(command);
    channel->SendEOF();
    std::string output;
    for (std::string part; channel->WaitForData(1, -1) && !(part = ReadString(*channel)).empty();) output += part;
    if (!channel->WaitForExit()) throw EQsError(TQsErrorCode::seConnectionClosed);  // long after the output, perhaps
    channel->CloseChannel();
    return output;
}
