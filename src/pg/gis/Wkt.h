#pragma once

#include <string>
#include <string_view>

#include "pg/gis/Geometry.h"

// SRID=4326;POINTM(1 2 3): the server's extended well-known text.

// Reads every form that the server reads. Raises also when the geometry cannot be: see CheckGeometry.
TPgGisBaseGeom ReadWkt(std::string_view text);

// POINTZ(1 2 3), MULTIPOINT((1 2),(3 4)), POINTZ EMPTY. With 0 digits there are as many as read back equal.
std::string WriteWkt(const TPgGisBaseGeom& geometry, int digits = 15);
// As the server's ST_AsEWKT spells it, POINT(1 2 3), MULTIPOINT(1 2,3 4), but without losing a digit.
std::string WriteServerWkt(const TPgGisBaseGeom& geometry);
