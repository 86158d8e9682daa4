/*
 * Lets tests compare their results with those of a Python process that takes one request per line
 * and answers with a line of hex. Compare and Ask build the request with Line and send it through
 * Answer, which starts the process at the first request and keeps it in a static shared by every
 * Reference object. Requests and answers alternate on one stream, so only one thread may use it at
 * a time.
 */
#pragma once

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <random>
#include <span>
#include <string>
#include <string_view>

#include "runtime/Bytes.h"

// Compares results with those of reference.py, which runs beside the tests and answers line by line.
class Reference {
public:
    // reference.Compare(ours, "hmac", "sha256", key, message)
    template <class... Arguments>
    void Compare(std::span<const std::byte> ours, const std::string& request, const Arguments&... arguments) {
        const std::string line = Line(request, arguments...);
        // When the process has ended or reports an error, its text is unequal to the hex and so
        // shows up in the failure.
        EXPECT_EQ(BytesToHex(ours), Answer(line)) << line;
    }

    // The answer itself, for what has more than one right form.
    template <class... Arguments> static Bytes Ask(const std::string& request, const Arguments&... arguments) {
        const std::string hex = Answer(Line(request, arguments...));
        Bytes answer(hex.size() / 2);
        DecodeHex(hex, answer);
        return answer;
    }

private:
    // Each argument gets a prefix for its kind, so "hmac" with "md5" and a key byte of 7 gives
    // "hmac s:md5 x:07". A text must hold no line end, which would split the request.
    template <class... Arguments> static std::string Line(std::string request, const Arguments&... arguments) {
        ((request += ' ' + Write(arguments)), ...);
        return request;
    }

    // In hex, or what went wrong.
    static std::string Answer(const std::string& request) {
        static FILE* const process = Start();
        // Writes straight to the descriptor, as the stream is open for reading only; nothing waits
        // in a buffer.
        dprintf(fileno(process), "%s\n", request.c_str());
        std::string answer;
        for (int character; (character = std::fgetc(process)) != '\n';) {
            if (character == EOF) return "reference.py has ended";
            answer += static_cast<char>(character);
        }
        return answer;
    }

    static FILE* Start() {
        int ends[2];
        // The close-on-exec flag drops both ends in the new program, while the copies dup2 makes
        // as 0 and 1 stay open.
        if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) std::abort();
        if (fork() == 0) {
            dup2(ends[1], 0);
            dup2(ends[1], 1);
            execlp("python3", "python3", TESTS_FOLDER "/unit/crypto/reference.py", nullptr);
            // Reached only if python3 cannot be started.
            _exit(127);
        }
        // Without this the parent would hold the child's end open and never see the end of the
        // stream.
        close(ends[1]);
        return fdopen(ends[0], "r");
    }

    static std::string Write(const char* text) { return std::string("s:") + text; }
    static std::string Write(std::size_t number) { return "n:" + std::to_string(number); }
    static std::string Write(std::span<const std::byte> bytes) { return "x:" + BytesToHex(bytes); }
};

// The same bytes in every run.
inline Bytes RandomBytes(std::size_t size) {
    static std::mt19937 generator(7);
    Bytes bytes(size);
    for (auto& byte : bytes) byte = static_cast<std::byte>(generator());
    return bytes;
}

inline Bytes FromHex(std::string_view hex) {
    Bytes bytes(hex.size() / 2);
    DecodeHex(hex, bytes);
    return bytes;
}
