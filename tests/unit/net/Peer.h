#pragma once

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <future>
#include <random>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "net/Tcp.h"
#include "runtime/Error.h"
#include "unit/runtime/Patience.h"

extern char** environ;

// The system's own: others in PATH may take a second to start.
inline constexpr auto PythonProgram = "/usr/bin/python3";

// A separate process at the other end of a connection. It has ended when this object is gone.
class Process {
public:
    explicit Process(std::vector<std::string> command) {
        int output[2], input[2];
        if (pipe2(output, O_CLOEXEC) != 0 || pipe2(input, O_CLOEXEC) != 0) throw std::runtime_error("pipe");
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, input[0], 0);
        posix_spawn_file_actions_adddup2(&actions, output[1], 1);
        std::vector<char*> arguments;
        for (auto& argument : command) arguments.push_back(argument.data());
        arguments.push_back(nullptr);
        if (posix_spawnp(&id_, arguments[0], &actions, nullptr, arguments.data(), environ) != 0) {
            throw std::runtime_error("cannot start " + command[0]);
        }
        posix_spawn_file_actions_destroy(&actions);
        close(output[1]);
        close(input[0]);
        output_ = output[0];
        input_ = input[1];
    }
    ~Process() {
        close(input_);
        close(output_);
        kill(id_, SIGTERM);
        waitpid(id_, nullptr, 0);
    }
    Process(const Process&) = delete;
    Process& operator=(const Process&) = delete;

    std::string ReadLine() {
        std::string line;
        for (char next; read(output_, &next, 1) == 1 && next != '\n';) line += next;
        return line;
    }

    void WriteLine(std::string line) {
        line += '\n';
        if (write(input_, line.data(), line.size()) < 0) throw std::runtime_error("the peer has gone");
    }

private:
    pid_t id_ = 0;
    int output_ = -1;
    int input_ = -1;
};

// A program of tests/support.
class SupportProgram : public Process {
public:
    explicit SupportProgram(const std::string& name, std::vector<std::string> arguments = {})
        : Process(Command(name, std::move(arguments))) {}

private:
    static std::vector<std::string> Command(const std::string& name, std::vector<std::string> arguments) {
        arguments.insert(arguments.begin(), {PythonProgram, TESTS_FOLDER "/support/" + name});
        return arguments;
    }
};

// Starts something that waits on a thread of its own, and returns when that thread sleeps.
template <class Action> auto StartWaiting(Action action) {
    std::atomic<pid_t> thread = 0;
    auto result = std::async(std::launch::async, [&thread, action = std::move(action)] {
        thread = gettid();
        return action();
    });
    while (thread == 0) std::this_thread::yield();
    const std::string path = "/proc/self/task/" + std::to_string(thread) + "/stat";
    for (std::string state; result.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready;) {
        std::getline(std::ifstream(path), state);
        if (state.find(") S ") != state.npos) break;
    }
    return result;
}

// For a program that is told where to listen. It is free, and below those that the system hands out by itself: another test, or
// any connection, could have got one of them before the program does.
inline int FreePort() {
    std::random_device random;
    for (;;) {
        TVkVioTcp probe("", 0, TIPVersion::ivIPv4);
        probe.SetBindAddress("127.0.0.1", std::uniform_int_distribution(10000, 32767)(random));
        try {
            probe.Bind();
            return probe.GetLocalPort();
        } catch (const SocketException&) {  // somebody has it
        }
    }
}

inline bool IsInstalled(const char* program) {
    return std::system((std::string("command -v ") + program + " >/dev/null").c_str()) == 0;
}

inline void WaitUntilListening(int port) {
    for (const auto start = std::chrono::steady_clock::now(); std::chrono::steady_clock::now() - start < Patience;) {
        try {
            TVkVioTcp("127.0.0.1", port, TIPVersion::ivIPv4).Connect();
            return;
        } catch (const SocketException&) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
    }
    throw std::runtime_error("nobody listens on port " + std::to_string(port));
}

// tests/support/net_peer.py, which explains the actions.
class Peer : public SupportProgram {
public:
    explicit Peer(std::vector<std::string> actions)
        : SupportProgram("net_peer.py", std::move(actions)), Port(std::stoi(ReadLine())) {}

    const int Port;
};
