#include "json/Bson.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <istream>
#include <utility>

#include "json/JsonSerializer.h"
#include "json/JsonWriter.h"
#include "runtime/Number.h"

using enum TVkJSONTag;

namespace {

// The types of elements by their numbers. Symbols, 0x0E, are not supported.
constexpr std::array tagOfType = {jtObjectEnd, jtDouble,        jtString,   jtObject,    jtArray, jtBinary,    jtUndefined,
                                  jtObjectId,  jtBoolean,       jtDateTime, jtNull,      jtRegex, jtDBPointer, jtJavaCode,
                                  jtNone,      jtJavaScopeCode, jtInt32,    jtTimestamp, jtInt64, jtDecimal128};
constexpr std::uint8_t MinKeyType = 0xFF, MaxKeyType = 0x7F;

std::uint8_t TypeOfTag(TVkJSONTag tag) {
    if (tag == jtMinKey) return MinKeyType;
    if (tag == jtMaxKey) return MaxKeyType;
    const auto type = std::ranges::find(tagOfType, tag);
    if (type == tagOfType.end()) {
        throw Exception("Internal error in TJSONBinaryWriter.WriteTag.\r\nInvalid Value.Tag: " +
                        std::to_string(static_cast<int>(tag)));
    }
    return static_cast<std::uint8_t>(type - tagOfType.begin());
}

constexpr double MillisecondsOfDay = 86400000, DaysTo1970 = 25569;

// Before 1899-12-30 the fraction of a day count still counts forward.
DateTime FromUnixMilliseconds(std::int64_t milliseconds) {
    const double days = std::floor(static_cast<double>(milliseconds) / MillisecondsOfDay);
    const double rest = (static_cast<double>(milliseconds) - days * MillisecondsOfDay) / MillisecondsOfDay;
    return {days + DaysTo1970 < 0 ? days + DaysTo1970 - rest : days + DaysTo1970 + rest};
}

std::int64_t ToUnixMilliseconds(DateTime value) {
    const double days = std::trunc(value.Days);
    return RoundToInt64((days - DaysTo1970 + std::abs(value.Days - days)) * MillisecondsOfDay);
}

// BSON has no numbers in text.
std::unique_ptr<TVkJSONValue> ToBinaryNumber(const TVkJSONNumber& number) {
    if (number.NumberType == jtDouble) {
        if (const auto value = TryParseDouble(number.Value)) return std::make_unique<TVkJSONDouble>(*value);
    } else if (const auto value = TryParseInt64(number.Value)) {
        const bool isShort = number.NumberType == jtInt32 && std::in_range<std::int32_t>(*value);
        if (isShort) return std::make_unique<TVkJSONInt32>(static_cast<std::int32_t>(*value));
        return std::make_unique<TVkJSONInt64>(*value);
    }
    throw JSONException("BSON has no number for " + number.Value);
}

// Appends the binary form of each kind of value.
class BsonWriter {
public:
    explicit BsonWriter(ByteBuffer& to) : to_(to) {}

    void operator()(const TVkJSONObject& value) {
        WriteSized(value, [&] {
            for (const auto& pair : value.Pairs()) WriteElement(UnescapeJSONString(pair.Name), *pair.Value);
            WriteByte(0);
        });
    }
    void operator()(const TVkJSONArray& value) {
        WriteSized(value, [&] {
            std::size_t index = 0;
            for (const auto& element : value.Elements()) WriteElement(std::to_string(index++), *element);
            WriteByte(0);
        });
    }
    void operator()(const TVkJSONString& value) {
        to_.AppendLE<std::int32_t>(NarrowTo<std::int32_t>(value.Value.size() + 1));
        to_.Append(value.Value);
        WriteByte(0);
    }
    void operator()(const TVkJSONNumber& value) { VisitValue(*ToBinaryNumber(value), *this); }
    void operator()(const TVkJSONBoolean& value) { WriteByte(value.Value); }
    void operator()(const TVkJSONObjectId& value) { to_.Append(value.Value); }
    void operator()(const TVkJSONInt32& value) { to_.AppendLE<std::int32_t>(value.Value); }
    void operator()(const TVkJSONInt64& value) { to_.AppendLE<std::int64_t>(value.Value); }
    void operator()(const TVkJSONDouble& value) { to_.AppendLE<double>(value.Value); }
    void operator()(const TVkJSONDateTime& value) { to_.AppendLE<std::int64_t>(ToUnixMilliseconds(value.Value)); }
    void operator()(const TVkJSONDecimal128& value) {
        const auto decimal = StringToDecimal128(value.Value);
        if (!decimal) throw JSONException("Invalid Decimal128");
        to_.AppendLE<std::uint64_t>(decimal->Low);
        to_.AppendLE<std::uint64_t>(decimal->High);
    }
    void operator()(const TVkJSONJavaCode& value) { (*this)(value.Code); }
    void operator()(const TVkJSONJavaScopeCode& value) {
        WriteSized(value, [&] {
            (*this)(value.Code);
            (*this)(value.Scope);
        });
    }
    void operator()(const TVkJSONRegex& value) {
        WriteName(value.Pattern.Value);
        WriteName(value.Options.Value);
    }
    void operator()(const TVkJSONTimestamp& value) {
        (*this)(value.Increment);
        (*this)(value.Time);
    }
    void operator()(const TVkJSONBinary& value) {
        to_.AppendLE<std::int32_t>(NarrowTo<std::int32_t>(value.Data.Value.size()));
        WriteByte(static_cast<std::uint8_t>(value.Subtype.Value));
        (*this)(value.Data);
    }
    void operator()(const TVkJSONBytes& value) { to_.Append(value.Value); }
    void operator()(const TVkJSONDBPointer& value) {
        (*this)(value.Ref);
        (*this)(value.Id);
    }
    template <TVkJSONTag Kind> void operator()(const JsonConstant<Kind>&) {}

private:
    void WriteByte(std::uint8_t byte) { to_.AppendLE<std::uint8_t>(byte); }

    void WriteName(std::string_view name) {
        if (name.find('\0') != name.npos) throw JSONException("A name or a regular expression cannot hold a zero byte in BSON");
        to_.Append(name);
        WriteByte(0);
    }

    void WriteElement(std::string_view name, const TVkJSONValue& value) {
        if (value.Tag == jtNumber) return WriteElement(name, *ToBinaryNumber(static_cast<const TVkJSONNumber&>(value)));
        WriteByte(TypeOfTag(value.Tag));
        WriteName(name);
        VisitValue(value, *this);
    }

    // Puts the length in front of what the function writes; it counts itself.
    template <class Write> void WriteSized(const TVkJSONValue& value, Write write) {
        depth_.Enter();
        const std::size_t start = to_.Size();
        to_.Extend(sizeof(std::int32_t));
        write();
        depth_.Leave();
        value.Size = NarrowTo<std::int32_t>(to_.Size() - start);
        StoreLE<std::int32_t>(to_.Data().data() + start, value.Size);
    }

    ByteBuffer& to_;
    JsonDepth depth_;
};

[[noreturn]] void RaiseTooShort() { throw JSONException("A length in the BSON document does not fit its data"); }

}  // namespace

Bytes TJSONSerializer::ToBinary(const TVkJSONValue& value) {
    if (value.Tag != jtObject && value.Tag != jtArray) throw JSONException("Invalid Object");
    ByteBuffer document;
    VisitValue(value, BsonWriter(document));
    return ToBytes(document.Data());
}

void TJSONSerializer::ToBinary(const TVkJSONValue& value, std::ostream& stream) {
    WriteToStream(stream, AsText(ToBinary(value)));
}

std::int32_t TJSONBinaryWriter::CalcSize(const TVkJSONValue& value) {
    ByteBuffer written;
    VisitValue(value, BsonWriter(written));
    return NarrowTo<std::int32_t>(written.Size());
}

std::span<const std::byte> TJSONBinaryReader::Take(std::size_t size) {
    if (size > document_.size() - position_) RaiseTooShort();
    position_ += size;
    return document_.subspan(position_ - size, size);
}

std::string_view TJSONBinaryReader::TakeName() {
    const std::string_view rest = AsText(document_.subspan(position_));
    const std::size_t size = rest.find('\0');
    if (size == rest.npos) RaiseTooShort();
    position_ += size + 1;
    return rest.substr(0, size);
}

std::string TJSONBinaryReader::TakeString() {
    const auto size = TakeNumber<std::int32_t>();  // with the zero byte behind the text
    if (size < 1) RaiseTooShort();
    return std::string(AsText(Take(static_cast<std::size_t>(size))).substr(0, static_cast<std::size_t>(size) - 1));
}

// As it would stand in JSON text.
std::string TJSONBinaryReader::ReadName(TVkJSONTag&) {
    std::string name;
    AppendEscapedName(name, TakeName());
    return name;
}

JsonObjectId TJSONBinaryReader::TakeObjectId() {
    JsonObjectId id;
    std::ranges::copy(Take(id.size()), id.begin());
    return id;
}

TVkJSONTag TJSONBinaryReader::ReadTag() {
    tagPosition_ = position_;
    if (!std::exchange(started_, true)) return jtObject;
    const auto type = TakeNumber<std::uint8_t>();
    if (type < tagOfType.size()) return tagOfType[type];
    if (type == MinKeyType) return jtMinKey;
    if (type == MaxKeyType) return jtMaxKey;
    throw Exception("Internal error in TJSONBinaryReader.ReadTag.\r\nInvalid Tag: " + std::to_string(type));
}

// The end is found by its mark.
std::int32_t TJSONBinaryReader::BeginContainer() {
    const auto size = TakeNumber<std::int32_t>();
    if (size < 5 || static_cast<std::size_t>(size) - sizeof size > document_.size() - position_) RaiseTooShort();
    return size;
}

std::unique_ptr<TVkJSONValue> TJSONBinaryReader::ReadScalar(TVkJSONTag tag) {
    switch (tag) {
        case jtDouble:
            return std::make_unique<TVkJSONDouble>(TakeNumber<double>());
        case jtString:
            return std::make_unique<TVkJSONString>(TakeString());
        case jtBinary: {
            const auto size = TakeNumber<std::int32_t>();
            if (size < 0) RaiseTooShort();
            const auto subtype = TakeNumber<std::uint8_t>();
            return std::make_unique<TVkJSONBinary>(ToBytes(Take(static_cast<std::size_t>(size))), subtype);
        }
        case jtUndefined:
            return std::make_unique<TVkJSONUndefined>();
        case jtObjectId:
            return std::make_unique<TVkJSONObjectId>(TakeObjectId());
        case jtBoolean:
            return std::make_unique<TVkJSONBoolean>(TakeNumber<std::uint8_t>() == 1);
        case jtDateTime:
            return std::make_unique<TVkJSONDateTime>(FromUnixMilliseconds(TakeNumber<std::int64_t>()));
        case jtNull:
            return std::make_unique<TVkJSONNull>();
        case jtRegex: {
            const std::string pattern(TakeName());
            return std::make_unique<TVkJSONRegex>(pattern, std::string(TakeName()));
        }
        case jtDBPointer: {
            const std::string ref = TakeString();
            return std::make_unique<TVkJSONDBPointer>(ref, TakeObjectId());
        }
        case jtJavaCode:
            return std::make_unique<TVkJSONJavaCode>(TakeString());
        case jtJavaScopeCode:
            TakeNumber<std::int32_t>();  // the length of code and scope together
            return std::make_unique<TVkJSONJavaScopeCode>(TakeString());
        case jtInt32:
            return std::make_unique<TVkJSONInt32>(TakeNumber<std::int32_t>());
        case jtTimestamp: {
            const auto increment = TakeNumber<std::int32_t>();
            return std::make_unique<TVkJSONTimestamp>(TakeNumber<std::int32_t>(), increment);
        }
        case jtInt64:
            return std::make_unique<TVkJSONInt64>(TakeNumber<std::int64_t>());
        case jtDecimal128: {
            const auto low = TakeNumber<std::uint64_t>();
            return std::make_unique<TVkJSONDecimal128>(Decimal128ToString({low, TakeNumber<std::uint64_t>()}));
        }
        case jtMinKey:
            return std::make_unique<TVkJSONMinKey>();
        case jtMaxKey:
            return std::make_unique<TVkJSONMaxKey>();
        default:
            return nullptr;
    }
}

Bytes ReadBsonDocument(std::istream& stream) {
    constexpr std::size_t blockSize = 65536;
    Bytes document;
    const auto readMore = [&](std::size_t size) {
        const std::size_t held = document.size();
        document.resize(held + size);
        if (!stream.read(reinterpret_cast<char*>(document.data() + held), static_cast<std::streamsize>(size))) RaiseTooShort();
    };
    readMore(sizeof(std::int32_t));
    const auto size = LoadLE<std::int32_t>(document.data());
    if (size < 5) RaiseTooShort();
    while (document.size() < static_cast<std::size_t>(size)) {
        readMore(std::min(blockSize, static_cast<std::size_t>(size) - document.size()));
    }
    return document;
}
