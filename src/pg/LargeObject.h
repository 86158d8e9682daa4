#pragma once

#include <cstdint>
#include <functional>

#include "data/Blob.h"
#include "pg/protocol/FunctionCall.h"

class TPgSQLConnection;

// A large object of the server, found by its OID. Methods that talk to the server need an open transaction. As the value of a
// parameter the object stores its changes and passes on its OID.
//
// As a rule the content is in memory: it is read when it is first asked for, and WriteBlob stores it.
// With Cached off every operation goes to the server.
class TPgSQLLargeObject final : public TBlob {
public:
    explicit TPgSQLLargeObject(TPgSQLConnection& connection, std::uint32_t oid = 0);  // `connection` must outlive this object

    std::uint32_t GetOID() const { return oid_; }  // 0 while there is no object on the server
    void SetOID(std::uint32_t oid);                // stands for that object from now on: the old content is forgotten

    bool Cached = true;

    void CreateObject();  // a new one, empty on the server
    void UnlinkObject();  // deletes it on the server
    void ReadBlob();
    void WriteBlob();                                // creates the object when there is none
    bool HasChanges() const { return hasChanges_; }  // that WriteBlob has not stored

    std::size_t GetSize() override;
    std::size_t Read(std::size_t position, std::span<std::byte> to) override;
    void Write(std::size_t position, std::span<const std::byte> from) override;
    void Truncate(std::size_t size) override;

private:
    void CheckConnection();
    // Opens the object for as long as the operation runs.
    void WithObject(const std::function<void(std::int32_t descriptor)>& operation);
    void WriteAt(std::int32_t descriptor, std::size_t position, std::span<const std::byte> from);
    void Load();

    TPgSQLConnection& connection_;
    TPgSQLLargeObjectsAPI api_;
    std::uint32_t oid_;
    bool loaded_ = false;
    bool hasChanges_ = false;
};

// Stores the changes of a TPgSQLLargeObject, and any other blob as a new large object. Returns the OID that stands for it in an
// oid column, or null.
Variant StoreLargeObject(TBlob& blob, TPgSQLConnection& connection);
