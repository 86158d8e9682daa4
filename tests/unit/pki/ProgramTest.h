#pragma once

#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <string_view>

#include "pki/File.h"

// Tests with files made by other programs, in a folder that all tests of a suite share.
class ProgramTest : public testing::Test {
protected:
    inline static const std::string Password = "s3cret \xC3\xA9";  // also $PASSWORD and the file "password"

    static void SetUpTestSuite() {
        std::string name = std::filesystem::temp_directory_path() / "keys_XXXXXX";
        folder_ = mkdtemp(name.data());
        setenv("PASSWORD", Password.c_str(), 1);
        Write("password", Password);
    }
    static void TearDownTestSuite() { std::filesystem::remove_all(folder_); }

    static void Write(const std::string& name, std::string_view content) { std::ofstream(folder_ / name) << content; }
    static SecretBytes Read(const std::string& name) { return ReadFile(folder_ / name); }

    // Runs in that folder.
    static bool Run(const std::string& command) {
        const std::string line = "cd '" + folder_.string() + "' && (" + command + ") >log 2>&1";
        if (system(line.c_str()) == 0) return true;
        ADD_FAILURE() << command << '\n' << AsText(Read("log"));
        return false;
    }

    inline static std::filesystem::path folder_;
};
