#include "python/types/GeometricTypes.h"

#include <structmember.h>

#include <array>

#include "pg/values/Geometric.h"
#include "python/Boundary.h"
#include "python/ErrorHandler.h"
#include "python/PythonSequence.h"
#include "python/PythonType.h"
#include "python/TypeDefinition.h"
#include "python/types/DbTypes.h"
#include "runtime/Bytes.h"
#include "runtime/Number.h"

namespace {

struct PointObject {
    PyObject_HEAD double X;
    double Y;
};

struct LineObject {
    PyObject_HEAD double A;
    double B;
    double C;
};

// A segment with its ends, or a box with its corners.
struct PairObject {
    PyObject_HEAD PyObject* First;  // points, unless the program has put something else there; so are the members below
    PyObject* Second;
};

struct CircleObject {
    PyObject_HEAD PyObject* Center;
    double Radius;
};

// A path or polygon.
struct PointsObject {
    PyObject_HEAD PyObject* Points;  // a list
    bool IsOpen;                     // of a path that was fetched or made from text
};

PointObject& PointOf(PyObject* self) { return *reinterpret_cast<PointObject*>(self); }
LineObject& LineOf(PyObject* self) { return *reinterpret_cast<LineObject*>(self); }
PairObject& PairOf(PyObject* self) { return *reinterpret_cast<PairObject*>(self); }
CircleObject& CircleOf(PyObject* self) { return *reinterpret_cast<CircleObject*>(self); }
PointsObject& PointsOf(PyObject* self) { return *reinterpret_cast<PointsObject*>(self); }

// Making objects

PyRef NewObject(PyTypeObject& type) { return Check(type.tp_alloc(&type, 0)); }

PyRef MakePoint(double x, double y) {
    PyRef value = NewObject(PointType);
    PointOf(value.Get()).X = x;
    PointOf(value.Get()).Y = y;
    return value;
}

void SetPair(PyObject* self, double x1, double y1, double x2, double y2) {
    SetMember(PairOf(self).First, MakePoint(x1, y1));
    SetMember(PairOf(self).Second, MakePoint(x2, y2));
}

// LoadPoint(i) gives the i-th point as a new object.
template <class F> PyRef MakePointList(std::size_t count, F&& loadPoint) {
    PyRef list = Check(PyList_New(static_cast<Py_ssize_t>(count)));
    for (std::size_t i = 0; i < count; ++i) PyList_SET_ITEM(list.Get(), static_cast<Py_ssize_t>(i), loadPoint(i).Release());
    return list;
}

// Reading arguments

template <std::size_t N> using Names = const char* const (&)[N];

template <std::size_t N> std::array<PyObject*, 4> ParseArguments(PyObject* args, PyObject* keywords, Names<N> names) {
    static_assert(N <= 4);
    constexpr const char* format = &"OOOO"[4 - N];
    std::array<const char*, N + 1> list{};
    std::copy(std::begin(names), std::end(names), list.begin());
    std::array<PyObject*, 4> values{};
    if (!PyArg_ParseTupleAndKeywords(args, keywords, format, const_cast<char**>(list.data()), &values[0], &values[1], &values[2],
                                     &values[3])) {
        throw PythonError{};
    }
    return values;
}

double ToCoordinate(PyObject* value) {
    const TPythonType type = GetPythonType(value);
    if (type != TPythonType::ptLong && type != TPythonType::ptFloat) RaiseWrongType();
    const double number = PyFloat_AsDouble(value);
    if (number == -1 && PyErr_Occurred()) throw PythonError{};
    return number;
}

const PointObject& ToPoint(PyObject* value) {
    if (!value || !PyObject_TypeCheck(value, &PointType)) RaiseWrongType();
    return PointOf(value);
}

template <class T> T ParseValue(PyObject* text) {
    if (!PyUnicode_Check(text)) RaiseWrongType();
    T value;
    try {
        value.SetAsString(GetText(text));
    } catch (const EConvertError&) {
        RaiseMisuse("invalid argument");
    }
    return value;
}

// Constructors

int InitPoint(PyObject* self, PyObject* args, PyObject* keywords) {
    return Guard([&] {
        const auto set = [self](double x, double y) {
            PointOf(self).X = x;
            PointOf(self).Y = y;
            return 0;
        };
        if (CountArguments(args, keywords) == 2) {
            const auto [x, y, unused1, unused2] = ParseArguments(args, keywords, {"x", "y"});
            const double first = ToCoordinate(x);
            return set(first, ToCoordinate(y));
        }
        if (CountArguments(args, keywords) != 1) RaiseWrongCount();
        PyObject* value = ParseArguments(args, keywords, {"value"})[0];
        if (PyObject_TypeCheck(value, &PointType)) return set(PointOf(value).X, PointOf(value).Y);
        const auto point = ParseValue<TPgPoint>(value);
        return set(point.X, point.Y);
    });
}

int InitLine(PyObject* self, PyObject* args, PyObject* keywords) {
    return Guard([&] {
        const auto set = [self](double a, double b, double c) {
            LineOf(self).A = a;
            LineOf(self).B = b;
            LineOf(self).C = c;
            return 0;
        };
        if (CountArguments(args, keywords) == 3) {
            const auto [a, b, c, unused] = ParseArguments(args, keywords, {"a", "b", "c"});
            const double first = ToCoordinate(a), second = ToCoordinate(b);
            return set(first, second, ToCoordinate(c));
        }
        if (CountArguments(args, keywords) != 1) RaiseWrongCount();
        PyObject* value = ParseArguments(args, keywords, {"value"})[0];
        if (PyObject_TypeCheck(value, &LineType)) return set(LineOf(value).A, LineOf(value).B, LineOf(value).C);
        const auto line = ParseValue<TPgLine>(value);
        return set(line.A, line.B, line.C);
    });
}

template <class Value>
int InitPair(PyObject* self, PyObject* args, PyObject* keywords, PyTypeObject& type, Names<2> points, Names<4> coordinates) {
    switch (CountArguments(args, keywords)) {
        case 1: {
            PyObject* value = ParseArguments(args, keywords, {"value"})[0];
            if (PyObject_TypeCheck(value, &type)) {
                const PointObject first = ToPoint(PairOf(value).First), second = ToPoint(PairOf(value).Second);
                SetPair(self, first.X, first.Y, second.X, second.Y);
            } else {
                const auto pair = ParseValue<Value>(value).Points;
                SetPair(self, pair[0].X, pair[0].Y, pair[1].X, pair[1].Y);
            }
            return 0;
        }
        case 2: {
            const auto values = ParseArguments(args, keywords, points);
            const PointObject first = ToPoint(values[0]), second = ToPoint(values[1]);
            SetPair(self, first.X, first.Y, second.X, second.Y);
            return 0;
        }
        case 4: {
            const auto values = ParseArguments(args, keywords, coordinates);
            const double x1 = ToCoordinate(values[0]), y1 = ToCoordinate(values[1]), x2 = ToCoordinate(values[2]);
            SetPair(self, x1, y1, x2, ToCoordinate(values[3]));
            return 0;
        }
        default:
            RaiseWrongCount();
    }
}

int InitLSeg(PyObject* self, PyObject* args, PyObject* keywords) {
    return Guard([&] {
        return InitPair<TPgLSeg>(self, args, keywords, LSegType, {"start", "end"}, {"startx", "starty", "endx", "endy"});
    });
}

int InitBox(PyObject* self, PyObject* args, PyObject* keywords) {
    return Guard([&] {
        return InitPair<TPgBox>(self, args, keywords, BoxType, {"upperright", "lowerleft"},
                                {"upperrightx", "upperrighty", "lowerleftx", "lowerlefty"});
    });
}

int InitCircle(PyObject* self, PyObject* args, PyObject* keywords) {
    return Guard([&] {
        const auto set = [self](double x, double y, double radius) {
            SetMember(CircleOf(self).Center, MakePoint(x, y));
            CircleOf(self).Radius = radius;
            return 0;
        };
        switch (CountArguments(args, keywords)) {
            case 1: {
                PyObject* value = ParseArguments(args, keywords, {"value"})[0];
                if (PyObject_TypeCheck(value, &CircleType)) {
                    const PointObject center = ToPoint(CircleOf(value).Center);
                    return set(center.X, center.Y, CircleOf(value).Radius);
                }
                const auto circle = ParseValue<TPgCircle>(value);
                return set(circle.Center.X, circle.Center.Y, circle.Radius);
            }
            case 2: {
                const auto values = ParseArguments(args, keywords, {"center", "radius"});
                const PointObject center = ToPoint(values[0]);
                return set(center.X, center.Y, ToCoordinate(values[1]));
            }
            case 3: {
                const auto values = ParseArguments(args, keywords, {"centerx", "centery", "radius"});
                const double x = ToCoordinate(values[0]), y = ToCoordinate(values[1]);
                return set(x, y, ToCoordinate(values[2]));
            }
            default:
                RaiseWrongCount();
        }
    });
}

// A list becomes the member itself, shared with the program.
template <class Value> int InitPoints(PyObject* self, PyObject* args, PyObject* keywords) {
    return Guard([&] {
        if (CountArguments(args, keywords) != 1) RaiseWrongCount();
        PyObject* value;
        if (!PyArg_ParseTuple(args, "O", &value)) throw PythonError{};
        if (PyList_CheckExact(value)) {
            for (Py_ssize_t i = 0; i < PyList_GET_SIZE(value); ++i) ToPoint(PyList_GET_ITEM(value, i));
            SetMember(PointsOf(self).Points, PyRef::Borrow(value));
            PointsOf(self).IsOpen = false;
            return 0;
        }
        const auto parsed = ParseValue<Value>(value);
        SetMember(PointsOf(self).Points, MakePointList(parsed.Points.size(), [&](std::size_t i) {
                      return MakePoint(parsed.Points[i].X, parsed.Points[i].Y);
                  }));
        PointsOf(self).IsOpen = !parsed.GetClosed();
        return 0;
    });
}

// Texts. str() shows 15 digits; what goes to the server has as many as it takes.

constexpr int ShownDigits = 15;

std::string PointText(PyObject* value, int digits) {
    const PointObject& point = ToPoint(value);
    return "(" + FloatToText(point.X, digits) + "," + FloatToText(point.Y, digits) + ")";
}

std::string LineText(PyObject* value, int digits) {
    const LineObject& line = LineOf(value);
    return "{" + FloatToText(line.A, digits) + "," + FloatToText(line.B, digits) + "," + FloatToText(line.C, digits) + "}";
}

std::string PairText(PyObject* value, int digits) {
    return PointText(PairOf(value).First, digits) + "," + PointText(PairOf(value).Second, digits);
}
std::string LSegText(PyObject* value, int digits) { return "[" + PairText(value, digits) + "]"; }
std::string BoxText(PyObject* value, int digits) { return "(" + PairText(value, digits) + ")"; }

std::string CircleText(PyObject* value, int digits) {
    return "<" + PointText(CircleOf(value).Center, digits) + "," + FloatToText(CircleOf(value).Radius, digits) + ">";
}

std::string PointsText(PyObject* value, int digits) {
    PyObject* list = PointsOf(value).Points;
    if (!list || !PyList_Check(list)) RaiseWrongType();
    std::string text;
    for (Py_ssize_t i = 0; i < PyList_GET_SIZE(list); ++i) {
        if (i > 0) text += ',';
        text += PointText(PyList_GET_ITEM(list, i), digits);
    }
    return text;
}
std::string PathText(PyObject* value, int digits) { return "[" + PointsText(value, digits) + "]"; }
std::string PolygonText(PyObject* value, int digits) { return "(" + PointsText(value, digits) + ")"; }

template <std::string (*Text)(PyObject*, int)> PyObject* Str(PyObject* self) {
    return Guard([&] { return NewText(Text(self, ShownDigits)); });
}

std::string Shown(double value) { return FloatToText(value, ShownDigits); }
std::string Shown(const PyRef& member) { return std::string(GetText(Check(PyObject_Repr(member.Get())).Get())); }

// A member may be replaced while another one is shown.
PyRef HeldMember(PyObject* member) { return PyRef::Borrow(member ? member : Py_None); }

// <postgresql.point object at 0x7f...; x=1, y=2>
template <class... Fields> PyRef ReprOf(PyObject* self, const Fields&... fields) {
    std::string text;
    ((text += text.empty() ? "" : ", ", text += fields.first, text += '=', text += Shown(fields.second)), ...);
    return Check(PyUnicode_FromFormat("<%s object at %p; %s>", Py_TYPE(self)->tp_name, self, text.c_str()));
}

PyObject* ReprPoint(PyObject* self) {
    return Guard([&] { return ReprOf(self, std::pair("x", PointOf(self).X), std::pair("y", PointOf(self).Y)); });
}
PyObject* ReprLine(PyObject* self) {
    const LineObject& line = LineOf(self);
    return Guard([&] { return ReprOf(self, std::pair("a", line.A), std::pair("b", line.B), std::pair("c", line.C)); });
}
PyObject* ReprLSeg(PyObject* self) {
    return Guard([&] {
        return ReprOf(self, std::pair("start", HeldMember(PairOf(self).First)),
                      std::pair("end", HeldMember(PairOf(self).Second)));
    });
}
PyObject* ReprBox(PyObject* self) {
    return Guard([&] {
        return ReprOf(self, std::pair("upperright", HeldMember(PairOf(self).First)),
                      std::pair("lowerleft", HeldMember(PairOf(self).Second)));
    });
}
PyObject* ReprCircle(PyObject* self) {
    return Guard([&] {
        return ReprOf(self, std::pair("center", HeldMember(CircleOf(self).Center)), std::pair("radius", CircleOf(self).Radius));
    });
}

PyObject* ReprPoints(PyObject* self) {
    return Guard([&] {
        std::string text;
        TPythonSequence(PointsOf(self).Points).ForEach([&](PyObject*, PyObject* point) {
            if (!text.empty()) text += ',';
            text += Shown(PyRef::Borrow(point));
        });
        return Check(PyUnicode_FromFormat("<%s object at %p; points=[%s]", Py_TYPE(self)->tp_name, self, text.c_str()));
    });
}

// Members

PyMemberDef pointMembers[] = {{"x", T_DOUBLE, offsetof(PointObject, X), 0, "The x coordinate, a `float`."},
                              {"y", T_DOUBLE, offsetof(PointObject, Y), 0, "The y coordinate, a `float`."},
                              {}};

PyMemberDef lineMembers[] = {{"a", T_DOUBLE, offsetof(LineObject, A), 0, "A in the equation Ax + By + C = 0, a `float`."},
                             {"b", T_DOUBLE, offsetof(LineObject, B), 0, "B in the equation Ax + By + C = 0, a `float`."},
                             {"c", T_DOUBLE, offsetof(LineObject, C), 0, "C in the equation Ax + By + C = 0, a `float`."},
                             {}};

PyMemberDef lsegMembers[] = {{"start", T_OBJECT, offsetof(PairObject, First), 0, "One end of the segment, a `point`."},
                             {"end", T_OBJECT, offsetof(PairObject, Second), 0, "The other end of the segment, a `point`."},
                             {}};

PyMemberDef boxMembers[] = {{"lowerleft", T_OBJECT, offsetof(PairObject, Second), 0, "The lower left corner, a `point`."},
                            {"upperright", T_OBJECT, offsetof(PairObject, First), 0, "The upper right corner, a `point`."},
                            {}};

PyMemberDef circleMembers[] = {{"center", T_OBJECT, offsetof(CircleObject, Center), 0, "The center, a `point`."},
                               {"radius", T_DOUBLE, offsetof(CircleObject, Radius), 0, "The radius, a `float`."},
                               {}};

PyMemberDef pointsMembers[] = {
    {"points", T_OBJECT, offsetof(PointsObject, Points), 0, "The corners in their order, a list of `point` objects."}, {}};

constexpr auto flags = Py_TPFLAGS_DEFAULT | Py_TPFLAGS_BASETYPE;
constexpr auto containerFlags = flags | Py_TPFLAGS_HAVE_GC;

using Pair = Container<PairObject, &PairObject::First, &PairObject::Second>;
using Circle = Container<CircleObject, &CircleObject::Center>;
using Points = Container<PointsObject, &PointsObject::Points>;

}  // namespace

PyTypeObject GeometricType = {
    .ob_base = TypeHead,
    .tp_name = "postgresql.geometric",
    .tp_basicsize = sizeof(PyObject),
    .tp_flags = flags,
    .tp_doc = "The base of the module's geometric types.",
    .tp_base = &SpecificType,
    .tp_new = PyType_GenericNew,
};

PyTypeObject PointType = {
    .ob_base = TypeHead,
    .tp_name = "postgresql.point",
    .tp_basicsize = sizeof(PointObject),
    .tp_repr = ReprPoint,
    .tp_str = Str<PointText>,
    .tp_flags = flags,
    .tp_doc = "A point of the plane, with its coordinates `x` and `y`.",
    .tp_members = pointMembers,
    .tp_base = &GeometricType,
    .tp_init = InitPoint,
    .tp_new = PyType_GenericNew,
};

PyTypeObject LineType = {
    .ob_base = TypeHead,
    .tp_name = "postgresql.line",
    .tp_basicsize = sizeof(LineObject),
    .tp_repr = ReprLine,
    .tp_str = Str<LineText>,
    .tp_flags = flags,
    .tp_doc = "An infinite line, the points where ax + by + c = 0.",
    .tp_members = lineMembers,
    .tp_base = &GeometricType,
    .tp_init = InitLine,
    .tp_new = PyType_GenericNew,
};

PyTypeObject LSegType = {
    .ob_base = TypeHead,
    .tp_name = "postgresql.lseg",
    .tp_basicsize = sizeof(PairObject),
    .tp_dealloc = Pair::Deallocate,
    .tp_repr = ReprLSeg,
    .tp_str = Str<LSegText>,
    .tp_flags = containerFlags,
    .tp_doc = "The segment between two points.",
    .tp_traverse = Pair::Traverse,
    .tp_clear = Pair::Clear,
    .tp_members = lsegMembers,
    .tp_base = &GeometricType,
    .tp_init = InitLSeg,
    .tp_new = PyType_GenericNew,
};

PyTypeObject BoxType = {
    .ob_base = TypeHead,
    .tp_name = "postgresql.box",
    .tp_basicsize = sizeof(PairObject),
    .tp_dealloc = Pair::Deallocate,
    .tp_repr = ReprBox,
    .tp_str = Str<BoxText>,
    .tp_flags = containerFlags,
    .tp_doc = "A rectangle whose sides are parallel to the axes.",
    .tp_traverse = Pair::Traverse,
    .tp_clear = Pair::Clear,
    .tp_members = boxMembers,
    .tp_base = &GeometricType,
    .tp_init = InitBox,
    .tp_new = PyType_GenericNew,
};

PyTypeObject CircleType = {
    .ob_base = TypeHead,
    .tp_name = "postgresql.circle",
    .tp_basicsize = sizeof(CircleObject),
    .tp_dealloc = Circle::Deallocate,
    .tp_repr = ReprCircle,
    .tp_str = Str<CircleText>,
    .tp_flags = containerFlags,
    .tp_doc = "A circle, with its center and radius.",
    .tp_traverse = Circle::Traverse,
    .tp_clear = Circle::Clear,
    .tp_members = circleMembers,
    .tp_base = &GeometricType,
    .tp_init = InitCircle,
    .tp_new = PyType_GenericNew,
};

PyTypeObject PathType = {
    .ob_base = TypeHead,
    .tp_name = "postgresql.path",
    .tp_basicsize = sizeof(PointsObject),
    .tp_dealloc = Points::Deallocate,
    .tp_repr = ReprPoints,
    .tp_str = Str<PathText>,
    .tp_flags = containerFlags,
    .tp_doc = "Points joined by lines, open or closed.",
    .tp_traverse = Points::Traverse,
    .tp_clear = Points::Clear,
    .tp_members = pointsMembers,
    .tp_base = &GeometricType,
    .tp_init = InitPoints<TPgPath>,
    .tp_new = PyType_GenericNew,
};

PyTypeObject PolygonType = {
    .ob_base = TypeHead,
    .tp_name = "postgresql.polygon",
    .tp_basicsize = sizeof(PointsObject),
    .tp_dealloc = Points::Deallocate,
    .tp_repr = ReprPoints,
    .tp_str = Str<PolygonText>,
    .tp_flags = containerFlags,
    .tp_doc = "The area inside a closed line through points.",
    .tp_traverse = Points::Traverse,
    .tp_clear = Points::Clear,
    .tp_members = pointsMembers,
    .tp_base = &GeometricType,
    .tp_init = InitPoints<TPgPolygon>,
    .tp_new = PyType_GenericNew,
};

// The wire forms are floats in a row. Paths and polygons have a head that ends with the count of points.

namespace {

double Load(std::string_view wire, std::size_t index) { return LoadBE<double>(wire.data() + index * sizeof(double)); }

PyRef LoadPoint(std::string_view wire, std::size_t index) { return MakePoint(Load(wire, index * 2), Load(wire, index * 2 + 1)); }

PyObject* LoadPair(PyTypeObject& type, std::string_view wire) {
    return Guard([&] {
        PyRef value = NewObject(type);
        PairOf(value.Get()).First = LoadPoint(wire, 0).Release();
        PairOf(value.Get()).Second = LoadPoint(wire, 1).Release();
        return value;
    });
}

PyObject* LoadPoints(PyTypeObject& type, std::string_view wire, bool isOpen) {
    return Guard([&] {
        PyRef value = NewObject(type);
        const auto count = LoadBE<std::uint32_t>(wire.data());
        wire.remove_prefix(sizeof count);
        PointsOf(value.Get()).Points = MakePointList(count, [&](std::size_t i) { return LoadPoint(wire, i); }).Release();
        PointsOf(value.Get()).IsOpen = isOpen;
        return value;
    });
}

}  // namespace

PyObject* NewPoint(std::string_view wire) {
    return Guard([&] { return LoadPoint(wire, 0); });
}

PyObject* NewLine(std::string_view wire) {
    return Guard([&] {
        PyRef value = NewObject(LineType);
        LineOf(value.Get()).A = Load(wire, 0);
        LineOf(value.Get()).B = Load(wire, 1);
        LineOf(value.Get()).C = Load(wire, 2);
        return value;
    });
}

PyObject* NewLSeg(std::string_view wire) { return LoadPair(LSegType, wire); }
PyObject* NewBox(std::string_view wire) { return LoadPair(BoxType, wire); }

PyObject* NewCircle(std::string_view wire) {
    return Guard([&] {
        PyRef value = NewObject(CircleType);
        CircleOf(value.Get()).Center = LoadPoint(wire, 0).Release();
        CircleOf(value.Get()).Radius = Load(wire, 2);
        return value;
    });
}

PyObject* NewPath(std::string_view wire) { return LoadPoints(PathType, wire.substr(1), wire[0] == 0); }
PyObject* NewPolygon(std::string_view wire) { return LoadPoints(PolygonType, wire, false); }

std::string GetGeometricText(PyObject* value) {
    constexpr int allDigits = 0;
    const auto is = [value](PyTypeObject& type) { return PyObject_TypeCheck(value, &type) != 0; };
    if (is(PointType)) return PointText(value, allDigits);
    if (is(LineType)) return LineText(value, allDigits);
    if (is(LSegType)) return LSegText(value, allDigits);
    if (is(BoxType)) return BoxText(value, allDigits);
    if (is(CircleType)) return CircleText(value, allDigits);
    if (is(PathType) && PointsOf(value).IsOpen) return PathText(value, allDigits);
    if (is(PathType) || is(PolygonType)) return PolygonText(value, allDigits);
    RaiseWrongType();
}
