#include "pg/statement/TypeFinder.h"

#include <algorithm>
#include <span>
#include <string_view>
#include <tuple>
#include <utility>

#include "pg/format/OwnTypes.h"
#include "pg/statement/Refusal.h"
#include "pg/statement/StatementTypes.h"
#include "pg/statement/TextDescriber.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Text.h"

namespace {

// The call that begins there, or else what stands in the same bracket.
std::pair<std::size_t, std::size_t> FindSurroundings(std::string_view text, std::size_t place) {
    std::size_t name = place;
    while (name < text.size() && (IsLetter(text[name]) || IsDigit(text[name]) || text[name] == '_')) ++name;
    const bool isCall = name > place && text.substr(name).starts_with('(');
    auto begin = place, end = isCall ? name + 1 : place;
    for (int depth = 0; begin > 0 && !isCall; --begin) {
        const char c = text[begin - 1];
        depth += (c == ')') - (c == '(');
        if (depth < 0) break;
    }
    for (int depth = 0; end < text.size(); ++end) {
        depth += (text[end] == '(') - (text[end] == ')');
        if (depth < 0) break;
    }
    return {begin, end};
}

class TypeFinder {
public:
    TypeFinder(TextDescriber& describer, const ParsedSql& sql, const StatementTypes& rules, ParameterTypes kinds)
        : describer_(describer), sql_(sql), rules_(rules), kinds_(std::move(kinds)), types_(rules.Choose(kinds_, {})) {}

    const ParameterTypes& GetTypes() const { return types_; }  // to be declared

    // Has the text described with these types, or with others in place of those that it refuses. refusal: when they have been
    // tried.
    void Settle(std::optional<EPgError> refusal);
    // The same when somebody else has had it described, and the text has taken them.
    void Accept(StatementDescription description) {
        if (description_.ParamTypes.empty()) first_ = {types_, description.ParamTypes};
        description_ = std::move(description);
        accepted_ = types_;
    }
    // The last run has found these types, and the server infers the same as then.
    void Accept(StatementDescription description, const KnownStatement& last) {
        types_ = last.DeclaredTypes;
        Accept(std::move(description));
        first_ = last.First;
    }

    // Whether there are more types to declare, now that the text has taken some.
    bool GoesOn() {
        const auto wanted = rules_.Choose(kinds_, description_.ParamTypes);
        for (std::size_t i = 0; i < types_.size(); ++i) {
            if (types_[i] == 0) types_[i] = wanted[i];
        }
        return types_ != accepted_;
    }
    KnownStatement GetResult() const {
        auto known = rules_.Interpret(description_, types_, kinds_);
        known.First = first_;
        return known;
    }

private:
    bool Change(const EPgError& refusal);
    bool ChangeTogether();
    std::uint32_t GetNext(std::size_t param) const;
    bool MayBeTakenForText(std::size_t param) const;
    int GetRank(std::size_t param) const;

    TextDescriber& describer_;
    const ParsedSql& sql_;
    const StatementTypes& rules_;
    const ParameterTypes kinds_;
    ParameterTypes types_;
    ParameterTypes accepted_;        // those that the text has taken last
    std::vector<bool> areInnocent_;  // the parameters whose types have nothing to do with the present error
    bool haveChangedTogether_ = false;
    StatementDescription description_;  // with the accepted types
    decltype(KnownStatement::First) first_;
};

void TypeFinder::Settle(std::optional<EPgError> refusal) {
    constexpr int maxRefusals = 12;
    struct Refused {
        ParameterTypes Types;
        EPgError Refusal;
    };
    std::optional<Refused> first, last;  // first: at this place
    for (int count = 0;; ++count) {
        if (!refusal) {
            if (auto description = describer_.TryDescribing(types_)) return Accept(std::move(*description));
            refusal = describer_.GetRefusal();
        }
        // What has been left to the server was innocent if that now misses its type.
        const auto missesTypes = [](const EPgError& error) { return error.ErrorCode == "42725" || error.Position == 0; };
        if (last && missesTypes(*refusal) && !missesTypes(last->Refusal)) refusal = last->Refusal;
        const bool isSame = last && refusal->Position > 0 && last->Refusal.Position == refusal->Position &&
                            std::string_view(last->Refusal.what()) == refusal->what();
        if (!isSame) areInnocent_.assign(types_.size(), false);
        const auto tried = types_;
        bool goesOn = false;
        for (std::size_t i = 0; i < types_.size() && isSame; ++i) {
            if (types_[i] == last->Types[i]) continue;
            const bool isFloat = types_[i] == oidFloat8;  // the server may have taken it for one by itself
            goesOn |= isFloat;
            areInnocent_[i] = !isFloat;
            types_[i] = isFloat ? std::uint32_t{oidNumeric} : first->Types[i];
        }
        last = Refused{goesOn ? tried : types_, *refusal};
        if (!first || first->Refusal.Position != refusal->Position) first = last;
        goesOn = goesOn || (IsAboutTypes(refusal->ErrorCode) && (Change(*refusal) || ChangeTogether()));
        if (count == maxRefusals || !goesOn) {
            types_ = first->Types;
            return Accept(describer_.Describe(types_));
        }
        refusal.reset();
    }
}

// Several values may have to change at once, as in (code, day) IN ((5, :a), (6, :b)).
bool TypeFinder::ChangeTogether() {
    if (std::ranges::count(areInnocent_, true) < 2 || std::exchange(haveChangedTogether_, true)) return false;
    for (std::size_t i = 0; i < types_.size(); ++i) {
        if (areInnocent_[i]) types_[i] = GetNext(i);
    }
    return true;
}

std::uint32_t TypeFinder::GetNext(std::size_t param) const {
    const auto type = types_[param];
    const bool isCut = type == oidTimeStamp || type == oidTimeStampTZ;  // to a date
    if (rules_.IsLeftToServer(param) && (isCut || (type == 0 && kinds_[param] == 0))) return type;
    if (type == 0) return kinds_[param] == 0 ? std::uint32_t{oidText} : TypeOfKind(kinds_[param]);
    return type == oidFloat8 ? oidNumeric : oidUnknown;
}

bool TypeFinder::MayBeTakenForText(std::size_t param) const {
    return types_[param] == 0 && kinds_[param] != 0 && !rules_.IsLeftToServer(param);
}

// The likeliest to be meant by an error come first: what has just been declared, then values that the server may have taken for
// texts, those that were declared before, texts, and at last what is left to a column.
int TypeFinder::GetRank(std::size_t param) const {
    if (!accepted_.empty() && types_[param] != accepted_[param]) return 0;
    if (types_[param] != 0) return 2;
    return rules_.IsLeftToServer(param) ? 4 : kinds_[param] == 0 ? 3 : 1;
}

// The marker that the error means, and those of the same kind in a list with it, go on to their next types. False when there is
// none: then the text is wrong in itself.
bool TypeFinder::Change(const EPgError& refusal) {
    const std::string_view text = sql_.Text;
    const auto& markers = sql_.Markers;
    const auto paramOf = [&](std::size_t marker) { return static_cast<std::size_t>(markers[marker].Number) - 1; };
    const auto canChange = [&](std::size_t marker) {
        return markers[marker].Number > 0 && !areInnocent_[paramOf(marker)] &&
               GetNext(paramOf(marker)) != types_[paramOf(marker)];
    };
    const auto untyped = FindUntyped(refusal);
    const auto place = CutToCharacters(text, static_cast<std::size_t>(std::max(refusal.Position, 1) - 1)).size();
    const auto [begin, end] = FindSurroundings(text, place);
    const bool isAboutTexts = std::string_view(refusal.what()).find("text") != text.npos;  // of another query, say
    std::optional<std::tuple<bool, int, std::size_t, std::size_t>> best;                   // is elsewhere, rank, distance, marker
    for (std::size_t i = 0; i < markers.size(); ++i) {
        if (!canChange(i)) continue;
        const auto start = markers[i].Start;
        const auto at = rules_.GetPlace(paramOf(i));
        const bool isGiven = at == MarkerPlace::Argument || at == MarkerPlace::Anything;
        // Without a position a function takes anything but an unknown.
        const bool isNear = refusal.Position > 0 ? start >= begin && start < end : isGiven && types_[paramOf(i)] == 0;
        const bool isMeant =
            untyped > 0 ? markers[i].Number == untyped : isNear || (isAboutTexts && MayBeTakenForText(paramOf(i)));
        const std::tuple candidate(!isNear, GetRank(paramOf(i)), std::max(start, place) - std::min(start, place), i);
        if (isMeant && (!best || candidate < *best)) best = candidate;
    }
    if (!best) return false;

    const auto chosen = std::get<3>(*best);
    const auto param = paramOf(chosen);
    const auto type = types_[param], next = GetNext(param);
    const auto goesOn = [&](std::size_t left) {  // the list, behind this marker
        const auto start = markers[left].End;
        return rules_.GetPlace(paramOf(left)) == rules_.GetPlace(paramOf(left + 1)) &&
               text.substr(start, markers[left + 1].Start - start).find_first_not_of(" \t\r\n,()") == text.npos;
    };
    auto first = chosen, last = chosen;
    while (first > 0 && goesOn(first - 1)) --first;
    while (last + 1 < markers.size() && goesOn(last)) ++last;
    for (auto i = first; i <= last; ++i) {
        const bool isAlike = canChange(i) && types_[paramOf(i)] == type && kinds_[paramOf(i)] == kinds_[param];
        if (isAlike) types_[paramOf(i)] = next;
    }
    return true;
}

}  // namespace

std::vector<KnownStatement> FindTypes(TextDescriber& describer, const ParsedSql& sql, const StatementTypes& rules,
                                      const std::set<std::shared_ptr<KnownStatement>>& statements,
                                      std::optional<EPgError> refusal) {
    std::vector<TypeFinder> finders;
    for (const auto& statement : statements) finders.emplace_back(describer, sql, rules, statement->Kinds);
    std::vector<TypeFinder*> open;
    for (auto& finder : finders) open.push_back(&finder);
    if (const auto& known = **statements.begin(); statements.size() == 1 && !known.IsNew) {
        const ParameterTypes types[] = {known.First.Declared, known.DeclaredTypes};
        auto descriptions = describer.DescribeTogether(types);
        const bool isSame = descriptions.size() == 2 && descriptions[0].ParamTypes == known.First.Inferred &&
                            descriptions[1].ParamTypes == known.ParamTypes;
        if (isSame) finders[0].Accept(std::move(descriptions[1]), known);
        if (isSame && !finders[0].GoesOn()) open.clear();
    }
    constexpr std::size_t maxTexts = 128;  // whose descriptions wait in the network
    while (!open.empty()) {
        for (std::size_t start = 0; start < open.size(); start += maxTexts) {
            const auto some = std::span(open).subspan(start, std::min(maxTexts, open.size() - start));
            std::vector<ParameterTypes> types;
            for (const auto* finder : some) types.push_back(finder->GetTypes());
            auto descriptions = some.size() > 1 ? describer.DescribeTogether(types) : std::vector<StatementDescription>();
            for (std::size_t i = 0; i < some.size(); ++i) {
                descriptions.empty() ? some[i]->Settle(std::exchange(refusal, {})) : some[i]->Accept(std::move(descriptions[i]));
            }
        }
        std::erase_if(open, [](auto* finder) { return !finder->GoesOn(); });
    }
    std::vector<KnownStatement> result;
    for (const auto& finder : finders) result.push_back(finder.GetResult());
    return result;
}
