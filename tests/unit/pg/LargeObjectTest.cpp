#include "pg/LargeObject.h"

#include "unit/pg/StatementSession.h"

namespace {

Bytes MakeBytes(std::size_t size, unsigned seed) {
    Bytes bytes(size);
    for (std::byte& byte : bytes) byte = std::byte((seed = seed * 1103515245 + 12345) >> 16 & 0xFF);
    return bytes;
}

class LargeObjectTest : public StatementTest {
protected:
    // The content as the server's own SQL functions give it.
    Bytes Stored(std::uint32_t oid) {
        const std::string hex = QueryValue(connection.GetProtocol(), "SELECT encode(lo_get(" + std::to_string(oid) + "), 'hex')");
        Bytes bytes(hex.size() / 2);
        DecodeHex(hex, bytes);
        return bytes;
    }
};

TEST_F(LargeObjectTest, InMemory) {
    connection.GetInternalTransaction().StartTransaction();
    const std::size_t piece = 256 * 1024;
    TPgSQLLargeObject object(connection);
    EXPECT_TRUE(object.IsNull());
    for (const std::size_t size : {3 * piece + 5, piece, std::size_t{10}, std::size_t{0}}) {  // each shorter than the one before
        const Bytes bytes = MakeBytes(size, static_cast<unsigned>(size));
        object.SetAsBytes(bytes);
        object.WriteBlob();
        EXPECT_EQ(Stored(object.GetOID()), bytes);
        EXPECT_EQ(TPgSQLLargeObject(connection, object.GetOID()).GetAsBytes(), bytes);
    }

    // Changing a part keeps the rest, which has to be read first.
    object.SetAsString("hello world");
    object.WriteBlob();
    TPgSQLLargeObject other(connection, object.GetOID());
    other.Write(6, AsBytes("there"));
    other.WriteBlob();
    EXPECT_EQ(AsText(Stored(object.GetOID())), "hello there");

    // Another OID brings another content.
    TPgSQLLargeObject second(connection);
    second.SetAsString("second");
    second.WriteBlob();
    other.SetOID(second.GetOID());
    EXPECT_EQ(other.GetAsString(), "second");

    second.UnlinkObject();
    EXPECT_EQ(second.GetOID(), 0U);
    EXPECT_THROW(TPgSQLLargeObject(connection, other.GetOID()).GetSize(), Exception);
}

TEST_F(LargeObjectTest, OnTheServer) {
    connection.GetInternalTransaction().StartTransaction();
    TPgSQLLargeObject object(connection);
    object.Cached = false;
    EXPECT_EQ(object.GetSize(), 0U);
    object.Write(0, AsBytes("hello world"));
    object.Write(6, AsBytes("there"));
    EXPECT_EQ(object.GetSize(), 11U);
    object.Truncate(8);
    object.Truncate(100);
    Bytes part(5);
    EXPECT_EQ(object.Read(4, part), 4U);
    EXPECT_EQ(AsText(part).substr(0, 4), "o th");
    EXPECT_EQ(AsText(Stored(object.GetOID())), "hello th");

    const std::uint32_t oid = object.GetOID();
    connection.GetInternalTransaction().Commit();
    try {
        TPgSQLLargeObject(connection, oid).GetSize();
        FAIL();
    } catch (const Exception& error) {
        EXPECT_STREQ(error.what(), "Active transaction is required for operations with large objects");
    }
    Run("SELECT lo_unlink(" + std::to_string(oid) + ")");
}

// A field with an OID reads and writes the object behind it; so does a parameter.
TEST_F(LargeObjectTest, FieldsAndParameters) {
    Run("CREATE TEMP TABLE files (id int, content oid, raw bytea)");
    EXPECT_EQ(Failure("INSERT INTO files VALUES (0, :c)", {New<TPgSQLLargeObject>(connection)}), "no error: 1");  // null
    const auto object = New<TPgSQLLargeObject>(connection);
    object->SetAsString("first");
    EXPECT_EQ(Failure("INSERT INTO files VALUES (1, :c)", {object}),
              "Active transaction is required for operations with large objects");

    connection.AutoCommit = false;
    const auto plain = New<TBlob>();
    plain->SetAsString("in the row");
    EXPECT_EQ(RunMany("INSERT INTO files VALUES (:i, :c, :r)", {{1, object, plain}, {2, Variant::NullValue(), New<TBlob>()}}),
              "2");
    EXPECT_FALSE(object->HasChanges());

    TPgSQLRecordSet rows(connection);
    rows.GetCommand().SetSQL("SELECT id, content, convert_from(raw, 'UTF8') FROM files ORDER BY id");
    rows.Execute();
    EXPECT_EQ(Show(rows), "0,-,-;1," + std::to_string(object->GetOID()) + ",in the row;2,-,-;");
    const auto& content = rows.Fields()[1];
    for (const char* text : {"second, longer text", "third"}) {
        for (const int number : {2, 3}) {
            rows.SetRecordNo(number);
            auto record = rows.GetRecord();
            const auto blob = rows.GetBlob(content, record);
            blob->SetAsString(text);
            rows.SetBlob(content, record, *blob);
            rows.UpdateRecord(record);
            EXPECT_EQ(rows.GetBlob(content, *rows.GetCurrentItem())->GetAsString(), text);
            EXPECT_EQ(AsText(Stored(static_cast<std::uint32_t>(rows.GetCurrentItem()->Cells()[1].Integer))), text);
        }
    }
    EXPECT_EQ(AsText(Stored(object->GetOID())), "third");  // still the same object
    connection.GetInternalTransaction().Rollback();
    connection.AutoCommit = true;
    EXPECT_EQ(Run("SELECT count(*) FROM files"), "1;");
}

}  // namespace
