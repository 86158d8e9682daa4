#pragma once

#include <compare>
#include <optional>
#include <string>
#include <string_view>

#include "runtime/Ref.h"

// A value object that knows its own text form and whether it holds a value at all. It is null until it is set. Members that are
// given one by one make it a value unless all of them are 0: then SetIsNull(false) says that it is one.
class TVkSharedObject : public TSharedObject {
public:
    bool GetIsNull() const override { return isNull_ && IsZero(); }
    virtual void SetIsNull(bool value) {
        if (value) Clear();
        isNull_ = value;
    }

    virtual std::string GetAsString() const = 0;  // for people: floats may be rounded
    virtual void SetAsString(std::string_view text) = 0;
    virtual std::string GetServerText() const { return GetAsString(); }  // what the server reads back as the same value
    std::optional<std::string> FindText() const final { return GetIsNull() ? "" : GetServerText(); }

    // For classes whose values and texts have different orders: compares with the value of a text. Nothing when it has none.
    virtual std::optional<std::partial_ordering> CompareWith(std::string_view) const { return std::nullopt; }

protected:
    // For classes with such members.
    virtual bool IsZero() const { return true; }
    virtual void Clear() {}

private:
    bool isNull_ = true;
};
