#pragma once

#include "runtime/Ref.h"
#include "runtime/Variant.h"

// The value of a dtVariant field. Records share it, so it never changes.
class TVariantObject final : public TSharedObject {
public:
    explicit TVariantObject(Variant value) : Value(std::move(value)) {}

    const Variant Value;
};
