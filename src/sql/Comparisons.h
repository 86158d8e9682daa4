#pragma once

#include <string>
#include <string_view>

#include "sql/SqlLexems.h"

// :a BETWEEN b AND c and :a IN (b, c) with a comparison for each of the others, as :a may need another type beside each of them.
// Nothing when the text has none of these.
std::string SplitComparisons(std::string_view text, const SqlLexems& lexems);
