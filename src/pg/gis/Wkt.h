#pragma once

#include <string>
#include <string_view>

#include "pg/gis/Geometry.h"

// SRID=4326;POINTM(1 2 3): the server's extended well-known text.

// Reads every form that the server reads. Raises also when the geometry cannot be: see CheckGeometry.
TPgGisBaseGeom ReadWkt(std::string_view text);

// `digits` significant ones for each ordinate; 0 for the fewest that read back equal.
std::string WriteWkt(const TPgGisBaseGeom& geometry, int digits = 15);
