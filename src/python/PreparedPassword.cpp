#include "python/PreparedPassword.h"

#include <algorithm>
#include <utility>

#include "python/Boundary.h"
#include "runtime/Text.h"

namespace {

// A str with a secret of ours, which is wiped with its UTF-8 form when nobody else has it: Python shares the shortest ones.
class SecretStr {
public:
    explicit SecretStr(PyRef text) : text_(std::move(text)), utf8_(GetText(text_.Get())) {}
    SecretStr(const SecretStr&) = delete;
    SecretStr& operator=(const SecretStr&) = delete;
    ~SecretStr() {
        PyObject* const text = text_.Get();
        if (Py_REFCNT(text) != 1) return;
        WipeAt(PyUnicode_DATA(text), static_cast<std::size_t>(PyUnicode_GET_LENGTH(text)) * PyUnicode_KIND(text));
        WipeAt(const_cast<char*>(utf8_.data()), utf8_.size());
    }

    PyObject* Get() const { return text_.Get(); }
    std::string_view Utf8() const { return utf8_; }

private:
    static void WipeAt(void* memory, std::size_t size) { Wipe({static_cast<std::byte*>(memory), size}); }

    const PyRef text_;
    const std::string_view utf8_;
};

// Tables of RFC 3454, by the names of their functions: unassigned characters and those that no password may have.
constexpr const char* forbidden[] = {"in_table_a1", "in_table_c21_c22", "in_table_c3", "in_table_c4", "in_table_c5",
                                     "in_table_c6", "in_table_c7",      "in_table_c8", "in_table_c9"};

}  // namespace

// In the order in which servers do it: they look at the characters before these are put into their usual form. What the rules
// refuse is used as it is.
SecretText PreparePassword(const SecretText& password) {
    const std::string_view given = password;
    if (IsAscii(given)) return {};

    const PyRef tables = Check(PyImport_ImportModule("stringprep"));
    const SecretStr text(NewText(given));
    SecretText mapped;
    bool hasLeftToRight = false, hasRightToLeft = false, beginsRightToLeft = false, endsRightToLeft = false;
    for (Py_ssize_t i = 0; i < PyUnicode_GET_LENGTH(text.Get()); ++i) {
        const PyRef character = Check(PyUnicode_Substring(text.Get(), i, i + 1));
        const auto isIn = [&](const char* table) {
            return Check(PyObject_IsTrue(Check(PyObject_CallMethod(tables.Get(), table, "O", character.Get())).Get())) == 1;
        };
        const bool isSpace = isIn("in_table_c12");
        if (!isSpace && isIn("in_table_b1")) continue;  // it only says how to show the others
        if (!isSpace && std::ranges::any_of(forbidden, isIn)) return {};
        endsRightToLeft = isIn("in_table_d1");
        if (mapped.empty()) beginsRightToLeft = endsRightToLeft;
        hasRightToLeft |= endsRightToLeft;
        hasLeftToRight |= isIn("in_table_d2");
        mapped.Append(isSpace ? " " : GetText(character.Get()));
    }
    if (mapped.empty() || (hasRightToLeft && (hasLeftToRight || !beginsRightToLeft || !endsRightToLeft))) return {};

    const PyRef unicode = Check(PyImport_ImportModule("unicodedata"));
    const SecretStr usual(NewText(mapped));
    const SecretStr prepared(Check(PyObject_CallMethod(unicode.Get(), "normalize", "sO", "NFKC", usual.Get())));
    return prepared.Utf8() == given ? SecretText() : SecretText(prepared.Utf8());
}
