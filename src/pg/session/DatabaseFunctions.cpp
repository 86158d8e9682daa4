#include "pg/session/DatabaseFunctions.h"

#include <atomic>
#include <utility>

#include "pg/protocol/Request.h"
#include "runtime/Number.h"

namespace {

// Reading what functions do takes less for each byte of them: from a tenth to a half, as they have few or many suspicious words.
constexpr std::chrono::nanoseconds PriceOfByte(40);

// Constants are in quotes, and so have the type of what they are compared with. Else an operator that somebody has made for the
// two types would be taken before the server's own, and run with the rights of this user.

// How long the functions are together, with some bytes for each, and a number that is another one after each change.
constexpr std::string_view VersionQuery =
    "COALESCE(pg_catalog.sum(pg_catalog.octet_length(prosrc) + '100'), 0), "
    "((COALESCE(pg_catalog.sum((xmin::pg_catalog.text::pg_catalog.int8 << 16) # oid::pg_catalog.int8), 0)"
    " + pg_catalog.date_part('epoch', pg_catalog.pg_postmaster_start_time())::pg_catalog.numeric * '1000000')"
    " % '2000000000000000000')::pg_catalog.int8 FROM pg_catalog.pg_proc WHERE oid >= '16384'";

// A plan goes on with the table, type or function that a name meant at first. The server does not notice when a new one of that
// name comes before it. 2: some function may bring that about. 1: some may change or drop tables, or set the search path, which
// the server notices, or the role; but it may then refuse a plan, and that costs an open transaction.
//
// Comments and texts do nothing, apart from those that are executed. Where texts are in dollar quotes, or comments in comments,
// an apostrophe may be none, and everything counts. Functions of extensions, and those written in C, leave the tables of others
// alone.
constexpr std::string_view EffectQuery = R"sql(
 CASE WHEN pg_catalog.bool_or(lanname NOT IN ('sql', 'plpgsql')
   OR code ~* E'\\m(create|rename|import)\\M|\\mset\\s+schema\\M'
   OR code ~* E'\\mexecute\\M(?!\\s*\\(?\\s*(format\\s*\\(\\s*)?(e?''|\\$\\w*\\$)\\s*(select|insert|update|delete|merge|with|truncate|refresh|notify)\\M)'
   OR lanname = 'sql' AND code ~* E'\\mselect\\M[^;]*\\minto\\M') THEN '2'
  WHEN pg_catalog.bool_or(code ~* E'\\m(alter|drop|reset|search_path)\\M'
   '|\\mset\\s+(local\\s+|session\\s+)?(role|session\\s+authorization)\\M'
   '|\\mset_config"?\\s*\\((?!\\s*''(?!role|session_auth)[^'']*''\\s*,)') THEN '1' ELSE '0' END
 FROM (SELECT lanname, CASE
   WHEN lanname <> 'sql' AND prosrc !~* 'create|rename|import|schema|execute|alter|drop|reset|search_path|role|authorization|set_config'
    THEN NULL
   WHEN prosrc ~ E'\\$\\w*\\$|/[*]([^*]|[*]+[^*/])*/[*]' THEN prosrc
   ELSE pg_catalog.regexp_replace(prosrc, E'(\\m(execute|set_config)\\M([^;'']|''[^'']*'')*|"[^"]*")'
    '|\\me''([^''\\\\]|\\\\.|'''')*''|''[^'']*''|--[^\\n]*|/[*]([^*]|[*]+[^*/])*[*]+/', E' \\1', 'gi') END AS code
  FROM pg_catalog.pg_proc f JOIN pg_catalog.pg_language l ON l.oid = prolang
  WHERE f.oid >= '16384' AND lanname NOT IN ('internal', 'c')
   AND NOT EXISTS (SELECT FROM pg_catalog.pg_depend WHERE classid = '1255' AND objid = f.oid AND deptype = 'e')
  OFFSET '0') functions)sql";

// The connections of a process share what was found last: the version of the functions, times four, and their effect.
std::atomic<std::int64_t> LastEffect = -1;
// And what all of them have spent since then. A program may open a new one for each small task.
std::atomic<DatabaseFunctions::Clock::rep> SpentTogether = 0;

}  // namespace

bool DatabaseFunctions::AllowPlans() {
    if (known_.Worst == ChangesNames || Clock::now() >= known_.Until) return false;
    return known_.Worst == None || session_->TransactionStatus() == 'I';
}

void DatabaseFunctions::CountTime(Clock::duration time) {
    spent_ += time;
    SpentTogether += time.count();
}

void DatabaseFunctions::Ask(PgRequest& request) {
    isAsked_ = session_->TransactionStatus() != 'E' && spent_ >= price_ && Clock::now() >= known_.Until;
    if (!isAsked_) return;
    answer_.clear();
    request.Ask(version_ == 0 ? VersionQuery : EffectQuery, answer_);
}

void DatabaseFunctions::TakeAnswer() {
    if (!std::exchange(isAsked_, false)) return;
    const auto getNumber = [this](std::size_t column) { return TryParseDecimal<std::int64_t>(answer_[column]).value_or(0); };
    spent_ = {};
    // Without an answer there are no plans, nor behind a pooler: others would pay for them, and the next transaction may run
    // elsewhere. It makes less and less sense to ask again.
    if (answer_.empty() || !session_->IsDirect()) {
        price_ *= 10;
        return;
    }
    if (version_ != 0) {
        const auto worst = static_cast<Effect>(getNumber(0));
        LastEffect = version_ * 4 + worst;
        SpentTogether = 0;
        return Learn(worst);
    }
    const auto last = LastEffect.load();
    version_ = getNumber(1);
    if (getNumber(0) == 0) return Learn(None);
    if (last / 4 == version_) return Learn(static_cast<Effect>(last % 4));
    price_ = getNumber(0) * PriceOfByte - Clock::duration(SpentTogether.load());
}

void DatabaseFunctions::Learn(Effect worst) {
    known_ = {worst, Clock::now() + MaxAge};
    version_ = 0;
    price_ = Cheap;
}
