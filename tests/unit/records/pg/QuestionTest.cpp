/*
 * Checks that the statements the driver sends of its own accord reach the server's own functions,
 * operators, types and tables, although "public" offers others under the same names. A witness
 * session fills a scratch database with such traps and a small shop schema, and stays connected.
 * The main test opens a new session for each pair of server guise and occasion, lets the occasion
 * put the driver to work, and then asks the witness which trap went off. Asking also clears the
 * record, so a finding belongs to the occasion that has just run.
 */
#include "pg/protocol/Question.h"

#include "pg/catalog/RoutineCall.h"
#include "pg/statement/LargeObject.h"
#include "records/SmartFetch.h"
#include "records/pg/ColumnInfo.h"
#include "records/pg/MetaData.h"
#include "records/pg/Notifications.h"
#include "records/pg/SqlGenerator.h"
#include "records/pg/TypeDescriptor.h"
#include "unit/net/Peer.h"
#include "unit/pg/StatementSession.h"
#include "unit/runtime/ErrorOf.h"

namespace {

// Everything of the server's that has a name has a namesake in "public", which comes first in the search path of all sessions. It
// leaves its number, also when the transaction fails, and raises.
constexpr const char* MakeTraps = R"(
SET search_path = pg_catalog;
CREATE TABLE public.traps (number int, trap text);
CREATE SEQUENCE public.caught;
DO $do$
DECLARE
    number int := 1;
    item record;
BEGIN
    FOR item IN
        SELECT format('public.%I(%s) RETURNS %s', proname, pg_get_function_arguments(oid), pg_get_function_result(oid)) AS code,
               NULL AS trap
        FROM pg_proc WHERE pronamespace = 11 AND prokind = 'f'
        UNION ALL
        SELECT format('public."operator %s"(%s) RETURNS %s', oid, concat_ws(', ', nullif(oprleft, 0)::regtype, oprright::regtype),
                      oprresult::regtype),
               format('OPERATOR public.%s (FUNCTION = public."operator %s", %s RIGHTARG = %s)', oprname, oid,
                      'LEFTARG = ' || nullif(oprleft, 0)::regtype || ',', oprright::regtype)
        FROM pg_operator
        UNION ALL
        SELECT format('public."sum %s"(%s) RETURNS bool', oid, concat_ws(', ', 'bool', nullif(pg_get_function_arguments(oid), ''))),
               format('AGGREGATE public.%I(%s) (SFUNC = public."sum %s", STYPE = bool)', proname,
                      coalesce(nullif(pg_get_function_arguments(oid), ''), '*'), oid)
        FROM pg_proc WHERE pronamespace = 11 AND prokind = 'a'
        UNION ALL
        SELECT format('public."type %s"() RETURNS bool', oid),
               format('DOMAIN public.%I AS pg_catalog.%1$I CHECK (public."type %s"())', typname, oid)
        FROM pg_type WHERE typnamespace = 11 AND typtype = 'b' AND typcategory <> 'A'
        UNION ALL
        SELECT format('public."table %s"() RETURNS bool', oid),
               format('VIEW public.%I AS SELECT * FROM pg_catalog.%1$I WHERE public."table %s"()', relname, oid)
        FROM pg_class WHERE relnamespace = 11 AND relkind IN ('r', 'v')
    LOOP
        BEGIN
            EXECUTE 'CREATE FUNCTION ' || item.code || ' LANGUAGE plpgsql STABLE SECURITY DEFINER AS '
                '''BEGIN PERFORM pg_catalog.setval(''''public.caught'''', ' || number || '); END''';
            IF item.trap IS NOT NULL THEN EXECUTE 'CREATE ' || item.trap; END IF;
            INSERT INTO public.traps VALUES (number, coalesce(item.trap, item.code));
            number := number + 1;
        EXCEPTION WHEN others THEN -- it has a type that only the server's own functions take
        END;
    END LOOP;
END $do$)";

// What the questions are about.
constexpr const char* MakeShop = R"(
CREATE SCHEMA shop;
CREATE TYPE shop.mood AS ENUM ('glad', 'sad');
CREATE TYPE shop.span AS RANGE (SUBTYPE = date);
CREATE DOMAIN shop.spans AS shop.span[];
CREATE TYPE shop.visit AS (days shop.spans, mood shop.mood);
CREATE TABLE shop.people (name text PRIMARY KEY, mood shop.mood, moods shop.mood[], visit shop.visit, free shop.span_multirange,
                          due money, photo bytea);
INSERT INTO shop.people VALUES ('Ann', 'glad', '{sad}', ROW(ARRAY['[2024-01-02,2024-01-05)'::shop.span], 'sad'), '{}', 5);
CREATE TABLE shop.numbers (n int CHECK (n >= 0) REFERENCES shop.numbers (n), UNIQUE (n));
INSERT INTO shop.numbers SELECT generate_series(1, 100);
CREATE SEQUENCE shop.numbering START 1000;
CREATE TABLE shop.visits (code varchar(10), mood shop.mood, day date, total int, PRIMARY KEY (code, mood));
INSERT INTO shop.visits SELECT i, 'sad', date '2024-01-01' + i, i FROM generate_series(1, 150) i;
CREATE TABLE shop.notes AS TABLE shop.visits;  -- without a key
CREATE TABLE shop.clock AS SELECT now();
CREATE FUNCTION shop.pay(a int, b int) RETURNS int LANGUAGE sql AS 'SELECT 1';
CREATE FUNCTION shop.pay(a text, b text) RETURNS int LANGUAGE sql AS 'SELECT 1';
CREATE FUNCTION shop.array_in(a int) RETURNS int LANGUAGE sql AS 'SELECT 1';
GRANT ALL ON SCHEMA shop TO PUBLIC;
GRANT ALL ON ALL TABLES IN SCHEMA shop TO PUBLIC;
GRANT ALL ON ALL SEQUENCES IN SCHEMA shop TO PUBLIC)";

// The traps are numbered from 1 without gaps: each is made in a block with its own exception
// handler, so a CREATE that fails undoes what the block did, and the number goes up only as the
// last step. Their functions are SECURITY DEFINER, so a session that logs in as login_trust can
// set "caught" too, with the rights of the role that made them.
class QuestionTest : public StatementTest {
protected:
    void SetUp() override {
        StatementTest::SetUp();
        if (IsSkipped()) return;
        // A run that broke off may have left the database behind, and FORCE ends sessions that are
        // still in it. The server refuses CREATE DATABASE inside a transaction block, so it goes
        // as a statement of its own instead of sharing one text with the DROP.
        QueryText(connection.GetProtocol(), "DROP DATABASE IF EXISTS beside_traps WITH (FORCE)");
        QueryText(connection.GetProtocol(), "CREATE DATABASE beside_traps");
        login_ = Login();
        login_.Database = "beside_traps";
        witness_.Connect(Plan(), login_);
        QueryText(witness_, MakeShop);
        QueryText(witness_, MakeTraps);
        // Such a setting reaches only sessions that begin later. The witness therefore keeps the
        // path that MakeTraps gave it, pg_catalog alone, and can ask its own questions without
        // setting off a trap. pg_catalog has to be named here after "public", since the server
        // searches it first when a path leaves it out.
        QueryText(witness_, "ALTER DATABASE beside_traps SET search_path = public, pg_catalog, shop");
    }

    void TearDown() override {
        // The witness is still connected, because members are destroyed after TearDown, and
        // without FORCE the server would refuse to drop a database in use. GoogleTest calls
        // TearDown for skipped tests as well, hence the condition.
        if (!IsSkipped()) QueryText(connection.GetProtocol(), "DROP DATABASE beside_traps WITH (FORCE)");
    }

    // Whose code ran since the last call; empty when it was the server's alone.
    std::string GetCaught() {
        // If trap 7 went off, its setval left last_value = 7 and is_called = true, so the join
        // finds row 7. When several went off, only the last one is named. A sequence keeps its
        // value through a rollback, so a trap in a failed transaction is found too.
        const auto trap =
            QueryText(witness_, "SELECT trap FROM public.traps JOIN public.caught ON number = last_value AND is_called");
        // With false as the third argument is_called is off again, so the 1 that is left here does
        // not pass for trap number 1.
        QueryText(witness_, "SELECT setval('public.caught', 1, false)");
        return trap.RowCount() == 0 ? "" : trap.GetValue(0, 0);
    }

    // The questions of the driver. The program's own statements here use nothing that there is a trap for.

    static void AskAboutTypes(TPgSQLConnection& session) {
        session.Settings.TypeOptions.CompositeTypes = session.Settings.TypeOptions.ArrayTypes = true;
        Run(session, "SELECT mood, moods, visit, due FROM shop.people");
        // One parameter has a type of the user's own, one is money and one is binary.
        Run(session, "UPDATE shop.people SET mood = :mood, due = :due, photo = :photo",
            {Variant(std::string("sad")), Variant(2.5), Variant(Bytes(3))});
        // From here on the server writes dates as 02.01.2024 instead of 2024-01-02, also inside
        // the ranges of the composite value.
        Run(session, "SET datestyle = german");
        Run(session, "SELECT visit, free FROM shop.people");
        for (const char* name : {"shop.visit", "double precision"}) TPgType::DescribeByName(session, name);
        // There is another array_in.
        TPgSQLRecordSet rows(session);
        // The function shop.array_in(int) shares its name with the input function of the server's
        // array types. The column must be recognised as an array all the same.
        rows.GetCommand().SetSQL("SELECT moods FROM shop.people");
        rows.Open();
        EXPECT_EQ(rows.Fields()[0].DataType, dtPgArray);
    }

    static void AskAboutTables(TPgSQLConnection& session) {
        // This has the name of shop.notes but the columns of shop.people. The server looks among
        // temporary tables first, so the bare "notes" below means this one, as "pg_temp.notes"
        // does.
        Run(session, "CREATE TEMP TABLE notes AS TABLE shop.people");
        ReadColumnInfos(session, {std::string("pg_temp.notes"), "notes", "shop.numbers"});
        TPgSQLRecordSet rows(session);
        rows.GetCommand().SetSQL("SELECT n FROM shop.numbers");
        rows.Execute();
        rows.DescribeFieldOrigins();
    }

    static void AskForMetaData(TPgSQLConnection& session) {
        TPgSQLMetaData metaData(session);
        // Going through the list that the class itself returns brings in new kinds without a
        // change here.
        for (const auto& kind : metaData.GetMetaDataKindsList()) metaData.GetMetaData(kind, {{"PROCEDURE_NAME", "pay"}});
        // One restriction at a time, with values of several sorts: a word, a list of two schemas,
        // a table's name, single letters and the name of a function.
        const std::pair<const char*, NameValues> restricted[] = {
            {"Tables", {{"SCOPE", "LOCAL"}}},
            {"Tables", {{"TABLE_SCHEMA", "shop, public"}}},
            {"Tables", {{"TABLE_NAME", "people"}}},
            {"Tables", {{"TABLE_TYPE", "m"}}},
            {"Constraints", {{"CONSTRAINT_TYPE", "x"}}},
            {"DataTypes", {{"DATATYPE_TYPE", "r"}}},
            {"DataTypes", {{"DATATYPE_CATEGORY", "E"}}},
            {"DataTypes", {{"TYPINPUT", "enum_in"}}},
        };
        for (const auto& [kind, restrictions] : restricted) metaData.GetMetaData(kind, restrictions);
    }

    static void AskForRoutines(TPgSQLConnection& session) {
        TPgSQLCommand command(session);
        // There are two functions "pay" with two parameters, one for int and one for text. The
        // arguments carry no names, so only their number and types can tell the two apart. The
        // bare name is found because shop is in the search path.
        for (const std::string name : {"pay", "shop.pay", "beside_traps.shop.pay"}) {
            command.CreateProcCall(name, std::vector<PgArgument>{{"", Variant(1)}, {"", Variant(2)}});
            command.Execute();
        }
    }

    static void InsertMany(TPgSQLConnection& session) {
        TPgSQLRecordSet rows(session);
        rows.GetCommand().SetSQL("INSERT INTO shop.numbers VALUES (:n)");
        // Null passes the CHECK, needs no partner for the foreign key and never equals another
        // null for UNIQUE. So 2000 equal rows go in without an error, and can do so again for the
        // next server.
        rows.GetCommand().Params[0].SetValueArray(std::vector(2000, Variant(Variant::NullValue())));
        rows.Execute(2000);
    }

    // Statements that are made for the program's records.
    static void ChangeRecords(TPgSQLConnection& session) {
        const auto read = [&](const char* sql) {
            auto rows = std::make_unique<TPgSQLRecordSet>(session);
            rows->GetCommand().SetSQL(sql);
            return rows;
        };
        const auto run = [&](const TGeneratedSql& sql) {
            TPgSQLCommand command(session);
            sql.SetTo(command);
            command.Execute();
        };
        // All changes up to the ROLLBACK are undone, so the next server finds the shop as it was.
        // Only the numbers drawn from shop.numbering stay used.
        Run(session, "BEGIN");
        // The first table has the key (code, mood), the second has none, so the generator must
        // find a record again in both situations.
        for (const char* table : {"SELECT * FROM shop.visits", "SELECT * FROM shop.notes"}) {
            const auto rows = read(table);
            rows->Open();
            TCustomPgSQLGenerator generator(*rows);
            const auto* record = rows->GetNextRecord();
            run(generator.GenerateRecCountSQL());
            run(generator.GenerateRefreshSQL(*record));
            run(generator.GenerateLockSQL(*record));
            run(generator.GenerateRefreshQuickSQL(*record));
            auto changed = rows->GetRecord();
            rows->PutFieldAsVariant(rows->Fields().FieldByName("total"), changed, Variant(7));
            run(generator.GenerateUpdateSQL(changed, *record));
            // The update has already stored total = 7, so the row now looks like the changed
            // record and not like the one that was read. Deleting it also frees its key for the
            // insert below.
            run(generator.GenerateDeleteSQL(changed));
            // The sequence starts at 1000 and the codes end at 150, so a number drawn from it
            // meets no existing code.
            generator.KeySequence = "shop.numbering";
            run(generator.GenerateInsertSQL(changed));
        }
        // A plain = would find the operator in "public", and the program's own statement would set
        // off a trap. The qualified form keeps whatever is caught attributable to the driver.
        const auto joined = read("SELECT * FROM shop.visits, shop.numbers WHERE n OPERATOR(pg_catalog.=) total");
        joined->Open();
        run(TCustomPgSQLGenerator(*joined).GenerateRefreshQuickSQL(*joined->GetNextRecord()));
        Run(session, "ROLLBACK");

        TSmartFetch visits(read("SELECT * FROM shop.visits"), PgSQLInfo);
        visits.FetchRows = 200;  // one by one, and as lists
        visits.Open();
        while (const auto* record = visits.GetNextRecord()) visits.CheckRecordFetched(*record);
    }

    static void UndoLargeObject(TPgSQLConnection& session) {
        Run(session, "BEGIN");
        TPgSQLLargeObject object(session);
        // The object is created before the savepoint, so it outlives ROLLBACK TO s, while the text
        // written after it is undone. Store then meets an object that exists but has lost its
        // content, and must end without an error.
        object.CreateObject();
        Run(session, "SAVEPOINT s");
        object.Write(0, AsBytes("text"));
        object.WriteBlob();
        Run(session, "ROLLBACK TO s");
        object.Store(session);
    }

    static void UndoRows(TPgSQLConnection& session) {
        Run(session, "BEGIN");
        // This cursor is older than the savepoint and survives the rollback, whereas the one for
        // the rows goes. That some cursor is still open therefore says nothing about these rows.
        Run(session, "DECLARE other CURSOR FOR TABLE shop.numbers");
        Run(session, "SAVEPOINT s");
        TPgSQLRecordSet rows(session);
        rows.FetchAll = false;
        rows.GetCommand().SetSQL("SELECT n FROM shop.numbers");
        rows.Open();
        rows.GetNextRecord();
        Run(session, "ROLLBACK TO s");
        // Rows that have already come are still handed out, and the error follows when the next
        // block is needed. The table must hold more rows than come at first, or the loop would
        // simply end.
        EXPECT_EQ(ErrorOf([&] {
                      while (rows.GetNextRecord()) {
                      }
                  }),
                  "The transaction of these rows is over");
    }

    // On a second session, since the first one has other work before the rows are at their end.
    static void ReadBeside(TPgSQLConnection& session) {
        TPgSQLRecordSet rows(session);
        rows.FetchAll = false;
        rows.GetCommand().SetSQL("SELECT n, now FROM shop.numbers, shop.clock");
        rows.Open();
        auto record = rows.InitRecord();
        Run(session, "SELECT now FROM shop.clock");
        // The zone is given as an abbreviation, not as an offset, and the value is put in while
        // the rows are not yet read to their end.
        rows.PutFieldAsVariant(rows.Fields()[1], record, Variant(std::string("2024-07-01 12:00 CEST")));
    }

    static void Listen(TPgSQLConnection& session) {
        TPgSQLNotificationsHandler handler(session);
        TPgSQLAlerter alerter(handler);
        // PostgreSQL's names hold at most 63 bytes, so this one is longer than the server keeps.
        alerter.EventNames = {std::string(70, 'x')};
        alerter.Start();
    }

    static void AskAgainAfterReset(TPgSQLConnection& session) {
        session.GetProtocol().SetParameterStatus("TimeZone", "");  // as if a pooler had kept it to itself
        session.ResetSession();
        session.Connect();
        session.GetProtocol().ReadServerVersion();
        session.GetProtocol().KeepsPlans();
        session.SetCharset("LATIN1");
        session.SetSchema("shop");
        EXPECT_EQ(session.GetCurrentSchema(), "shop");
    }

    PgSettings login_;
    TPgSQLProtocol witness_;
};

TEST_F(QuestionTest, RunOnlyTheServersCode) {
    const std::pair<const char*, void (*)(TPgSQLConnection&)> occasions[] = {
        {"the set-up of a session", AskAgainAfterReset},
        {"types of the user's own", AskAboutTypes},
        {"where fields come from", AskAboutTables},
        {"metadata", AskForMetaData},
        {"calls by name", AskForRoutines},
        {"many rows", InsertMany},
        {"changes of records", ChangeRecords},
        {"a large object whose transaction was undone in part", UndoLargeObject},
        {"rows whose transaction was undone in part", UndoRows},
        {"rows that are read beside other work", ReadBeside},
        {"notifications", Listen},
    };
    // The bridge must outlive both loops, because each session with protocol 2.0 connects to it.
    // Its first line of output is the port it listens on.
    SupportProgram bridge("protocol20_bridge.py");
    const int oldPort = std::stoi(bridge.ReadLine());
    for (const std::string server : {"a new one", "an old one", "Redshift", "one that speaks protocol 2.0"}) {
        for (const auto& [occasion, ask] : occasions) {
            if (ask == UndoLargeObject && server.ends_with("2.0")) continue;  // the bridge calls no functions
            TPgSQLConnection session;
            session.TakeSettings(connection);
            session.Settings.Database = "beside_traps";
            if (server.ends_with("2.0")) {
                session.Settings.ProtocolVersion = TProtocolVersion::pv20;
                session.Settings.Host = "127.0.0.1";
                session.Settings.Port = oldPort;
                session.Settings.Username = "login_trust";
            }
            session.Connect();
            if (server == "an old one" || server == "Redshift") {
                // The server behind it stays the same and only the driver's idea of it changes.
                // This comes after Connect, so it shapes what the driver asks from here on, and
                // those statements must still run on the real server.
                session.GetProtocol().MajorVersion = 8;
                session.GetProtocol().MinorVersion = 0;
            }
            session.GetProtocol().IsRedshift = server == "Redshift";
            EXPECT_EQ(ErrorOf([&] { ask(session); }), "no error") << occasion << ", " << server;
            // An error alone would not do as evidence: the driver might handle it, and a trap that
            // returns void raises none. The number in the sequence shows in both cases.
            EXPECT_EQ(GetCaught(), "") << occasion << ", " << server;
        }
    }
}

TEST_F(QuestionTest, TextsInThemStayAsTheyAre) {
    // Inside the quotes stand signs that would be operators outside, and a doubled quote that does
    // not end the text. Only the || between the two literals is a real operator, and the joined
    // result shows that nothing in them was altered.
    EXPECT_EQ(QueryText(witness_, QualifyQuestion("SELECT 'it''s 1 = 1' || ' - 2'")).GetValue(0, 0), "it's 1 = 1 - 2");
    EXPECT_EQ(GetCaught(), "");
}

}  // namespace
