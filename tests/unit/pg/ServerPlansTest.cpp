/*
 * Checks when a statement gets a prepared plan on the server, which a list of names stands in for.
 * Run asks Choose for a plan before the statement and reports the time to HasRun after it, and
 * this pair of calls drives the counting. The counters of changes and transactions are moved by
 * the fixture and the tests, so plans can age and transactions can end without a connection.
 */
#include "pg/session/ServerPlans.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>

namespace {

using namespace std::chrono_literals;

// A session whose statements have names of one letter. Each step answers what became of the plan: - none, + made, = used.
class ServerPlansTest : public testing::Test {
protected:
    char Run(char statement, std::chrono::microseconds time = 100us) {
        auto& plan = statements_[statement];
        const auto use = plans_.Choose(plan, changes_, transactions_, isInTransaction_);
        const bool isKept = std::ranges::find(server_, use.Name) != server_.end();
        // A plan may pass for parsed only while the server's list holds its name; a name not yet
        // there is added, as a Parse would do.
        EXPECT_EQ(use.IsParsed, !use.Name.empty() && isKept);
        if (!use.Name.empty() && !isKept) server_.push_back(use.Name);
        plan.HasRun(time);
        isInTransaction_ |= !autocommit_;
        // With autocommit each statement is a transaction of its own; without it the counter moves
        // only in Commit.
        transactions_ += autocommit_;
        return use.Name.empty() ? '-' : use.IsParsed ? '=' : '+';
    }
    std::string Run(std::string_view statements) {
        std::string result;
        for (const char statement : statements) result += Run(statement);
        return result;
    }
    void Commit() {
        isInTransaction_ = false;
        ++transactions_;
    }

    bool canKeep_ = true;
    int names_ = 0;
    bool autocommit_ = true, isInTransaction_ = false;
    std::vector<std::string> server_;
    std::uint64_t changes_ = 7, transactions_ = 7;
    std::map<char, StatementPlan> statements_;
    // Declared last and so destroyed first, because its callbacks use the members above. An empty
    // name means that no plan can be kept.
    ServerPlans plans_{[this] { return canKeep_ ? "plan" + std::to_string(++names_) : ""; },
                       [this](const std::string& name) { std::erase(server_, name); }};
};

TEST_F(ServerPlansTest, FromTheFifthRunOnUntilSomethingChanges) {
    EXPECT_EQ(Run("aaaaaaa"), "----+==");
    EXPECT_EQ(Run("bbabbbb"), "--=--+=");
    // Runs reported with true do not count towards the five, so c still goes four times without a
    // plan.
    for (int i = 0; i < 5; ++i) statements_['c'].HasRun(100us, true);
    EXPECT_EQ(Run("ccccc"), "----+");
    ++changes_;
    // Both have earned their plans, so these are made again at once, without another four runs.
    EXPECT_EQ(Run("abab"), "++==");
    EXPECT_EQ(server_.size(), 2u) << "the third one has ended";
}

TEST_F(ServerPlansTest, InATransactionOnlyWhatHasRunThereHasAPlan) {
    Run("aaaaaabbbb");
    autocommit_ = false;
    EXPECT_EQ(Run("a"), "=") << "as the first statement, with the BEGIN";
    // This is the fifth run of b, but its first in this transaction, so the plan waits for the
    // next one.
    EXPECT_EQ(Run("abab"), "=-=+");
    Commit();
    // Although b has a plan by now, its first run in the new transaction goes without.
    EXPECT_EQ(Run("abab"), "=-==");
}

TEST_F(ServerPlansTest, WhatTakesLongNeedsNone) {
    Run("aaaaaa");
    EXPECT_EQ(Run('a', 1s), '=') << "this may be a hiccup of the machine";
    EXPECT_EQ(Run("aaaaaaaa"), "========");
    EXPECT_EQ(Run('a', 3ms), '=');
    EXPECT_EQ(Run('a', 3ms), '=');
    // Two slow runs in a row bring a pause of 1000 runs, which StartAnew does not shorten. Then
    // the count to five begins again, so 1000 + 4 runs go without a plan.
    for (int i = 0; i < 1000; ++i) {
        if (i == 500) statements_['a'].StartAnew();
        ASSERT_EQ(Run('a'), '-');
    }
    EXPECT_EQ(Run("aaaaa"), "----+");
    statements_['a'].HasRun(10ms, true);
    // The pause is ten times as long now, 10000 + 4 runs.
    EXPECT_EQ(Run(std::string(10005, 'a')), std::string(10004, '-') + '=') << "for a time limit has ended it, and soon again";
    statements_['a'].StartAnew();
    Run("aaaa");
    statements_['a'].HasRun(10ms, true);
    EXPECT_EQ(Run(std::string(1005, 'a')), std::string(1004, '-') + '+') << "for a SET lies between";
    EXPECT_EQ(Run('b', 3ms), '-') << "as the first one of a new session";
    EXPECT_EQ(Run("bbb"), "---");
    EXPECT_EQ(Run('b', 3ms), '+');
    EXPECT_EQ(Run("b"), "=");
    for (int i = 0; i < 10; ++i) EXPECT_EQ(Run('f', 3ms), '-') << "of a server far away";
}

TEST_F(ServerPlansTest, TheServerKeepsNotTooMany) {
    for (int round = 0; round < 10; ++round) {
        for (int statement = -128; statement < 128; ++statement) Run(static_cast<char>(statement));
    }
    EXPECT_LE(server_.size(), 100u);
    canKeep_ = false;
    // Makes the earlier plans stale, so that a new name is needed and the empty one is what comes.
    ++changes_;
    EXPECT_EQ(Run("AAAA"), "----");
}

}  // namespace
