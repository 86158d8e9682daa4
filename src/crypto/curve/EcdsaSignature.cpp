#include "crypto/curve/EcdsaSignature.h"

#include "crypto/Der.h"
#include "crypto/QsError.h"

namespace {

TBigInteger TakeSshNumber(std::span<const std::byte>& data) {
    const auto take = [&data](std::size_t size) {
        if (size > data.size()) throw EQsError(TQsErrorCode::seUnexpectedEOP);
        const auto taken = data.first(size);
        data = data.subspan(size);
        return taken;
    };
    return DecodeSignedNumber(take(LoadBE<std::uint32_t>(take(4).data())));
}

}  // namespace

TBigInteger NumberOfHash(std::span<const std::byte> hash, std::size_t orderBits) {
    const std::size_t bits = 8 * hash.size();
    return TBigInteger(hash) >> (bits > orderBits ? bits - orderBits : 0);
}

Bytes EncodeEcdsaSignature(const TEcdsaSignature& signature, TQsSignatureForm form) {
    if (form == TQsSignatureForm::Der) return Der(DerTag::Sequence, {DerInteger(signature.R), DerInteger(signature.S)});
    Bytes numbers;
    for (const TBigInteger* number : {&signature.R, &signature.S}) {
        const Bytes bytes = EncodeSignedNumber(*number);
        numbers.resize(numbers.size() + 4);
        StoreBE<std::uint32_t>(numbers.data() + numbers.size() - 4, static_cast<std::uint32_t>(bytes.size()));
        numbers.insert(numbers.end(), bytes.begin(), bytes.end());
    }
    return numbers;
}

TEcdsaSignature DecodeEcdsaSignature(std::span<const std::byte> signature, TQsSignatureForm form) {
    TEcdsaSignature result;
    if (form == TQsSignatureForm::Der) {
        DerReader whole(signature);
        DerReader numbers = whole.Enter();
        result.R = numbers.ReadInteger();
        result.S = numbers.ReadInteger();
        numbers.Finish();
        whole.Finish();
    } else {
        result.R = TakeSshNumber(signature);
        result.S = TakeSshNumber(signature);
        if (!signature.empty()) throw EQsError(TQsErrorCode::seWrongDataFormat);
    }
    return result;
}
