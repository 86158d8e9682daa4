/*
 * Tries masks of stars, question marks and bracketed sets against names, ignoring case, and checks
 * the place at which a broken mask is reported. Matching goes directly through MatchesMask, while
 * the errors come from the constructor of TQsMask.
 */
#include "runtime/WildcardMask.h"

#include <gtest/gtest.h>

#include <string>

#include "runtime/Error.h"

TEST(WildcardMask, Matches) {
    // A question mark alone needs a character, but after a star it also matches an empty name.
    const struct {
        std::string_view Name, Mask;
        bool Matches;
    } cases[] = {
        {"AX.TXT", "[a-c]x.txt", true},
        {"dx.txt", "[a-c]x.txt", false},
        {"dx.txt", "[!a-c]x.txt", true},
        {"www", "w*", true},
        {"", "*", true},
        {"", "*?", true},
        {"", "?", false},
        {"ab", "a?", true},
        {"abc", "a?", false},
        {"mississippi", "m*iss*ppi", true},
        {"mississippi", "m*iss*ppx", false},
        {"aab", "*ab", true},
        {"abab", "a*b", true},
        {"a", "", false},
        {std::string_view("www\0x", 5), "www", false},
    };
    for (const auto& [name, mask, matches] : cases) EXPECT_EQ(MatchesMask(name, mask), matches) << name << " " << mask;
    // Stars do not multiply the time.
    EXPECT_FALSE(MatchesMask(std::string(20000, 'a'), "*a*a*a*a*a*a*a*a*a*a*a*a*b"));
}

TEST(WildcardMask, NamesThePlaceOfAnError) {
    const std::pair<std::string, std::string> cases[] = {
        {"ab[c", "'ab[c' is an invalid mask at (5)"},
        {"[]", "'[]' is an invalid mask at (2)"},
        {"[-a]", "'[-a]' is an invalid mask at (2)"},
    };
    // Places count from 1; for the unclosed ab[c it is 5, one past its four characters.
    for (const auto& [mask, message] : cases) {
        try {
            TQsMask compiled(mask);
            ADD_FAILURE() << mask;
        } catch (const Exception& error) {
            EXPECT_EQ(error.what(), message);
        }
    }
}
