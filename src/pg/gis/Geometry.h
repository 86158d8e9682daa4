#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

// The numbers are those of the binary format.
enum class GeometryKind : std::uint32_t {
    None = 0,
    Point = 1,
    LineString = 2,
    Polygon = 3,
    MultiPoint = 4,
    MultiLineString = 5,
    MultiPolygon = 6,
    GeometryCollection = 7,
    CircularString = 8,
    CompoundCurve = 9,
    CurvePolygon = 10,
    MultiCurve = 11,
    MultiSurface = 12,
    PolyhedralSurface = 15,
    TIN = 16,
    Triangle = 17,
};

// Which ordinates a point has. M is a measure.
enum class DimensionKind : std::uint8_t { XY, XYZ, XYM, XYZM };
constexpr bool HasZ(DimensionKind dimension) { return dimension == DimensionKind::XYZ || dimension == DimensionKind::XYZM; }
constexpr bool HasM(DimensionKind dimension) { return dimension >= DimensionKind::XYM; }
constexpr std::size_t GetOrdinateCount(DimensionKind dimension) { return std::size_t{2} + HasZ(dimension) + HasM(dimension); }

// A PostGIS geometry. Points and strings of points have ordinates, all others have items. A geometry with neither is empty.
struct TPgGisBaseGeom {
    GeometryKind Kind = GeometryKind::None;
    DimensionKind Dimension = DimensionKind::XY;  // the same in all items
    bool ShowsZ = false;                          // its text begins with POINTZ, not with POINT
    std::int32_t SRID = 0;                        // of the whole geometry; 0 when it has none
    std::vector<double> Ordinates;                // point after point
    std::vector<TPgGisBaseGeom> Items;            // the rings of a polygon or a triangle are line strings

    // The ordinates of a point. Raise when it is empty or does not have them.
    double GetX() const { return GetOrdinate(0); }
    double GetY() const { return GetOrdinate(1); }
    double GetZ() const;
    double GetM() const;

    bool IsEmpty() const { return Ordinates.empty() && Items.empty(); }

private:
    double GetOrdinate(std::size_t index) const;
};

// Raises when the geometry is not made as its kind demands: closed rings, curves that meet...
void CheckGeometry(const TPgGisBaseGeom& geometry);

// Geometries may be nested this deep.
inline constexpr int MaxGeometryDepth = 200;

using GeometryKinds = std::uint32_t;  // a set: 1 << kind
constexpr GeometryKinds SetOf(auto... kinds) { return ((1u << static_cast<int>(kinds)) | ...); }
constexpr GeometryKinds AnyGeometry = ~SetOf(GeometryKind::None);

struct GeometryKindInfo {
    GeometryKind Kind;
    std::string_view Keyword;
    GeometryKinds Items = 0;                      // the kinds it may hold; none: it has ordinates
    GeometryKind PlainItem = GeometryKind::None;  // the kind of item that has no keyword in texts
    bool HasRings = false;                        // plain items that have no header in the binary format
};

// nullptr when no kind has the number, or when the word begins with no keyword.
const GeometryKindInfo* FindGeometryKind(GeometryKind kind);
const GeometryKindInfo* FindGeometryKind(std::string_view word);

[[noreturn]] void RaiseInvalidGeometry(std::string_view text);        // "Invalid variable value: %s"
[[noreturn]] void RaiseInvalidGeometryLength(std::string_view text);  // "Invalid value length: %s"
[[noreturn]] void RaiseInvalidGeometryType();
