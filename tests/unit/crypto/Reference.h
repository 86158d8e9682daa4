#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <random>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/Bytes.h"

// Collects results and compares them all at once with those of reference.py.
class Reference {
public:
    // reference.Compare(ours, "hmac", "sha256", key, message)
    template <class... Arguments>
    void Compare(std::span<const std::byte> ours, const std::string& request, const Arguments&... arguments) {
        std::string line = request;
        ((line += ' ' + Write(arguments)), ...);
        requests_.push_back(line);
        ours_.push_back(BytesToHex(ours));
    }

    ~Reference() {
        const auto script = std::filesystem::path(__FILE__).parent_path() / "reference.py";
        const auto file = std::filesystem::temp_directory_path() / ("crypto_reference_" + std::to_string(getpid()));
        {
            std::ofstream lines(file);
            for (const auto& request : requests_) lines << request << '\n';
        }
        FILE* answers = popen(("python3 '" + script.string() + "' < '" + file.string() + "'").c_str(), "r");
        char* line = nullptr;
        std::size_t capacity = 0;
        std::size_t count = 0;
        for (ssize_t size; (size = getline(&line, &capacity, answers)) > 0 && count < ours_.size(); ++count)
            EXPECT_EQ(ours_[count], std::string_view(line, static_cast<std::size_t>(size) - 1)) << requests_[count];
        free(line);
        pclose(answers);
        std::filesystem::remove(file);
        EXPECT_EQ(count, ours_.size()) << "no answer to: " << (count < requests_.size() ? requests_[count] : "");
        EXPECT_GT(count, 0u);
    }

private:
    static std::string Write(const char* text) { return std::string("s:") + text; }
    static std::string Write(std::size_t number) { return "n:" + std::to_string(number); }
    static std::string Write(std::span<const std::byte> bytes) { return "x:" + BytesToHex(bytes); }

    std::vector<std::string> requests_, ours_;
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
