#include <gtest/gtest.h>

#include "net/Vio.h"
#include "pg/protocol/FunctionCall.h"
#include "pg/session/Connection.h"
#include "pg/statement/RecordSet.h"
#include "pg/values/TypeCodes.h"

namespace {

std::string Number(std::int32_t value) {
    std::string bytes(4, '\0');
    StoreBE<std::int32_t>(bytes.data(), value);
    return bytes;
}
std::string Message(char code, const std::string& body = {}) {
    return code + Number(static_cast<std::int32_t>(body.size() + 4)) + body;
}
std::string Columns(int count) {
    std::string body{'\0', static_cast<char>(count)};
    for (; count > 0; --count)
        body +=
            std::string("c\0\0\0\0\0\0\0", 8) + Number(oidText) + std::string("\xff\xff", 2) + Number(-1) + std::string(2, '\0');
    return Message('T', body);
}
const std::string Ready = Message('Z', "I");

// Says what it was told to, one answer for each write.
class Server final : public TVkVio {
public:
    explicit Server(std::vector<std::string> answers) : answers_(std::move(answers)) {}

    void Connect() override {}
    std::size_t ReadNoWait(std::span<std::byte> to) override {
        const auto count = std::min(to.size(), arrived_.size());
        std::copy_n(AsBytes(arrived_).begin(), count, to.begin());
        arrived_.erase(0, count);
        return count;
    }
    std::size_t WriteNoWait(std::span<const std::byte> from) override {
        if (next_ < answers_.size()) arrived_ += answers_[next_++];
        return from.size();
    }
    bool WaitForData(int) override { return !arrived_.empty(); }

private:
    const std::vector<std::string> answers_;
    std::size_t next_ = 0;
    std::string arrived_;
};

void Connect(TPgSQLConnection& connection, std::vector<std::string> answers) {
    using namespace std::string_literals;
    answers.insert(answers.begin(), Message('R', Number(0)) +
                                        Message('S',
                                                "server_version\0"
                                                "15.1\0"s) +
                                        Message('S', "client_encoding\0UTF8\0"s) + Message('K', Number(1) + Number(2)) + Ready);
    connection.Settings.HttpOptions.Enabled = true;
    connection.Handlers.HttpTunnel = [answers](const TransportPlan&) { return std::make_unique<Server>(answers); };
    connection.Connect();
}

TEST(HostileServer, SendsCopyDataThatItHasNotAnnounced) {
    TPgSQLConnection connection;
    Connect(connection, {Columns(1) + Message('d', "data") + Message('C', std::string("SELECT 0", 9)) + Ready});
    TPgSQLRecordSet rows(connection);
    rows.GetCommand().SetSQL("SELECT 1; SELECT 2");
    EXPECT_THROW(rows.Execute(), EPgError);
}

// The next piece would begin behind the content, and tell the server what else is in memory.
TEST(HostileServer, HasWrittenMoreThanItWasGiven) {
    const auto value = [](const std::string& text) { return Number(static_cast<std::int32_t>(text.size())) + text; };
    TPgSQLConnection connection;
    Connect(connection, {Columns(2) + Message('D', std::string("\0\2", 2) + value("lowrite") + value("955")) +
                             Message('C', std::string("SELECT 1", 9)) + Ready,
                         Message('V', value(Number(1000))) + Ready});
    TPgSQLLargeObjectsAPI api(connection.GetProtocol());
    EXPECT_THROW(api.LOWrite(0, AsBytes("some text")), EPgError);
}

}  // namespace
