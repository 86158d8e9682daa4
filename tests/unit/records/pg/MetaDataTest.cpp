/*
 * Fills a schema on a PostgreSQL server with tables, types and routines whose names need quoting,
 * and compares what the metadata queries say about it with the server's own catalogs. The later
 * tests build routine calls from such descriptions and follow them through: the text of the call,
 * its parameters, the values that come back and the cursors behind them. SetUp puts the schema
 * alone on the search path, so the tests can use bare names, and TearDown drops it. Run and Ask
 * both write a row as "a,b;", which makes their answers comparable.
 */
#include "records/pg/MetaData.h"

#include "pg/values/TypeCodes.h"
#include "sql/PgDialect.h"
#include "unit/pg/StatementSession.h"
#include "unit/runtime/ErrorOf.h"

namespace {

class MetaDataTest : public StatementTest {
protected:
    void SetUp() override {
        StatementTest::SetUp();
        // Nothing may be sent to the server once the base class has skipped the test.
        if (IsSkipped()) return;
        // Drops what an aborted run may have left. The message level keeps the notice about a
        // missing schema quiet.
        Run("SET client_min_messages = warning; DROP SCHEMA IF EXISTS \"Sales Data\" CASCADE; CREATE SCHEMA \"Sales Data\"");
        // System objects are still found, since PostgreSQL searches pg_catalog even if the path
        // doesn't name it.
        Run("SET search_path = \"Sales Data\"");
        // Also creates a sequence for id and an index for the primary key, which the lists of
        // sequences and indexes must include.
        Run("CREATE TABLE plain(id serial PRIMARY KEY, name varchar(20) NOT NULL DEFAULT 'x')");
        // The columns are out of alphabetical order, so sorting by name instead of position would
        // show. The unique constraint brings an index of its own name.
        Run("CREATE TABLE \"Order's\"(\"B\" int, a numeric(10,2), \"the \"\"id\"\"\" int REFERENCES plain,"
            " CONSTRAINT \"Both\" UNIQUE (\"B\", a), CHECK (a > 0))");
        Run("CREATE INDEX \"By a\" ON \"Order's\"(a DESC, \"B\")");
        Run("CREATE VIEW \"A View\" AS SELECT \"B\" FROM \"Order's\"");
        Run("CREATE TYPE \"Mood\" AS ENUM ('sad')");
        Run("CREATE DOMAIN positive AS int");
        Run("CREATE SEQUENCE \"Numbers\"");
        // The first of two overloads: one parameter has a comma, a blank and quotes in its name,
        // the other has no name.
        Run("CREATE FUNCTION \"Add\"(\"A, \"\"b\"\"\" int, int) RETURNS int LANGUAGE sql AS 'SELECT $1 + $2'");
        Run("CREATE FUNCTION \"Add\"(a text, VARIADIC b text[]) RETURNS text LANGUAGE sql AS 'SELECT $1'");
        // An output parameter stands between two that take input, so positions in the call and in
        // the declaration differ.
        Run("CREATE FUNCTION split(a int, OUT b int, INOUT c text) LANGUAGE sql AS 'SELECT 1, $2'");
        Run("CREATE PROCEDURE work(a int, INOUT b int) LANGUAGE sql AS 'SELECT $1 + $2'");
    }

    void TearDown() override {
        // After a skip there is no schema to drop.
        if (!IsSkipped()) Run("DROP SCHEMA \"Sales Data\" CASCADE");
    }

    // The named columns of all rows.
    std::string Ask(std::string_view kind, const NameValues& restrictions, std::initializer_list<const char*> columns) {
        // The rows are only a reference into this object, so they are read completely before it
        // goes out of scope.
        TPgSQLMetaData metaData(connection);
        auto& rows = metaData.GetMetaData(kind, restrictions);
        std::string text;
        while (const auto* row = rows.GetNextRecord()) {
            std::string line;
            for (const auto* column : columns) {
                const auto value = rows.GetFieldAsVariant(rows.Fields().FieldByName(column), *row);
                // Null becomes "-", as in the answers of Run, which keeps it apart from an empty
                // text.
                line += (line.empty() ? "" : ",") + (value.IsNull() ? "-" : value.ToText());
            }
            text += line + ";";
        }
        return text;
    }
};

// What the server itself says about the schema is the truth.
TEST_F(MetaDataTest, AgreesWithTheInformationSchema) {
    // The inner quotes keep capitals and the blank. An unquoted name would be folded to lower
    // case.
    const NameValues tables = {{"TABLE_SCHEMA", "\"Sales Data\""}}, procedures = {{"PROCEDURE_SCHEMA", "\"Sales Data\""}};
    // Columns and Truth must agree in the order of columns and of rows, since neither side is
    // sorted afterwards. The order of the metadata is thus tested too.
    struct Case {
        const char* Kind;
        NameValues Restrictions;
        std::initializer_list<const char*> Columns;
        const char* Truth;
    };
    // The truths are bent to the form of the metadata: BASE TABLE becomes TABLE, and YES becomes
    // 1. A specific_name is the name, an underscore and the routine's number, so split_part takes
    // 16390 from Add_16390 and sorts overloads by number. Constraints ending in _not_null are left
    // out of the comparison. The blanks and small letters in " columns " show that neither matters
    // in a kind.
    const Case cases[] = {
        {"Tables",
         tables,
         {"TABLE_CATALOG", "TABLE_NAME", "TABLE_TYPE"},
         "SELECT table_catalog, table_name, replace(table_type, 'BASE ', '') FROM information_schema.tables"
         " WHERE table_schema = 'Sales Data' ORDER BY 2"},
        {" columns ",
         tables,
         {"TABLE_NAME", "COLUMN_NAME", "POSITION", "NULLABLE", "DEFAULT_VALUE"},
         "SELECT table_name, column_name, ordinal_position, (is_nullable = 'YES')::int, column_default"
         " FROM information_schema.columns WHERE table_schema = 'Sales Data' ORDER BY table_name, ordinal_position"},
        {"Procedures",
         procedures,
         {"PROCEDURE_NAME", "PROCEDURE_TYPE"},
         "SELECT routine_name, routine_type FROM information_schema.routines WHERE routine_schema = 'Sales Data'"
         " ORDER BY 1, split_part(specific_name, '_', 2)::int"},
        {"Indexes",
         tables,
         {"TABLE_NAME", "INDEX_NAME", "UNIQUE"},
         "SELECT tablename, indexname, (indexdef LIKE 'CREATE UNIQUE%')::int FROM pg_indexes WHERE schemaname = 'Sales Data'"
         " ORDER BY 1, 2"},
        {"IndexColumns",
         {{"TABLE_SCHEMA", "\"Sales Data\", public"}, {"INDEX_NAME", "\"Both\""}},
         {"COLUMN_NAME", "COLUMN_POSITION"},
         "SELECT column_name, ordinal_position FROM information_schema.key_column_usage WHERE constraint_name = 'Both' ORDER BY "
         "2"},
        {"Constraints",
         tables,
         {"TABLE_NAME", "CONSTRAINT_NAME", "CONSTRAINT_TYPE"},
         "SELECT table_name, constraint_name, constraint_type FROM information_schema.table_constraints"
         " WHERE constraint_schema = 'Sales Data' AND constraint_name NOT LIKE '%_not_null' ORDER BY 1, 2"},
        {"ConstraintColumns",
         {{"TABLE_SCHEMA", "\"Sales Data\""}, {"CONSTRAINT_NAME", "\"Both\""}},
         {"TABLE_NAME", "COLUMN_NAME"},
         "SELECT table_name, column_name FROM information_schema.key_column_usage WHERE constraint_name = 'Both'"
         " ORDER BY ordinal_position"},
        {"DataTypes",
         {{"DATATYPE_SCHEMA", "\"Sales Data\""}, {"DATATYPE_TYPE", "Domain"}},
         {"DATATYPE_NAME"},
         "SELECT domain_name FROM information_schema.domains WHERE domain_schema = 'Sales Data'"},
        {"Sequences",
         {{"SCOPE", "local"}},
         {"TABLE_CATALOG", "SEQUENCE_SCHEMA", "SEQUENCE_NAME"},
         "SELECT sequence_catalog, sequence_schema, sequence_name FROM information_schema.sequences"
         " WHERE sequence_schema = 'Sales Data' ORDER BY 3"},
        {"Schemas", {}, {"SCHEMA_NAME"}, "SELECT schema_name FROM information_schema.schemata ORDER BY 1"},
        {"Databases",
         {},
         {"DATABASE_NAME", "DATABASE_CHARSET"},
         "SELECT datname, pg_encoding_to_char(encoding) FROM pg_database ORDER BY 1"},
        {"Users", {}, {"USER_NAME"}, "SELECT rolname FROM pg_roles WHERE rolcanlogin ORDER BY 1"},
    };
    for (const auto& [kind, restrictions, columns, truth] : cases) {
        const auto expected = Run(truth);
        // An empty truth would agree with an empty answer and prove nothing.
        EXPECT_NE(expected, "") << kind;
        EXPECT_EQ(Ask(kind, restrictions, columns), expected) << kind;
    }

    // One function that returns a value, one with output parameters and one procedure.
    for (const auto* name : {"\"Add\"", "split", "work"}) {
        const bool returnsValue = name == std::string("\"Add\"");
        // Of the two overloads of "Add", min picks one, and the metadata must describe the same
        // one when no overload is asked for. An unnamed parameter is an empty text in the
        // information schema and null in the metadata, hence nullif.
        const auto expected =
            Run("SELECT nullif(parameter_name, ''), ordinal_position, CASE parameter_mode WHEN 'INOUT' THEN 'IN/OUT' ELSE"
                " parameter_mode END FROM information_schema.parameters WHERE specific_name = (SELECT min(specific_name) FROM"
                " information_schema.routines WHERE routine_name = :name) ORDER BY 2",
                {Variant(PgSQLInfo.UnQuote(name))});
        // The metadata lists a returned value as an unnamed output at position 0. The information
        // schema has no such row, so it is put in front for "Add".
        EXPECT_EQ(Ask("ProcedureParameters", {{"PROCEDURE_SCHEMA", "\"Sales Data\""}, {"PROCEDURE_NAME", name}},
                      {"PARAMETER_NAME", "POSITION", "DIRECTION"}),
                  (returnsValue ? "-,0,OUT;" : "") + expected);
    }
}

TEST_F(MetaDataTest, Restrictions) {
    const auto name = {"TABLE_NAME"};
    // Unquoted names are folded, so PLAIN finds plain. With the scope LOCAL the given schema
    // doesn't count, or "ignored" would leave no rows.
    EXPECT_EQ(Ask("tables", {{"TABLE_NAME", "PLAIN"}, {"SCOPE", "LOCAL"}, {"TABLE_SCHEMA", "ignored"}}, name), "plain;");
    // Quoted, the capitals stay, and no table has that name.
    EXPECT_EQ(Ask("tables", {{"TABLE_NAME", "\"PLAIN\""}}, name), "");
    EXPECT_EQ(Ask("tables", {{"TABLE_NAME", "\"Order's\""}}, name), "Order's;");
    // The quote marks belong to the name that is looked for. As a part of the SQL, the condition
    // would hold for each table.
    EXPECT_EQ(Ask("tables", {{"TABLE_NAME", "x' OR 'a' = 'a"}}, name), "");
    EXPECT_EQ(Ask("tables", {{"TABLE_TYPE", "view"}, {"SCOPE", "LOCAL"}}, name), "A View;");
    EXPECT_EQ(Ask("procedures", {{"PROCEDURE_TYPE", "PROCEDURE"}, {"SCOPE", "LOCAL"}}, {"PROCEDURE_NAME"}), "work;");
    // An aggregate of the system, reported as a function and found without a schema or scope.
    EXPECT_EQ(Ask("procedures", {{"PROCEDURE_NAME", "bool_and"}}, {"PROCEDURE_NAME", "PROCEDURE_TYPE"}), "bool_and,FUNCTION;");
    // The direction belongs to each column of an index: a was declared DESC, "B" was not.
    EXPECT_EQ(Ask("indexcolumns", {{"INDEX_NAME", "\"By a\""}}, {"COLUMN_NAME", "DESCENDING"}), "a,1;B,0;");
    EXPECT_EQ(Ask("constraints", {{"CONSTRAINT_TYPE", "Foreign Key"}, {"TABLE_NAME", "\"Order's\""}}, {"CONSTRAINT_TYPE"}),
              "FOREIGN KEY;");
    // The one-letter form means the same as the words above.
    EXPECT_EQ(Ask("constraints", {{"CONSTRAINT_TYPE", "F"}, {"TABLE_NAME", "\"Order's\""}}, {"CONSTRAINT_TYPE"}), "FOREIGN KEY;");
    EXPECT_EQ(Ask("datatypes", {{"DATATYPE_TYPE", "D"}, {"DATATYPE_NAME", "positive"}}, {"DATATYPE_TYPE"}), "domain;");
    // The function may be given bare, with its schema or in capitals. The domain over int doesn't
    // appear, as domains have an input function of their own.
    for (const auto* name : {"int4in", "pg_catalog.int4in", "INT4IN"}) {
        EXPECT_EQ(Ask("datatypes", {{"TYPINPUT", name}}, {"DATATYPE_NAME"}), "int4;") << name;
    }

    // A composite type has columns like a table, and its TABLE_OID leads from the type to them.
    Run("CREATE TYPE pg_temp.place AS (x int, y text)");
    const auto place = Ask("datatypes", {{"DATATYPE_NAME", "place"}}, {"TABLE_OID"});
    // Ask ends the row with ";", which must not get into the number.
    EXPECT_EQ(Ask("columns", {{"TABLE_OID", place.substr(0, place.size() - 1)}}, {"TABLE_NAME", "COLUMN_NAME"}),
              "place,x;place,y;");

    // The second routine of a name is the same one for every question.
    const NameValues second = {{"PROCEDURE_NAME", "\"Add\""}, {"PROCEDURE_OVERLOAD", "2"}};
    // The overload that takes texts was created second. The unnamed first row is its result.
    EXPECT_EQ(Ask("procedureparameters", second, {"PARAMETER_NAME", "DIRECTION"}), "-,OUT;a,IN;b,IN;");

    // Old databases have types with numbers beyond 2^31.
    Run("BEGIN");
    Run("CREATE DOMAIN late AS int");
    // Must come before the function is created, so that its signature holds the new number. As a
    // signed 32-bit integer 4000000000 would turn into -294967296. The change to the catalog lives
    // only until the ROLLBACK below.
    Run("UPDATE pg_type SET oid = 4000000000 WHERE typname = 'late'");
    Run("CREATE FUNCTION wait(late) RETURNS int AS 'SELECT 1' LANGUAGE sql");
    // The result comes first, with 23 for int, and then the parameter of the type late.
    EXPECT_EQ(Ask("procedureparameters", {{"PROCEDURE_NAME", "wait"}}, {"DATA_TYPE"}), "23;4000000000;");
    EXPECT_EQ(Ask("datatypes", {{"DATATYPE_OID", "4000000000"}}, {"DATATYPE_NAME", "DATATYPE_OID"}), "late,4000000000;");
    Run("ROLLBACK");

    // An empty kind lists the kinds there are.
    EXPECT_EQ(Ask("", {}, {"METADATA_NAME"}),
              "Columns;ConstraintColumns;Constraints;DataTypes;Databases;IndexColumns;Indexes;MetaDataKinds;"
              "ProcedureParameters;Procedures;Restrictions;Schemas;Sequences;Tables;Users;");
    // SCOPE is used with Sequences above but isn't in this list.
    EXPECT_EQ(Ask("restrictions", {{"METAINFO_NAME", "Sequences"}}, {"METADATA_NAME", "RESTRICTION_NAME"}),
              "sequences,SEQUENCE_SCHEMA;sequences,SEQUENCE_NAME;sequences,SEQUENCE_OID;");
    // pg_class lives in another schema, so the answer is empty and no error.
    EXPECT_EQ(Ask("IndexColumns", {{"TABLE_SCHEMA", "public"}, {"TABLE_NAME", "pg_class"}}, {"INDEX_NAME"}), "");
    // A kind that isn't known raises, unlike a restriction that matches nothing.
    for (const auto* kind : {"roles", "userdefinedtypes", "x"}) EXPECT_THROW(Ask(kind, {}, {}), Exception) << kind;
    // This kind needs restrictions; the others asked without them above do not.
    EXPECT_THROW(Ask("procedureparameters", {}, {}), Exception);
}

// Calls as a C++ program makes them. What Python does with them is tested in Python.

TEST_F(MetaDataTest, DescribesCalls) {
    // A function with one result is selected directly, one with several outputs or a set of rows
    // through FROM, and a procedure is called. Pure outputs of a function are left out, so split
    // gets a and c but not b. A blank in a parameter's name becomes an underscore in the
    // placeholder, and an unnamed parameter goes by its number. The schema appears only where the
    // program gave one.
    const std::pair<const char*, const char*> cases[] = {
        {"\"Add\"", "SELECT \"Add\"(:\"A,_\"\"b\"\"\", :\"2\")"},
        {"\"Add\":2", "SELECT \"Add\"(:a, VARIADIC :b)"},
        {"SPLIT", "SELECT * FROM split(:a, :c)"},
        {"\"Sales Data\".work", "CALL \"Sales Data\".work(:a, :b)"},
        {"generate_series", "SELECT * FROM generate_series(:\"1\", :\"2\", :\"3\")"},
    };
    TPgSQLCommand command(connection);
    for (const auto& [name, text] : cases) EXPECT_EQ(command.CreateProcCall(name), text);
    // An overload too many, the wrong case, a suffix that is no number, text behind the name and
    // the wrong schema.
    for (const auto* name : {"\"Add\":3", "add", "work:x", "work(1, 2); DROP TABLE plain", "public.work"}) {
        EXPECT_THROW(command.CreateProcCall(name), Exception) << name;
    }
    EXPECT_EQ(command.GetSQLType(), TParsedSQLType::qtSelectProc);  // The last success stays.
}

TEST_F(MetaDataTest, OutputParametersTakeWhatComesBack) {
    TPgSQLCommand command(connection);
    command.CreateProcCall("split");
    command.Params.FindParam("a")->SetValue(std::int32_t{5});
    command.Params.FindParam("c")->SetValue("it's");
    command.Execute();
    // The first column of the result goes into b and the second into c, passing over the input a.
    EXPECT_EQ(command.Params.FindParam("b")->GetItemValue().ToInt64(), 1);
    EXPECT_EQ(command.Params.FindParam("c")->GetItemValue().ToText(), "it's");

    // Describes the next call on the same command, so the parameters are now those of work: a and
    // b.
    command.CreateProcCall("work");
    command.Params[0].SetValue(std::int32_t{5});
    command.Params[1].SetValue(std::int32_t{6});
    command.Execute();
    // 5 + 6, returned through the parameter that also brought the 6.
    EXPECT_EQ(command.Params[1].GetItemValue().ToInt64(), 11);

    for (const bool asInteger : {false, true}) {
        // Set before the call is described, because that is when the parameters get their types.
        command.ParamOptions.OidAsInteger = asInteger;
        command.CreateProcCall("pg_catalog.lo_unlink");
        // Position 0 is the result, so the argument is at 1.
        EXPECT_EQ(command.Params[1].DataType, asInteger ? dtInt32 : dtPgLargeObject);
    }

    // A parameter that cannot hold the result.
    command.SetSQL("SELECT 1 WHERE 1 = :a");
    command.Params[0].SetValue(std::int32_t{1});
    // Added by hand, so the command has an output without any routine. Execute tries to put the
    // first column there, and the integer 1 is no point.
    command.Params.Add(std::make_unique<TParamDesc>("b")).Direction = TParamDirection::pdOutput;
    command.Params[1].DataType = dtPgPoint;
    EXPECT_THROW(command.Execute(), Exception);

    command.SetSQL("SELECT 'infinity'::timestamp");
    command.Params.Add(std::make_unique<TParamDesc>("b")).Direction = TParamDirection::pdOutput;
    // Here the output has no type set, and still infinity can't be converted.
    EXPECT_THROW(command.Execute(), EConvertError);
}

// By then somebody has replaced it.
TEST_F(MetaDataTest, ValuesFindTheirParametersInAnotherOrder) {
    Run("CREATE FUNCTION move(source int, target int, OUT less int, OUT more int) LANGUAGE sql AS"
        " 'SELECT source - target, source + target'");
    TPgSQLCommand command(connection);
    EXPECT_EQ(command.CreateProcCall("move"), "SELECT * FROM move(:source, :target)");
    command.Params.FindParam("source")->SetValue(1);
    command.Params.FindParam("target")->SetValue(2);
    // The new function swaps both inputs and both outputs. The call has to match by name when it
    // is executed: by position source would be 2 and target 1, and less would come out as 1 or,
    // from the first column, as 3.
    Run("DROP FUNCTION move");
    Run("CREATE FUNCTION move(target int, source int, OUT more int, OUT less int) LANGUAGE sql AS"
        " 'SELECT source + target, source - target'");
    command.Execute();
    EXPECT_EQ(command.Params.FindParam("less")->GetItemValue().ToInt64(), -1);
    EXPECT_EQ(command.Params.FindParam("more")->GetItemValue().ToInt64(), 3);
}

TEST_F(MetaDataTest, CallsTakeParametersOfTheProgram) {
    Run("CREATE FUNCTION half(n int, OUT half int, OUT rest int) LANGUAGE sql AS 'SELECT n / 2, n % 2'");
    Run("CREATE FUNCTION twice(n int) RETURNS int LANGUAGE sql AS 'SELECT n * 2'");
    Run("CREATE FUNCTION twice(n text) RETURNS text LANGUAGE sql AS 'SELECT n || n'");
    Run("CREATE PROCEDURE raise_it(INOUT n int, step int) LANGUAGE plpgsql AS 'BEGIN n := n + step; END'");
    struct Case {
        const char* Name;
        std::vector<TParamDirection> Directions;
        const char *Text, *Values;
    };
    using enum TParamDirection;
    // The directions describe what the program has set up, and Values what the parameters hold
    // afterwards, in their order. half divides 7 into 3 and 1. The second twice joins "7" and "7"
    // to "77", which the integer result takes as 77. pdUnknown counts as an input.
    const Case cases[] = {{"half", {pdInput, pdOutput, pdOutput}, "SELECT * FROM half(:p0)", "7 3 1 "},
                          {"twice", {pdResult, pdUnknown}, "SELECT twice(:p1)", "14 7 "},
                          {"twice:2", {pdResult, pdUnknown}, "SELECT twice(:p1)", "77 7 "},
                          {"raise_it", {pdInputOutput, pdInput}, "CALL raise_it(:p0, :p1)", "14 7 "}};
    for (const auto& [name, directions, text, values] : cases) {
        TPgSQLCommand command(connection);
        for (const auto direction : directions) {
            // The count is taken before the parameter is added, so names start at p0.
            auto& param = command.Params.Add(std::make_unique<TParamDesc>("p" + std::to_string(command.Params.Count())));
            param.Direction = direction;
            param.DataType = dtInt32;
            // Outputs start with 7 too, so one that isn't filled shows up in the comparison.
            param.SetValue(7);
        }
        // With false the parameters set up here are kept and matched to the routine by position
        // and direction, as their names don't occur in it.
        EXPECT_EQ(command.CreateProcCall(name, false), text);
        command.Execute();
        std::string found;
        for (const auto& param : command.Params) found += param->GetItemValue().ToText() + " ";
        EXPECT_EQ(found, values) << name;
    }
}

TEST_F(MetaDataTest, ReadsBehindACursor) {
    Run("CREATE FUNCTION numbers(c refcursor) RETURNS refcursor LANGUAGE plpgsql AS"
        " 'BEGIN OPEN c FOR SELECT i FROM generate_series(1, 3) i; RETURN c; END'");
    TPgSQLCommand call(connection);
    TPgSQLRecordSet rows(connection);
    rows.GetCommand().SetCursor("x");
    // There is no cursor of that name.
    EXPECT_THROW(rows.Execute(), Exception);

    // A cursor lasts until its transaction ends, so the call and the reading must share one.
    connection.GetInternalTransaction().StartTransaction();
    call.CreateProcCall("numbers");
    // The name has capitals, a blank and quotes, so it only works if it is quoted when the rows
    // are fetched.
    call.Params[1].SetValue("The \"Cursor\"");
    call.Execute();
    rows.GetCommand().SetCursor(call.Params[0].GetItemValue().ToText());
    rows.Execute();
    EXPECT_EQ(Show(rows), "1;2;3;");

    // Opened on the call itself, each time anew.
    rows.Close();
    // Now the record set makes the call itself and reads from the cursor that comes back.
    rows.GetCommand().CreateProcCall("numbers");
    for (const char* name : {"one", "two"}) {
        // A new name in each round proves that the call is made again and the former cursor isn't
        // reused.
        rows.GetCommand().Params[1].SetValue(name);
        rows.Open();
        EXPECT_EQ(Show(rows), "1;2;3;");
        EXPECT_EQ(rows.GetCommand().Params[0].GetItemValue().ToText(), name);
        rows.Close();
    }
    // Opens a, b and d but leaves c null, with a number among the cursors.
    Run("CREATE FUNCTION several(OUT a refcursor, OUT n int, OUT b refcursor, OUT c refcursor, OUT d refcursor) LANGUAGE plpgsql "
        "AS"
        " 'BEGIN OPEN a FOR SELECT 1; OPEN b FOR SELECT 2; OPEN d FOR SELECT 4; END'");
    rows.GetCommand().CreateProcCall("several");
    rows.Open();
    auto found = Show(rows);
    // Opening has read the first cursor. This goes on with the rest, passing over the number and
    // the null cursor, and ends with null.
    while (const auto* cursor = rows.GetCommand().NextRefCursorParam()) {
        TPgSQLRecordSet others(connection);
        others.GetCommand().SetCursor(cursor->GetItemValue().ToText());
        others.Open();
        found += Show(others);
    }
    EXPECT_EQ(found, "1;2;4;");
    rows.Close();
    Run("CREATE FUNCTION nothing() RETURNS refcursor LANGUAGE sql AS 'SELECT NULL::refcursor'");
    rows.GetCommand().CreateProcCall("nothing");
    // A null cursor has no rows behind it, and that is an error rather than an empty result.
    EXPECT_EQ(ErrorOf([&] { rows.Open(); }), "SQL statement doesn't return rows");
    // Ends the transaction and its cursors before TearDown drops the schema.
    connection.GetInternalTransaction().Rollback();
}

}  // namespace
