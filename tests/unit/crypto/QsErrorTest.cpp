/*
 * Checks that an EQsError made from a code gives that code's text with placeholders such as %s
 * left in place, and that one made from free text carries seInternalError.
 */
#include "crypto/QsError.h"

#include <gtest/gtest.h>

TEST(QsError, TextIsThatOfTheCodeAndNeverFormatted) {
    EXPECT_STREQ(EQsError(TQsErrorCode::seSuccess).what(), "");
    EXPECT_STREQ(EQsError(TQsErrorCode::seClientE_OutOfRange).what(), "Client kex \"e\" is out of range");
    EXPECT_STREQ(EQsError(TQsErrorCode::seBadKeyData).what(), "Could not import key from the data: %s");
    EXPECT_STREQ(EQsError(TQsErrorCode::seAuthenticationFailed).what(), "Authentication failed ");
    EXPECT_STREQ(EQsError(TQsErrorCode::seConnectionClosedWithMessage).what(),
                 "Connection was closed by the other side with message: \r\n%s");
    EXPECT_EQ(EQsError("free text").ErrorCode, TQsErrorCode::seInternalError);
}
