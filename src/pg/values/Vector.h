#pragma once

#include "data/Vector.h"

// The values of the pgvector extension.
using TPgBaseVector = TVkVector;

class TPgVector final : public TPgBaseVector {
public:
    TPgVector() : TPgBaseVector(dtVectorFloat32) {}
    int GetScale() const override { return 5; }
    int GetMaxDimension() const override { return 2000; }
};

class TPgHalfVector final : public TPgBaseVector {
public:
    TPgHalfVector() : TPgBaseVector(dtVectorFloat16) {}
    int GetScale() const override { return 2; }
    int GetMaxDimension() const override { return 4000; }
};

class TPgSparseVector final : public TPgBaseVector {
public:
    TPgSparseVector() : TPgBaseVector(dtSparseVectorFloat32) {}
    int GetScale() const override { return 5; }
    int GetMaxDimension() const override { return 1000; }
};
