#pragma once

#include <bitset>
#include <string_view>
#include <vector>

// A file-name pattern: "*" for any run of characters, "?" for one, "[a-c]" and "[!a-c]" for one of a set or outside it.
// A-Z and a-z are equal. A "?" right after a "*" adds nothing. TLS matches the labels of host names with it.
class TQsMask {
public:
    // Raises Exception with the place when the pattern is malformed.
    explicit TQsMask(std::string_view mask);

    bool Matches(std::string_view name) const;

private:
    using CharSet = std::bitset<256>;  // by the upper-case character
    struct Step {
        bool AfterStar;
        CharSet Accepted;
    };

    std::vector<Step> steps_;
    bool endsInStar_ = false;
};

inline bool MatchesMask(std::string_view name, std::string_view mask) { return TQsMask(mask).Matches(name); }
