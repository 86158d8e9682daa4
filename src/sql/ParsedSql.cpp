#include "sql/ParsedSql.h"

#include <map>
#include <span>
#include <unordered_map>
#include <utility>

#include "runtime/Text.h"
#include "sql/SqlLexems.h"

namespace {

using enum TParsedSQLType;

bool ContinuesWord(char c) { return IsLetter(c) || IsDigit(c) || c == '_' || c == '$' || (c & 0x80); }

// What a statement is, by the codes of its lexemes outside brackets.
TParsedSQLType FindType(std::span<const int> codes) {
    if (!codes.empty() && codes[0] == kwWith) {
        // The statement follows the AS (...) of the last query; in front of its AS such a word is the query's name.
        bool isBehindAs = false;
        const auto begins = [&](int code) {
            isBehindAs = code == kwAs || (isBehindAs && code != syComma);
            return isBehindAs &&
                   (code == kwSelect || code == kwInsert || code == kwUpdate || code == kwDelete || code == kwMerge);
        };
        codes = codes.subspan(std::ranges::find_if(codes, begins) - codes.begin());
        if (codes.empty()) return qtSelect;
    }
    const auto has = [&](std::initializer_list<int> part) { return !std::ranges::search(codes, part).empty(); };
    const auto isStream = [&](int direction) { return has({direction, kwStdin}) || has({direction, kwStdout}); };
    const bool isReturning = has({kwReturning});
    switch (codes.empty() ? lkEnd : codes[0]) {
        case kwSelect:
            return has({kwInto}) ? qtSelectInto : has({kwFrom}) ? qtSelect : qtSelectProc;
        case kwInsert:
            if (has({kwOn, kwConflict})) return isReturning ? qtInsertOnConflictReturning : qtInsertOnConflict;
            return isReturning ? qtInsertReturning : qtInsert;
        case kwUpdate:
            return isReturning ? qtUpdateReturning : qtUpdate;
        case kwDelete:
            return isReturning ? qtDeleteReturning : qtDelete;
        case kwMerge:
            return qtMerge;
        case syOpen:
        case kwShow:
            return qtSelect;
        case kwCall:
            return qtCallProc;
        case kwExecute:
            return qtExecuteBlock;
        case kwCopy:  // the server takes STDIN and STDOUT for both directions
            return isStream(kwFrom) ? qtCopyIn : isStream(kwTo) ? qtCopyOut : qtUnknown;
        default:
            return qtUnknown;
    }
}

void ReadStatements(const SqlLexems& lexems, ParsedSql& sql) {
    std::vector<int> codes;
    codes.reserve(static_cast<std::size_t>(lexems.Count()));
    for (int next = 0, statements = 0; next <= lexems.Count(); ++next) {
        const auto& lexem = lexems[next];
        const bool ends = lexem.Code == lkEnd || (lexem.Code == sySemicolon && lexem.Bracket < 0);
        if (!ends && lexem.Bracket < 0) codes.push_back(lexem.Code);
        sql.HasDollarQuotes |= lexem.Code == lkString && lexem.Text[0] == '$';
        if (!ends) continue;
        const auto type = FindType(codes);
        if (statements++ == 0) sql.Type = type;
        sql.HasSeveralStatements |= statements > 1 && !codes.empty();
        sql.AsksForData |= type == qtCopyIn;
        codes.clear();
    }
}

// Where the row of values ends whose bracket is open there. 0 when it has more than markers, literals, DEFAULT, signs, and casts
// of them: expressions could look at the rows before them.
int FindEndOfConstants(const SqlLexems& lexems, int row) {
    bool inCast = false;
    for (int next = row + 1; lexems[next].Code != lkEnd; ++next) {
        const auto& lexem = lexems[next];
        const bool isSign = lexem.Text == "-" || lexem.Text == "+";
        if (lexem.Code == syClose && lexem.Bracket == lexems[row].Bracket) return next;
        if (lexem.Bracket != row) {  // numeric(10,2)
            if (lexem.Code != lkNumber && lexem.Code != syComma) return 0;
        } else if (lexem.Code == syColon) {
            inCast = true;
        } else if (lexem.Code == syComma || isSign) {
            inCast = false;
        } else if (lexem.Code != MarkerCode && lexem.Code != lkNumber && lexem.Code != lkString) {
            constexpr std::string_view constants[] = {"DEFAULT", "NULL", "TRUE", "FALSE"};
            const auto isSame = [&](auto constant) { return EqualsNoCase(lexem.Text, constant); };
            const bool isType = inCast && lexem.Code != lkSymbol && !lexem.IsKeyword();
            if (!isType && std::ranges::none_of(constants, isSame)) return 0;
        }
    }
    return 0;
}

// Finds the one row of an INSERT ... VALUES, unless anything makes a list of such rows mean something else: ON CONFLICT, say, or
// markers elsewhere.
void FindRow(const SqlLexems& lexems, std::size_t textSize, ParsedSql& sql) {
    if (sql.HasSeveralStatements || lexems[0].Code != kwInsert || lexems[1].Code != kwInto) return;
    std::string table;
    int next = 2;
    for (; lexems[next].Code == (next % 2 == 0 ? lkIdent : syDot); ++next) table += lexems[next].Text;  // schema.table
    if (lexems[next].Code != syOpen && lexems[next].Code != kwValues) return;
    while (lexems[next].Code != kwValues || lexems[next].Bracket >= 0) {
        const auto& lexem = lexems[next++];
        if (lexem.Code == MarkerCode || lexem.Code == lkEnd || (lexem.Bracket < 0 && lexem.IsKeyword())) return;
    }
    const int row = next + 1;
    const int end = lexems[row].Code == syOpen ? FindEndOfConstants(lexems, row) : 0;
    if (end == 0) return;
    constexpr int ends[] = {lkEnd, sySemicolon, kwReturning};
    if (std::ranges::find(ends, lexems[end + 1].Code) == std::end(ends)) return;
    for (next = end + 1; lexems[next].Code != lkEnd; ++next) {
        if (lexems[next].Code == MarkerCode || lexems[next].Code == syOpen || lexems[next].Text == "\\") return;
    }
    // Around the row the text is the same.
    sql.ValuesStart = lexems[row].Start;
    sql.ValuesEnd = sql.Text.size() - (textSize - lexems[end].Start - 1);
    sql.InsertTable = std::move(table);
}

// What the server reads in another way than it is written: a marker, or the backslash of "\?".
struct Change {
    std::size_t Start = 0;
    std::size_t End = 0;
    int Param = -1;  // -1: there is nothing in its place
    int Lexem = -1;  // the marker's number; none in a dollar block
    bool HasName = true;
    bool NeedsBlankBefore = false;  // else the "$n" would be a part of the word or number there
    bool NeedsBlankBehind = false;
};

// Collects them, and gives each marker its parameter.
class ChangeList {
public:
    ChangeList(std::string_view text, ParsedSql& sql, bool mergeByName, SqlMarkers markers)
        : text_(text), sql_(sql), mergeByName_(mergeByName), markers_(markers) {}

    bool TakesMarkers(bool inDollarBlock) const {
        return markers_ == SqlMarkers::All || (markers_ == SqlMarkers::NotInBlocks && !inDollarBlock);
    }
    bool KeepsText() const { return markers_ == SqlMarkers::None; }
    bool HasEscapes() const { return sql_.HasEscapes; }

    std::string NextQuestionName() { return "p" + std::to_string(++questions_); }

    // part: the text or block in which it stands.
    void Add(std::string_view part, Change change) {
        const auto offset = static_cast<std::size_t>(part.data() - text_.data());
        const auto continuesWord = [&](std::size_t pos) { return pos < part.size() && ContinuesWord(part[pos]); };
        change.NeedsBlankBefore = change.Start > 0 && continuesWord(change.Start - 1);
        change.NeedsBlankBehind = continuesWord(change.End);
        change.Start += offset;
        change.End += offset;
        changes_.push_back(change);
    }
    int FindParam(std::string&& name) {
        const int next = static_cast<int>(sql_.Params.size());
        if (mergeByName_) {
            const auto [found, isNew] = indexes_.emplace(LowerAscii(name), next);
            if (!isNew) return found->second;
        }
        sql_.Params.push_back(std::move(name));
        return next;
    }

    // Writes the text for the server.
    void Write(const SqlLexems& lexems) {
        sql_.Text.reserve(text_.size() + 4 * changes_.size());
        const bool comparesExpressions = ComparesExpressions(lexems);
        std::map<std::pair<int, MarkerPlace>, int> numbers;  // of the markers that share one
        std::vector<int> firsts;                             // for $1, $2...: the lexeme of its first marker
        std::size_t copied = 0;
        for (const auto& change : changes_) {
            sql_.Text.append(text_, copied, change.Start - copied);
            copied = change.End;
            if (change.Param < 0) continue;
            int number = 0;
            if (change.Lexem >= 0) {
                const auto place = FindPlace(lexems, change.Lexem);
                number = static_cast<int>(sql_.Bound.size()) + 1;
                if (comparesExpressions && place != MarkerPlace::Column && !IsCondition(lexems, change.Lexem))
                    number = numbers.emplace(std::pair(change.Param, place), number).first->second;
                // day BETWEEN :a AND :a + 7: both ends are of the column's type, also when the value is a text or None.
                const bool isShifted = change.HasName && lexems[change.Lexem + 1].IsOperator();
                for (std::size_t i = 0; i < firsts.size() && isShifted; ++i) {
                    const bool isSame = sql_.Bound[i] == change.Param && sql_.Places[i] == MarkerPlace::Compared;
                    if (isSame && EndsSpan(lexems, firsts[i], change.Lexem)) number = static_cast<int>(i) + 1;
                }
                if (number > std::ssize(sql_.Bound)) {
                    sql_.Bound.push_back(change.Param);
                    sql_.Places.push_back(place);
                    firsts.push_back(change.Lexem);
                }
            }
            if (change.NeedsBlankBefore) sql_.Text += ' ';
            sql_.AddMarker({.Param = change.Param, .Number = number, .HasName = change.HasName});
            if (change.NeedsBlankBehind) sql_.Text += ' ';
        }
        sql_.Text.append(text_, copied);
    }

private:
    // The server does where rows are grouped or told apart.
    static bool ComparesExpressions(const SqlLexems& lexems) {
        for (int i = 0; i < lexems.Count(); ++i) {
            if (lexems[i].Code == kwGroup || lexems[i].Code == kwDistinct) return true;
        }
        return false;
    }

    const std::string_view text_;
    ParsedSql& sql_;
    const bool mergeByName_;
    const SqlMarkers markers_;
    int questions_ = 0;
    std::unordered_map<std::string, int> indexes_;  // by lower-case name
    std::vector<Change> changes_;
};

// Finds the lexemes and markers of a text, and the markers in its dollar blocks.
class TextReader {
public:
    TextReader(std::string_view text, ChangeList& changes, int dollarDepth = 0)
        : text_(text), lexer_(text, changes.HasEscapes()), lexems_(text), changes_(changes), dollarDepth_(dollarDepth) {
        lexer_.SkipComments = true;
        lexer_.KeepQuotes = true;
        lexer_.UpperKeywords = false;
    }

    const SqlLexems& Read() {
        std::string_view lexem;
        for (int code; (code = lexer_.GetNext(lexem)) != lkEnd;) {
            const auto start = static_cast<std::size_t>(lexer_.LexemPos());
            code = ReadMarkers(code, lexem, start);
            lexems_.Add(code, start, code == MarkerCode ? static_cast<std::size_t>(lexer_.CurrPos()) : start + lexem.size());
        }
        return lexems_;
    }

private:
    static constexpr int MaxDollarDepth = 8;  // blocks nested deeper stay as they are

    int ReadMarkers(int code, std::string_view lexem, std::size_t pos) {
        switch (code) {
            case syQuestion:
                return TakesMarkers() ? AddMarker(changes_.NextQuestionName(), pos, pos + 1) : code;
            case syColon:
                return ReadColon(pos);
            case lkSymbol:
                if (lexem == "\\" && CharAt(pos + 1) == '?' && !changes_.KeepsText()) {
                    changes_.Add(text_, {.Start = pos, .End = pos + 1});
                    lexer_.GetNext();
                }
                return code;
            case lkString:
                if (lexem[0] == '$') ReadDollarBlock(lexem, pos);
                return code;
            default:
                return code;
        }
    }

    // :name is a marker, x::type a cast. In a slice a colon also parts the bounds: a[1:2], a[:low], a[1::high].
    int ReadColon(std::size_t colon) {
        const bool inSlice = IsInSlice();
        const bool doubled = CharAt(colon + 1) == ':';
        if (doubled) lexer_.GetNext();
        if ((doubled && !inSlice) || !TakesMarkers()) return syColon;

        const std::size_t start = colon + 1 + doubled;
        std::string_view name;
        const int code = lexer_.GetNext(name);
        const std::size_t end = start + name.size();
        const bool isType = doubled && (code >= kwFirstType || CharAt(end) == '.');
        const bool isWord = code == lkIdent || code >= kwAll;
        const bool isName = code == lkNumber ? doubled || !inSlice : isWord && !isType;
        if (!isName || static_cast<std::size_t>(lexer_.LexemPos()) != start) {
            lexer_.Back();
            return syColon;
        }
        return AddMarker(PgSQLInfo.UnQuote(name), start - 1, end);
    }

    bool IsInSlice() const {
        const int bracket = lexems_.GetBracket();
        const auto& before = lexems_[bracket - 1];
        return lexems_[bracket].Code == syOpenSquare &&
               (before.Code == MarkerCode || before.Code == syClose || before.Code == syCloseSquare ||
                (before.IsWord() && !EqualsNoCase(before.Text, "ARRAY")));
    }

    void ReadDollarBlock(std::string_view block, std::size_t pos) {
        const std::string_view tag = block.substr(0, block.find('$', 1) + 1);
        std::string_view body = text_.substr(pos + tag.size(), block.size() - tag.size());
        if (body.ends_with(tag)) body.remove_suffix(tag.size());
        if (dollarDepth_ == MaxDollarDepth || body.find_first_of(":?") == body.npos) return;
        TextReader(body, changes_, dollarDepth_ + 1).Read();
    }

    bool TakesMarkers() const { return changes_.TakesMarkers(dollarDepth_ > 0); }

    int AddMarker(std::string name, std::size_t start, std::size_t end) {
        changes_.Add(text_, {.Start = start,
                             .End = end,
                             .Param = changes_.FindParam(std::move(name)),
                             .Lexem = dollarDepth_ > 0 ? -1 : lexems_.Count(),
                             .HasName = text_[start] != '?'});
        return MarkerCode;
    }

    char CharAt(std::size_t pos) const { return pos < text_.size() ? text_[pos] : '\0'; }

    const std::string_view text_;
    TPgParser lexer_;
    SqlLexems lexems_;
    ChangeList& changes_;
    const int dollarDepth_;
};

}  // namespace

ParsedSql ParseSql(std::string_view text, bool mergeByName, SqlMarkers markers, bool hasEscapes) {
    ParsedSql sql;
    sql.HasEscapes = hasEscapes;
    ChangeList changes(text, sql, mergeByName, markers);
    TextReader reader(text, changes);
    const auto& lexems = reader.Read();
    changes.Write(lexems);
    static_cast<TextFacts&>(sql) = ReadFacts(lexems, sql.Text);
    ReadStatements(lexems, sql);
    if (markers != SqlMarkers::None) FindRow(lexems, text.size(), sql);  // else nobody knows where the values stand
    return sql;
}

void ParsedSql::AddMarker(SqlMarker marker) {
    marker.Start = Text.size();
    Text.append("$").append(std::to_string(marker.Number));
    marker.End = Text.size();
    Markers.push_back(marker);
    HasDollarMarkers |= marker.Number == 0;
}

void ParsedSql::AddLastParam() {
    const auto param = static_cast<int>(Params.size()) - 1;
    Bound.push_back(param);
    AddMarker({.Param = param, .Number = static_cast<int>(Bound.size())});
}

bool IsDML(TParsedSQLType type) {
    switch (type) {
        case qtInsert:
        case qtUpdate:
        case qtDelete:
        case qtMerge:
        case qtInsertReturning:
        case qtUpdateReturning:
        case qtDeleteReturning:
        case qtInsertOnConflict:
        case qtInsertOnConflictReturning:
        case qtCallProc:
        case qtSelectProc:
            return true;
        default:
            return false;
    }
}

bool ParsedSql::IsQuery() const { return IsDML(Type) || Type == qtSelect; }

bool ParsedSql::ChangesData() const { return IsDML(Type) && Type != qtSelectProc; }

bool ParsedSql::AddsRows() const {
    constexpr TParsedSQLType types[] = {qtInsert, qtInsertReturning, qtInsertOnConflict, qtInsertOnConflictReturning, qtMerge};
    return std::ranges::find(types, Type) != std::end(types);
}
