#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "pg/ExtendedQuery.h"

// Loads data with COPY ... FROM STDIN. Unless Finish returns, nothing is loaded: also when this object is simply dropped.
class TPgSQLCopyIn final : private ResultHandler {
public:
    // The prelude runs first, in one go with the COPY, such as BEGIN.
    TPgSQLCopyIn(TPgSQLProtocol& protocol, std::string_view sql, std::string_view prelude = {});
    ~TPgSQLCopyIn();

    // Any cut will do. An error of the server may show here or in Finish.
    void Write(std::span<const std::byte> data);
    CommandTag Finish();

private:
    void OnComplete(const CommandTag& tag) override { tag_ = tag; }
    void WriteEnd(char code);
    void CheckAnswers();

    PgRequest request_;
    CommandTag tag_;
};
