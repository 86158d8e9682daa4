#include "records/SmartFetch.h"

#include <numeric>
#include <random>

#include "sql/PgDialect.h"
#include "unit/pg/StatementSession.h"

namespace {

class SmartFetchTest : public StatementTest {
protected:
    void SetUp() override {
        StatementTest::SetUp();
        if (IsSkipped()) return;
        Run("CREATE TEMP TABLE books (id int, part text, title text, price numeric, PRIMARY KEY (id, part)); "
            "CREATE TEMP TABLE shops (shop int PRIMARY KEY, book int, town text)");
        Run("INSERT INTO books SELECT i / 2, CASE i % 2 WHEN 0 THEN 'a''\\' ELSE '' END, nullif(repeat('t', i % 40), ''), i / "
            "7.0 "
            "FROM generate_series(1, 203) i");
        Run("INSERT INTO shops SELECT i, i % 50, 'town ' || i FROM generate_series(1, 120) i");
    }

    TSmartFetch Read(std::string_view sql, const Values& values = {}) {
        auto query = std::make_unique<TPgSQLRecordSet>(connection);
        query->GetCommand().SetSQL(sql);
        SetValues(query->GetCommand(), values);
        return TSmartFetch(std::move(query), PgSQLInfo);
    }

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
    std::mt19937 random(3);
    for (const auto& [sql, values] : queries) {
        const auto expected = Run(sql, values);
        for (const int fetchRows : {1, 7, 1000}) {
            auto rows = Read(sql, values);
            rows.FetchRows = fetchRows;
            // The second time goes the same way.
            for (int i = 0; i < 2; ++i) {
                rows.Open();
                std::vector<std::string> lines(static_cast<std::size_t>(rows.GetRecordCount()));
                std::vector<int> order(lines.size());
                std::iota(order.begin(), order.end(), 1);
                std::ranges::shuffle(order, random);
                for (const int number : order) {
                    rows.SetRecordNo(number);
                    auto& line = lines[static_cast<std::size_t>(number - 1)];
                    for (const auto& field : rows.Fields()) {
                        const auto value = rows.GetFieldAsVariant(*field, *rows.GetCurrentItem());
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
    const auto town = [&] {
        shops.Reopen();
        return shops.GetFieldAsVariant(shops.Fields()[0], *shops.GetNextRecord()).ToText();
    };
    EXPECT_EQ(town(), "town 5");
    command.Params[0].SetValue(std::int64_t{7});
    EXPECT_EQ(town(), "town 7");
    Run("ALTER TABLE shops RENAME TO closed");
    EXPECT_THROW(shops.Reopen(), EPgError);
    Run("ALTER TABLE closed RENAME TO shops");
    EXPECT_EQ(town(), "town 7");
    command.SetSQL("SELECT upper(town), shop FROM shops WHERE shop = 3");
    EXPECT_EQ(town(), "TOWN 3");
}

TEST_F(SmartFetchTest, ReadsOnlyWhatIsAskedFor) {
    auto rows = Read("SELECT * FROM books ORDER BY id, part");
    rows.PrefetchedFields = "title; id";
    rows.FetchRows = 10;
    rows.Open();
    Run("UPDATE books SET title = 'changed', price = 0");
    Run("DELETE FROM books WHERE id = 3");
    const auto value = [&](int number, const char* field) {
        rows.SetRecordNo(number);
        return rows.GetFieldAsVariant(rows.Fields().FieldByName(field), *rows.GetCurrentItem()).ToText();
    };
    EXPECT_EQ(value(2, "title"), "ttt");  // came with the keys
    EXPECT_EQ(value(2, "price"), "0");
    EXPECT_EQ(value(6, "title"), "ttttttttt");  // the two in front of it are gone
    EXPECT_EQ(value(8, "price"), "0");
    Run("UPDATE books SET price = 1");
    EXPECT_EQ(value(9, "price"), "0");  // a neighbour of the first one
    EXPECT_EQ(value(30, "price"), "1");
}

// Only the last group stays in memory, records that are gone are passed over, and what is sorted has the server's order.
TEST_F(SmartFetchTest, FollowsTheServer) {
    Run("CREATE TEMP TABLE tasks (id int PRIMARY KEY, lasts interval, cost numeric, ends timetz, note text)");
    Run("INSERT INTO tasks SELECT i, i * interval '7 hours', 10 ^ i, time '12:00' + i * interval '1 minute', 'note ' || i "
        "FROM generate_series(1, 40) i");
    auto rows = Read("SELECT * FROM tasks ORDER BY id");
    rows.PrefetchedFields = "lasts; cost; ends";
    rows.FetchRows = 5;
    rows.Open();
    const auto note = [&] { return rows.GetFieldAsVariant(rows.Fields().FieldByName("note"), *rows.GetCurrentItem()).ToText(); };
    for (const char* order : {"lasts DESC", "cost DESC", "ends DESC"}) {
        rows.SetIndexFieldNames(order);
        rows.SetRecordNo(1);
        EXPECT_EQ(note(), "note 40") << order;
    }
    EXPECT_EQ(Failure([&] { rows.SetIndexFieldNames("note"); }), "To sort by note it must be one of the PrefetchedFields");
    rows.SetIndexFieldNames("");

    Run("DELETE FROM tasks WHERE id IN (3, 4, 6, 40)");
    std::string read;
    for (rows.SetToBegin(); rows.GetNextRecord();) read += Failure([&] { read += note() + ";"; }) == "no error" ? "" : "gone;";
    std::string expected;
    for (int i = 1; i < 40; ++i) {
        if (i != 3 && i != 4 && i != 6) expected += "note " + std::to_string(i) + ";";
        if (i == 5) expected += "gone;";  // nobody knew when it became the current one
    }
    EXPECT_EQ(read, expected);
    EXPECT_EQ(rows.GetRecordCount(), 36);

    // A record that turns out to be gone stays the current one until the next move.
    Run("DELETE FROM tasks WHERE id IN (20, 30)");
    const auto id = [&] { return rows.GetFieldAsVariant(rows.Fields()[0], *rows.GetCurrentItem()).ToInt64(); };
    rows.Reopen();
    Run("DELETE FROM tasks WHERE id IN (12, 25)");
    rows.SetRecordNo(9);
    EXPECT_EQ(id(), 12);
    EXPECT_EQ(Failure(note), "Record is not found");
    rows.GetPriorRecord();
    EXPECT_EQ(id(), 11);
    rows.GetNextRecord();
    EXPECT_EQ(id(), 13);
    while (id() != 25) rows.GetNextRecord();
    EXPECT_EQ(Failure(note), "Record is not found");
    rows.DeleteRecord();
    EXPECT_EQ(id(), 26);
    rows.GetPriorRecord();
    EXPECT_EQ(id(), 24);

    Run("UPDATE tasks SET note = 'new'");
    for (const bool isLive : {true, false}) {
        rows.LiveBlock = isLive;
        for (const int number : {1, 20}) {
            rows.SetRecordNo(number);
            note();
        }
        Run("UPDATE tasks SET note = 'newer'");
        rows.SetRecordNo(1);
        EXPECT_EQ(note(), isLive ? "newer" : "new") << isLive;
        const auto copy = rows.GetRecord();  // keeps its values
        rows.SetRecordNo(20);
        note();
        EXPECT_EQ(rows.GetFieldAsVariant(rows.Fields().FieldByName("note"), copy).ToText(), isLive ? "newer" : "new");
        Run("UPDATE tasks SET note = 'new'");
        rows.Reopen();
    }
}

// Functions of the connection are called in the middle of a reading. They may delete a record, or open the set anew.
TEST_F(SmartFetchTest, MayChangeWhileItReads) {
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
        if (calls++ == 0) rows.Reopen();
    };
    connection.OnNotice = [&](const TPgErrors&) { reopen(); };
    EXPECT_EQ(Failure([&] { part(1); }), "Record is not found");
    connection.OnNotice = [&](const TPgErrors&) {
        if (calls++ != 1) return;
        rows.SetRecordNo(5);
        rows.DeleteRecord();
    };
    calls = 1;
    EXPECT_EQ(part(1), "-3");
    EXPECT_EQ(part(5), "-4");
    connection.OnNotice = nullptr;

    calls = 0;
    connection.OnError = [&](const std::exception&, ErrorReaction&) { reopen(); };
    EXPECT_THROW(part(29), EPgError);
    EXPECT_EQ(part(50), "5");
}

// What is calculated comes with the fields that it may need, whatever the functions of the program look at meanwhile.
TEST_F(SmartFetchTest, CalculatesFields) {
    auto query = std::make_unique<TPgSQLRecordSet>(connection);
    query->GetCommand().SetSQL("SELECT id, part, title FROM books ORDER BY id, part");
    query->OnFieldDescsCreated = [](TFieldDescs& fields) {
        auto& field = fields.Add(std::make_unique<TFieldDesc>());
        field.Name = "length";
        field.DataType = dtInt64;
    };
    TSmartFetch rows(std::move(query), PgSQLInfo);
    rows.FetchRows = 5;
    const auto lengthOf = [&](const Item& record) { return rows.GetFieldAsVariant(rows.Fields()[3], record); };
    int calculated = 0;
    const auto lookElsewhere = [&] { lengthOf(*rows.GetStorage()->Items[static_cast<std::size_t>(calculated * 7 % 200)]); };
    rows.OnCalcFields = [&](RecBuf& record) {
        const auto title = rows.GetFieldAsVariant(rows.Fields()[2], record).ToText();
        if (++calculated % 4 == 1) lookElsewhere();
        rows.PutFieldAsVariant(rows.Fields()[3], record, static_cast<std::int64_t>(title.size()));
    };
    rows.OnBeforeFetchByKey = [&](const Item&, int) {
        if (calculated % 3 == 1) lookElsewhere();
    };
    rows.OnAfterFetchByKey = lookElsewhere;
    rows.Open();
    EXPECT_EQ(calculated, 0);
    while (const auto* record = rows.GetNextRecord()) {
        const auto title = rows.GetFieldAsVariant(rows.Fields()[2], *record).ToText();
        EXPECT_EQ(lengthOf(*record).ToInt64(), title.size());
    }
    rows.SetFilterText("length = 7");
    EXPECT_EQ(rows.GetRecordCount(), 5);
}

// Copies and changed records keep all their values, wherever one has looked meanwhile.
TEST_F(SmartFetchTest, EditsWholeRecords) {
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
        const auto lookElsewhere = [&] {
            for (const int number : {20, 60, 100}) {
                rows.SetRecordNo(number);
                show(*rows.GetCurrentItem());
            }
        };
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
        rows.SetRecordNo(204);
        EXPECT_EQ(show(*rows.GetCurrentItem()), "1000tt," + price);

        rows.SetRecordNo(50);
        rows.DeleteRecord();
        rows.OnApplyRecord = [&](const TRecordUpdate& update) {
            EXPECT_EQ(show(update.NewRecord).find(",;"), std::string::npos);
            return TUpdateRecAction::urApplied;
        };
        rows.ApplyUpdates();
        Run("UPDATE books SET title = 'tt' WHERE id = 1 AND part <> ''");
    }
}

TEST_F(SmartFetchTest, NeedsAKey) {
    EXPECT_EQ(Failure([&] { Read("SELECT id, title FROM books").Open(); }), "Key fields not found");
    auto rows = Read("SELECT price, title FROM books");
    EXPECT_EQ(Failure([&] { rows.Open(); }), "Key fields not found");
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
    EXPECT_EQ(Failure([&] { shops.CheckRecordFetched(*shops.GetNextRecord()); }), "Several records have the same key fields");
    EXPECT_EQ(Failure([&] { Read("DELETE FROM books"); }), "Only SELECT statement is allowed");

    // A key can be a row. What a mapping rule makes of a key does not count.
    Run("CREATE TYPE pg_temp.place AS (floor int, door int); CREATE TEMP TABLE rooms (at pg_temp.place PRIMARY KEY, "
        "since timestamp, name text)");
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

}  // namespace
