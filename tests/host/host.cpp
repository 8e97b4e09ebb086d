#include "host/host.h"

#include "scratch.h"

#include <fstream>

TEST(Host, MakesTheUsersFolderButNoContent) {
    const std::filesystem::path folder = scratchFolder();
    const std::string missing = (folder / "data").string();
    try {
        host::Host(missing, folder / "user");
        FAIL() << "there is no content";
    } catch (const std::runtime_error& error) {
        EXPECT_EQ(error.what(), "There is no folder " + missing);
        EXPECT_FALSE(std::filesystem::exists(folder / "user"));
    }
    std::filesystem::create_directory(missing);
    std::ofstream(folder / "data/read.txt") << "content";
    host::Host host(missing, folder / "saved/user");
    EXPECT_TRUE(host.files.exists(u"read.txt"));
    EXPECT_TRUE(std::filesystem::is_directory(folder / "saved/user"));
}
