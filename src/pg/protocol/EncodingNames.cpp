#include "pg/protocol/EncodingNames.h"

#include <utility>

#include "runtime/Encoding.h"
#include "runtime/Text.h"

namespace {

// Others that the server offers are missing, because the converters of this machine know something else under their names:
// BIG5, EUC_JIS_2004, GB18030, JOHAB, WIN1255 and WIN1258.
constexpr std::pair<std::string_view, int> CodePages[]{
    {"WIN866", 866},       {"WIN874", 874},       {"GBK", 936},      {"UHC", 949},          {"WIN1250", 1250},
    {"WIN1251", 1251},     {"WIN1252", 1252},     {"WIN1253", 1253}, {"WIN1254", 1254},     {"WIN1256", 1256},
    {"WIN1257", 1257},     {"KOI8R", 20866},      {"KOI8U", 21866},  {"ISO_8859_5", 28595}, {"ISO_8859_6", 28596},
    {"ISO_8859_7", 28597}, {"ISO_8859_8", 28598}, {"LATIN1", 28591}, {"LATIN2", 28592},     {"LATIN3", 28593},
    {"LATIN4", 28594},     {"LATIN5", 28599},     {"LATIN6", 28600}, {"LATIN7", 28603},     {"LATIN8", 28604},
    {"LATIN9", 28605},     {"SJIS", 932},         {"EUC_JP", 51932}, {"EUC_CN", 51936},     {"EUC_KR", 51949},
    {"EUC_TW", 51950},     {"UTF8", 65001},
};

}  // namespace

const Encoding* FindClientEncoding(std::string_view name) {
    // SQL_ASCII means that nobody converts anything.
    if (EqualsNoCase(name, "UNICODE") || EqualsNoCase(name, "SQL_ASCII")) name = "UTF8";
    for (const auto& [known, codePage] : CodePages) {
        if (EqualsNoCase(known, name)) return &Encoding::GetEncoding(codePage);
    }
    return nullptr;
}
