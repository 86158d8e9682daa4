#include "pg/statement/LargeObject.h"

#include <algorithm>
#include <utility>

#include "pg/format/Encoders.h"
#include "pg/protocol/FunctionCall.h"
#include "pg/protocol/TextQuery.h"
#include "pg/session/Connection.h"
#include "pg/values/Spelling.h"
#include "runtime/Number.h"
#include "runtime/OnFailure.h"

namespace {

constexpr std::size_t PieceSize = 256 * 1024;
constexpr std::int32_t ToRead = 0x40000, ToWrite = 0x60000, FromStart = 0, FromEnd = 2;

}  // namespace

TPgSQLLargeObject::TPgSQLLargeObject(TPgSQLConnection& connection, std::uint32_t oid)
    : connection_(&connection), database_(connection.GetPlace()), oid_(oid) {
    isNull_ = oid == 0;
}

Ref<TBlob> TPgSQLLargeObject::CreateEmpty() {
    auto object = New<TPgSQLLargeObject>(*connection_, oid_);
    object->database_ = database_;
    object->unlinked_ = unlinked_;
    object->fate_ = fate_;
    object->undone_ = undone_;
    object->hasWritten_ = hasWritten_;
    return object;
}

void TPgSQLLargeObject::SetOID(std::uint32_t oid) {
    if (oid == oid_) return;
    CloseObject();
    oid_ = oid;
    unlinked_ = 0;
    Commit();  // there is nothing left to come back to
    content_.clear();
    isNull_ = oid == 0;
    loaded_ = hasChanges_ = hasWritten_ = false;
    fate_ = nullptr;
}

// Asking the server

TPgSQLLargeObjectsAPI& TPgSQLLargeObject::Server() const { return connection_->GetLargeObjects(); }

void TPgSQLLargeObject::Ask(TPgSQLConnection& connection, FunctionRef<void()> question) {
    if (!connection.GetConnected()) throw Exception("Connection is not connected");
    if (!IsOpen()) descriptor_ = -1;  // the server has closed it, with its transaction
    auto& transaction = connection.GetInternalTransaction();
    connection.TellErrors([&] {
        const TPgSQLTransaction::Statement statement(transaction);
        if (!transaction.GetInTransaction()) {
            throw Exception("Active transaction is required for operations with large objects");
        }
        transaction.SendBegin();
        question();
        auto fate = connection.GetProtocol().WatchTransaction();
        if (!fate) connection.GetProtocol().RaiseUnexpected();  // nothing has ended the transaction
        if (fate != fate_) hasWritten_ = false;
        fate_ = std::move(fate);
        undone_ = fate_->Undone;
    });
}

// Not everybody may write what he may read.
bool TPgSQLLargeObject::OpenObject(bool toWrite) {
    if (oid_ == 0) return false;
    if (IsOpen() && toWrite && !isOpenToWrite_) CloseObject();
    if (IsOpen()) return true;
    if (connection_->GetPlace() != database_) throw Exception("The large object is in another database");
    Ask(*connection_, [&] { descriptor_ = Server().LOOpen(oid_, toWrite ? ToWrite : ToRead); });
    position_ = 0;
    isOpenToWrite_ = toWrite;
    return descriptor_ >= 0;
}

void TPgSQLLargeObject::WithObject(FunctionRef<void()> operation, bool toWrite) {
    if (!OpenObject(toWrite)) throw Exception("The large object does not exist");
    const OnFailure close([this] { descriptor_ = -1; });  // it ends the transaction, and the server closes the object with it
    Ask(*connection_, [&] {
        operation();
        if (Cached) Server().LOClose(std::exchange(descriptor_, -1));
    });
}

void TPgSQLLargeObject::ChangeObject(FunctionRef<void()> change) {
    if (oid_ == 0) CreateObject();
    WithObject(change, true);
    hasWritten_ = hadChanges_ = true;
}

bool TPgSQLLargeObject::IsOpen() const { return descriptor_ >= 0 && fate_->IsOpen && !IsUndone(); }

void TPgSQLLargeObject::CloseObject() {
    try {
        if (IsOpen()) Ask(*connection_, [this] { Server().LOClose(descriptor_); });
    } catch (const EPgError&) {
        if (!fate_->IsOpen) throw;  // the session is lost, and nothing may go on in the next one
        // The transaction has failed, and the server closes the object with it.
    }
    descriptor_ = -1;
}

void TPgSQLLargeObject::SeekTo(std::size_t position) {
    if (position != position_) Server().LOSeek(descriptor_, NarrowTo<std::int32_t>(position), FromStart);
    position_ = position;
}

void TPgSQLLargeObject::WriteAt(std::size_t position, std::span<const std::byte> from) {
    SeekTo(position);
    while (!from.empty()) {
        const std::int32_t written = Server().LOWrite(descriptor_, from.first(std::min(from.size(), PieceSize)));
        if (written <= 0) throw Exception("The server did not store the large object");
        from = from.subspan(written);
        position_ += written;
    }
}

void TPgSQLLargeObject::CreateObject() {
    CloseObject();
    Ask(*connection_, [this] { oid_ = Server().LOCreate(0); });
    unlinked_ = 0;
    database_ = connection_->GetPlace();
    isNull_ = false;
    loaded_ |= Cached;
    hasChanges_ = !content_.empty();
    hasWritten_ = hadChanges_ = true;
}

void TPgSQLLargeObject::UnlinkObject() {
    FindAgain(*connection_, true);
    VK_ASSERT(oid_ != 0, "The large object does not exist", "LargeObject");
    CloseObject();
    Ask(*connection_, [this] { Server().LOUnlink(oid_); });
    unlinked_ = std::exchange(oid_, 0);
    isNull_ |= !loaded_;
}

// The whole content

void TPgSQLLargeObject::ReadBlob() {
    if (IsUndone()) FindAgain(*connection_);
    Bytes content;
    WithObject([&] {
        SeekTo(0);
        do {
            content.resize(position_ + PieceSize);
            position_ += Server().LORead(descriptor_, std::span(content).subspan(position_));
        } while (position_ == content.size());
        content.resize(position_);
    });
    content_ = std::move(content);
    isNull_ = false;
    loaded_ = true;
    hasChanges_ = false;
}

void TPgSQLLargeObject::Load() {
    if (loaded_) return;
    FindAgain(*connection_);
    if (oid_ == 0) return;
    const bool isNull = isNull_;
    ReadBlob();
    isNull_ = isNull;
}

void TPgSQLLargeObject::WriteBlob() {
    VK_ASSERT(Cached, "The large object is not in memory", "LargeObject");
    Load();
    const OnFailure stay([this, isNull = isNull_] { isNull_ = isNull; });
    hasChanges_ = true;
    isNull_ &= oid_ != 0;  // a new object is made, and be it empty
    Store(*connection_);
}

// Storing

// Some of what was done there, if not all.
bool TPgSQLLargeObject::IsUndone() const { return fate_ && (fate_->Undone != undone_ || !(fate_->IsOpen || fate_->IsCommitted)); }

// In another database, or written by a transaction that others do not see yet.
bool TPgSQLLargeObject::IsOutOfReach(TPgSQLConnection& connection) const {
    if (connection.GetPlace() != database_) return true;
    return hasWritten_ && fate_->IsOpen && connection.GetProtocol().WatchTransaction() != fate_;
}

bool TPgSQLLargeObject::HasChanges() const { return hasChanges_ || (hasWritten_ && IsUndone()); }

bool TPgSQLLargeObject::MustBeStored(TPgSQLConnection& connection) const {
    return hasChanges_ || IsUndone() || (oid_ == 0 ? !IsNull() : IsOutOfReach(connection));
}

// Makes sure that `connection` sees an object with this OID, or that there is none. What another transaction has not committed
// yet will be written to a new object: nobody has to wait for that transaction. Raises when the content is lost, unless the
// caller writes all of it.
void TPgSQLLargeObject::FindAgain(TPgSQLConnection& connection, bool startsAnew) {
    if (oid_ == 0 && IsUndone()) oid_ = std::exchange(unlinked_, 0);
    if (oid_ == 0) return;
    if (!connection.GetConnected()) throw Exception("Connection is not connected");
    bool isThere = !IsOutOfReach(connection);
    if (isThere && !IsUndone()) return;
    const bool wasWritten = HasChanges();
    if (isThere) {
        const auto question = "SELECT 1 FROM pg_catalog.pg_largeobject_metadata WHERE oid = " + std::to_string(oid_);
        Ask(connection, [&] { isThere = AskForRows(connection.GetProtocol(), question, 1).RowCount() > 0; });
    } else if (&connection != connection_) {
        Load();
    }
    if (!isThere && !loaded_ && !startsAnew) {
        undone_ = -1;  // as before the question
        throw Exception("The large object is gone with the transaction that has made it");
    }
    if (!loaded_) isNull_ = !isThere;
    hasChanges_ = loaded_ && wasWritten;
    if (!isThere) oid_ = 0;
}

Variant TPgSQLLargeObject::Store(TPgSQLConnection& connection, bool startsAnew) {
    FindAgain(connection, startsAnew);
    if (oid_ == 0 ? !IsNull() : hasChanges_) {
        if (&connection != connection_) descriptor_ = -1;
        connection_ = &connection;
        if (!OpenObject(true)) oid_ = 0;  // a new one takes its place, unless there is nothing to store
        const auto write = [this] {
            WriteAt(0, content_);
            Server().LOTruncate(descriptor_, NarrowTo<std::int32_t>(content_.size()));
        };
        if (oid_ != 0 || !IsNull()) ChangeObject(write);
    }
    hasChanges_ = false;
    return IsNull() ? Variant(Variant::NullValue()) : Variant(oid_);
}

// By position

// What is in memory would be outdated.
void TPgSQLLargeObject::UseServer(bool startsAnew) {
    Store(*connection_, startsAnew);
    content_.clear();
    loaded_ = false;
}

// False when it is up to the server.
bool TPgSQLLargeObject::ReadsMemory() {
    Cached ? Load() : UseServer();
    return Cached || oid_ == 0;
}

// The same for a change. Keeps in mind what Cancel comes back to.
bool TPgSQLLargeObject::ChangesMemory(bool dropsContent) {
    if (!Cached) return false;
    if (!dropsContent || KeepsRollback()) Load();
    if (!HasRollback()) hadChanges_ = hasChanges_;
    return loaded_ = hasChanges_ = true;
}

void TPgSQLLargeObject::Cancel() {
    if (HasRollback()) {
        hasChanges_ = hadChanges_;
        loaded_ = true;
    }
    TBlob::Cancel();
}

std::size_t TPgSQLLargeObject::GetSize() {
    if (ReadsMemory()) return TBlob::GetSize();
    WithObject([this] { position_ = Server().LOSeek(descriptor_, 0, FromEnd); });
    return position_;
}

std::size_t TPgSQLLargeObject::Read(std::size_t position, std::span<std::byte> to) {
    if (ReadsMemory()) return TBlob::Read(position, to);
    WithObject([&] {
        SeekTo(position);
        position_ += Server().LORead(descriptor_, to);
    });
    return position_ - position;
}

void TPgSQLLargeObject::Write(std::size_t position, std::span<const std::byte> from) {
    if (ChangesMemory()) return TBlob::Write(position, from);
    UseServer(position == 0);
    ChangeObject([&] { WriteAt(position, from); });
    isNull_ = false;
}

void TPgSQLLargeObject::Truncate(std::size_t size) {
    if (ChangesMemory(size == 0)) return TBlob::Truncate(size);
    if (size == 0 || size < GetSize()) SetSize(size);
}

void TPgSQLLargeObject::SetSize(std::size_t size) {
    if (ChangesMemory()) return TBlob::SetSize(size);
    UseServer(size == 0);
    if (oid_ == 0 && size == 0) return;
    ChangeObject([&] { Server().LOTruncate(descriptor_, NarrowTo<std::int32_t>(size)); });
    isNull_ &= size == 0;
}

// Values of statements

TBlob* BlobOf(const Variant& value) { return value.Get<TBlob>(); }

static bool TakesOid(std::uint32_t typeOid) { return typeOid == 0 || IsNumberType(typeOid); }

bool AsksServer(const Variant& value, std::uint32_t typeOid, TPgSQLConnection& connection) {
    const auto* object = value.Get<TPgSQLLargeObject>();
    return object && (!TakesOid(typeOid) || object->MustBeStored(connection));
}

Variant GetSentValue(const Variant& value, std::uint32_t typeOid, TPgSQLConnection& connection) {
    auto* object = value.Get<TPgSQLLargeObject>();
    return object && TakesOid(typeOid) ? object->Store(connection) : GetContent(value, typeOid);
}
