#include "sql/ParsedSql.h"

#include <map>
#include <set>
#include <unordered_map>
#include <utility>

#include "runtime/Text.h"
#include "sql/SqlLexems.h"

namespace {

bool ContinuesWord(char c) { return IsLetter(c) || IsDigit(c) || c == '_' || c == '$' || (c & 0x80); }

// Finds the row of an INSERT ... VALUES, unless a list of such rows may do something else, as a function could look at them.
void FindRow(const SqlLexems& lexems, std::string_view text, ParsedSql& sql) {
    const auto& insert = *lexems.begin();
    if (sql.HasSeveralStatements || insert.Code != kwInsert) return;
    const auto* row = insert.Behind->Behind;
    for (; row->Is(lkIdent, syDot); row = row->Behind) sql.InsertTable += row->Text;
    while (row->Code != lkEnd && (row->Before->Code != kwValues || row->Before->Clause != &insert)) row = row->Behind;
    const auto& end = *row->End;
    if (end.Code != syClose || !end.Behind->Is(lkEnd, sySemicolon, kwReturning)) return;
    for (const auto* lexem = row->Behind; lexem->Code != lkEnd; lexem = lexem->Behind) {
        const bool isCall = lexem->Code == syOpen && lexem->Before->Code < kwFirstType;  // unlike numeric(10, 2)
        if (isCall || lexem->Is("$")) return;  // the text's own $1 is the same in all rows
    }
    const auto before = text.substr(0, row->Start), behind = text.substr(end.Start + 1);
    if (!sql.Text.starts_with(before) || !sql.Text.ends_with(behind)) return;  // there are markers, too
    sql.ValuesStart = before.size();
    sql.ValuesEnd = sql.Text.size() - behind.size();
}

// The word that began the clause around it and its brackets.
const SqlLexem& FindClause(const SqlLexem& lexem) {
    const bool isInBrackets = lexem.Clause->Code == lkEnd && lexem.Bracket->Code != lkEnd;
    return isInBrackets ? FindClause(*lexem.Bracket) : *lexem.Clause;
}

// Writes the text for the server, and gives each marker its parameter.
class TextWriter {
public:
    TextWriter(ParsedSql& sql, bool mergeByName, bool readsBlocks)
        : sql_(sql), mergeByName_(mergeByName), readsBlocks_(readsBlocks) {}

    // depth: 0 for the statement, more for the text of a dollar block.
    void Write(std::string_view text, const SqlLexems& lexems, int depth) {
        constexpr int maxDepth = 8;  // blocks nested deeper stay as they are
        std::size_t copied = 0;
        const auto copyTo = [&](std::size_t end) {
            sql_.Text.append(text, copied, end - copied);
            copied = end;
        };
        for (const auto& lexem : lexems) {
            if (lexem.Code == MarkerCode) {
                const bool isInSlice = lexem.Text.starts_with("::");  // the first colon stays
                copyTo(lexem.Start + isInSlice);
                if (copied > 0 && ContinuesWord(text[copied - 1])) sql_.Text += ' ';
                const int param = FindParam(lexem.Text.substr(isInSlice));
                const int number = depth > 0 ? 0 : static_cast<int>(sql_.Bound.size()) + 1;
                const auto place = FindPlace(lexem);
                sql_.AddMarker(param, number, place, !lexem.Is("?"));
                const auto& clause = FindClause(lexem);
                if (clause.Is(kwGroup, kwOrder)) grouping_.insert(param);
                // The server compares the expressions of these clauses, to find out what is grouped.
                if (number > 0 && place != MarkerPlace::Stored && clause.Is(kwSelect, kwDistinct, kwGroup, kwHaving, kwOrder))
                    sql_.Markers.back().Joined = grouped_.try_emplace({param, place}, number).first->second;
                copied = lexem.TextEnd();
                if (copied < text.size() && ContinuesWord(text[copied])) sql_.Text += ' ';
            } else if (lexem.Clause->Is(kwGroup, kwOrder) && lexem.Before->Is("BY", syComma)) {
                AddItem(lexem);
            } else if (lexem.Is("\\?")) {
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
        for (auto& marker : sql_.Markers)
            if (!grouping_.contains(marker.Param)) marker.Joined = marker.Number;
    }

private:
    // GROUP BY 1 and ORDER BY month may mean an item of the SELECT, and so the names in it.
    void AddItem(const SqlLexem& meaning) {
        const auto* select = meaning.Clause;
        while (!select->Is(lkEnd, kwSelect, kwDistinct)) select = select->Clause;
        const auto* item = select->Behind;
        int number = 0;
        for (const auto* lexem = item; lexem->Clause == select; lexem = lexem->End->Behind) {
            if (!lexem->Is(syComma, kwFrom)) continue;
            const bool isMeant = std::to_string(++number) == meaning.Text || lexem->Before->Is(meaning.Text);
            for (; item != lexem; item = item->Behind)
                if (isMeant && item->Code == MarkerCode && !item->Is("?")) grouping_.insert(FindParam(item->Text));
        }
    }

    int FindParam(std::string_view marker) {
        auto name = marker == "?" ? "p" + std::to_string(++questions_) : PgSQLInfo.UnQuote(marker.substr(1));
        const int next = std::ssize(sql_.Params);
        const int param = mergeByName_ ? params_.emplace(LowerAscii(name), next).first->second : next;
        if (param == next) sql_.Params.push_back(std::move(name));
        return param;
    }

    ParsedSql& sql_;
    const bool mergeByName_;
    const bool readsBlocks_;
    int questions_ = 0;
    std::unordered_map<std::string, int> params_;         // by lower-case name
    std::set<int> grouping_;                              // parameters by which rows are grouped or sorted
    std::map<std::pair<int, MarkerPlace>, int> grouped_;  // the number of the first marker, see SqlMarker::Joined
};

}  // namespace

ParsedSql ParseSql(std::string_view text, bool mergeByName, SqlMarkers markers, bool hasEscapes) {
    ParsedSql sql;
    sql.HasEscapes = hasEscapes;
    const SqlLexems lexems(text, markers != SqlMarkers::None, hasEscapes);
    if (markers == SqlMarkers::None) {
        sql.Text = text;
    } else {
        TextWriter(sql, mergeByName, markers == SqlMarkers::All).Write(text, lexems, 0);
    }
    static_cast<TextFacts&>(sql) = ReadFacts(lexems, sql.Text);
    FindRow(lexems, text, sql);
    return sql;
}

void ParsedSql::AddMarker(int param, int number, MarkerPlace place, bool hasName) {
    const auto start = Text.size();
    Text.append("$").append(std::to_string(number));
    Markers.push_back({param, number, number, start, Text.size(), hasName});
    if (number > std::ssize(Bound)) {
        Bound.push_back(param);
        Places.push_back(place);
    }
    HasDollarMarkers |= number == 0;
}

std::string ParsedSql::JoinNames() const {
    std::string text;
    std::size_t copied = 0;
    for (const auto& marker : Markers) {
        if (marker.Number == 0) continue;
        text.append(Text, copied, marker.Start - copied).append("$").append(std::to_string(marker.Joined));
        copied = marker.End;
    }
    return text.append(Text, copied);
}

std::shared_ptr<const ParsedSql> ParsedTexts::Find(std::string_view text, SqlMarkers markers, bool hasEscapes) {
    // A program that builds its texts from values never runs one twice.
    constexpr std::size_t maxSize = 1 << 20, sizeOfMarker = 100;
    std::string key(text);
    key += {static_cast<char>(markers), static_cast<char>(hasEscapes)};
    if (const auto found = texts_.find(key); found != texts_.end()) return found->second;
    const auto sql = std::make_shared<const ParsedSql>(ParseSql(text, true, markers, hasEscapes));
    const auto size = sizeof *sql + 2 * key.size() + sql->Markers.size() * sizeOfMarker;
    if (size > maxSize) return sql;
    if (size_ + size > maxSize) {
        texts_.clear();
        size_ = 0;
    }
    size_ += size;
    return texts_[key] = sql;
}
