#pragma once

#include <exception>
#include <optional>
#include <string>

#include "pg/protocol/Request.h"

// The rows of an open portal, read in blocks. While the program works with one block the server already sends the next.
//
// A portal lives as long as the transaction that is open when this object is made, a cursor WITH HOLD longer once that has been
// committed. Rows that have arrived can be read in any case.
class TPgSQLReadStream final : public ResultHandler {
public:
    TPgSQLReadStream(SessionState& session, std::string portal, bool isHeld);
    ~TPgSQLReadStream();  // closes the portal

    // Asks for so many more rows and does not wait for them. Another request on the session takes these rows in first. Does
    // nothing where it would disturb others: in the middle of another request, or when the question might cost an open
    // transaction.
    void StartReading(int count);

    // Waits until that many rows are there, or all. Otherwise there is at least one, or the reason why not is raised. When that
    // was a busy session or a failed transaction, HasData is still true, and the same call may work later.
    void Await(int count);
    // Hands over the next rows, as many as Await was asked for at the most.
    void ReadRows(int count, ResultHandler& reader);

    bool HasData() const { return request_ || hasMore_ || rowCount_ > 0 || failure_; }  // or may have; certain after Await

private:
    void OnRows(RowBatch& rows) override;
    void OnSuspended() override;
    bool MayAsk();
    void Ask(int count);
    void FinishReading();

    SessionState& session_;
    const std::string portal_;
    const bool isHeld_;
    const std::uint64_t transaction_;  // in which it was opened
    std::uint64_t rollbacks_;          // so many there were when the portal was seen last
    bool isSafe_;                      // no rollback closes it any more

    std::optional<PgRequest> request_;  // for the next rows
    bool hasMore_ = true;               // the portal has rows that nobody has asked for
    std::exception_ptr failure_;        // comes behind the rows
    ByteBuffer rows_;                   // as the server sent them
    std::size_t taken_ = 0;             // bytes of rows_ that were handed over
    int rowCount_ = 0;                  // rows in rows_ that were not
    std::size_t askedAt_ = 0;           // the size of rows_ when the last rows were asked for
    int askedCount_ = 0;                // and how many of them have come
};
