/*
 * Gives Python programs the server's exact decimals as objects that they can read, change, print,
 * compare and convert. A value keeps its base-10000 groups inline or in a Python object, and the
 * latter counts once it is there. NewNumeric fills objects from the server's binary form and Init
 * from Python arguments; GetNumeric turns them back into a TPgNumeric and checks the digits on the
 * way, since programs can write them. Text and truth come from GetNumeric, while int(), float(),
 * non-empty formats and the hash of all but NaN take that text on to decimal.Decimal.
 */
#include "python/types/NumericType.h"

#include <structmember.h>

#include <algorithm>
#include <cmath>

#include "python/Boundary.h"
#include "python/ErrorHandler.h"
#include "python/PythonType.h"
#include "python/TypeDefinition.h"
#include "python/types/DbTypes.h"

namespace {

NumericObject& Of(PyObject* self) { return *reinterpret_cast<NumericObject*>(self); }
bool IsNumeric(PyObject* value) { return PyObject_TypeCheck(value, &NumericType); }

// loadGroup(i) gives the i-th group.
template <class F> PyRef MakeDigits(std::size_t count, F&& loadGroup) {
    PyRef digits = Check(PyTuple_New(static_cast<Py_ssize_t>(count)));
    for (std::size_t i = 0; i < count; ++i) {
        // A new tuple starts with null slots, which its deallocation skips, so a failure halfway
        // frees just the numbers made so far. PyTuple_SET_ITEM takes over the reference that
        // Release gives up.
        PyTuple_SET_ITEM(digits.Get(), static_cast<Py_ssize_t>(i), Check(PyLong_FromLong(loadGroup(i))).Release());
    }
    return digits;
}

// Up to five groups stay inline: 1234.5 is the two groups 1234 and 5000. Six or more become a
// tuple in Digits, and GroupCount stays 0.
template <class F> void SetGroups(NumericObject& numeric, std::size_t count, F&& loadGroup) {
    // The old digits are detached now but released only when the function ends. Releasing them can
    // run a program's code, which then finds the new groups complete.
    const PyRef old(std::exchange(numeric.Digits, nullptr));
    // Without Digits and groups the object is a valid empty value, which is what remains if making
    // the tuple fails.
    numeric.GroupCount = 0;
    if (count <= NumericObject::MaxInlineGroups) {
        for (std::size_t i = 0; i < count; ++i) numeric.Groups[i] = loadGroup(i);
        numeric.GroupCount = static_cast<std::uint16_t>(count);
        return;
    }
    SetMember(numeric.Digits, MakeDigits(count, loadGroup));
}

// Makes the tuple at the first access and keeps it, so later reads return the same object. From
// then on the inline groups are ignored, though GroupCount stays as it was.
PyObject* GetDigits(PyObject* self, void*) {
    return Guard([&] {
        NumericObject& numeric = Of(self);
        if (!numeric.Digits) {
            PyRef digits = MakeDigits(numeric.GroupCount, [&](std::size_t i) { return numeric.Groups[i]; });
            if (!numeric.Digits) SetMember(numeric.Digits, std::move(digits));  // the collector may have run code that sets them
        }
        return PyRef::Borrow(numeric.Digits);
    });
}

// Stores any object unchecked; GetNumeric finds out later whether it is a tuple of groups. Python
// passes a null value for `del`, which leaves neither digits nor groups, so the next read gives an
// empty tuple.
int SetDigits(PyObject* self, PyObject* value, void*) {
    Of(self).GroupCount = 0;
    SetMember(Of(self).Digits, PyRef::Borrow(value));
    return 0;
}

// A program can put anything into `digits`. Values in each other, however many, do not use up the stack.
void Dealloc(PyObject* self) {
    // The digits must be taken out before tp_free, after which self no longer exists.
    PyRef digits(std::exchange(Of(self).Digits, nullptr));
    Py_TYPE(self)->tp_free(self);
    // With c holding b and b holding a as digits, releasing c frees b and then a in this loop, not
    // in nested calls. Each round empties the inner value before the assignment releases it, so
    // its own Dealloc finds nothing to follow. A reference count above 1 means that somebody else
    // still uses the value, whose digits must then stay.
    while (digits && IsNumeric(digits.Get()) && Py_REFCNT(digits.Get()) == 1) {
        digits = PyRef(std::exchange(Of(digits.Get()).Digits, nullptr));
    }
}

// Empty for values that are no numbers. A bool is none.
Ref<TPgNumeric> PythonToNumeric(PyObject* value) {
    switch (GetPythonType(value)) {
        case TPythonType::ptUnicode:
            return New<TPgNumeric>(GetText(value));
        case TPythonType::ptLong:
            // PyLong_AsLongLong fails beyond 64 bits. Comparisons avoid that limit by reading an
            // int through ReadInt.
            return New<TPgNumeric>(std::to_string(CheckNumber(PyLong_AsLongLong(value))));
        case TPythonType::ptFloat: {
            auto numeric = New<TPgNumeric>();
            numeric->SetAsFloat(PyFloat_AS_DOUBLE(value));
            return numeric;
        }
        case TPythonType::ptNaN:
            return New<TPgNumeric>("NaN");
        case TPythonType::ptInfinity:
            return New<TPgNumeric>("Infinity");
        case TPythonType::ptNegInfinity:
            return New<TPgNumeric>("-Infinity");
        default:
            // Null is not an error yet; Init turns it into one.
            return IsNumeric(value) ? GetNumeric(value) : nullptr;
    }
}

// Takes one value to convert, or the four fields: Numeric(0, 1, 0, (1234, 5000)) is 1234.5. The
// content of the four is not checked here, so bad digits surface only when the value is used.
int Init(PyObject* self, PyObject* args, PyObject* keywords) {
    return Guard(ProgrammingError, [&] {
        NumericObject& numeric = Of(self);
        const auto set = [&](int weight, int scale, int sign) {
            numeric.Weight = weight;
            numeric.Scale = scale;
            numeric.Sign = sign;
        };
        switch (CountArguments(args, keywords)) {
            case 1: {
                PyObject* value;
                ReadArguments(args, keywords, "O", {"value"}, &value);
                if (IsNumeric(value)) {
                    // A copy shares the digits object of its source. The reference held here keeps
                    // that object alive even if self is the source, as in `x.__init__(x)`.
                    const PyRef digits = Check(GetDigits(value, nullptr));
                    set(Of(value).Weight, Of(value).Scale, Of(value).Sign);
                    return SetDigits(self, digits.Get(), nullptr);
                }
                // The conversion is complete before any field changes, so a failed one leaves self
                // as it was.
                const Ref<TPgNumeric> number = PythonToNumeric(value);
                if (!number) RaiseWrongType();
                set(number->Weight, number->Scale, number->Sign);
                SetGroups(numeric, number->Digits.size(), [&](std::size_t i) { return number->Digits[i]; });
                return 0;
            }
            case 4: {
                int weight, scale, sign;
                PyObject* digits;
                ReadArguments(args, keywords, "iiiO", {"weight", "scale", "sign", "digits"}, &weight, &scale, &sign, &digits);
                set(weight, scale, sign);
                return SetDigits(self, digits, nullptr);
            }
            default:
                RaiseWrongCount();
        }
    });
}

// Shows the raw fields without GetNumeric, so it also works for an object whose digits GetNumeric
// would refuse. `%S` applies str() to whatever the digits are.
PyObject* Repr(PyObject* self) {
    return Guard([&] {
        const NumericObject& numeric = Of(self);
        const PyRef digits = Check(GetDigits(self, nullptr));
        return Check(PyUnicode_FromFormat("<%s object at %p; weight=%d, scale=%d, sign=%d, digits=%S>", Py_TYPE(self)->tp_name,
                                          self, numeric.Weight, numeric.Scale, numeric.Sign, digits.Get()));
    });
}

PyObject* Str(PyObject* self) {
    return Guard(ProgrammingError, [&] { return NewText(GetNumeric(self)->GetAsString()); });
}

PyRef ToDecimal(PyObject* self) {
    static constinit LibraryObject decimal("decimal", "Decimal");  // finding it again would take as long as the rest
    // Going by text keeps the value from passing through a binary float.
    return Check(PyObject_CallOneArg(decimal.Get(), Check(Str(self)).Get()));
}

// A Decimal knows best how exact numbers of any size round, overflow and look.
template <PyObject* (*Convert)(PyObject*)> PyObject* ConvertDecimal(PyObject* self) {
    // The Decimal is a temporary, which lives to the end of the full expression and so until
    // Convert has returned.
    return Guard([&] { return Check(Convert(ToDecimal(self).Get())); });
}

PyObject* Format(PyObject* self, PyObject* format) {
    return Guard([&] {
        // An empty format, as in `f"{x}"`, gives the text of str() without making a Decimal. With
        // `.2f`, 1234.5 goes through Decimal and becomes 1234.50.
        const bool isPlain = PyUnicode_Check(format) && PyUnicode_GET_LENGTH(format) == 0;
        return Check(isPlain ? Str(self) : PyObject_Format(ToDecimal(self).Get(), format));
    });
}

PyObject* Compare(const TPgNumeric& a, const TPgNumeric& b, int operation) {
    // Two NaNs are equal here, and Hash matches this by giving them all 0. They have no order, so
    // even `<=` is False for them.
    if (a.Sign == TPgNumeric::NaN && b.Sign == TPgNumeric::NaN) return PyBool_FromLong(operation == Py_EQ);
    const std::partial_ordering order = Compare(a, b);
    // An unordered result makes every operator False except `!=`.
    Py_RETURN_RICHCOMPARE(order, 0, operation);
}

// decimal.Decimal, or nothing: a program that has not imported the module has no such value.
PyRef FindDecimal() {
    const PyRef name = NewText("decimal"), module(PyImport_GetModule(name.Get()));
    if (module) return Check(PyObject_GetAttrString(module.Get(), "Decimal"));
    // PyImport_GetModule returns null both for a module that is not loaded and for a failure; only
    // the latter sets an error.
    if (PyErr_Occurred()) throw PythonError{};
    return {};
}

// An int of any size.
Ref<TPgNumeric> ReadInt(PyObject* value) { return New<TPgNumeric>(GetText(Check(PyNumber_ToBase(value, 10)).Get())); }

PyObject* Compare(PyObject* self, PyObject* other, int operation) {
    return Guard([&] {
        const TPythonType type = GetPythonType(other);
        if (type == TPythonType::ptUnknown) {
            // Numbers of any size are Decimals, so they do the comparing.
            const PyRef decimal = FindDecimal();
            if (decimal && Check(PyObject_IsInstance(other, decimal.Get()))) {
                // The numeric stays on the left side, so the operator keeps its direction.
                return Check(PyObject_RichCompare(ToDecimal(self).Get(), other, operation));
            }
        }
        try {
            const Ref<TPgNumeric> a = GetNumeric(self);
            // An int takes the way without the 64-bit limit, so a comparison with 10**30 works.
            Ref<TPgNumeric> b = type == TPythonType::ptLong ? ReadInt(other) : PythonToNumeric(other);
            // Such a float is a whole number. It equals that one, as well as what its shortest text says.
            const bool isLarge = type == TPythonType::ptFloat && std::fabs(PyFloat_AS_DOUBLE(other)) >= 0x1p53;
            // For example, 1e23 has that number as its shortest text, but the float is exactly
            // 99999999999999991611392. The text is tried first; if it differs from self, the exact
            // integer takes its place and decides the result.
            if (isLarge && b->Digits.size() > 0 && ::Compare(*a, *b) != 0) b = ReadInt(Check(PyNumber_Long(other)).Get());
            return b ? Check(Compare(*a, *b, operation)) : PyRef::Borrow(Py_False);
        } catch (const EConvertError&) {
            // One way to get here is a self whose digits GetNumeric refuses.
            RaiseMisuse("illegal comparison");
        }
    });
}

int IsTrue(PyObject* self) {
    // Goes by value and not by the number of groups, because a program can set digits such as (0,
    // 0).
    return Guard(ProgrammingError, [&] { return Compare(*GetNumeric(self), TPgNumeric("0")) != 0 ? 1 : 0; });
}

// Equal numbers of all types have one hash, and a Decimal knows it. But its NaN, unlike ours, does not equal itself.
Py_hash_t Hash(PyObject* self) {
    return Guard(ProgrammingError, [&] { return Of(self).Sign == TPgNumeric::NaN ? 0 : PyObject_Hash(ToDecimal(self).Get()); });
}

PyMemberDef members[] = {{"weight", T_INT, offsetof(NumericObject, Weight), 0,
                          "The power of 10000 by which the first of the `digits` counts, an `int`."},
                         {"scale", T_INT, offsetof(NumericObject, Scale), 0,
                          "The number of decimals that the server declares, an `int`. `str()` shows no zeros at the end."},
                         {"sign", T_INT, offsetof(NumericObject, Sign), 0,
                          "0 for a positive number, 16384 for a negative one, 49152 for \"not a number\",\r\n"
                          "53248 and 61440 for the two infinities."},
                         {}};

PyGetSetDef attributes[] = {
    {"digits", GetDigits, SetDigits, "The digits in groups of four, a tuple of numbers from 0 to 9999.", nullptr}, {}};

PyMethodDef methods[] = {{"__format__", Format, METH_O,
                          "__format__($self, format_spec, /)\n--\n\nThe text that a `decimal.Decimal` of the same value has."},
                         {}};

PyNumberMethods numberMethods = {
    .nb_bool = IsTrue, .nb_int = ConvertDecimal<PyNumber_Long>, .nb_float = ConvertDecimal<PyNumber_Float>};

constexpr HelpText doc = R"(An exact decimal number of any length. `str()` gives its text, which `decimal.Decimal`
takes to calculate; `float()`, `int()` and formats such as `{:.2f}` work as well.
In sets and dicts it is the same key as an `int`, a `Decimal` or a `float` of exactly its
value, which no `float` is for 0.1.)";

}  // namespace

// PyType_GenericNew allocates zeroed memory, so Digits is null, not garbage, when Init first
// replaces it.
PyTypeObject NumericType = {
    .ob_base = TypeHead,
    .tp_name = "postgresql.numeric",
    .tp_basicsize = sizeof(NumericObject),
    .tp_dealloc = Dealloc,
    .tp_repr = Repr,
    .tp_as_number = &numberMethods,
    .tp_hash = Hash,
    .tp_str = Str,
    .tp_flags = Py_TPFLAGS_DEFAULT | Py_TPFLAGS_BASETYPE,
    .tp_doc = doc,
    .tp_richcompare = Compare,
    .tp_methods = methods,
    .tp_members = members,
    .tp_getset = attributes,
    .tp_base = &SpecificType,
    .tp_init = Init,
    .tp_new = PyType_GenericNew,
};

// The wire form is a row of big-endian 16-bit words: number of groups, weight, sign, scale, then
// the groups. 1234.5 arrives as 2, 0, 0, 1, 1234, 5000.
PyObject* NewNumeric(std::string_view wire) {
    return Guard([&] {
        const auto word = [wire](std::size_t index) { return LoadBE<std::uint16_t>(wire.data() + index * 2); };
        PyRef value = Check(reinterpret_cast<PyObject*>(PyObject_New(NumericObject, &NumericType)));
        NumericObject& numeric = Of(value.Get());
        // The weight is signed: 0.0001 is the group 1 with weight -1, which arrives as 65535 and
        // needs the cast to become -1 again.
        numeric.Weight = static_cast<std::int16_t>(word(1));
        numeric.Sign = word(2);
        numeric.Scale = word(3);
        // PyObject_New leaves the fields unset. Digits must be null before SetGroups, which would
        // otherwise release garbage.
        numeric.Digits = nullptr;
        SetGroups(numeric, word(0), [&](std::size_t i) { return word(4 + i); });
        return value;
    });
}

// Returns a separate TPgNumeric with its own copy of the groups, so later changes to the object do
// not reach it. Digits, if present, replaces the inline groups.
Ref<TPgNumeric> GetNumeric(PyObject* value) {
    const NumericObject& numeric = Of(value);
    auto groups = std::vector<std::uint16_t>(numeric.Groups, numeric.Groups + numeric.GroupCount);
    if (numeric.Digits) {
        if (!PyTuple_Check(numeric.Digits)) throw EConvertError("Invalid numeric value");
        groups.clear();
        for (Py_ssize_t i = 0; i < PyTuple_GET_SIZE(numeric.Digits); ++i) {
            PyObject* item = PyTuple_GET_ITEM(numeric.Digits, i);
            // Anything but an int becomes -1 and so fails the range check together with numbers
            // outside 0 to 9999.
            const int group = PyLong_Check(item) ? ToInt(item) : -1;
            if (group < 0 || group > 9999) throw EConvertError("Invalid numeric value");
            groups.push_back(static_cast<std::uint16_t>(group));
        }
    }
    return New<TPgNumeric>(numeric.Weight, numeric.Scale, numeric.Sign, std::move(groups));
}
