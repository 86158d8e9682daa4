#pragma once

#include <compare>
#include <optional>
#include <string>
#include <string_view>

#include "runtime/Ref.h"

// A number in a value object. Giving it a value, 0 too, makes the object one.
template <class T> class Member {
public:
    Member() = default;
    explicit Member(T value) : value_(value), isGiven_(true) {}

    operator T() const { return value_; }
    Member& operator=(T value) { return *this = Member(value); }
    Member& operator+=(T change) { return *this = value_ + change; }
    Member& operator-=(T change) { return *this = value_ - change; }
    Member& operator++() { return *this += 1; }

    bool IsGiven() const { return isGiven_; }
    void SetIsGiven(bool value) { isGiven_ = value; }

private:
    T value_ = 0;
    bool isGiven_ = false;
};
template <class... T> bool IsAnyGiven(const Member<T>&... members) { return (members.IsGiven() || ...); }
template <class... T> void SetAllGiven(bool value, Member<T>&... members) { (members.SetIsGiven(value), ...); }

// A value object that knows its own text form and whether it holds a value at all. It is null until it is set.
class TVkSharedObject : public TSharedObject {
public:
    bool GetIsNull() const override { return isNull_; }
    virtual void SetIsNull(bool value) { isNull_ = value; }

    virtual std::string GetAsString() const = 0;  // for people: floats may be rounded
    virtual void SetAsString(std::string_view text) = 0;
    virtual std::string GetServerText() const { return GetAsString(); }  // what the server reads back as the same value

    // For classes whose values and texts have different orders: compares with the value of a text. Nothing when it has none.
    virtual std::optional<std::partial_ordering> CompareWith(std::string_view) const { return std::nullopt; }

private:
    bool isNull_ = true;
};
