#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "pg/values/SharedObject.h"

// The values of the pgvector extension. They hold what the server's type can hold: every element is rounded to its precision.
// An element has an index, from 1 on.
class TPgBaseVector : public TVkSharedObject {
public:
    struct Item {
        std::uint32_t Index;
        double Value;
        bool operator==(const Item&) const = default;
    };

    int GetDimension() const { return dimension_; }
    const std::vector<Item>& GetIndexedValues() const { return items_; }  // those that are stored, in order

    virtual int GetScale() const = 0;         // decimals of the text form
    virtual int GetMaxDimension() const = 0;  // that SetAsString takes

    std::string GetAsString() const override;
    void SetAsString(std::string_view text) override;
    // The same text from the server, which stores larger vectors than it can index. [] is null.
    virtual void ReadText(std::string_view text);

protected:
    virtual double RoundElement(double value) const { return static_cast<float>(value); }

    int dimension_ = 0;
    std::vector<Item> items_;
};

class TPgVector final : public TPgBaseVector {
public:
    int GetScale() const override { return 5; }
    int GetMaxDimension() const override { return 2000; }
};

class TPgHalfVector final : public TPgBaseVector {
public:
    int GetScale() const override { return 2; }
    int GetMaxDimension() const override { return 4000; }

protected:
    double RoundElement(double value) const override;
};

// {1:1.5,3:2}/5: only some elements are stored.
class TPgSparseVector final : public TPgBaseVector {
public:
    int GetScale() const override { return 5; }
    int GetMaxDimension() const override { return 1000; }

    std::string GetAsString() const override;
    void ReadText(std::string_view text) override;
};

// The nearest IEEE half-precision number; beyond its range an infinity.
double RoundToHalf(double value);
