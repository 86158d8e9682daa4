/*
 * Checks how rules and converters are chosen for database types. The first two tests feed
 * TVkMapRules from a small fixed type table: which rules AddRule refuses and with what message,
 * then which stored rule a lookup by name or by type returns. The other two use TConverterManager,
 * where fetch converters are matched by range in the order they were added and on-demand
 * converters can be cloned for another type. No rule list or manager is shared between tests.
 */
#include "data/convert/MapRules.h"

#include <gtest/gtest.h>

#include "data/convert/ConverterManager.h"

namespace {

// The two flags tell whether a rule may limit length and scale: 511 accepts neither, 507 a length,
// 513 both.
constexpr TDBTypeInfo types[] = {{511, "Integer"}, {507, "Character", true}, {513, "Numeric", true, true}};
constexpr TDBTypeInfos typeInfos{types};

// An empty result means the rule was accepted. The rule list is a temporary, so one case can't
// affect the next.
std::string AddAndTell(const TVkMapRule& rule) {
    try {
        TVkMapRules(typeInfos).AddRule(rule);
        return "";
    } catch (const EInvalidDBTypeMapping& error) {
        return error.what();
    }
}

// Length is judged before scale: {1, 2, 3, 4} on 511 breaks both limits, yet the length message is
// expected.
TEST(MapRules, RefusesWhatNoColumnCanFulfil) {
    const struct {
        TVkMapRule Rule;
        const char* Error;
    } cases[] = {
        {{}, "Database type is not defined"},
        {{.FieldName = "a"}, ""},
        {{.DBType = 999}, "Unsupported database type: 999"},
        {{.FieldName = "a", .DBType = 999}, "Unsupported database type: 999"},
        {{.DBType = 511, .Range = {.LengthMin = 10}}, "Length can't be specified for the \"Integer\" database type"},
        {{.DBType = 511, .Range = {.ScaleMax = 2}}, "Scale can't be specified for the \"Integer\" database type"},
        {{.DBType = 511, .Range = {1, 2, 3, 4}}, "Length can't be specified for the \"Integer\" database type"},
        {{.DBType = 507, .Range = {.LengthMin = 1, .ScaleMin = 1}},
         "Scale can't be specified for the \"Character\" database type"},
        {{.DBType = 513, .Range = {1, 2, 3, 4}}, ""},
    };
    for (const auto& [rule, error] : cases) EXPECT_EQ(AddAndTell(rule), error);

    TVkMapRules lenient(typeInfos);
    lenient.IgnoreInvalidRules = true;
    EXPECT_EQ(lenient.AddRule({.DBType = 999}), nullptr);
    EXPECT_EQ(lenient.Count(), 0u);
}

TEST(MapRules, FindsTheFirstRuleThatFitsAColumn) {
    TVkMapRules rules(typeInfos);
    rules.AddRule({.FieldName = "Price", .DBType = 513, .Range = {.LengthMin = 1, .LengthMax = 10}, .FieldType = dtFloat});
    rules.AddRule({.FieldName = "price", .FieldType = dtString});
    rules.AddRule({.DBType = 511, .FieldType = dtInt64});
    // Index 0 puts this rule ahead of the dtInt64 one, so the lookup for 511 below gives dtString.
    rules.AddRule({.DBType = 511, .FieldType = dtString}, 0);

    const auto byName = [&](int type, int length) {
        const auto* rule = rules.GetRuleByFieldName("PRICE", type, length, -1);
        return rule ? rule->FieldType : dtUnknown;
    };
    EXPECT_EQ(byName(513, 5), dtFloat);
    // 20 is above LengthMax 10, so the search goes on to the second rule, which has neither type
    // nor range.
    EXPECT_EQ(byName(513, 20), dtString);
    EXPECT_EQ(byName(513, -1), dtFloat);  // an unknown length fits
    EXPECT_EQ(byName(507, 5), dtString);
    EXPECT_EQ(rules.GetRuleByFieldName("other", 511, -1, -1), nullptr);

    EXPECT_EQ(rules.GetRuleByDBType(511, -1, -1)->FieldType, dtString);
    EXPECT_EQ(rules.GetRuleByDBType(513, 10, 0)->FieldType, dtFloat);  // its name does not matter here
    EXPECT_EQ(rules.GetRuleByDBType(513, 11, 0), nullptr);
}

TConvertStatus Nothing(TValueConvertInfo&) { return TConvertStatus::csSuccess; }

TEST(ConverterManager, ChoosesFetchConvertersByRangeInTheirOrder) {
    TConverterManager manager;
    manager.AddFetchConverter({508, {0, 0}, dtString, dtMemo});
    manager.AddFetchConverter({508, {}, dtString, dtString});
    manager.AddFetchConverter({513, {1, 4}, dtInt64, dtInt16});
    manager.AddFetchConverter({513, {5, 9}, dtInt64, dtInt32});
    // The internal type doesn't make a converter distinct: 508 with an empty range and dtString is
    // already taken.
    EXPECT_THROW(manager.AddFetchConverter({508, {}, dtString, dtMemo}), EDataTypeMappingError);

    EXPECT_EQ(manager.GetFetchConverter(508, 0, -1, dtString)->InternalDataType, dtMemo);
    EXPECT_EQ(manager.GetFetchConverter(508, 1, -1, dtString)->InternalDataType, dtString);
    EXPECT_EQ(manager.GetFetchConverter(513, 5, 0, dtInt64)->InternalDataType, dtInt32);
    // An unknown length fits both ranges, so the converter added first wins.
    EXPECT_EQ(manager.GetFetchConverter(513, -1, 0, dtInt64)->InternalDataType, dtInt16);
    EXPECT_EQ(manager.GetFetchConverter(513, 10, 0, dtInt64), nullptr);
    EXPECT_EQ(manager.GetFetchConverter(513, 5, 0, dtInt32), nullptr);
}

TEST(ConverterManager, ClonesTheConvertersOfAType) {
    constexpr TDataType own{60};
    TConverterManager manager;
    // The manager is new, so this pair can only be refused because the constructor has already
    // registered it.
    EXPECT_THROW(manager.AddOnDemandConverter({dtBCD, dtString, Nothing, Nothing}), EDataTypeMappingError);

    manager.CloneOnDemandConverters(dtBCD, own);
    EXPECT_TRUE(manager.GetOnDemandConverter(own, dtBCD));
    EXPECT_TRUE(manager.GetOnDemandConverter(own, dtString));
    EXPECT_TRUE(manager.GetOnDemandConverter(dtString, own));
    // Cloning is one-sided for the cloned type itself: own converts to dtBCD, but not back and not
    // to itself.
    EXPECT_FALSE(manager.GetOnDemandConverter(dtBCD, own));
    EXPECT_FALSE(manager.GetOnDemandConverter(own, own));
    EXPECT_FALSE(manager.GetOnDemandConverter(own, dtDate));

    manager.CloneOnDemandConverterWithSource(dtString, dtDate, own);
    manager.CloneOnDemandConverterWithDest(dtDate, dtString, own);
    // Cloning a pair that has no converter is no error; it just adds nothing, as the null for
    // dtTime shows.
    manager.CloneOnDemandConverterWithDest(dtTime, dtInt32, own);
    EXPECT_TRUE(manager.GetOnDemandConverter(own, dtDate));
    EXPECT_TRUE(manager.GetOnDemandConverter(dtDate, own));
    EXPECT_EQ(manager.GetOnDemandConverter(dtTime, own), nullptr);
    manager.ClearOnDemandConverters();
    EXPECT_EQ(manager.GetOnDemandConverter(dtInt32, dtString), nullptr);
}

}  // namespace
