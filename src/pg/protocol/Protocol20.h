#pragma once

#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "net/Vio.h"
#include "pg/protocol/WireReader.h"

class Encoding;

// Lets a session talk to a server of the old protocol 2.0: to the session this stream speaks 3.0, to the server 2.0.
//
// That protocol only has queries in plain text. So the values of a statement are written into its text as literals, what a
// request holds up to its end travels as one query, and before it runs nothing is known of its columns and parameters.
class TPgSQLProtocol20 final : public TVkVio {
public:
    explicit TPgSQLProtocol20(std::unique_ptr<TVkVio> server);  // connected, and nothing was said yet
    ~TPgSQLProtocol20() override { Close(); }

    void SetTimeout(int seconds) override { server_->SetTimeout(seconds); }
    int GetTimeout() const override { return server_->GetTimeout(); }
    void Connect() override {}
    void Shutdown() override { server_->Shutdown(); }
    std::size_t ReadNoWait(std::span<std::byte> to) override;
    std::size_t WriteNoWait(std::span<const std::byte> from) override;
    bool WaitForData(int milliseconds) override;

private:
    enum class Asked { Login, Parameters, Text, Statement, Description, Function };
    struct Question {
        Asked Kind;
        int Params = -1;                 // how many the statement has, when that was asked
        bool ToSavepoint = false;        // its ROLLBACK does not end the transaction
        bool ChangesParameters = false;  // such as the encoding. The server does not tell by itself
        bool HasFields = false;          // the session knows the columns; those of a batch are told once
    };

    void InternalClose() override { server_->Close(); }

    // To the server
    bool WriteMessage();
    void WriteStartup(WireReader body);
    void WriteFunctionCall(WireReader body);
    void WriteStatement(char code, WireReader body);
    void Bind(WireReader body);
    void Ask(Question question, std::string_view text);
    void GiveUpCopy();

    // To the session
    bool ReadMessage(WireReader& received);
    void ReadAnswer(char code, WireReader& body);
    void ReadError(char code, WireReader& body);
    void ReadFields(WireReader& body);
    void ReadRow(WireReader& body);
    void ReadCopyLine(WireReader& body);
    void ReadFunctionResult(WireReader& body);
    void ReadComplete(std::string_view tag);
    void ReadEmpty();
    void ReadReady();
    void TellParameter(std::string_view name, std::string_view value);

    std::string Decode(std::string_view text) const;

    const std::unique_ptr<TVkVio> server_;
    std::mutex mutex_;  // the members below: one thread reads, one writes

    std::string written_;  // by the session, up to the end of a message
    ByteBuffer toServer_;
    bool started_ = false;
    std::string statement_;  // the text last parsed; all texts are in UTF-8 here
    std::string bound_;      // the same with its values
    std::string texts_;      // to be run together
    Question next_{Asked::Description};

    std::string received_;  // from the server, up to the end of a message
    ByteBuffer toSession_;
    std::size_t taken_ = 0;  // of that
    std::deque<Question> questions_;
    std::size_t fieldCount_ = 0;
    char status_ = 'I';  // of the transaction, which the server does not tell
    const Encoding* encoding_;

    bool parametersChanged_ = false;
    bool copyIn_ = false;
    bool copyOut_ = false;
    bool hasCopied_ = false;  // data of the present COPY were sent
    bool skipsSync_ = false;
};
