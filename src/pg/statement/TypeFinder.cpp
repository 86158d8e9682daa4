#include "pg/statement/TypeFinder.h"

#include <algorithm>
#include <array>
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

// What is in the brackets of the call that begins there, or else in the same bracket.
std::pair<std::size_t, std::size_t> FindSurroundings(std::string_view text, std::size_t place) {
    auto name = place;
    while (name < text.size() && (IsLetter(text[name]) || IsDigit(text[name]) || text[name] == '_')) ++name;
    if (name > place && text.substr(name).starts_with('(')) place = name + 1;
    auto begin = place, end = place;
    for (int depth = 0; begin > 0; --begin) {
        depth += (text[begin - 1] == ')') - (text[begin - 1] == '(');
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
    TypeFinder(TextDescriber& describer, const ParsedSql& sql, const StatementTypes& rules, KnownStatement& known)
        : describer_(describer), sql_(sql), rules_(rules), known_(known), kinds_(known.Kinds), types_(known.DeclaredTypes) {}

    const ParameterTypes& GetTypes() const { return types_; }  // to be declared
    void Accept(const StatementDescription& description) { rules_.Interpret(description, known_); }
    // Has the text described with these types, or with others in place of those that it refuses.
    StatementDescription Settle(std::optional<EPgError> refusal);
    bool DeclareMore();

private:
    using Params = std::vector<std::size_t>;

    Params FindMeant(const EPgError& refusal) const;
    std::uint32_t GetNext(std::size_t param) const;
    int GetRank(std::size_t param) const;

    TextDescriber& describer_;
    const ParsedSql& sql_;
    const StatementTypes& rules_;
    KnownStatement& known_;
    const ParameterTypes kinds_;
    ParameterTypes& types_;          // to be declared
    ParameterTypes accepted_;        // those that the text has taken last
    ParameterTypes last_;            // those that were declared then
    std::vector<bool> areInnocent_;  // the parameters whose types have nothing to do with the present error
};

StatementDescription TypeFinder::Settle(std::optional<EPgError> refusal) {
    constexpr int maxRefusals = 12;
    const auto missesTypes = [](const EPgError& error) { return error.ErrorCode == "42725" || error.Position == 0; };
    std::optional<EPgError> last;
    ParameterTypes first;  // those of the first error at this place
    Params meant;
    bool haveAllChanged = false;
    for (int count = 0;; ++count) {
        if (!refusal) {
            if (auto description = describer_.TryDescribing(types_)) return *std::move(description);
            refusal = describer_.GetRefusal();
        }
        // What has been left to the server has not helped if that now misses its type.
        const bool isThere = last && last->Position > 0 && last->Position == refusal->Position;
        const bool isMissed = last && last->Position > 0 && missesTypes(*refusal) && !missesTypes(*last);
        const bool isSame = (isThere && std::string_view(last->what()) == refusal->what()) ||
                            (isMissed && (isThere || types_[meant.front()] == oidUnknown));
        const bool mayBeSame = isSame && types_[meant.front()] == oidFloat8;  // as the server has taken it for
        if (isSame && !mayBeSame) {
            for (const auto param : meant) {
                areInnocent_[param] = true;
                types_[param] = first[param];
            }
        } else if (!isSame) {
            if (!last || last->Position != refusal->Position) first = types_;
            last = refusal;
            areInnocent_.assign(types_.size(), false);
        }
        refusal.reset();
        if (!mayBeSame) meant = FindMeant(*last);
        // Several values may have to change at once, as in (code, day) IN ((5, :a), (6, :b)).
        if (meant.empty() && std::ranges::count(areInnocent_, true) > 1 && !std::exchange(haveAllChanged, true)) {
            for (std::size_t i = 0; i < types_.size(); ++i) {
                if (areInnocent_[i]) meant.push_back(i);
            }
        }
        if (count == maxRefusals || !IsAboutTypes(last->ErrorCode) || meant.empty()) {
            types_ = first;
            return describer_.Describe(types_);
        }
        for (const auto param : meant) types_[param] = GetNext(param);
    }
}

// Whether there are more types to declare, now that the text has taken some. Those that it has refused are not tried again.
bool TypeFinder::DeclareMore() {
    accepted_ = types_;
    const auto wanted = rules_.Choose(kinds_, known_.ParamTypes);
    for (std::size_t i = 0; i < types_.size(); ++i) {
        const bool isOther = wanted[i] != 0 && wanted[i] != TypeOfKind(kinds_[i]);
        const bool isItem = wanted[i] == FindItemType(known_.ParamTypes[i]);  // of a range
        if (types_[i] == 0 || (isOther && (isItem || wanted[i] == oidTimeStampTZ))) types_[i] = wanted[i];
    }
    if (types_ == last_) types_ = accepted_;
    last_ = types_;
    return types_ != accepted_;
}

// The same type when there is no other.
std::uint32_t TypeFinder::GetNext(std::size_t param) const {
    const auto type = types_[param];
    const bool isCut = type == oidTimeStamp || type == oidTimeStampTZ;  // to a date
    if (rules_.IsLeftToServer(param) && (isCut || (type == 0 && kinds_[param] == 0))) return type;
    if (type == 0) return kinds_[param] == 0 ? std::uint32_t{oidText} : TypeOfKind(kinds_[param]);
    return type == oidFloat8 ? oidNumeric : oidUnknown;
}

// The likeliest to be meant by an error come first: what has just been declared, then values that the server may have taken for
// texts, those that were declared before, texts, and at last what is left to a column.
int TypeFinder::GetRank(std::size_t param) const {
    if (!accepted_.empty() && types_[param] != accepted_[param]) return 0;
    if (types_[param] != 0) return 2;
    return rules_.IsLeftToServer(param) ? 4 : kinds_[param] == 0 ? 3 : 1;
}

// The parameter that the error means, and those of the same kind in a list with it. None when the text is wrong in itself.
TypeFinder::Params TypeFinder::FindMeant(const EPgError& refusal) const {
    const std::string_view text = sql_.Text;
    const auto untyped = FindUntyped(refusal);
    const auto place = CutToCharacters(text, static_cast<std::size_t>(std::max(refusal.Position, 1) - 1)).size();
    const auto [begin, end] = FindSurroundings(text, place);
    const bool isAboutTexts = std::string_view(refusal.what()).find("text") != text.npos;  // of another query, say
    struct Candidate {
        std::tuple<bool, bool, int, std::size_t> Distance;  // is not meant, is elsewhere, rank, characters
        std::size_t Param = 0;
        int List = 0;
    };
    std::vector<Candidate> candidates;
    int list = 0;
    for (const SqlMarker* before = nullptr; const auto& marker : sql_.Markers) {
        if (marker.Number == 0) continue;
        const auto param = static_cast<std::size_t>(marker.Number) - 1;
        const auto at = rules_.GetPlace(param);
        const bool isInList = before && rules_.GetPlace(static_cast<std::size_t>(before->Number) - 1) == at &&
                              text.substr(before->End, marker.Start - before->End).find_first_not_of(" \t\r\n,()") == text.npos;
        before = &marker;
        list += !isInList;
        if (areInnocent_[param] || GetNext(param) == types_[param]) continue;
        const bool isGiven = at == MarkerPlace::Argument || at == MarkerPlace::Anything;
        // Without a position a function takes anything but an unknown.
        const bool isNear = refusal.Position > 0 ? marker.Start >= begin && marker.Start < end : isGiven && types_[param] == 0;
        const bool mayBeText = isAboutTexts && types_[param] == 0 && kinds_[param] != 0 && !rules_.IsLeftToServer(param);
        const bool isMeant = untyped > 0 ? marker.Number == untyped : isNear || mayBeText;
        const auto distance = std::max(marker.Start, place) - std::min(marker.Start, place);
        candidates.push_back({{!isMeant, !isNear, GetRank(param), distance}, param, list});
    }
    Params meant;
    auto best = std::ranges::min_element(candidates, {}, &Candidate::Distance);
    if (best == candidates.end() || std::get<0>(best->Distance)) return meant;
    // The other floats of a call may have to follow the first one.
    const auto isFloat = [&](const Candidate& other) { return types_[other.Param] == oidFloat8 && !std::get<1>(other.Distance); };
    const bool isCall = begin > place && types_[best->Param] == oidNumeric;
    const auto next = isCall ? std::ranges::find_if(candidates, isFloat) : candidates.end();
    if (next != candidates.end()) best = next;
    for (const auto& [distance, param, inList] : candidates) {
        const bool isAlike = types_[param] == types_[best->Param] && kinds_[param] == kinds_[best->Param];
        if (inList == best->List && isAlike) meant.push_back(param);
    }
    return meant;
}

}  // namespace

void FindTypes(TextDescriber& describer, const ParsedSql& sql, const StatementTypes& rules, std::span<KnownStatement> statements,
               std::optional<EPgError> refusal) {
    auto& only = statements.front();
    bool isSame = false;  // as at the last run
    if (statements.size() == 1 && !only.IsNew) {
        const auto descriptions = describer.DescribeTogether(std::array{only.First.Declared, only.DeclaredTypes});
        isSame = descriptions.size() == 2 && descriptions[0].ParamTypes == only.First.Inferred &&
                 descriptions[1].ParamTypes == only.ParamTypes;
        if (isSame) rules.Interpret(descriptions[1], only);
    }
    std::vector<TypeFinder> finders;
    for (auto& known : statements) {
        if (!isSame) known = rules.GetUnknown(known.Kinds);
        finders.emplace_back(describer, sql, rules, known);
    }
    if (isSame && !finders[0].DeclareMore()) return;
    std::vector<TypeFinder*> open;
    for (auto& finder : finders) open.push_back(&finder);
    constexpr std::size_t maxTexts = 128;  // whose descriptions wait in the network
    while (!open.empty()) {
        for (std::size_t start = 0; start < open.size(); start += maxTexts) {
            const auto some = std::span(open).subspan(start, std::min(maxTexts, open.size() - start));
            std::vector<ParameterTypes> types;
            for (const auto* finder : some) types.push_back(finder->GetTypes());
            const auto all = some.size() > 1 ? describer.DescribeTogether(types) : std::vector<StatementDescription>();
            for (std::size_t i = 0; i < some.size(); ++i)
                some[i]->Accept(all.empty() ? some[i]->Settle(std::exchange(refusal, {})) : all[i]);
        }
        std::erase_if(open, [](auto* finder) { return !finder->DeclareMore(); });
    }
}
