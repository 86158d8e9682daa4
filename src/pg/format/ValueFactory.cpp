/*
 * Makes the empty value object for a server type code: the caller passes a TDataType and gets a
 * new object of the class that can hold its values, or nullptr for a code that has none. The types
 * with a time zone share the class of their plain counterparts, so a helper sets the flag that
 * tells them apart.
 */
#include "pg/format/ValueFactory.h"

#include "pg/values/TypeCodes.h"
#include "pg/gis/GeometryValue.h"
#include "pg/values/Array.h"
#include "pg/values/Geometric.h"
#include "pg/values/Interval.h"
#include "pg/values/Numeric.h"
#include "pg/values/TimeStamp.h"
#include "pg/values/Vector.h"

namespace {

template <class Value> Ref<TVkSharedObject> NewZoned() {
    auto value = New<Value>();
    value->HasTimeZone = true;
    return value;
}

}  // namespace

// The caller must test the result before using it, because the default branch is an ordinary
// outcome. For example, dtPgTimeTZ and dtPgTime both give a TPgTime, but only the first comes with
// HasTimeZone set.
Ref<TVkSharedObject> NewValueObject(TDataType type) {
    switch (std::uint16_t{type}) {
        case dtPgNumeric:
            return New<TPgNumeric>();
        case dtPgDate:
            return New<TPgDate>();
        case dtPgTime:
            return New<TPgTime>();
        case dtPgTimeTZ:
            return NewZoned<TPgTime>();
        case dtPgTimeStamp:
            return New<TPgTimeStamp>();
        case dtPgTimeStampTZ:
            return NewZoned<TPgTimeStamp>();
        case dtPgInterval:
            return New<TPgInterval>();
        case dtPgPoint:
            return New<TPgPoint>();
        case dtPgLSeg:
            return New<TPgLSeg>();
        case dtPgBox:
            return New<TPgBox>();
        case dtPgPath:
            return New<TPgPath>();
        case dtPgPolygon:
            return New<TPgPolygon>();
        case dtPgCircle:
            return New<TPgCircle>();
        case dtPgLine:
            return New<TPgLine>();
        case dtVector:
            return New<TPgVector>();
        case dtHalfVector:
            return New<TPgHalfVector>();
        case dtSparseVector:
            return New<TPgSparseVector>();
        case dtPgArray:
            return New<TPgArray>();
        case dtPgGeometry:
            return New<TPgGisGeometry>();
        default:
            return nullptr;
    }
}
