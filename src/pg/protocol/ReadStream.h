#pragma once

#include <optional>
#include <string>

#include "pg/protocol/Request.h"

// The rows of an open portal, read in blocks. While the program works with one block the server already sends the next.
class TPgSQLReadStream final : public ResultHandler {
public:
    TPgSQLReadStream(SessionState& session, std::string portal)
        : session_(session), use_(session.GetUse()), portal_(std::move(portal)) {}
    ~TPgSQLReadStream();  // closes the portal

    // Asks for so many more rows and does not wait for them. Another request on the session takes these rows in first; the next
    // ReadRows raises what has failed.
    void StartReading(int count);

    // Hands over the next rows, fewer than `count` only at the end.
    void ReadRows(int count, ResultHandler& reader);

    bool HasData() const { return request_ || hasMore_ || rowCount_ > 0; }  // or may have; certain after ReadRows

private:
    void OnRows(RowBatch& rows) override;
    void OnSuspended() override { hasMore_ = true; }
    void FinishReading();

    SessionState& session_;
    const std::weak_ptr<const void> use_;
    const std::string portal_;
    std::optional<PgRequest> request_;  // for the next rows
    bool hasMore_ = true;               // the portal has rows that nobody has asked for
    ByteBuffer rows_;                   // as the server sent them
    std::size_t taken_ = 0;             // bytes of rows_ that were handed over
    int rowCount_ = 0;                  // rows in rows_ that were not
};
