/*
 * Keeps a tree of JSON and BSON values consistent and walks through it to find, copy, assign and
 * compare. VisitValue picks the concrete class by tag, and the helpers then treat objects, arrays,
 * kinds with fixed parts and scalars each in their own way. Every child knows its parent and its
 * place there, and paths are worked out from these on demand. Whatever adds, removes or moves
 * children must therefore adopt them anew.
 */
#include "json/JsonValue.h"

#include <algorithm>
#include <array>

#include "json/JsonSerializer.h"
#include "runtime/Text.h"

namespace {

constexpr std::array<std::string_view, 28> tagNames = {
    "jtNone",   "jtObject",   "jtObjectEnd", "jtPair",      "jtArray",         "jtArrayEnd",  "jtString",
    "jtNumber", "jtBoolean",  "jtNull",      "jtComma",     "jtColon",         "jtObjectId",  "jtInt32",
    "jtInt64",  "jtDateTime", "jtJavaCode",  "jtUndefined", "jtJavaScopeCode", "jtRegex",     "jtTimestamp",
    "jtBinary", "jtDouble",   "jtBytes",     "jtMinKey",    "jtMaxKey",        "jtDBPointer", "jtDecimal128"};
// Indexing by tag needs the names in the order of the enumeration. A name left out or added too
// many shifts the last one and stops the build.
static_assert(tagNames[static_cast<int>(TVkJSONTag::jtDecimal128)] == "jtDecimal128");

// True for the kinds that declare Parts; for a class without that member the expression is
// invalid, and the concept is simply false.
template <class T>
concept HasParts = sizeof(T::Parts) > 0;
template <class T>
concept HoldsText = std::is_same_v<decltype(T::Value), std::string>;

// Calls the function with the key and the value of everything directly inside, until it returns true.
template <class Function> void FindChild(const TVkJSONValue& value, Function found) {
    VisitValue(value, [&]<class T>(const T& exact) {
        if constexpr (std::is_same_v<T, TVkJSONObject>) {
            for (auto& pair : exact.Pairs()) {
                if (found(pair.Name, *pair.Value)) return;
            }
        } else if constexpr (std::is_same_v<T, TVkJSONArray>) {
            std::size_t index = 0;
            for (auto& element : exact.Elements()) {
                if (found(std::to_string(index++), *element)) return;
            }
        } else if constexpr (HasParts<T>) {
            // The fold over || goes through the parts in their declared order and ends at the
            // first for which the function returns true.
            std::apply([&](auto&... parts) { (found(parts.Key, exact.*parts.Member) || ...); }, T::Parts);
        }
    });
}

// The place means an index into the pairs, the parts or the elements, as Adopt was given it. For
// parts this is the order of the tuple, in which AdoptParts counts as well.
std::string KeyOfPlace(const TVkJSONValue& parent, std::size_t place) {
    return VisitValue(parent, [&]<class T>(const T& exact) -> std::string {
        if constexpr (std::is_same_v<T, TVkJSONObject>) {
            return exact.Pairs()[place].Name;
        } else if constexpr (HasParts<T>) {
            return std::apply([&](auto&... parts) { return std::string(std::array{parts.Key...}[place]); }, T::Parts);
        } else {
            return std::to_string(place);
        }
    });
}

std::string JoinPath(const std::string& path, std::string_view key) {
    return path.empty() ? std::string(key) : path + '.' + std::string(key);
}

const TVkJSONValue* FindInside(const TVkJSONValue& value, const std::string& path, std::string_view wanted) {
    const TVkJSONValue* result = nullptr;
    FindChild(value, [&](std::string_view key, const TVkJSONValue& child) {
        const std::string childPath = JoinPath(path, key);
        // A name alone matches only members of objects; indexes and the words for parts count only
        // within a whole path. Each child is tested before what is inside it, so in
        // {"a":{"b":1},"b":2} the text "b" finds the 1.
        const bool matches = EqualsNoCase(childPath, wanted) || (value.Tag == TVkJSONTag::jtObject && EqualsNoCase(key, wanted));
        result = matches ? &child : FindInside(child, childPath, wanted);
        return result != nullptr;
    });
    return result;
}

std::unique_ptr<TVkJSONValue> CopyOf(const TVkJSONValue& value);

// Takes over the contents of a value of the same kind: into a new value everything, else what both sides have.
void CopyContents(TVkJSONValue& to, const TVkJSONValue& from, bool isNew) {
    // The one case in which the kinds may differ: a string takes the text of a number or decimal
    // and remains a string.
    if (to.Tag == TVkJSONTag::jtString && from.Text()) {
        static_cast<TVkJSONString&>(to).Value = *from.Text();
        return;
    }
    // The cast of the source below depends on equal tags.
    if (to.Tag != from.Tag) throw InvalidOperationException("Invalid class typecast");
    VisitValue(to, [&]<class T>(T& target) {
        const auto& source = static_cast<const T&>(from);
        if constexpr (std::is_same_v<T, TVkJSONObject>) {
            // A new object is empty, so it gets copies of all pairs. An existing one keeps its own
            // pairs, and of the source's only those with a matching name are used.
            if (isNew) {
                for (const auto& pair : source.Pairs()) target.AddPair(pair.Name, CopyOf(*pair.Value));
                return;
            }
            for (const auto& pair : target.Pairs()) {
                // This throws when the two values are of kinds that do not fit. Members assigned
                // before then keep their new contents.
                if (const TVkJSONPair* other = source.FindPair(pair.Name)) pair.Value->Assign(*other->Value);
            }
        } else if constexpr (std::is_same_v<T, TVkJSONArray>) {
            if (isNew) {
                for (const auto& element : source.Elements()) target.AddElement(CopyOf(*element));
                return;
            }
            const std::size_t count = std::min(source.Elements().size(), target.Elements().size());
            for (std::size_t i = 0; i < count; ++i) target.Elements()[i]->Assign(*source.Elements()[i]);
        } else if constexpr (HasParts<T>) {
            // isNew is passed on because a part can be an object itself: the empty Scope of a new
            // value must get all pairs.
            std::apply([&](auto&... parts) { (CopyContents(target.*parts.Member, source.*parts.Member, isNew), ...); }, T::Parts);
        } else if constexpr (requires { target.Value; }) {
            target.Value = source.Value;
            if constexpr (requires { target.NumberType; }) target.NumberType = source.NumberType;
        }
    });
}

// Starts from a default-constructed value of the same class, so each kind needs such a
// constructor. Size and Source are not copied and stay 0.
std::unique_ptr<TVkJSONValue> CopyOf(const TVkJSONValue& value) {
    auto copy = VisitValue(value, []<class T>(const T&) -> std::unique_ptr<TVkJSONValue> { return std::make_unique<T>(); });
    CopyContents(*copy, value, true);
    return copy;
}

}  // namespace

std::string_view GetTokenString(TVkJSONTag tag) { return tagNames[static_cast<std::size_t>(tag)]; }

// Created on first use, so a value without a path or context of its own costs one null pointer.
TVkJSONValue::Own& TVkJSONValue::GetOwn() {
    if (!own_) own_ = std::make_unique<Own>();
    return *own_;
}

// Needed again whenever a child changes its container or its index.
void TVkJSONValue::Adopt(TVkJSONValue& child, std::size_t place) const {
    child.parent_ = this;
    child.place_ = static_cast<std::uint32_t>(place);
}

// Climbs to the root and appends one key per level on the way back. Nothing is stored, so a
// renamed or moved member shows its new path at once. A path of its own counts only for a value
// without a parent.
std::string TVkJSONValue::Path() const {
    if (parent_) return JoinPath(parent_->Path(), KeyOfPlace(*parent_, place_));
    return own_ ? own_->Path : "";
}

void TVkJSONValue::SetPath(std::string path) {
    // Inside a tree the path follows from the place, and a given one is ignored. An unchanged path
    // creates no Own.
    if (!parent_ && path != Path()) GetOwn().Path = std::move(path);
}

void* TVkJSONValue::ObjectContext() const {
    // The nearest context on the way up wins; a null one counts as none.
    if (own_ && own_->ObjectContext) return own_->ObjectContext;
    return parent_ ? parent_->ObjectContext() : nullptr;
}

void TVkJSONValue::SetObjectContext(void* context) {
    if (context != ObjectContext()) GetOwn().ObjectContext = context;
}

// Points into the value itself, so it must not be used after the value is gone.
const std::string* TVkJSONValue::Text() const {
    return VisitValue(*this, []<class T>(const T& exact) -> const std::string* {
        if constexpr (HoldsText<T>) return &exact.Value;
        return nullptr;
    });
}

std::string TVkJSONValue::AsString() const {
    const std::string* text = Text();
    return text ? *text : TJSONSerializer::ToText(*this);
}

std::unique_ptr<TVkJSONValue> TVkJSONValue::Clone(void* objectContext) const {
    auto copy = CopyOf(*this);
    // The copy is a root, so the path is stored in it: what was a.b.c in the original is a.b.c in
    // a clone of a.b too. The context is the one passed in, not that of the original.
    copy->SetPath(Path());
    copy->SetObjectContext(objectContext);
    return copy;
}

void TVkJSONValue::Assign(const TVkJSONValue& source) {
    CopyContents(*this, source, false);
    // Has an effect only on a root. For the members that CopyContents assigns in turn, SetPath
    // does nothing.
    SetPath(source.Path());
}

bool TVkJSONValue::IsEqual(const TVkJSONValue& other) const {
    if (Tag != other.Tag) return false;
    return VisitValue(*this, [&]<class T>(const T& exact) {
        [[maybe_unused]] const auto& same = static_cast<const T&>(other);
        if constexpr (std::is_same_v<T, TVkJSONObject>) {
            // Letter case counts here, unlike in FindPair. {"a":1} equals {"a":2}, but not
            // {"A":1}.
            return std::ranges::equal(exact.Pairs(), same.Pairs(),
                                      [](auto& a, auto& b) { return a.Name == b.Name && a.Value->IsEqual(*b.Value); });
        } else if constexpr (std::is_same_v<T, TVkJSONArray>) {
            return std::ranges::equal(exact.Elements(), same.Elements(), [](auto& a, auto& b) { return a->IsEqual(*b); });
        } else {
            return true;
        }
    });
}

JsonMember::JsonMember(std::unique_ptr<TVkJSONValue> value) : value_(std::move(value)) {
    if (!value_) throw JSONException("Invalid value");
}

JsonMember& JsonMember::operator=(std::unique_ptr<TVkJSONValue> value) {
    if (!value) throw JSONException("Invalid value");
    // The new value inherits the link to the parent before the old one is destroyed. As null is
    // refused first, a failed assignment leaves the member as it was.
    value->parent_ = value_->parent_;
    value->place_ = value_->place_;
    value_ = std::move(value);
    return *this;
}

TVkJSONPair& TVkJSONObject::AddPair(std::string name, std::unique_ptr<TVkJSONValue> value) {
    // A null value throws in JsonMember before the list changes. Each pair is allocated by itself,
    // so references to it survive the growth of the vector.
    pairs_.push_back(std::make_unique<TVkJSONPair>(TVkJSONPair{std::move(name), std::move(value), {}}));
    Adopt(*pairs_.back()->Value, pairs_.size() - 1);
    return *pairs_.back();
}

const TVkJSONPair* TVkJSONObject::FindPair(std::string_view name) const {
    const auto pair = std::ranges::find_if(pairs_, [&](const auto& each) { return EqualsNoCase(each->Name, name); });
    return pair == pairs_.end() ? nullptr : pair->get();
}

void TVkJSONObject::RemovePair(const TVkJSONPair& pair) {
    // Compared by address, since names may repeat.
    const auto found = std::ranges::find(pairs_, &pair, [](const auto& each) { return each.get(); });
    if (found == pairs_.end()) return;
    // The pairs behind the gap move up by one and need their new place: after the second of three
    // is removed, the third goes from 2 to 1. With the old place, KeyOfPlace would read past the
    // end.
    for (auto next = pairs_.erase(found); next != pairs_.end(); ++next) Adopt(*(*next)->Value, next - pairs_.begin());
}

void TVkJSONObject::Take(TVkJSONObject& other) {
    pairs_ = std::move(other.pairs_);
    // The indexes are unchanged, but the parent links still lead to the other object. The pairs
    // this object had before are destroyed.
    for (std::size_t i = 0; i < pairs_.size(); ++i) Adopt(*pairs_[i]->Value, i);
    Source = other.Source;
}

// The search starts from the object's own path, so whole paths are matched from the root, even
// when the object lies deeper.
const TVkJSONValue* TVkJSONObject::FindValueByPath(std::string_view text) const { return FindInside(*this, Path(), text); }

std::size_t TVkJSONArray::AddElement(std::unique_ptr<TVkJSONValue> value) {
    if (!value) throw JSONException("Invalid value");
    Adopt(*value, elements_.size());
    elements_.push_back(std::move(value));
    return elements_.size() - 1;
}

void TVkJSONArray::RemoveElement(const TVkJSONValue& value) {
    const auto found = std::ranges::find(elements_, &value, [](const auto& each) { return each.get(); });
    if (found == elements_.end()) return;
    // As with pairs, later elements get their new index, which is also their key in paths.
    for (auto next = elements_.erase(found); next != elements_.end(); ++next) Adopt(**next, next - elements_.begin());
}
