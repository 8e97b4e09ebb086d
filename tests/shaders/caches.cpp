/*
 * Checks that the shader caches keep their entries across runs, between two renderers at once and
 * after damage to their files. The fixture supplies a folder and a device; each openCustom or
 * openEffects makes a new cache object over the same files, which stands for another run or
 * another renderer. CDBCustom also clears the other caches when something is lost, which shows in
 * the files next to its own. Where writing fails, a cache has to go on in memory.
 */
#include "damage.h"
#include "fulldisk.h"
#include "shaders/customcache.h"
#include "shaders/effectscache.h"
#include "testdevice.h"
#include "testfolderhost.h"

#include <gtest/gtest.h>

#include <future>

using namespace renderer;
using namespace std::string_literals;

namespace {

struct Caches : testing::Test {
    // The databases come after it, as when the renderer starts.
    CDBCustom openCustom() {
        // The cache is opened before the databases are written. The other way round, a lost
        // database would be back before the cache could notice. Only missing ones are written, so
        // the text new tells a test that an old file was removed.
        CDBCustom cache(device, host.vfs);
        for (const char* name : {"vs1_1", "vs2_0", "vs3_0", "ps2_0", "ps3_0"}) {
            const std::string database = std::string("cache/") + name + ".db";
            if (!std::filesystem::exists(host.folder / database)) host.write(database, "new");
        }
        return cache;
    }
    CDBEffects openEffects() { return {device, host.vfs, "2b"}; }

    TestFolderHost host;
    TestDevice device;
};

// Files that nobody may change, as a host of somebody's own may have them.
class ReadOnlyFiles final : public IVfs {
public:
    explicit ReadOnlyFiles(IVfs& files) : files_(files) {}

    void* query(uint32_t) override { return nullptr; }
    IVfsReader* openReader(const WChar* path) override { return files_.openReader(path); }
    // Without a writer nothing can be stored; reading still reaches the wrapped files through
    // openReader and openView.
    IVfsWriter* openWriter(const WChar*, bool) override { return nullptr; }
    IVfsMemory* readWhole(const WChar*) override { return nullptr; }
    IVfsStream* openStream(const WChar*, bool) override { return nullptr; }
    IVfsMemory* openView(const WChar* path) override { return files_.openView(path); }
    bool exists(const WChar* path) override { return files_.exists(path); }
    IVfsFileList* list(const WChar* folder, const WChar* pattern) override { return files_.list(folder, pattern); }
    bool remove(const WChar*) override { return false; }
    bool getNativePath(const WChar* path, ISafeStringW* result) override { return files_.getNativePath(path, result); }

private:
    IVfs& files_;
};

using CustomCache = Caches;
using EffectsCache = Caches;

// Filter values are held one higher than the device gets them: MIPFILTER 2 is applied as 1 and
// MINFILTER 3 as 2, while ADDRESSU 3 stays 3. CULLMODE reaches the device as 1, without the top
// bit.
EffectRecord makeRecord(const std::string& program) {
    return {.blendKind = 4,
            .vertexLevel = 1,
            .pixelLevel = 1,
            .vertexShader = 7,
            .pixelShader = 9,
            .renderStates = {{D3DRS_CULLMODE, 0x80000001}, {D3DRS_SRCBLEND, D3DBLEND_ZERO}},
            .samplerStates = {{2, D3DSAMP_MIPFILTER, 2}, {2, D3DSAMP_MINFILTER, 3}, {3, D3DSAMP_ADDRESSU, 3}},
            .program = program};
}

}  // namespace

TEST_F(CustomCache, GivesEachEffectVersionANumberForGood) {
    {
        CDBCustom cache = openCustom();
        EXPECT_EQ(cache.getShortIdentifier(1000), 1u);
        EXPECT_EQ(cache.getShortIdentifier(2000), 2u);
        EXPECT_EQ(cache.getShortIdentifier(1000), 1u);
    }
    // The s suffix keeps the zero bytes; a plain literal would end at the first one.
    EXPECT_TRUE(host.read("cache/custom.hdr").starts_with("\0\0\0\x80\0\0\0\0\0\0\0\0\4\0\0\0"s));
    EXPECT_EQ(host.read("cache/custom.dat"), "\2\0\0\0\1\0\0\0\2\0\0\0"s) << "the last one, and each";
    CDBCustom cache = openCustom();
    EXPECT_EQ(cache.getShortIdentifier(3000), 3u);
    EXPECT_EQ(cache.getShortIdentifier(2000), 2u);
}

TEST_F(CustomCache, KeepsValuesByKindAndKey) {
    {
        CDBCustom cache = openCustom();
        EXPECT_TRUE(device.logged().contains("Created new database custom"));
        EXPECT_EQ(*cache.addEntry(5, "a", "one"), "one");
        cache.addEntry(5, "b", "");
        cache.addEntry(20, "a", "three");
        EXPECT_EQ(cache.addEntry(5, "a", "other"), nullptr);
        EXPECT_EQ(*cache.find(5, "a"), "one");
        cache.getShortIdentifier(1000);
    }
    {
        CDBCustom cache = openCustom();
        // Three values were added, and getShortIdentifier stored two more entries, the last number
        // and the one for 1000, in a db besides kinds 5 and 20. The refused second value for a is
        // not counted.
        EXPECT_TRUE(device.logged().contains("Opened existing database custom (3 dbs, 5 entries)"));
        EXPECT_EQ(*cache.find(5, "a"), "one");
        EXPECT_EQ(*cache.find(5, "b"), "");
        EXPECT_EQ(*cache.find(20, "a"), "three");
        EXPECT_EQ(cache.find(20, "b"), nullptr);
        EXPECT_EQ(cache.find(0, "a"), nullptr);
        cache.replaceEntry(5, "a", "better");
    }
    EXPECT_EQ(*openCustom().find(5, "a"), "better");
}

// A process that ends while it adds something leaves a part of it.
TEST_F(CustomCache, LosesNothingButWhatWasBeingAdded) {
    openCustom().addEntry(1, "first", "value 1");
    const std::string header = host.read("cache/custom.hdr"), data = host.read("cache/custom.dat");
    openCustom().addEntry(1, "second with a long key", "value 2");
    const std::string longerHeader = host.read("cache/custom.hdr"), longerData = host.read("cache/custom.dat");
    // Tries each length of the header, from nothing of the second entry up to one byte short of
    // all of it. At odd lengths the data file is whole, at even ones it ends 3 bytes past the old
    // data. The torn entry must be dropped, and the third one added so that the next opening finds
    // it.
    for (size_t size = header.size(); size < longerHeader.size(); ++size) {
        host.write("cache/custom.hdr", longerHeader.substr(0, size));
        host.write("cache/custom.dat", longerData.substr(0, size % 2 ? longerData.size() : data.size() + 3));
        openCustom().addEntry(1, "third", "value 3");
        const CDBCustom cache = openCustom();
        ASSERT_TRUE(cache.find(1, "first") && cache.find(1, "third")) << size;
        EXPECT_EQ(*cache.find(1, "first"), "value 1");
        EXPECT_EQ(*cache.find(1, "third"), "value 3");
        EXPECT_EQ(cache.find(1, "second with a long key"), nullptr);
    }
}

TEST_F(CustomCache, IsSharedByTwoRenderers) {
    CDBCustom first = openCustom(), second = openCustom();
    // The two objects know nothing of each other, yet the numbers go on without a clash, so each
    // has to take in what the other stored before it gives a new one.
    EXPECT_EQ(first.getShortIdentifier(1000), 1u);
    EXPECT_EQ(second.getShortIdentifier(2000), 2u);
    EXPECT_EQ(first.getShortIdentifier(3000), 3u);
    EXPECT_EQ(second.getShortIdentifier(1000), 1u);
    first.addEntry(1, "a", "of the first");
    second.addEntry(1, "b", "of the second");
    const std::string common = "what both have generated";
    const char* place = first.addEntry(1, "common", common)->data();
    second.replaceEntry(1, "common", common);
    // The file now also holds what the second cache wrote for common. Whatever the first takes in
    // while it adds c, an equal text must not replace its own string, for place points into it.
    first.addEntry(1, "c", "of the first again");
    EXPECT_EQ(first.find(1, "common")->data(), place) << "somebody may read it there";
    const CDBCustom third = openCustom();
    for (const char* key : {"a", "b", "c"}) ASSERT_TRUE(third.find(1, key)) << key;
    EXPECT_EQ(*third.find(1, "b"), "of the second");
    EXPECT_EQ(*third.find(1, "c"), "of the first again");
}

TEST_F(CustomCache, KeepsWhatTwoRenderersAddAtOnce) {
    CDBCustom first = openCustom(), second = openCustom();
    const auto addMany = [](CDBCustom& cache, const std::string& who) {
        for (int i = 0; i < 200; ++i) cache.addEntry(1, who + std::to_string(i), who);
    };
    // launch::async makes a real second thread; otherwise the work could be put off until get()
    // and nothing would overlap. get() also waits for that thread before all is opened.
    auto other = std::async(std::launch::async, addMany, std::ref(second), "second");
    addMany(first, "first");
    other.get();
    const CDBCustom all = openCustom();
    for (const std::string who : {"first", "second"}) {
        for (int i = 0; i < 200; ++i) {
            const std::string* value = all.find(1, who + std::to_string(i));
            ASSERT_TRUE(value) << who << i;
            ASSERT_EQ(*value, who) << i;
        }
    }
}

// The numbers in one file mean something else once another one has begun anew.
TEST_F(CustomCache, StartsAllCachesAnewWhenOneOfThemIsLost) {
    const auto loseDatabase = [&] { std::filesystem::remove(host.folder / "cache/ps2_0.db"); };
    const auto changeVersion = [&] { host.write("cache/version", "another"); };
    const auto shortenData = [&] { host.write("cache/custom.dat", "valu"); };
    const auto exhaustNumbers = [&] {
        // The data begins with the last number given. Here it is already the largest of 32 bits,
        // so none is left for another version.
        host.write("cache/custom.hdr", "\0\0\0\x80\0\0\0\0\0\0\0\0\4\0\0\0"s);
        host.write("cache/custom.dat", "\xFF\xFF\xFF\xFF");
    };
    for (const std::function<void()>& damage :
         {std::function<void()>(loseDatabase), {changeVersion}, {shortenData}, {exhaustNumbers}}) {
        openCustom().addEntry(1, "key", "value");
        // Marks the database with a text that openCustom doesn't write. If it reads new after the
        // damage, it was removed and written again. The effects file isn't damaged itself and must
        // lose its entry all the same.
        host.write("cache/vs1_1.db", "old");
        openEffects().add("1/2", makeRecord("program"));
        damage();
        EXPECT_EQ(openCustom().find(1, "key"), nullptr);
        EXPECT_EQ(host.read("cache/vs1_1.db"), "new");
        EXPECT_EQ(openEffects().find("1/2"), nullptr);
    }
}

TEST_F(CustomCache, WorksWithoutItsFiles) {
    const auto check = [&](const std::string& reason) {
        CDBCustom cache = openCustom();
        EXPECT_TRUE(device.logged().contains("New shaders can't be stored: " + reason));
        cache.addEntry(1, "key", "value");
        ASSERT_TRUE(cache.find(1, "key"));
        EXPECT_EQ(*cache.find(1, "key"), "value");
    };
    openCustom();
    std::filesystem::remove(host.folder / "cache/custom.dat");
    std::filesystem::create_directory(host.folder / "cache/custom.dat");
    check("can't open database custom data file");
    EXPECT_EQ(host.read("cache/vs1_1.db"), "new") << "the other caches are sound";
    std::filesystem::remove_all(host.folder / "cache");
    host.write("cache", "a file in place of the folder");
    // Opened directly, since openCustom would write databases into a folder that is now a file.
    EXPECT_NO_THROW(CDBCustom(device, host.vfs));
    EXPECT_TRUE(device.logged().contains("New shaders can't be stored: can't create database custom header file"));
}

TEST_F(CustomCache, ReadsFilesThatItMayNotWrite) {
    openCustom().addEntry(1, "installed", "value");
    ReadOnlyFiles installed(host.vfs);
    CDBCustom cache(device, installed);
    ASSERT_TRUE(cache.find(1, "installed"));
    EXPECT_EQ(*cache.find(1, "installed"), "value");
    cache.addEntry(1, "new", "value");
    // Found in memory only, as the next line shows by opening the files anew.
    EXPECT_TRUE(cache.find(1, "new"));
    EXPECT_FALSE(openCustom().find(1, "new"));
}

// Its numbers go into the keys of other caches, which may still take them.
TEST_F(CustomCache, GivesNumbersOfTheirOwnToVersionsThatItCannotStore) {
    uint32_t unstored = 0;
    {
        CDBCustom cache = openCustom();
        EXPECT_EQ(cache.getShortIdentifier(1000), 1u);
        // While disk lives, numbers can't be stored. The one for 2000 holds for this run, but the
        // next run knows only 1 and counts on from there. The ten versions below must not meet the
        // unstored number, or a key that another cache has kept with it would mean a different
        // version.
        const FullDisk disk(0);
        unstored = cache.getShortIdentifier(2000);
        EXPECT_NE(cache.getShortIdentifier(3000), unstored);
        EXPECT_EQ(cache.getShortIdentifier(2000), unstored);
        EXPECT_EQ(cache.getShortIdentifier(1000), 1u);
    }
    CDBCustom cache = openCustom();
    for (uint64_t version = 3000; version < 3010; ++version) EXPECT_NE(cache.getShortIdentifier(version), unstored);
    EXPECT_EQ(cache.getShortIdentifier(1000), 1u);
}

TEST_F(EffectsCache, KeepsPassesAcrossRuns) {
    openEffects().add("2s//-/x", makeRecord("program"));
    openEffects().add("2s", {});
    EXPECT_TRUE(device.logged().contains("New effect: 2s//-/x"));
    // In the file the two slashes are one byte, 0x80, and find still takes the key as it was
    // added.
    EXPECT_NE(host.read("cache/effects2b.hdr").find("2s\x80-/x"), std::string::npos);

    CDBEffects cache = openEffects();
    EXPECT_TRUE(device.logged().contains("Opened existing database effects2b (2 entries)"));
    EXPECT_EQ(cache.find("2s/"), nullptr);
    const auto data = cache.find("2s//-/x");
    ASSERT_TRUE(data);
    EXPECT_EQ(data, cache.find("2s//-/x"));
    EXPECT_EQ(data->record.program, "program");
    EXPECT_EQ(data->record.pixelShader, 9u);

    const auto list = cache.enumerate();
    const ReleasePtr<IDBEffectEntry> entry(list->next()), second(list->next());
    EXPECT_EQ(list->next(), nullptr);
    std::string key;
    CSafeString holder(key);
    entry->getKey(&holder);
    EXPECT_EQ(key, "2s//-/x");
    IDBEffectEntry::Record record;
    ASSERT_TRUE(entry->getRecord(&record));
    // Vertex shader 7 of the record comes out as index 6, one lower. The five states below are 2
    // of rendering and 3 of samplers.
    EXPECT_EQ(record.vertexShaderKind, 1u);
    EXPECT_EQ(record.vertexShaderIndex, 6u);
    EXPECT_EQ(record.pixelShaderKind, 4u);
    EXPECT_EQ(record.stateCount, 5u);
    EXPECT_EQ(record.programSize, 7u);
}

TEST_F(EffectsCache, KeepsInMemoryWhatItCannotStore) {
    openEffects().add("1", makeRecord("stored"));
    {
        CDBEffects cache = openEffects();
        // Created after the cache, so that opening still works and only adding fails. The stored
        // record of 1 has to survive the failed replacement, as the last opening shows.
        const FullDisk disk(0);
        cache.add("2", makeRecord("unstored"));
        cache.add("1", makeRecord("better"));
        for (const auto& [key, program] : {std::pair("1", "better"), {"2", "unstored"}}) {
            ASSERT_TRUE(cache.find(key)) << key;
            EXPECT_EQ(cache.find(key)->record.program, program);
        }
    }
    CDBEffects cache = openEffects();
    EXPECT_EQ(cache.find("1")->record.program, "stored");
    EXPECT_FALSE(cache.find("2"));
}

TEST_F(EffectsCache, IsSharedByTwoRenderers) {
    {
        CDBEffects first = openEffects(), second = openEffects();
        first.add("1", makeRecord("a"));
        second.add("2", makeRecord("bb"));
        first.add("3", makeRecord("ccc"));
        EXPECT_EQ(first.find("2")->record.program, "bb");
    }
    CDBEffects cache = openEffects();
    for (const auto& [key, program] : {std::pair("1", "a"), {"2", "bb"}, {"3", "ccc"}}) {
        ASSERT_TRUE(cache.find(key)) << key;
        EXPECT_EQ(cache.find(key)->record.program, program);
    }
}

TEST_F(EffectsCache, SwitchesTheStatesOfAPass) {
    CDBEffects cache = openEffects();
    cache.add("1", makeRecord(""));
    const auto data = cache.find("1");
    const auto callsOf = [&](auto&& call) {
        // Calls made earlier are dropped, so that only those of call are returned.
        device.takeCalls();
        call();
        return device.takeCalls();
    };
    const auto apply = [&] { data->states.apply(); };
    const auto unset = [&] { data->states.unset(); };
    const std::vector<std::string> applied = {
        "Apply CULLMODE 1, SRCBLEND 1, 2.MIPFILTER 1, 2.MINFILTER 2, 3.ADDRESSU 3"};
    EXPECT_EQ(callsOf(apply), applied);
    EXPECT_EQ(callsOf(unset),
              (std::vector<std::string>{"Apply CULLMODE 2, SRCBLEND 5, 2.MIPFILTER 2, 2.MINFILTER 2, 3.ADDRESSU 1"}));

    // Also those that the cache has pushed out follow the device.
    for (int i = 0; i < 200; ++i) {
        cache.add(std::to_string(100 + i), {});
        cache.find(std::to_string(100 + i));
    }
    // Two hundred other passes have pushed this one out, so find loads it again as another object.
    // data keeps the old one alive, which must still go quiet when the device objects are
    // discarded and work again once they are restored.
    EXPECT_NE(cache.find("1"), data);
    device.discardDeviceObjects();
    EXPECT_TRUE(callsOf(apply).empty());
    device.restoreDeviceObjects();
    EXPECT_EQ(callsOf(apply), applied);
}

TEST_F(EffectsCache, SurvivesAnyDamage) {
    openEffects().add("1/2//3", makeRecord("program"));
    openEffects().add("1", makeRecord("x"));
    const std::string header = host.read("cache/effects2b.hdr"), data = host.read("cache/effects2b.dat");
    testing::internal::CaptureStderr();  // hundreds of lines about damage
    const auto use = [&] {
        CDBEffects cache = openEffects();
        // The damage may have cost the entry, which is allowed; the cache must still open, take it
        // again and find it. What getRecord returns is not judged, only that damaged records can
        // be read through to the end.
        if (!cache.find("1")) cache.add("1", makeRecord("again"));
        EXPECT_TRUE(cache.find("1"));
        const auto list = cache.enumerate();
        while (const ReleasePtr<IDBEffectEntry> entry{list->next()}) {
            IDBEffectEntry::Record record;
            entry->getRecord(&record);
        }
    };
    forEachDamagedCopy(header, 60, [&](const std::string& copy) {
        // Both files are written each time, since use may add to them, and only one of the two is
        // damaged.
        host.write("cache/effects2b.hdr", copy);
        host.write("cache/effects2b.dat", data);
        use();
    });
    forEachDamagedCopy(data, 60, [&](const std::string& copy) {
        host.write("cache/effects2b.hdr", header);
        host.write("cache/effects2b.dat", copy);
        use();
    });
    testing::internal::GetCapturedStderr();
}
