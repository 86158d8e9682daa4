#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "data/DataTypes.h"
#include "data/SharedObject.h"
#include "runtime/Bytes.h"

// What a vector is made of.
inline constexpr TDataType dtVectorFloat16{43};
inline constexpr TDataType dtVectorFloat32{44};
inline constexpr TDataType dtVectorFloat64{45};
inline constexpr TDataType dtVectorInt8{46};
inline constexpr TDataType dtVectorUInt8{47};
inline constexpr TDataType dtVectorBit{48};
inline constexpr TDataType dtSparseVectorFloat16{50};
inline constexpr TDataType dtSparseVectorFloat32{51};
inline constexpr TDataType dtSparseVectorFloat64{52};
inline constexpr TDataType dtSparseVectorInt8{53};
inline constexpr TDataType dtSparseVectorUInt8{54};

// A list of numbers of one type; other numbers are rounded to it, or refused. The first has the index 1.
// A sparse vector stores only some of its elements, and the others are 0. Bits come by eights.
class TVkVector : public TVkSharedObject {
public:
    struct Item {
        std::uint32_t Index;
        double Value;
        bool operator==(const Item&) const = default;
    };

    explicit TVkVector(TDataType elementType, int dimension = 0);  // null, or all zeros

    void SetIsNull(bool value) override;  // removes all elements in any case

    TDataType GetElementType() const { return elementType_; }
    bool IsSparse() const { return elementType_ > dtVectorBit; }
    int GetDimension() const { return dimension_; }
    // New elements are 0; a sparse vector loses those it had. With the dimension 0 it grows with the elements that are set.
    void SetDimension(int dimension);

    double GetElement(int index) const;
    void SetElement(int index, double value);
    const std::vector<Item>& GetIndexedValues() const { return items_; }  // those that are stored, in order
    void SetIndexedValues(std::span<const Item> items);                   // of a sparse vector

    void Assign(const TVkVector& source);  // of the same element type

    // The stored elements as they lie in memory: IEEE floats, bytes, or bits with the first one lowest. Of a sparse vector, those
    // that it has get new values.
    Bytes GetBuffer() const;
    void SetBuffer(std::span<const std::byte> bytes);

    // All elements, for vectors that hold them in this type, or in a smaller one. Half-precision floats are bit patterns here.
    // Writing sets the dimension, and is not for sparse vectors.
    std::vector<std::uint16_t> GetAsHalfArray() const;
    std::vector<float> GetAsFloatArray() const;
    std::vector<double> GetAsDoubleArray() const;
    std::vector<std::int8_t> GetAsShortIntArray() const;
    std::vector<std::uint8_t> GetAsByteArray() const;
    std::vector<bool> GetAsBitArray() const;
    void SetAsHalfArray(std::span<const std::uint16_t> values);
    void SetAsFloatArray(std::span<const float> values);
    void SetAsDoubleArray(std::span<const double> values);
    void SetAsShortIntArray(std::span<const std::int8_t> values);
    void SetAsByteArray(std::span<const std::uint8_t> values);
    void SetAsBitArray(const std::vector<bool>& values);

    // [1.5,2], or {1:1.5,3:2}/5 for a sparse vector, with GetScale() decimals for each element. [] is null.
    std::string GetAsString() const override { return ToText(GetScale()); }
    void SetAsString(std::string_view text) override;
    std::string GetServerText() const override { return ToText(AllDecimals); }
    // SetAsString without GetMaxDimension: the server stores larger vectors than it can index.
    void ReadText(std::string_view text);

    virtual int GetScale() const { return 0; }
    virtual int GetMaxDimension() const { return 65535; }  // that SetAsString takes

private:
    static constexpr int AllDecimals = -1;  // those it takes to read back equal

    // The array takes elements from the one type to the other.
    template <class T> std::vector<T> GetArray(TDataType smallest, TDataType largest) const;
    template <class Values> void SetArray(const Values& values, TDataType smallest, TDataType largest);
    void CheckHolds(TDataType smallest, TDataType largest) const;
    std::string ToText(int scale) const;
    void SetCount(std::size_t count);
    void SortItems();
    void CheckIndex(int index) const;
    void CheckDimension(int dimension) const;

    const TDataType elementType_;
    int dimension_ = 0;
    std::vector<Item> items_;
};

// The vector with more stored elements is greater; then the first element that differs decides, of bits the first
// byte. Both are of one element type.
int Compare(const TVkVector& a, const TVkVector& b);

// The nearest IEEE half-precision number; beyond its range an infinity.
double RoundToHalf(float single);
