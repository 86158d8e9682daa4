#include "pg/DataTypeMap.h"

namespace {

constexpr bool WithLength = true;
constexpr bool WithScale = true;

constexpr TDBTypeInfo types[] = {
    {507, "Character", WithLength},
    {508, "Character Varying", WithLength},
    {515, "Smallint"},
    {511, "Integer"},
    {501, "BigInt"},
    {516, "Serial"},
    {502, "BigSerial"},
    {510, "Double Precision"},
    {514, "Real"},
    {512, "Money"},
    {513, "Numeric", WithLength, WithScale},
    {509, "Date"},
    {518, "Time"},
    {519, "Time With Time Zone"},
    {520, "TimeStamp"},
    {521, "TimeStamp With Time Zone"},
    {506, "Bytea"},
    {517, "Text"},
    {523, "UUID"},
    {562, "point"},
    {558, "line"},
    {559, "lseg"},
    {553, "box"},
    {555, "circle"},
    {561, "path"},
    {563, "polygon"},
    {569, "vector"},
    {570, "halfvec"},
    {571, "sparsevec"},
};

}  // namespace

constinit const TDBTypeInfos PgDBTypeInfos{types};
