/*
 * Runs SQL through the connection and record set classes and turns the outcome into a short text
 * that a test can compare in one line. Run and RunMany set the SQL, then the parameters, then
 * execute, and give the rows through Show or else the number of rows affected. Failure takes the
 * same path for statements that are expected to fail.
 */
#pragma once

#include <string>
#include <vector>

#include "pg/session/Connection.h"
#include "records/pg/RecordSet.h"
#include "unit/pg/ServerSession.h"

// Runs statements on connections of their own, and shows results as text: rows end with ";", NULL is "-".
class StatementTest : public ServerTest {
protected:
    using Values = std::vector<Variant>;

    void SetUp() override {
        ServerTest::SetUp();
        if (!IsSkipped()) Open(connection);
    }

    static void Open(TPgSQLConnection& session) {
        session.Settings.Host = ReadEnvironment("PGHOST");
        session.Settings.Port = std::stoi(ReadEnvironment("PGPORT", "5432"));
        session.Settings.Username = ReadEnvironment("PGUSER", "postgres");
        session.Settings.Password = ReadEnvironment("PGPASSWORD");
        session.Settings.Database = ReadEnvironment("PGDATABASE", "postgres");
        session.Connect();
    }

    static void SetValues(TPgSQLCommand& command, const Values& values) {
        // Fills the parameters by position, so SetSQL has to come first for them to exist.
        for (std::size_t i = 0; i < values.size(); ++i) command.Params[static_cast<int>(i)].SetValue(values[i]);
    }

    static std::string Show(const TPgSQLRecordSet& rows) {
        std::string text;
        for (const auto* item : rows.GetStorage()->Items) {
            for (const auto& field : rows.Fields()) {
                // FieldNo counts from 1, so the first field gets no comma. The rows (1, NULL) and
                // (2, x) become "1,-;2,x;", and no rows give an empty text.
                if (field->FieldNo > 1) text += ',';
                const auto value = rows.GetFieldAsVariant(*field, *item);
                text += value.IsNull() ? "-" : value.ToText();
            }
            text += ';';
        }
        return text;
    }

    static std::string Run(TPgSQLConnection& session, std::string_view sql, const Values& values = {}) {
        TPgSQLRecordSet rows(session);
        rows.GetCommand().SetSQL(sql);
        SetValues(rows.GetCommand(), values);
        rows.Execute();
        return rows.ReturnsRows() ? Show(rows) : std::to_string(rows.GetRowsAffected());
    }
    std::string Run(std::string_view sql, const Values& values = {}) { return Run(connection, sql, values); }

    // Once for each row of values.
    std::string RunMany(std::string_view sql, const std::vector<Values>& table) {
        TPgSQLRecordSet rows(connection);
        auto& command = rows.GetCommand();
        command.SetSQL(sql);
        for (int param = 0; param < command.Params.Count(); ++param) {
            std::vector<Variant> column;
            // Turns rows into columns: {1, a} and {2, b} are bound as the arrays 1, 2 and a, b,
            // and executed with a count of 2. A row shorter than the parameter list makes at
            // throw.
            for (const auto& row : table) column.push_back(row.at(static_cast<std::size_t>(param)));
            command.Params[param].SetValueArray(std::move(column));
        }
        rows.Execute(static_cast<int>(table.size()));
        return rows.ReturnsRows() ? Show(rows) : std::to_string(rows.GetRowsAffected());
    }

    // The error's text, or what it brought when it did not fail.
    std::string Failure(std::string_view sql, const Values& values = {}) {
        try {
            // The prefix keeps a result from passing for the text of an error.
            return "no error: " + Run(sql, values);
        } catch (const std::exception& error) {
            return error.what();
        }
    }

    // GoogleTest builds the fixture anew for each test, so settings changed in one do not reach
    // the next.
    TPgSQLConnection connection;
};
