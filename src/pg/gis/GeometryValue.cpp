#include "pg/gis/GeometryValue.h"

#include "pg/gis/Ewkb.h"
#include "pg/gis/Wkt.h"

void TPgGisGeometry::SetGeometry(TPgGisBaseGeom geometry) {
    CheckGeometry(geometry);
    geometry_ = std::move(geometry);
    SetIsNull(false);
}

std::string TPgGisGeometry::GetAsString() const { return GetIsNull() ? "[null]" : WriteWkt(geometry_); }

void TPgGisGeometry::SetAsString(std::string_view text) {
    geometry_ = text.starts_with('0') ? ReadHexEwkb(text) : ReadWkt(text);
    SetIsNull(false);
}

std::string TPgGisGeometry::GetAsHex() const { return WriteHexEwkb(geometry_); }
