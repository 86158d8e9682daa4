#pragma once

#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

// What documents.py answers to a request, in pieces.
inline std::vector<std::string> AskPython(const std::string& request, const std::vector<std::string>& pieces = {}) {
    const auto input = std::filesystem::temp_directory_path() / ("json_documents_" + std::to_string(getpid()));
    {
        std::ofstream file(input, std::ios::binary);
        for (std::size_t i = 0; i < pieces.size(); ++i) file << (i ? std::string(1, '\0') : "") << pieces[i];
    }
    // The interpreter of the system, which has its bson package.
    FILE* output = popen(
        ("/usr/bin/python3 '" TESTS_FOLDER "/unit/json/documents.py' " + request + " < '" + input.string() + "'").c_str(), "r");
    std::vector<std::string> answers;
    char* piece = nullptr;
    std::size_t capacity = 0;
    for (ssize_t size; (size = getdelim(&piece, &capacity, '\0', output)) > 0;) {
        answers.emplace_back(piece, static_cast<std::size_t>(size));
        if (answers.back().back() == '\0') answers.back().pop_back();
    }
    free(piece);
    if (pclose(output) != 0) throw std::runtime_error("documents.py " + request + " has failed");
    std::filesystem::remove(input);
    return answers;
}
