#pragma once

#include <istream>

#include "runtime/AsyncEvents.h"
#include "runtime/FunctionRef.h"
#include "runtime/HandlerCalls.h"
#include "ssh/SSHClient.h"

// One channel of a client, read and written like a socket: by one thread each, while any thread may disconnect. The client
// outlives it.
//
// Its handlers may connect it again, disconnect and destroy it. Whoever destroys it waits for them; afterwards none is called.
class TQsSSHCustomChannel {
public:
    virtual ~TQsSSHCustomChannel() = default;  // derived classes call End in their own destructor
    TQsSSHCustomChannel(const TQsSSHCustomChannel&) = delete;
    TQsSSHCustomChannel& operator=(const TQsSSHCustomChannel&) = delete;

    void Connect();                            // connects the client, too; does nothing when it is connected
    void Disconnect() { Disconnect(Last()); }  // waits for the handler of data, unless a handler asks for this
    bool GetConnected() const {
        const auto channel = Channel();
        return channel && !channel->GetClosed();
    }

    void SetTimeout(int seconds);  // of each wait for the server; 0: none. At first that of the client.

    // These return what there is when the time is over or no more will come.
    std::size_t Read(std::span<std::byte> to) { return Read(to, to.size(), timeout_); }  // waits until `to` is full
    std::size_t ReadNoWait(std::span<std::byte> to) { return Read(to, 1, timeout_); }    // waits for the first byte
    std::size_t ReadAvailable(std::span<std::byte> to) { return Read(to, 1, -1); }       // the same without a time-out
    std::size_t ReadToStream(std::ostream& to);             // waits for the first byte, and takes all there is
    std::size_t Skip(std::size_t count);                    // the same for so many bytes, which nobody wants
    std::string ReadString();                               // does not wait
    bool WaitForData(std::size_t count, int milliseconds);  // also true at the end
    std::size_t InDataLength() const;

    std::size_t Write(std::span<const std::byte> from);  // less than everything: the channel is closed, or time is over
    void WriteString(std::string_view text);             // or else seCannotSendData
    void SendEOF();                                      // nothing more will be written; reading goes on

    // An event that is told of what has come before it was set, too, and waits to be read.
    class DataEvent : public EventHandler<void()> {
    public:
        explicit DataEvent(const TQsSSHCustomChannel& owner) : owner_(owner) {}
        template <class F> DataEvent& operator=(F&& function) {
            EventHandler::operator=(std::forward<F>(function));
            const auto channel = owner_.Channel();
            if (channel && (!channel->GetClosed() || channel->GetDataLength() > 0)) channel->TellData();
            return *this;
        }

    private:
        const TQsSSHCustomChannel& owner_;
    };

    // Called when data have arrived, or the end; it may disconnect. Its exceptions go to OnAsyncError.
    DataEvent OnAsyncReceive{*this};
    // For the next Connect: on a thread of the channel, else on the receiving one.
    TQsEventCallMode EventsCallMode = TQsEventCallMode::ecAsynchronous;
    // Before the channel, and the client if need be, is connected; and once it is closed, on the thread that notices.
    EventHandler<void()> OnConnect, OnDisconnect;
    EventHandler<void(const std::exception& error)> OnAsyncError;

protected:
    explicit TQsSSHCustomChannel(TQsSSHClient& client) : client_(client), timeout_(client.GetTimeout()) {}

    virtual std::shared_ptr<TSsh2Channel> Open(TSsh2Connection& connection) = 0;
    virtual void Prepare(TSsh2Channel&) {}  // once it is open

    // Opens a channel, of which `prepare` makes what is wanted. Another thread may connect at the same time, as OnDisconnect
    // often does: then its channel counts, or with `replaces` this one.
    std::shared_ptr<TSsh2Channel> Begin(FunctionRef<void(TSsh2Channel&)> prepare, bool replaces);
    void End();  // disconnects for ever, and waits for all handlers but one that destroys the object

    static std::string ReadString(TSsh2Channel& from);
    std::shared_ptr<TSsh2Channel> Channel() const;  // the last one; nullptr before the first, also that of a forked child

private:
    std::size_t Read(std::span<std::byte> to, std::size_t least, int milliseconds);
    std::shared_ptr<TSsh2Channel> Last() const;
    void Disconnect(std::shared_ptr<TSsh2Channel> channel);
    void TellOfData();
    Method Telling() { return MakeMethod<&TQsSSHCustomChannel::TellOfData>(*this); }

    TQsSSHClient& client_;
    HandlerCalls calls_;
    std::atomic<bool> isGoing_ = false;  // being destroyed
    std::atomic<int> timeout_;           // milliseconds
    // The next members; never held while waiting. One for all channels, so that a forked child finds it free.
    std::mutex& lock_ = ProcessMutex<TQsSSHCustomChannel>();
    std::shared_ptr<TSsh2Channel> channel_;

    std::shared_ptr<TQsAsyncEventProcessor> events_ = std::make_shared<TQsAsyncEventProcessor>();  // for Telling
};

// The same bytes as a standard stream, which has no positions. It keeps no more than the character that was looked at.
class TQsSSHStream final : private std::streambuf, public std::iostream {
public:
    explicit TQsSSHStream(TQsSSHCustomChannel& channel) : std::iostream(static_cast<std::streambuf*>(this)), channel_(channel) {}

private:
    using std::streambuf::int_type;
    using std::streambuf::traits_type;
    std::streamsize xsgetn(char* to, std::streamsize size) override;
    int_type underflow() override;
    std::streamsize xsputn(const char* from, std::streamsize size) override;
    int_type overflow(int_type c) override;

    TQsSSHCustomChannel& channel_;
    char next_ = 0;
};

// Leads to an address that the server reaches.
class TQsSSHChannel final : public TQsSSHCustomChannel {
public:
    TQsSSHChannel(TQsSSHClient& client, std::string destHost, int destPort)
        : TQsSSHCustomChannel(client), destHost_(std::move(destHost)), destPort_(destPort) {}
    ~TQsSSHChannel() override { End(); }

    std::iostream& GetStream();

private:
    std::shared_ptr<TSsh2Channel> Open(TSsh2Connection& connection) override;

    const std::string destHost_;
    const int destPort_;
    std::unique_ptr<TQsSSHStream> stream_;
};
