#include "pg/LargeObject.h"

#include <algorithm>

#include "pg/session/Connection.h"
#include "runtime/Number.h"

namespace {

constexpr std::size_t PieceSize = 256 * 1024;
constexpr std::int32_t ReadAndWrite = 0x60000, FromStart = 0, FromEnd = 2;

}  // namespace

TPgSQLLargeObject::TPgSQLLargeObject(TPgSQLConnection& connection, std::uint32_t oid)
    : connection_(connection), api_(connection.GetProtocol()), oid_(oid) {
    isNull_ = oid == 0;
}

void TPgSQLLargeObject::SetOID(std::uint32_t oid) {
    if (oid == oid_) return;
    oid_ = oid;
    content_.clear();
    isNull_ = oid == 0;
    loaded_ = hasChanges_ = false;
}

void TPgSQLLargeObject::CheckConnection() {
    if (!connection_.GetConnected()) throw Exception("Connection is not connected");
    auto& transaction = connection_.GetInternalTransaction();
    transaction.BeginStatement();
    if (!transaction.GetInTransaction()) {
        throw Exception("Active transaction is required for operations with large objects");
    }
    transaction.SendBegin();
}

void TPgSQLLargeObject::WithObject(const std::function<void(std::int32_t descriptor)>& operation) {
    CheckConnection();
    const std::int32_t descriptor = api_.LOOpen(oid_, ReadAndWrite);
    operation(descriptor);  // a failure ends the transaction, and the server closes the object with it
    api_.LOClose(descriptor);
}

void TPgSQLLargeObject::CreateObject() {
    CheckConnection();
    oid_ = api_.LOCreate(0);
}

void TPgSQLLargeObject::UnlinkObject() {
    CheckConnection();
    VK_ASSERT(oid_ != 0, "The large object does not exist", "LargeObject");
    api_.LOUnlink(oid_);
    oid_ = 0;
}

// The whole content

void TPgSQLLargeObject::ReadBlob() {
    Bytes content;
    WithObject([&](std::int32_t descriptor) {
        for (std::size_t size = 0, count = PieceSize; count == PieceSize; size += count) {
            content.resize(size + PieceSize);
            count = api_.LORead(descriptor, std::span(content).subspan(size));
            content.resize(size + count);
        }
    });
    content_ = std::move(content);
    isNull_ = false;
    loaded_ = true;
}

void TPgSQLLargeObject::WriteBlob() {
    Load();  // there may be nothing to change yet
    if (oid_ == 0) CreateObject();
    WithObject([&](std::int32_t descriptor) {
        WriteAt(descriptor, 0, content_);
        api_.LOTruncate(descriptor, NarrowTo<std::int32_t>(content_.size()));
    });
    loaded_ = true;
    hasChanges_ = false;
}

void TPgSQLLargeObject::WriteAt(std::int32_t descriptor, std::size_t position, std::span<const std::byte> from) {
    api_.LOSeek(descriptor, NarrowTo<std::int32_t>(position), FromStart);
    while (!from.empty()) {
        const std::int32_t written = api_.LOWrite(descriptor, from.first(std::min(from.size(), PieceSize)));
        if (written <= 0) throw Exception("The server did not store the large object");
        from = from.subspan(static_cast<std::size_t>(written));
    }
}

void TPgSQLLargeObject::Load() {
    if (oid_ != 0 && !loaded_) ReadBlob();
}

// By position

std::size_t TPgSQLLargeObject::GetSize() {
    if (Cached) {
        Load();
        return TBlob::GetSize();
    }
    std::size_t size = 0;
    if (oid_ == 0) return size;
    WithObject([&](std::int32_t descriptor) { size = static_cast<std::size_t>(api_.LOSeek(descriptor, 0, FromEnd)); });
    return size;
}

std::size_t TPgSQLLargeObject::Read(std::size_t position, std::span<std::byte> to) {
    if (Cached) {
        Load();
        return TBlob::Read(position, to);
    }
    std::size_t count = 0;
    if (oid_ == 0) return count;
    WithObject([&](std::int32_t descriptor) {
        api_.LOSeek(descriptor, NarrowTo<std::int32_t>(position), FromStart);
        count = api_.LORead(descriptor, to);
    });
    return count;
}

void TPgSQLLargeObject::Write(std::size_t position, std::span<const std::byte> from) {
    if (Cached) {
        Load();
        hasChanges_ = true;
        return TBlob::Write(position, from);
    }
    if (oid_ == 0) CreateObject();
    WithObject([&](std::int32_t descriptor) { WriteAt(descriptor, position, from); });
    isNull_ = false;
}

void TPgSQLLargeObject::Truncate(std::size_t size) {
    if (Cached) {
        if (size != 0) Load();
        loaded_ = hasChanges_ = true;
        return TBlob::Truncate(size);
    }
    if (oid_ == 0) return;
    WithObject([&](std::int32_t descriptor) {
        const auto end = static_cast<std::size_t>(api_.LOSeek(descriptor, 0, FromEnd));
        if (size < end) api_.LOTruncate(descriptor, NarrowTo<std::int32_t>(size));
    });
}

Variant StoreLargeObject(TBlob& blob, TPgSQLConnection& connection) {
    if (blob.IsNull()) return Variant::NullValue();
    auto* object = dynamic_cast<TPgSQLLargeObject*>(&blob);
    if (!object) {
        TPgSQLLargeObject copy(connection);
        copy.SetAsBytes(blob.GetAsBytes());
        return StoreLargeObject(copy, connection);
    }
    if (object->HasChanges() || object->GetOID() == 0) object->WriteBlob();
    return object->GetOID();
}
