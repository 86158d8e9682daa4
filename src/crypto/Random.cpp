#include "crypto/Random.h"

#include <sys/random.h>

#include <cerrno>

#include "runtime/Error.h"

namespace {

class SystemRandom final : public IQsRandom {
public:
    void Random(std::span<std::byte> buffer) override {
        while (!buffer.empty()) {
            const ssize_t count = getrandom(buffer.data(), buffer.size(), 0);
            if (count > 0) {
                buffer = buffer.subspan(static_cast<std::size_t>(count));
            } else if (errno != EINTR) {
                throw Exception("The operating system gives no random bytes");
            }
        }
    }
};

constinit SystemRandom systemRandom;

}  // namespace

IQsRandom& DefaultRandom() { return systemRandom; }
