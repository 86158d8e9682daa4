#include "pg/statement/TypeFinder.h"

#include <algorithm>
#include <array>
#include <list>
#include <map>
#include <set>
#include <string_view>
#include <tuple>
#include <utility>

#include "pg/format/OwnTypes.h"
#include "pg/statement/Refusal.h"
#include "pg/statement/StatementTypes.h"
#include "pg/statement/SumTypes.h"
#include "pg/statement/TextDescriber.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Text.h"

namespace {

// Where the bracket begins and ends that is meant by an error at this place: that of the call there, or else the one around it.
std::pair<std::size_t, std::size_t> FindSurroundings(const ParsedSql& sql, std::size_t place) {
    const SqlLexems lexems(sql.Text, false, sql.HasEscapes);
    const int meant = lexems.FindAt(place);
    const bool isCall = lexems[meant].IsWord() && sql.Text.compare(place + lexems[meant].Text.size(), 1, "(") == 0;
    const int bracket = isCall ? meant + 1 : lexems[meant].Bracket;
    return {lexems[bracket].Start, bracket > 0 ? lexems[lexems[bracket].End].Start : sql.Text.size()};
}

// Whether the server finds another fault now. What has been left to it has not helped if that now misses its type.
bool IsOther(const EPgError& error, const EPgError& last, std::uint32_t type) {
    const auto missesTypes = [](const EPgError& some) { return some.ErrorCode == "42725" || some.Position == 0; };
    const bool isThere = error.Position == last.Position;
    const bool isSame = (isThere && std::string_view(error.what()) == last.what()) ||
                        (missesTypes(error) && !missesTypes(last) && (isThere || type == oidUnknown));
    return last.Position == 0 || !isSame;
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

    StatementDescription AskAgain();
    std::vector<Params> FindSuspects(const EPgError& refusal) const;
    std::uint32_t GetNext(std::size_t param) const;
    int GetRank(std::size_t param) const;

    TextDescriber& describer_;
    const ParsedSql& sql_;
    const StatementTypes& rules_;
    KnownStatement& known_;
    const ParameterTypes kinds_;
    ParameterTypes& types_;    // to be declared
    ParameterTypes accepted_;  // those that the text has taken last
    ParameterTypes last_;      // those that were declared then
};

StatementDescription TypeFinder::Settle(std::optional<EPgError> refusal) {
    if (!refusal) {
        const auto descriptions = describer_.TryDescribing({&types_, 1});
        if (!descriptions.empty()) return descriptions.front();
        refusal = describer_.GetRefusal();
    }
    auto first = types_;  // those of the first error at this place
    const bool hasTexts = FindInSums(sql_, kinds_, true) != FindInSums(sql_, kinds_);
    if (hasTexts) DeclareInSums(describer_, sql_, rules_, known_, true);
    if (types_ != first) return Settle({});
    constexpr int maxRefusals = 12;
    auto suspects = FindSuspects(*refusal);
    for (int count = 0; count < maxRefusals && !suspects.empty(); ++count) {
        const auto& params = suspects.front();
        for (const auto param : params) types_[param] = GetNext(param);
        const auto descriptions = describer_.TryDescribing({&types_, 1});
        if (!descriptions.empty()) return FindInSums(sql_, kinds_).empty() ? descriptions.front() : AskAgain();
        const auto& error = describer_.GetRefusal();
        if (IsOther(error, *refusal, types_[params.front()])) {
            if (error.Position != refusal->Position) first = types_;
            refusal = error;
            suspects = FindSuspects(*refusal);
        } else if (types_[params.front()] != oidFloat8) {  // as which the server has taken it, while a numeric may help
            for (const auto param : params) types_[param] = first[param];
            suspects.erase(suspects.begin());
        }
    }
    types_ = first;
    return describer_.Describe(types_);
}

// As long as the text was refused, the server told nothing of its sums.
StatementDescription TypeFinder::AskAgain() {
    const auto settled = types_;
    DeclareInSums(describer_, sql_, rules_, known_, false);
    const auto descriptions = describer_.TryDescribing({&types_, 1});
    if (!descriptions.empty()) return descriptions.front();
    types_ = settled;
    return describer_.Describe(types_);
}

// Whether there are more types to declare, now that the text has taken some. Those that it has refused are not tried again.
bool TypeFinder::DeclareMore() {
    accepted_ = types_;
    const auto wanted = rules_.Choose(kinds_, known_.ParamTypes);
    for (std::size_t i = 0; i < types_.size(); ++i) {
        const bool isItem = wanted[i] != 0 && wanted[i] == FindItemType(known_.ParamTypes[i]);  // of a range
        if (types_[i] == 0 || isItem) types_[i] = wanted[i];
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
    if (type == oidTimeStampTZ && kinds_[param] == oidDate) return oidDate;  // to which a column adds days
    return type == oidFloat8 ? oidNumeric : oidUnknown;
}

// The likeliest to be meant by an error come first: what has just been declared, then values that the server may have taken for
// texts, those that were declared before, texts, and at last what is left to a column.
int TypeFinder::GetRank(std::size_t param) const {
    if (!accepted_.empty() && types_[param] != accepted_[param]) return 0;
    if (types_[param] != 0) return 2;
    return rules_.IsLeftToServer(param) ? 4 : kinds_[param] == 0 ? 3 : 1;
}

// Whom the error may mean, the likeliest first. Values of one kind in a list change together. Nobody when the text is wrong in
// itself.
std::vector<TypeFinder::Params> TypeFinder::FindSuspects(const EPgError& refusal) const {
    if (!IsAboutTypes(refusal.ErrorCode)) return {};
    const std::string_view text = sql_.Text;
    const auto untyped = FindUntyped(refusal);
    const auto place = CutToCharacters(text, static_cast<std::size_t>(std::max(refusal.Position, 1) - 1)).size();
    const auto [begin, end] = FindSurroundings(sql_, place);
    const bool isCall = begin > place;
    const auto isAbout = [&](std::string_view type) { return std::string_view(refusal.what()).find(type) != text.npos; };

    using List = std::tuple<int, std::uint32_t, std::uint32_t>;  // number, type, kind
    // Is elsewhere, rank, is no float of a call, which may want numerics, and characters.
    using Distance = std::tuple<bool, int, bool, std::size_t>;
    std::map<List, Params> lists;
    std::set<std::pair<Distance, List>> meant;
    int number = 0;
    for (const SqlMarker* before = nullptr; const auto& marker : sql_.Markers) {
        if (marker.Number == 0) continue;
        const auto param = static_cast<std::size_t>(marker.Number) - 1;
        const bool isInList = before && rules_.GetPlace(static_cast<std::size_t>(before->Number) - 1) == rules_.GetPlace(param) &&
                              text.substr(before->End, marker.Start - before->End).find_first_not_of(" \t\r\n,()") == text.npos;
        before = &marker;
        number += !isInList;
        const auto type = types_[param];
        if (GetNext(param) == type) continue;
        const List list(number, type, kinds_[param]);
        lists[list].push_back(param);

        // Without a position a function takes anything but an unknown.
        const bool isNear = refusal.Position > 0 ? marker.Start >= begin && marker.Start < end : type == 0;
        // Or a column is meant that another query makes of it.
        const bool mayBeText = type == 0 && kinds_[param] != 0 && !rules_.IsLeftToServer(param) && isAbout("text");
        const bool mayBeFar = mayBeText || (type == oidFloat8 && isAbout("double precision"));
        const auto distance = std::max(marker.Start, place) - std::min(marker.Start, place);
        if (untyped > 0 ? marker.Number == untyped : isNear || mayBeFar)
            meant.insert({{!isNear, GetRank(param), isCall && type != oidFloat8, distance}, list});
    }
    std::vector<Params> suspects;
    Params all;
    for (const auto& [distance, list] : meant) {
        if (!lists.contains(list)) continue;
        suspects.push_back(lists.extract(list).mapped());
        all.insert(all.end(), suspects.back().begin(), suspects.back().end());
    }
    if (suspects.size() > 1) suspects.push_back(all);  // at once, as in (code, day) IN ((5, :a), (6, :b))
    return suspects;
}

}  // namespace

void FindTypes(TextDescriber& describer, const ParsedSql& sql, const StatementTypes& rules,
               std::span<const std::shared_ptr<KnownStatement>> statements, std::optional<EPgError> refusal) {
    constexpr std::size_t maxTexts = 128;  // whose descriptions wait in the network
    for (; statements.size() > maxTexts; statements = statements.subspan(maxTexts))
        FindTypes(describer, sql, rules, statements.first(maxTexts), {});
    std::list<TypeFinder> finders;
    const auto isSettled = [&](const StatementDescription& description) {
        finders.back().Accept(description);
        return !finders.back().DeclareMore();
    };
    const bool isOne = statements.size() == 1;
    if (auto& only = *statements.front(); isOne && !only.IsNew && FindInSums(sql, only.Kinds).empty()) {
        const auto now = describer.TryDescribing(std::array{only.First.Declared, only.DeclaredTypes});
        if (!now.empty() && now[0].ParamTypes == only.First.Inferred && now[1].ParamTypes == only.ParamTypes) {
            finders.emplace_back(describer, sql, rules, only);
            if (isSettled(now[1])) return;
            statements = {};
        }
    }
    for (const auto& statement : statements) {
        auto& known = *statement;
        known = rules.GetUnknown(known.Kinds);
        const auto refused = known.DeclaredTypes;
        const auto sure = DeclareInSums(describer, sql, rules, known, refusal.has_value());
        if (known.DeclaredTypes != refused) refusal.reset();  // that was about other types
        finders.emplace_back(describer, sql, rules, known);
        if (isOne && sure && isSettled(*sure)) return describer.GoOnWith(*sure);
    }
    while (!finders.empty()) {
        std::vector<ParameterTypes> types;
        for (const auto& finder : finders) types.push_back(finder.GetTypes());
        const auto all = types.size() > 1 ? describer.TryDescribing(types) : std::vector<StatementDescription>();
        for (std::size_t i = 0; auto& finder : finders)
            finder.Accept(all.empty() ? finder.Settle(std::exchange(refusal, {})) : all[i++]);
        finders.remove_if([](auto& finder) { return !finder.DeclareMore(); });
    }
}
