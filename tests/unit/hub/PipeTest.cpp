#include "hub/Pipe.h"

#include <gtest/gtest.h>

#include <thread>

#include "hub/HubProtocol.h"

namespace {

class NoBinder : public IQsInvocationBinder {
    std::optional<Parameters> GetParameterTypes(std::string_view) override { return std::nullopt; }
    JsonType GetReturnType(std::string_view) override { return {VarType::Int32}; }
    JsonType GetStreamItemType(std::string_view) override { return {VarType::Text}; }
};

std::exception_ptr Failure(const char* text) { return std::make_exception_ptr(Exception(text)); }

}  // namespace

TEST(Pipe, CarriesMessagesInPiecesWithBoundedMemory) {
    constexpr int count = 20'000;
    TQsPipe pipe(4096, 0);
    std::size_t mostUnread = 0;
    std::thread writer([&] {
        std::string all;
        for (int i = 0; i < count; ++i) {
            all += TQsJsonHubProtocol::WriteMessage(TQsCompletionMessage{{"1"}, "", Variant(std::int32_t{i})});
        }
        for (std::size_t i = 0; i < all.size(); i += 777) pipe.Write(std::string_view(all).substr(i, 777));
        pipe.CompleteWriter();
    });

    NoBinder binder;
    int next = 0;
    for (bool isCompleted = false; !isCompleted;) {
        const auto read = pipe.Read();
        isCompleted = read.IsCompleted;
        mostUnread = std::max(mostUnread, read.Buffer.size());
        std::string_view input = read.Buffer;
        while (const auto message = TQsJsonHubProtocol::TryParseMessage(input, binder)) {
            ASSERT_EQ(std::get<TQsCompletionMessage>(*message).Result->ToInt32(), next++);
        }
        pipe.AdvanceTo(read.Buffer.size() - input.size(), read.Buffer.size());
    }
    writer.join();
    EXPECT_EQ(next, count);
    EXPECT_LT(mostUnread, 4096u + 2 * 777);
}

TEST(Pipe, WaitsForMoreThanWasExamined) {
    TQsPipe pipe(0);
    pipe.Write("abc");
    EXPECT_EQ(pipe.Read().Buffer, "abc");
    EXPECT_THROW(pipe.Read(), InvalidOperationException);  // already in progress
    pipe.AdvanceTo(1, 3);
    EXPECT_FALSE(pipe.TryRead());
    EXPECT_THROW(pipe.Read(10), OperationCanceledException);
    int called = 0;
    pipe.SetReadContinuation([&] { ++called; });
    pipe.Write("d");
    pipe.Write("e");
    EXPECT_EQ(called, 1);
    EXPECT_EQ(pipe.Read().Buffer, "bcde");
    EXPECT_THROW(pipe.AdvanceTo(3, 2), InvalidOperationException);
    EXPECT_THROW(pipe.AdvanceTo(0, 5), ArgumentException);
    pipe.AdvanceTo(4);
    EXPECT_THROW(pipe.AdvanceTo(0), InvalidOperationException);

    pipe.CancelPendingRead();
    EXPECT_TRUE(pipe.Read().IsCanceled);
    pipe.AdvanceTo(0);
    EXPECT_FALSE(pipe.TryRead());
}

TEST(Pipe, TellsEachEndHowTheOtherEnded) {
    TQsPipe pipe(1);
    std::thread reader([&] {
        pipe.Read();
        pipe.CompleteReader(Failure("full"));
    });
    EXPECT_THROW(pipe.Write("a"), Exception);  // which waited for the reader
    reader.join();
    EXPECT_THROW(pipe.AdvanceTo(0), InvalidOperationException);
    EXPECT_TRUE(pipe.Write("b").IsCompleted);
    EXPECT_THROW(pipe.Reset(), InvalidOperationException);
    pipe.CompleteWriter();
    EXPECT_THROW(pipe.Write("c"), InvalidOperationException);
    pipe.Reset();

    std::string error;
    pipe.OnWriterCompleted([&](std::exception_ptr raised) {
        try {
            std::rethrow_exception(raised);
        } catch (const Exception& caught) {
            error = caught.what();
        }
    });
    pipe.CompleteWriter(Failure("cut"));
    EXPECT_EQ(error, "cut");
    EXPECT_TRUE(pipe.Read().IsCompleted);
}

// Whoever waits learns at once that the other end has completed, whatever its callback does.
TEST(Pipe, WakesTheOtherEndBeforeItsCallback) {
    for (const bool raises : {true, false}) {
        TQsPipe pipe;
        std::atomic<bool> isWoken = false;
        std::thread reader([&] {
            EXPECT_TRUE(pipe.Read().IsCompleted);
            isWoken = true;
        });
        pipe.OnWriterCompleted([&](std::exception_ptr) {
            if (raises) throw Exception("callback");
            while (!isWoken) std::this_thread::yield();
        });
        if (raises) {
            EXPECT_THROW(pipe.CompleteWriter(), Exception);
        } else {
            pipe.CompleteWriter();
        }
        reader.join();
    }
}

TEST(Pipe, TakesBytesInSteps) {
    TQsPipe pipe(4, 2);
    const std::span<char> memory = pipe.GetMemory(10'000);
    ASSERT_GE(memory.size(), 10'000u);
    memory[0] = 'a';
    memory[1] = 'b';
    pipe.Advance(2);
    EXPECT_FALSE(pipe.TryRead());
    EXPECT_THROW(pipe.Advance(memory.size()), ArgumentException);
    pipe.Flush();
    EXPECT_EQ(pipe.Read().Buffer, "ab");
    pipe.AdvanceTo(2);
    pipe.GetMemory()[0] = 'c';
    pipe.Advance(1);
    pipe.CompleteWriter();
    EXPECT_EQ(pipe.Read().Buffer, "c");
}

TEST(Pipe, ATokenEndsTheWaitsOfBothEnds) {
    TQsPipe pipe(1);
    TQsCancellationToken token;
    const auto waits = [&](auto wait) {
        std::thread canceller([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            token.Cancel();
        });
        EXPECT_THROW(wait(), OperationCanceledException);
        canceller.join();
        EXPECT_THROW(wait(), OperationCanceledException);  // at once
        token.Reset();
    };
    waits([&] { pipe.Read(-1, &token); });
    waits([&] { pipe.Write("a", -1, &token); });
    EXPECT_EQ(pipe.Read(-1, &token).Buffer, "aa");  // what was written stays written
    pipe.AdvanceTo(2);
    EXPECT_FALSE(pipe.TryRead());
    pipe.CancelPendingRead();
    EXPECT_TRUE(pipe.Read().IsCanceled);  // needs no AdvanceTo
    EXPECT_FALSE(pipe.TryRead());
}

TEST(Pipe, IsAStreamToWritersOfAllKinds) {
    const TQsDuplexPipe here, there = here.OtherEnd();
    TQsPipeWriterStream stream(*here.Output);
    TJSONTextWriter writer(stream);
    writer.WriteArrayBegin();
    writer.WriteInt(5);
    writer.WriteArrayEnd();
    stream.put(RecordSeparator);
    EXPECT_FALSE(there.Input->TryRead());
    stream << std::flush;
    EXPECT_EQ(there.Input->Read().Buffer, "[5]\x1e");
}
