/*
 * Turns extended well-known text into a tree of geometries and back. WktReader eats rest_ from the
 * front: ReadGeometry takes a keyword, ReadBody the brackets, and ReadItem goes back into either
 * for nested parts. One dimension serves the whole read: the first suffix or point settles it, and
 * Read stamps it on the tree before CheckGeometry. WktWriter walks the tree in the same way and
 * appends to Text.
 */
#include "pg/gis/Wkt.h"

#include <algorithm>
#include <optional>

#include "pg/values/Geometric.h"
#include "runtime/Error.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

using enum DimensionKind;

namespace {

class WktReader {
public:
    explicit WktReader(std::string_view text) : text_(text), rest_(Trim(text)) {}

    TPgGisBaseGeom Read() {
        if (rest_.empty()) RaiseInvalidGeometryLength(text_);
        const std::int32_t srid = ReadSRID();
        TPgGisBaseGeom geometry = ReadGeometry(AnyGeometry, 0);
        if (!rest_.empty()) RaiseBrackets();
        geometry.SRID = srid;
        // An item may be read before the dimension is known, as the first one in
        // MULTIPOINT(EMPTY,1 2 3). When nothing tells it, as in POINT EMPTY, XY stays.
        if (dimension_) SetDimension(geometry);
        CheckGeometry(geometry);
        return geometry;
    }

private:
    [[noreturn]] static void RaiseBrackets() { throw Exception("Invalid count of bracket"); }

    // SRID=4326;POINT(1 2) gives 4326 and leaves POINT(1 2) to be read. SRID=;POINT(1 2) gives 0,
    // the same as no prefix, but a missing semicolon raises.
    std::int32_t ReadSRID() {
        constexpr std::string_view name = "SRID";
        constexpr std::size_t maxLength = 6;
        if (!StartsWithNoCase(rest_, name)) return 0;
        rest_.remove_prefix(name.size());
        if (!Accept('=') || rest_.find(';') == std::string_view::npos) RaiseInvalidGeometry(text_);
        const std::string_view number = Trim(FetchToken(rest_, ";"));
        if (number.size() > maxLength) RaiseInvalidGeometryLength(number);
        return number.empty() ? 0 : ParseInt32(number);
    }

    TPgGisBaseGeom ReadGeometry(GeometryKinds allowed, int depth) {
        const std::string_view word = ReadWord();
        const GeometryKindInfo* info = FindGeometryKind(word);
        if (!info || !(allowed & SetOf(info->Kind))) RaiseInvalidGeometry(text_);

        TPgGisBaseGeom geometry{.Kind = info->Kind};
        std::string_view suffix = word.substr(info->Keyword.size());
        // POINTZ has the suffix in the word itself, POINT Z in the next one. In POINT EMPTY the
        // next word is no suffix, and AcceptWord puts it back.
        if (suffix.empty()) suffix = AcceptWord(IsSuffix);
        if (!suffix.empty()) {
            if (!IsSuffix(suffix)) throw Exception("Invalid command format: " + std::string(word));
            // M alone is XYM, two letters can only be ZM, and what remains is Z. ShowsZ is set
            // afterwards because it depends on the dimension just taken.
            TakeDimension(EqualsNoCase(suffix, "M") ? XYM : suffix.size() == 2 ? XYZM : XYZ);
            geometry.ShowsZ = dimension_ != XYM;
        }
        ReadBody(geometry, *info, depth);
        return geometry;
    }

    void ReadBody(TPgGisBaseGeom& geometry, const GeometryKindInfo& info, int depth) {
        // Nested brackets come through here with a growing depth, so this bounds the recursion.
        if (depth > MaxGeometryDepth) RaiseInvalidGeometry(text_);
        if (AcceptEmpty()) return;
        if (!Accept('(')) RaiseInvalidGeometry(text_);
        // At least one part is read, so empty brackets raise; an empty geometry has to be spelled
        // EMPTY.
        do {
            if (info.Items == 0) {
                ReadPoint(geometry, info);
            } else {
                geometry.Items.push_back(ReadItem(info, depth + 1));
            }
        } while (Accept(','));
        if (!Accept(')')) RaiseBrackets();
    }

    TPgGisBaseGeom ReadItem(const GeometryKindInfo& info, int depth) {
        SkipBlanks();
        const char next = rest_.empty() ? ')' : rest_.front();
        if (next == ',' || next == ')') throw Exception("Invalid count of commas");
        TPgGisBaseGeom item{.Kind = info.PlainItem};
        const GeometryKindInfo* plain = FindGeometryKind(info.PlainItem);
        // Without a plain item the keyword is required. Otherwise a letter begins a keyword,
        // unless the word is EMPTY, which stands for an empty plain item.
        if (!plain || (IsLetter(next) && !StartsWithEmpty())) return ReadGeometry(info.Items, depth);
        if (next != '(' && info.PlainItem == GeometryKind::Point && !IsLetter(next)) {
            ReadPoint(item, *plain);  // MULTIPOINT(1 2,3 4), as the server writes it
        } else {
            ReadBody(item, *plain, depth);
        }
        return item;
    }

    void ReadPoint(TPgGisBaseGeom& geometry, const GeometryKindInfo& info) {
        // Ordinates may already hold earlier points of the same line, so only what is added from
        // here on counts for this point.
        const std::size_t before = geometry.Ordinates.size();
        for (SkipBlanks(); !rest_.empty() && rest_.front() != ',' && rest_.front() != ')'; SkipBlanks()) {
            const std::string_view number = rest_.substr(0, rest_.find_first_of(" \t\r\n(),"));
            // Only an opening bracket gets here with no number, as the loop has ruled out blanks,
            // commas and closing brackets.
            if (number.empty()) RaiseBrackets();
            geometry.Ordinates.push_back(ParseServerFloat(number));
            rest_.remove_prefix(number.size());
            if (geometry.Kind == GeometryKind::Point && geometry.Ordinates.size() == 1) Accept(',');  // POINT(1,2)
        }
        const std::size_t count = geometry.Ordinates.size() - before;
        if (count < 2 || count > 4) throw Exception("Invalid command format: " + std::string(info.Keyword));
        // Three ordinates are ambiguous: they are XYM only when an M suffix came before, otherwise
        // XYZ. So the 3 is M in POINTM(1 2 3) and Z in POINT(1 2 3).
        TakeDimension(count == 2 ? XY : count == 4 ? XYZM : dimension_ == XYM ? XYM : XYZ);
    }

    // The first point or suffix decides for all.
    void TakeDimension(DimensionKind dimension) {
        // LINESTRING(1 2,3 4 5) takes XY from its first point and raises at the second.
        if (dimension_.value_or(dimension) != dimension) RaiseInvalidGeometryType();
        dimension_ = dimension;
    }
    void SetDimension(TPgGisBaseGeom& geometry) const {
        geometry.Dimension = *dimension_;
        for (TPgGisBaseGeom& item : geometry.Items) SetDimension(item);
    }

    static bool IsSuffix(std::string_view word) {
        return EqualsNoCase(word, "Z") || EqualsNoCase(word, "M") || EqualsNoCase(word, "ZM");
    }

    // When only blanks are left the search gives npos, which min cuts down to the length that may
    // be removed.
    void SkipBlanks() { rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\r\n"), rest_.size())); }
    bool Accept(char c) {
        SkipBlanks();
        if (!rest_.starts_with(c)) return false;
        rest_.remove_prefix(1);
        return true;
    }
    std::string_view ReadWord() {
        SkipBlanks();
        const auto end = std::ranges::find_if_not(rest_, IsLetter);
        const std::string_view word = rest_.substr(0, static_cast<std::size_t>(end - rest_.begin()));
        rest_.remove_prefix(word.size());
        return word;
    }
    // The next word, if it is wanted here.
    std::string_view AcceptWord(bool (*isWanted)(std::string_view)) {
        const std::string_view before = rest_, word = ReadWord();
        if (isWanted(word)) return word;
        rest_ = before;
        return {};
    }
    bool AcceptEmpty() {
        return !AcceptWord([](std::string_view word) { return EqualsNoCase(word, "EMPTY"); }).empty();
    }
    // Tries it on a copy of the reader, so rest_ does not move.
    bool StartsWithEmpty() const { return WktReader(*this).AcceptEmpty(); }

    const std::string_view text_;  // for messages
    std::string_view rest_;
    std::optional<DimensionKind> dimension_;
};

// Only a suffix tells the dimension of an empty part.
bool HasEmptyPart(const TPgGisBaseGeom& geometry) {
    return geometry.IsEmpty() || std::ranges::any_of(geometry.Items, HasEmptyPart);
}

class WktWriter {
public:
    WktWriter(bool likeServer, int digits) : likeServer_(likeServer), digits_(digits) {}

    std::string Text;

    void WriteGeometry(const TPgGisBaseGeom& geometry) {
        const GeometryKindInfo* info = FindGeometryKind(geometry.Kind);
        if (!info) RaiseInvalidGeometryType();
        Text += info->Keyword;
        const bool hasZ = HasZ(geometry.Dimension), showsZ = !likeServer_ && (geometry.ShowsZ || HasEmptyPart(geometry));
        if (hasZ && showsZ) Text += 'Z';
        // Without Z the M must show, or the text would read back as XYZ. With both, four ordinates
        // are clear by themselves, so it is POINTZM or plain POINT.
        if (HasM(geometry.Dimension) && (!hasZ || showsZ)) Text += 'M';
        if (geometry.IsEmpty()) Text += ' ';
        WriteBody(geometry, *info);
    }

private:
    void WriteBody(const TPgGisBaseGeom& geometry, const GeometryKindInfo& info) {
        if (geometry.IsEmpty()) {
            Text += "EMPTY";
            return;
        }
        Text += '(';
        WriteOrdinates(geometry);
        for (const TPgGisBaseGeom& item : geometry.Items) {
            if (&item != geometry.Items.data()) Text += ',';
            // The server puts no brackets around the points of a multipoint. An empty point goes
            // on to WriteBody, which writes EMPTY.
            if (likeServer_ && info.PlainItem == GeometryKind::Point && !item.IsEmpty()) {
                WriteOrdinates(item);
            } else if (item.Kind == info.PlainItem) {
                WriteBody(item, *FindGeometryKind(item.Kind));
            } else {
                WriteGeometry(item);
            }
        }
        Text += ')';
    }

    void WriteOrdinates(const TPgGisBaseGeom& geometry) {
        const std::size_t size = GetOrdinateCount(geometry.Dimension);
        for (std::size_t i = 0; i < geometry.Ordinates.size(); ++i) {
            // With XYZ, size is 3: commas come before ordinates 3, 6 and so on, blanks before the
            // others.
            if (i != 0) Text += i % size == 0 ? ',' : ' ';
            Text += FloatToText(geometry.Ordinates[i], digits_);
        }
    }

    const bool likeServer_;
    const int digits_;
};

std::string Write(const TPgGisBaseGeom& geometry, bool likeServer, int digits) {
    WktWriter writer(likeServer, digits);
    if (geometry.SRID != 0) writer.Text = "SRID=" + std::to_string(geometry.SRID) + ";";
    writer.WriteGeometry(geometry);
    return std::move(writer.Text);
}

}  // namespace

TPgGisBaseGeom ReadWkt(std::string_view text) { return WktReader(text).Read(); }
std::string WriteWkt(const TPgGisBaseGeom& geometry, int digits) { return Write(geometry, false, digits); }
std::string WriteServerWkt(const TPgGisBaseGeom& geometry) { return Write(geometry, true, 0); }
