#include "http/WebHandler.h"

#include <utility>

#include "runtime/Error.h"

namespace {

constexpr std::size_t writeBufferSize = 16384;
constexpr std::size_t readBufferSize = 32768;
constexpr std::size_t directReadSize = 2048;  // from here on, reads go straight into the caller's memory
constexpr std::size_t maxLineSize = 100 * readBufferSize;
constexpr std::string_view lineEnd = "\r\n";

}  // namespace

bool TVkWebHandler::WaitForData(int) { return !received_.IsEmpty(); }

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

std::size_t TVkWebHandler::ReadMore() {
    return received_.Receive(readBufferSize, [this](auto memory) { return InternalReadNoWait(memory); });
}

std::size_t TVkWebHandler::ReadNoWait(std::span<std::byte> to) {
    // A caller that gets something does not wait for more.
    if (const std::size_t done = received_.Take(to); done > 0) return done;
    if (to.size() >= directReadSize) return InternalReadNoWait(to);
    ReadMore();
    return received_.Take(to);
}

std::string TVkWebHandler::ReadLine() {
    if (!GetConnected()) RaiseConnectionClosed();
    std::size_t searched = 0;
    for (;;) {
        std::string_view text = AsText(received_.Data());
        if (std::size_t end = text.find('\n', searched); end != text.npos) {
            std::string line(text.substr(0, end));
            if (line.ends_with('\r')) line.pop_back();
            received_.Drop(end + 1);
            return line;
        }
        if (text.size() >= maxLineSize) throw Exception("Read string is too large to process");
        searched = text.size();
        if (ReadMore() == 0) RaiseConnectionClosed();
    }
}
