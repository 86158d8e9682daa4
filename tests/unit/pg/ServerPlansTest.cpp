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
        const auto use = plans_.Choose(plan, textSize_, {disturbances_, transactions_, isInTransaction_, now_});
        const bool isKept = std::ranges::find(server_, use.Name) != server_.end();
        EXPECT_EQ(use.IsParsed, !use.Name.empty() && isKept);
        if (!use.Name.empty() && !isKept) server_.push_back(use.Name);
        isInTransaction_ |= !autocommit_;
        now_ += time;
        EndRun(plan, time);
        return use.Name.empty() ? '-' : use.IsParsed ? '=' : '+';
    }
    std::string Run(std::string_view statements) {
        std::string result;
        for (const char statement : statements) result += Run(statement);
        return result;
    }
    void EndRun(StatementPlan& plan, std::chrono::microseconds time) {
        disturbances_ += !plans_.HasRun(plan, time);
        transactions_ += !isInTransaction_;
    }
    void RunBatch(char statement) { EndRun(statements_[statement], 0us); }
    void RunOther() { ++disturbances_; }
    void Commit() {
        isInTransaction_ = false;
        ++transactions_;
    }

    std::size_t textSize_ = 1000;
    bool canKeep_ = true;
    int names_ = 0;
    bool autocommit_ = true, isInTransaction_ = false;
    std::vector<std::string> server_;
    ServerPlans::Clock::time_point now_{1h};
    std::uint64_t disturbances_ = 7, transactions_ = 7;
    std::map<char, StatementPlan> statements_;
    ServerPlans plans_{[this] { return canKeep_ ? "plan" + std::to_string(++names_) : ""; },
                       [this](const std::string& name) { std::erase(server_, name); }};
};

TEST_F(ServerPlansTest, HabitsHavePlansAsLongAsTheCalm) {
    EXPECT_EQ(Run("aaaaaaaa"), "-----+==");
    EXPECT_EQ(Run("bbabab"), "------") << "until b is a habit, too, it ends the calm each time";
    EXPECT_EQ(Run("ababab"), "--++==");
    EXPECT_EQ(server_.size(), 2u);
    Commit();
    EXPECT_EQ(Run("ab"), "==");
    RunOther();
    EXPECT_EQ(Run("ababab"), "--++==");
    EXPECT_EQ(server_.size(), 2u) << "the server has forgotten the others";
    now_ += ServerPlans::MaxCalm;
    EXPECT_EQ(Run("ababb"), "--++=");
}

TEST_F(ServerPlansTest, ABatchDoesNotRevivePlans) {
    Run("aaaaaabbbbb");
    RunOther();
    Run("b");
    RunBatch('a');
    EXPECT_EQ(Run("aaa"), "-+=");
}

TEST_F(ServerPlansTest, InATransactionOnlyWhatHasRunThereHasAPlan) {
    Run("aaaabbbbabab");
    autocommit_ = false;
    EXPECT_EQ(Run("a"), "=") << "as the first statement, with the BEGIN";
    RunBatch('b');
    EXPECT_EQ(Run("babab"), "-=+==") << "the batch may have had another table than the plan";
    RunOther();
    EXPECT_EQ(Run("babab"), "--++=");
    Commit();
    EXPECT_EQ(Run("aabb"), "-+-+") << "that calm has begun inside the transaction";
    Commit();
    EXPECT_EQ(Run("aabb"), "==-+");
}

TEST_F(ServerPlansTest, WhatTakesLongNeedsNone) {
    Run("aaaaaa");
    EXPECT_EQ(Run('a', 1s), '=') << "this may be a hiccup of the machine";
    EXPECT_EQ(Run("aaa"), "-+=");
    EXPECT_EQ(Run('a', 3ms), '=');
    EXPECT_EQ(Run('a', 3ms), '=');
    for (int i = 0; i < 1000; ++i) ASSERT_EQ(Run('a'), '-');
    EXPECT_EQ(Run("aa"), "+=");

    for (int i = 0; i < 10; ++i) EXPECT_EQ(Run('f', 3ms), '-') << "of a server far away";
}

TEST_F(ServerPlansTest, ShortTextsNeedNoneAtFirst) {
    textSize_ = 100;
    EXPECT_EQ(Run("aaaaaaaaaaaa"), "----------+=");
    textSize_ = 1;
    EXPECT_EQ(Run("bbbbb"), "-----");
}

TEST_F(ServerPlansTest, TheServerKeepsNotTooMany) {
    for (int round = 0; round < 10; ++round) {
        for (char statement = 'A'; statement < 'A' + 60; ++statement) Run(std::string(2, statement));
    }
    EXPECT_LE(server_.size(), 100u);
    canKeep_ = false;
    RunOther();
    EXPECT_EQ(Run("AAAA"), "----");
}

}  // namespace
