#include "crypto/QsError.h"

#include <cstddef>
#include <iterator>

#define QS_ERROR_TEXT(member, text) text,
static constexpr const char* Messages[] = {QS_ERRORS(QS_ERROR_TEXT)};
#undef QS_ERROR_TEXT

static_assert(std::size(Messages) == 302);
static_assert(static_cast<int>(TQsErrorCode::seAuthenticationFailed) == 37);
static_assert(static_cast<int>(TQsErrorCode::seWrongPort) == 97);
static_assert(static_cast<int>(TQsErrorCode::sePropertyNotDefined) == 301);

const char* QsErrorMessage(TQsErrorCode code) { return Messages[static_cast<std::size_t>(code)]; }
