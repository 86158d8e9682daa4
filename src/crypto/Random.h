#pragma once

#include <cstddef>
#include <span>

// A source of random bytes. Code that draws secrets takes it as a parameter, so that tests can fix the bytes.
class IQsRandom {
public:
    virtual void Random(std::span<std::byte> buffer) = 0;
    // Mixes something that others cannot know into what follows. Nobody has to.
    virtual void Randomize(std::span<const std::byte> /*seed*/) {}

protected:
    ~IQsRandom() = default;
};

// The random bytes of the operating system: fit for keys, safe in every thread and after fork.
IQsRandom& DefaultRandom();
