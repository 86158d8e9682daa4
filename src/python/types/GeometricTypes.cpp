/*
 * Makes the Python objects for geometric values and turns them back into text for the server.
 * Point, line, segment, box and circle are described by a Shape; their constructors, texts and
 * wire readers go through one flat array of up to four numbers, which the shape's members map to
 * floats and point objects. Paths and polygons hold a list of points and have functions of their
 * own. A program can put other objects into the members meant for points, so the functions that
 * read coordinates check them at each use.
 */
#include "python/types/GeometricTypes.h"

#include <structmember.h>

#include <algorithm>
#include <array>
#include <span>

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
    // It decides the brackets of the text for the server, while str() takes them from the type.
    bool IsOpen;                     // of a path that was fetched or made from text
};

PointObject& PointOf(PyObject* self) { return *reinterpret_cast<PointObject*>(self); }
PointsObject& PointsOf(PyObject* self) { return *reinterpret_cast<PointsObject*>(self); }

const PointObject& ToPoint(PyObject* value) {
    // Subclasses of point pass. Null is a member that was deleted or never set.
    if (!value || !PyObject_TypeCheck(value, &PointType)) RaiseWrongType();
    return PointOf(value);
}

// Values of a fixed size are numbers in the end, as on the wire. A point is two of them.
using Numbers = std::array<double, 4>;

// The places that a value does not need become 0 and are not read later.
Numbers NumbersOf(const TPgPoint& point) { return {point.X, point.Y}; }
Numbers NumbersOf(const TPgLine& line) { return {line.A, line.B, line.C}; }
Numbers NumbersOf(const TPgTwoPoints& pair) { return {pair.Points[0].X, pair.Points[0].Y, pair.Points[1].X, pair.Points[1].Y}; }
Numbers NumbersOf(const TPgCircle& circle) { return {circle.Center.X, circle.Center.Y, circle.Radius}; }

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
template <class T> Numbers ParseNumbers(PyObject* text) { return NumbersOf(ParseValue<T>(text)); }

// The members, the marks in the text and the floats on the wire must agree in number. A circle has
// three: its center counts as two and the radius as one.
struct Shape {
    PyTypeObject& Type;
    std::span<PyMemberDef> Members;  // numbers and points, in the order of the wire
    std::string_view Text;           // with a # for each number
    Numbers (*Parse)(PyObject* text);
    std::array<const char*, 5> Coordinates{};  // names of the arguments, when there are numbers in place of points
};

// The empty item at the end stops the interpreter's reading. The span in the shape leaves it out,
// so loops over the members see just the two real ones.
PyMemberDef pointMembers[] = {{"x", T_DOUBLE, offsetof(PointObject, X), 0, "The x coordinate, a `float`."},
                              {"y", T_DOUBLE, offsetof(PointObject, Y), 0, "The y coordinate, a `float`."},
                              {}};
// Point and line name no coordinates, since their members are numbers already.
constexpr Shape pointShape{PointType, {pointMembers, 2}, "(#,#)", ParseNumbers<TPgPoint>};

PyMemberDef lineMembers[] = {{"a", T_DOUBLE, offsetof(LineObject, A), 0, "A in the equation Ax + By + C = 0, a `float`."},
                             {"b", T_DOUBLE, offsetof(LineObject, B), 0, "B in the equation Ax + By + C = 0, a `float`."},
                             {"c", T_DOUBLE, offsetof(LineObject, C), 0, "C in the equation Ax + By + C = 0, a `float`."},
                             {}};
constexpr Shape lineShape{LineType, {lineMembers, 3}, "{#,#,#}", ParseNumbers<TPgLine>};

PyMemberDef lsegMembers[] = {{"start", T_OBJECT, offsetof(PairObject, First), 0, "One end of the segment, a `point`."},
                             {"end", T_OBJECT, offsetof(PairObject, Second), 0, "The other end of the segment, a `point`."},
                             {}};
constexpr Shape lsegShape{
    LSegType, {lsegMembers, 2}, "[(#,#),(#,#)]", ParseNumbers<TPgLSeg>, {"startx", "starty", "endx", "endy"}};

PyMemberDef boxMembers[] = {{"upperright", T_OBJECT, offsetof(PairObject, First), 0, "The upper right corner, a `point`."},
                            {"lowerleft", T_OBJECT, offsetof(PairObject, Second), 0, "The lower left corner, a `point`."},
                            {}};
constexpr Shape boxShape{
    BoxType, {boxMembers, 2}, "((#,#),(#,#))", ParseNumbers<TPgBox>, {"upperrightx", "upperrighty", "lowerleftx", "lowerlefty"}};

PyMemberDef circleMembers[] = {{"center", T_OBJECT, offsetof(CircleObject, Center), 0, "The center, a `point`."},
                               {"radius", T_DOUBLE, offsetof(CircleObject, Radius), 0, "The radius, a `float`."},
                               {}};
constexpr Shape circleShape{
    CircleType, {circleMembers, 2}, "<(#,#),#>", ParseNumbers<TPgCircle>, {"centerx", "centery", "radius"}};

PyMemberDef pointsMembers[] = {
    {"points", T_OBJECT, offsetof(PointsObject, Points), 0, "The corners in their order, a list of `point` objects."}, {}};

// Members and numbers

template <class T> T& MemberOf(PyObject* self, const PyMemberDef& member) {
    return *reinterpret_cast<T*>(reinterpret_cast<char*>(self) + member.offset);
}

double* AddPoint(double* to, PyObject* value) {
    const PointObject& point = ToPoint(value);
    *to++ = point.X;
    *to++ = point.Y;
    return to;
}

Numbers GetNumbers(PyObject* self, const Shape& shape) {
    // It starts without values, and for a point the last two stay so: a reader must not go past
    // the shape's own numbers.
    Numbers numbers;
    double* next = numbers.data();
    for (const auto& member : shape.Members) {
        if (member.type == T_DOUBLE) {
            *next++ = MemberOf<double>(self, member);
        } else {
            next = AddPoint(next, MemberOf<PyObject*>(self, member));
        }
    }
    return numbers;
}

// The constructor does not run. The memory is zero, so object members start as null, which release
// and collection allow for.
PyRef NewObject(PyTypeObject& type) { return Check(type.tp_alloc(&type, 0)); }

PyRef MakePoint(double x, double y) {
    PyRef value = NewObject(PointType);
    PointOf(value.Get()).X = x;
    PointOf(value.Get()).Y = y;
    return value;
}

void SetNumbers(PyObject* self, const Shape& shape, const Numbers& numbers) {
    const double* next = numbers.data();
    for (const auto& member : shape.Members) {
        if (member.type == T_DOUBLE) {
            MemberOf<double>(self, member) = *next++;
        } else {
            // The points are new objects, so two segments made from the same point do not share
            // it.
            SetMember(MemberOf<PyObject*>(self, member), MakePoint(next[0], next[1]));
            next += 2;
        }
    }
}

// LoadPoint(i) gives the i-th point as a new object.
template <class F> PyRef MakePointList(Py_ssize_t count, F&& loadPoint) {
    PyRef list = Check(PyList_New(count));
    // PyList_SET_ITEM takes over the reference. If a point fails, the list is released with its
    // remaining slots still null, which lists allow.
    for (Py_ssize_t i = 0; i < count; ++i) PyList_SET_ITEM(list.Get(), i, loadPoint(i).Release());
    return list;
}

// Constructors

double ToCoordinate(PyObject* value) {
    // A text is refused as a coordinate, though a single text can stand for the whole value.
    const TPythonType type = GetPythonType(value);
    if (type != TPythonType::ptLong && type != TPythonType::ptFloat) RaiseWrongType();
    return ToFloat(value);
}

// The arguments are another value or its text, the members, or numbers alone.
Numbers ReadNumbers(PyObject* args, PyObject* keywords, const Shape& shape) {
    const Py_ssize_t count = CountArguments(args, keywords);
    // No shape has just one member, so a single argument is not mistaken for a member and keeps
    // the name "value".
    const bool areMembers = count == std::ssize(shape.Members);
    std::array<const char*, 5> names{"value"};
    if (areMembers) {
        std::ranges::transform(shape.Members, names.begin(), &PyMemberDef::name);
    } else if (count != 1) {
        names = shape.Coordinates;
        // The first null marks the end of the names: 4 for a segment, 3 for a circle, 0 for a
        // point. Hence the separate test for no arguments, which would otherwise match the point's
        // 0.
        if (count == 0 || std::ranges::find(names, nullptr) - names.begin() != count) RaiseWrongCount();
    }
    PyObject* values[4];
    // The format is the tail of the string: with 3 arguments it starts at index 1 and is "OOO".
    // The checks above let no count over 4 through, so the index cannot be negative.
    ReadArguments(args, keywords, &"OOOO"[4 - count], names, &values[0], &values[1], &values[2], &values[3]);
    // A value of the same type, or of a subclass, is copied by its numbers; what is left must be a
    // text.
    if (count == 1) return PyObject_TypeCheck(values[0], &shape.Type) ? GetNumbers(values[0], shape) : shape.Parse(values[0]);

    Numbers numbers;
    double* next = numbers.data();
    for (Py_ssize_t i = 0; i < count; ++i) {
        if (areMembers && shape.Members[i].type == T_OBJECT) {
            next = AddPoint(next, values[i]);
        } else {
            *next++ = ToCoordinate(values[i]);
        }
    }
    return numbers;
}

// A slot of a type is a plain function pointer without room for data, so the shape is a template
// argument and each type gets a function of its own.
template <const Shape& Shape> int Init(PyObject* self, PyObject* args, PyObject* keywords) {
    return Guard([&] {
        // The arguments are read to the end before the object changes, so refused ones leave it as
        // it was.
        SetNumbers(self, Shape, ReadNumbers(args, keywords, Shape));
        return 0;
    });
}

// A list becomes the member itself, shared with the program.
template <class Value> int InitPoints(PyObject* self, PyObject* args, PyObject* keywords) {
    return Guard([&] {
        if (CountArguments(args, keywords) != 1) RaiseWrongCount();
        PyObject* value;
        ReadArguments(args, "O", &value);
        // A tuple, or a list of a subclass, does not pass here and is then refused as not being
        // text.
        if (PyList_CheckExact(value)) {
            // This checks the list as it is now. The program can change it afterwards, so
            // PointsText checks the points again.
            for (Py_ssize_t i = 0; i < PyList_GET_SIZE(value); ++i) ToPoint(PyList_GET_ITEM(value, i));
            SetMember(PointsOf(self).Points, PyRef::Borrow(value));
            // A list does not say whether a path is open, so the path goes to the server as
            // closed.
            PointsOf(self).IsOpen = false;
            return 0;
        }
        const auto parsed = ParseValue<Value>(value);
        // The old points go when the new list is complete; an error in the text or in making a
        // point leaves them in place.
        SetMember(PointsOf(self).Points, MakePointList(std::ssize(parsed.Points), [&](Py_ssize_t i) {
                      return MakePoint(parsed.Points[i].X, parsed.Points[i].Y);
                  }));
        PointsOf(self).IsOpen = !parsed.GetClosed();
        return 0;
    });
}

// Texts. str() shows 15 digits; what goes to the server has as many as it takes.

constexpr int ShownDigits = 15, AllDigits = 0;

std::string TextOf(PyObject* self, const Shape& shape, int digits) {
    const Numbers numbers = GetNumbers(self, shape);
    const double* next = numbers.data();
    std::string text;
    // For a circle around (1, 2) with radius 3, "<(#,#),#>" becomes "<(1,2),3>".
    for (const char mark : shape.Text) {
        if (mark == '#') {
            text += FloatToText(*next++, digits);
        } else {
            text += mark;
        }
    }
    return text;
}

std::string PointsText(PyObject* self, bool isOpen, int digits) {
    PyObject* list = PointsOf(self).Points;
    // The member may be null, or whatever the program has assigned.
    if (!list || !PyList_Check(list)) RaiseWrongType();
    std::string text(1, isOpen ? '[' : '(');
    for (Py_ssize_t i = 0; i < PyList_GET_SIZE(list); ++i) {
        if (i > 0) text += ',';
        // Needed because TextOf reads a point's floats straight from memory by their offsets,
        // without a look at the type.
        ToPoint(PyList_GET_ITEM(list, i));
        text += TextOf(PyList_GET_ITEM(list, i), pointShape, digits);
    }
    return text += isOpen ? ']' : ')';
}

template <const Shape& Shape> PyObject* Str(PyObject* self) {
    return Guard([&] { return NewText(TextOf(self, Shape, ShownDigits)); });
}
template <bool IsOpen> PyObject* StrPoints(PyObject* self) {
    return Guard([&] { return NewText(PointsText(self, IsOpen, ShownDigits)); });
}

std::string ReprText(PyObject* value) { return std::string(GetText(Check(PyObject_Repr(value)).Get())); }

// <postgresql.point object at 0x7f...; x=1, y=2>
template <const Shape& Shape> PyObject* Repr(PyObject* self) {
    return Guard([&] {
        std::string text;
        for (auto& member : Shape.Members) {
            if (!text.empty()) text += ", ";
            text.append(member.name) += '=';
            // A missing point comes as None, and a foreign object is shown by its own repr, so
            // repr() works where str() refuses the value.
            const PyRef value = Check(PyMember_GetOne(reinterpret_cast<char*>(self), &member));
            text += member.type == T_DOUBLE ? FloatToText(PyFloat_AS_DOUBLE(value.Get()), ShownDigits) : ReprText(value.Get());
        }
        return Check(PyUnicode_FromFormat("<%s object at %p; %s>", Py_TYPE(self)->tp_name, self, text.c_str()));
    });
}

PyObject* ReprPoints(PyObject* self) {
    return Guard([&] {
        std::string text;
        TPythonSequence(PointsOf(self).Points).ForEach([&](PyObject*, PyObject* point) {
            if (!text.empty()) text += ',';
            text += ReprText(point);
        });
        return Check(PyUnicode_FromFormat("<%s object at %p; points=[%s]", Py_TYPE(self)->tp_name, self, text.c_str()));
    });
}

template <const Shape& Shape, class T, PyObject* T::*... Owned> constexpr PyTypeObject TypeOf(const char* name, const char* doc) {
    // Owned must name the object members of the shape, since release and the collector handle just
    // these. Point and line have none, and so are no containers.
    return MakeType<T, Owned...>(name, doc, GeometricType, Shape.Members.data(), Init<Shape>, Repr<Shape>, Str<Shape>);
}

template <class Value, bool ShownOpen> constexpr PyTypeObject PointsTypeOf(const char* name, const char* doc) {
    return MakeType<PointsObject, &PointsObject::Points>(name, doc, GeometricType, pointsMembers, InitPoints<Value>, ReprPoints,
                                                         StrPoints<ShownOpen>);
}

}  // namespace

PyTypeObject GeometricType =
    MakeType<PyObject>("postgresql.geometric", "The base of the module's geometric types.", SpecificType);
PyTypeObject PointType =
    TypeOf<pointShape, PointObject>("postgresql.point", "A point of the plane, with its coordinates `x` and `y`.");
PyTypeObject LineType = TypeOf<lineShape, LineObject>("postgresql.line", "An infinite line, the points where ax + by + c = 0.");
PyTypeObject LSegType =
    TypeOf<lsegShape, PairObject, &PairObject::First, &PairObject::Second>("postgresql.lseg", "The segment between two points.");
PyTypeObject BoxType = TypeOf<boxShape, PairObject, &PairObject::First, &PairObject::Second>(
    "postgresql.box", "A rectangle whose sides are parallel to the axes.");
PyTypeObject CircleType =
    TypeOf<circleShape, CircleObject, &CircleObject::Center>("postgresql.circle", "A circle, with its center and radius.");
PyTypeObject PathType = PointsTypeOf<TPgPath, true>("postgresql.path", "Points joined by lines, open or closed.");
PyTypeObject PolygonType = PointsTypeOf<TPgPolygon, false>("postgresql.polygon", "The area inside a closed line through points.");

// The wire forms are floats in a row. Paths and polygons have a head that ends with the count of points.

namespace {

// The index counts floats, not bytes: 2 starts at byte 16. The caller must see to it that the data
// reaches that far.
double Load(std::string_view wire, std::size_t index) { return LoadBE<double>(wire.data() + index * sizeof(double)); }

// Point 3 consists of the numbers 6 and 7.
PyRef LoadPoint(std::string_view wire, std::size_t index) { return MakePoint(Load(wire, index * 2), Load(wire, index * 2 + 1)); }

PyObject* LoadShape(const Shape& shape, std::string_view wire) {
    return Guard([&] {
        Numbers numbers;
        // A circle arrives in 24 bytes and gives 3 numbers. The array has room for 32 bytes, so
        // the data must not be longer.
        for (std::size_t i = 0; i < wire.size() / sizeof(double); ++i) numbers[i] = Load(wire, i);
        PyRef value = NewObject(shape.Type);
        SetNumbers(value.Get(), shape, numbers);
        return value;
    });
}

PyObject* LoadPoints(PyTypeObject& type, std::string_view wire, bool isOpen) {
    return Guard([&] {
        PyRef value = NewObject(type);
        const auto count = LoadBE<std::uint32_t>(wire.data());
        // With the count gone, the points start at index 0. Two points take 32 bytes, 36 with the
        // count.
        wire.remove_prefix(sizeof count);
        PointsOf(value.Get()).Points = MakePointList(count, [&](Py_ssize_t i) { return LoadPoint(wire, i); }).Release();
        PointsOf(value.Get()).IsOpen = isOpen;
        return value;
    });
}

}  // namespace

PyObject* NewPoint(std::string_view wire) {
    return Guard([&] { return LoadPoint(wire, 0); });
}
PyObject* NewLine(std::string_view wire) { return LoadShape(lineShape, wire); }
PyObject* NewLSeg(std::string_view wire) { return LoadShape(lsegShape, wire); }
PyObject* NewBox(std::string_view wire) { return LoadShape(boxShape, wire); }
PyObject* NewCircle(std::string_view wire) { return LoadShape(circleShape, wire); }
// A path begins with a byte that is 0 when it is open, and the count follows. A polygon begins
// with the count.
PyObject* NewPath(std::string_view wire) { return LoadPoints(PathType, wire.substr(1), wire[0] == 0); }
PyObject* NewPolygon(std::string_view wire) { return LoadPoints(PolygonType, wire, false); }

Variant GeometricToVariant(PyObject* value) {
    for (const auto* shape : {&pointShape, &lineShape, &lsegShape, &boxShape, &circleShape}) {
        if (PyObject_TypeCheck(value, &shape->Type)) return TextOf(value, *shape, AllDigits);
    }
    // The test must come before PointsOf, which casts without a look at the type. An object of the
    // base type geometric has no coordinates and is refused here.
    if (!PyObject_TypeCheck(value, &PathType) && !PyObject_TypeCheck(value, &PolygonType)) RaiseWrongType();
    // An open path through (0,0) and (1,1) becomes "[(0,0),(1,1)]", a closed one "((0,0),(1,1))".
    return PointsText(value, PointsOf(value).IsOpen, AllDigits);
}
