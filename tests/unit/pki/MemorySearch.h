#pragma once

#include <cstdint>
#include <fstream>
#include <sstream>
#include <string>
#include <string_view>

// A secret is searched for by its bytes XOR this, so that the test itself leaves no copy.
constexpr unsigned char SearchMask = 0x5A;

// Copies in the memory that this process can write to, in either byte order.
inline std::size_t CountCopies(std::string_view secret) {
    std::size_t count = 0;
    std::ifstream maps("/proc/self/maps");
    for (std::string line; std::getline(maps, line);) {
        std::uintptr_t start = 0, end = 0;
        char dash;
        std::string access;
        std::istringstream(line) >> std::hex >> start >> dash >> end >> access;
        if (!access.starts_with("rw")) continue;
        const auto* memory = reinterpret_cast<const char*>(start);
        const std::size_t size = secret.size();
        for (std::size_t at = 0; at + size <= end - start; ++at) {
            std::size_t same = 0, sameBackwards = 0;
            while (same < size && (memory[at + same] ^ SearchMask) == secret[same]) ++same;
            while (sameBackwards < size && (memory[at + sameBackwards] ^ SearchMask) == secret[size - 1 - sameBackwards])
                ++sameBackwards;
            if (same == size || sameBackwards == size) ++count;
        }
    }
    return count;
}
