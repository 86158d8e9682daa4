/*
 * Holds the table of geometry kinds and checks geometries against it. CheckGeometry walks the tree
 * from the top: each level is compared with its table row, its items are checked in turn, and only
 * then is its shape tested, because the shape tests rely on well-formed items. The EWKB code uses
 * the same table to find kinds and their permitted items. The functions that raise errors are
 * shared too, and they shorten the text they quote.
 */
#include "pg/gis/Geometry.h"

#include <algorithm>

#include "runtime/Error.h"
#include "runtime/Text.h"

using enum GeometryKind;

namespace {

constexpr GeometryKinds Curves = SetOf(LineString, CircularString, CompoundCurve);

// A row gives the kind, its keyword, the kinds its items may have, the kind of an item that does
// not name its own, and whether the items are rings. A row without item kinds holds its ordinates
// directly. No keyword is the beginning of another; the search by word, which takes the first
// match, depends on that.
constexpr GeometryKindInfo Kinds[] = {
    {Point, "POINT"},
    {LineString, "LINESTRING"},
    {CircularString, "CIRCULARSTRING"},
    {Polygon, "POLYGON", SetOf(LineString), LineString, true},
    {Triangle, "TRIANGLE", SetOf(LineString), LineString, true},
    {MultiPoint, "MULTIPOINT", SetOf(Point), Point},
    {MultiLineString, "MULTILINESTRING", SetOf(LineString), LineString},
    {MultiPolygon, "MULTIPOLYGON", SetOf(Polygon), Polygon},
    {GeometryCollection, "GEOMETRYCOLLECTION", AnyGeometry},
    {TIN, "TIN", SetOf(Triangle), Triangle},
    {PolyhedralSurface, "POLYHEDRALSURFACE", SetOf(Polygon), Polygon},
    {CompoundCurve, "COMPOUNDCURVE", SetOf(LineString, CircularString), LineString},
    {CurvePolygon, "CURVEPOLYGON", Curves, LineString},
    {MultiCurve, "MULTICURVE", Curves, LineString},
    {MultiSurface, "MULTISURFACE", SetOf(Polygon, CurvePolygon), Polygon},
};

// Only a piece of a long text, which would drown the message.
std::string Quoted(std::string_view text) {
    constexpr std::size_t maxLength = 200;
    return text.size() <= maxLength ? std::string(text) : std::string(CutText(text, maxLength)) + "...";
}

// X and Y of a curve's first or last point. As on the server, curves meet in these alone.
std::pair<double, double> GetEnd(const TPgGisBaseGeom& curve, bool isLast) {
    // A curve made of others starts where its first item starts and ends where its last one ends,
    // at any depth.
    if (!curve.Items.empty()) return GetEnd(isLast ? curve.Items.back() : curve.Items.front(), isLast);
    if (curve.Ordinates.empty()) RaiseInvalidGeometryType();
    // The last point begins one point's worth of ordinates before the end: with four points in
    // XYZ, at 12 - 3 = 9. X and Y come first in every dimension.
    const std::size_t at = isLast ? curve.Ordinates.size() - GetOrdinateCount(curve.Dimension) : 0;
    return {curve.Ordinates[at], curve.Ordinates[at + 1]};
}

void CheckOrdinates(const TPgGisBaseGeom& geometry) {
    const std::size_t size = GetOrdinateCount(geometry.Dimension), count = geometry.Ordinates.size() / size;
    // Ordinates must make up whole points, and a point has at most one; none at all means that it
    // is empty.
    if (!geometry.Items.empty() || geometry.Ordinates.size() % size != 0 || (geometry.Kind == Point && count > 1)) {
        RaiseInvalidGeometryType();
    }
    // The first arc takes three points and each further one adds two, sharing the point where they
    // meet: 3, 5 and 7 are allowed, 1 and 4 are not. No points make an empty curve.
    if (geometry.Kind == CircularString && count != 0 && (count == 1 || count % 2 == 0)) {
        throw Exception("There must be an odd number of points greater than one");
    }
}

void CheckShape(const TPgGisBaseGeom& geometry) {
    const auto& items = geometry.Items;
    if (geometry.Kind == Triangle && !items.empty()) {
        // Four points are the three corners and the first one again, which is 8 ordinates in XY
        // and 12 in XYZ. A triangle without items is empty and passes.
        const bool hasFourPoints = items[0].Ordinates.size() == 4 * GetOrdinateCount(geometry.Dimension);
        if (items.size() != 1 || !hasFourPoints) throw Exception("Index out of range");
    }
    if (geometry.Kind == Polygon || geometry.Kind == Triangle || geometry.Kind == CurvePolygon) {
        // Empty rings count as closed and must be tested first, since GetEnd raises an error for a
        // curve without points.
        const auto isClosed = [](const auto& ring) { return ring.IsEmpty() || GetEnd(ring, false) == GetEnd(ring, true); };
        if (!std::ranges::all_of(items, isClosed)) throw Exception("The first and last points must be equal");
    }
    if (geometry.Kind == CompoundCurve) {
        // Compares each item's end with the start of the next one. An empty item beside another
        // one raises an error in GetEnd.
        const auto isBroken = [](const auto& a, const auto& b) { return GetEnd(a, true) != GetEnd(b, false); };
        if (std::ranges::adjacent_find(items, isBroken) != items.end()) {
            throw Exception("The last point of the previos line must be equal to the first point of the next line");
        }
    }
}

void Check(const TPgGisBaseGeom& geometry, int depth) {
    const GeometryKindInfo* info = FindGeometryKind(geometry.Kind);
    // An unknown kind has no row to check against, and the depth limit bounds the recursion below.
    if (!info || depth > MaxGeometryDepth) RaiseInvalidGeometryType();
    if (info->Items == 0) return CheckOrdinates(geometry);
    // A kind with items may not have ordinates of its own as well.
    if (!geometry.Ordinates.empty()) RaiseInvalidGeometryType();
    for (const TPgGisBaseGeom& item : geometry.Items) {
        if (!(info->Items & SetOf(item.Kind)) || item.Dimension != geometry.Dimension) RaiseInvalidGeometryType();
        Check(item, depth + 1);
    }
    // Comes after the loop, because GetEnd needs items whose ordinates make up whole points.
    CheckShape(geometry);
}

}  // namespace

double TPgGisBaseGeom::GetOrdinate(std::size_t index) const {
    if (Kind != Point) RaiseInvalidGeometryType();
    if (Ordinates.empty()) throw Exception("Variable not allow the null value");
    return Ordinates.at(index);
}

double TPgGisBaseGeom::GetZ() const {
    if (!HasZ(Dimension)) RaiseInvalidGeometryType();
    return GetOrdinate(2);
}

double TPgGisBaseGeom::GetM() const {
    if (!HasM(Dimension)) RaiseInvalidGeometryType();
    // M is the last ordinate, so its place varies: index 2 in XYM and 3 in XYZM, while Z is at 2
    // whenever there is one.
    return GetOrdinate(GetOrdinateCount(Dimension) - 1);
}

void CheckGeometry(const TPgGisBaseGeom& geometry) { Check(geometry, 0); }

// Callers must expect nullptr: the EWKB reader passes whatever number the data contains.
const GeometryKindInfo* FindGeometryKind(GeometryKind kind) {
    const auto* info = std::ranges::find(Kinds, kind, &GeometryKindInfo::Kind);
    return info == std::end(Kinds) ? nullptr : info;
}

const GeometryKindInfo* FindGeometryKind(std::string_view word) {
    // The word only has to begin with the keyword, in upper or lower case, so "PointZ" finds the
    // row of POINT.
    const auto begins = [&](const auto& row) { return StartsWithNoCase(word, row.Keyword); };
    const auto* info = std::ranges::find_if(Kinds, begins);
    return info == std::end(Kinds) ? nullptr : info;
}

void RaiseInvalidGeometry(std::string_view text) { throw Exception("Invalid variable value: " + Quoted(text)); }
void RaiseInvalidGeometryLength(std::string_view text) { throw Exception("Invalid value length: " + Quoted(text)); }
void RaiseInvalidGeometryType() { throw Exception("Invalid type of variable"); }
