#include "sql/ParsedSql.h"

#include <unordered_map>
#include <utility>

#include "runtime/Text.h"
#include "sql/PgDialect.h"

namespace {

using enum TParsedSQLType;

constexpr int MarkerCode = -1;  // beside the codes of the lexer

bool IsWord(int code) { return code == lkIdent || code >= kwAll; }

bool ContinuesWord(char c) {
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c == '$' || (c & 0x80);
}

// Tells the kind of a statement from its lexemes outside brackets.
class TypeReader {
public:
    void Next(int code) {
        if (inWith_) {
            NextOfWith(code);
        } else if (previous_ == lkBlank) {
            Begin(code);
        } else {
            NextOfStatement(code);
        }
        previous_ = code;
    }

    TParsedSQLType Type = qtUnknown;

private:
    void Begin(int code) {
        switch (code) {
            case syOpen:
            case kwShow:
                Type = qtSelect;
                break;
            case kwSelect:
                Type = qtSelectProc;  // until a FROM or INTO shows up
                break;
            case kwInsert:
                Type = qtInsert;
                break;
            case kwUpdate:
                Type = qtUpdate;
                break;
            case kwDelete:
                Type = qtDelete;
                break;
            case kwMerge:
                Type = qtMerge;
                break;
            case kwExecute:
                Type = qtExecuteBlock;
                break;
            case kwCall:
                Type = qtCallProc;
                break;
            case kwCopy:
                copy_ = true;
                break;
            case kwWith:
                Type = qtSelect;
                inWith_ = true;
                break;
            default:
                break;
        }
    }

    // The statement follows the AS (...) of the last query; in front of its AS such a word is the query's name.
    void NextOfWith(int code) {
        if (code == syComma) afterAs_ = false;
        if (code == kwAs) afterAs_ = true;
        if (!afterAs_) return;
        if (code == kwSelect || code == kwInsert || code == kwUpdate || code == kwDelete || code == kwMerge) {
            inWith_ = false;
            Begin(code);
        }
    }

    void NextOfStatement(int code) {
        if (copy_ && (previous_ == kwFrom || previous_ == kwTo)) {
            copy_ = false;
            // The server takes either word for both directions.
            if (code == kwStdin || code == kwStdout) Type = previous_ == kwFrom ? qtCopyIn : qtCopyOut;
        }
        switch (code) {
            case kwFrom:
                if (Type == qtSelectProc && previous_ != kwDistinct) Type = qtSelect;  // not IS DISTINCT FROM
                break;
            case kwInto:
                if (Type == qtSelectProc || Type == qtSelect) Type = qtSelectInto;
                break;
            case kwConflict:
                if (Type == qtInsert && previous_ == kwOn) Type = qtInsertOnConflict;
                break;
            case kwReturning:
                Type = WithReturning();
                break;
            default:
                break;
        }
    }

    TParsedSQLType WithReturning() const {
        switch (Type) {
            case qtInsert:
                return qtInsertReturning;
            case qtUpdate:
                return qtUpdateReturning;
            case qtDelete:
                return qtDeleteReturning;
            case qtInsertOnConflict:
                return qtInsertOnConflictReturning;
            default:
                return Type;
        }
    }

    int previous_ = lkBlank;
    bool inWith_ = false;
    bool afterAs_ = false;
    bool copy_ = false;
};

// Watches an INSERT for the one row behind VALUES, and for anything that makes a list of such rows mean something else:
// expressions that could look at the rows before them, ON CONFLICT, or markers elsewhere.
class ValuesReader {
public:
    void Next(int code, std::string_view lexem, std::size_t depth, std::size_t outputPos) {
        switch (state_) {
            case State::Begin:
                state_ = code == kwInsert ? State::Table : State::No;
                break;
            case State::Table:
                if (code == MarkerCode) state_ = State::No;
                ReadName(code, lexem);
                if (code == kwValues && depth == 0 && previous_ != kwInto && previous_ != syDot && previous_ != kwAs) {
                    state_ = State::Values;
                }
                break;
            case State::Values:
                state_ = code == syOpen ? State::Row : State::No;
                Start = outputPos;
                break;
            case State::Row:
                NextOfRow(code, lexem, depth, outputPos);
                break;
            case State::Behind:
                state_ = code == kwReturning || code == sySemicolon ? State::Returning : State::No;
                break;
            case State::Returning:
                if (code == MarkerCode || code == syOpen) state_ = State::No;
                break;
            case State::No:
                break;
        }
        previous_ = code;
    }

    bool Found() const { return isNamed_ && (state_ == State::Behind || state_ == State::Returning); }

    std::size_t Start = 0;
    std::size_t End = 0;
    std::string Table;

private:
    // INSERT INTO schema.table, then the columns or VALUES. Other forms are rare.
    void ReadName(int code, std::string_view lexem) {
        if (isNamed_ || code == kwInto) return;
        const bool isPart = previous_ == kwInto || previous_ == syDot;
        if ((code == syOpen || code == kwValues) && !isPart) {
            isNamed_ = true;
        } else if (isPart ? IsWord(code) : code == syDot) {
            Table += lexem;
        } else {
            state_ = State::No;
        }
    }

    enum class State { Begin, Table, Values, Row, Behind, Returning, No };

    void NextOfRow(int code, std::string_view lexem, std::size_t depth, std::size_t outputPos) {
        if (code == syClose && depth == 0) {
            End = outputPos + 1;
            state_ = State::Behind;
        } else if (!IsConstant(code, lexem, depth)) {
            state_ = State::No;
        }
    }

    // Markers, literals, DEFAULT, signs, and casts of them.
    bool IsConstant(int code, std::string_view lexem, std::size_t depth) {
        if (depth > 1) return code == lkNumber || code == syComma;  // numeric(10,2)
        switch (code) {
            case MarkerCode:
            case lkNumber:
            case lkString:
                return true;
            case syComma:
                inCast_ = false;
                return true;
            case syColon:
                inCast_ = true;
                return true;
            case lkSymbol:
                inCast_ = false;
                return lexem == "-" || lexem == "+";
            default:
                break;
        }
        if (inCast_) return code < kwAll || code >= kwFirstType;
        return EqualsNoCase(lexem, "DEFAULT") || EqualsNoCase(lexem, "NULL") || EqualsNoCase(lexem, "TRUE") ||
               EqualsNoCase(lexem, "FALSE");
    }

    State state_ = State::Begin;
    int previous_ = lkBlank;
    bool inCast_ = false;
    bool isNamed_ = false;
};

// Tells where the markers stand. A column gets the value as it is in SET a = :a, VALUES (:a, 5) and INSERT INTO t SELECT :a. In
// doubt a marker is a part of an expression.
class PlaceReader {
public:
    explicit PlaceReader(std::vector<MarkerPlace> earlier = {}) : Places(std::move(earlier)) {}

    void Next(int code, std::string_view lexem, std::size_t depth) {
        if (isMarker_) Places.back() = FindPlace(code);
        isMarker_ = code == MarkerCode;
        if (isMarker_) {
            Places.push_back(MarkerPlace::Expression);
            isItem_ = BeginsItem(depth);
            isCast_ = previous_ == Casts;
        } else if (code == sySemicolon) {
            *this = PlaceReader(std::move(Places));
        } else if (code == kwInsert || code == kwSet) {
            clause_ = code == kwInsert ? Clause::Insert : Clause::Set;
            depth_ = depth;
            first_ = std::ssize(Places);
            isTarget_ = true;
        } else if (depth == depth_) {
            NextOfClause(code);
        }
        if (code == syOpen && previous_ == Casts) return;
        const bool isAssigned = clause_ == Clause::Set && depth == depth_ && isTarget_ && lexem == "=";
        if (isAssigned) isTarget_ = false;
        if (previous_ == Assigns && EqualsNoCase(lexem, "ROW")) return;
        previous_ = isAssigned ? Assigns : code == lkIdent && EqualsNoCase(lexem, "CAST") ? Casts : code;
    }

    std::vector<MarkerPlace> Places;  // of each marker outside dollar blocks

private:
    // In the place of a code: the "=" behind the name of a column, and CAST with or without its bracket.
    static constexpr int Assigns = -2, Casts = -3;

    enum class Clause { None, Insert, Values, Select, Set };

    MarkerPlace FindPlace(int next) const {
        constexpr int ends[] = {lkEnd, syComma, syClose, sySemicolon, kwAs, kwFrom, kwWhere, kwOn, kwReturning, kwWhen};
        if (next == syColon || (isCast_ && next == kwAs)) return MarkerPlace::Cast;
        return isItem_ && std::ranges::find(ends, next) != std::end(ends) ? MarkerPlace::Column : MarkerPlace::Expression;
    }

    bool BeginsItem(std::size_t depth) const {
        const bool isInRow = depth == depth_ + 1 && (previous_ == syOpen || previous_ == syComma);
        switch (clause_) {
            case Clause::Values:
                return isInRow;
            case Clause::Select:
                return depth == depth_ && (previous_ == kwSelect || previous_ == syComma);
            case Clause::Set:
                return (depth == depth_ && previous_ == Assigns) || (isInRow && isRow_);
            default:
                return false;
        }
    }

    void NextOfClause(int code) {
        switch (code) {
            case kwValues:
                if (clause_ == Clause::Insert) clause_ = Clause::Values;
                break;
            case kwSelect:
                if (clause_ == Clause::Insert) clause_ = Clause::Select;
                break;
            case syComma:
                isTarget_ = clause_ == Clause::Set;
                break;
            case syOpen:
                isRow_ = previous_ == Assigns;  // SET (a, b) = (:a, :b)
                break;
            case kwUnion:
            case kwExcept:
            case kwIntersect:  // such rows have types of their own
                std::fill(Places.begin() + first_, Places.end(), MarkerPlace::Expression);
                [[fallthrough]];
            case kwDistinct:
            case kwFrom:
            case kwWhere:
            case kwOn:
            case kwReturning:
            case kwWhen:
                clause_ = Clause::None;
                break;
            default:
                break;
        }
    }

    Clause clause_ = Clause::None;
    std::size_t depth_ = 0;     // the brackets around the clause
    std::ptrdiff_t first_ = 0;  // of its markers
    int previous_ = lkBlank;
    bool isTarget_ = false;  // the name of a column is read
    bool isRow_ = false;
    bool isMarker_ = false;  // the last lexeme
    bool isItem_ = false;    // it fills a column, if nothing follows
    bool isCast_ = false;    // CAST(:a
};

// Writes the text for the server, and keeps the list of its parameters.
class MarkerWriter {
public:
    MarkerWriter(ParsedSql& sql, bool mergeByName, SqlMarkers markers)
        : sql_(sql), mergeByName_(mergeByName), markers_(markers) {}

    void Copy(std::string_view text) { sql_.Text += text; }
    std::size_t OutputPos() const { return sql_.Text.size(); }
    void MarkDollarQuotes() { sql_.HasDollarQuotes = true; }
    bool HasEscapes() const { return sql_.HasEscapes; }
    bool TakesMarkers(bool inDollarBlock) const {
        return markers_ == SqlMarkers::All || (markers_ == SqlMarkers::NotInBlocks && !inDollarBlock);
    }
    bool KeepsText() const { return markers_ == SqlMarkers::None; }

    std::string NextQuestionName() { return "p" + std::to_string(++questions_); }

    void Add(std::string name, bool hasName, bool inDollarBlock) {
        const int param = ParamIndex(std::move(name));
        int number = param + 1;  // only a placeholder in a dollar block
        if (!inDollarBlock) {
            int& bound = boundNumbers_[static_cast<std::size_t>(param)];
            if (bound == 0) {
                sql_.Bound.push_back(param);
                bound = static_cast<int>(sql_.Bound.size());
            }
            number = bound;
        }
        const std::size_t start = OutputPos();
        sql_.Text += '$';
        sql_.Text += std::to_string(number);
        sql_.Markers.push_back({param, start, OutputPos(), inDollarBlock, hasName});
        sql_.HasDollarMarkers |= inDollarBlock;
    }

private:
    int ParamIndex(std::string&& name) {
        const int next = static_cast<int>(sql_.Params.size());
        if (mergeByName_) {
            const auto [found, isNew] = indexes_.emplace(LowerAscii(name), next);
            if (!isNew) return found->second;
        }
        sql_.Params.push_back(std::move(name));
        boundNumbers_.push_back(0);
        return next;
    }

    ParsedSql& sql_;
    const bool mergeByName_;
    const SqlMarkers markers_;
    int questions_ = 0;
    std::unordered_map<std::string, int> indexes_;  // by lower-case name
    std::vector<int> boundNumbers_;                 // of each parameter; 0 until it is met outside a dollar block
};

// What the lexemes of a whole text tell about the statement in it.
class StatementReader {
public:
    // depth counts the brackets around the lexeme, outputPos is its place in the text for the server.
    void Next(int code, std::string_view lexem, std::size_t depth, std::size_t outputPos) {
        several_ |= ended_;
        facts_.Next(code, lexem);
        places_.Next(code, lexem, depth);
        if (!ended_) values_.Next(code, lexem, depth, outputPos);
        if (depth > 0) return;
        type_.Next(code);
        asksForData_ |= type_.Type == qtCopyIn;
        if (code != sySemicolon) return;
        if (!std::exchange(ended_, true)) firstType_ = type_.Type;
        type_ = TypeReader();
    }

    void Finish(ParsedSql& sql) {
        static_cast<TextFacts&>(sql) = facts_.Finish(sql.Text);
        FindPlaces(sql);
        sql.Type = ended_ ? firstType_ : type_.Type;
        sql.HasSeveralStatements = several_;
        sql.AsksForData = asksForData_;
        if (several_ || !values_.Found()) return;
        sql.ValuesStart = values_.Start;
        sql.ValuesEnd = values_.End;
        sql.InsertTable = values_.Table;
    }

private:
    // A parameter with several markers has one place when it is the same for all of them.
    void FindPlaces(ParsedSql& sql) {
        places_.Next(lkEnd, {}, 0);
        std::vector<std::size_t> numbers(sql.Params.size());
        for (std::size_t i = 0; i < sql.Bound.size(); ++i) numbers[static_cast<std::size_t>(sql.Bound[i])] = i;
        std::vector<bool> isFound(sql.Bound.size());
        sql.Places.resize(sql.Bound.size());
        auto next = places_.Places.begin();
        for (const auto& marker : sql.Markers) {
            if (marker.InDollarBlock) continue;
            const auto number = numbers[static_cast<std::size_t>(marker.Param)];
            auto& place = sql.Places[number];
            place = !isFound[number] || place == *next ? *next : MarkerPlace::Expression;
            isFound[number] = true;
            ++next;
        }
    }

    TypeReader type_;  // of the statement that is read
    TParsedSQLType firstType_ = qtUnknown;
    PlaceReader places_;
    ValuesReader values_;  // of the first statement
    FactReader facts_;
    bool ended_ = false;  // the first statement has
    bool several_ = false;
    bool asksForData_ = false;
};

// Finds the markers of a text, and those of the dollar blocks inside it.
class TextReader {
public:
    TextReader(std::string_view text, MarkerWriter& out, int dollarDepth = 0)
        : text_(text), lexer_(text, out.HasEscapes()), out_(out), dollarDepth_(dollarDepth) {
        lexer_.SkipComments = true;
        lexer_.KeepQuotes = true;
        lexer_.UpperKeywords = false;
    }

    void Read(StatementReader* statement) {
        std::string_view lexem;
        for (int code; (code = lexer_.GetNext(lexem)) != lkEnd;) {
            const auto pos = static_cast<std::size_t>(lexer_.LexemPos());
            const std::size_t outputPos = out_.OutputPos() + pos - copied_;
            if ((code == syClose || code == syCloseSquare) && !brackets_.empty()) brackets_.pop_back();
            code = ReadMarkers(code, lexem, pos);
            if (statement) statement->Next(code, lexem, brackets_.size(), outputPos);
            if (code == syOpen) brackets_.push_back(Round);
            if (code == syOpenSquare) brackets_.push_back(isOperand_ ? Slice : Array);
            isOperand_ =
                code == MarkerCode || code == syClose || code == syCloseSquare || (IsWord(code) && !EqualsNoCase(lexem, "ARRAY"));
        }
        CopyUntil(text_.size());
    }

private:
    static constexpr int MaxDollarDepth = 8;  // blocks nested deeper stay as they are
    static constexpr char Round = '(', Slice = '[', Array = 'A';

    int ReadMarkers(int code, std::string_view lexem, std::size_t pos) {
        switch (code) {
            case syQuestion:
                AddMarker(out_.NextQuestionName(), pos, pos + 1);
                return MarkerCode;
            case syColon:
                return ReadColon(pos);
            case lkSymbol:
                if (lexem == "\\" && CharAt(pos + 1) == '?' && !out_.KeepsText()) {
                    CopyUntil(pos);
                    copied_ = pos + 1;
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
        const bool inSlice = !brackets_.empty() && brackets_.back() == Slice;
        const bool doubled = CharAt(colon + 1) == ':';
        if (doubled) lexer_.GetNext();
        if (doubled && !inSlice) return syColon;

        const std::size_t start = colon + 1 + doubled;
        std::string_view name;
        const int code = lexer_.GetNext(name);
        const std::size_t end = start + name.size();
        const bool isType = doubled && (code >= kwFirstType || CharAt(end) == '.');
        const bool isName = code == lkNumber ? doubled || !inSlice : IsWord(code) && !isType;
        if (!isName || static_cast<std::size_t>(lexer_.LexemPos()) != start) {
            lexer_.Back();
            return syColon;
        }
        AddMarker(PgSQLInfo.UnQuote(name), start - 1, end);
        return MarkerCode;
    }

    void ReadDollarBlock(std::string_view block, std::size_t pos) {
        out_.MarkDollarQuotes();
        const std::string_view tag = block.substr(0, block.find('$', 1) + 1);
        std::string_view body = block.substr(tag.size());
        if (body.ends_with(tag)) body.remove_suffix(tag.size());
        if (dollarDepth_ == MaxDollarDepth || body.find_first_of(":?") == body.npos) return;
        CopyUntil(pos + tag.size());
        TextReader(body, out_, dollarDepth_ + 1).Read(nullptr);
        copied_ = pos + tag.size() + body.size();
    }

    // Blanks keep the "$n" apart from a word or digit that touched the marker.
    void AddMarker(std::string name, std::size_t start, std::size_t end) {
        if (!out_.TakesMarkers(dollarDepth_ > 0)) return;
        CopyUntil(start);
        if (start > 0 && ContinuesWord(text_[start - 1])) out_.Copy(" ");
        out_.Add(std::move(name), text_[start] != '?', dollarDepth_ > 0);
        if (ContinuesWord(CharAt(end))) out_.Copy(" ");
        copied_ = end;
    }

    void CopyUntil(std::size_t end) {
        if (end > copied_) out_.Copy(text_.substr(copied_, end - copied_));
        copied_ = end;
    }

    char CharAt(std::size_t pos) const { return pos < text_.size() ? text_[pos] : '\0'; }

    std::string_view text_;
    TPgParser lexer_;
    MarkerWriter& out_;
    const int dollarDepth_;
    std::size_t copied_ = 0;  // what is in the output already
    std::string brackets_;    // the open ones
    bool isOperand_ = false;  // the last lexeme can be subscripted
};

}  // namespace

ParsedSql ParseSql(std::string_view text, bool mergeByName, SqlMarkers markers, bool hasEscapes) {
    ParsedSql sql;
    sql.HasEscapes = hasEscapes;
    sql.Text.reserve(text.size() + text.size() / 4);
    MarkerWriter out(sql, mergeByName, markers);
    StatementReader statement;
    TextReader(text, out).Read(&statement);
    statement.Finish(sql);
    if (markers == SqlMarkers::None) sql.ValuesStart = sql.ValuesEnd = 0;  // nobody knows where the values stand
    return sql;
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
