/*
 * Selects one value for each listed type through a statement and compares the text that the driver
 * makes of it with a fixed expectation, in which a null shows as a dash and a semicolon ends the
 * row.
 */
#include "unit/pg/StatementSession.h"

namespace {

class RecordSetTest : public StatementTest {};

TEST_F(RecordSetTest, ReadsEveryBuiltInType) {
    // Written by the server, read by the driver, and compared with the server's own text.
    const std::pair<const char*, const char*> cases[] = {
        {"(-32768)::int2", "-32768"},
        {"2147483647::int4", "2147483647"},
        {"(-9223372036854775808)::int8", "-9223372036854775808"},
        {"1.1::float4", "1.1"},
        {"0.1::float8", "0.1"},
        {"true", "True"},
        {"12.34::money", "12.34"},
        {"'é€😀'::text", "é€😀"},
        {"'ab'::varchar(5)", "ab"},
        {"'ab'::char(5)", "ab"},
        {"'{\"a\": 1}'::jsonb", "{\"a\": 1}"},
        {"'a'::\"char\"", "a"},
        {"'00112233-4455-6677-8899-aabbccddeeff'::uuid", "{00112233-4455-6677-8899-aabbccddeeff}"},
        {"timestamp '2024-02-29 12:34:56.789012'", "2024-02-29 12:34:56"},
        {"array[1,2]", "{1,2}"},
        {"4294967295::oid", "4294967295"},
        {"null::int", "-"},
    };
    for (const auto& [sql, expected] : cases) {
        EXPECT_EQ(Run("SELECT " + std::string(sql)), std::string(expected) + ";") << sql;
        // The same statement runs a second time, because the driver may by then use what it
        // learned about the result in the first run; both ways must give the same text.
        EXPECT_EQ(Run("SELECT " + std::string(sql)), std::string(expected) + ";") << sql << ", known";
    }
}

}  // namespace
