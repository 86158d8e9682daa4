/*
 * Vectors of several element types, dense and sparse, are filled from text, raw bytes, typed
 * arrays or single elements and read back in another form. Element indexes count from 1, and a
 * vector without a dimension is null. Dense vectors keep each element, sparse ones keep index and
 * value pairs along with a dimension. The rounding to half precision is checked on its own against
 * values computed from the bit layout.
 */
#include "data/Vector.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "runtime/Error.h"
#include "unit/runtime/ErrorOf.h"

namespace {

// The values of all half-precision numbers, counted up from zero.
TEST(Vector, HalfPrecision) {
    float before = 0;
    // 0x7C00 is the pattern of infinity, so the loop ends at the largest finite number, 65504.
    for (int bits = 1; bits < 0x7C00; ++bits) {
        const int exponent = bits >> 10, fraction = bits & 0x3FF;
        // Exponent 0 marks subnormal numbers, which lack the implicit 1024 but share the scale of
        // exponent 1. For example, bits 1 give 1 * 2^-24, and bits 0x3C00 have exponent 15 and
        // fraction 0, giving 1024 * 2^-10 = 1.
        const float value =
            std::ldexp(static_cast<float>(exponent == 0 ? fraction : 1024 + fraction), std::max(exponent, 1) - 25);
        ASSERT_EQ(RoundToHalf(value), value);
        ASSERT_EQ(RoundToHalf(-value), -value);
        // The middle of two neighbours fits a float exactly. It has to round up to the larger one
        // each time, where rounding ties to even would pick the smaller one for every other pair.
        // The next float below the middle has to round down.
        const float middle = (before + value) / 2;
        ASSERT_EQ(RoundToHalf(middle), value);
        ASSERT_EQ(RoundToHalf(std::nextafter(middle, 0.0F)), before);
        before = value;
    }
    EXPECT_EQ(before, 65504);
    // 65520 lies halfway between 65504 and 65536, the next step that the format can't hold, so it
    // is the first value to become infinite.
    EXPECT_EQ(RoundToHalf(65520), HUGE_VAL);
    EXPECT_EQ(RoundToHalf(-1e9F), -HUGE_VAL);
    EXPECT_TRUE(std::isnan(RoundToHalf(std::numeric_limits<float>::quiet_NaN())));
}

TEST(Vector, Texts) {
    struct Case {
        TDataType Type;
        std::string_view Text, Back;
    };
    // Text around the brackets and spaces inside them are dropped. Sparse items come back sorted
    // by index, and of two items with the same index the last one wins, so 3:1 gives way to 3:4.
    // "{}/5" is not null, since it still has a dimension.
    for (const auto& [type, text, back] : {
             Case{dtVectorFloat32, "x[1, 2.5 ,1e-07]y", "[1,2.5,1E-7]"},
             Case{dtVectorFloat32, "[0.1]", "[0.1]"},
             Case{dtVectorFloat64, "[0.1,0.30000000000000004]", "[0.1,0.30000000000000004]"},
             Case{dtVectorInt8, "[-128,127]", "[-128,127]"},
             Case{dtVectorUInt8, "[0,255]", "[0,255]"},
             Case{dtVectorBit, "[0,1,0,0,1,0,0,0]", "[0,1,0,0,1,0,0,0]"},
             Case{dtVectorFloat32, "[ ]", "[]"},
             Case{dtSparseVectorFloat32, "{3:1,1:2,3:4}/5", "{1:2,3:4}/5"},
             Case{dtSparseVectorFloat32, "{}/5", "{}/5"},
         }) {
        TVkVector vector(type);
        vector.SetAsString(text);
        EXPECT_EQ(vector.GetServerText(), back);
        EXPECT_EQ(vector.GetIsNull(), back == "[]");
    }
}

TEST(Vector, Elements) {
    TVkVector dense(dtVectorFloat32), sparse(dtSparseVectorFloat32);
    dense.SetDimension(3);
    EXPECT_FALSE(dense.GetIsNull());
    dense.SetElement(2, 0.1);
    // The value is passed as a double but stored as a float, so it equals 0.1F and not 0.1.
    EXPECT_EQ(dense.GetElement(2), 0.1F);
    EXPECT_EQ(dense.GetServerText(), "[0,0.1,0]");

    sparse.SetDimension(9);
    // The order of the calls doesn't matter, as items are kept sorted by index.
    for (const int index : {7, 2, 5}) sparse.SetElement(index, index);
    EXPECT_EQ(sparse.GetServerText(), "{2:2,5:5,7:7}/9");
    EXPECT_EQ(sparse.GetElement(3), 0);

    EXPECT_EQ(ErrorOf([&] { dense.GetElement(0); }), "Index out of range. The value must be in range 1 - 3.");
    EXPECT_EQ(ErrorOf([&] { dense.SetElement(4, 1); }), "Index out of range. The value must be in range 1 - 3.");
    EXPECT_EQ(ErrorOf([&] { dense.SetDimension(65536); }), "Invalid vector dimensions. The value must be in range 0 - 65535.");
    EXPECT_EQ(ErrorOf([] { TVkVector{TDataType{42}}; }), "Unsupported vector type");
    EXPECT_EQ(ErrorOf([] { TVkVector(dtVectorBit, 12); }), "Dimension mismatch. The value must be a multiple of 8.");

    // Setting null to false empties the vector as well. For the dense one the dimension of 3
    // outlives this, as the element set afterwards shows.
    for (auto* vector : {&dense, &sparse}) {
        vector->SetIsNull(false);
        EXPECT_TRUE(vector->GetIsNull());
        EXPECT_TRUE(vector->GetIndexedValues().empty());
    }
    dense.SetElement(2, 1);
    EXPECT_EQ(dense.GetServerText(), "[0,1,0]");  // the dimension stays
}

TEST(Vector, InMemory) {
    struct Case {
        TDataType Type;
        std::string_view Text, Bytes;
    };
    for (const auto& [type, text, bytes] : {
             // Elements are laid out in little-endian order: 1 as a half is 0x3C00 and gives the
             // bytes 00 3c. Bit vectors pack eight elements into a byte.
             Case{dtVectorFloat16, "[1,-0.5,65504]", "003c00b8ff7b"},
             Case{dtVectorFloat32, "[1,-0.5]", "0000803f000000bf"},
             Case{dtVectorFloat64, "[1]", "000000000000f03f"},
             Case{dtVectorInt8, "[-1,127]", "ff7f"},
             Case{dtVectorUInt8, "[255,0]", "ff00"},
             Case{dtVectorBit, "[1,0,0,0,0,0,0,1]", "81"},
         }) {
        TVkVector vector(type), copy(type), other(type);
        vector.SetAsString(text);
        EXPECT_EQ(BytesToHex(vector.GetBuffer()), bytes);
        copy.SetBuffer(vector.GetBuffer());
        EXPECT_EQ(copy.GetServerText(), text);
        other.Assign(copy);
        EXPECT_EQ(other.GetServerText(), text);
    }
    TVkVector single(dtVectorFloat32), sparse(dtSparseVectorFloat32);
    // Six bytes are not a whole number of 4-byte floats.
    EXPECT_EQ(ErrorOf([&] { single.SetBuffer(Bytes(6)); }), "Invalid bytes number");
    EXPECT_EQ(ErrorOf([&] { single.Assign(sparse); }), "Invalid assign type");
}

TEST(Vector, Arrays) {
    TVkVector single(dtVectorFloat32), half(dtVectorFloat16), sparse(dtSparseVectorFloat32), bits(dtVectorBit),
        small(dtVectorInt8);
    single.SetAsDoubleArray(std::vector{1.5, 0.1});
    EXPECT_EQ(single.GetAsFloatArray(), (std::vector{1.5F, 0.1F}));
    EXPECT_EQ(single.GetDimension(), 2);
    // Half arrays hold raw bit patterns, not numbers: 0x3C00 is 1, and 1 is the smallest
    // subnormal, 2^-24.
    half.SetAsHalfArray(std::vector<std::uint16_t>{0x3C00, 1});
    EXPECT_EQ(half.GetAsDoubleArray(), (std::vector{1.0, 0x1p-24}));
    // The dimension follows from the highest index, 4, and the places without an item read as
    // zero.
    sparse.SetIndexedValues(std::vector<TVkVector::Item>{{4, 2}, {2, 1}});
    EXPECT_EQ(sparse.GetAsFloatArray(), (std::vector{0.0F, 1.0F, 0.0F, 2.0F}));
    bits.SetAsBitArray(std::vector<bool>(16, true));
    EXPECT_EQ(BytesToHex(bits.GetBuffer()), "ffff");
    small.SetAsShortIntArray(std::vector<std::int8_t>{-3});
    EXPECT_EQ(small.GetAsShortIntArray(), std::vector<std::int8_t>{-3});

    EXPECT_EQ(ErrorOf([&] { single.GetAsByteArray(); }), "Cannot access a Float32 vector as desired type");
    // A sparse vector can be read as a dense array, as above, but not set from one.
    EXPECT_EQ(ErrorOf([&] { sparse.SetAsFloatArray({}); }),
              "Cannot access a sparse vector as a consistent array. Use AsSparseArray instead.");
    EXPECT_EQ(ErrorOf([&] { single.SetIndexedValues({}); }),
              "Cannot access a consistent vector as a sparse array. Use appropriate AsArray instead.");
}

TEST(Vector, Grows) {
    TVkVector dense(dtVectorFloat32), sparse(dtSparseVectorFloat32);
    // Without a dimension, reading past the end gives 0 instead of an error and leaves the vector
    // null.
    EXPECT_EQ(dense.GetElement(9), 0);
    EXPECT_TRUE(dense.GetIsNull());
    for (auto* vector : {&dense, &sparse}) {
        // With no dimension set beforehand, writing element 3 grows the vector to 3, and element 2
        // then fits in. The upper limit is 65535 here, not the current dimension.
        vector->SetElement(3, 1.5);
        vector->SetElement(2, 1);
        EXPECT_FALSE(vector->GetIsNull());
        EXPECT_EQ(ErrorOf([&] { vector->SetElement(65536, 1); }), "Index out of range. The value must be in range 1 - 65535.");
    }
    EXPECT_EQ(dense.GetServerText(), "[0,1,1.5]");
    EXPECT_EQ(sparse.GetServerText(), "{2:1,3:1.5}/3");
    // The large index would turn negative in a signed 32-bit integer, so it has to be rejected
    // before any such conversion.
    for (const std::uint32_t index : {0U, 4'000'000'000U}) {
        EXPECT_THROW(sparse.SetIndexedValues(std::vector<TVkVector::Item>{{index, 1}}), Exception) << index;
    }
}

TEST(Vector, Errors) {
    struct Case {
        TDataType Type;
        std::string_view Text;
    };
    // Apart from broken syntax, these cover values that the element type can't hold, such as 128
    // for Int8 or 0.5 for a whole number, and sparse texts whose dimension is missing or invalid
    // or whose index lies outside 1 to the dimension.
    for (const auto& [type, text] :
         {Case{dtVectorFloat32, "[1,2"}, Case{dtVectorFloat32, "1,2]"}, Case{dtVectorFloat32, "[1,,2]"},
          Case{dtVectorFloat32, "[a]"}, Case{dtVectorInt8, "[128]"}, Case{dtVectorInt8, "[0.5]"}, Case{dtVectorUInt8, "[-1]"},
          Case{dtVectorBit, "[2]"}, Case{dtSparseVectorFloat32, "{1:1}"}, Case{dtSparseVectorFloat32, "{1:1}/x"},
          Case{dtSparseVectorFloat32, "{1:1}/-1"}, Case{dtSparseVectorFloat32, "{-2:1}/5"},
          Case{dtSparseVectorFloat32, "{0:1}/5"}, Case{dtSparseVectorFloat32, "{6:1}/5"}, Case{dtSparseVectorFloat32, "{1}/5"}}) {
        EXPECT_THROW(TVkVector(type).SetAsString(text), Exception) << text;
    }
}

TEST(Vector, Compares) {
    const auto compare = [](std::string_view a, std::string_view b) {
        TVkVector left(dtVectorFloat32), right(dtVectorFloat32);
        left.SetAsString(a);
        right.SetAsString(b);
        return Compare(left, right);
    };
    // Floats near 2 are about 2.4e-7 apart, so 2.00000001 is stored as 2.
    EXPECT_EQ(compare("[1,2]", "[1,2.00000001]"), 0);
    EXPECT_EQ(compare("[1,2]", "[1,3]"), -1);
    // The dimension decides before the elements do: one element is less than two, even though 9 is
    // greater than 1.
    EXPECT_EQ(compare("[9]", "[1,1]"), -1);
    EXPECT_EQ(compare("[2,1]", "[1,2]"), 1);
    TVkVector one(dtVectorBit, 8), two(dtVectorBit, 8);
    one.SetElement(1, 1);
    two.SetElement(2, 1);
    // Going element by element would give 1, as the first elements are 1 and 0. Bit vectors are
    // expected to order the other way round here.
    EXPECT_EQ(Compare(one, two), -1);
    EXPECT_THROW(Compare(TVkVector(dtVectorFloat32), TVkVector(dtVectorInt8)), Exception);
}

}  // namespace
