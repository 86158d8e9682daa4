/*
 * Turns an ECDSA signature into bytes and back, in DER or SSH form, and takes from a hash the
 * number that such a signature is made for.
 */
#include "crypto/curve/EcdsaSignature.h"

#include "crypto/Der.h"
#include "crypto/QsError.h"
#include "crypto/SshData.h"

TBigInteger NumberOfHash(std::span<const std::byte> hash, std::size_t orderBits) {
    const std::size_t bits = 8 * hash.size();
    // The shift drops trailing bits only: 64 bytes with a 256-bit order shift by 512 - 256 = 256,
    // while 32 bytes with a 521-bit order stay whole. The result is cut by length, not reduced, so
    // it can still reach the order.
    return TBigInteger(hash) >> (bits > orderBits ? bits - orderBits : 0);
}

Bytes EncodeEcdsaSignature(const TEcdsaSignature& signature, TQsSignatureForm form) {
    if (form == TQsSignatureForm::Der) return Der(DerTag::Sequence, {DerInteger(signature.R), DerInteger(signature.S)});
    TSSHDataStream numbers;
    numbers.WriteString(EncodeSignedNumber(signature.R)).WriteString(EncodeSignedNumber(signature.S));
    return numbers.ToBytes();
}

TEcdsaSignature DecodeEcdsaSignature(std::span<const std::byte> signature, TQsSignatureForm form) {
    TEcdsaSignature result;
    if (form == TQsSignatureForm::Der) {
        DerReader numbers = DerReader::EnterWhole(signature);
        result.R = numbers.ReadInteger();
        result.S = numbers.ReadInteger();
        numbers.Finish();
    } else {
        TSSHDataReader numbers(signature);
        result.R = DecodeSignedNumber(numbers.ReadString());
        result.S = DecodeSignedNumber(numbers.ReadString());
        // Bytes behind the second number are an error, so a signature with something appended is
        // not accepted.
        if (numbers.GetRest() > 0) throw EQsError(TQsErrorCode::seWrongDataFormat);
    }
    return result;
}
