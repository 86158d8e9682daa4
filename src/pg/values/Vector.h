#pragma once

#include "data/Vector.h"

using TPgBaseVector = TVkVector;

// The values of the pgvector extension. A new one is null, or has that many elements of 0.
template <TDataType ElementType, int Scale, int MaxDimension> class TPgVectorOf final : public TPgBaseVector {
public:
    explicit TPgVectorOf(int dimension = 0) : TPgBaseVector(ElementType) {
        if (dimension != 0) SetDimension(dimension);
    }
    int GetScale() const override { return Scale; }
    int GetMaxDimension() const override { return MaxDimension; }
};

using TPgVector = TPgVectorOf<dtVectorFloat32, 5, 2000>;
using TPgHalfVector = TPgVectorOf<dtVectorFloat16, 2, 4000>;
using TPgSparseVector = TPgVectorOf<dtSparseVectorFloat32, 5, 1000>;
