/*
 * Keeps a geometry beside the null flag of its base class, and stores a new one only after it has
 * been checked or read.
 */
#include "pg/gis/GeometryValue.h"

#include "pg/gis/Ewkb.h"
#include "pg/gis/Wkt.h"
#include "runtime/Error.h"

[[noreturn]] static void RaiseNull() { throw Exception("Variable not allow the null value"); }

void TPgGisGeometry::SetGeometry(TPgGisBaseGeom geometry) {
    if (geometry.Kind == GeometryKind::None) RaiseNull();
    CheckGeometry(geometry);
    geometry_ = std::move(geometry);
    SetIsNull(false);
}

const TPgGisBaseGeom& TPgGisGeometry::GetAs(GeometryKind kind) const {
    if (GetIsNull()) RaiseNull();
    if (geometry_.Kind != kind) RaiseInvalidGeometryType();
    return geometry_;
}

std::string TPgGisGeometry::GetAsString() const { return GetIsNull() ? "[null]" : WriteWkt(geometry_); }

void TPgGisGeometry::SetAsString(std::string_view text) {
    // Hex EWKB begins with its byte order, 00 or 01, and text with a letter. When a reader raises,
    // the old value stays.
    geometry_ = text.starts_with('0') ? ReadHexEwkb(text) : ReadWkt(text);
    SetIsNull(false);
}

std::string TPgGisGeometry::GetAsHex() const { return WriteHexEwkb(geometry_); }
