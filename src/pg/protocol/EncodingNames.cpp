#include "pg/protocol/EncodingNames.h"

#include <algorithm>

#include "runtime/Encoding.h"
#include "runtime/Text.h"

namespace {

struct NamedCodePage {
    std::string_view Name;
    int CodePage;
};

// The first row with a name or a code page holds.
constexpr NamedCodePage NamedCodePages[]{
    {"WIN866", 866},
    {"WIN874", 874},
    {"GBK", 936},
    {"UHC", 949},
    {"BIG5", 950},
    {"JOHAB", 1361},
    {"WIN1250", 1250},
    {"WIN1251", 1251},
    {"WIN1252", 1252},
    {"WIN1253", 1253},
    {"WIN1254", 1254},
    {"WIN1255", 1255},
    {"WIN1256", 1256},
    {"WIN1257", 1257},
    {"WIN1258", 1258},
    {"KOI8R", 20866},
    {"KOI8U", 21866},
    {"ISO_8859_5", 28595},
    {"ISO_8859_6", 28596},
    {"ISO_8859_7", 28597},
    {"ISO_8859_8", 28598},
    {"LATIN1", 28591},
    {"LATIN2", 28592},
    {"LATIN3", 28593},
    {"LATIN4", 28594},
    {"LATIN5", 28599},
    {"LATIN6", 28600},
    {"LATIN7", 28603},
    {"LATIN8", 28604},
    {"LATIN9", 28605},
    {"GB18030", 54936},
    {"SJIS", 932},
    {"EUC_JIS_2004", 20932},
    {"EUC_JIS_2004", 50220},
    {"EUC_JIS_2004", 50221},
    {"EUC_JIS_2004", 50222},
    {"EUC_JP", 51932},
    {"EUC_CN", 51936},
    {"EUC_KR", 51949},
    {"EUC_TW", 51950},
    {"UTF8", 65001},
};

// Without regard to case; 0 when unknown.
int PgEncodingToCodePage(std::string_view name) {
    const auto* found = std::ranges::find_if(NamedCodePages, [&](const auto& row) { return EqualsNoCase(row.Name, name); });
    return found == std::end(NamedCodePages) ? 0 : found->CodePage;
}

}  // namespace

const Encoding* FindClientEncoding(std::string_view name) {
    // SQL_ASCII means that nobody converts anything.
    if (EqualsNoCase(name, "UNICODE") || EqualsNoCase(name, "SQL_ASCII")) name = "UTF8";
    // The server's JOHAB is not the one that the rest of the world knows.
    const int codePage = EqualsNoCase(name, "JOHAB") ? 0 : PgEncodingToCodePage(name);
    return codePage == 0 ? nullptr : &Encoding::GetEncoding(codePage);
}
