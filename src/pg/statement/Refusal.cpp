#include "pg/statement/Refusal.h"

#include <algorithm>
#include <cstdlib>

#include "pg/catalog/RoutineCall.h"
#include "pg/values/PgError.h"
#include "runtime/Text.h"

std::string CodeOf(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const EPgError& error) {
        return error.ErrorCode;
    } catch (...) {
        return {};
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

void RaiseRefusal(const std::exception_ptr& failure, const ParsedSql& sql, const TParamDescs& params, int item) {
    try {
        std::rethrow_exception(failure);
    } catch (EPgError& error) {
        const std::string_view code = error.ErrorCode;
        std::string message = error.what();
        const auto has = [&](std::string_view part) { return message.find(part) != message.npos; };
        const bool isUnclear = code == "42P18" || code == "42P08";
        // A value, an operator, or a function: f(unknown) has a marker, while f(text) is rather a slip of the pen.
        const bool isMisfit = code == "42804" || code == "42725" || (code == "42883" && (!has("(") || has("unknown")));
        if (!isUnclear && !isMisfit) throw;

        // An unclear marker is named as "$2". What does not fit has a place in the text: most often the next marker is the cause.
        const auto& text = isUnclear ? message : sql.Text;
        const auto before = isUnclear ? 0 : static_cast<std::size_t>(std::max(error.Position, 1) - 1);
        auto dollar = text.find('$', CutToCharacters(text, before).size());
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
        const auto type = GetTypeNameFor(params[param].GetItemValue(item));
        // The server has taken a text for one by itself, and it was meant as something else.
        message += marker + "::" + (isMisfit && type == "text" && has(" text") ? "date" : type);
        error.SetMessage(message);
        throw;
    }
}
