#pragma once

#include <string>
#include <string_view>

#include "sql/SqlLexems.h"

// The text with :a BETWEEN b AND c and :a IN (b, c) as two comparisons, for beside columns of several types :a needs them all.
// Only where these are columns or calls as they are, and not inside another one. Nothing when there are none.
std::string SplitComparisons(std::string_view text, const SqlLexems& lexems);
