/*
 * Checks TBufferedFileStream against a model: a string and a position on which each random
 * operation is repeated with plain string functions. Reads, positions and, at intervals, the file
 * on disk have to agree with the model. A second test checks that a failed open, write or flush
 * throws.
 */
#include "runtime/BufferedFileStream.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>

#include "runtime/Error.h"

using Mode = TBufferedFileStream::Mode;
using Origin = TBufferedFileStream::Origin;

namespace {

// The process id keeps test processes that run side by side off each other's file.
std::string TestFile() { return testing::TempDir() + "stream-" + std::to_string(getpid()); }

// Reads through a handle of its own and so sees what has reached the file, not what the stream
// still holds.
std::string Contents(const std::string& name) {
    std::ifstream file(name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

TEST(BufferedFileStreamTest, BehavesLikeAString) {
    const std::string name = TestFile();
    // A fixed seed repeats the same steps in each run, so a failing step number can be looked up
    // again.
    std::mt19937 random(1);
    std::string model;
    std::size_t position = 0;
    {
        // With a buffer of 16 and pieces of up to 19 bytes, operations both fit into the buffer
        // and run over it.
        TBufferedFileStream stream(name, Mode::Create, 16);
        for (int step = 0; step < 20000; ++step) {
            switch (random() % 6) {
                case 0:
                    // May lie behind the end; that alone must not lengthen the file.
                    position = random() % 100;
                    EXPECT_EQ(stream.Seek(static_cast<std::int64_t>(position), Origin::Beginning), position);
                    break;
                case 1:
                    position = model.size();
                    EXPECT_EQ(stream.Seek(0, Origin::End), position);
                    break;
                case 2:
                    // Resizing is rare, so that the file has time to grow. The position stays
                    // where it was, even if the end is now before it.
                    if (random() % 10 == 0) {
                        model.resize(random() % 100);
                        stream.SetSize(static_cast<std::int64_t>(model.size()));
                    }
                    break;
                case 3: {
                    const std::string text(random() % 20, static_cast<char>('a' + step % 26));
                    stream.Write(AsBytes(text));
                    // Writing nothing behind the end must not fill the gap, which the resize below
                    // would do.
                    if (text.empty()) break;
                    // Fills a gap with zero bytes, as the file does: 4 bytes written at 15 into 10
                    // give a size of 19 with five zeros between.
                    model.resize(std::max(model.size(), position + text.size()));
                    model.replace(position, text.size(), text);
                    position += text.size();
                    break;
                }
                default: {
                    Bytes part(random() % 20);
                    const std::size_t count = stream.Read(part);
                    // The check comes first because substr throws for a position behind the end.
                    const std::string expected = position < model.size() ? model.substr(position, part.size()) : "";
                    ASSERT_EQ(AsText(part).substr(0, count), expected) << step;
                    position += count;
                }
            }
            if (step % 100 == 0) {
                stream.Flush();
                ASSERT_EQ(Contents(name), model) << step;
            }
        }
    }
    // The block has ended, so the destructor must have written what was still buffered.
    EXPECT_EQ(Contents(name), model);
    std::filesystem::remove(name);
}

TEST(BufferedFileStreamTest, ReportsFailures) {
    EXPECT_THROW(TBufferedFileStream("/nowhere/file", Mode::Read, 16), Exception);
    // Linux lets this device be opened but fails each write for lack of space.
    TBufferedFileStream full("/dev/full", Mode::ReadWrite, 16);
    // 16 bytes fill the buffer and go out at once, so Write itself throws; the 3 bytes after it
    // fit, and their failure shows up in Flush.
    EXPECT_THROW(full.Write(Bytes(16)), Exception);
    full.Write(Bytes(3));
    EXPECT_THROW(full.Flush(), Exception);
}

}  // namespace
