#pragma once

#include "data/Vector.h"

// The values of the pgvector extension. A new one is null, or has that many elements of 0.
using TPgBaseVector = TVkVector;

class TPgVector final : public TPgBaseVector {
public:
    explicit TPgVector(int dimension = 0) : TPgBaseVector(dtVectorFloat32) {
        if (dimension != 0) SetDimension(dimension);
    }
    int GetScale() const override { return 5; }
    int GetMaxDimension() const override { return 2000; }
};

class TPgHalfVector final : public TPgBaseVector {
public:
    explicit TPgHalfVector(int dimension = 0) : TPgBaseVector(dtVectorFloat16) {
        if (dimension != 0) SetDimension(dimension);
    }
    int GetScale() const override { return 2; }
    int GetMaxDimension() const override { return 4000; }
};

class TPgSparseVector final : public TPgBaseVector {
public:
    explicit TPgSparseVector(int dimension = 0) : TPgBaseVector(dtSparseVectorFloat32) {
        if (dimension != 0) SetDimension(dimension);
    }
    int GetScale() const override { return 5; }
    int GetMaxDimension() const override { return 1000; }
};
