#pragma once

#include <iosfwd>
#include <span>

#include "json/JsonReader.h"

// Reads one BSON document. No length in it reaches beyond the bytes that are there.
class TJSONBinaryReader final : public TCustomJSONReader {
public:
    // The document must outlive the reader. Positions count from where it began in its stream.
    explicit TJSONBinaryReader(std::span<const std::byte> document, std::int64_t start = 0)
        : document_(document), start_(start) {}

    TVkJSONTag ReadTag() override;
    std::int32_t BeginContainer() override;
    TVkJSONTag ArrayEnd() const override { return TVkJSONTag::jtObjectEnd; }
    std::string ReadName(TVkJSONTag& tag) override;
    void ReadIndex() override { TakeName(); }
    std::unique_ptr<TVkJSONValue> ReadScalar(TVkJSONTag tag) override;
    bool HasSpecialForms() const override { return false; }
    std::int64_t TagPosition() const override { return start_ + static_cast<std::int64_t>(tagPosition_); }
    std::int64_t Position() const override { return start_ + static_cast<std::int64_t>(position_); }

private:
    std::span<const std::byte> Take(std::size_t size);
    template <class T> T TakeNumber() { return LoadLE<T>(Take(sizeof(T)).data()); }
    std::string_view TakeName();  // up to a zero byte
    std::string TakeString();     // with its length
    JsonObjectId TakeObjectId();

    std::span<const std::byte> document_;
    const std::int64_t start_;
    std::size_t position_ = 0;
    std::size_t tagPosition_ = 0;
    bool started_ = false;  // the document itself has no type byte
};

namespace TJSONBinaryWriter {

// How many bytes the value takes in a document. The objects and arrays in it keep their Size.
std::int32_t CalcSize(const TVkJSONValue& value);

}  // namespace TJSONBinaryWriter

// The bytes of the next document in the stream. Memory grows as they arrive, not by the length they announce.
Bytes ReadBsonDocument(std::istream& stream);
