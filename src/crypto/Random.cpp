/*
 * Fills buffers with bytes from the kernel's getrandom and hands out one shared object for it.
 * That object keeps no state of its own.
 */
#include "crypto/Random.h"

#include <fcntl.h>
#include <sys/random.h>
#include <unistd.h>

#include <cerrno>
#include <tuple>

#include "runtime/Error.h"

namespace {

class SystemRandom final : public IQsRandom {
public:
    void Random(std::span<std::byte> buffer) override {
        while (!buffer.empty()) {
            const ssize_t count = getrandom(buffer.data(), buffer.size(), 0);
            // One call may fill only a part: 256 of 300 bytes leave 44 for the next round.
            if (count > 0) {
                buffer = buffer.subspan(static_cast<std::size_t>(count));
            } else if (errno != EINTR) {
                throw Exception("The operating system gives no random bytes");
            }
        }
    }

    // The system mixes in whatever is written there; without it, its own is enough.
    void Randomize(std::span<const std::byte> seed) override {
        const int handle = open("/dev/urandom", O_WRONLY | O_CLOEXEC);
        if (handle < 0) return;
        std::ignore = write(handle, seed.data(), seed.size());
        close(handle);
    }
};

// Initialised at compile time, so constructors of static objects elsewhere can already draw from
// it.
constinit SystemRandom systemRandom;

}  // namespace

IQsRandom& DefaultRandom() { return systemRandom; }
