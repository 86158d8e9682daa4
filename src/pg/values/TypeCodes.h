#pragma once

#include <cstdint>
#include <string_view>

#include "data/convert/DBTypeInfos.h"
#include "pg/values/StorageTypes.h"

// The server's built-in types that the driver knows by their fixed OIDs. Values of any other type arrive as texts.
//
// To give one more type a Python class of its own, add
//
//   1. below its OID and a PgDatabaseType with a free number, the type_code of programs. In TypeCodes.cpp a row in BuiltInTypes
//      with both, in the order of the OIDs, and one in DatabaseTypes with its name
//   2. in StorageTypes.h a storage type with a free number below 256, and its family: Shape if its cells keep the server's bytes
//   3. in this folder a class for its values, a TPgWireValue, and in pg/format/ValueObject.cpp a case in NewValueObject, which
//      the compiler does not miss. If C++ programs may pass such objects, also in FindObjectType
//   4. in pg/format/Decoders.cpp its decoders
//   5. in python/types the Python class, derived from SpecificType (DbTypes.h), and a row in ValueTypes.cpp, whose ToVariant
//      gives the text that is sent
//
// After 2 the compiler asks for 4 and 5. A type that fits a storage type that is there, say an integer, needs only 1 and 4.
enum PgTypeOid : std::uint32_t {
    oidBool = 16,
    oidBytea = 17,
    oidChar = 18,  // the one-byte "char"
    oidName = 19,
    oidInt8 = 20,
    oidInt2 = 21,
    oidInt4 = 23,
    oidText = 25,
    oidOid = 26,
    oidJson = 114,
    oidXml = 142,
    oidPoint = 600,
    oidLSeg = 601,
    oidPath = 602,
    oidBox = 603,
    oidPolygon = 604,
    oidLine = 628,
    oidCidr = 650,
    oidFloat4 = 700,
    oidFloat8 = 701,
    oidUnknown = 705,
    oidCircle = 718,
    oidMoney = 790,
    oidBpChar = 1042,
    oidVarChar = 1043,
    oidDate = 1082,
    oidTime = 1083,
    oidTimeStamp = 1114,
    oidTimeStampTZ = 1184,
    oidInterval = 1186,
    oidTimeTZ = 1266,
    oidBit = 1560,
    oidVarBit = 1562,
    oidNumeric = 1700,
    oidRefCursor = 1790,
    oidVoid = 2278,
    oidUuid = 2950,
    oidJsonb = 3802,
};

// The types as mapping rules and the `type_code` of a description name them.
enum PgDatabaseType : std::uint16_t {
    dbNone = 0,  // any other one
    dbBigInt = 501,
    dbBigSerial = 502,
    dbBoolean = 505,
    dbBytea = 506,
    dbCharacter = 507,
    dbCharacterVarying = 508,
    dbDate = 509,
    dbDoublePrecision = 510,
    dbInteger = 511,
    dbMoney = 512,
    dbNumeric = 513,
    dbReal = 514,
    dbSmallInt = 515,
    dbSerial = 516,
    dbText = 517,
    dbTime = 518,
    dbTimeTZ = 519,
    dbTimeStamp = 520,
    dbTimeStampTZ = 521,
    dbUuid = 523,
    dbBit = 551,
    dbVarBit = 552,
    dbBox = 553,
    dbCidr = 554,
    dbCircle = 555,
    dbInterval = 557,
    dbLine = 558,
    dbLSeg = 559,
    dbPath = 561,
    dbPoint = 562,
    dbPolygon = 563,
    dbJsonb = 568,
    dbVector = 569,
    dbHalfVec = 570,
    dbSparseVec = 571,
};

// An OID as catalog queries return it; 0 for any other text.
std::uint32_t ToOid(std::string_view text);

// What the driver knows of a built-in type without asking the server. Any other type has the defaults.
struct PgBuiltInType {
    enum ValueKind : std::uint8_t { OtherKind, Text, Integer, Fraction, Moment };
    // Which values travel to the server in the binary format, bytes aside.
    enum BinaryUse : std::uint8_t { NeverBinary, BinaryObjects, BinaryUnlessText, AlwaysBinary };

    std::uint32_t Oid;
    std::uint32_t ArrayOid = 0;
    TDataType DataType = dtUnknown;  // the type's own code
    PgDatabaseType DatabaseType = dbNone;
    ValueKind Kind = OtherKind;
    BinaryUse Binary = NeverBinary;
};
const PgBuiltInType* FindBuiltInType(std::uint32_t oid);  // nullptr for any other OID
std::uint32_t FindElementType(std::uint32_t arrayOid);    // 0 for any other type than an array of a type with a row here

// The column types that mapping rules may name, with the names that descriptions show.
extern const TDBTypeInfos PgDBTypeInfos;

// The OID that a value of a storage type is declared as.
std::uint32_t GetTypeOid(TDataType type, std::uint16_t subType);
// Whether an output parameter of one storage type can take a field of the other.
bool IsCompatibleDataType(TDataType parameter, TDataType field);
