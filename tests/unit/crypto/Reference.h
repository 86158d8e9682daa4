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
        requests_.push_back(Line(request, arguments...));
        ours_.push_back(BytesToHex(ours));
    }

    ~Reference() {
        const auto answers = AskAll(requests_);
        EXPECT_EQ(answers.size(), ours_.size())
            << "no answer to: " << (answers.size() < ours_.size() ? requests_[answers.size()] : "");
        EXPECT_FALSE(answers.empty());
        for (std::size_t i = 0; i < std::min(answers.size(), ours_.size()); ++i) EXPECT_EQ(ours_[i], answers[i]) << requests_[i];
    }

    // The answer itself, for what has more than one right form.
    template <class... Arguments> static Bytes Ask(const std::string& request, const Arguments&... arguments) {
        const auto answers = AskAll({Line(request, arguments...)});
        const std::string hex = answers.empty() ? "" : answers[0];
        Bytes answer(hex.size() / 2);
        DecodeHex(hex, answer);
        return answer;
    }

private:
    template <class... Arguments> static std::string Line(std::string request, const Arguments&... arguments) {
        ((request += ' ' + Write(arguments)), ...);
        return request;
    }

    // In hex, one for each request up to the first that fails.
    static std::vector<std::string> AskAll(const std::vector<std::string>& requests) {
        const auto script = std::filesystem::path(__FILE__).parent_path() / "reference.py";
        const auto file = std::filesystem::temp_directory_path() / ("crypto_reference_" + std::to_string(getpid()));
        {
            std::ofstream lines(file);
            for (const auto& request : requests) lines << request << '\n';
        }
        FILE* output = popen(("python3 '" + script.string() + "' < '" + file.string() + "'").c_str(), "r");
        std::vector<std::string> answers;
        char* line = nullptr;
        std::size_t capacity = 0;
        for (ssize_t size; (size = getline(&line, &capacity, output)) > 0;)
            answers.emplace_back(line, static_cast<std::size_t>(size) - 1);
        free(line);
        pclose(output);
        std::filesystem::remove(file);
        return answers;
    }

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
