#pragma once

#include <span>
#include <string_view>

#include "pg/protocol/Request.h"

class TPgSQLTransaction;

// Loads data with COPY ... FROM STDIN. Unless Finish returns, nothing is loaded: also when this object is simply dropped.
class TPgSQLCopyIn final : private ResultHandler {
public:
    // A BEGIN that still waits in `transaction` travels along.
    TPgSQLCopyIn(ProtocolState& protocol, std::string_view sql, TPgSQLTransaction* transaction = nullptr);

    // The data may be cut anywhere. An error of the server may show here or in Finish.
    void Write(std::span<const std::byte> data);
    CommandTag Finish();

private:
    void OnComplete(const CommandTag& tag) override { tag_ = tag; }
    void CheckOpen() const;

    PgRequest request_;
    CommandTag tag_;
};
