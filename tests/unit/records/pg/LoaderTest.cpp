/*
 * Loads rows through TPgSQLLoader, which sends them in a COPY, and compares the table with what
 * the server makes of literals or INSERT statements. A load is Prepare, then PutColumnData row by
 * row, then Finish, and the helper Load walks that path. Other tests leave it: with bad values, a
 * Reset, a lost connection or calls from a notice handler, after which no row may stay and the
 * session must be usable. Two tests put TVkSimpleLoader through the same steps, and the last one
 * replaces the server by a scripted peer.
 */
#include "records/pg/Loader.h"

#include <cmath>
#include <future>
#include <limits>

#include "pg/statement/LargeObject.h"
#include "sql/PgDialect.h"
#include "unit/net/Peer.h"
#include "unit/pg/StatementSession.h"
#include "unit/runtime/ErrorOf.h"

namespace {

class LoaderTest : public StatementTest {
protected:
    // Columns count from 0 and rows from 1. A row may be shorter than the list of columns, and the
    // cells left out become NULL. If a cell is refused, the error leaves from here and Finish is
    // not called.
    static void Load(TVkLoader& loader, const std::vector<Values>& rows) {
        loader.Prepare();
        for (std::size_t row = 0; row < rows.size(); ++row) {
            for (std::size_t column = 0; column < rows[row].size(); ++column) {
                loader.PutColumnData(static_cast<int>(column), static_cast<std::int64_t>(row + 1), rows[row][column]);
            }
        }
        loader.Finish();
    }

    // Loads the value, a NULL and the value again, so that a wrong length or mark of one cell
    // would spoil the next. Run writes NULL as a dash: for "7" the table must read 7;-;7; in both
    // forms of the COPY.
    void CheckValue(const std::string& type, const Variant& value, const std::string& literal) {
        Run("CREATE TEMP TABLE loaded (v " + type + ")");
        for (const bool asText : {false, true}) {
            TPgSQLLoader loader(connection);
            loader.TableName = "loaded";
            loader.ForceTextCopy = asText;
            loader.CreateColumnsFromTable();
            Load(loader, {{value}, {Variant()}, {value}});
            const auto expected = Run("SELECT (:v)::text::" + type + "::text", {literal});
            EXPECT_EQ(Run("SELECT v::text FROM loaded"), expected + "-;" + expected) << type << " " << asText;
            Run("TRUNCATE loaded");
        }
        Run("DROP TABLE loaded");
    }
};

Bytes MakeBytes(std::string_view text) { return {AsBytes(text).begin(), AsBytes(text).end()}; }

// The server makes the same values from literals, and both must be equal in its own text form.
TEST_F(LoaderTest, ValuesArriveAsTheyAre) {
    using namespace std::string_literals;
    constexpr double infinity = std::numeric_limits<double>::infinity();
    // The last number counts microseconds: the 10 in time is the literal 07:08:09.00001.
    const TSQLTimeStamp moment{2024, 2, 29, 23, 59, 58, 123456}, date{1999, 12, 31}, time{0, 0, 0, 7, 8, 9, 10};
    // Some values are chosen for the text form of COPY, where \N means NULL, \. ends the data, and
    // tabs, line ends and backslashes divide or escape; they must arrive as plain characters.
    // Currency counts ten-thousandths, so -123400 is -12.34. In an offset of -3 and 30 the sign
    // holds for the minutes too, which gives -03:30.
    const struct {
        std::string Type;
        std::vector<std::pair<Variant, std::string>> Values;  // and literals
    } cases[] = {
        {"bool", {{true, "true"}, {"f", "false"}}},
        {"int2", {{std::int32_t{-32768}, "-32768"}, {"7", "7"}}},
        {"int4", {{std::int64_t{2147483647}, "2147483647"}}},
        {"int8", {{std::numeric_limits<std::int64_t>::min(), "-9223372036854775808"}}},
        {"oid", {{std::uint32_t{4294967295}, "4294967295"}}},
        {"float4", {{1.1f, "1.1"}, {infinity, "Infinity"}}},
        {"float8", {{0.1 + 0.2, "0.30000000000000004"}, {-infinity, "-Infinity"}, {std::nan(""), "NaN"}, {1.7e308, "1.7e308"}}},
        {"numeric",
         {{"-12345678901234567890123456789.0120", "-12345678901234567890123456789.0120"}, {0.1, "0.1"}, {"NaN", "NaN"}}},
        {"numeric(6,2)", {{"1.005", "1.01"}}},
        {"money", {{Currency{-123400}, "-12.34"}}},
        {"text",
         {{"", ""},
          {"\\N", "\\N"},
          {"\\.", "\\."},
          {"tab\tline\nreturn\r\\t\b'quote' \"é\"", "tab\tline\nreturn\r\\t\b'quote' \"é\""}}},
        {"varchar(3)", {{"äöü", "äöü"}}},
        {"char(4)", {{"ab", "ab"}}},
        {"name", {{"a name", "a name"}}},
        {"\"char\"", {{"x", "x"}}},
        {"bytea", {{MakeBytes("\0\xff\\\n'"s), "\\x00ff5c0a27"}, {"plain", "plain"}}},
        {"date", {{date, "1999-12-31"}, {"0044-03-15 BC", "0044-03-15 BC"}, {"infinity", "infinity"}}},
        {"time", {{time, "07:08:09.00001"}, {"24:00", "24:00"}}},
        {"timetz", {{TSQLTimeStampOffset{time, -3, 30}, "07:08:09.00001-03:30"}}},
        {"timestamp", {{moment, "2024-02-29 23:59:58.123456"}}},
        {"timestamptz", {{TSQLTimeStampOffset{moment, 5, 30}, "2024-02-29 23:59:58.123456+05:30"}, {"-infinity", "-infinity"}}},
        {"interval", {{"1 year ago", "-1 year"}, {"1 mon 2 days 03:04:05.678901", "1 mon 2 days 03:04:05.678901"}}},
        {"uuid", {{"{00112233-4455-6677-8899-AABBCCDDEEFF}", "00112233-4455-6677-8899-aabbccddeeff"}}},
        {"json", {{"{\"a\": [1, \"x\\ny\"]}", "{\"a\": [1, \"x\\ny\"]}"}}},
        {"jsonb", {{"5", "5"}, {"{\"b\":\"\\\\\"}", "{\"b\":\"\\\\\"}"}}},
        {"xml", {{"<a>é</a>", "<a>é</a>"}}},
        {"bit(9)", {{"101010101", "101010101"}}},
        {"varbit", {{"1", "1"}}},
        {"point", {{"(1.5,-2)", "(1.5,-2)"}}},
        {"int4[]", {{"{1,NULL,3}", "{1,NULL,3}"}}},
        {"text[]", {{"{\"a b\",\"c\\\\d\",\"\\\"\"}", "{\"a b\",\"c\\\\d\",\"\\\"\"}"}}},
        {"inet", {{"192.168.0.1/24", "192.168.0.1/24"}}},
        {"loader_mood", {{"happy\t", "happy\t"}}},
    };
    // The type outlives the session, so one left by a run that stopped early has to go first.
    Run("DROP TYPE IF EXISTS loader_mood");
    Run("CREATE TYPE loader_mood AS ENUM ('happy\t')");
    for (const std::string encoding : {"UTF8", "LATIN1"}) {
        connection.SetCharset(encoding);
        for (const auto& [type, values] : cases) {
            for (const auto& [value, literal] : values) CheckValue(type, value, literal);
        }
    }
    connection.SetCharset("SJIS");  // has bytes that look like a backslash
    // In SJIS the second byte of both ソ and 表 is 5C, the backslash. Escaping has to go by
    // characters: doubling that byte, or failing to double the real backslash between them, would
    // change the text.
    CheckValue("text", "ソ\\ソ\t表", "ソ\\ソ\t表");
    connection.SetCharset("UTF8");
    Run("DROP TYPE loader_mood");
}

// However a load ends too early: no row stays, and the session goes on.
TEST_F(LoaderTest, AllOrNothing) {
    Run("CREATE TEMP TABLE loaded (id int PRIMARY KEY, v text)");
    const auto load = [&](const Variant& last, bool asText) {
        TPgSQLLoader loader(connection);
        loader.TableName = "loaded";
        loader.ForceTextCopy = asText;
        loader.CreateColumnsFromTable();
        std::vector<Values> rows;
        for (std::int32_t i = 0; i < 50000; ++i) rows.push_back({i, "some text"});
        rows[30000][0] = last;
        Load(loader, rows);
    };
    for (const bool asText : {false, true}) {
        EXPECT_EQ(ErrorOf([&] { load(std::int32_t{1}, asText); }),
                  "duplicate key value violates unique constraint \"loaded_pkey\"");
        EXPECT_NE(ErrorOf([&] { load(std::int64_t{1} << 40, asText); }), "no error");
        EXPECT_NE(ErrorOf([&] { load(Bytes(1), asText); }), "no error");
        EXPECT_EQ(Run("SELECT count(*) FROM loaded"), "0;");
    }

    // 0 just lets the loader go out of scope, 1 calls Reset, and 2 loses the connection. The next
    // turn begins a load on the same session, which works only if the one before has left it free.
    for (const int way : {0, 1, 2}) {
        TPgSQLLoader loader(connection);
        loader.TableName = "loaded";
        loader.Columns = {{.Name = "id"}};
        loader.Prepare();
        for (std::int32_t row = 1; row <= 20000; ++row) loader.PutColumnData(0, row, row);
        // The COPY holds the session until it ends, so other requests are refused and not mixed
        // into its data.
        EXPECT_EQ(ErrorOf([&] { connection.Ping(); }), "The connection is busy with another request");
        if (way == 1) loader.Reset();
        if (way == 2) {
            connection.Disconnect();
            connection.Connect();
            EXPECT_EQ(ErrorOf([&] { loader.Finish(); }), "The COPY has ended");
            Run("CREATE TEMP TABLE loaded (id int PRIMARY KEY, v text)");
        }
        if (way > 0) {
            EXPECT_EQ(ErrorOf([&] { loader.Finish(); }), "There is no load to finish");
        }
    }
    EXPECT_EQ(Run("SELECT count(*) FROM loaded"), "0;");
}

// Whatever came before it in its column, and in which form that travelled.
TEST_F(LoaderTest, EachValueIsWhatAStatementWouldStore) {
    // Values without a zone are to be read in the zone of the session, where 10:00 is 01:00 UTC. A
    // loader that used another zone would store another moment.
    Run("SET timezone = 'Asia/Tokyo'");
    const TSQLTimeStamp moment{2024, 2, 29, 23, 59, 58, 123456};
    const auto blob = New<TBlob>(), list = New<TBlob>();
    blob->SetAsString("a\\b");
    list->SetAsString("{2,3}");
    const std::pair<std::string, Values> columns[] = {
        {"timestamptz", {moment, "2024-07-29 10:00", "today", "infinity"}},
        {"timetz", {"10:00", Variant(), "24:00"}},
        {"date", {moment, "3 Feb 2024", "yesterday"}},
        {"interval", {"1 day", "1-2", "P1Y"}},
        {"int4", {7, " 8 ", 9.0}},
        {"numeric", {0.1, "1e3", 5}},
        {"bool", {true, "yes", "0"}},
        {"bytea", {blob, "text", Bytes{std::byte{0}}}},
        {"text", {"text", blob, 5}},
        {"int[]", {"{1}", list}},
    };
    for (const auto& [type, given] : columns) {
        // Three values give loads of three, two and then one row, so that the form chosen for a
        // first value has to cope with what follows it.
        for (auto values = given; !values.empty(); values.erase(values.begin())) {  // each of them comes first once
            Run("CREATE TEMP TABLE loaded (i serial, v " + type + ")");
            for (const auto& value : values) Run("INSERT INTO loaded (v) VALUES (:v)", {value});
            const auto expected = Run("SELECT v::text FROM loaded ORDER BY i");
            Run("TRUNCATE loaded");
            TPgSQLLoader loader(connection);
            loader.TableName = "loaded";
            loader.Columns = {{.Name = "v"}};
            std::vector<Values> rows;
            for (const auto& value : values) rows.push_back({value});
            Load(loader, rows);
            EXPECT_EQ(Run("SELECT v::text FROM loaded ORDER BY i"), expected) << type;
            Run("DROP TABLE loaded");
        }
    }
}

// Also between the rows of a load, which is one transaction all the same.
TEST_F(LoaderTest, WritesLargeObjects) {
    Run("CREATE TEMP TABLE loaded (i int, content oid, copy bytea)");
    // One object can go to two columns: content must get the number of a large object, and copy
    // the bytes themselves, as lo_get and convert_from show below.
    const auto newObject = [this](const char* text) {
        auto object = New<TPgSQLLargeObject>(connection);
        object->SetAsString(text);
        return object;
    };
    for (const bool isWhole : {false, true}) {
        TPgSQLLoader loader(connection);
        loader.TableName = "loaded";
        loader.CreateColumnsFromTable();
        const auto first = newObject("first"), second = newObject("second");
        const auto load = [&] {
            Load(loader, {{1, first, first}, {2, Variant(), "x"}, {"3", second, Variant()}, {isWhole ? "4" : "four", first}});
        };
        EXPECT_EQ(ErrorOf(load), isWhole ? "no error" : "invalid input syntax for type integer: \"four\"");
        EXPECT_EQ(Run("SELECT i, convert_from(lo_get(content), 'UTF8'), convert_from(copy, 'UTF8') FROM loaded"),
                  isWhole ? "1,first,first;2,-,x;3,second,-;4,first,-;" : "");
        EXPECT_FALSE(connection.GetInternalTransaction().GetInTransaction());
    }
}

TEST_F(LoaderTest, GivenUpItUndoesItsOwnTransaction) {
    Run("CREATE TEMP TABLE loaded (a int)");
    // Set after the table is made; otherwise undoing the load would take the table with it.
    connection.AutoCommit = false;
    for (const bool isReset : {false, true}) {
        TPgSQLLoader loader(connection);
        loader.TableName = "loaded";
        loader.CreateColumnsFromTable();
        loader.Prepare();
        for (int row = 1; row < 4; ++row) loader.PutColumnData(0, row, row);
        if (isReset) loader.Reset();
    }
    EXPECT_EQ(Run("SELECT count(*) FROM loaded"), "0;");
}

// The third row travels in another form than the two before it, whose part is complete by then.
TEST_F(LoaderTest, HandlersDoNotDisturbIt) {
    Run("CREATE TEMP TABLE loaded (a int)");
    Run("CREATE FUNCTION pg_temp.tell() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN RAISE NOTICE ''x''; RETURN NEW; END'");
    Run("CREATE TRIGGER tell BEFORE INSERT ON loaded FOR EACH ROW EXECUTE FUNCTION pg_temp.tell()");
    std::optional<TPgSQLLoader> loader;
    const std::string busy = "The loader is busy";
    const std::pair<std::function<void()>, std::string> cases[] = {
        {[&] { loader->Reset(); }, busy},
        {[&] { loader->Prepare(); }, busy},
        {[&] { loader->Finish(); }, busy},
        {[&] { loader->PutColumnData(0, 3, 7); }, busy},
        {[&] { throw Exception("from the handler"); }, "from the handler"},
        {[] {}, "no error"},
    };
    for (const auto& [action, error] : cases) {
        // The transaction is begun outside the loader, so a failed load leaves it aborted. Commit
        // then ends it as a rollback, and an error from that is of no interest; what counts is
        // that no row stays.
        Run("BEGIN");
        loader.emplace(connection);
        loader->TableName = "loaded";
        loader->Columns = {{.Name = "a"}};
        connection.OnNotice = [&](const TPgErrors&) { action(); };
        EXPECT_EQ(ErrorOf([&] { Load(*loader, {{1}, {2}, {" 3 "}}); }), error);
        // Off before the next statements, which must not run the action.
        connection.OnNotice = nullptr;
        ErrorOf([&] { connection.GetInternalTransaction().Commit(); });
        EXPECT_EQ(Run("SELECT count(*) FROM loaded"), error == "no error" ? "3;" : "0;");
    }
}

TEST_F(LoaderTest, BelongsToTheTransaction) {
    Run("CREATE TEMP TABLE loaded (id int)");
    TPgSQLConnection guest;
    // guest is a second connection object on the same session, so it sees the temporary table and
    // the rows that are not yet committed.
    guest.AssignConnect(connection);
    connection.AutoCommit = false;
    TPgSQLLoader loader(connection);
    loader.TableName = "loaded";
    loader.Columns = {{.Name = "id"}};
    Load(loader, {{std::int32_t{1}}, {std::int32_t{2}}});
    EXPECT_EQ(Run(guest, "SELECT count(*) FROM loaded"), "2;");
    guest.GetInternalTransaction().Rollback();  // of the session that they share
    EXPECT_FALSE(connection.GetInternalTransaction().GetInTransaction());
    EXPECT_EQ(Run("SELECT count(*) FROM loaded"), "0;");
}

// Plans from before the transaction may be outdated, and a refused one would end it.
TEST_F(LoaderTest, BeginsATransactionLikeAStatement) {
    TPgSQLConnection other;
    Open(other);
    Run(other, "CREATE TABLE changed (a int)");
    Run("CREATE TEMP TABLE loaded (id int)");
    // Repeated so that the statement may get a prepared plan. The column added afterwards changes
    // its result, which the server refuses for an old plan, and in a transaction that error would
    // abort it.
    for (int i = 0; i < 4; ++i) Run("SELECT * FROM changed");
    Run(other, "ALTER TABLE changed ADD b int");
    connection.AutoCommit = false;
    TPgSQLLoader loader(connection);
    loader.TableName = "loaded";
    loader.Columns = {{.Name = "id"}};
    Load(loader, {{std::int32_t{1}}});
    EXPECT_EQ(Failure("SELECT * FROM changed"), "no error: ");
    // The SELECT holds a lock on the table until its transaction ends, and the DROP from the other
    // session would wait for it.
    connection.GetInternalTransaction().Rollback();
    Run(other, "DROP TABLE changed");
}

TEST_F(LoaderTest, Names) {
    Run("CREATE TEMP TABLE \"An \"\"odd\"\" name\" (id int, \"order\" int, \"Id\" int, twice int GENERATED ALWAYS AS (id * 2) "
        "STORED)");
    TPgSQLLoader loader(connection);
    EXPECT_EQ(ErrorOf([&] { loader.Prepare(); }), "TableName must be defined");
    loader.TableName = "\"An \"\"odd\"\" name\"";
    loader.CreateColumnsFromTable();
    Load(loader, {{std::int32_t{1}, std::int32_t{2}, std::int32_t{3}}});
    // Without QuoteNames a bare name folds to lower case, so ID is the column id, and only quotes
    // reach Id: 4 and 5 give the row 4,-,5,8. With QuoteNames the names are taken as they stand,
    // and Id needs no quotes.
    loader.Columns = {{.Name = "ID"}, {.Name = "\"Id\""}};
    Load(loader, {{std::int32_t{4}, std::int32_t{5}}});
    loader.QuoteNames = true;
    loader.Columns = {{.Name = "Id"}, {.Name = "order"}};
    Load(loader, {{std::int32_t{6}, std::int32_t{7}}});
    loader.QuoteNames = false;
    loader.Columns = {{.Name = "\"Id\""}, {.Name = "none"}, {.Name = "ID"}};
    // Gives each column its place in the table, counted from 0, or -1 for a name that is not
    // there: 2, -1, 0. The unknown one is taken out before the load.
    loader.ResolveColumnIndexes();
    std::vector<int> places;
    for (const auto& column : loader.Columns) places.push_back(column.ActualFieldNo);
    EXPECT_EQ(places, (std::vector{2, -1, 0}));
    loader.Columns.erase(loader.Columns.begin() + 1);
    Load(loader, {{std::int32_t{8}, std::int32_t{9}}});
    EXPECT_EQ(Run("SELECT * FROM \"An \"\"odd\"\" name\""), "1,2,3,2;4,-,5,8;-,7,6,-;9,-,8,18;");
    loader.Columns = {{.Name = "Id"}, {.Name = "order"}};
    EXPECT_EQ(loader.Columns.IndexOf("ORDER"), 1);
    EXPECT_EQ(ErrorOf([&] { loader.Columns.GetColumn("none"); }), "Invalid column name");
}

TEST_F(LoaderTest, InsertsWhatTheTableTakes) {
    Run("CREATE TEMP TABLE numbered (id int GENERATED ALWAYS AS IDENTITY, a int, twice int GENERATED ALWAYS AS (a * 2) STORED)");
    TPgSQLLoader copying(connection);
    TVkSimpleLoader inserting(std::make_unique<TPgSQLRecordSet>(connection), PgSQLInfo);
    // Both loaders must leave out the identity and the generated column, so the one value of each
    // row is a. RESTART IDENTITY lets the second loader begin with id 1 too.
    for (TVkLoader* loader : {static_cast<TVkLoader*>(&copying), static_cast<TVkLoader*>(&inserting)}) {
        loader->TableName = "numbered";
        loader->CreateColumnsFromTable();
        Load(*loader, {{std::int32_t{4}}, {std::int32_t{5}}});
        EXPECT_EQ(Run("SELECT * FROM numbered"), "1,4,8;2,5,10;");
        Run("TRUNCATE numbered RESTART IDENTITY");
    }
}

// The same rules for both ways to load.
TEST_F(LoaderTest, OrderOfCells) {
    connection.Settings.TypeOptions.CompositeTypes = true;
    Run("CREATE TYPE pg_temp.place AS (x int, y text); CREATE TEMP TABLE loaded (a int, b text)");
    TPgSQLLoader copying(connection);
    TVkSimpleLoader inserting(std::make_unique<TPgSQLRecordSet>(connection), PgSQLInfo);
    for (TVkLoader* loader : {static_cast<TVkLoader*>(&copying), static_cast<TVkLoader*>(&inserting)}) {
        const auto put = [&](int column, std::int64_t row, const char* value) {
            return ErrorOf([&] { loader->PutColumnData(column, row, value); });
        };
        const std::string badRow = "Invalid row number", badColumn = "Invalid column number";
        loader->TableName = "Loaded";
        loader->CreateColumnsFromTable();
        EXPECT_EQ(put(0, 1, "1"), "The PutColumnData method must be called from the OnPutData event only");
        loader->Prepare();
        // After Prepare row 1 is open. Its cells may come in any order, but row 2 may begin only
        // when row 1 has a cell, and no row may be skipped or entered again.
        EXPECT_EQ(put(0, 0, "0"), badRow);
        EXPECT_EQ(put(0, 2, "0"), badRow);
        EXPECT_EQ(put(2, 1, "0"), badColumn);
        EXPECT_EQ(put(-1, 1, "0"), badColumn);
        EXPECT_EQ(put(1, 1, "one"), "no error");
        EXPECT_EQ(put(0, 1, "1"), "no error");
        EXPECT_EQ(put(0, 3, "0"), badRow);
        EXPECT_EQ(put(0, 2, "2"), "no error");
        EXPECT_EQ(put(0, 1, "0"), badRow);
        // Drops the 2 but not the row: row 2 goes on and ends as -,two.
        loader->DiscardRow();
        EXPECT_EQ(put(1, 2, "two"), "no error");
        loader->FlushRow();
        EXPECT_EQ(put(1, 2, "again"), badRow);
        // From here a row starts with the values of the one before: row 4 sets only b and still
        // has the 3. Discarding in row 5 goes back to that start, so the 5 is lost, the 3 returns,
        // and with the new text the row is 3,five.
        loader->ClearValuesAfterRow = false;
        EXPECT_EQ(put(0, 3, "3"), "no error");
        EXPECT_EQ(put(1, 4, "four"), "no error");
        EXPECT_EQ(put(0, 5, "5"), "no error");
        loader->DiscardRow();
        EXPECT_EQ(put(1, 5, "five"), "no error");
        loader->Finish();
        EXPECT_EQ(loader->GetLoadedRows(), 5);
        EXPECT_EQ(Run("SELECT * FROM loaded"), "1,one;-,two;3,-;3,four;3,five;");
        Run("TRUNCATE loaded");
    }
    Run("ALTER TABLE loaded ADD c pg_temp.place, ADD d int");
    for (TVkLoader* loader : {static_cast<TVkLoader*>(&copying), static_cast<TVkLoader*>(&inserting)}) {
        // Read again, since the table has two more columns. A composite column counts as one, so d
        // is the fourth value although c has two members.
        loader->CreateColumnsFromTable();
        Load(*loader, {{1, "one", "(5,\"a b\")", 2}});
    }
    EXPECT_EQ(Run("SELECT a, b, (c).y, d FROM loaded"), "1,one,a b,2;1,one,a b,2;");
}

// The server says that a load has failed, and only later that it is ready. That must not pass for the next answer.
TEST(CopyInTest, ErrorComesInParts) {
    const auto message = [](char code, std::string_view body) {
        ByteBuffer out;
        {
            TPgSQLNet::OpenMessage open(out, code);
            out.Append(body);
        }
        return BytesToHex(out.Data());
    };
    const auto send = [](const std::string& hex) { return "send:" + hex; };
    using namespace std::string_literals;
    // A message has a code of one byte and a length of four before its body: the query COPY with
    // its closing zero makes 10, BEGIN makes 11, and 65536 bytes of data make 65541. The error
    // follows at once on the start of the COPY, but its Z comes a tenth of a second after the
    // data. Nothing else is expected from the client between the data and BEGIN.
    Peer peer({"recv:46", send(message('R', "\0\0\0\0"s) + message('Z', "I")), "recv:10",
               send(message('G', "\0\0\0"s) + message('E', "SERROR\0Mno\0\0"s)), "recv:65541", "sleep:0.1",
               send(message('Z', "I")), "recv:11", send(message('C', "BEGIN\0"s) + message('Z', "T"))});
    // Four recv steps, four lines. The future waits for its thread when it is destroyed, which
    // happens before peer goes.
    const auto reading = std::async(std::launch::async, [&] {  // what the peer prints, which would block it
        for (int line = 0; line < 4; ++line) peer.ReadLine();
    });
    auto plan = std::make_shared<TransportPlan>();
    plan->Host = "127.0.0.1";
    plan->Port = peer.Port;
    plan->Timeout = Patience.count();
    TPgSQLProtocol session;
    session.Connect(plan, {});
    {
        TPgSQLCopyIn copy(session, "COPY");
        EXPECT_THROW(copy.Write(Bytes(65536)), EPgError);
    }
    QueryText(session, "BEGIN");
    // T can come only from the answer to BEGIN; had the late Z of the COPY been taken for it, this
    // would be I.
    EXPECT_EQ(session.TransactionStatus(), 'T');
}

}  // namespace
