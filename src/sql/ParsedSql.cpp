/*
 * Turns a statement with markers into the text that the server takes, with a "$n" in place of each
 * marker. ParseSql cuts the text into lexemes, TextWriter copies what stands between the markers
 * and numbers them through AddMarker, and only then are the facts read and the row of an INSERT
 * sought, since both steps need the finished text. ParsedTexts keeps the results by text and way
 * of reading.
 */
#include "sql/ParsedSql.h"

#include <unordered_map>
#include <utility>

#include "runtime/Text.h"
#include "sql/GroupedMarkers.h"
#include "sql/SqlLexems.h"

namespace {

// Bytes from 0x80 on count as well, so a letter of several bytes in UTF-8 is part of a word.
bool ContinuesWord(char c) { return IsLetter(c) || IsDigit(c) || c == '_' || c == '$' || (c & 0x80); }

// Finds the row of an INSERT ... VALUES, unless a list of such rows may do something else, as a function could look at them.
void FindRow(const SqlLexems& lexems, std::string_view text, ParsedSql& sql) {
    const auto& insert = *lexems.begin();
    if (sql.HasSeveralStatements || insert.Code != kwInsert) return;
    const auto* row = insert.Behind->Behind;
    // This is filled before the checks below, so a table name alone does not mean that the row can
    // be repeated: ValuesEnd tells that.
    for (; row->Is(lkIdent, syDot); row = row->Behind) sql.InsertTable += row->Text;
    while (row->Code != lkEnd && (row->Before->Code != kwValues || row->Before->Clause != &insert)) row = row->Behind;
    const auto& end = *row->End;
    // Of VALUES (1), (2) the first row has a comma behind it, and ON CONFLICT ends the search
    // here, too.
    if (end.Code != syClose || !end.Behind->Is(lkEnd, sySemicolon, kwReturning)) return;
    for (const auto* lexem = row->Behind; lexem->Code != lkEnd; lexem = lexem->Behind) {
        const bool isCall = lexem->Code == syOpen && lexem->Before->Code < kwFirstType;  // unlike numeric(10, 2)
        if (isCall || lexem->Is("$")) return;  // the text's own $1 is the same in all rows
    }
    // The row is found in the text as it was given, but its bounds are needed in the new one.
    // INSERT INTO t VALUES (:id) becomes INSERT INTO t VALUES ($1): 21 characters stay in front
    // and none behind, so the row goes from 21 to 25.
    const auto before = text.substr(0, row->Start), behind = text.substr(end.Start + 1);
    if (!sql.Text.starts_with(before) || !sql.Text.ends_with(behind)) return;  // there are markers, too
    sql.ValuesStart = before.size();
    sql.ValuesEnd = sql.Text.size() - behind.size();
}

// Writes the text for the server, and gives each marker its parameter.
class TextWriter {
public:
    TextWriter(ParsedSql& sql, bool mergeByName, bool readsBlocks)
        : sql_(sql), mergeByName_(mergeByName), readsBlocks_(readsBlocks) {}

    // depth: 0 for the statement, more for the text of a dollar block.
    void Write(std::string_view text, const SqlLexems& lexems, int depth) {
        constexpr int maxDepth = 8;  // blocks nested deeper stay as they are
        const bool hasGroups = lexems.Has(kwGroup) || lexems.Has(kwDistinct);
        // Everything in front of this position has been written or left out on purpose.
        std::size_t copied = 0;
        const auto copyTo = [&](std::size_t end) {
            sql_.Text.append(text, copied, end - copied);
            copied = end;
        };
        for (const auto& lexem : lexems) {
            if (lexem.Code == MarkerCode) {
                const bool isInSlice = lexem.Text.starts_with("::");  // the first colon stays
                copyTo(lexem.Start + isInSlice);
                // LIMIT:n would become the single word LIMIT$1 without the blank.
                if (copied > 0 && ContinuesWord(text[copied - 1])) sql_.Text += ' ';
                const int param = FindParam(lexem.Text.substr(isInSlice));
                int number = depth > 0 ? 0 : static_cast<int>(sql_.Bound.size()) + 1;
                const auto place = FindPlace(lexem);
                // An earlier number may come back, and AddMarker then adds no further value.
                if (hasGroups && number > 0 && !lexem.Is("?")) number = grouped_.FindNumber(param, lexem, number);
                sql_.AddMarker(param, number, place, !lexem.Is("?"));
                copied = lexem.TextEnd();
                if (copied < text.size() && ContinuesWord(text[copied])) sql_.Text += ' ';
            } else if (lexem.Is("\\?")) {
                // Only the backslash is left out; the question mark goes along with the next piece
                // that is copied.
                copyTo(lexem.Start);
                ++copied;
            } else if (lexem.Code == lkString && lexem.Text[0] == '$' && depth < maxDepth) {
                const auto tag = lexem.Text.substr(0, lexem.Text.find('$', 1) + 1);
                auto block = lexem.Text.substr(tag.size());
                // A block that is never closed has no second tag to take off.
                if (block.ends_with(tag)) block.remove_suffix(tag.size());
                if (block.find_first_of(":?") == block.npos) continue;
                // The opening tag is copied first, the block writes itself, and the closing tag
                // follows with the next piece.
                copyTo(lexem.Start + tag.size());
                Write(block, SqlLexems(block, readsBlocks_, sql_.HasEscapes), depth + 1);
                copied += block.size();
            }
        }
        copyTo(text.size());
    }

private:
    // A :Id and a later :ID share one parameter when names are merged, and it keeps the first
    // spelling, because emplace leaves an existing entry alone.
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
    // One writer serves the statement and its blocks, so the count goes on inside them.
    int questions_ = 0;
    std::unordered_map<std::string, int> params_;  // by lower-case name
    GroupedMarkers grouped_;
};

}  // namespace

ParsedSql ParseSql(std::string_view text, bool mergeByName, SqlMarkers markers, bool hasEscapes) {
    ParsedSql sql;
    // The writer reads dollar blocks by this flag, so it must be set before Write.
    sql.HasEscapes = hasEscapes;
    const SqlLexems lexems(text, markers != SqlMarkers::None, hasEscapes);
    if (markers == SqlMarkers::None) {
        sql.Text = text;
    } else {
        TextWriter(sql, mergeByName, markers == SqlMarkers::All).Write(text, lexems, 0);
    }
    // Only the base part is assigned, which leaves the markers and parameters in place.
    static_cast<TextFacts&>(sql) = ReadFacts(lexems, sql.Text);
    FindRow(lexems, text, sql);
    return sql;
}

void ParsedSql::AddMarker(int param, int number, MarkerPlace place, bool hasName) {
    const auto start = Text.size();
    Text.append("$").append(std::to_string(number));
    Markers.push_back({param, number, start, Text.size(), hasName});
    // The number may be at most one above the size of Bound, or the two would no longer match. A
    // smaller one repeats a "$n", whose first place stays.
    if (number > std::ssize(Bound)) {
        Bound.push_back(param);
        Places.push_back(place);
    }
    HasDollarMarkers |= number == 0;
}

std::shared_ptr<const ParsedSql> ParsedTexts::Find(std::string_view text, SqlMarkers markers, bool hasEscapes) {
    // A program that builds its texts from values never runs one twice.
    constexpr std::size_t maxSize = 1 << 20, sizeOfMarker = 100;
    std::string key(text);
    // The same text gives another result when it is read in another way.
    key += {static_cast<char>(markers), static_cast<char>(hasEscapes)};
    if (const auto found = texts_.find(key); found != texts_.end()) return found->second;
    const auto sql = std::make_shared<const ParsedSql>(ParseSql(text, true, markers, hasEscapes));
    // A rough estimate: the text counts twice, once as the key and once in the result.
    const auto size = sizeof *sql + 2 * key.size() + sql->Markers.size() * sizeOfMarker;
    if (size > maxSize) return sql;
    // All are dropped at once. Callers that still hold a statement keep it alive through their
    // pointer.
    if (size_ + size > maxSize) {
        texts_.clear();
        size_ = 0;
    }
    size_ += size;
    return texts_[key] = sql;
}
