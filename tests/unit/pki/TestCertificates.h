#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#include "pki/Certificate.h"
#include "pki/Crl.h"
#include "pki/File.h"

// The certificates of make_certificates.py, made once for the whole program.
class TestCertificates {
public:
    static std::string GetFileName(const std::string& name) { return Get().folder_ + "/" + name; }
    static TQsCertificate::Ptr Load(const std::string& name) {
        return TQsCertificate::ImportAllFromFile(GetFileName(name + ".crt")).at(0);
    }
    static std::vector<TQsCertificate::Ptr> LoadChain(const std::string& name) {
        return TQsCertificate::ImportAllFromFile(GetFileName(name + ".chain.crt"));
    }
    static TQsCRL::Ptr LoadCRL(const std::string& name) { return TQsCRL::Import(ReadFile(GetFileName(name + ".crl"))); }

private:
    static const TestCertificates& Get() {
        static const TestCertificates certificates;
        return certificates;
    }

    TestCertificates() : folder_(std::filesystem::temp_directory_path() / ("pki_tests_" + std::to_string(getpid()))) {
        EXPECT_EQ(std::system(("python3 '" TESTS_FOLDER "/unit/pki/make_certificates.py' '" + folder_ + "'").c_str()), 0);
    }
    ~TestCertificates() { std::filesystem::remove_all(folder_); }

    std::string folder_;
};
