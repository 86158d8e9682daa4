#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <optional>
#include <string>

#include "pg/protocol/Request.h"
#include "pg/values/CodecSettings.h"

// The rows of an open portal, read in blocks. While the program works with one block the server already sends the next.
class TPgSQLReadStream final : public ResultHandler {
public:
    // `getSettings` is asked as rows arrive, since another request may change the session between two blocks.
    TPgSQLReadStream(SessionState& session, std::string portal, std::function<CodecSettings()> getSettings)
        : session_(session), use_(session.GetUse()), portal_(std::move(portal)), getSettings_(std::move(getSettings)) {}
    ~TPgSQLReadStream();  // closes the portal

    // Asks for so many more rows and does not wait for them. Another request on the session takes these rows in first; the next
    // ReadRows raises what has failed.
    void StartReading(int count);

    // Hands over the next rows with the settings that they were sent under, fewer than `count` only at the end.
    using Reader = std::function<void(const CodecSettings& settings, RowBatch& rows)>;
    void ReadRows(int count, const Reader& read);

    bool HasData() const { return request_ || hasMore_ || rowCount_ > 0; }  // or may have; certain after ReadRows

private:
    void OnRows(RowBatch& rows) override;
    void OnSuspended() override { hasMore_ = true; }
    void FinishReading();

    struct Part {
        std::uint64_t Changes;  // of the session, before the rows came
        CodecSettings Settings;
        std::size_t End;  // in rows_
    };

    SessionState& session_;
    const std::weak_ptr<const void> use_;
    const std::string portal_;
    const std::function<CodecSettings()> getSettings_;
    std::optional<PgRequest> request_;  // for the next rows
    bool hasMore_ = true;               // the portal has rows that nobody has asked for
    ByteBuffer rows_;                   // as the server sent them
    std::deque<Part> parts_;            // of rows_, each under settings of its own
    std::size_t taken_ = 0;             // bytes of rows_ that were handed over
    int rowCount_ = 0;                  // rows in rows_ that were not
};
