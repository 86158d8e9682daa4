/*
 * Checks how TPgSQLLargeObject moves content between memory and the server, by itself, as a field
 * of a record set and as a parameter. While Cached is on, changes stay in memory until WriteBlob
 * or a statement that takes the object stores them; while it is off, Write and Read work on the
 * server's object. The tests change something, commit or undo it, and then ask the server through
 * Stored or StoredText, so that the object's own memory cannot answer for it. StoredObjectTest
 * switches AutoCommit off, so a first statement opens a transaction that lasts until Commit or
 * Rollback.
 */
#include "pg/statement/LargeObject.h"

#include "records/pg/SqlGenerator.h"
#include "unit/pg/StatementSession.h"

namespace {

// The same size and seed give the same bytes, so a failure can be repeated. The state wraps around
// as unsigned numbers do, and bits 16 to 23 are taken because the lowest bits of such a generator
// repeat after a few steps.
Bytes MakeBytes(std::size_t size, unsigned seed) {
    Bytes bytes(size);
    for (std::byte& byte : bytes) byte = std::byte((seed = seed * 1103515245 + 12345) >> 16 & 0xFF);
    return bytes;
}

class LargeObjectTest : public StatementTest {
protected:
    // The content as the server's own SQL functions give it.
    Bytes Stored(std::uint32_t oid) {
        // Asked on the same session, so it also sees what is not committed yet. Hex brings any
        // byte through a text result, two digits for one byte; an empty object gives an empty
        // string and so empty Bytes.
        const std::string hex = QueryValue(connection.GetProtocol(), "SELECT encode(lo_get(" + std::to_string(oid) + "), 'hex')");
        Bytes bytes(hex.size() / 2);
        DecodeHex(hex, bytes);
        return bytes;
    }
};

TEST_F(LargeObjectTest, InMemory) {
    connection.GetInternalTransaction().StartTransaction();
    // The sizes below are 786437, 262144, 10 and 0 bytes: a little more than a multiple of the
    // piece, exactly one piece, much less than one, and nothing.
    const std::size_t piece = 256 * 1024;
    TPgSQLLargeObject object(connection);
    EXPECT_TRUE(object.IsNull());
    for (const std::size_t size : {3 * piece + 5, piece, std::size_t{10}, std::size_t{0}}) {  // each shorter than the one before
        const Bytes bytes = MakeBytes(size, static_cast<unsigned>(size));
        // The same object is written again, so its stored part has to be cut as well. Without
        // that, the 10 bytes would be followed by the rest of the 262144 from the round before.
        object.SetAsBytes(bytes);
        object.WriteBlob();
        EXPECT_EQ(Stored(object.GetOID()), bytes);
        // A second object that knows just the OID has nothing in memory and must fetch the
        // content.
        EXPECT_EQ(TPgSQLLargeObject(connection, object.GetOID()).GetAsBytes(), bytes);
    }

    // Changing a part keeps the rest, which has to be read first.
    object.SetAsString("hello world");
    object.WriteBlob();
    TPgSQLLargeObject other(connection, object.GetOID());
    // "hello " takes the offsets 0 to 5, so the five bytes from 6 on replace "world" and the
    // length stays 11.
    other.Write(6, AsBytes("there"));
    other.WriteBlob();
    EXPECT_EQ(AsText(Stored(object.GetOID())), "hello there");

    // Another OID brings another content.
    TPgSQLLargeObject second(connection);
    second.SetAsString("second");
    second.WriteBlob();
    // This object still holds "hello there" in memory, which must not be taken for the content of
    // the new OID.
    other.SetOID(second.GetOID());
    EXPECT_EQ(other.GetAsString(), "second");

    // Unlinking resets the OID of this object to 0, but the other one keeps its number, which now
    // leads to nothing. Asking for the size has to fail then, not give 0.
    second.UnlinkObject();
    EXPECT_EQ(second.GetOID(), 0U);
    EXPECT_THROW(TPgSQLLargeObject(connection, other.GetOID()).GetSize(), Exception);
}

// The error handler has opened another session by then, and the rest would be committed there.
TEST_F(LargeObjectTest, DoesNotGoOnWithoutTheLostTransaction) {
    // Without AutoCommit the first Write opens the transaction by itself.
    connection.AutoCommit = false;
    TPgSQLLargeObject object(connection);
    object.Cached = false;
    object.Write(0, AsBytes("x"));
    // The commit makes the object outlive the session that is ended below, so the admin session
    // can look for it.
    connection.GetInternalTransaction().Commit();
    const auto oid = object.GetOID();
    object.Write(0, AsBytes("y"));  // which leaves it open
    TPgSQLConnection admin;
    Open(admin);
    // The second argument lets the server wait up to 5000 milliseconds for the session to end, so
    // the next call on it surely meets a dead one.
    Run(admin, "SELECT pg_terminate_backend(" + std::to_string(connection.GetProcessID()) + ", 5000)");
    // Asks for one retry, at attempt 0, and for none after that. The retry gets a new session, but
    // the transaction that the unlink belonged to is gone, so the error has to come through all
    // the same.
    connection.OnError = [](const std::exception&, ErrorReaction& reaction) { reaction.Retry = reaction.Attempt == 0; };
    EXPECT_THROW(object.UnlinkObject(), EPgError);
    ASSERT_FALSE(connection.GetInternalTransaction().GetInTransaction());
    // The 1 says that the object was still there to be removed: the unlink was not carried out in
    // the new session. It also cleans up.
    EXPECT_EQ(Run(admin, "SELECT lo_unlink(" + std::to_string(oid) + ")"), "1;");
}

TEST_F(LargeObjectTest, OnTheServer) {
    connection.GetInternalTransaction().StartTransaction();
    TPgSQLLargeObject object(connection);
    // From here on the calls work on the server's object and not on a copy in memory.
    object.Cached = false;
    // There is no object yet, and its size is 0 and not an error. The first Write makes one.
    EXPECT_EQ(object.GetSize(), 0U);
    object.Write(0, AsBytes("hello world"));
    object.Write(6, AsBytes("there"));
    EXPECT_EQ(object.GetSize(), 11U);
    object.Truncate(8);
    // Truncate shortens but does not extend: 8 bytes stay 8, where a server truncation to 100
    // would fill up with zeros.
    object.Truncate(100);
    Bytes part(5);
    // "hello th" has 8 bytes, so from offset 4 on there are 4 left for a buffer of 5. The fifth
    // byte of the buffer is not part of the answer, which is why the comparison stops at 4.
    EXPECT_EQ(object.Read(4, part), 4U);
    EXPECT_EQ(AsText(part).substr(0, 4), "o th");
    // The j would make it "jello th". After the rollback the object must still be usable in the
    // same transaction and show the old first letter.
    connection.GetInternalTransaction().Savepoint("s");
    object.Write(0, AsBytes("j"));
    connection.GetInternalTransaction().RollbackToSavepoint("s");
    EXPECT_EQ(object.Read(0, part), 5U);
    EXPECT_EQ(AsText(part), "hello");
    EXPECT_EQ(AsText(Stored(object.GetOID())), "hello th");

    const std::uint32_t oid = object.GetOID();
    connection.GetInternalTransaction().Commit();
    // Caught by hand because the text matters too: the message has to name the missing
    // transaction.
    try {
        TPgSQLLargeObject(connection, oid).GetSize();
        FAIL();
    } catch (const Exception& error) {
        EXPECT_STREQ(error.what(), "Active transaction is required for operations with large objects");
    }

    // A transaction that has failed takes the open object along.
    connection.GetInternalTransaction().StartTransaction();
    // The object was last used in a transaction that has ended, so it has to be opened again in
    // this one.
    EXPECT_EQ(object.Read(0, part), 5U);
    EXPECT_THROW(Run("SELECT 1 / 0"), EPgError);
    // The server refuses commands in a failed transaction, so closing must get by without an error
    // here; the rollback clears up.
    object.CloseObject();
    connection.GetInternalTransaction().Rollback();
    // The object was committed above and would otherwise stay in the database after the test.
    Run("SELECT lo_unlink(" + std::to_string(oid) + ")");
}

// A field with an OID reads and writes the object behind it; so does a parameter.
TEST_F(LargeObjectTest, FieldsAndParameters) {
    Run("CREATE TEMP TABLE files (id int, content oid, raw bytea)");
    // Failure answers "no error: " and the count when the statement succeeds. An object without
    // OID and content goes in as null and needs no transaction, unlike the one below, whose
    // content must be stored first.
    EXPECT_EQ(Failure("INSERT INTO files VALUES (0, :c)", {New<TPgSQLLargeObject>(connection)}), "no error: 1");  // null
    const auto object = New<TPgSQLLargeObject>(connection);
    object->SetAsString("first");
    EXPECT_EQ(Failure("INSERT INTO files VALUES (1, :c)", {object}),
              "Active transaction is required for operations with large objects");

    // Now a statement opens its transaction by itself, which gives the large object the one it
    // needs.
    connection.AutoCommit = false;
    const auto plain = New<TBlob>();
    plain->SetAsString("in the row");
    // The first set has an object for the oid column and a plain blob for the bytea column, the
    // second has null and an empty TBlob, which also arrives as null. The object's content is
    // stored along with the statement, so it has no changes left.
    EXPECT_EQ(RunMany("INSERT INTO files VALUES (:i, :c, :r)", {{1, object, plain}, {2, Variant::NullValue(), New<TBlob>()}}),
              "2");
    EXPECT_FALSE(object->HasChanges());

    TPgSQLRecordSet rows(connection);
    TCustomPgSQLGenerator generator(rows);
    // Called when a record is changed; the generator compares the new record with the current one
    // and writes the UPDATE for it.
    rows.OnChangeRecord = [&](TUpdateRecKind, RecBuf& record) {
        TPgSQLCommand command(connection);
        generator.GenerateUpdateSQL(record, *rows.GetCurrentItem()).SetTo(command);
        command.Execute();
    };
    rows.GetCommand().SetSQL("SELECT id, content, convert_from(raw, 'UTF8') FROM files ORDER BY id");
    rows.Execute();
    EXPECT_EQ(Show(rows), "0,-,-;1," + std::to_string(object->GetOID()) + ",in the row;2,-,-;");
    const auto& content = rows.Fields()[1];
    for (const char* text : {"second, longer text", "third"}) {
        // Record numbers start at 1, so 2 is the row with id 1, which has an object, and 3 is the
        // row with id 2, where the field is null and the first text has to make one. The second
        // text is shorter, so an existing object must be cut as well.
        for (const int number : {2, 3}) {
            rows.SetRecordNo(number);
            auto record = rows.GetRecord();
            const auto blob = rows.GetBlob(content, record);
            blob->SetAsString(text);
            // The changed blob has to be put back into the record before UpdateRecord can pass it
            // on.
            rows.SetBlob(content, record, *blob);
            rows.UpdateRecord(record);
            EXPECT_EQ(rows.GetBlob(content, *rows.GetCurrentItem())->GetAsString(), text);
            const auto oid = rows.GetFieldAsVariant(content, *rows.GetCurrentItem()).ToInt64();
            EXPECT_EQ(AsText(Stored(static_cast<std::uint32_t>(oid))), text);
        }
    }
    EXPECT_EQ(AsText(Stored(object->GetOID())), "third");  // still the same object
    // The table and the row with id 0 came before AutoCommit was switched off and stay; the other
    // two rows go, which leaves 1.
    connection.GetInternalTransaction().Rollback();
    connection.AutoCommit = true;
    EXPECT_EQ(Run("SELECT count(*) FROM files"), "1;");
}

// Its content counts as stored when the statement that has stored it is committed.
class StoredObjectTest : public LargeObjectTest {
protected:
    void SetUp() override {
        LargeObjectTest::SetUp();
        // A skip in the base class ends just its own SetUp, and the statements below would then
        // run without a connection.
        if (IsSkipped()) return;
        // Made while AutoCommit is still on, so the table survives the rollbacks in the tests.
        Run("CREATE TEMP TABLE files (id int, content oid, raw bytea, name text)");
        connection.AutoCommit = false;
    }

    // The content is in memory only and there is no OID until something stores it.
    Ref<TPgSQLLargeObject> NewObject(std::string_view text) {
        auto object = New<TPgSQLLargeObject>(connection);
        object->SetAsString(text);
        return object;
    }
    // The table is emptied first, so that StoredText has one row to show. Both statements belong
    // to the same transaction and are undone together.
    void Insert(const Ref<TPgSQLLargeObject>& object) {
        Run("TRUNCATE files"), Run("INSERT INTO files VALUES (1, :c)", {object});
    }
    // There is no WHERE, so it changes whatever rows the table has; the tests keep one.
    void Update(const Ref<TPgSQLLargeObject>& object) { Run("UPDATE files SET content = :c", {object}); }
    // With cached updates, which the generator writes.
    void OpenFiles(TPgSQLRecordSet& rows, TCustomPgSQLGenerator& generator) {
        // Runs for a changed record at ApplyUpdates and not before. GenerateSQL chooses the
        // statement by the kind of update.
        rows.OnApplyRecord = [&](const TRecordUpdate& update) {
            TPgSQLCommand command(connection);
            generator.GenerateSQL(update).SetTo(command);
            command.Execute();
            return TUpdateRecAction::urApplied;
        };
        rows.GetCommand().SetSQL("SELECT id, content FROM files");
        rows.Open();
        rows.SetCachedUpdates(true);
    }
    std::string StoredText() { return Run("SELECT convert_from(lo_get(content), 'UTF8') FROM files"); }

    TPgSQLTransaction& transaction = connection.GetInternalTransaction();
};

// It is null, and asking for its content costs no transaction.
TEST_F(StoredObjectTest, ThereMayBeNoObject) {
    const auto object = New<TPgSQLLargeObject>(connection);
    connection.AutoCommit = true;
    EXPECT_THROW(object->WriteBlob(), Exception);  // without a transaction
    connection.AutoCommit = false;
    Insert(object);
    EXPECT_EQ(Run("SELECT content FROM files"), "-;");
    // The error has to arise before anything is sent. A request that failed on the server would
    // spoil the transaction, and the SELECT after it would be refused.
    EXPECT_THROW(object->ReadBlob(), Exception);
    EXPECT_EQ(Run("SELECT 1"), "1;");

    object->CreateObject();
    // Takes back both the new object and the row inserted above, so the table is empty again. The
    // object must know that it is gone without asking the server.
    transaction.Rollback();
    transaction.StartTransaction();
    EXPECT_THROW(object->ReadBlob(), Exception);
    EXPECT_EQ(Run("SELECT 1"), "1;");

    // The table may name one that the server does not have, as after a dump without them. New content gets a new one.
    Run("INSERT INTO files VALUES (2, 4000000000)");
    // The OID 4000000000 lies above 2147483647, the largest signed 32-bit number, so it must be
    // handled as unsigned. Unlinking what is not there makes the object null without an error, and
    // the transaction stays usable for the next round.
    for (const bool isCached : {true, false}) {
        const auto lost = New<TPgSQLLargeObject>(connection, 4000000000U);
        lost->Cached = isCached;
        EXPECT_THROW(lost->GetSize(), Exception);
        lost->UnlinkObject();
        EXPECT_TRUE(lost->IsNull());
    }
    TPgSQLRecordSet rows(connection);
    // The content is fetched along with the rows. A missing object must not keep the query from
    // opening; the error waits until somebody asks for the content.
    rows.FetchLargeObjects = true;
    rows.GetCommand().SetSQL("SELECT content FROM files WHERE id = 2");
    rows.Open();
    const auto lost = rows.GetBlob(rows.Fields()[0], *rows.GetNextRecord());
    EXPECT_THROW(lost->GetSize(), Exception);
    lost->SetAsString("found");
    Run("UPDATE files SET content = :c WHERE id = 2", {lost});
    EXPECT_EQ(StoredText(), "found;");
}

TEST_F(StoredObjectTest, ReadingNeedsNoRightToWrite) {
    const auto oid = NewObject("open to all")->Store(connection).ToText();
    // Roles belong to the whole server, so the process ID keeps runs at the same time apart.
    const auto role = "reader_" + std::to_string(connection.GetProcessID());
    Run("CREATE ROLE " + role);
    Run("GRANT SELECT ON LARGE OBJECT " + oid + " TO " + role);
    // From here on the session may read the object but not write it, so opening it for both would
    // be refused.
    Run("SET LOCAL ROLE " + role);
    for (const bool isCached : {true, false}) {
        const auto object = New<TPgSQLLargeObject>(connection, static_cast<std::uint32_t>(std::stoul(oid)));
        object->Cached = isCached;
        EXPECT_EQ(object->GetAsString(), "open to all");
        if (isCached) continue;
        // The object has been used for reading, and must now manage to write as well. The single
        // byte turns "open to all" into "Open to all".
        Run("RESET ROLE");
        object->Write(0, AsBytes("O"));
        EXPECT_EQ(object->GetAsString(), "Open to all");
    }
    // Undoes the role, its grant and the object together, as none of them was committed.
    transaction.Rollback();
}

TEST_F(StoredObjectTest, AnUndoneStatementIsRepeated) {
    const auto object = NewObject("new");
    for (int i = 0; i < 2; ++i) {
        Insert(object);
        // The first round is undone, which takes the object from the server while the content is
        // still in memory. The second Insert must make it anew and not pass on the OID of the lost
        // one.
        i == 0 ? transaction.Rollback() : transaction.Commit();
    }
    EXPECT_EQ(StoredText(), "new;");

    // Of an object that was there before, too.
    object->SetAsString("newer");
    Update(object);
    EXPECT_FALSE(object->HasChanges());
    transaction.Rollback();
    // The write was undone with its transaction, so the content counts as changed again; otherwise
    // the next Update would leave "new" on the server.
    EXPECT_TRUE(object->HasChanges());
    EXPECT_EQ(StoredText(), "new;");
    const auto oid = object->GetOID();
    Update(object);
    EXPECT_EQ(StoredText(), "newer;");
    EXPECT_EQ(object->GetOID(), oid);  // which is still there

    // The same for a part of a transaction: the first Update is undone by the savepoint, so the
    // second has to write "newest" again.
    transaction.Savepoint("s");
    object->SetAsString("newest");
    Update(object);
    transaction.RollbackToSavepoint("s");
    Update(object);
    EXPECT_EQ(StoredText(), "newest;");
    transaction.Commit();

    // What has been committed is not written again: another session may have changed it since.
    Run("SELECT lo_put(content, 0, 'other') FROM files");
    transaction.Commit();
    // Opens a new transaction just to have one to undo. Its rollback must not touch what an
    // earlier commit has settled.
    Run("SELECT 1");
    transaction.Rollback();
    Update(object);
    // Five bytes over "newest" leave its last letter: "other" and "t". Had the Update written the
    // content from memory again, this would be "newest".
    EXPECT_EQ(StoredText(), "othert;");

    object->UnlinkObject();
    // The rollback brings the object back on the server, so its OID has to come back too, or the
    // Update would store null.
    transaction.Rollback();
    Update(object);
    EXPECT_EQ(StoredText(), "othert;");
}

// It stands for a new one, which gets the content in memory.
TEST_F(StoredObjectTest, ANewObjectTakesThePlaceOfTheOldOne) {
    for (const bool isCached : {true, false}) {
        const auto empty = New<TPgSQLLargeObject>(connection);
        empty->Cached = isCached;
        // Makes an object with nothing in it, so StoredText gives an empty text, ";", and not the
        // "-;" of a null field.
        empty->CreateObject();
        Insert(empty);
        EXPECT_EQ(StoredText(), ";") << isCached;

        const auto object = NewObject("first");
        Insert(object);
        const auto oid = object->GetOID();
        object->Cached = isCached;
        // Goes straight to the server and makes the old object "First", before CreateObject turns
        // away from it.
        if (!isCached) object->Write(0, AsBytes("F"));
        object->CreateObject();
        if (!isCached) object->Write(0, AsBytes("second"));
        Update(object);
        // With Cached on, the new object takes over "first" from memory. With it off there is
        // nothing in memory, so it holds what was written after CreateObject.
        EXPECT_EQ(StoredText(), isCached ? "first;" : "second;");
        // The old object stays on the server with its content; CreateObject does not remove it.
        EXPECT_EQ(AsText(Stored(oid)), isCached ? "first" : "First");
    }
}

// A program may do all of it once more.
TEST_F(StoredObjectTest, WhatIsUndoneOnTheServerIsWrittenAgain) {
    const auto object = New<TPgSQLLargeObject>(connection);
    object->Cached = false;
    for (int i = 0; i < 2; ++i) {
        // With Cached off this writes at once, and the rollback at the end of the round takes
        // object and content away. The second round must start anew and not write to the lost OID.
        object->SetAsString("new");
        Insert(object);
        EXPECT_EQ(StoredText(), "new;");
        transaction.Rollback();
    }
    // But content that is gone is not taken for none.
    for (int i = 0; i < 2; ++i) {
        // Nothing in memory can replace the lost content, so storing null or an empty object would
        // hide the loss. The second round shows that the refusal does not wear off.
        EXPECT_EQ(Failure("INSERT INTO files VALUES (1, :c)", {object}),
                  "The large object is gone with the transaction that has made it");
    }
    // Setting a size of 0 says that the object begins empty, so it may be written again.
    object->SetSize(0);
    object->Write(0, AsBytes("newer"));
    Insert(object);
    transaction.Commit();
    object->UnlinkObject();
    transaction.Rollback();
    EXPECT_EQ(object->GetAsString(), "newer");
}

TEST_F(StoredObjectTest, TheStatementsConnectionWrites) {
    TPgSQLConnection other;
    Open(other);
    other.AutoCommit = false;
    auto object = New<TPgSQLLargeObject>(other);
    object->SetAsString("made elsewhere");
    // The object was made for the other connection, but the statement runs on this one, and the
    // content must be stored where the OID is used.
    Insert(object);
    transaction.Commit();
    // Whatever the other session may have begun is undone, which must not cost the row here its
    // object.
    if (other.GetInternalTransaction().GetInTransaction()) other.GetInternalTransaction().Rollback();
    EXPECT_EQ(StoredText(), "made elsewhere;");

    // What the other one has not committed yet
    Run(other, "CREATE TEMP TABLE files (content oid)");
    // The temporary table has to be committed, or the rollback below would undo it with the rest.
    other.GetInternalTransaction().Commit();
    object->SetAsString("for both");
    Run(other, "INSERT INTO files VALUES (:c)", {object});
    // The other session has stored the content, but not committed it. This statement must not rely
    // on that and has to write by itself, as the rollback shows.
    Update(object);
    other.GetInternalTransaction().Rollback();
    EXPECT_EQ(StoredText(), "for both;");
}

TEST_F(StoredObjectTest, CancelAndClear) {
    auto object = NewObject("first");
    Insert(object);
    object->EnableRollback();
    object->SetAsString("second");
    Update(object);
    // Brings back the content from the time of EnableRollback. The server has "second" by now, so
    // "first" has to count as changed and be written by the next Update.
    object->Cancel();
    Update(object);
    EXPECT_EQ(StoredText(), "first;");

    // The content that Cancel brings back had not been read.
    const auto again = New<TPgSQLLargeObject>(connection, object->GetOID());
    again->EnableRollback();
    again->SetAsString("third");
    again->Cancel();
    // Nothing differs from the server after Cancel, as "third" was not stored. Reading then
    // fetches "first" from there.
    EXPECT_FALSE(again->HasChanges());
    EXPECT_EQ(again->GetAsString(), "first");

    // Nor is it still the one on the server.
    again->EnableRollback();
    again->SetAsString("fourth");
    again->ReadBlob();
    again->Cached = false;
    // Makes it "First" on the server, while the content saved by EnableRollback is still "first".
    // After Cancel the two differ, so the Update has to write.
    again->Write(0, AsBytes("F"));
    again->Cached = true;
    again->Cancel();
    Update(again);
    EXPECT_EQ(StoredText(), "first;");

    object->Clear();
    Update(object);
    EXPECT_EQ(Run("SELECT content FROM files"), "-;");
    // Clearing sets the field to null and empties the object on the server but does not unlink it,
    // so Stored can still read it, with no bytes.
    EXPECT_EQ(Stored(object->GetOID()).size(), 0U);
}

TEST_F(StoredObjectTest, WhatIsWrittenOnTheServerIsNotOverwritten) {
    auto object = NewObject("old content");
    Insert(object);
    object->SetAsString("older content");
    object->Cached = false;
    // The content waiting in memory has to reach the server first: "older content" with its first
    // three letters replaced gives "newer content".
    object->Write(0, AsBytes("new"));
    // WriteBlob stores the content in memory and has no meaning while Cached is off.
    EXPECT_THROW(object->WriteBlob(), EAssertionFailed);
    // Back in memory mode, the old copy "older content" must not be taken for newer than the
    // server's.
    object->Cached = true;
    Update(object);
    EXPECT_EQ(StoredText(), "newer content;");
    EXPECT_EQ(object->GetAsString(), "newer content");
}

TEST_F(StoredObjectTest, OtherColumnsGetTheContent) {
    const auto object = NewObject("abc");
    // The type of the column decides: the oid column gets the number of the object, the bytea and
    // text columns its bytes.
    Run("INSERT INTO files VALUES (1, :a, :b, :c)", {object, object, object});
    EXPECT_EQ(Run("SELECT convert_from(lo_get(content), 'UTF8'), convert_from(raw, 'UTF8'), name FROM files"), "abc,abc,abc;");
}

TEST_F(StoredObjectTest, CachedUpdatesWaitForTheirStatement) {
    Run("INSERT INTO files VALUES (1, lo_from_bytea(0, 'old'))");
    TPgSQLRecordSet rows(connection);
    TCustomPgSQLGenerator generator(rows);
    rows.FetchLargeObjects = true;
    OpenFiles(rows, generator);
    const auto& content = rows.Fields()[1];
    const auto change = [&](const char* text) {
        rows.SetRecordNo(1);
        auto record = rows.GetRecord();
        const auto blob = rows.GetBlob(content, record);
        blob->SetAsString(text);
        rows.SetBlob(content, record, *blob);
        rows.UpdateRecord(record);
        EXPECT_EQ(rows.GetBlob(content, *rows.GetCurrentItem())->GetAsString(), text);
    };
    change("new");
    // UpdateRecord has changed the record here, not the object on the server, so CancelUpdates can
    // still go back to "old".
    EXPECT_EQ(StoredText(), "old;");
    rows.CancelUpdates();
    EXPECT_EQ(rows.GetBlob(content, *rows.GetCurrentItem())->GetAsString(), "old");
    change("newer");
    rows.ApplyUpdates();
    EXPECT_EQ(StoredText(), "newer;");

    // The object of a cleared field is emptied by the same statement.
    const auto oid = Run("SELECT content FROM files");
    // Gives the field and the number of bytes still stored for the object it had at first. The OID
    // comes from Run, whose answer ends in a semicolon, so one is added for the comparison.
    const auto left = [&] {
        return Run("SELECT content, (SELECT sum(length(data)) FROM pg_largeobject WHERE loid::text || ';' = :o) FROM files",
                   {oid});
    };
    const auto before = left();
    rows.SetRecordNo(1);
    auto record = rows.GetRecord();
    const auto blob = rows.GetBlob(content, record);
    blob->Clear();
    rows.SetBlob(content, record, *blob);
    rows.UpdateRecord(record);
    record = rows.GetRecord();  // and edited once more
    rows.UpdateRecord(record);
    EXPECT_TRUE(rows.GetNull(content, *rows.GetCurrentItem()));
    EXPECT_TRUE(rows.GetFieldAsVariant(content, *rows.GetCurrentItem()).IsNull());
    EXPECT_TRUE(rows.GetBlob(content, *rows.GetCurrentItem())->IsNull());
    EXPECT_EQ(left(), before);
    rows.ApplyUpdates();
    // The field is null and 0 bytes are left. An object that had been unlinked would have no rows
    // to sum, and show "-" in place of the 0.
    EXPECT_EQ(left(), "-,0;");
}

// A copy of the record whose file is replaced or cleared there, or was in the original before that has been undone.
TEST_F(StoredObjectTest, CopiesLeaveTheObjectOfTheirOriginalAlone) {
    for (const std::string text : {"new", ""}) {
        for (const bool isEditedBefore : {false, true}) {
            SCOPED_TRACE(text + (isEditedBefore ? ", edited before" : ""));
            Run("TRUNCATE files");
            Run("INSERT INTO files VALUES (1, lo_from_bytea(0, 'old'))");
            TPgSQLRecordSet rows(connection);
            TCustomPgSQLGenerator generator(rows);
            OpenFiles(rows, generator);
            rows.SetRecordNo(1);
            auto record = rows.GetRecord();
            const auto blob = rows.GetBlob(rows.Fields()[1], record);
            text.empty() ? blob->Clear() : blob->SetAsString(text);
            rows.SetBlob(rows.Fields()[1], record, *blob);
            if (isEditedBefore) {
                rows.UpdateRecord(record);
                record = rows.GetRecord();
                // Undoes the edit in the original while the copy keeps it. The copy must not lose
                // its new content by that, nor take the old object for its own.
                rows.RevertRecord();
            }
            rows.PutFieldAsVariant(rows.Fields()[0], record, 2);
            // The copy still comes from a record with the OID of "old". Writing or emptying that
            // object for the new row would change row 1, so it needs one of its own, or null when
            // cleared.
            rows.AppendRecord(record);
            rows.ApplyUpdates();
            EXPECT_EQ(Run("SELECT id, convert_from(lo_get(content), 'UTF8') FROM files ORDER BY id"),
                      "1,old;2," + (text.empty() ? "-" : text) + ";");
        }
    }
}

}  // namespace
