/*
 * Edits a geometry in place through a reference, as a list of either points or members. HasPoints
 * picks the path: points are spliced straight into the flat ordinate vector, while a change of
 * members is made on a copy by ChangeItems and checked before it replaces the original. The public
 * methods check index and permission first, and InsertAt relies on that. The edited geometry must
 * outlive its editor.
 */
#include "pg/gis/GeometryEditor.h"

#include <algorithm>

#include "runtime/Error.h"

using enum GeometryKind;

TPgGisBaseGeom MakePoint(std::vector<double> ordinates, DimensionKind dimension) {
    TPgGisBaseGeom point{.Kind = Point, .Dimension = dimension, .Ordinates = std::move(ordinates)};
    CheckGeometry(point);
    return point;
}

// A triangle is one ring, and its items are the points of that ring.
bool TPgGisEditor::HasPoints() const {
    return geometry_.Kind == LineString || geometry_.Kind == CircularString || geometry_.Kind == Triangle;
}

std::vector<double>& TPgGisEditor::Points() const {
    // An empty triangle has no ring to take, so its own empty Ordinates stand in and the count is
    // 0.
    const bool hasRing = geometry_.Kind == Triangle && !geometry_.Items.empty();
    return hasRing ? geometry_.Items.front().Ordinates : geometry_.Ordinates;
}

std::vector<double>::iterator TPgGisEditor::PointAt(std::size_t index) const {
    // With XYZ a point is 3 doubles, so index 2 starts at ordinate 6. An index equal to the count
    // gives the end, which appending and deleting need.
    return Points().begin() + static_cast<std::ptrdiff_t>(index * PointSize());
}

std::size_t TPgGisEditor::GetCount() const { return HasPoints() ? Points().size() / PointSize() : geometry_.Items.size(); }

void TPgGisEditor::CheckIndex(std::size_t index) const {
    if (index >= GetCount()) throw Exception("Index out of range");
}

void TPgGisEditor::CheckPoint(const TPgGisBaseGeom& item) const {
    // A point with another number of ordinates would shift all points behind it in the flat
    // vector.
    if (item.Kind != Point || item.Dimension != geometry_.Dimension || item.IsEmpty()) RaiseInvalidGeometryType();
}

void TPgGisEditor::CheckCanGrow(bool inMiddle) const {
    // These two keep their number of points. A ring may grow, but not at its end, where the
    // closing point has to stay last.
    const bool isFixed = geometry_.Kind == CircularString || geometry_.Kind == Triangle;
    if (isFixed || (isRing_ && !inMiddle)) throw Exception("Operation not supported");
}

// Where an item may come or go.
void TPgGisEditor::CheckInside(std::size_t index) const {
    CheckCanGrow(true);
    CheckIndex(index);
    if (isRing_ && (index == 0 || index + 1 == GetCount())) throw Exception("You cannot work with last and first element");
}

// Members depend on each other, and the whole is checked before it takes the place of the old one.
template <class Change> void TPgGisEditor::ChangeItems(Change&& change) {
    auto changed = geometry_;
    change(changed.Items);
    CheckGeometry(changed);
    geometry_ = std::move(changed);
}

TPgGisBaseGeom TPgGisEditor::GetItem(std::size_t index) const {
    CheckIndex(index);
    if (!HasPoints()) return geometry_.Items[index];
    return {.Kind = Point,
            .Dimension = geometry_.Dimension,
            .ShowsZ = geometry_.ShowsZ,
            .Ordinates = {PointAt(index), PointAt(index + 1)}};
}

void TPgGisEditor::SetItem(std::size_t index, const TPgGisBaseGeom& item) {
    CheckIndex(index);
    if (!HasPoints()) return ChangeItems([&](auto& items) { items[index] = item; });
    CheckPoint(item);
    const auto set = [&](std::size_t place) { std::ranges::copy(item.Ordinates, PointAt(place)); };
    const auto last = GetCount() - 1;
    const bool isClosed = isRing_ || geometry_.Kind == Triangle;
    set(index);
    // In a ring of 5 points, setting point 0 also writes point 4, and the reverse, so the ring
    // stays closed.
    if (isClosed && index == 0) set(last);
    if (isClosed && index == last) set(0);
}

void TPgGisEditor::Append(const TPgGisBaseGeom& item) {
    CheckCanGrow(false);
    InsertAt(GetCount(), item);
}

void TPgGisEditor::Insert(std::size_t index, const TPgGisBaseGeom& item) {
    CheckInside(index);
    InsertAt(index, item);
}

void TPgGisEditor::InsertAt(std::size_t index, const TPgGisBaseGeom& item) {
    if (!HasPoints()) {
        return ChangeItems([&](auto& items) { items.insert(items.begin() + static_cast<std::ptrdiff_t>(index), item); });
    }
    CheckPoint(item);
    Points().insert(PointAt(index), item.Ordinates.begin(), item.Ordinates.end());
}

void TPgGisEditor::Delete(std::size_t index) {
    CheckInside(index);
    if (!HasPoints()) return ChangeItems([&](auto& items) { items.erase(items.begin() + static_cast<std::ptrdiff_t>(index)); });
    Points().erase(PointAt(index), PointAt(index + 1));
}

TPgGisEditor TPgGisEditor::GetRing(std::size_t index) {
    if (geometry_.Kind != Polygon) RaiseInvalidGeometryType();
    CheckIndex(index);
    // The new editor refers to the ring inside this polygon. ChangeItems replaces the vector that
    // holds it, so fetch the ring again after changing the polygon's items.
    return TPgGisEditor(geometry_.Items[index], true);
}
