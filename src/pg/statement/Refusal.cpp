/*
 * Adds advice to the server's error messages when a parameter marker is the likely cause.
 * ExplainRefusal sorts the error by its code, finds the marker with FindUntyped and FindCause,
 * puts the parameter's name in place of its number and proposes another spelling. If no marker
 * fits, the server's message is returned unchanged. The remaining functions sort error codes for
 * callers.
 */
#include "pg/statement/Refusal.h"

#include <algorithm>
#include <cstdlib>
#include <unordered_map>

#include "pg/catalog/RoutineCall.h"
#include "pg/format/Encoders.h"
#include "runtime/Text.h"

namespace {

// Whether two of the server's parameters have the same value, which it cannot know.
bool HaveSameValue(const ParsedSql& sql, const TParamDescs& params, int item) {
    std::unordered_map<std::string, int> numbers;  // by value
    // The first marker with a value enters its number, and a later one with the same value but
    // another number is a hit: $1 and $2 both holding 'day'. A name used twice shares one number
    // and is none.
    return std::ranges::any_of(sql.Markers, [&](const auto& marker) {
        const auto value = ValueToLiteral(params[marker.Param].GetItemValue(item), false);
        return numbers.try_emplace(value, marker.Number).first->second != marker.Number;
    });
}

// Where the error is in the text.
std::size_t GetErrorPlace(const ParsedSql& sql, const EPgError& error) {
    // The server counts characters from 1, while the text is indexed in bytes. An error without a
    // position has 0 and is placed at the start.
    return CutToCharacters(sql.Text, std::max(error.Position, 1) - 1).size();
}

}  // namespace

std::string ExplainRefusal(const EPgError& error, const ParsedSql& sql, const TParamDescs& params, int item) {
    const std::string_view code = error.ErrorCode;
    std::string message = error.what();
    if (code == "08P01" && !error.IsFatal()) return "Invalid parameters specified";
    const auto has = [&](std::string_view part) { return message.find(part) != message.npos; };
    // Such as GROUP BY date_trunc(?, day), when that is also what the statement returns.
    if ((code == "42803" || code == "42P10") && HaveSameValue(sql, params, item))
        return message +
               ". Where an expression with a value comes again, write one :name and the rest word for word, or only its "
               "number, as in GROUP BY 1";

    const auto untyped = FindUntyped(error);
    // A value, an operator, or a function: f(unknown) has a marker, while f(text) is rather a slip of the pen.
    const bool isMisfit = code == "42804" || code == "42725" || (code == NoSuchFunction && (!has("(") || has("unknown")));
    const bool isMisplaced = code == "42601";  // as in "CREATE TABLE :name" and "ORDER BY x :direction"
    if (sql.Bound.empty() || sql.Markers.empty() || (untyped == 0 && !isMisfit && !isMisplaced)) return message;

    const auto* marker =
        FindCause(sql, error, [=](const SqlMarker& it) { return untyped > 0 ? it.Number == untyped : it.Number > 0; });
    // A syntax error counts only if it lies exactly at the marker; elsewhere it is an ordinary
    // slip in the text.
    if (!marker || (isMisplaced && marker->Start != GetErrorPlace(sql, error))) return message;
    // The marker already has a type behind it, so the advice to write one would be of no use.
    if (sql.Text.compare(marker->End, 2, "::") == 0 && !isMisplaced) return message;
    const bool hasName = std::ranges::find(sql.Markers, marker->Param, &SqlMarker::Param)->HasName;
    const auto name = hasName ? ':' + sql.Params[marker->Param] : "?";
    const auto number = '$' + std::to_string(marker->Number);
    const auto named = message.find(number);
    // The user wrote a name and never saw the server's $2, so the message gets the name instead.
    if (named != message.npos && (isMisplaced || hasName)) message.replace(named, number.size(), name);
    if (isMisplaced) {
        const std::string before = UpperAscii(Trim(std::string_view(sql.Text).substr(0, marker->Start)));
        if (sql.IsQuery() && before.ends_with(" IS")) return message + ". Write IS NOT DISTINCT FROM " + name;
        if (sql.IsQuery() && before.ends_with(" IS NOT")) return message + ". Write IS DISTINCT FROM " + name;
        return message + ". A value cannot stand for a name or a keyword, only for an expression";
    }
    std::string type = GetTypeNameFor(params[marker->Param].GetItemValue(item));
    const bool isWhole = type == "int" || type == "bigint", isNumber = isWhole || type == "float" || type == "numeric";
    if (isMisfit && isNumber && (has("timestamp") || has(" interval")))
        return message + ". A number is no interval, but " + name + " * interval '1 day' is one";
    // What the server has refused already is no advice.
    if (isMisfit && (isNumber || has(" text"))) type = isNumber && !isWhole ? "int" : type == "text" ? "date" : "text";
    if (type == "text" && has(" interval")) type = "interval";  // as in at > now() - :age
    return message +
           (untyped > 0 ? ". Write its type behind the marker, such as "
                        : ". If a marker is meant as another type, write the type behind it, such as ") +
           name + "::" + type;
}

bool MayBeOurFault(std::string_view code) {
    // Classes 22, 23 and 42 are bad data, violated constraints, and errors of syntax or access.
    return code == "08P01" || code == NoSuchStatement || code == "0A000" || code == "XX000" || code.starts_with("22") ||
           code.starts_with("23") || code.starts_with("42");
}

bool IsAboutTypes(std::string_view code) {
    constexpr std::string_view codes[] = {NoSuchFunction, "42804", "42725", "42P08", "42P18", "42846", "42809"};
    return std::ranges::find(codes, code) != std::end(codes);
}

int FindUntyped(const EPgError& error) {
    const std::string_view message = error.what();
    // Only these two codes name a parameter whose type is unclear. For "parameter $2" the result
    // is 2, as atoi stops at the first character that is no digit; 0 means that none is named.
    const auto dollar = error.ErrorCode == "42P18" || error.ErrorCode == "42P08" ? message.find('$') : message.npos;
    return dollar == message.npos ? 0 : std::atoi(message.data() + dollar + 1);
}

const SqlMarker* FindCause(const ParsedSql& sql, const EPgError& error, FunctionRef<bool(const SqlMarker&)> mayBeIt) {
    const auto place = GetErrorPlace(sql, error);
    const SqlMarker* found = nullptr;
    for (const auto& marker : sql.Markers) {
        if (!mayBeIt(marker)) continue;
        found = &marker;
        // An error at an operator concerns the value on its left first: in "$1 - $2" with the
        // place at the minus, $1 is taken. Otherwise it is the first marker at or behind the
        // place, or the last one before it if none follows. The result is null if mayBeIt accepts
        // none.
        const bool isInFront = marker.End <= place && sql.Text.find_first_not_of(' ', marker.End) == place;
        if (isInFront || marker.Start >= place) break;
    }
    return found;
}
