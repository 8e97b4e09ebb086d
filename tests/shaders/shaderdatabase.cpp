/*
 * Checks the store of shaders that gives each piece of code a number, keeps it in a database file
 * and makes device shaders from it on demand. The tests open the same file several times to play
 * successive runs, and count the creations that the device recorded to tell a held shader from one
 * made anew. Others alter the file through a connection of their own or put something else in its
 * place. They look for two things above all: damaged code never reaches the device, and a number
 * never comes to mean another shader.
 */
#include "shaders/shaderdatabase.h"

#include "foundation/hashes.h"
#include "testdevice.h"
#include "testfolderhost.h"

#include <d3dx9.h>
#include <gtest/gtest.h>
#include <cstring>

using namespace renderer;

namespace {

std::vector<DWORD> assemble(const std::string& text) {
    ComPtr<ID3DXBuffer> code;
    EXPECT_EQ(D3DXAssembleShader(text.data(), text.size(), nullptr, nullptr, 0, code.put(), nullptr), D3D_OK);
    std::vector<DWORD> tokens(code->GetBufferSize() / 4);
    std::memcpy(tokens.data(), code->GetBufferPointer(), code->GetBufferSize());
    return tokens;
}

// A shader for each number.
std::vector<DWORD> pixelShader(int number) {
    // The number ends up in a constant within the code, so different numbers give different code,
    // and equal ones the same.
    return assemble("ps_2_0\ndef c0, " + std::to_string(number) + ", 0, 0, 1\nmov r0, c0\nmov oC0, r0");
}

struct Databases : testing::Test {
    CDBPixelShader openPixelShaders() { return {device, host.vfs, host.services, "2_0"}; }
    size_t countCreations() {
        // Takes the recorded calls away, so each count covers only what happened since the last
        // one.
        return std::ranges::count_if(device.takeCalls(),
                                     [](const std::string& call) { return call.starts_with("CreatePixelShader"); });
    }

    TestFolderHost host;
    TestDevice device;
};

using ShaderDatabases = Databases;

}  // namespace

TEST_F(ShaderDatabases, KeepEachShaderOnceAndAcrossRuns) {
    uint32_t first = 0, second = 0, again = 0;
    {
        // The block closes this database, so that the one opened further down has to read the
        // file.
        CDBPixelShader shaders = openPixelShaders();
        const auto shader = shaders.addShader(pixelShader(1), &first);
        ASSERT_TRUE(shader);
        shaders.addShader(pixelShader(2), &second);
        // The same code again gives the same object and number, and no third creation.
        EXPECT_EQ(shaders.addShader(pixelShader(1), &again), shader);
        EXPECT_EQ(shaders.getShader(first), shader);
        EXPECT_EQ(countCreations(), 2u);
        shaders.logStatistics();
        EXPECT_TRUE(device.logged().contains("PSManager (ps_2_0): Peak loaded: 2"));
    }
    EXPECT_EQ(first, 1u);
    EXPECT_EQ(second, 2u);
    EXPECT_EQ(again, first);

    CDBPixelShader shaders = openPixelShaders();
    EXPECT_TRUE(device.logged().contains("Opened database ps2_0 (2 entries)"));
    EXPECT_TRUE(shaders.getShader(second));
    EXPECT_EQ(shaders.readCode(second), pixelShader(2));
    // Numbers go on where the earlier run stopped.
    EXPECT_EQ(shaders.findOrAddCode(pixelShader(3)), 3u);

    const auto list = shaders.enumerate();
    IDBShaderEnum::Digest digest = {}, next = {};
    // Three shaders are listed: digest keeps the first, next is overwritten up to the last. After
    // the reset the first one must come again.
    EXPECT_TRUE(list->next(&digest) && list->next(&next) && list->next(&next));
    EXPECT_FALSE(list->next(&next));
    list->reset();
    EXPECT_TRUE(list->next(&next));
    EXPECT_TRUE(digest.low == next.low && digest.high == next.high);
}

TEST_F(ShaderDatabases, HoldTheHundredShadersThatWereUsedLast) {
    CDBPixelShader shaders = openPixelShaders();
    // Numbers start at 1, so pixelShader(i) gets the number i + 1, and these fill the numbers 1 to
    // 100.
    for (int i = 0; i < 100; ++i) shaders.addShader(pixelShader(i), nullptr);
    // Makes the oldest shader the latest used, which leaves number 2 as the next to go.
    shaders.getShader(1);
    shaders.addShader(pixelShader(100), nullptr);  // pushes out the second
    EXPECT_EQ(countCreations(), 101u);
    shaders.getShader(1);
    EXPECT_EQ(countCreations(), 0u);
    // Number 2 is no longer held, so it is made again from the stored code.
    shaders.getShader(2);
    EXPECT_EQ(countCreations(), 1u);
}

// The device is given no length, so it must never see any of these.
TEST_F(ShaderDatabases, NeverGiveDamagedCodeToTheDevice) {
    {
        CDBPixelShader shaders = openPixelShaders();
        shaders.findOrAddCode(pixelShader(1));
    }
    const std::vector<DWORD> whole = pixelShader(1);
    const auto changed = [&](size_t at, DWORD token) {
        std::vector<DWORD> code = whole;
        code[at] = token;
        return code;
    };
    const std::vector<std::vector<DWORD>> damaged = {
        {},
        {whole.begin(), whole.end() - 1},
        {whole.begin(), whole.begin() + 4},
        changed(0, 0xFFFE0200),                 // of a vertex shader
        changed(1, 0x7FFEFFFE),                 // a comment that is longer than the shader
        changed(whole.size() - 2, 0x0000FFFF),  // ends before its end
        changed(whole.size() - 4, 0x05000051),  // a definition across the end
    };
    CDBPixelShader shaders = openPixelShaders();
    // A second connection to the file that shaders has open, used to change the record behind its
    // back. The statement belongs to it, so it is declared later and released first.
    const ReleasePtr<IDatabase> database(
        host.services.openDatabase((host.folder / "cache/ps2_0.db").u16string().c_str()));
    const ReleasePtr<IDatabaseStatement> change(
        database->prepare("UPDATE data SET data=?, hash1=?, hash2=? WHERE id=1"));
    // Stores code with the digest of described. When both are the same, the digest fits even
    // damaged code, so only a look at the tokens can turn it down.
    const auto store = [&](const std::vector<DWORD>& code, const std::vector<DWORD>& described) {
        const MD5Digest digest = computeMD5(described.data(), described.size() * 4);
        // The digest of 16 bytes is kept as two integers of 64 bits.
        int64_t halves[2];
        std::memcpy(halves, digest.data(), sizeof halves);
        ASSERT_TRUE(change->bindBlob(1, code.data(), code.size() * 4) && change->bindInt64(2, halves[0]) &&
                    change->bindInt64(3, halves[1]) && change->execute());
    };
    for (const std::vector<DWORD>& code : damaged) {
        store(code, code);
        EXPECT_TRUE(shaders.readCode(1).empty());
    }
    // The opposite case: the tokens are in order, and only the digest can tell that this is
    // another shader.
    store(pixelShader(3), whole);  // sound, but not what was stored
    const auto reports = [&] {
        return std::ranges::count(device.logged().lines(), "Shader 1 of database ps2_0 is damaged",
                                  &host::Logger::Line::text);
    };
    // Reading in the loop above may have logged the message already, so only the difference
    // counts.
    const auto before = reports();
    for (int i = 0; i < 3; ++i) EXPECT_FALSE(shaders.getShader(1));
    EXPECT_EQ(reports(), before + 1) << "drawing may ask for it in each frame";
    // Covers everything since the test began, as no calls were taken before. Adding or reading
    // code alone creates nothing either.
    EXPECT_EQ(countCreations(), 0u);

    uint32_t id = 0;
    EXPECT_TRUE(shaders.addShader(whole, &id)) << "made again, it works again";
    // The damaged record keeps number 1; the same code is stored anew under the next number.
    EXPECT_EQ(id, 2u);
}

TEST_F(ShaderDatabases, RecoverVideoMemory) {
    CDBPixelShader shaders = openPixelShaders();
    // Only the first creation fails, so the shader can only come from a second try.
    devicehooks::failCreations(devicehooks::Kind::shader, 1);
    EXPECT_TRUE(shaders.addShader(pixelShader(1), nullptr));
}

TEST_F(ShaderDatabases, ReportDamage) {
    host.write("cache/ps2_0.db",
               "This is no database, and long enough that nobody takes it for one. "
               "This is no database, and long enough that nobody takes it for one.");
    try {
        // A file that is there but is no database is an error for the caller, unlike one that
        // can't be opened at all, where shaders are kept in memory.
        openPixelShaders();
        FAIL();
    } catch (const ShaderDatabase::InitError& error) {
        EXPECT_STREQ(error.what(), "can't open database ps2_0");
    }
}

// Only the first writing finds this page damaged.
TEST_F(ShaderDatabases, MakeTheNextStartRemoveWhatIsDamagedInside) {
    // The temporary closes the database at the end of the statement, so the file can be read and
    // changed as a whole.
    openPixelShaders().findOrAddCode(pixelShader(1));
    std::string file = host.read("cache/ps2_0.db");
    // With SQLite's usual page size, byte 4096 starts the second page. The first one, which holds
    // the header, stays intact, so the file still opens.
    std::fill_n(file.begin() + 4096, 64, '\xFF');
    host.write("cache/ps2_0.db", file);
    host.write("cache/version", "1");
    // The shader is still handed out although its code can't be stored properly.
    EXPECT_TRUE(openPixelShaders().addShader(pixelShader(2), nullptr));
    EXPECT_FALSE(std::filesystem::exists(host.folder / "cache/version"));
}

// A record may name the newest shaders, which a database loses when the power fails.
TEST_F(ShaderDatabases, GiveNoNumberToAnotherShaderThanBefore) {
    host.write("cache/version", "1");
    openPixelShaders().findOrAddCode(pixelShader(1));
    CDBPixelShader shaders = openPixelShaders();
    // Only number 1 was stored. Asking for 2 shows that some record still names it, so from here
    // on it must not be given out.
    EXPECT_FALSE(shaders.getShader(2)) << "it is gone";
    EXPECT_FALSE(std::filesystem::exists(host.folder / "cache/version")) << "others may have another number by now";
    const uint32_t id = shaders.findOrAddCode(pixelShader(2));
    EXPECT_NE(id, 2u);
    EXPECT_TRUE(shaders.getShader(id));
    EXPECT_TRUE(shaders.getShader(1));
}

// A record that names such a shader may be stored all the same, and must not lead to another one in the next run.
TEST_F(ShaderDatabases, KeepInMemoryWhatTheyCannotStore) {
    // One run with the database in whatever state it is: new shaders must be numbered, found again
    // and readable, stored or not. Returns the number of the first, for comparison between runs.
    const auto use = [&] {
        uint32_t first = 0, second = 0, again = 0;
        CDBPixelShader shaders = openPixelShaders();
        const auto shader = shaders.addShader(pixelShader(1), &first);
        EXPECT_TRUE(shader);
        shaders.addShader(pixelShader(2), &second);
        EXPECT_NE(first, second);
        EXPECT_EQ(shaders.addShader(pixelShader(1), &again), shader);
        EXPECT_EQ(again, first);
        EXPECT_EQ(shaders.getShader(first), shader);
        EXPECT_EQ(shaders.readCode(second), pixelShader(2));
        return first;
    };
    // A folder in place of the file keeps the database from being opened.
    std::filesystem::create_directory(host.folder / "cache/ps2_0.db");
    const uint32_t unstored = use();
    EXPECT_TRUE(device.logged().contains("Can't open database ps2_0: its shaders are kept in memory"));
    std::filesystem::remove(host.folder / "cache/ps2_0.db");

    // Opened and closed at once, just to create the file with its table.
    CDBPixelShader(device, host.vfs, host.services, "2_0");
    const ReleasePtr<IDatabase> database(
        host.services.openDatabase((host.folder / "cache/ps2_0.db").u16string().c_str()));
    // The trigger is part of the file, so it makes each insert fail for other connections too,
    // while opening and reading still work.
    database->execute("CREATE TRIGGER full BEFORE INSERT ON data BEGIN SELECT RAISE(FAIL, 'disk full'); END");
    EXPECT_EQ(use(), unstored);
    EXPECT_TRUE(device.logged().contains("Can't write to database ps2_0: new shaders are kept in memory"));

    database->execute("DROP TRIGGER full");
    CDBPixelShader shaders = openPixelShaders();
    // These are stored again and take new numbers. None of them may be the number that was given
    // out for the shader kept in memory, or the last check would find a shader.
    for (int i = 2; i < 5; ++i) shaders.addShader(pixelShader(i), nullptr);
    EXPECT_FALSE(shaders.getShader(unstored));
}
