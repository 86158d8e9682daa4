#include "sql/ParsedSql.h"

#include <map>
#include <tuple>
#include <unordered_map>
#include <utility>

#include "runtime/Text.h"
#include "sql/SqlLexems.h"

namespace {

bool ContinuesWord(char c) { return IsLetter(c) || IsDigit(c) || c == '_' || c == '$' || (c & 0x80); }

// Finds the one row of an INSERT ... VALUES, unless anything makes a list of such rows mean something else: ON CONFLICT, say, or
// a function, which could look at the rows before.
void FindRow(const SqlLexems& lexems, std::string_view text, ParsedSql& sql) {
    if (sql.HasSeveralStatements || lexems[1].Code != kwInsert) return;
    int row = 3;
    for (; lexems[row].IsOneOf({lkIdent, syDot}); ++row) sql.InsertTable += lexems[row].Text;
    while (row < lexems.Count() && (lexems[row - 1].Code != kwValues || lexems[row - 1].Clause != 1)) ++row;
    const int end = lexems[row].End;
    if (end == 0 || !lexems[end + 1].IsOneOf({lkEnd, sySemicolon, kwReturning})) return;
    for (int next = row + 1; next < lexems.Count(); ++next) {
        const bool isCall = lexems[next].Code == syOpen && lexems[next - 1].Code < kwFirstType;  // unlike numeric(10, 2)
        if (isCall || lexems[next].Text == "$") return;  // the text's own $1 is the same in all rows
    }
    const auto isClear = [](const SqlPlace& place) {  // others may need a type
        return place.Kind == MarkerPlace::Column || place.Kind == MarkerPlace::Cast;
    };
    if (!std::ranges::all_of(sql.Places, isClear)) return;
    const auto before = text.substr(0, lexems[row].Start), behind = text.substr(lexems[end].Start + 1);
    if (!sql.Text.starts_with(before) || !sql.Text.ends_with(behind)) return;  // there are markers, too
    sql.ValuesStart = before.size();
    sql.ValuesEnd = sql.Text.size() - behind.size();
}

// Writes the text for the server, and gives each marker its parameter.
class TextWriter {
public:
    TextWriter(ParsedSql& sql, const SqlLexems& lexems, bool mergeByName, bool readsBlocks)
        : sql_(sql), lexems_(lexems), mergeByName_(mergeByName), readsBlocks_(readsBlocks) {}

    // depth: 0 for the statement, more for the text of a dollar block.
    void Write(std::string_view text, const SqlLexems& lexems, int depth) {
        constexpr int maxDepth = 8;  // blocks nested deeper stay as they are
        std::size_t copied = 0;
        const auto copyTo = [&](std::size_t end) {
            sql_.Text.append(text, copied, end - copied);
            copied = end;
        };
        for (int i = 1; i < lexems.Count(); ++i) {
            const auto& lexem = lexems[i];
            if (lexem.Code == MarkerCode) {
                const bool isInSlice = lexem.Text.starts_with("::");  // the first colon stays
                copyTo(lexem.Start + isInSlice);
                if (copied > 0 && ContinuesWord(text[copied - 1])) sql_.Text += ' ';
                const int param = FindParam(lexem.Text.substr(isInSlice));
                sql_.AddMarker(param, depth > 0 ? 0 : FindNumber(i, param), lexem.Text != "?");
                copied = lexem.Start + lexem.Text.size();
                if (copied < text.size() && ContinuesWord(text[copied])) sql_.Text += ' ';
            } else if (lexem.Text == "\\?") {
                copyTo(lexem.Start);
                ++copied;
            } else if (lexem.Code == lkString && lexem.Text[0] == '$' && depth < maxDepth) {
                const auto tag = lexem.Text.substr(0, lexem.Text.find('$', 1) + 1);
                auto block = lexem.Text.substr(tag.size());
                if (block.ends_with(tag)) block.remove_suffix(tag.size());
                if (block.find_first_of(":?") == block.npos) continue;
                copyTo(lexem.Start + tag.size());
                Write(block, SqlLexems(block, readsBlocks_, sql_.HasEscapes), depth + 1);
                copied += block.size();
            }
        }
        copyTo(text.size());
    }

private:
    int FindParam(std::string_view marker) {
        auto name = marker == "?" ? "p" + std::to_string(++questions_) : PgSQLInfo.UnQuote(marker.substr(1));
        const int next = static_cast<int>(sql_.Params.size());
        const int param = mergeByName_ ? params_.emplace(LowerAscii(name), next).first->second : next;
        if (param == next) sql_.Params.push_back(std::move(name));
        return param;
    }

    // Where rows are grouped or told apart, the server compares expressions. FROM and WHERE are done by then.
    int FindNumber(int marker, int param) {
        const auto place = FindPlace(lexems_, marker);
        int clause = FindClause(lexems_, marker);
        while (lexems_[clause].IsOneOf({kwWhere, kwFrom})) clause = FindClause(lexems_, lexems_[clause].Bracket);
        const bool isShared = isGrouped_ && place.Kind != MarkerPlace::Column && clause != 0;
        const int next = static_cast<int>(sql_.Bound.size()) + 1;
        // In a * :v and b * :v it may need two types.
        const int other = lexems_[marker].Border == marker - 1 ? marker + 2 : marker - 2;
        auto beside = place.Kind == MarkerPlace::Operand ? LowerAscii(lexems_[other].Text) : std::string();
        const int number =
            isShared ? numbers_.emplace(std::tuple(param, place.Kind, std::move(beside)), next).first->second : next;
        if (number == next) sql_.Places.push_back(place);
        return number;
    }

    ParsedSql& sql_;
    const SqlLexems& lexems_;
    const bool mergeByName_;
    const bool readsBlocks_;
    const bool isGrouped_ = lexems_.Has(kwGroup) || lexems_.Has(kwDistinct);
    int questions_ = 0;
    std::unordered_map<std::string, int> params_;                       // by lower-case name
    std::map<std::tuple<int, MarkerPlace, std::string>, int> numbers_;  // that markers share
};

}  // namespace

ParsedSql ParseSql(std::string_view text, bool mergeByName, SqlMarkers markers, bool hasEscapes) {
    ParsedSql sql;
    sql.HasEscapes = hasEscapes;
    const SqlLexems lexems(text, markers != SqlMarkers::None, hasEscapes);
    if (markers == SqlMarkers::None) {
        sql.Text = text;
    } else {
        TextWriter(sql, lexems, mergeByName, markers == SqlMarkers::All).Write(text, lexems, 0);
    }
    static_cast<TextFacts&>(sql) = ReadFacts(lexems, sql.Text);
    FindRow(lexems, text, sql);
    return sql;
}

void ParsedSql::AddMarker(int param, int number, bool hasName) {
    const auto start = Text.size();
    Text.append("$").append(std::to_string(number));
    Markers.push_back({param, number, start, Text.size(), hasName});
    if (number > std::ssize(Bound)) Bound.push_back(param);
    HasDollarMarkers |= number == 0;
}
