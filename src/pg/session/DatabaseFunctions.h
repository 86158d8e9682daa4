#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <vector>

class PgRequest;
class SessionState;

// What the users' own functions of the database may do to the plans that the server keeps. Any statement may run some, by a
// trigger or a view.
//
// The server must be asked, which takes it some milliseconds, and much longer where there are thousands. So that happens only
// after statements that plans would serve have taken many times as long. The question travels in front of a statement.
class DatabaseFunctions {
public:
    using Clock = std::chrono::steady_clock;

    explicit DatabaseFunctions(SessionState& session) : session_(&session) {}

    // Whether plans are safe, as far as that is known and no more than 5 seconds old.
    bool AllowPlans();
    void Forget() { known_ = {}; }  // this session may have made others

    void CountTime(Clock::duration time);  // that a statement has taken which a plan would serve

    void Ask(PgRequest& request);  // when it is time
    void TakeAnswer();             // when that request has run, whatever became of it

private:
    enum Effect : std::uint8_t { None, ChangesTables, ChangesNames };
    struct Known {
        Effect Worst = ChangesNames;
        Clock::time_point Until;
    };

    void Learn(Effect worst);

    SessionState* session_;
    Known known_;
    Clock::duration spent_{};        // since the last question
    Clock::duration price_ = Cheap;  // what must have been spent before the next one
    std::int64_t version_ = 0;       // of the functions whose effect is asked for next; 0 when their version is
    std::vector<std::string> answer_;
    bool isAsked_ = false;

    static constexpr std::chrono::milliseconds Cheap{20};
};
