#include "pg/statement/Refusal.h"

#include <algorithm>
#include <cstdlib>

#include "pg/catalog/RoutineCall.h"
#include "pg/statement/MisplacedMarker.h"
#include "pg/values/PgError.h"
#include "runtime/Text.h"

namespace {

// Whether the expression at this place comes again with another ? for the same value.
bool ComesAgain(const ParsedSql& sql, const TParamDescs& params, int item, std::size_t place) {
    const std::string_view text = sql.Text;
    for (const auto& marker : sql.Markers) {
        const bool isBefore = marker.Start < place;
        const auto rest = isBefore ? text.substr(marker.End, place + 1 - marker.End) : text.substr(place, marker.Start - place);
        for (const auto& other : sql.Markers) {
            const auto around = isBefore ? text.substr(other.End) : text.substr(0, other.Start);
            if (&other != &marker && !other.HasName && !marker.HasName &&
                (isBefore ? around.starts_with(rest) : around.ends_with(rest)) &&
                params[other.Param].GetItemValue(item) == params[marker.Param].GetItemValue(item)) {
                return true;
            }
        }
    }
    return false;
}

}  // namespace

EPgError ErrorOf(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const EPgError& error) {
        return error;
    } catch (...) {
        return {TPgSeverity::sUnknown, std::string()};
    }
}

bool MayBeOurFault(std::string_view code) {
    return code == "08P01" || code == NoSuchStatement || code == "0A000" || code == "XX000" || code.starts_with("22") ||
           code.starts_with("23") || code.starts_with("42");
}

bool IsAboutTypes(std::string_view code) {
    constexpr std::string_view codes[] = {"42883", "42804", "42725", "42P08", "42P18", "42846", "42809"};
    return code.starts_with("22") || std::ranges::find(codes, code) != std::end(codes);
}

std::size_t FindUntyped(const EPgError& error) {
    const std::string message = error.what();
    const auto dollar = error.ErrorCode == "42P18" ? message.find('$') : message.npos;
    return dollar == message.npos ? 0 : std::strtoul(message.c_str() + dollar + 1, nullptr, 10);
}

void RaiseRefusal(const std::exception_ptr& failure, const ParsedSql& sql, const TParamDescs& params, int item) {
    try {
        std::rethrow_exception(failure);
    } catch (EPgError& error) {
        if (const auto explained = ExplainMisplacedMarker(error, sql)) {
            error.SetMessage(*explained);
            throw;
        }
        const std::string_view code = error.ErrorCode;
        std::string message = error.what();
        const auto has = [&](std::string_view part) { return message.find(part) != message.npos; };
        // Such as GROUP BY date_trunc(?, day), when that is also what the statement returns.
        const auto before = CutToCharacters(sql.Text, static_cast<std::size_t>(std::max(error.Position, 1) - 1)).size();
        const bool isAboutGroups = code == "42803" || code == "42P10";
        if (isAboutGroups && ComesAgain(sql, params, item, before)) {
            message += ". Each ? is a value of its own. Where an expression comes again, write one :name in its places";
            error.SetMessage(message);
            throw;
        }
        const bool isUnclear = code == "42P18" || code == "42P08";
        // A value, an operator, or a function: f(unknown) has a marker, while f(text) is rather a slip of the pen.
        const bool isMisfit = code == "42804" || code == "42725" || (code == "42883" && (!has("(") || has("unknown")));
        if (!isUnclear && !isMisfit) throw;

        // An unclear marker is named as "$2". What does not fit has a place in the text: most often the next marker is the cause.
        const auto& text = isUnclear ? message : sql.Text;
        auto dollar = text.find('$', isUnclear ? 0 : before);
        if (dollar == text.npos) dollar = text.rfind('$');
        char* end = nullptr;
        const auto number = dollar == text.npos ? 0 : std::strtoul(text.c_str() + dollar + 1, &end, 10);
        if (number == 0 || number > sql.Bound.size() || std::string_view(end).starts_with("::")) throw;
        const int param = sql.Bound[number - 1];
        const auto& name = sql.Params[static_cast<std::size_t>(param)];
        const bool hasName = name != 'p' + std::to_string(number);
        const auto marker = hasName ? ':' + name : std::string("?");
        if (isUnclear && hasName) message.replace(dollar, static_cast<std::size_t>(end - text.c_str()) - dollar, marker);
        message += isUnclear ? ". Write its type behind the marker, such as "
                             : ". If a marker is meant as another type, write the type behind it, such as ";
        const std::string type = GetTypeNameFor(params[param].GetItemValue(item));
        // What the server has refused already is no advice: a text, and a float, which has been tried as a numeric, too.
        message += marker + "::" + (isMisfit && type == "text" && has(" text") ? "date" : type == "float" ? "int" : type);
        error.SetMessage(message);
        throw;
    }
}
