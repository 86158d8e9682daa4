#pragma once

#include <cstdint>
#include <memory>

#include "pg/protocol/ProtocolState.h"
#include "pg/protocol/Request.h"

// Whether floats have all their digits when they come as texts. They do since version 12, unless somebody has set
// extra_float_digits: for a role, for a database, or for everybody, even while the session is open. The server never reports it.
//
// So nobody takes it for granted. Each request that reads such texts proves it first, which costs no round trip. Where that
// fails, nothing has run. Only this is remembered.
class FloatTexts {
public:
    explicit FloatTexts(ProtocolState& protocol) : protocol_(protocol) {}

    bool AreRounded = false;  // or may be, as far as is known

    // In front of the statement. An open transaction, or one that begins with this request, keeps the setting afterwards and
    // needs no other proof.
    void AddProof(PgRequest& request, bool isInTransaction);
    void WereExact();                            // the statement has run
    bool WereEverExact() const { return wereEverExact_; }
    void MayBeOthers() { provenIn_ = nullptr; }  // by now: functions of people may set anything

private:
    ProtocolState& protocol_;
    bool wereEverExact_ = false;
    // The transaction that keeps the setting, unless a part of it was undone, or something was set since.
    std::shared_ptr<const TransactionFate> provenIn_;
    int undone_ = 0;
    std::uint64_t changes_ = 0;
};
