#pragma once

#include <cstddef>

#include "pg/gis/Geometry.h"

// Changes a geometry item by item: the points of a line or triangle, the rings of a polygon, the members of a collection. A
// change that would make the geometry invalid raises an error and has no effect.
//
//     TPgGisBaseGeom shape = value.Geometry();
//     TPgGisEditor(shape).GetRing(0).SetItem(0, MakePoint({1, 2}));
//     value.SetGeometry(shape);
class TPgGisEditor {
public:
    explicit TPgGisEditor(TPgGisBaseGeom& geometry) : TPgGisEditor(geometry, false) {}

    std::size_t GetCount() const;
    TPgGisBaseGeom GetItem(std::size_t index) const;
    void SetItem(std::size_t index, const TPgGisBaseGeom& item);
    void Append(const TPgGisBaseGeom& item);
    void Insert(std::size_t index, const TPgGisBaseGeom& item);  // before that item
    void Delete(std::size_t index);

    // A ring of a polygon. It stays closed: its first and its last point are one.
    TPgGisEditor GetRing(std::size_t index);

private:
    TPgGisEditor(TPgGisBaseGeom& geometry, bool isRing) : geometry_(geometry), isRing_(isRing) {}

    bool HasPoints() const;
    std::vector<double>& Points() const;
    std::size_t PointSize() const { return GetOrdinateCount(geometry_.Dimension); }
    std::vector<double>::iterator PointAt(std::size_t index) const;
    void CheckIndex(std::size_t index) const;
    void CheckPoint(const TPgGisBaseGeom& item) const;
    void CheckCanGrow(bool inMiddle) const;
    void CheckInside(std::size_t index) const;
    void InsertAt(std::size_t index, const TPgGisBaseGeom& item);
    template <class Change> void ChangeItems(Change&& change);

    TPgGisBaseGeom& geometry_;
    const bool isRing_;
};

// X, Y, then Z and M as the dimension has them.
TPgGisBaseGeom MakePoint(std::vector<double> ordinates, DimensionKind dimension = DimensionKind::XY);
