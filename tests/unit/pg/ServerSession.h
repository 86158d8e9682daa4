/*
 * Gives tests a real server to talk to, chosen by environment variables, and skips them where
 * PGHOST is unset or empty. Connect builds a new protocol session from Plan and Login on each
 * call, and QueryValue reads a single value through such a session. WaitForSleep opens a second
 * session to watch the first.
 */
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <string>
#include <thread>

#include "net/Transport.h"
#include "pg/protocol/Protocol.h"
#include "pg/protocol/Request.h"
#include "pg/protocol/TextQuery.h"
#include "unit/runtime/Patience.h"

// The fallback serves only an unset variable; one that is set to nothing yields an empty text.
inline std::string ReadEnvironment(const char* name, const char* otherwise = "") {
    const char* value = std::getenv(name);
    return value ? value : otherwise;
}

// The value of a parameter, as a Bind message has it.
inline void AppendValue(ByteBuffer& out, std::string_view value) {
    // The length counts bytes, not characters: "é" in UTF-8 has 2. NULL, which the protocol marks
    // with -1, cannot be written this way.
    out.AppendBE<std::int32_t>(static_cast<std::int32_t>(value.size()));
    out.Append(value);
}

// Tests that need a server find it through PGHOST, PGPORT, PGUSER, PGPASSWORD and PGDATABASE.
class ServerTest : public testing::Test {
protected:
    void SetUp() override {
        // Skipping leaves only this function, so an overriding SetUp must ask IsSkipped before it
        // goes on.
        if (ReadEnvironment("PGHOST").empty()) GTEST_SKIP() << "PGHOST is not set";
    }

    static std::shared_ptr<TransportPlan> Plan() {
        auto plan = std::make_shared<TransportPlan>();
        plan->Host = ReadEnvironment("PGHOST");
        plan->Port = std::stoi(ReadEnvironment("PGPORT", "5432"));
        plan->Timeout = 20;
        return plan;
    }

    static PgSettings Login() {
        PgSettings login;
        login.Username = ReadEnvironment("PGUSER", "postgres");
        login.Password = ReadEnvironment("PGPASSWORD");
        login.Database = ReadEnvironment("PGDATABASE", "postgres");
        login.ApplicationName = "unit tests";
        return login;
    }

    static std::unique_ptr<TPgSQLProtocol> Connect() {
        auto protocol = std::make_unique<TPgSQLProtocol>();
        protocol->Connect(Plan(), Login());
        return protocol;
    }

    static std::string QueryValue(TPgSQLProtocol& protocol, std::string_view sql) {
        const auto result = QueryText(protocol, sql);
        return result.RowCount() == 0 ? "(no row)" : result.GetValue(0, 0);
    }

    // Until pg_sleep runs in the session with this process, so that there is something to end.
    static void WaitForSleep(int process) {
        // The watched session is busy with its statement and cannot answer the question itself.
        const auto witness = Connect();
        const auto question = "SELECT wait_event FROM pg_stat_activity WHERE pid = " + std::to_string(process);
        const auto start = std::chrono::steady_clock::now();
        // When Patience runs out this ends without a failure, so the caller's own checks have to
        // notice.
        while (QueryValue(*witness, question) != "PgSleep" && std::chrono::steady_clock::now() - start < Patience)
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
};
