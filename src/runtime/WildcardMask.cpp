/*
 * Compiles a mask into steps and matches names against them. Each step accepts one character from
 * a set and notes whether a star stands before it; a star at the end is kept in endsInStar_. The
 * sets are filled, and looked up in Matches, by upper-case character, which makes ASCII case
 * irrelevant.
 */
#include "runtime/WildcardMask.h"

#include <fmt/printf.h>

#include <string>

#include "runtime/Error.h"
#include "runtime/Text.h"

namespace {

constexpr int MaxStars = 30;

// The cast keeps bytes above 127 from becoming negative indexes into a set.
unsigned char Upper(char character) { return static_cast<unsigned char>(UpperAscii(character)); }

// Reads a pattern from the front.
class MaskReader {
public:
    explicit MaskReader(std::string_view mask) : mask_(mask) {}

    bool AtEnd() const { return position_ == mask_.size(); }
    char Next() {
        if (AtEnd()) Fail();
        return mask_[position_++];
    }
    // The set behind "[", up to and with its "]".
    std::bitset<256> ReadSet() {
        std::bitset<256> set;
        const bool negated = !AtEnd() && mask_[position_] == '!';
        if (negated) ++position_;
        // -1 means that no character has been read that could start a range, so a leading "-" is
        // an error.
        int previous = -1;
        for (char character = Next(); character != ']'; character = Next()) {
            if (character == '-') {
                if (previous < 0) FailBefore();
                const int last = Upper(Next());
                // For "a-c" this sets 65 to 67. A reversed range adds nothing, so "[c-a]" holds
                // just the C set before.
                for (int between = previous; between <= last; ++between) set.set(between);
                previous = last;
            } else {
                previous = Upper(character);
                set.set(previous);
            }
        }
        // The check precedes the negation, so "[!]" fails like "[]" instead of accepting
        // everything.
        if (set.none()) FailBefore();
        return negated ? ~set : set;
    }

    [[noreturn]] void Fail() const {
        throw Exception(fmt::sprintf("'%s' is an invalid mask at (%d)", std::string(mask_), position_ + 1));
    }
    // At the character just read.
    [[noreturn]] void FailBefore() {
        --position_;
        Fail();
    }

private:
    std::string_view mask_;
    std::size_t position_ = 0;
};

}  // namespace

TQsMask::TQsMask(std::string_view mask) {
    MaskReader reader(mask);
    int stars = 0;
    while (!reader.AtEnd()) {
        const char character = reader.Next();
        CharSet accepted;
        if (character == '*') {
            endsInStar_ = true;
            continue;
        } else if (character == '?') {
            if (endsInStar_) continue;
            accepted.set();
        } else if (character == '[') {
            accepted = reader.ReadSet();
        } else {
            accepted.set(Upper(character));
        }
        // A run of stars counts once, and one at the end not at all.
        if (endsInStar_ && ++stars > MaxStars) reader.FailBefore();
        steps_.push_back({endsInStar_, accepted});
        endsInStar_ = false;
    }
}

bool TQsMask::Matches(std::string_view name) const {
    constexpr std::size_t None = -1;
    std::size_t step = 0, position = 0;
    // Only the last star needs to be tried again further on: whatever an earlier one could reach, this one can too.
    std::size_t lastStar = None, triedFrom = 0;
    for (;;) {
        if (step == steps_.size()) {
            if (endsInStar_ || position == name.size()) return true;
        } else {
            if (steps_[step].AfterStar) {
                lastStar = step;
                triedFrom = position;
            }
            if (position < name.size() && steps_[step].Accepted[Upper(name[position])]) {
                ++step;
                ++position;
                continue;
            }
        }
        if (lastStar == None || triedFrom >= name.size()) return false;
        // The last star takes one more character and the steps behind it start over. For "*ab" and
        // "aab", "b" fails at position 1, the retry begins there, and both steps then fit.
        step = lastStar;
        position = triedFrom + 1;
    }
}
