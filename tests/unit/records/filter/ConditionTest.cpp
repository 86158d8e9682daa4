/*
 * Runs filter and constraint texts against five records in memory and checks which records are
 * left or which message comes back. Filters go through Orders::Ids, which sets the text, walks the
 * set from its start and joins the ids it meets, so an expected value is either digits such as
 * "125" or an error message. Each id has one digit, which keeps that string unambiguous.
 * Constraints are parsed against the same fields and then run when a field is written or for a
 * record as a whole.
 */
#include "records/filter/Condition.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

#include "records/memory/MemData.h"
#include "runtime/Error.h"

namespace {

// Orders of a small shop. Fields that are not given are null.
class Orders final : public TMemData {
public:
    // Open() must come first, as Add() writes through the fields that InternalOpen creates. The
    // values follow the order of those fields; Key gets none and stays null. Record 4 has only its
    // Id and record 5 an empty name, so that null and empty text can be told apart.
    Orders() {
        Open();
        Add({std::int64_t{1}, "Ann", 2.5, "2021-03-04", true, "100%"});
        Add({std::int64_t{2}, "abc", -4.0, "2022-12-31", false, "a_c"});
        Add({std::int64_t{3}, "Étienne", 0.0, "2021-03-05", {}, "It's"});
        Add({std::int64_t{4}, {}, {}, {}, {}, {}});
        Add({std::int64_t{5}, "", 1e3, "2021-03-04 12:30:00", true, "abc"});
    }

    std::string Ids(std::string_view filter, TFilterOptions options = {}) {
        try {
            SetFilterText(filter, options);
        } catch (const Exception& error) {
            return error.what();
        }
        std::string ids;
        SetToBegin();
        while (const auto* record = GetNextRecord()) ids += GetFieldAsVariant(Fields()[0], *record).ToText();
        return ids;
    }

private:
    void InternalOpen() override {
        const std::pair<const char*, TDataType> fields[] = {{"Id", dtInt64},      {"Name", dtString},     {"Amount", dtFloat},
                                                            {"Date", dtDateTime}, {"Is Paid", dtBoolean}, {"Note", dtWideMemo},
                                                            {"Key", dtGuid}};
        for (const auto& [name, type] : fields) {
            auto& field = storage_->Fields.Add(std::make_unique<TFieldDesc>());
            field.Name = name;
            field.DataType = type;
        }
    }
    void Add(const std::vector<Variant>& values) {
        RecBuf record = InitRecord();
        for (int i = 0; i < std::ssize(values); ++i) PutFieldAsVariant(Fields()[i], record, values[i]);
        AppendRecord(record);
    }
};

TEST(ConditionTest, Filters) {
    Orders orders;
    // AND binds tighter than OR, so the second filter leaves only 1. Subtraction groups from the
    // left: Id - 1 - 1 = 0 finds 2. Without ExactMatch, = and IN take % and _ as wildcards unless
    // a backslash precedes them, and an empty text counts as null, hence 45 for Name IS NULL. Null
    // meets <> 'abc', but neither > nor <=. Dividing by zero is no error: only the positive
    // amounts exceed 5 then. Date < GETDATE needs a clock that is later than each Date above.
    const std::pair<const char*, const char*> cases[] = {
        {" ", "12345"},
        {"Id = 1 OR Id = 2 AND Id = 3", "1"},
        {"UPPER(TRIM(LOWER(Name))) = 'FALSE'", ""},
        {"[Old//New] = 1", "Field Old//New not found"},
        {"(Id = 1 OR Id = 2) and not Id = 1", "2"},
        {"Id + 2 * 2 > 7", "45"},
        {"Id - 1 - 1 = 0", "2"},
        {"Id = -+(-3)", "3"},
        {"Id BETWEEN 2 AND 4", "234"},
        {"Id NOT BETWEEN 2 AND 4", "15"},
        {"Id IN (1, 2.0 '5')", "125"},
        {"Amount IN (-4, 2.5)", "12"},
        {"Id NOT IN (1, 2)", "345"},
        {"Amount > 2", "15"},
        {"Amount <= 2", "23"},
        {"Amount / 0 > 5", "15"},
        {"Name = 'A%'", "1"},
        {"Name IN ('a%', 'Ann')", "12"},
        {"Name LIKE '_tienne'", "3"},
        {"Name LIKE '%n%'", "13"},
        {"Amount + 0.1 + 0.2 LIKE '1000.3'", "5"},  // nearly
        {"Name > 'abc'", "3"},
        {"Name IS NULL", "45"},
        {"Name IS NOT NULL", "123"},
        {"Name <> 'abc'", "1345"},
        {"UPPER(LOWER(Name)) = 'ANN'", "1"},
        {"SUBSTRING(Name, 2) = 'tienne'", "3"},
        {"SUBSTR(Name; 0; 2) = 'Ét'", "3"},
        {"TRIM(' a ') = 'a' AND TRIMLEFT(' a ') = 'a ' AND TRIMRIGHT(' a ') = ' a'", "12345"},
        {"Date = '2021-03-04'", "1"},
        {"Date > '2021-03-04'", "235"},
        {"YEAR((Date)) = 2021", "135"},
        {"HOUR(Date) * 100 + MINUTE(Date) = 1230", "5"},
        {"DATE(Date) = '2021-03-04'", "15"},
        {"Date < GETDATE", "1235"},
        {"[Is Paid] = TRUE", "15"},
        {"[Is Paid]", "15"},
        {"NOT [Is Paid]", "234"},
        {"(Id = 1) = TRUE", ""},
        {"Note = '100\\%'", "1"},
        {"Note = 'a\\_c'", "2"},
        {"Note LIKE 'a_c'", "25"},
        {"Note = 'It''s'", "3"},
        {"Note IN ('It''s')", "3"},
    };
    for (const auto& [filter, expected] : cases) {
        EXPECT_EQ(orders.Ids(filter), expected) << filter;
    }
    // With ExactMatch the percent sign is an ordinary character, and the empty name of record 5 is
    // not null.
    EXPECT_EQ(orders.Ids("Name = 'A%'", {.ExactMatch = true}), "");
    EXPECT_EQ(orders.Ids("Name IS NULL", {.ExactMatch = true}), "4");
    EXPECT_EQ(orders.Ids("Name = 'ÉTIENNE' OR Name IN ('ANN')", {.IgnoreCase = true}), "13");
    EXPECT_EQ(orders.Ids("LOWER(Name) = 'abc'", {.IgnoreCase = true}), "");
}

TEST(ConditionTest, TakesValuesAsTheyAreWritten) {
    Orders orders;
    orders.SetRecordNo(4);
    RecBuf record = orders.GetRecord();
    orders.PutFieldAsVariant(orders.Fields().FieldByName("Note"), record, "07");
    orders.PutFieldAsVariant(orders.Fields().FieldByName("Key"), record, "{abcdef00-0000-0000-0000-000000000000}");
    orders.UpdateRecord(record);
    // By default 7 does not find the Note 07, as the two are written differently. With ExactMatch
    // they are equal.
    EXPECT_EQ(orders.Ids("Note = 7"), "");
    EXPECT_EQ(orders.Ids("Note = 7", {.ExactMatch = true}), "4");
    EXPECT_EQ(orders.Ids("Key = 'ABCDEF00-0000-0000-0000-000000000000'"), "4");
    EXPECT_EQ(orders.Ids("UPPER(Key) LIKE '{ABC%' AND SUBSTRING(Key, 1, 4) = '{abc'"), "4");
    // As doubles the first two numbers would be the same, since neighbours of that size lie 2
    // apart. A condition without fields holds for all records or for none.
    EXPECT_EQ(orders.Ids("12345678901234567.1 < 12345678901234567.2 AND 0.30000000000000004 > 0.3"), "12345");
}

// A long list is looked up. It holds where one of its items does alone.
TEST(ConditionTest, FindsValuesInLongLists) {
    Orders orders;
    const std::vector<std::string> items = {"1",          "'2'",    "3.0",       "'5e0'",    "0",     "-4",    "'2.5'",
                                            "1000",       "'abc'",  "'ABC'",     "'a%'",     "'_bc'", "'ann'", "'100\\%'",
                                            "'a_c'",      "''",     "'It''s'",   "'nan'",    "'3.5'", "-3",    "'2021-03-04'",
                                            "'infinity'", "'0:00'", "'Étienne'", "'ÉTIENNE'"};
    std::mt19937 random(1);
    for (const std::string field : {"Id", "Name", "Amount", "Date", "Note", "UPPER(Name)", "Amount + 1"}) {
        for (int round = 0; round < 100; ++round) {
            // Goes through all four pairs of options: rounds 0 and 2 ignore case, rounds 0 and 1
            // match exactly, and round 4 starts over.
            const TFilterOptions options{.IgnoreCase = round % 2 == 0, .ExactMatch = round % 4 < 2};
            std::set<char> expected;
            std::string list;
            for (int i = 0; i < 10; ++i) {
                const auto& item = items[random() % items.size()];
                const auto alone = orders.Ids(field + " IN (" + item + ")", options);
                if (alone.find_first_not_of("12345") != alone.npos) continue;  // dates take no other texts
                // Blanks are enough between items. At least one of the ten draws has to be left,
                // because an empty list is refused.
                list += item + " ";
                expected.insert(alone.begin(), alone.end());
            }
            EXPECT_EQ(orders.Ids(field + " IN (" + list + ")", options), std::string(expected.begin(), expected.end()))
                << field << " IN " << list << round;
        }
    }
}

TEST(ConditionTest, RefusesOtherTexts) {
    Orders orders;
    // IN needs brackets with at least one item, the bounds of BETWEEN cannot be fields, functions
    // check how many arguments they get, and comments are not part of the language.
    for (const char* filter : {"Id = 1 = 1", "Id =", "(Id = 1", "Id = 1)", "Id IN ()", "Id IN 1", "Id NOT BETWEEN Id AND 5",
                               "Id BETWEEN 1 AND Id", "-'a'", "--1", "YEAR(1) = 1", "YEAR(Date", "SUBSTRING(Name) = 'a'",
                               "UPPER(Name, 1) = 'A'", "Id = 1 /* one */", "Id = 1 // one", "HOUR = 1", "Id IS 1", "AND"}) {
        EXPECT_EQ(orders.Ids(filter), "Illegal filter expression") << filter;
    }
    // A percent sign in a name has to reach the message unchanged.
    EXPECT_EQ(orders.Ids("[50%s] = 1"), "Field 50%s not found");
    EXPECT_EQ(orders.Ids("Id.Name = 1"), "Field Id.Name not found");
}

TEST(ConditionTest, LivesWithLongTexts) {
    Orders orders;
    const auto repeat = [](std::string_view text, int count) {
        std::string result;
        while (count-- > 0) result += text;
        return result;
    };
    // A flat chain of 20,000 alternatives and 400 nested brackets still pass. The texts below go
    // beyond the limits and get the usual message.
    EXPECT_EQ(orders.Ids(repeat("Id = 7 OR ", 20'000) + "Id = 2"), "2");
    EXPECT_EQ(orders.Ids(repeat("(", 400) + "Id = 2" + repeat(")", 400)), "2");
    // The seventh text has 400 nested brackets, which alone would pass, but each level adds 400
    // numbers, 160,000 in all. The last one has 40 levels, each with two brackets, a NOT and a
    // BETWEEN.
    for (const std::string& text : {repeat("(", 20'000), repeat("NOT ", 20'000), repeat("UPPER(", 20'000),
                                    repeat("1 + ", 20'000) + "1 = 1", repeat("1 * ", 20'000) + "1 = 1", repeat("+", 20'000),
                                    repeat("(", 400) + "1" + repeat(repeat(" + 1", 400) + ")", 400) + " = 1",
                                    repeat("(NOT (", 40) + "1" + repeat(" BETWEEN 0 AND 1))", 40)}) {
        EXPECT_EQ(orders.Ids(text), "Illegal filter expression") << text.substr(0, 10);
    }
    // A careless search would take ages.
    EXPECT_FALSE(MatchLike(std::string(5000, 'a'), repeat("%a", 100) + "b"));
}

TEST(ConditionTest, ConstrainsFields) {
    Orders orders;
    auto& amount = orders.Fields()[2];
    // Parses before it installs, so a text that cannot be parsed leaves the former constraint on
    // the field. Writing the value then runs the constraint, whose own message comes back when it
    // does not hold.
    const auto put = [&](const char* constraint, Variant value) -> std::string {
        const auto condition = std::make_shared<TFieldConstraint>(constraint, "Out of range", amount);
        RecBuf record = orders.InitRecord();
        try {
            condition->Parse(orders.Fields());
            amount.Constraint = condition;
            orders.PutFieldAsVariant(amount, record, value);
        } catch (const Exception& error) {
            return error.what();
        }
        return orders.GetFieldAsVariant(amount, record).ToText();
    };
    // X, in either case, is the value to be written: 98 + 1 is below 100, 99 + 1 is not.
    EXPECT_EQ(put("X >= 0 AND x + 1 < 100", 98.0), "98");
    EXPECT_EQ(put("X >= 0 AND x + 1 < 100", 99.0), "Out of range");
    EXPECT_EQ(put("Amount > 0", std::int32_t{-1}), "Out of range");
    EXPECT_EQ(put("Id > Amount", 5.0), "5");  // a matter of the whole record
    EXPECT_EQ(put("X > 0 AND Y > 0", 5.0), "Field Y not found");
    EXPECT_EQ(put("X >", 5.0), "Illegal constraint expression");
    amount.Constraint.reset();

    TConstraint whole("Id < 3 OR Amount IS NULL", "Too large");
    whole.Parse(orders.Fields());
    // Without a filter, record numbers equal ids. Record 2 passes by its Id; record 3 has the
    // amount 0, which is not null, and fails both parts.
    orders.SetFilterText("");
    orders.SetRecordNo(2);
    EXPECT_NO_THROW(whole.Check(orders, *orders.GetCurrentItem()));
    orders.SetRecordNo(3);
    EXPECT_THROW(whole.Check(orders, *orders.GetCurrentItem()), Exception);
}

}  // namespace
