#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "data/Blob.h"
#include "runtime/FunctionRef.h"
#include "runtime/Variant.h"

class TPgSQLConnection;
class TPgSQLLargeObjectsAPI;
struct TransactionFate;

// A large object of the server, found by its OID. Whatever talks to the server needs an open transaction.
//
// As a rule the content is in memory: it is read when it is first asked for. The statement that has the object as the value of a
// parameter writes the changes, over its own connection and in its own transaction, and stores the OID. When that transaction is
// undone, the next such statement writes them again, if need be into a new object.
//
// With Cached off every operation goes to the server, which keeps the object open until the transaction ends. As long as nothing
// is written there, it is read as it was when it was opened.
class TPgSQLLargeObject final : public TBlob {
public:
    // The object belongs to `connection`, and later to that which has written it last. That must outlive this object.
    explicit TPgSQLLargeObject(TPgSQLConnection& connection, std::uint32_t oid = 0);

    std::uint32_t GetOID() const { return oid_; }  // 0 while there is no object on the server
    void SetOID(std::uint32_t oid);                // stands for that object from now on: the old content is forgotten

    bool Cached = true;

    void CreateObject();                    // a new one in place of the present. What is in memory will be stored there
    bool OpenObject(bool toWrite = false);  // false when the server has none. All that uses the object opens it by itself
    void CloseObject();                     // before the transaction ends
    void UnlinkObject();                    // deletes it on the server
    void ReadBlob();
    void WriteBlob();         // stores the content now, without a statement. Only when Cached
    bool HasChanges() const;  // that have not been stored, or were undone since

    // For the statement that stores the object. Returns the OID, or null for a null object. Raises when the content is gone with
    // the transaction that has made the object, unless whoever asks writes a new one.
    Variant Store(TPgSQLConnection& connection, bool startsAnew = false);
    bool MustBeStored(TPgSQLConnection& connection) const;  // otherwise Store does not ask the server

    std::size_t GetSize() override;
    void SetSize(std::size_t size) override;
    std::size_t Read(std::size_t position, std::span<std::byte> to) override;
    void Write(std::size_t position, std::span<const std::byte> from) override;
    void Truncate(std::size_t size) override;
    void Cancel() override;

private:
    Ref<TBlob> CreateEmpty() override;

    TPgSQLLargeObjectsAPI& Server() const;
    void Ask(TPgSQLConnection& connection, FunctionRef<void()> question);
    void WithObject(FunctionRef<void()> operation, bool toWrite = false);  // while it is open
    void ChangeObject(FunctionRef<void()> change);                         // the same, on a new one if there is none
    bool IsOpen() const;
    void SeekTo(std::size_t position);
    void WriteAt(std::size_t position, std::span<const std::byte> from);
    void UseServer(bool startsAnew = false);
    void Load();
    bool ReadsMemory();
    bool ChangesMemory(bool dropsContent = false);

    bool IsUndone() const;
    bool IsOutOfReach(TPgSQLConnection& connection) const;
    void FindAgain(TPgSQLConnection& connection, bool startsAnew = false);

    TPgSQLConnection* connection_;
    std::string database_;  // that has the object
    std::uint32_t oid_;
    std::uint32_t unlinked_ = 0;  // the object that UnlinkObject has deleted, perhaps in vain
    bool loaded_ = false;
    bool hasChanges_ = false;

    // Of the transaction in which the object was last used on the server.
    std::shared_ptr<const TransactionFate> fate_;
    int undone_ = 0;                // what the fate said then
    bool hasWritten_ = false;       // there
    std::int32_t descriptor_ = -1;  // of the open object
    bool isOpenToWrite_ = false;
    std::size_t position_ = 0;  // there

    bool hadChanges_ = false;  // the content that Cancel comes back to is not the one on the server
};

// Blobs as values of a statement: the server is sent their content. Of a large object an oid column gets the OID, when the
// object's changes have been stored. So does a parameter whose type is not known (0).

TBlob* BlobOf(const Variant& value);  // or nullptr
Variant GetSentValue(const Variant& value, std::uint32_t typeOid, TPgSQLConnection& connection);
// Whether GetSentValue has to ask the server.
bool AsksServer(const Variant& value, std::uint32_t typeOid, TPgSQLConnection& connection);
