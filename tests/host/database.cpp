/*
 * Runs the database wrapper against real SQLite files in a scratch folder. Tests open the file,
 * prepare statements, bind values and walk cursors, all held by owning pointers whose release
 * order matters: a cursor lets go of its statement, and a closed database lets the file be opened
 * anew. Failures come back as false or null, and their text is looked for in the shared logger.
 */
#include "host/database.h"

#include "host/logger.h"
#include "host/owned.h"
#include "scratch.h"

#include <gtest/gtest.h>
#include <system.h>

#include <filesystem>
#include <fstream>

using host::owned;

namespace fs = std::filesystem;

namespace {

class HostDatabase : public testing::Test {
protected:
    auto open() { return owned(host::openDatabase(path.u16string().c_str(), &logger)); }

    // The name goes beyond ASCII to check that the UTF-16 path arrives intact.
    const fs::path path = scratchFolder() / u"größe.db";
    host::Logger logger;
};

}  // namespace

TEST_F(HostDatabase, KeepsWhatTheShaderCachesStore) {
    // The length is given because the zeros at both ends would otherwise cut the text short.
    const std::string blob("\0binary\0", 8);
    {
        const auto database = open();
        ASSERT_TRUE(database);
        EXPECT_TRUE(database->execute(
            "CREATE TABLE data (id INTEGER PRIMARY KEY AUTOINCREMENT, hash1 INTEGER, hash2 INTEGER, data BLOB)"));
        const auto insert = owned(database->prepare("INSERT INTO data (id,hash1,hash2,data) VALUES(?,?,?,?)"));
        for (int32_t row = 1; row <= 3; ++row) {
            // A null id lets SQLite number the rows 1, 2, 3. The second hash becomes 1, 0, 1, so
            // two rows share a key.
            EXPECT_TRUE(insert->bindNull(1) && insert->bindInt64(2, -1) && insert->bindInt32(3, row % 2));
            EXPECT_TRUE(insert->bindBlob(4, row == 2 ? nullptr : blob.data(), row == 2 ? 0 : 8));
            EXPECT_TRUE(insert->execute());
            // SQLite refuses new values for a statement that has run until it is reset.
            insert->reset();
        }
    }
    const auto database = open();
    int64_t count = 0;
    EXPECT_TRUE(database->queryInteger("SELECT COUNT(*) FROM data", &count));
    EXPECT_EQ(count, 3);

    const auto select = owned(database->prepare("SELECT id,data FROM data WHERE hash1=? AND hash2=?"));
    const auto find = [&](int32_t hash) {
        std::string found;
        EXPECT_TRUE(select->bindInt64(1, -1) && select->bindInt32(2, hash)) << "the last cursor was not reset";
        const auto cursor = owned(select->query());
        while (cursor->next()) {
            std::string data;
            CSafeString safe(data);
            cursor->getBytes(1, &safe);
            found += std::to_string(cursor->getInteger(0)) + (data == blob   ? " blob "
                                                              : data.empty() ? " empty "
                                                                             : " ? ");
        }
        // SQLite starts a finished statement over when it is stepped again, so the cursor itself
        // has to remember its end.
        EXPECT_FALSE(cursor->next()) << "began anew";
        return found;
    };
    EXPECT_EQ(find(1), "1 blob 3 blob ");
    EXPECT_EQ(find(0), "2 empty ");
    EXPECT_EQ(find(7), "");

    // A row is taken from the cursor, which then goes before its end.
    EXPECT_TRUE(owned(select->query()));
    select->bindInt32(2, 1);
    // Two rows match but only one is taken, so the statement is still running when its cursor is
    // released.
    EXPECT_TRUE(owned(select->query())->next());
    EXPECT_TRUE(database->execute("DROP TABLE data")) << "a released cursor still holds the table";
}

TEST_F(HostDatabase, TellsWhatFailed) {
    std::ofstream(path) << std::string(5000, 'x');
    EXPECT_FALSE(open());
    EXPECT_TRUE(logger.contains("file is not a database"));
    // Without this, the next open would meet the same broken file.
    fs::remove(path);

    const auto database = open();
    int64_t value = 0;
    EXPECT_FALSE(database->execute("CREATE"));
    EXPECT_FALSE(database->prepare("SELECT absent"));
    EXPECT_TRUE(logger.contains("no such column: absent"));
    EXPECT_TRUE(database->execute("CREATE TABLE t (v INTEGER UNIQUE); INSERT INTO t VALUES (1)"));
    EXPECT_FALSE(database->queryInteger("SELECT v FROM t WHERE v=2", &value));
    const auto insert = owned(database->prepare("INSERT INTO t VALUES (1)"));
    // The duplicate shows only when the statement runs; preparing it succeeds.
    EXPECT_FALSE(insert->execute());
    EXPECT_TRUE(logger.contains("UNIQUE constraint failed"));
    // A failed open must also cope with having no logger.
    EXPECT_FALSE(owned(host::openDatabase(u"/no/such/folder/x.db", nullptr)));
}

TEST_F(HostDatabase, TellsDamageFromALock) {
    {
        const auto database = open();
        // In this mode SQLite keeps the lock from the first write until the connection closes, so
        // the table is created to take it.
        ASSERT_TRUE(database->execute("PRAGMA locking_mode=EXCLUSIVE; CREATE TABLE data (id)"));
        EXPECT_FALSE(host::isDatabaseDamaged(path.u16string().c_str()));
    }
    std::ofstream(path, std::ios::binary) << std::string(5000, 'x');
    EXPECT_TRUE(host::isDatabaseDamaged(path.u16string().c_str()));
}
