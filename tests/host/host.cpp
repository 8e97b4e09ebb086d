/*
 * Starts the host on scratch folders and looks at what its constructor leaves on the disk: the
 * user's folder, and a shader cache copied from the data at first. Temporary hosts stand for
 * single runs of a game, so a later one shows what survives.
 */
#include "host/host.h"

#include "scratch.h"

#include <fstream>

namespace fs = std::filesystem;

TEST(Host, MakesTheUsersFolderButNoContent) {
    const fs::path folder = scratchFolder();
    const std::string missing = (folder / "data").string();
    try {
        host::Host(missing, folder / "user");
        FAIL() << "there is no content";
    } catch (const std::runtime_error& error) {
        EXPECT_EQ(error.what(), "There is no folder " + missing);
        // The data folder is checked first, so a failed start leaves no trace.
        EXPECT_FALSE(fs::exists(folder / "user"));
    }
    fs::create_directory(missing);
    std::ofstream(folder / "data/read.txt") << "content";
    host::Host host(missing, folder / "saved/user");
    EXPECT_TRUE(host.files.exists(u"read.txt"));
    EXPECT_TRUE(fs::is_directory(folder / "saved/user"));
}

TEST(Host, BeginsWithTheShadersThatAGameBrings) {
    const fs::path folder = scratchFolder(), data = folder / "data", user = folder / "user";
    const auto read = [&](const char* name) {
        std::ifstream file(user / "cache" / name);
        return std::string(std::istreambuf_iterator<char>(file), {});
    };
    fs::create_directories(data / "cache");
    std::ofstream(data / "cache/version") << "1";
    // A plain copy would keep the file read-only, and the user's cache could not be updated.
    fs::permissions(data / "cache/version", fs::perms::owner_read);
    fs::create_directories(user / "cache.new");
    // An unfinished copy must be thrown away, not continued or renamed into place.
    std::ofstream(user / "cache.new/half") << "of a copy whose process was killed";

    host::Host(data, user);
    EXPECT_EQ(read("version"), "1");
    EXPECT_EQ(fs::status(user / "cache/version").permissions(), fs::perms::owner_read | fs::perms::owner_write);
    EXPECT_FALSE(fs::exists(user / "cache/half"));
    EXPECT_FALSE(fs::exists(user / "cache.new"));

    std::ofstream(user / "cache/version") << "2";
    // A cache that exists is not copied over again.
    host::Host(data, user);
    EXPECT_EQ(read("version"), "2") << "from then on they are the user's";
}
