#include "json/JsonDeserializer.h"

#include <istream>

#include "json/Bson.h"
#include "json/SpecialForms.h"

using enum TVkJSONTag;

namespace {

// Reads what containers hold; everything else is the reader's business.
class TreeReader {
public:
    explicit TreeReader(TCustomJSONReader& reader) : reader_(reader) {}

    std::unique_ptr<TVkJSONValue> ReadValue(TVkJSONTag tag) {
        switch (tag) {
            case jtObject: {
                auto object = std::make_unique<TVkJSONObject>();
                ReadObject(*object);
                if (!reader_.HasSpecialForms()) return object;
                auto value = ReadSpecialForm(*object);
                return value ? std::move(value) : std::move(object);
            }
            case jtArray:
                return ReadArray();
            case jtJavaScopeCode: {
                auto value = reader_.ReadScalar(tag);
                ReadObject(static_cast<TVkJSONJavaScopeCode&>(*value).Scope);
                return value;
            }
            default:
                return reader_.ReadScalar(tag);
        }
    }

private:
    void ReadObject(TVkJSONObject& object) {
        depth_.Enter();
        object.Source.Start = reader_.TagPosition();
        object.Size = reader_.BeginContainer();
        for (;;) {
            TVkJSONTag tag = reader_.ReadTag();
            if (tag == jtObjectEnd) break;
            if (tag == jtComma) continue;
            if (tag == jtNone || tag == jtArrayEnd) throw JSONException("Invalid Object");
            const std::int64_t start = reader_.TagPosition();
            std::string name = reader_.ReadName(tag);
            object.AddPair(std::move(name), ReadValue(tag)).Source = {start, reader_.Position()};
        }
        object.Source.End = reader_.Position();
        depth_.Leave();
    }

    std::unique_ptr<TVkJSONValue> ReadArray() {
        depth_.Enter();
        auto array = std::make_unique<TVkJSONArray>();
        array->Source.Start = reader_.TagPosition();
        array->Size = reader_.BeginContainer();
        for (;;) {
            const TVkJSONTag tag = reader_.ReadTag();
            if (tag == reader_.ArrayEnd()) break;
            if (tag == jtComma) continue;
            if (tag == jtNone || tag == jtObjectEnd) throw JSONException("Invalid Array");
            reader_.ReadIndex();
            array->AddElement(ReadValue(tag));
        }
        array->Source.End = reader_.Position();
        depth_.Leave();
        return array;
    }

    TCustomJSONReader& reader_;
    JsonDepth depth_;
};

}  // namespace

std::unique_ptr<TVkJSONValue> TJSONDeserializer::FromReader(TCustomJSONReader& reader) {
    return FromReader(reader, reader.ReadTag());
}

std::unique_ptr<TVkJSONValue> TJSONDeserializer::FromReader(TCustomJSONReader& reader, TVkJSONTag tag) {
    return TreeReader(reader).ReadValue(tag);
}

std::unique_ptr<TVkJSONValue> TJSONDeserializer::FromText(std::string_view text) {
    TJSONTextReader reader(text);
    return FromReader(reader);
}

std::unique_ptr<TVkJSONValue> TJSONDeserializer::FromStream(std::istream& stream) {
    TJSONTextReader reader(stream);
    return FromReader(reader);
}

std::unique_ptr<TVkJSONValue> TJSONDeserializer::FromBinary(std::span<const std::byte> bson) {
    TJSONBinaryReader reader(bson);
    return FromReader(reader);
}

std::unique_ptr<TVkJSONValue> TJSONDeserializer::FromBinaryStream(std::istream& stream) {
    const std::int64_t start = PositionOf(stream);
    const Bytes document = ReadBsonDocument(stream);
    TJSONBinaryReader reader(document, start);
    return FromReader(reader);
}
