/*
 * Calls a stored procedure for a cursor and returns a tuple in which outputs stand beside the
 * program's own argument objects. The parameters are read once, into values for the server and
 * references for the result. Preparing the call yields `sources`, which tells for a place in the
 * result whether it repeats an argument or takes an output. The call runs, a second time if its
 * stored form proves outdated, and the outputs are then picked from the first row by their
 * columns.
 */
#include "pg/catalog/RoutineCall.h"
#include "pg/values/TypeCodes.h"
#include "python/Cursor.h"
#include "python/PythonSequence.h"

namespace {

// What a program passes to a procedure. Its objects come back as they are, apart from those that the call changes.
struct CallArguments {
    std::vector<PgArgument> Values;
    // Runs parallel to Values: Objects[i] is what Values[i] was made from, so an index from
    // `sources` fits both.
    std::vector<PyRef> Objects;

    CallArguments(PyObject* parameters, const std::optional<InputSizes>& sizes) {
        if (parameters && parameters != Py_None) Read(parameters);
        if (!sizes || !parameters) return;
        CheckInputSizes(*sizes, Values.size());
        for (std::size_t i = 0; i < Values.size(); ++i) Values[i].Value = ConvertTo(*sizes, i, std::move(Values[i].Value));
    }

private:
    void Read(PyObject* parameters) {
        TPythonSequence(parameters).ForEach([this](PyObject* key, PyObject* item) {
            // A null key marks an item without a name, which is stored with an empty one. An empty
            // key from the program must therefore be refused, or it would pass for a positional
            // argument.
            std::string name = key ? PyObjectToString(key) : std::string();
            if (key && name.empty()) throw Exception("parameter `` not found");
            Values.push_back({std::move(name), PythonToVariant(item)});
            Objects.push_back(PyRef::Borrow(item));
        });
    }
};

// A function that returns nothing still sends a row.
bool IsNothing(const TFieldDescs& fields) { return fields.Count() == 1 && fields[0].SubDataType == dtPgVoid; }

}  // namespace

PyRef TPythonPostgreSQLCursor::CallProc(std::string_view name, PyObject* parameters) {
    Reset();
    const CallArguments arguments(parameters, GetInputSizes());
    // Reading the parameters may run the program's own code, which may use this very cursor. The
    // second Reset clears what that has left.
    Reset();
    std::vector<int> sources;
    std::vector<std::string> outputs;
    // May run twice, so it replaces `sources` and empties `outputs` instead of adding to them.
    const auto prepare = [&](TPgSQLCommand& command) {
        sources = command.CreateProcCall(name, arguments.Values);
        outputs.clear();
        for (const auto& param : command.Params) {
            if (param->IsOutput()) outputs.push_back(param->Name);
        }
    };
    try {
        Run(prepare, 1);
    } catch (const EPgError& error) {
        if (error.IsFatal()) throw;
        // A second try makes sense only if the command had a stored call to forget. Otherwise the
        // first error goes on to the program unchanged.
        const auto isOutdated = [&](TPgSQLConnection&) { return command_.ForgetOutdatedCall(error); };
        if (!Connection->WithPgConnection(isOutdated)) throw;
        Run(prepare, 1);
    }
    // Without this, a fetch would offer the empty row. With Rows null it reports that the cursor
    // returns no rows.
    if (Rows && IsNothing(Rows->Fields())) {
        Rows = nullptr;
        RowCount = 0;
    }
    if (sources.empty()) return PyRef::Borrow(Py_None);

    // The first row holds the outputs.
    const auto rows = Rows;
    const PyRef row = rows && rows->Count() > 0 ? Check(rows->BuildRow(0, TPythonCursorRowType::rtTuple)) : PyRef();
    PyRef result = Check(PyTuple_New(static_cast<Py_ssize_t>(sources.size())));
    // Without rows this is a list of null pointers of the same length, so the loop can step
    // through it and yields None.
    const auto columns = rows ? FindOutputs(outputs, rows->Fields()) : std::vector<const TFieldDesc*>(outputs.size());
    auto column = columns.begin();
    // A source of 0 or more is an index into the arguments; a negative one takes the next output.
    // With sources {0, -1, 2} the result is the first object, the first output and the third
    // object. The iterator moves on even when a column was not found, which keeps later outputs in
    // step.
    for (std::size_t i = 0; i < sources.size(); ++i) {
        PyObject* value = Py_None;
        if (sources[i] >= 0) {
            value = arguments.Objects[static_cast<std::size_t>(sources[i])].Get();
        } else if (const auto* field = *column++; row && field) {
            // FieldNo counts from 1, the tuple from 0.
            value = PyTuple_GET_ITEM(row.Get(), field->FieldNo - 1);
        }
        PyTuple_SET_ITEM(result.Get(), static_cast<Py_ssize_t>(i), PyRef::Borrow(value).Release());
    }
    return result;
}
