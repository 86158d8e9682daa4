/*
 * Finds the text of an error code in a table made from the same QS_ERRORS list as the enumeration,
 * so that code and text share one position.
 */
#include "crypto/QsError.h"

#include <cstddef>

#define QS_ERROR_TEXT(member, text) text,
static constexpr const char* Messages[] = {QS_ERRORS(QS_ERROR_TEXT)};
#undef QS_ERROR_TEXT

// The code is the index and is not checked against the size of the table, so it must be one of the
// listed members; a number read from elsewhere and cast needs a check first. The text is static
// and need not be freed.
const char* QsErrorMessage(TQsErrorCode code) { return Messages[static_cast<std::size_t>(code)]; }
