#include "http/WebHandler.h"

#include <gtest/gtest.h>

#include <deque>

#include "runtime/Error.h"

namespace {

// Each piece is what one raw read gives.
class Pieces : public TVkWebHandler {
public:
    explicit Pieces(std::deque<std::string> pieces = {}) : pieces_(std::move(pieces)) {}
    bool GetConnected() const override { return true; }

    std::vector<std::string> Written;
    std::size_t Accepts = SIZE_MAX;

private:
    std::size_t InternalWrite(std::span<const std::byte> from) override {
        from = from.first(std::min(from.size(), Accepts));
        Written.emplace_back(AsText(from));
        return from.size();
    }
    std::size_t InternalReadNoWait(std::span<std::byte> to) override {
        if (pieces_.empty()) return 0;
        std::string& piece = pieces_.front();
        std::size_t count = std::min(to.size(), piece.size());
        std::copy_n(AsBytes(piece).begin(), count, to.begin());
        piece.erase(0, count);
        if (piece.empty()) pieces_.pop_front();
        return count;
    }
    void RaiseConnectionClosed() override { throw SocketException("closed", 0); }

    std::deque<std::string> pieces_;
};

}  // namespace

TEST(WebHandler, ReadsLinesAndBlocksInAnyOrder) {
    std::string block(50000, 'x');
    Pieces handler({"abc\r", "\nde\rf\r\nbare", "\n\r\n12345678", block, "tail\r\n"});
    EXPECT_EQ(handler.ReadLine(), "abc");
    EXPECT_EQ(handler.ReadLine(), "de\rf");
    EXPECT_EQ(handler.ReadLine(), "bare");
    EXPECT_EQ(handler.ReadLine(), "");
    std::string all(8 + block.size(), '\0');
    auto rest = std::as_writable_bytes(std::span(all));
    while (!rest.empty()) {
        std::size_t count = handler.ReadNoWait(rest.first(std::min<std::size_t>(rest.size(), rest.size() % 3 ? 1000 : 20000)));
        ASSERT_GT(count, 0u);
        rest = rest.subspan(count);
    }
    EXPECT_EQ(all, "12345678" + block);
    EXPECT_EQ(handler.ReadLine(), "tail");
    EXPECT_THROW(handler.ReadLine(), SocketException);
    EXPECT_THROW(Pieces(std::deque<std::string>(101, std::string(32768, 'x'))).ReadLine(), Exception);
}

TEST(WebHandler, GathersSmallWritesAndLosesNone) {
    Pieces handler;
    handler.BeginWriteBuffer();
    std::string all;
    for (std::size_t size : {10000, 10000, 20000, 5, 16383, 16384, 1}) {
        std::string piece(size, static_cast<char>('a' + size % 26));
        handler.Write(AsBytes(piece));
        all += piece;
    }
    EXPECT_LT(handler.Written.size(), 7u);
    handler.EndWriteBuffer();
    std::string written;
    for (const auto& piece : handler.Written) written += piece;
    EXPECT_TRUE(written == all);

    handler.Accepts = 3;
    EXPECT_THROW(handler.WriteLine("GET / HTTP/1.1"), SocketException);
}
