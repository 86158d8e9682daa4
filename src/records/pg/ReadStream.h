#pragma once

#include <deque>
#include <exception>
#include <functional>
#include <optional>
#include <string>

#include "pg/protocol/Request.h"
#include "pg/values/CodecSettings.h"

// The rows of an open portal, read in blocks. While the program works with one block the server already sends the next.
//
// A portal lives as long as the transaction that is open when this object is made, a cursor WITH HOLD longer when that is
// committed. Rows that have arrived can be read in any case.
class TPgSQLReadStream final : public ResultHandler {
public:
    // `getSettings` is asked for each answer, since another request may change the session between two blocks.
    TPgSQLReadStream(ProtocolState& protocol, std::string portal, bool isHeld, std::function<CodecSettings()> getSettings);
    ~TPgSQLReadStream();  // closes the portal

    // Asks for so many more rows and does not wait for them. Another request on the session takes these rows in first. Does
    // nothing where it would disturb others: in the middle of another request, or when the question might cost an open
    // transaction.
    void StartReading(int count);

    // Waits until that many rows are there, or all. Otherwise there is at least one, or the reason why not is raised. When that
    // was a busy session or a failed transaction, HasData is still true, and the same call may work later.
    void Await(int count);
    // Hands over the next rows with the settings that they were sent under, as many as Await was asked for at the most.
    using Reader = std::function<void(const CodecSettings& settings, RowBatch& rows)>;
    void ReadRows(int count, const Reader& read);

    bool IsSessionOver() const { return use_.expired(); }
    bool HasData() const { return request_ || hasMore_ || rowCount_ > 0 || failure_; }  // or may have; certain after Await

private:
    void OnRows(RowBatch& rows) override;
    void OnSuspended() override;
    bool IsGone() const;
    bool WasUndone();
    bool MayAsk();
    void Ask(int count);
    void FinishReading();

    struct Answer {
        CodecSettings Settings;
        ByteBuffer Rows;        // as the server sent them
        std::size_t Taken = 0;  // bytes that were handed over
        int Count = 0;          // rows that were not
    };

    ProtocolState& protocol_;
    const std::weak_ptr<const void> use_;  // once it has expired, the session may be gone
    const std::string portal_;
    const bool isHeld_;
    const std::function<CodecSettings()> getSettings_;
    const std::shared_ptr<const TransactionFate> transaction_;  // in which the portal was opened
    int undone_;                                                // so often a part of it was when the portal was seen last

    std::optional<PgRequest> request_;  // for the next rows
    bool hasMore_ = true;               // the portal has rows that nobody has asked for
    std::exception_ptr failure_;        // comes behind the rows
    std::deque<Answer> answers_;
    int rowCount_ = 0;  // in all of them
};
