/*
 * Starts the server script and builds client options that can log in to it. The constructor must
 * first read the script's port and folder, since it then adds the public key to a file in that
 * folder; Options offers the private half of the same key.
 */
#pragma once

#include <pwd.h>

#include <fstream>
#include <sstream>

#include "crypto/Base64.h"
#include "pki/SshKey.h"
#include "ssh/SSHClient.h"
#include "unit/net/Peer.h"

// tests/support/ssh_server.py: an OpenSSH server that lets this user in with one key.
class SshServer : public SupportProgram {
public:
    explicit SshServer(std::vector<std::string> settings = {}) : SupportProgram("ssh_server.py", std::move(settings)) {
        std::istringstream(ReadLine()) >> Port >> Folder;
        std::ofstream authorized(Folder + "/authorized_keys", std::ios::app);
        authorized << "ecdsa-sha2-nistp256 " << TBase64::Encode(ExportSSHPublicKeyBlob(UserKey())) << "\n";
    }

    TQsSSHClientOptions Options() const {
        TQsSSHClientOptions options;
        options.HostName = "127.0.0.1";
        options.Port = Port;
        options.Parameters.User = getpwuid(getuid())->pw_name;
        options.Parameters.Authentication = TQsSSHAuthentication::atPublicKey;
        options.Parameters.PrivateKey = UserKey();
        options.Parameters.OnServerKeyValidate = [](const TQsKey&) { return true; };
        return options;
    }

    int Port = 0;
    std::string Folder;

private:
    // One key for the whole process, made on first use, so the constructor and Options cannot
    // disagree about it.
    static const TQsKey& UserKey() {
        static const TQsKey key = TQsKey::GenerateEC(TQsECName::secp256r1);
        return key;
    }
};
