/*
 * Checks, against a live server, how alerters send and hear events through one shared handler. The
 * fixture keeps two alerters on that handler, and a second connection, other, which sends notices
 * and looks at the server's list of sessions. Callbacks append what they get to heard; Hear
 * empties it, dispatches once and returns it. A test therefore starts alerters, has something sent
 * and compares one string.
 */
#include "records/pg/Notifications.h"

#include <unistd.h>

#include <future>
#include <thread>

#include "unit/pg/StatementSession.h"

namespace {

using Clock = std::chrono::steady_clock;

class NotificationsTest : public StatementTest {
protected:
    void SetUp() override {
        StatementTest::SetUp();
        if (IsSkipped()) return;
        Open(other);
        connection.Settings.ApplicationName = "listener " + std::to_string(getpid());  // counts from the next session on
        Listen(first, "first");
        Listen(second, "second");
    }

    void Listen(TPgSQLAlerter& alerter, const std::string& name) {
        alerter.OnEvent = [this, name](const std::string& channel, const std::string& message) {
            heard += name + " " + channel + "=" + message + ";";
        };
    }

    std::string Hear(int milliseconds = 30000) {
        heard.clear();
        handler.DispatchPending(milliseconds);
        return heard;
    }

    // what is pasted into the statement as SQL, and only the name goes as a parameter. The name
    // holds the process ID, so test runs side by side on one machine do not count each other's
    // listeners.
    std::string AskForListener(const std::string& what) {
        return Run(other, "SELECT " + what + " FROM pg_stat_activity WHERE application_name = :name",
                   {connection.Settings.ApplicationName});
    }

    TPgSQLConnection other;
    TPgSQLNotificationsHandler handler{connection};
    // Members are destroyed from the last up, so the alerters go before the handler they refer to.
    TPgSQLAlerter first{handler}, second{handler};
    std::string heard;
};

TEST_F(NotificationsTest, AlertersShareASession) {
    // Plain names are folded to lower case, while a quoted one keeps its case and has its doubled
    // quotes halved.
    first.EventNames = {"Orders", "\"Odd \"\"name\"\"\"", "two words"};
    second.EventNames = {"orders"};
    first.Start();
    second.Start();
    EXPECT_EQ(AskForListener("count(*)"), "1;");

    first.SendEvent("ORDERS", "it's \\ new");
    EXPECT_EQ(Hear(), "first orders=it's \\ new;second orders=it's \\ new;");
    first.SendEvent("\"Odd \"\"name\"\"\"", "");
    EXPECT_EQ(Hear(), "first Odd \"name\"=;");
    first.SendEvent("Two Words", "x");
    EXPECT_EQ(Hear(), "first two words=x;");
    Run(other, "NOTIFY nobody");
    EXPECT_EQ(Hear(100), "");

    first.Stop();
    // Only first listened to two words, but second still wants orders, so stopping first must end
    // one channel and keep the other.
    Run(other, "SELECT pg_notify('two words', ''), pg_notify('orders', 'last')");
    EXPECT_EQ(Hear(), "second orders=last;");
    second.Stop();
    // The server needs a moment to end a session.
    for (int i = 0; i < 100 && AskForListener("count(*)") != "0;"; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_EQ(AskForListener("count(*)"), "0;");
    EXPECT_FALSE(handler.DispatchPending(-1)) << "nothing can come";
}

TEST_F(NotificationsTest, LeavesWithTheTransaction) {
    first.EventNames = {"a"};
    std::int32_t sender = 0;
    first.OnEventExtra = [&](const std::string&, std::int32_t processId, const std::string&) { sender = processId; };
    first.Start();
    connection.AutoCommit = false;
    // An alerter needs no Start to send. The notice goes through connection, inside its open
    // transaction, and the server delivers it at the commit.
    second.SendEvent("a", "1");
    EXPECT_EQ(Hear(100), "");
    connection.GetInternalTransaction().Commit();
    EXPECT_EQ(Hear(), "first a=1;");
    EXPECT_EQ(sender, connection.GetProcessID());
}

// The time-outs of the connection are for answers, not for events.
TEST_F(NotificationsTest, WaitsAsLongAsItTakes) {
    connection.Settings.Timeout = 2;
    first.EventNames = {"late"};
    first.Start();
    auto sending = std::async(std::launch::async, [&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(3500));
        Run(other, "NOTIFY late");
    });
    EXPECT_EQ(Hear(-1), "first late=;");
}

TEST_F(NotificationsTest, StopsAtOnce) {
    first.EventNames = {"never"};
    first.Start();
    for (int round = 0; round < 20; ++round) {
        auto waiting = std::async(std::launch::async, [&] { return handler.DispatchPending(-1); });
        // Even rounds let the wait begin first. In odd ones BreakWait may come before it, and must
        // end it all the same.
        if (round % 2 == 0) std::this_thread::sleep_for(std::chrono::milliseconds(20));
        const auto start = Clock::now();
        handler.BreakWait();
        EXPECT_FALSE(waiting.get());
        EXPECT_LT(Clock::now() - start, Patience);
    }
    Run(other, "NOTIFY never, 'x'");
    EXPECT_EQ(Hear(), "first never=x;");
}

TEST_F(NotificationsTest, CallbacksMayStopAlerters) {
    first.EventNames = second.EventNames = {"a"};
    // second would add its own text if it were still called, so a stop has to count even for the
    // notice being handed out.
    first.OnEvent = [&](const std::string&, const std::string&) {
        first.Stop();
        second.Stop();
        heard += "stopped";
    };
    first.Start();
    second.Start();
    Run(other, "NOTIFY a");
    EXPECT_EQ(Hear(), "stopped");
}

// The server cuts names after 63 bytes, and never inside a character.
TEST_F(NotificationsTest, HearsOfLongNames) {
    // In UTF-8 the names take 66, 65 and 66 bytes. The first two are cut to 63; in the third, byte
    // 63 is the first half of an é, so 62 remain.
    for (const std::string& name : {std::string(66, 'x'), "x" + std::string(62, 'y') + "é", "a" + std::string(61, 'b') + "éé"}) {
        first.EventNames = {'"' + name + '"'};
        first.Start();
        first.SendEvent(first.EventNames[0], "sent");
        EXPECT_TRUE(Hear().ends_with("=sent;")) << name;
        first.Stop();
    }
}

TEST_F(NotificationsTest, AHandlerThatRaisesKeepsNothingFromOthers) {
    first.EventNames = second.EventNames = {"a"};
    first.OnEvent = [](auto&&...) { throw Exception("no"); };
    first.Start();
    second.Start();
    Run(other, "NOTIFY a");
    EXPECT_THROW(Hear(), Exception);
    EXPECT_EQ(heard, "second a=;");
}

TEST_F(NotificationsTest, AWaitCanBeBrokenBeforeThereIsASession) {
    first.EventNames = {"a"};
    handler.BreakWait();
    first.Start();
    EXPECT_FALSE(handler.DispatchPending(-1));
}

TEST_F(NotificationsTest, FollowsTheConnection) {
    const auto reopen = [this] {
        connection.Disconnect();
        connection.Connect();
    };
    first.EventNames = {"a"};
    second.EventNames = {"b"};
    reopen();
    first.Start();
    reopen();
    Run(other, "NOTIFY a, 'kept'");  // nothing is missed while the connection stays where it is
    EXPECT_EQ(Hear(), "first a=kept;");

    connection.Settings.Database = "template1";  // counts when the connection is opened again
    second.Start();
    Run(other, "NOTIFY b");
    EXPECT_EQ(Hear(), "second b=;");
    reopen();
    // By the next SendEvent the session has to listen in template1, since the server keeps no
    // notices for those who come later.
    EXPECT_EQ(Hear(0), "");
    first.SendEvent("a", "there");
    EXPECT_EQ(Hear(), "first a=there;");
    Run(other, "NOTIFY a");
    EXPECT_EQ(Hear(100), "");
}

TEST_F(NotificationsTest, TellsThatTheSessionIsLost) {
    first.EventNames = {"a"};
    second.EventNames = {"b"};
    first.Start();
    // The server waits up to 5 seconds for the session to end, so the loss comes before the
    // dispatch.
    AskForListener("pg_terminate_backend(pid, 5000)");
    EXPECT_THROW(handler.DispatchPending(-1), EPgError);
    EXPECT_THROW(handler.DispatchPending(-1), EPgError);
    // A start after the loss opens a new session, which has to listen for the names of first again
    // too.
    second.Start();
    Run(other, "NOTIFY a");
    EXPECT_EQ(Hear(), "first a=;");
}

}  // namespace
