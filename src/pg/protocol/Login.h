#pragma once

#include <memory>
#include <string>

#include "pg/protocol/CancelRequest.h"
#include "pg/protocol/MessageStream.h"
#include "pg/protocol/Settings.h"
#include "pg/values/PgError.h"

// The road to a session that is ready for queries:
//
//     auto session = TPgSQLLogin(plan, settings).Run();
class TPgSQLLogin {
public:
    struct Result {
        TPgSQLNet Stream;
        std::shared_ptr<const CancelTarget> Cancel;
        char TransactionStatus = 'I';
        TPgErrors Notices;  // not handed to anybody yet
    };

    TPgSQLLogin(std::shared_ptr<const TransportPlan> plan, const PgSettings& settings);

    // Tries again where a server wants another encryption, or does not know the application name.
    Result Run();

private:
    void Open();
    void SendStartupMessage();
    void Authenticate();
    void AuthenticateSasl(WireReader mechanisms);
    void SendPassword(std::string_view password);
    void WaitForSession();
    ServerMessage ReadMessage();

    const std::shared_ptr<const TransportPlan> plan_;
    const PgSettings& settings_;
    TSSLMode mode_;
    std::string applicationName_;
    int messages_ = 0;
    Result result_;
    TPgSQLNet& net_ = result_.Stream;
};
