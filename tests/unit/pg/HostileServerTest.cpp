/*
 * Puts a relay between the driver and a real server and lets each test alter the server's
 * messages. The relay cuts both streams into messages: those of the driver are passed on and only
 * searched for the current SQL, those of the server go through the test's change before the driver
 * can read them. Most tests expect the driver to report an unexpected response, give up the
 * connection and work again after a new one. The last two check settings and cursors behind a
 * pooler, where the driver has to carry on.
 */
#include <gtest/gtest.h>

#include "net/Tcp.h"
#include "pg/protocol/FunctionCall.h"
#include "pg/statement/LargeObject.h"
#include "pg/values/TypeCodes.h"
#include "unit/pg/StatementSession.h"
#include "unit/runtime/ErrorOf.h"

namespace {

// Body excludes the length, which the relay works out again when it sends the message on. Messages
// of the driver are held in this form too.
struct ServerAnswer {
    char Code;
    std::string Body;
};
using ServerAnswers = std::vector<ServerAnswer>;

// What becomes of a message of the server; `sql` is the last text that it was sent.
using Change = std::function<ServerAnswers(std::string_view sql, ServerAnswer message)>;

// Somebody between the driver and the server, who changes what the server says.
class Relay final : public TVkVio {
public:
    // The change is kept by reference, so a test can assign a new one while the connection is
    // open. The object referred to must outlive the reading.
    Relay(const TransportPlan& plan, const Change& change) : server_(plan.Host, plan.Port, plan.IPVersion, {}), change_(change) {}
    // Closes while InternalClose() of this class can still be reached; in the base's destructor
    // virtual calls no longer get here.
    ~Relay() override { Close(); }

    void Connect() override { server_.Connect(); }
    // Changed messages may already wait in arrived_ when the socket has nothing more to say, and
    // without this check the driver would wait for them in vain.
    bool WaitForData(int milliseconds) override { return !arrived_.empty() || server_.WaitForData(milliseconds); }

    std::size_t ReadNoWait(std::span<std::byte> to) override {
        // One read may bring only part of a message, or the change may drop all that came. The
        // loop goes on until there is something to give or the socket has nothing. The caller's
        // buffer serves as scratch space meanwhile.
        while (arrived_.empty()) {
            const auto count = server_.ReadNoWait(to);
            // The driver asks the relay for errors, so those of the socket are taken over.
            SetError(server_.LastError(), server_.LastErrorCode());
            if (count == 0) return 0;
            received_ += AsText(to.first(count));
            for (ServerAnswer message; Take(received_, message);) {
                for (const auto& [code, body] : change_ ? change_(sql_, message) : ServerAnswers{message}) {
                    std::string length(4, '\0');
                    // The length counts its own four bytes but not the code: the body "I" is sent
                    // with 5.
                    StoreBE<std::uint32_t>(length.data(), static_cast<std::uint32_t>(body.size() + 4));
                    arrived_ += code + length + body;
                }
            }
        }
        const auto count = std::min(to.size(), arrived_.size());
        std::copy_n(AsBytes(arrived_).begin(), count, to.begin());
        // What did not fit into the buffer stays for the next call.
        arrived_.erase(0, count);
        return count;
    }

    std::size_t WriteNoWait(std::span<const std::byte> from) override {
        sent_ += AsText(from);
        for (ServerAnswer message; Take(sent_, message);) {
            const std::string_view body = message.Body;
            // The body holds the statement's name, a zero byte, then the SQL with a zero byte of
            // its own. Assigning from data() stops at that second zero and leaves out the
            // parameter types.
            if (message.Code == 'P') sql_ = body.substr(body.find('\0') + 1).data();
            if (message.Code == 'Q') sql_ = body.data();
        }
        // The driver's bytes go on unchanged, whether or not they made up a whole message.
        return server_.Write(from);
    }

private:
    void InternalClose() override { server_.Close(); }

    static bool Take(std::string& stream, ServerAnswer& message) {
        // The length can be read only once five bytes are there; until then 5 stands in as a size
        // not yet reached. With the length 5 the message takes 6 bytes, and its body is the one
        // behind the first five.
        const std::size_t size = stream.size() < 5 ? 5 : 1 + LoadBE<std::uint32_t>(stream.data() + 1);
        if (stream.size() < size) return false;
        message = {stream[0], stream.substr(5, size - 5)};
        stream.erase(0, size);
        return true;
    }

    TVkVioTcp server_;
    const Change& change_;
    std::string received_, arrived_, sql_;
    // The placeholder gives the first message the same form as the rest. It is neither P nor Q, so
    // no SQL is taken from it.
    std::string sent_ = "-";  // the first message has no code
};

class HostileServerTest : public StatementTest {
protected:
    void SetUp() override {
        // Calls ServerTest directly, since Reconnect() opens the connection through the relay.
        ServerTest::SetUp();
        if (!IsSkipped()) Reconnect();
    }

    // Through the relay, which changes nothing yet.
    void Reconnect() {
        change = nullptr;
        connection.Settings.HttpOptions.Enabled = true;
        // The handler for HTTP tunnels is the way in for another transport, which is why the
        // option above must be on.
        connection.Handlers.HttpTunnel = [this](const TransportPlan& plan) { return std::make_unique<Relay>(plan, change); };
        Open(connection);
    }

    // The driver must report the failure, regard the connection as broken and work again after a
    // new one. Reconnect() also clears the change, so the next case starts unaltered.
    void ExpectTheEnd(const std::string& failure) {
        EXPECT_EQ(failure, "Unexpected server response");
        EXPECT_TRUE(connection.GetProtocol().IsBroken());
        Reconnect();
        EXPECT_EQ(Run("SELECT 42"), "42;");
    }

    Change change;
};

// With 0 times the message is dropped, with 2 it comes twice. An empty during fits any SQL. It is
// held as a view, so it must refer to text that lasts, such as a literal.
Change Repeat(char code, std::size_t times, std::string_view during = {}) {
    return [=](std::string_view sql, const ServerAnswer& message) {
        return ServerAnswers(message.Code == code && sql.starts_with(during) ? times : 1, message);
    };
}

Change Replace(char code, std::string_view during, const std::string& body) {
    return [=](std::string_view sql, const ServerAnswer& message) -> ServerAnswers {
        return {message.Code == code && sql.starts_with(during) ? ServerAnswer{code, body} : message};
    };
}

TEST_F(HostileServerTest, LeavesAnswersOutOrGivesThemTwice) {
    const auto run = [this] { return Failure("SELECT :a::int + 1", {std::int64_t{1}}); };
    for (const bool isKnown : {false, true}) {
        for (const char code : std::string("12tTCZ")) {
            for (const std::size_t times : {0, 2}) {
                if (code == 'Z' && times == 0) continue;  // nobody can tell that from a long pause
                SCOPED_TRACE(code + std::to_string(times) + (isKnown ? " known" : ""));
                // This run comes before the change is set, so the driver has already seen the
                // statement succeed once in this session.
                if (isKnown) run();
                change = Repeat(code, times);
                auto failure = run();
                if (code == 'Z') failure = run();  // the second one answers the next question
                ExpectTheEnd(failure);
            }
        }
    }
}

// Unlike the length of a message, this one leaves out its own four bytes: "42" gets 2.
std::string Value(const std::string& text) {
    std::string bytes(4, '\0');
    StoreBE<std::int32_t>(bytes.data(), static_cast<std::int32_t>(text.size()));
    return bytes + text;
}
// The number of columns takes two bytes, of which the high one is fixed at zero; that is enough
// for the few values used here.
std::string Row(const std::vector<std::string>& values) {
    std::string row{'\0', static_cast<char>(values.size())};
    for (const auto& value : values) row += Value(value);
    return row;
}

// Each question of the driver has an answer of a certain form.
TEST_F(HostileServerTest, AnswersSomethingElse) {
    const auto batch = [this] {
        // Each case ends with a new connection, so the temporary table never exists yet.
        Run("CREATE TEMP TABLE t (v int)");
        return ErrorOf([&] { RunMany("INSERT INTO t VALUES (:v)", std::vector<Values>(2000, {std::int64_t{1}})); });
    };
    const auto statement = [this](const std::string& sql) { return [=, this] { return Failure(sql); }; };
    struct Case {
        std::string What;
        std::function<std::string()> Run;
        Change How;
    };
    for (const auto& [what, run, how] : {
             Case{"fewer parameters", [this] { return Failure("SELECT :a::int", {std::int64_t{1}}); },
                  Replace('t', "SELECT", std::string(2, '\0'))},
             Case{"no parameters for a batch", batch, Repeat('t', 0)},
             Case{"two answers for a batch", batch, Repeat('D', 2, "SELECT (relkind")},
             Case{"money with 16 digits", statement("SELECT 1::money"),
                  Replace('D', "SELECT '1000'::pg_catalog.money", Row({"$1,000." + std::string(16, '0')}))},
             Case{"no money", statement("SELECT 1::money"), Repeat('D', 0, "SELECT '1000'::pg_catalog.money")},
             Case{"a row with more columns", statement("SELECT 1, 2"), Replace('D', "SELECT 1, 2", Row({"1", "2", "3"}))},
             Case{"COPY data that were not announced", statement("SELECT 1; SELECT 2"),
                  [](std::string_view, const ServerAnswer& message) {
                      // The extra message goes in front of each row, without the announcement that
                      // would make it legal.
                      return message.Code == 'D' ? ServerAnswers{{'d', "data"}, message} : ServerAnswers{message};
                  }},
             Case{"a type with one column",
                  [this] {
                      // The comma operator runs all three in order, and only the failure of the
                      // last is returned. The type must be created in this session, as pg_temp
                      // belongs to it.
                      return connection.Settings.TypeOptions.DomainTypes = true, Run("CREATE TYPE pg_temp.mood AS ENUM ('sad')"),
                             Failure("SELECT 'sad'::pg_temp.mood");
                  },
                  Replace('T', "WITH RECURSIVE", std::string("\0\1c\0", 4) + std::string(18, '\0'))},
         }) {
        SCOPED_TRACE(what);
        change = how;
        ExpectTheEnd(run());
    }
}

// The next piece would begin behind the content, and tell the server what else is in memory.
TEST_F(HostileServerTest, HasWrittenMoreThanItWasGiven) {
    // Descriptors of large objects are valid only within a transaction.
    Run("BEGIN");
    TPgSQLLargeObjectsAPI api(connection.GetProtocol());
    const auto descriptor = api.LOOpen(api.LOCreate(0x60000), 0x60000);
    // The four bytes are the number 1000, 3 * 256 + 232, while the text has 9 bytes. The change is
    // set only now because opening the object gets its answer in the same kind of message.
    change = Replace('V', "", Value(std::string("\0\0\3\xe8", 4)));
    ExpectTheEnd(ErrorOf([&] { api.LOWrite(descriptor, AsBytes("some text")); }));
}

TEST_F(HostileServerTest, ForgetsTheOpenTransaction) {
    connection.GetInternalTransaction().StartTransaction();
    // The server now claims to be outside a transaction, although the driver has started one.
    change = Replace('Z', "", "I");
    ExpectTheEnd(ErrorOf([&] { TPgSQLLargeObject(connection).CreateObject(); }));
}

// As behind some poolers.
TEST_F(HostileServerTest, KeepsItsSettingsToItself) {
    for (const char* style : {"ISO, MDY", "SQL, DMY", "Postgres, DMY", "German"}) {
        // A role's setting takes effect only in sessions that begin later.
        Run("ALTER ROLE CURRENT_USER SET DateStyle = '" + std::string(style) + "'");
        Reconnect();
        // Holds back the messages that tell the driver about settings such as DateStyle.
        // Reconnect() would clear this change, so the connection is closed and opened directly.
        change = Repeat('S', 0);
        connection.Disconnect();
        connection.Connect();
        EXPECT_EQ(Run("SELECT '2024-03-12'::date, '2024-03-12 10:20:30'::timestamp"), "2024-03-12,2024-03-12 10:20:30;") << style;
    }
    // The setting belongs to the role and would outlast this test's session.
    Run("ALTER ROLE CURRENT_USER RESET DateStyle");
}

// A pooler gives its clients process numbers of its own. Then nothing may be left in the session, which is somebody else's next.
TEST_F(HostileServerTest, LendsItsSession) {
    for (const bool isLent : {false, true}) {
        SCOPED_TRACE(isLent);
        // Replaces the process number and key that the server gives at login, so the number no
        // longer fits the real session. It takes effect only with the new connection below.
        change = isLent ? Replace('K', "", "12345678") : nullptr;
        connection.Disconnect();
        connection.Connect();

        TPgSQLRecordSet rows(connection);
        rows.FetchAll = false;
        rows.WithHold = true;
        rows.GetCommand().SetSQL("SELECT n FROM generate_series(1, 500) n");
        rows.Open();
        // Asked while the record set is open and unread: the holdable cursor exists in a session
        // of one's own, but not in a lent one.
        EXPECT_EQ(Run("SELECT count(*) FROM pg_cursors WHERE is_holdable"), isLent ? "0;" : "1;");
        int count = 0;
        rows.SetToBegin();
        while (rows.GetNextRecord()) ++count;
        // All rows must arrive either way, with the cursor or without.
        EXPECT_EQ(count, 500);
        rows.Close();
    }
}

}  // namespace
