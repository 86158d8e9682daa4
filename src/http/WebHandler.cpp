#include "http/WebHandler.h"

#include <algorithm>
#include <utility>

#include "runtime/Error.h"

namespace {

constexpr std::size_t writeBufferSize = 16384;
constexpr std::size_t readBufferSize = 32768;
constexpr std::size_t directReadSize = 2048;  // from here on, reads go straight into the caller's memory
constexpr std::size_t maxLineSize = 100 * readBufferSize;
constexpr std::string_view lineEnd = "\r\n";

}  // namespace

bool TVkWebHandler::WaitForData(int) { return readPos_ < readEnd_; }

void TVkWebHandler::BeginWriteBuffer() { gathering_ = true; }

void TVkWebHandler::EndWriteBuffer() {
    gathering_ = false;
    FlushWriteBuffer();
}

void TVkWebHandler::FlushWriteBuffer() {
    if (writeBuffer_.empty()) return;
    WriteRaw(std::exchange(writeBuffer_, {}));
}

// A request that is cut short must not count as sent.
void TVkWebHandler::WriteRaw(std::span<const std::byte> from) {
    if (InternalWrite(from) != from.size()) RaiseConnectionClosed();
}

void TVkWebHandler::Write(std::span<const std::byte> from) {
    if (!gathering_) return WriteRaw(from);
    if (writeBuffer_.size() + from.size() >= writeBufferSize) FlushWriteBuffer();
    if (from.size() >= writeBufferSize) return WriteRaw(from);
    writeBuffer_.insert(writeBuffer_.end(), from.begin(), from.end());
}

void TVkWebHandler::WriteLine(std::string_view text) {
    std::string line(text);
    line += lineEnd;
    Write(AsBytes(line));
}

std::size_t TVkWebHandler::ReadMore(std::size_t room) {
    if (readPos_ == readEnd_) readPos_ = readEnd_ = 0;
    if (readBuffer_.size() < readEnd_ + room) {
        std::copy(readBuffer_.begin() + readPos_, readBuffer_.begin() + readEnd_, readBuffer_.begin());
        readEnd_ -= std::exchange(readPos_, 0);
        readBuffer_.resize(
            std::max(readBuffer_.size(), (readEnd_ + room + readBufferSize - 1) / readBufferSize * readBufferSize));
    }
    std::size_t count = InternalReadNoWait(std::span(readBuffer_).subspan(readEnd_));
    readEnd_ += count;
    return count;
}

std::size_t TVkWebHandler::ReadNoWait(std::span<std::byte> to) {
    // A caller that gets something does not wait for more.
    if (const std::size_t done = TakeBuffered(to); done > 0) return done;
    if (to.size() >= directReadSize) return InternalReadNoWait(to);
    ReadMore(readBufferSize);
    return TakeBuffered(to);
}

std::size_t TVkWebHandler::TakeBuffered(std::span<std::byte> to) {
    std::span<const std::byte> found = Buffered().first(std::min(to.size(), Buffered().size()));
    std::copy(found.begin(), found.end(), to.begin());
    readPos_ += found.size();
    return found.size();
}

std::string TVkWebHandler::ReadLine() {
    if (!GetConnected()) RaiseConnectionClosed();
    std::size_t searched = 0;
    for (;;) {
        std::string_view text = AsText(Buffered());
        if (std::size_t end = text.find('\n', searched); end != text.npos) {
            std::string line(text.substr(0, end));
            if (line.ends_with('\r')) line.pop_back();
            readPos_ += end + 1;
            return line;
        }
        if (text.size() >= maxLineSize) throw Exception("Read string is too large to process");
        searched = text.size();
        if (ReadMore(1) == 0) RaiseConnectionClosed();
    }
}
