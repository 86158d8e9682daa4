#include "pg/statement/TypeFinder.h"

#include <algorithm>
#include <compare>
#include <list>
#include <map>
#include <string_view>
#include <tuple>
#include <utility>

#include "pg/format/Encoders.h"
#include "pg/format/OwnTypes.h"
#include "pg/protocol/PlainStatement.h"
#include "pg/statement/Refusal.h"
#include "pg/statement/StatementTypes.h"
#include "pg/statement/SumTypes.h"
#include "pg/statement/TextDescriber.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Text.h"

using enum MarkerPlace;

namespace {

// Whether the server finds another fault now.
bool IsOther(const EPgError& error, const EPgError& last) {
    const std::string_view now = error.what(), before = last.what();
    // "integer = text" after "text = integer" means that the wrong value has become a text.
    return now == before ? error.Position != last.Position : !std::ranges::is_permutation(now, before);
}

// Whether what stands between two markers only parts the values of a list.
bool IsInList(std::string_view between) {
    constexpr std::string_view signs = " \t\r\n,()";
    const auto start = between.find_first_not_of(signs), end = between.find_last_not_of(signs) + 1;
    return start == between.npos || EqualsNoCase(between.substr(start, end - start), "UNION ALL SELECT");
}

// Whether equal values follow, as in a IN (:a, :b) and ARRAY[:a, :b].
bool BeginsList(std::string_view text) {
    if (!text.ends_with('(')) return text.ends_with('[');
    const auto before = Trim(text.substr(0, text.size() - 1));
    return EqualsNoCase(before.substr(before.find_last_of(" \t\r\n)") + 1), "IN");
}

class TypeFinder {
public:
    TypeFinder(TextDescriber& describer, const StatementTypes& rules, KnownStatement& known)
        : describer_(describer),
          sql_(describer.Sql),
          rules_(rules),
          known_(known),
          kinds_(known.Kinds),
          types_(known.DeclaredTypes),
          accepted_(kinds_.size()) {}

    TypedText GetText() const { return describer_.GetText(known_); }
    // Has the text described with these types, or with others in place of those that it refuses.
    StatementDescription Settle(std::optional<EPgError> refusal);
    // The text has taken them. True when there are more to declare now.
    bool Accept(const StatementDescription& description);

private:
    // By the number of the list, the column in it, the type and the kind.
    using Lists = std::map<std::tuple<int, int, std::uint32_t, std::uint32_t>, std::vector<std::size_t>>;
    struct Distance {  // of the value that changes from the place of the error. The least is the likeliest to be meant
        int Unlikeliness;
        bool IsBeforeCall;
        std::size_t Characters;
        bool IsBefore;
        auto operator<=>(const Distance&) const = default;
    };

    bool IsLeftToServer(std::size_t param) const {  // until it infers a type that would round the value
        const auto place = sql_.Places[param].Kind;
        return place == Column || place == Cast || place == Compared;
    }
    void AskAboutNames();
    Lists FindLists() const;
    std::map<Distance, ParameterTypes> FindOthers(const EPgError& refusal) const;
    bool IsFloat(std::size_t param) const;
    std::uint32_t GetNext(std::size_t param) const;

    TextDescriber& describer_;
    const ParsedSql& sql_;
    const StatementTypes& rules_;
    KnownStatement& known_;
    const ParameterTypes& kinds_;
    ParameterTypes& types_;    // to be declared
    ParameterTypes accepted_;  // those that the text has taken last
    ParameterTypes last_;      // those that were declared then
    ParameterTypes names_;     // what another marker of the same name tells of a text, 0 for nothing
};

StatementDescription TypeFinder::Settle(std::optional<EPgError> refusal) {
    if (!refusal) {
        if (const auto description = describer_.TryDescribing(GetText())) return *description;
        refusal = describer_.GetRefusal();
    }
    // What is wrong in itself ends the transaction, and frees its locks.
    if (!IsAboutTypes(refusal->ErrorCode)) return describer_.Describe(GetText());
    auto kinds = kinds_;
    for (auto& kind : kinds) {
        if ((kind & OfText) != 0) kind = 0;  // like any other text, once it is refused
    }
    if (kinds != kinds_) known_ = rules_.GetUnknown(kinds);
    auto first = types_;  // those of the first error at this place, or that the text has taken
    const auto sure = DeclareInSums(describer_, known_, true);
    if (types_ != first) return sure ? *sure : Settle({});
    AskAboutNames();
    constexpr int maxRefusals = 12;
    auto others = FindOthers(*refusal);
    for (int count = 0; count < maxRefusals && !others.empty(); ++count) {
        types_ = others.extract(others.begin()).mapped();
        if (const auto description = describer_.TryDescribing(GetText())) {
            first = types_;
            DeclareInSums(describer_, known_, false);  // of which the server told nothing as long as the text was refused
            if (types_ == first) return *description;
            if (const auto last = describer_.TryDescribing(GetText())) return *last;
            break;
        }
        const auto& error = describer_.GetRefusal();
        if (!IsOther(error, *refusal)) continue;
        if (error.Position != refusal->Position) first = types_;
        refusal = error;
        others = FindOthers(error);
    }
    types_ = first;
    return describer_.Describe(GetText());
}

// What :n is in SET day = day + :n WHERE number >= :n, the server tells when one marker stands in both places. A date there tells
// nothing of a moment here, but for a function: to_char(:n, 'D').
void TypeFinder::AskAboutNames() {
    names_.assign(kinds_.size(), 0);
    if (sql_.HasDollarMarkers) return;  // another text runs
    const PlainStatement statement(sql_.Text, sql_.HasEscapes);
    // Of the server's own markers there may be fewer than values.
    std::vector<std::string> markers(std::max(statement.ParamCount, types_.size()));
    std::map<int, std::size_t> names;          // and the first marker of each
    std::map<std::size_t, std::size_t> asked;  // and what stands there in the question
    auto types = types_;
    for (std::size_t i = 0; i < types.size(); ++i) {
        const auto& place = sql_.Places[i];
        const bool isOpen = kinds_[i] == 0 && place.Kind != Anything;  // the server infers nothing for $1 IS NULL OR a = $1
        const auto first = isOpen ? names.try_emplace(sql_.Bound[i], i).first->second : i;
        const bool isAsked = isOpen && !IsLeftToServer(i) && !place.IsJoined;
        if (isAsked && place.IsRepeated) asked[i] = first;
        markers[i] = '$' + std::to_string(first + 1);
        if (isOpen && types[i] == oidText) types[i] = 0;
        if (first != i) types[i] = oidText;  // it is gone
    }
    if (asked.empty()) return;
    const auto answer = describer_.TryDescribing({statement.WithValues(markers), types});
    for (const auto& [param, first] : asked) {
        const auto type = answer ? answer->ParamTypes[first] : 0;
        const bool isMoment = type == oidDate || IsTimeStamp(type);
        const auto& place = sql_.Places[param];
        const bool isCalculated = place.Kind == Operand || (place.Kind == Alone && !place.IsDifference);
        if (type != oidText && !(isMoment && isCalculated)) names_[param] = type;
    }
}

// Types that the text has refused are not tried again.
bool TypeFinder::Accept(const StatementDescription& description) {
    describer_.LearnTypes(description);
    rules_.Interpret(description, known_);
    accepted_ = types_;
    types_ = rules_.Complete(types_, known_.Kinds, known_.ParamTypes);
    if (types_ == last_) types_ = accepted_;
    last_ = types_;
    return types_ != accepted_;
}

// Which may be a numeric. Beside a text it is none.
bool TypeFinder::IsFloat(std::size_t param) const {
    const auto type = types_[param], inferred = known_.ParamTypes[param];
    return kinds_[param] == oidFloat8 && (type == 0 || type == oidFloat8) && (inferred == 0 || IsNumberType(inferred));
}

// The same type when there is no other.
std::uint32_t TypeFinder::GetNext(std::size_t param) const {
    const auto type = types_[param], kind = kinds_[param];
    const bool isCut = IsTimeStamp(type) && known_.ParamTypes[param] == oidDate;  // if that is left to the server
    const bool isNaive = kind == oidDate || kind == oidTimeStamp;
    if (!known_.Zone.empty() && sql_.Places[param].IsInSum && isNaive) return type;  // DeclareInSums has found it
    if (IsLeftToServer(param) && (isCut || (type == 0 && kind == 0))) return type;
    if (kind == 0 && type == names_[param]) return oidText;
    if (kind == 0 && names_[param] != 0 && type != oidText && type != oidUnknown) return names_[param];
    if (type == 0) return TypeOfKind(kind);
    return IsFloat(param) ? oidNumeric : oidUnknown;
}

// What changes together: values of one kind in a list, and in rows those of one column.
TypeFinder::Lists TypeFinder::FindLists() const {
    Lists lists;
    int number = 0, column = 0;
    bool hasColumns = false;
    std::size_t end = 0;  // of the marker before
    MarkerPlace last{};
    for (const auto& marker : sql_.Markers) {
        if (marker.Number == 0) continue;
        const std::size_t param = marker.Number - 1;
        const auto place = sql_.Places[param].Kind;
        const auto between = std::string_view(sql_.Text).substr(end, marker.Start - end);
        end = marker.End;
        if (std::exchange(last, place) != place || !IsInList(between)) {
            ++number;
            hasColumns = !BeginsList(between);
        }
        column = Trim(between) == "," ? column + 1 : 1;
        lists[{number, hasColumns ? column : 0, types_[param], kinds_[param]}].push_back(param);
    }
    return lists;
}

// The same types but for the values that the error may mean, the likeliest first.
std::map<TypeFinder::Distance, ParameterTypes> TypeFinder::FindOthers(const EPgError& refusal) const {
    const std::string_view message = refusal.what();
    const auto isAbout = [&](std::string_view type) { return message.find(type) != message.npos; };
    const bool isAboutFloats = isAbout("double precision"), isAboutWhole = isAbout("integer") || isAbout("bigint");
    const auto findMarker = [&](int number) { return std::ranges::find(sql_.Markers, number, &SqlMarker::Number); };
    auto place = CutToCharacters(sql_.Text, std::max(refusal.Position, 1) - 1).size();
    if (const auto untyped = findMarker(FindUntyped(refusal)); untyped != sql_.Markers.end()) place = untyped->Start;
    const bool isOperator = refusal.ErrorCode != "42804";          // or a function
    const bool isCall = isOperator && IsLetter(sql_.Text[place]);  // which takes what stands behind its name

    std::map<Distance, ParameterTypes> others;
    auto all = types_;
    for (const auto& [key, params] : FindLists()) {
        const auto param = params.front();
        // What has just been declared is meant, or a float. As long as nothing was taken, others may have passed for texts, and
        // integers may stand beside one.
        const bool mayBeText = last_.empty() && !IsLeftToServer(param) && (isAbout("text") || isAbout("unknown"));
        int rank = types_[param] == accepted_[param] || (!isOperator && IsLeftToServer(param));
        if (mayBeText) rank = kinds_[param] == 0 ? 2 : types_[param] == 0 ? 0 : 2 - isAboutWhole;
        if (isAboutFloats) rank = !IsFloat(param);
        const auto start = findMarker(static_cast<int>(param) + 1)->Start;
        if (start == place) rank = -1;
        const auto characters = std::max(start, place) - std::min(start, place);
        auto& types = others[{rank, isCall && start < place, characters, start < place}] = types_;
        for (const auto each : params)
            types[each] = all[each] = isAboutFloats && IsFloat(each) ? std::uint32_t{oidNumeric} : GetNext(each);
    }
    // When none of them is enough, as in (code, day) IN ((5, :a), (6, :b)).
    others[{.Unlikeliness = 3}] = all;
    std::erase_if(others, [this](const auto& other) { return other.second == types_; });
    return others;
}

}  // namespace

void FindTypes(TextDescriber& describer, const StatementTypes& rules, const KnownStatements::ByKinds& statements,
               std::optional<EPgError> refusal) {
    std::vector<TypedText> known;  // with which the server is asked again
    for (const auto& [kinds, statement] : statements) {
        if (statement->IsNew()) continue;
        const auto text = describer.GetText(*statement);
        known.push_back({text.Text, statement->First.Declared});
        if (known.back() != text) known.push_back(text);
    }
    const auto now = known.empty() ? std::vector<StatementDescription>() : describer.TryDescribing(known);
    auto next = now.begin();
    std::list<TypeFinder> finders;
    for (const auto& [kinds, shared] : statements) {
        auto& statement = *shared;
        std::optional<StatementDescription> answer;
        if (!statement.IsNew() && !now.empty()) {
            const auto &first = *next++, &last = statement.DeclaredTypes == statement.First.Declared ? first : *next++;
            if (statement.IsConfirmed(first, last)) answer = last;
        }
        if (!answer) {
            statement = rules.GetUnknown(kinds);
            if (!refusal) answer = DeclareInSums(describer, statement, false);
        }
        finders.emplace_back(describer, rules, statement);
        if (answer && !finders.back().Accept(*answer)) finders.pop_back();
    }
    while (!finders.empty()) {
        std::vector<TypedText> texts;
        for (const auto& finder : finders) texts.push_back(finder.GetText());
        const auto all = texts.size() > 1 ? describer.TryDescribing(texts) : std::vector<StatementDescription>();
        auto next = all.begin();
        finders.remove_if(
            [&](auto& finder) { return !finder.Accept(all.empty() ? finder.Settle(std::exchange(refusal, {})) : *next++); });
    }
}
