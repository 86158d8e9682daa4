/*
 * Runs TSmartFetch against a PostgreSQL session and checks that it shows what a plain record set
 * shows, although Open reads only keys and PrefetchedFields and the other fields follow in groups
 * of up to FetchRows records, found by key. The fixture fills two temporary tables, wraps a query
 * with Read() and turns a failed action into text with Failure(). Many tests change the tables
 * between Open and the first look at a field, so that an old or a new value tells when it was
 * read. Towards the end, WholeUse writes a transcript of a long session with a set, and
 * transcripts of plain and smart sets are compared setting by setting.
 */
#include "records/SmartFetch.h"

#include <chrono>
#include <future>
#include <numeric>
#include <random>
#include <set>

#include "records/FieldEncryption.h"
#include "records/memory/RecordView.h"
#include "sql/PgDialect.h"
#include "unit/pg/StatementSession.h"

namespace {

class SmartFetchTest : public StatementTest {
protected:
    void SetUp() override {
        StatementTest::SetUp();
        // A skip in the base SetUp returns only from that function, so it has to be asked for here
        // before SQL is run.
        if (IsSkipped()) return;
        // Temporary tables belong to the session, so this needs one that does not have them yet.
        // The key of books has two columns, and both must be among the selected fields for the key
        // to be found.
        Run("CREATE TEMP TABLE books (id int, part text, title text, price numeric, PRIMARY KEY (id, part)); "
            "CREATE TEMP TABLE shops (shop int PRIMARY KEY, book int, town text)");
        // Row i gets id i / 2, and part is empty for odd i and a quote with a backslash for even
        // i, which a key sent back to the server must survive. An empty part sorts first, so ORDER
        // BY id, part gives i = 1, 3, 2, 5, 4, 7, 6, 9, 8 and so on. The title has i % 40 letters
        // and is null at 40, 80, 120, 160 and 200. The numbers expected below rest on this.
        Run("INSERT INTO books SELECT i / 2, CASE i % 2 WHEN 0 THEN 'a''\\' ELSE '' END, nullif(repeat('t', i % 40), ''), i / "
            "7.0 "
            "FROM generate_series(1, 203) i");
        // Only books 0 to 49 have shops, and a book has two or three of them: book 1 has shops 1,
        // 51 and 101. So book is no unique key here.
        Run("INSERT INTO shops SELECT i, i % 50, 'town ' || i FROM generate_series(1, 120) i");
    }

    // Gives a set that is still closed, so that a test can set its options before Open. The smart
    // fetch takes ownership of the query, which stays reachable through GetQuery().
    TSmartFetch Read(std::string_view sql, const Values& values = {}) {
        auto query = std::make_unique<TPgSQLRecordSet>(connection);
        query->GetCommand().SetSQL(sql);
        SetValues(query->GetCommand(), values);
        return TSmartFetch(std::move(query), PgSQLInfo);
    }

    // Catches only ESmartFetchError. Another exception, such as EPgError, goes on to the test, so
    // errors of the server are expected with EXPECT_THROW instead.
    static std::string Failure(const std::function<void()>& action) {
        try {
            action();
            return "no error";
        } catch (const ESmartFetchError& error) {
            return error.what();
        }
    }
};

TEST_F(SmartFetchTest, GivesTheRowsOfAPlainFetch) {
    // The queries have what makes reading by key hard: an alias, the same column twice, a window
    // function whose value depends on the whole result, a join, a limit, a trailing semicolon or
    // comment, a WITH clause and an empty result.
    const std::pair<const char*, Values> queries[] = {
        {"SELECT * FROM books ORDER BY price DESC", {}},
        {"SELECT price, title AS \"T\", part, id, id AS id, row_number() OVER (ORDER BY title, id) FROM books b WHERE id > :low "
         "ORDER BY id, part",
         {30}},
        {"SELECT * FROM books LEFT JOIN shops ON book = id WHERE title IS NOT NULL AND part = :p ORDER BY shop LIMIT 60 OFFSET "
         "3;",
         {"a'\\"}},
        {"SELECT * FROM books WHERE false", {}},
        {"WITH w AS (SELECT 5 AS low) SELECT shop, upper(town) FROM shops WHERE shop > (SELECT low FROM w) AND town <> $$x$$ -- "
         "all",
         {}},
    };
    // A fixed seed gives the same orders in each run, so a failure can be repeated.
    std::mt19937 random(3);
    for (const auto& [sql, values] : queries) {
        const auto expected = Run(sql, values);
        // One record per group, groups that do not divide the result evenly, and one group that
        // holds it all.
        for (const int fetchRows : {1, 7, 1000}) {
            auto rows = Read(sql, values);
            rows.FetchRows = fetchRows;
            // The second time goes the same way.
            for (int i = 0; i < 2; ++i) {
                rows.Open();
                std::vector<std::string> lines(static_cast<std::size_t>(rows.GetRecordCount()));
                std::vector<int> order(lines.size());
                std::iota(order.begin(), order.end(), 1);
                // Visiting the records in a random order makes groups start anywhere, not just at
                // the beginning. The lines are stored by record number, so the text comes out in
                // the order of the query.
                std::ranges::shuffle(order, random);
                for (const int number : order) {
                    rows.SetRecordNo(number);
                    auto& line = lines[static_cast<std::size_t>(number - 1)];
                    for (const auto& field : rows.Fields()) {
                        const auto value = rows.GetFieldAsVariant(*field, *rows.GetCurrentItem());
                        // Builds the same format that Run returns: commas between fields, a dash
                        // for null and a semicolon after each row.
                        line += (field->FieldNo > 1 ? "," : "") + (value.IsNull() ? "-" : value.ToText());
                    }
                }
                std::string text;
                for (const auto& line : lines) text += line + ";";
                EXPECT_EQ(text, expected) << sql << fetchRows;
                rows.Close();
            }
        }
    }

    // Each Open takes the values and the text that the command has then, also after one that failed.
    auto shops = Read("SELECT town, shop FROM shops WHERE shop = :s", {5});
    auto& command = shops.GetQuery().GetCommand();
    // Reopens before it reads, so the result shows the text and the values that the command has at
    // this moment.
    const auto town = [&] {
        shops.Reopen();
        return shops.GetFieldAsVariant(shops.Fields()[0], *shops.GetNextRecord()).ToText();
    };
    EXPECT_EQ(town(), "town 5");
    command.Params[0].SetValue(std::int64_t{7});
    EXPECT_EQ(town(), "town 7");
    // With the table renamed, Reopen fails on the server. Once the name is back, the same set has
    // to open again with its value 7.
    Run("ALTER TABLE shops RENAME TO closed");
    EXPECT_THROW(shops.Reopen(), EPgError);
    Run("ALTER TABLE closed RENAME TO shops");
    EXPECT_EQ(town(), "town 7");
    // The new text has no parameter and another first column, so neither the old value nor the old
    // fields may linger.
    command.SetSQL("SELECT upper(town), shop FROM shops WHERE shop = 3");
    EXPECT_EQ(town(), "TOWN 3");
}

TEST_F(SmartFetchTest, ReadsOnlyWhatIsAskedFor) {
    auto rows = Read("SELECT * FROM books ORDER BY id, part");
    rows.PrefetchedFields = "title; id";
    rows.FetchRows = 10;
    rows.Open();
    // Both changes come after Open. A title of the old kind was therefore read by Open, and a
    // price of 0 was read later.
    Run("UPDATE books SET title = 'changed', price = 0");
    Run("DELETE FROM books WHERE id = 3");
    const auto value = [&](int number, const char* field) {
        rows.SetRecordNo(number);
        return rows.GetFieldAsVariant(rows.Fields().FieldByName(field), *rows.GetCurrentItem()).ToText();
    };
    // Record 2 is i = 3, as id 1 with the empty part comes before i = 2, so its title has three
    // letters.
    EXPECT_EQ(value(2, "title"), "ttt");  // came with the keys
    // The first look at a price reads the ten records from 2 to 11. Records 6 and 7, the two with
    // id 3, are no longer found and leave the set.
    EXPECT_EQ(value(2, "price"), "0");
    // What was record 8, i = 9 with nine letters, has moved up to number 6.
    EXPECT_EQ(value(6, "title"), "ttttttttt");  // the two in front of it are gone
    EXPECT_EQ(value(8, "price"), "0");
    Run("UPDATE books SET price = 1");
    // The group of records 2 to 11 has lost two, so it now ends at number 9, which still has the
    // price from before the second update. Record 30 lies outside and is read only now.
    EXPECT_EQ(value(9, "price"), "0");  // a neighbour of the first one
    EXPECT_EQ(value(30, "price"), "1");
}

// Only the last group stays in memory, records that are gone are passed over, and what is sorted has the server's order.
TEST_F(SmartFetchTest, FollowsTheServer) {
    Run("CREATE TEMP TABLE tasks (id int PRIMARY KEY, lasts interval, cost numeric, ends timetz, note text)");
    // The values are chosen so that order by text differs from order by value: the interval
    // 98:00:00 of task 14 would come above the 280:00:00 of task 40.
    Run("INSERT INTO tasks SELECT i, i * interval '7 hours', 10 ^ i, time '12:00' + i * interval '1 minute', 'note ' || i "
        "FROM generate_series(1, 40) i");
    auto rows = Read("SELECT * FROM tasks ORDER BY id");
    rows.PrefetchedFields = "lasts; cost; ends";
    rows.FetchRows = 5;
    rows.Open();
    const auto note = [&] { return rows.GetFieldAsVariant(rows.Fields().FieldByName("note"), *rows.GetCurrentItem()).ToText(); };
    // The sort fields are all prefetched, so sorting needs no further reading, and in descending
    // order task 40 has to come first.
    for (const char* order : {"lasts DESC", "cost DESC", "ends DESC"}) {
        rows.SetIndexFieldNames(order);
        rows.SetRecordNo(1);
        EXPECT_EQ(note(), "note 40") << order;
    }
    // Sorting would need the note of all records, which Open has not read, so it is refused.
    EXPECT_EQ(Failure([&] { rows.SetIndexFieldNames("note"); }), "To sort by note it must be one of the PrefetchedFields");
    rows.SetIndexFieldNames("");

    Run("DELETE FROM tasks WHERE id IN (3, 4, 6, 40)");
    std::string read;
    // The right side of += runs before the left side is changed, so the note that the inner lambda
    // appends is kept, and "gone;" is added only if reading it failed.
    for (rows.SetToBegin(); rows.GetNextRecord();) read += Failure([&] { read += note() + ";"; }) == "no error" ? "" : "gone;";
    std::string expected;
    for (int i = 1; i < 40; ++i) {
        // Reading at record 1 covers tasks 1 to 5, so 3 and 4 are known to be gone before the loop
        // gets to them and are passed over silently. Task 40 goes the same way with the group that
        // starts at 36.
        if (i != 3 && i != 4 && i != 6) expected += "note " + std::to_string(i) + ";";
        // Task 6 starts the next group. It is already the current record when reading it shows
        // that it is gone, so it fails once, right after note 5.
        if (i == 5) expected += "gone;";  // nobody knew when it became the current one
    }
    EXPECT_EQ(read, expected);
    // Four of the 40 tasks were deleted, and the one that was reported as gone is not counted
    // either.
    EXPECT_EQ(rows.GetRecordCount(), 36);

    // A record that turns out to be gone stays the current one until the next move.
    Run("DELETE FROM tasks WHERE id IN (20, 30)");
    const auto id = [&] { return rows.GetFieldAsVariant(rows.Fields()[0], *rows.GetCurrentItem()).ToInt64(); };
    // Tasks 20 and 30 are missing from the new keys, while 12 and 25, deleted after this, are
    // still among them.
    rows.Reopen();
    Run("DELETE FROM tasks WHERE id IN (12, 25)");
    // The keys are now 1, 2, 5, 7, 8, 9, 10, 11, 12 and so on, so number 9 is task 12. Its id can
    // still be shown, since it came with the keys.
    rows.SetRecordNo(9);
    EXPECT_EQ(id(), 12);
    EXPECT_EQ(Failure(note), "Record is not found");
    rows.GetPriorRecord();
    EXPECT_EQ(id(), 11);
    rows.GetNextRecord();
    // Moving forward from 11 skips 12, which is removed as soon as it is no longer the current
    // record.
    EXPECT_EQ(id(), 13);
    while (id() != 25) rows.GetNextRecord();
    EXPECT_EQ(Failure(note), "Record is not found");
    // Deleting a record that the server has already lost works as well and makes the next one
    // current.
    rows.DeleteRecord();
    EXPECT_EQ(id(), 26);
    rows.GetPriorRecord();
    EXPECT_EQ(id(), 24);

    Run("UPDATE tasks SET note = 'new'");
    for (const bool isLive : {true, false}) {
        rows.LiveBlock = isLive;
        // With groups of five, records 1 and 20 lie in different groups, so reading at 20 decides
        // whether the group at 1 is still held.
        for (const int number : {1, 20}) {
            rows.SetRecordNo(number);
            note();
        }
        Run("UPDATE tasks SET note = 'newer'");
        rows.SetRecordNo(1);
        // With LiveBlock the first group has been dropped and is read anew, so it shows the
        // update. Without it the group is kept with its old values.
        EXPECT_EQ(note(), isLive ? "newer" : "new") << isLive;
        const auto copy = rows.GetRecord();  // keeps its values
        rows.SetRecordNo(20);
        note();
        EXPECT_EQ(rows.GetFieldAsVariant(rows.Fields().FieldByName("note"), copy).ToText(), isLive ? "newer" : "new");
        // Puts the old note back and drops the groups in memory, so that the second round starts
        // like the first.
        Run("UPDATE tasks SET note = 'new'");
        rows.Reopen();
    }
}

// Functions of the connection are called in the middle of a reading. They may delete a record, or open the set anew.
TEST_F(SmartFetchTest, MayChangeWhileItReads) {
    // The notice calls back into the program while a group is being read, and i = 30 divides by
    // zero. Open succeeds although 30 is among the records, so it cannot have calculated this
    // column.
    Run("CREATE FUNCTION pg_temp.say(i int) RETURNS int LANGUAGE plpgsql STABLE AS "
        "$$ BEGIN RAISE NOTICE 'reading'; RETURN 100 / (i - 30); END $$");
    auto rows = Read("SELECT i AS id, pg_temp.say(i) AS part FROM generate_series(1, 60) i");
    rows.KeyFields = "id";
    rows.FetchRows = 10;
    rows.Open();
    const auto part = [&](int number) {
        rows.SetRecordNo(number);
        return rows.GetFieldAsVariant(rows.Fields()[1], *rows.GetCurrentItem()).ToText();
    };
    int calls = 0;
    const auto reopen = [&] {
        // Only the first call reopens, since a Reopen at each notice would pull the records away
        // from the next reading too.
        if (calls++ == 0) rows.Reopen();
    };
    connection.OnNotice = [&](const TPgErrors&) { reopen(); };
    // The record that was asked for belongs to the set as it was before the Reopen, so its values
    // have no place to go.
    EXPECT_EQ(Failure([&] { part(1); }), "Record is not found");
    connection.OnNotice = [&](const TPgErrors&) {
        // As calls starts at 1, the first notice passes and deletes record 5 of the group that is
        // being read. Later notices do nothing.
        if (calls++ != 1) return;
        rows.SetRecordNo(5);
        rows.DeleteRecord();
    };
    calls = 1;
    // 100 / (1 - 30) is -3 in integer division. The values must reach their own records even
    // though one has vanished from among them.
    EXPECT_EQ(part(1), "-3");
    // Number 5 is now the record with id 6, and 100 / (6 - 30) gives -4.
    EXPECT_EQ(part(5), "-4");
    connection.OnNotice = nullptr;

    calls = 0;
    connection.OnError = [&](const std::exception&, ErrorReaction&) { reopen(); };
    // With one record deleted, number 29 is id 30, which divides by zero. The handler reopens the
    // set while the error is on its way, and the caller still gets the error.
    EXPECT_THROW(part(29), EPgError);
    // The Reopen has brought back all 60 records, so number 50 is id 50 again, and 100 / (50 - 30)
    // is 5. Without it the number would mean id 51 and give 4.
    EXPECT_EQ(part(50), "5");
}

// What is calculated comes with the fields that it may need, whatever the functions of the program look at meanwhile.
TEST_F(SmartFetchTest, CalculatesFields) {
    auto query = std::make_unique<TPgSQLRecordSet>(connection);
    query->GetCommand().SetSQL("SELECT id, part, title FROM books ORDER BY id, part");
    // Adds a field that the server does not know. It comes after the three selected ones and is
    // therefore Fields()[3].
    query->OnFieldDescsCreated = [](TFieldDescs& fields) {
        auto& field = fields.Add(std::make_unique<TFieldDesc>());
        field.Name = "length";
        field.DataType = dtInt64;
    };
    TSmartFetch rows(std::move(query), PgSQLInfo);
    rows.FetchRows = 5;
    const auto lengthOf = [&](const Item& record) { return rows.GetFieldAsVariant(rows.Fields()[3], record); };
    int calculated = 0;
    // Looks at a record far away to push the current group out of memory. The remainder of 200
    // keeps the index within the 203 records, and it changes with the number of calculations.
    const auto lookElsewhere = [&] { lengthOf(*rows.GetStorage()->Items[static_cast<std::size_t>(calculated * 7 % 200)]); };
    rows.OnCalcFields = [&](RecBuf& record) {
        const auto title = rows.GetFieldAsVariant(rows.Fields()[2], record).ToText();
        // Looks elsewhere between reading the title and storing its length, which can start
        // another calculation inside this one. The counter has gone up by then, so the inner call
        // does not look elsewhere again at once. The record passed in has to stay valid
        // throughout.
        if (++calculated % 4 == 1) lookElsewhere();
        rows.PutFieldAsVariant(rows.Fields()[3], record, static_cast<std::int64_t>(title.size()));
    };
    rows.OnBeforeFetchByKey = [&](const Item&, int) {
        if (calculated % 3 == 1) lookElsewhere();
    };
    rows.OnAfterFetchByKey = lookElsewhere;
    rows.Open();
    // Opening calculates nothing, because the title that the length depends on has not been read
    // yet.
    EXPECT_EQ(calculated, 0);
    while (const auto* record = rows.GetNextRecord()) {
        const auto title = rows.GetFieldAsVariant(rows.Fields()[2], *record).ToText();
        EXPECT_EQ(lengthOf(*record).ToInt64(), title.size());
    }
    rows.SetFilterText("length = 7");
    // The filter needs the calculated field of all records. Titles have seven letters for i = 7,
    // 47, 87, 127 and 167.
    EXPECT_EQ(rows.GetRecordCount(), 5);
}

// Copies and changed records keep all their values, wherever one has looked meanwhile.
TEST_F(SmartFetchTest, EditsWholeRecords) {
    // The price of i = 2, which is record 3, in the format of Run. Its trailing semicolon matches
    // the one that show() appends.
    const auto price = Run("SELECT price FROM books WHERE id = 1 AND part <> ''");
    for (const bool isCached : {false, true}) {
        auto rows = Read("SELECT * FROM books ORDER BY id, part");
        rows.FetchRows = 5;
        rows.Open();
        rows.SetCachedUpdates(isCached);
        const auto show = [&](const Item& record) {
            const auto value = [&](const char* field) {
                return rows.GetFieldAsVariant(rows.Fields().FieldByName(field), record);
            };
            return value("id").ToText() + value("title").ToText() + "," + value("price").ToText() + ";";
        };
        // With groups of five, these three records are far enough from record 3 and from each
        // other to need groups of their own.
        const auto lookElsewhere = [&] {
            for (const int number : {20, 60, 100}) {
                rows.SetRecordNo(number);
                show(*rows.GetCurrentItem());
            }
        };
        // The record given to the event must be complete, including the price that nobody has
        // asked for. For a change the handler updates the server itself, so that a later reading
        // of record 3 finds the new title there.
        rows.OnChangeRecord = [&](TUpdateRecKind kind, const Item& record) {
            if (kind == TUpdateRecKind::ukDelete) return;
            EXPECT_EQ(show(record), (kind == TUpdateRecKind::ukInsert ? "1000tt," : "1mine,") + price);
            if (kind == TUpdateRecKind::ukUpdate) Run("UPDATE books SET title = 'mine' WHERE id = 1 AND part <> ''");
        };
        const auto copy = [&](const char* field, const Variant& value) {
            rows.SetRecordNo(3);
            auto record = rows.GetRecord();
            rows.PutFieldAsVariant(rows.Fields().FieldByName(field), record, value);
            return record;
        };
        {
            auto added = copy("id", std::int32_t{1000});
            rows.AppendRecord(added);
        }
        lookElsewhere();
        {
            auto changed = copy("title", "mine");
            rows.UpdateRecord(changed);
        }
        lookElsewhere();
        rows.SetRecordNo(3);
        EXPECT_EQ(show(*rows.GetCurrentItem()), "1mine," + price);
        // The appended record is number 204, after the 203 rows of the table. The server has no
        // row with id 1000, so its values can come only from the set.
        rows.SetRecordNo(204);
        EXPECT_EQ(show(*rows.GetCurrentItem()), "1000tt," + price);

        rows.SetRecordNo(50);
        rows.DeleteRecord();
        rows.OnApplyRecord = [&](const TRecordUpdate& update) {
            // A price that had not been read would appear as nothing between the comma and the
            // semicolon.
            EXPECT_EQ(show(update.NewRecord).find(",;"), std::string::npos);
            return TUpdateRecAction::urApplied;
        };
        rows.ApplyUpdates();
        // Restores the title, because the second round expects to copy "tt" again.
        Run("UPDATE books SET title = 'tt' WHERE id = 1 AND part <> ''");
    }
}

TEST_F(SmartFetchTest, NeedsAKey) {
    // The primary key is id and part, and id alone does not stand in for it.
    EXPECT_EQ(Failure([&] { Read("SELECT id, title FROM books").Open(); }), "Key fields not found");
    auto rows = Read("SELECT price, title FROM books");
    EXPECT_EQ(Failure([&] { rows.Open(); }), "Key fields not found");
    // The prices are sevenths, such as 9 / 7 = 1.2857142857142857 for row 9. The row must be found
    // by such a key in either form that PgNumericObjects gives to the value.
    for (const bool isRounded : {true, false}) {
        connection.Settings.TypeOptions.PgNumericObjects = !isRounded;
        auto prices = Read("SELECT price, title FROM books ORDER BY price");
        prices.KeyFields = "price";
        prices.Open();
        prices.SetRecordNo(9);
        EXPECT_EQ(prices.GetFieldAsVariant(prices.Fields()[1], *prices.GetCurrentItem()).ToText(), "ttttttttt") << isRounded;
    }

    // Rows that share a key are noticed, not mixed up.
    auto shops = Read("SELECT book, town FROM shops");
    shops.KeyFields = "book";
    shops.FetchRows = 5;
    shops.Open();
    // Book 1 belongs to shops 1, 51 and 101, so the answer for the first key has more than one
    // row.
    EXPECT_EQ(Failure([&] { shops.CheckRecordFetched(*shops.GetNextRecord()); }), "Several records have the same key fields");
    // No Open is needed here: already making the smart fetch refuses the statement, so nothing is
    // deleted.
    EXPECT_EQ(Failure([&] { Read("DELETE FROM books"); }), "Only SELECT statement is allowed");

    // A key can be a row. What a mapping rule makes of a key does not count.
    Run("CREATE TYPE pg_temp.place AS (floor int, door int); CREATE TEMP TABLE rooms (at pg_temp.place PRIMARY KEY, "
        "since timestamp, name text)");
    // All nine times fall on the same day. Once the rule below turns them into dates they are
    // equal, so room 7 can be found only by its unmapped time, 07:00.
    Run("INSERT INTO rooms SELECT ROW(1, i)::pg_temp.place, date '2024-01-01' + i * interval '1 hour', 'room ' || i "
        "FROM generate_series(1, 9) i");
    connection.MapRules.AddRule({.FieldName = "since", .FieldType = dtDate});
    for (const bool isRow : {false, true}) {
        connection.Settings.TypeOptions.CompositeTypes = isRow;
        for (const char* key : {"at", "since"}) {
            auto rooms = Read("SELECT * FROM rooms ORDER BY since");
            rooms.KeyFields = key;
            rooms.FetchRows = 5;
            rooms.Open();
            rooms.SetRecordNo(7);
            const auto& name = rooms.Fields().FieldByName("name");
            EXPECT_EQ(rooms.GetFieldAsVariant(name, *rooms.GetCurrentItem()).ToText(), "room 7") << key;
        }
    }
}

// An extension may have its types and their operators in a schema that is not in the search path.
TEST_F(SmartFetchTest, ReadsKeysOfAnyType) {
    if (Run("SELECT count(*) FROM pg_available_extensions WHERE name = 'ltree'") == "0;") GTEST_SKIP() << "No ltree";
    // The dot in the name makes the schema unreadable unless it is quoted as one identifier.
    Run("CREATE SCHEMA \"else.where\"; CREATE EXTENSION ltree SCHEMA \"else.where\"");
    Run("CREATE DOMAIN \"else.where\".path AS \"else.where\".ltree; CREATE TYPE \"else.where\".kind AS ENUM ('1', '2', '3')");
    // Each pair has a key type and an expression that makes its value from i. The times are
    // 11:00+01, 12:00+02 and 13:00+03, the same moment in three zones, which timetz still keeps
    // apart as different keys.
    const std::pair<std::string, std::string> types[] = {
        {"\"else.where\".ltree", "i"},
        {"\"else.where\".path", "i"},
        {"\"else.where\".kind", "i"},
        {"int[]", "ARRAY[i]"},
        {"char(5)", "i"},
        {"timetz", "'1' || i || ':00+0' || i"},  // all at once
    };
    for (const auto& [type, value] : types) {
        Run("CREATE TEMP TABLE keyed (k " + type + " PRIMARY KEY, n int)");
        // Going through text lets one statement fill all the types, including the enum, which has
        // no cast from int.
        Run("INSERT INTO keyed SELECT (" + value + ")::text::" + type + ", i FROM generate_series(1, 3) i");
        auto rows = Read("SELECT * FROM keyed ORDER BY n");
        rows.Open();
        int sum = 0;
        while (const auto* record = rows.GetNextRecord()) sum += rows.GetFieldAsVariant(rows.Fields()[1], *record).ToInt32();
        // The field n is not part of the key and is read by it, so 1 + 2 + 3 shows that all three
        // rows were found.
        EXPECT_EQ(sum, 6) << type;
        Run("DROP TABLE keyed");
    }
    // This schema is not temporary and would outlast the session. The raised message level
    // silences the notice about what CASCADE drops.
    Run("SET client_min_messages = error; DROP SCHEMA \"else.where\" CASCADE");
}

// What a program sees of a record set when it looks at everything and edits a record. `query` is the set, or that of a smart
// fetch. What events have been told stands in `told`.
class WholeUse {
public:
    // For a plain set both references mean the same object. `told` is kept by reference, since the
    // events fill it only while Run is going on.
    WholeUse(TMemData& data, TPgSQLRecordSet& query, const std::set<std::string>& told)
        : data_(data), query_(query), told_(told) {}

    // Performs a fixed sequence of steps and returns the transcript. The order matters: the first
    // edit is followed by applying, the second by canceling, and sharing comes last because it
    // makes the set a guest of another.
    std::string Run() {
        Do([&] { data_.Open(); });
        Show();
        Do([&] { ShowOrigins(); });
        Do([&] { Edit(); });
        Do([&] { data_.ApplyUpdates(); });
        Do([&] { Edit(); });
        Do([&] { data_.CancelUpdates(); });
        Do([&] { data_.SetIndexFieldNames("name"); });
        Show();
        Do([&] { data_.Reopen(); });
        Show();
        Do([&] { Share(); });
        for (const auto& event : told_) text_ += event + " ";
        return text_;
    }

private:
    // An exception becomes part of the transcript and the next step still runs, so a plain and a
    // smart set must also fail at the same steps. The message is left out, as it may differ.
    void Do(const std::function<void()>& action) {
        try {
            action();
        } catch (const std::exception&) {
            text_ += "error";
        }
        text_ += '\n';
    }

    void Show() {
        Do([&] { data_.SetToBegin(); });
        while (const auto* record = data_.GetNextRecord()) {
            for (const auto& field : data_.Fields()) {
                const auto value = data_.GetFieldAsVariant(*field, *record);
                // An exclamation mark stands for a value that was decrypted, so the transcript
                // also shows whether encryption was at work.
                text_ += (value.IsNull() ? "-" : value.ToText()) + (query_.GetDecrypted(*field, *record) ? "!," : ",");
            }
            Do([&] { text_ += data_.GetBlob(data_.Fields().FieldByName("file"), *record)->GetAsString(); });
        }
    }

    void ShowOrigins() {
        // The fields get their read-only state from the table found for updates, so the letters
        // show whether the origin of the columns is known in both kinds of set.
        query_.SetFieldsReadOnly(FindUpdatingTable(query_, {}, PgSQLInfo, {}));
        for (const auto& field : data_.Fields()) text_ += field->ReadOnly ? "r" : "w";
    }

    void Edit() {
        data_.SetToBegin();
        data_.GetNextRecord();
        auto record = data_.GetRecord();
        const auto& name = data_.Fields().FieldByName("name");
        // An empty string shows the effect of EmptyStringAsNull, and the star tells whether the
        // change was tracked.
        data_.PutFieldAsVariant(name, record, "");
        text_ += std::string(data_.GetNull(name, record) ? "null" : "empty") + (data_.GetChanged(name, record) ? "*" : "");
        for (const auto& field : data_.Fields()) text_ += query_.GetDecrypted(*field, record) ? "!" : "";
        data_.UpdateRecord(record);
        text_ += std::to_string(static_cast<int>(data_.GetUpdateStatus()));
    }

    // With another set that edits, and as a guest of one that closes.
    void Share() {
        TPgSQLRecordSet other(query_.GetCommand().GetConnection());
        // Here the other set is the guest and edits a record of data_. Further down the roles
        // change: data_ shares the rows of the other set, which then closes.
        other.ShareData(data_);
        other.SetToBegin();
        other.GetNextRecord();
        auto record = other.GetRecord();
        other.UpdateRecord(record);
        other.Close();
        other.GetCommand().SetSQL("SELECT 1 AS name");
        other.Open();
        data_.ShareData(other);
        other.Close();
    }

    TMemData& data_;
    TPgSQLRecordSet& query_;
    const std::set<std::string>& told_;
    std::string text_;
};

// All that can be set for a record set does the same to a smart fetch. Whoever adds a setting has to name it in the brackets
// below, and adds a line to the table.
TEST_F(SmartFetchTest, IsARecordSet) {
    TVkEncryptor encryptor;
    encryptor.SetPassword("password");
    Run("CREATE TEMP TABLE files (id int PRIMARY KEY, name varchar(20), code char(5), file oid, secret text, price numeric(9, "
        "3))");
    // The rows give the settings something to act on: a line break, trailing spaces and mixed case
    // in the names, a padded char(5), a large object, an encrypted text and prices such as 0.125
    // that are no integers.
    Run("INSERT INTO files SELECT i, (ARRAY['b' || chr(10), 'C  ', 'a', 'D'])[i], 'c' || i, lo_from_bytea(0, ('file' || "
        "i)::bytea), "
        ":secret, i / 8.0 FROM generate_series(1, 4) i",
        {encryptor.EncryptValue("secret", dtString)});

    using Told = std::set<std::string>;
    enum Effect { Same, None };  // None: all is as usual, such as when a plain set would read less at once
    struct Case {
        const char* Name;
        std::function<void(TPgSQLRecordSet&, Told&)> Set;
        Effect Expected = Same;
    };
    // Makes a case for an event whose handler needs to return nothing, whatever its arguments are.
    // The set keeps a name once, so the number and the order of the calls are not compared. Events
    // that return a value have cases of their own below.
    const auto event = [](auto member, const char* name) {
        return Case{name, [=](TPgSQLRecordSet& rows, Told& told) {
                        rows.SetCachedUpdates(true);
                        rows.*member = [=, &told](auto&&...) { told.insert(name); };
                    }};
    };
    const auto value = [](const char* name, auto member, auto given, Effect expected = Same) {
        return Case{name, [=](TPgSQLRecordSet& rows, Told&) { rows.*member = given; }, expected};
    };
    {
        TPgSQLRecordSet rows(connection);
        // A structured binding must name exactly as many variables as the struct has fields, so a
        // new setting stops the test from compiling until it is added here.
        [[maybe_unused]] auto& [a1, a2, a3, a4, a5] = static_cast<TDataSettings&>(rows);
        [[maybe_unused]] auto& [b1, b2, b3, b4, b5, b6, b7, b8, b9, b10] = static_cast<TMemDataSettings&>(rows);
        [[maybe_unused]] auto& [c1, c2, c3, c4, c5, c6, c7, c8, c9, c10, c11, c12] = static_cast<TVkRecordSetSettings&>(rows);
        [[maybe_unused]] auto& [d1, d2, d3, d4, d5] = static_cast<TPgSQLRecordSetSettings&>(rows);
        [[maybe_unused]] auto& [e1, e2] = static_cast<TVkCommandSettings&>(rows.GetCommand());
        [[maybe_unused]] auto& [f1, f2, f3] = static_cast<TPgSQLCommandSettings&>(rows.GetCommand());
        [[maybe_unused]] auto [g1, g2, g3, g4, g5] = RecordViewSettings();
    }
    const Case cases[] = {
        event(&TPgSQLRecordSet::OnReopen, "OnReopen"),
        event(&TPgSQLRecordSet::OnFieldsChanged, "OnFieldsChanged"),
        value("EmptyStringAsNull", &TPgSQLRecordSet::EmptyStringAsNull, true),
        value("TrackChangedFields", &TPgSQLRecordSet::TrackChangedFields, true),
        value("TrimVarChar", &TPgSQLRecordSet::TrimVarChar, true),

        event(&TPgSQLRecordSet::OnCalcFields, "OnCalcFields"),
        {"OnChangeRecord",
         [](auto& rows, auto& told) { rows.OnChangeRecord = [&](auto, auto&) { told.insert("OnChangeRecord"); }; }},
        {"LocalUpdate",
         [](auto& rows, auto&) {
             rows.SetCachedUpdates(true);
             rows.LocalUpdate = true;
         },
         None},
        {"OnApplyRecord",
         [](auto& rows, auto& told) {
             rows.SetCachedUpdates(true);
             rows.OnApplyRecord = [&](auto&) {
                 told.insert("OnApplyRecord");
                 return TUpdateRecAction::urApplied;
             };
         }},
        event(&TPgSQLRecordSet::OnApplyDone, "OnApplyDone"),
        event(&TPgSQLRecordSet::OnAfterApplyUpdates, "OnAfterApplyUpdates"),
        event(&TPgSQLRecordSet::OnBeforeCancelUpdates, "OnBeforeCancelUpdates"),
        event(&TPgSQLRecordSet::OnRevertRecord, "OnRevertRecord"),
        event(&TPgSQLRecordSet::OnCloseWithSource, "OnCloseWithSource"),
        event(&TPgSQLRecordSet::OnSyncRecords, "OnSyncRecords"),

        {"IndexFieldNames", [](auto& rows, auto&) { rows.SetIndexFieldNames("id DESC"); }},
        {"Filter", [](auto& rows, auto&) { rows.SetFilterText("name = 'd'", {.IgnoreCase = true}); }},
        {"OnFilterRecord",
         [](auto& rows, auto&) { rows.SetOnFilterRecord([](const Item& record) { return record.Cells()[0].Integer != 1; }); }},
        {"ShownStatuses",
         [](auto& rows, auto&) {
             rows.SetCachedUpdates(true);
             rows.SetShownStatuses({TItemStatus::isUnmodified});
         }},

        value("FetchAll", &TPgSQLRecordSet::FetchAll, false, None),
        value("FetchRows", &TPgSQLRecordSet::FetchRows, 2, None),
        {"UniDirectional", [](auto& rows, auto&) { rows.UniDirectional = true; }, None},
        value("TrimFixedChar", &TPgSQLRecordSet::TrimFixedChar, false),
        {"OnFieldDescsCreated",
         [](auto& rows, auto&) {
             rows.OnFieldDescsCreated = [](TFieldDescs& fields) {
                 auto& field = fields.Add(std::make_unique<TFieldDesc>());
                 field.Name = "calculated";
                 field.DataType = dtInt64;
             };
             rows.OnCalcFields = [&](RecBuf& record) {
                 // The constant 5 adds a column to the transcript, which makes it differ from the
                 // usual one.
                 rows.PutFieldAsVariant(rows.Fields().FieldByName("calculated"), record, std::int64_t{5});
             };
         }},
        value("AutoDescribeFields", &TPgSQLRecordSet::AutoDescribeFields, false, None),
        event(&TPgSQLRecordSet::OnAfterOpen, "OnAfterOpen"),
        {"OnCheckCancel", [](auto& rows, auto&) { rows.OnCheckCancel = [] { return true; }; }},
        event(&TPgSQLRecordSet::OnAfterFetch, "OnAfterFetch"),
        value("ReadOnlyFields", &TPgSQLRecordSet::ReadOnlyFields, true),
        value("FieldEncryption", &TPgSQLRecordSet::FieldEncryption,
              std::make_shared<TFieldEncryption>(encryptor, std::vector<std::string>{"secret"})),
        event(&TPgSQLRecordSet::OnDescribeFields, "OnDescribeFields"),

        value("FieldOptions", &TPgSQLRecordSet::FieldOptions, PgFieldOptions{.AllFieldsAsText = true}),
        value("ReadAheadCount", &TPgSQLRecordSet::ReadAheadCount, -1, None),
        value("WithHold", &TPgSQLRecordSet::WithHold, true, None),
        value("FetchLargeObjects", &TPgSQLRecordSet::FetchLargeObjects, true),
        {"MapRules",
         [](auto& rows, auto&) { rows.MapRules.AddRule({.FieldName = "price", .FieldType = dtInt32, .IgnoreErrors = true}); }},

        {"OnExecuted", [](auto& rows, auto& told) { rows.GetCommand().OnExecuted = [&](bool) { told.insert("OnExecuted"); }; }},
        {"DescribeParamTypes",
         [](auto& rows, auto&) {
             auto& command = rows.GetCommand();
             command.DescribeParamTypes = true;
             command.SetSQL("SELECT *, upper(name) AS loud FROM files WHERE id > :first + :second ORDER BY id");
             // SetSQL has filled Params from the text, so they can be given values only after it.
             // The condition becomes id > 1 + 1 and leaves rows 3 and 4.
             for (const auto& param : command.Params) {
                 param->DataType = dtInt32;
                 param->SetValue(1);
             }
         }},
        {"SkipParamParsing",
         [](auto& rows, auto&) {
             auto& command = rows.GetCommand();
             // Has to be set before SetSQL, which would otherwise look for parameters in the text,
             // where the slice [1:2] has a colon of its own. As nothing is parsed, the parameter
             // for $1 is added by hand.
             command.SkipParamParsing = true;
             command.SetSQL("SELECT *, (ARRAY['at :office', name])[1:2] AS loud FROM files WHERE id > $1 ORDER BY id");
             command.Params.Add(std::make_unique<TParamDesc>("first")).SetValue(1);
         }},
        {"DefaultSortType", [&](auto&, auto&) { connection.Settings.DefaultSortType = TSortType::stCaseInsensitive; }},
        {"LineBreakConversion", [&](auto&, auto&) { connection.Settings.LineBreakConversion = true; }},
    };
    // The last two cases change the connection, which all runs share, so its settings are put back
    // after each run.
    const auto settings = connection.Settings;
    const auto use = [&](bool isSmart, const auto& set) {
        // Declared before the set, so it outlives the handlers that refer to it.
        Told told;
        auto query = std::make_unique<TPgSQLRecordSet>(connection);
        // Moving the pointer into the smart fetch does not move the object, so this reference
        // stays valid for WholeUse.
        auto& rows = *query;
        rows.GetCommand().SetSQL("SELECT *, upper(name) AS loud FROM files ORDER BY id");
        set(rows, told);
        std::string seen;
        if (isSmart) {
            TSmartFetch smart(std::move(query), PgSQLInfo);
            // WholeUse sorts by name, and a smart fetch can sort only by fields that came with the
            // keys.
            smart.PrefetchedFields = "name";
            seen = WholeUse(smart, rows, told).Run();
        } else {
            seen = WholeUse(rows, rows, told).Run();
        }
        connection.Settings = settings;
        return seen;
    };
    const auto usual = use(false, [](auto&, auto&) {});
    EXPECT_EQ(use(true, [](auto&, auto&) {}), usual);
    for (const auto& one : cases) {
        const auto plain = use(false, one.Set), smart = use(true, one.Set);
        EXPECT_EQ(smart, one.Expected == None ? usual : plain) << one.Name;
        // A case that should have an effect must change the transcript of the plain set, or
        // comparing it with the smart one would prove nothing.
        EXPECT_TRUE(one.Expected == None || plain != usual) << one.Name;
    }
}

// What ends a long reading ends it here, too, and the next one has all records.
TEST_F(SmartFetchTest, EndsWhenItIsTold) {
    Run("CREATE TEMP TABLE slow AS SELECT i AS id, 'name' AS name FROM generate_series(1, 1000) i");
    const std::pair<const char*, std::function<void(TPgSQLRecordSet&)>> ends[] = {
        {"BreakFetch", [](auto& rows) { rows.BreakFetch(); }},
        {"BreakExec", [](auto& rows) { rows.GetCommand().BreakExec(); }},
    };
    for (const auto& [name, end] : ends) {
        // The sleeps add up to at least five seconds for 1000 rows, which leaves the other thread
        // time to step in.
        auto rows = Read("SELECT id, name FROM slow WHERE pg_sleep(0.005) IS NOT NULL");
        rows.KeyFields = "id";
        auto& query = static_cast<TPgSQLRecordSet&>(rows.GetQuery());
        // The process number is taken before the thread starts, so the thread does not ask the
        // connection for it while Open is using it.
        auto other = std::async(std::launch::async, [&, process = connection.GetProcessID()] {
            WaitForSleep(process);
            end(query);
        });
        EXPECT_ANY_THROW(rows.Open()) << name;
        // Waits until the other thread is done with the query, which is used again right below,
        // and passes on an exception from it.
        other.get();
        query.GetCommand().SetSQL("SELECT id, name FROM slow");
        rows.Open();
        EXPECT_EQ(rows.GetRecordCount(), 1000) << name;
    }

    // A group that was not read is not taken for deleted.
    auto rows = Read("SELECT id, name FROM slow");
    rows.KeyFields = "id";
    rows.Open();
    bool isCanceled = true;
    // Set only after Open, so the keys are complete and the cancellation hits the reading of a
    // group.
    static_cast<TPgSQLRecordSet&>(rows.GetQuery()).OnCheckCancel = [&] { return isCanceled; };
    const auto name = [&] { return rows.GetFieldAsVariant(rows.Fields()[1], *rows.GetCurrentItem()).ToText(); };
    rows.SetRecordNo(5);
    EXPECT_EQ(Failure(name), "Query opening was canceled during data fetching");
    isCanceled = false;
    // The same record can be read once the cancellation is lifted, and the count below shows that
    // no record of the group was dropped.
    EXPECT_EQ(name(), "name");
    EXPECT_EQ(rows.GetRecordCount(), 1000);

    auto late = Read("SELECT id, name FROM slow WHERE pg_sleep(0.002) IS NOT NULL");
    late.KeyFields = "id";
    // The 1000 sleeps of 0.002 seconds take at least two seconds, which the timeout has to cut
    // short.
    late.GetQuery().GetCommand().CommandTimeout = 1;
    EXPECT_ANY_THROW(late.Open());
}

// Neighbours are those that the program sees, and a record that the server has lost takes no other one along.
TEST_F(SmartFetchTest, ReadsWhatIsShownTogether) {
    for (const char* order : {"", "town", "shop DESC"}) {
        auto rows = Read("SELECT * FROM shops ORDER BY shop");
        rows.PrefetchedFields = "town";
        rows.FetchRows = 10;
        int groups = 0;
        rows.OnBeforeFetchByKey = [&](const Item& first, int) {
            ++groups;
            // A group starts at the record that is being looked at, in the order shown and not in
            // that of the query.
            EXPECT_EQ(&first, rows.GetCurrentItem()) << order;
        };
        rows.Open();
        if (*order) rows.SetIndexFieldNames(order);
        const auto& book = rows.Fields().FieldByName("book");
        while (const auto* record = rows.GetNextRecord()) rows.GetNull(book, *record);
        // 120 shops in groups of 10 make 12 readings, whichever way they are sorted. More would
        // mean that neighbours were taken from another order.
        EXPECT_EQ(groups, 12) << order;

        groups = 0;
        rows.OnBeforeFetchByKey = [&](auto&, int) { ++groups; };
        rows.SetFilterText("book >= 0");
        // The condition holds for all shops, so the book of each is needed. One reading more than
        // the 12 full groups is allowed.
        EXPECT_LE(groups, 13) << order;
    }

    auto rows = Read("SELECT * FROM shops ORDER BY shop");
    rows.Open();
    // The deletions below are undone by the Rollback at the end.
    connection.GetInternalTransaction().StartTransaction();
    Run("DELETE FROM shops WHERE shop = 3");
    std::string read;
    while (const auto* record = rows.GetNextRecord()) {
        // GetNull comes first because it reads the group, which removes shop 3 and renumbers the
        // rest. Shops 1, 2, 4 and 5 then have the numbers 1 to 4.
        if (!rows.GetNull(rows.Fields()[2], *record) && rows.GetRecordNo() < 5)
            read += rows.GetFieldAsVariant(rows.Fields()[2], *record).ToText() + ";";
    }
    EXPECT_EQ(read, "town 1;town 2;town 4;town 5;");
    EXPECT_EQ(rows.GetRecordCount(), 119);
    // Nor does another set that shows them pass over one.
    Run("DELETE FROM shops WHERE shop IN (25, 30)");
    rows.Reopen();
    Run("DELETE FROM shops WHERE shop IN (21, 27)");
    TPgSQLRecordSet grid(connection);
    grid.ShareData(rows);
    int shown = 0;
    while (const auto* record = grid.GetNextRecord()) shown += Failure([&] { rows.CheckRecordFetched(*record); }) == "no error";
    // Of 120 shops, 3, 25 and 30 were gone before the Reopen, which leaves 117. Shops 21 and 27
    // went after it and cannot be fetched, so 115 succeed.
    EXPECT_EQ(shown, 115);
    Run("DELETE FROM shops WHERE shop IN (31, 50, 51)");
    rows.LiveBlock = false;
    rows.SetFilterText("town LIKE '%5%'");
    // From 1 to 120, 21 numbers contain a 5: twelve end in it, ten are 50 to 59, and 55 is in
    // both. Shops 25, 50 and 51 are deleted, which leaves 18.
    EXPECT_EQ(rows.GetRecordCount(), 18);
    connection.GetInternalTransaction().Rollback();
}

}  // namespace
