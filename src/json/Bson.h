#pragma once

#include <iosfwd>
#include <span>

#include "json/JsonReader.h"

// Reads one BSON document. No length in it reaches beyond the bytes that are there.
class TJSONBinaryReader final : public TCustomJSONReader {
public:
    explicit TJSONBinaryReader(std::span<const std::byte> document) : document_(document) {}  // must outlive the reader

    TVkJSONTag ReadTag() override;
    void BeginContainer() override;
    TVkJSONTag ArrayEnd() const override { return TVkJSONTag::jtObjectEnd; }
    std::string ReadName(TVkJSONTag& tag) override;
    void ReadIndex() override { TakeName(); }
    std::unique_ptr<TVkJSONValue> ReadScalar(TVkJSONTag tag) override;
    std::string ReadJavaCode(TVkJSONTag tag, bool& hasScope) override;
    void EndJavaCode() override {}
    std::int64_t TagPosition() const override { return static_cast<std::int64_t>(tagPosition_); }
    std::int64_t Position() const override { return static_cast<std::int64_t>(position_); }

private:
    std::span<const std::byte> Take(std::size_t size);
    template <class T> T TakeNumber() { return LoadLE<T>(Take(sizeof(T)).data()); }
    std::string_view TakeName();  // up to a zero byte
    std::string TakeString();     // with its length
    JsonObjectId TakeObjectId();

    std::span<const std::byte> document_;
    std::size_t position_ = 0;
    std::size_t tagPosition_ = 0;
    bool started_ = false;  // the document itself has no type byte
};

// The bytes of the next document in the stream. Memory grows as they arrive, not by the length they announce.
Bytes ReadBsonDocument(std::istream& stream);
