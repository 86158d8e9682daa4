#pragma once

#include <string>
#include <string_view>

#include "data/SharedObject.h"
#include "pg/gis/Geometry.h"

// The value of a geometry or geography column.
class TPgGisGeometry final : public TVkSharedObject {
public:
    TPgGisGeometry() = default;  // null
    explicit TPgGisGeometry(std::string_view text) { SetAsString(text); }

    const TPgGisBaseGeom& Geometry() const { return geometry_; }
    // The same, but raises when the geometry is of another kind, or null.
    const TPgGisBaseGeom& GetAs(GeometryKind kind) const;
    void SetGeometry(TPgGisBaseGeom geometry);  // raises when `geometry` is invalid, and keeps the old one

    std::string GetAsString() const override;          // SRID=4326;POINT(1 2), or [null]
    void SetAsString(std::string_view text) override;  // the same, or what GetAsHex gives
    std::string GetAsHex() const;
    std::string GetServerText() const override { return GetAsHex(); }  // no digit is lost

private:
    TPgGisBaseGeom geometry_;
};
