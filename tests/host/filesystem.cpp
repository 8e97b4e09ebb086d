/*
 * Exercises the folder file system and the layered one on real files, links and processes. The
 * fixture builds a data folder with links that stay inside or lead out, and its read helper turns
 * a path into content or the word "nothing". Writers are followed from opening through writing to
 * flush, the point at which the old file is replaced. The replaced fsync lets a test look at the
 * disk in the middle of a flush. The last tests lay a user's folder over the data.
 */
#include "host/filesystem.h"

#include "fulldisk.h"
#include "host/layeredfilesystem.h"
#include "host/owned.h"
#include "scratch.h"

#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <system.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <functional>

using host::owned;

namespace fs = std::filesystem;

namespace {

// Called before each sync while set. A test that sets it must empty it again, since its lambda
// refers to that test's locals.
std::function<void(int file)> whenSynced;

}  // namespace

// Takes the place of the system's own function in the whole program.
extern "C" int fsync(int file) {
    if (whenSynced) whenSynced(file);
    // Goes straight to the kernel, because calling fsync by name would end up here again.
    return static_cast<int>(syscall(SYS_fsync, file));
}

namespace {

// Puts a space after each name. A missing list and an empty one both give an empty text, so tests
// that care about the difference call list themselves.
std::string namesIn(IVfs& files, const WChar* folder, const WChar* pattern) {
    WText all;
    const auto list = owned(files.list(folder, pattern));
    for (uint32_t i = 0; list && i < list->count(); ++i) {
        WText name;
        CSafeStringW safe(name);
        list->getName(i, &safe);
        all += name + u" ";
    }
    return platform::toUtf8(all);
}

// A data folder with a secret beside it.
class FolderFileSystem : public testing::Test {
protected:
    FolderFileSystem() {
        fs::create_directories(root / "data/Tex");
        put("data/Tex/Wall.tex", "bricks");
        put("data/Größe.xml", "<a/>");
        put("secret.txt", "secret");
        // Link targets count from the folder of the link, so this one leaves the data folder. The
        // dangling one would create a file outside if a writer followed it, while inner.txt stays
        // within.
        fs::create_symlink("../secret.txt", root / "data/link.txt");
        fs::create_symlink("..", root / "data/out");
        fs::create_symlink("../fresh.txt", root / "data/dangling.txt");
        fs::create_symlink("Tex/Wall.tex", root / "data/inner.txt");
    }

    void put(const char* name, const char* content) const { std::ofstream(root / name) << content; }

    // What the file system delivers for a path; nothing when it has no such file.
    std::string read(const WChar* path) { return read(files(), path); }
    static std::string read(IVfs& files, const WChar* path) {
        const auto reader = owned(files.openReader(path));
        if (!reader) return "nothing";
        std::string content(reader->size(), 0);
        // Starts as true to show that a good read clears it.
        bool error = true;
        EXPECT_EQ(reader->read(content.data(), reader->size(), &error), content.size());
        EXPECT_FALSE(error);
        return content;
    }

    host::FolderFileSystem& files() {
        // Made at first use and then kept, so all calls of a test meet the same object.
        if (!files_) files_.emplace(root / "data");
        return *files_;
    }

    const fs::path root = scratchFolder();
    std::optional<host::FolderFileSystem> files_;
};

}  // namespace

TEST_F(FolderFileSystem, FindsFilesAsOtherSystemsNameThem) {
    for (const WChar* path : {u"Tex/Wall.tex", u"tex\\WALL.TEX", u"Tex/./x/..\\wall.tex", u"inner.txt"}) {
        EXPECT_EQ(read(path), "bricks") << platform::toUtf8(path);
    }
    // Letters are compared one for one, so ß does not match SS, while Ö does match ö.
    EXPECT_EQ(read(u"GRÖSSE.xml"), "nothing");
    EXPECT_EQ(read(u"GRÖßE.XML"), "<a/>");
    // Now two names differ only in case. The exact one wins, and the folder may still be written
    // in another case.
    put("data/Tex/wall.tex", "exact");
    EXPECT_EQ(read(u"Tex/wall.tex"), "exact");
    EXPECT_EQ(read(u"tex/Wall.tex"), "bricks");
}

TEST_F(FolderFileSystem, LetsNothingOut) {
    // Climbing up, links to files and folders, absolute paths and a bare link to a folder, in both
    // slash styles. Every operation has to refuse each of them, not only reading.
    const WChar* const paths[] = {
        u"../secret.txt", u"Tex\\..\\..\\secret.txt", u"link.txt",    u"out/secret.txt", u"OUT\\secret.txt",
        u"dangling.txt",  u"out/fresh.txt",           u"/etc/passwd", u"\\etc\\passwd",  u"out"};
    for (const WChar* path : paths) {
        WText nativePath;
        CSafeStringW safe(nativePath);
        EXPECT_EQ(read(path), "nothing") << platform::toUtf8(path);
        EXPECT_FALSE(owned(files().openWriter(path, true)));
        EXPECT_FALSE(owned(files().openStream(path, true)));
        EXPECT_FALSE(files().remove(path));
        EXPECT_FALSE(files().exists(path));
        EXPECT_FALSE(files().getNativePath(path, &safe));
    }
    // Both the dangling link and out/fresh.txt would have created this file.
    EXPECT_FALSE(fs::exists(root / "fresh.txt"));
    // A link that leads out is not even listed, though the list itself exists.
    EXPECT_EQ(owned(files().list(u"", u"link*"))->count(), 0u);
}

TEST_F(FolderFileSystem, ReplacesAFileOnlyWhenTheNewOneIsComplete) {
    const auto write = [&](const char* text, bool complete) {
        const auto writer = owned(files().openWriter(u"tex\\wall.tex", true));
        ASSERT_TRUE(writer);
        EXPECT_TRUE(writer->write(text, 5));
        auto* seekable = queryInterface<ISeekableWOStream>(writer.get());
        // Overwrites the second letter, so "stone" becomes "sXone" and the position ends at 2.
        // This shows that a writer can go back before it is flushed.
        EXPECT_TRUE(seekable->seek(1) && seekable->write("X", 1));
        EXPECT_EQ(seekable->tell(), 2u);
        EXPECT_TRUE(!complete || writer->flush());
    };
    // The writer is released without a flush, which must discard the new text and keep the old
    // file.
    write("stone", false);
    EXPECT_EQ(read(u"Tex/Wall.tex"), "bricks");
    write("stone", true);
    EXPECT_EQ(read(u"Tex/Wall.tex"), "sXone");
    EXPECT_EQ(owned(files().list(u"Tex", u"*"))->count(), 1u) << "something was left behind";
}

// A process that is killed while it saves cannot clean up after itself.
TEST_F(FolderFileSystem, RemovesWhatDeadProcessesLeftBehind) {
    const pid_t child = fork();
    if (child == 0) {
        // The writer is never released, and SIGKILL runs no destructors, so its unfinished file
        // stays on the disk.
        files().openWriter(u"Tex/Wall.tex", true)->write("half", 4);
        raise(SIGKILL);
    }
    waitpid(child, nullptr, 0);
    // These names only resemble a leftover. They belong to someone else and must survive the
    // cleaning.
    put("data/Tex/Wall.tex.new", "somebody's own");
    put("data/Tex/Wall.tex.old.new", "somebody's own");
    // Wall.tex, the leftover and the two foreign files. The next completed save removes just the
    // leftover.
    EXPECT_EQ(owned(files().list(u"Tex", u"*"))->count(), 4u);
    const auto writer = owned(files().openWriter(u"Tex/Wall.tex", true));
    EXPECT_TRUE(writer->write("stone", 5) && writer->flush());
    EXPECT_EQ(namesIn(files(), u"Tex", u"*"), "Wall.tex Wall.tex.new Wall.tex.old.new ");
}

// After a power cut, a disk holds what was waited for.
TEST_F(FolderFileSystem, WaitsForTheDiskBeforeItReplacesAFile) {
    const auto writer = owned(files().openWriter(u"Tex/Wall.tex", true));
    std::string waitedFor, replaced;
    whenSynced = [&](int file) {
        char content[6] = {};
        // Reads at a fixed place without moving the writer's position. The new text must already
        // be in the file when the sync begins, while the old file still stands under its name.
        EXPECT_EQ(pread(file, content, 5, 0), 5);
        waitedFor = content;
        replaced = read(u"Tex/Wall.tex");
    };
    EXPECT_TRUE(writer->write("stone", 5) && writer->flush());
    whenSynced = nullptr;
    EXPECT_EQ(waitedFor, "stone");
    EXPECT_EQ(replaced, "bricks");
}

TEST_F(FolderFileSystem, KeepsApartWhatTwoWriteAtOnce) {
    // Both writers are open on one name, so each needs an unfinished file of its own. Whoever
    // flushes last decides the content.
    const auto first = owned(files().openWriter(u"Tex/Wall.tex", true));
    const auto second = owned(files().openWriter(u"Tex/Wall.tex", true));
    EXPECT_TRUE(first->write("stone wall", 10) && second->write("wood", 4));
    EXPECT_TRUE(first->flush());
    EXPECT_EQ(read(u"Tex/Wall.tex"), "stone wall");
    EXPECT_TRUE(second->flush());
    EXPECT_EQ(read(u"Tex/Wall.tex"), "wood");
}

TEST_F(FolderFileSystem, ReportsAFullDisk) {
    std::optional<FullDisk> disk(100'000);
    const auto writer = owned(files().openWriter(u"Tex/Wall.tex", true));
    const std::string much(150'000, 'x');
    // Results are ignored here, as a write may succeed into a buffer. The failure has to be
    // remembered until flush reports it.
    for (size_t i = 0; i < much.size(); i += 100) writer->write(&much[i], 100);
    const bool flushed = writer->flush();
    // Gives the space back before the checks. The second flush must fail even so, because bytes
    // were lost in between.
    disk.reset();
    EXPECT_FALSE(flushed);
    EXPECT_FALSE(writer->flush()) << "the missing part does not come back";
    EXPECT_EQ(read(u"Tex/Wall.tex"), "bricks");
}

TEST_F(FolderFileSystem, ChangesFilesInPlace) {
    // With false a missing file is not created; with true even its folder is.
    EXPECT_FALSE(owned(files().openStream(u"cache/new.bin", false)));
    const auto stream = owned(files().openStream(u"cache/new.bin", true));
    ASSERT_TRUE(stream);
    char read[8] = {};
    bool error = true;
    // Reading and writing share one position: seek to 2, read 3 to reach 5, write 3 to reach 8. Of
    // the 8 bytes asked for next, only 2 are left, and that is no error.
    EXPECT_TRUE(stream->write("0123456789", 10) && stream->seek(2));
    EXPECT_EQ(stream->read(read, 3, &error), 3u);
    EXPECT_STREQ(read, "234");
    EXPECT_TRUE(stream->write("abc", 3));  // right behind what was read
    EXPECT_EQ(stream->tell(), 8u);
    EXPECT_EQ(stream->read(read, 8, &error), 2u);
    EXPECT_FALSE(error);
    EXPECT_EQ(stream->size(), 10u);
    EXPECT_TRUE(stream->flush());
    // Needs this-> because the local buffer hides the method.
    EXPECT_EQ(this->read(u"cache/new.bin"), "01234abc89");
    EXPECT_TRUE(files().remove(u"CACHE/NEW.BIN"));
    EXPECT_FALSE(files().exists(u"cache/new.bin"));
    EXPECT_FALSE(files().remove(u"cache")) << "a folder is no file";
}

TEST_F(FolderFileSystem, ListsWhatMatches) {
    for (const char* name : {"b#desc.xml", "A#Desc.XML", "desc.xml", "a#desc.xml.bak"})
        put((std::string("data/Tex/") + name).c_str(), "");
    const auto names = [&](const WChar* pattern) { return namesIn(files(), u"tex", pattern); };
    // The pattern has to fit the whole name, which rules out the .bak file, and case does not
    // count. A star may also stand for nothing, as before desc.xml in the next pattern.
    EXPECT_EQ(names(u"*#desc.xml"), "A#Desc.XML b#desc.xml ");
    EXPECT_EQ(names(u"*DESC*x*"), "A#Desc.XML a#desc.xml.bak b#desc.xml desc.xml ");
    EXPECT_EQ(names(u"wall.tex"), "Wall.tex ");
    // A missing folder gives null, not an empty list.
    EXPECT_FALSE(files().list(u"no folder", u"*"));
}

TEST_F(FolderFileSystem, LetsReadersMoveWithinAFile) {
    const auto reader = owned(files().openReader(u"Tex/Wall.tex"));
    auto* stream = queryInterface<IReadStream>(reader.get());
    ASSERT_TRUE(stream);
    char byte = 0;
    // The file has 6 bytes. From 5, a skip of 2 would pass the end and one of -6 would go before
    // the start; both fail and leave the position at 5.
    EXPECT_TRUE(stream->skip(5));
    EXPECT_FALSE(stream->skip(2));
    EXPECT_FALSE(stream->skip(-6));
    EXPECT_EQ(stream->tell(), 5u);
    EXPECT_EQ(stream->read(&byte, 1), 1u);
    EXPECT_EQ(byte, 's');
    EXPECT_EQ(stream->read(&byte, 1), 0u);
}

TEST_F(FolderFileSystem, LiesBelowWhatAUserChanges) {
    fs::create_directories(root / "user");
    put("data/Tex/Floor.tex", "tiles");
    host::LayeredFileSystem layers(root / "data", root / "user");
    const auto writer = owned(layers.openWriter(u"tex/wall.tex", true));
    ASSERT_TRUE(writer);
    EXPECT_TRUE(writer->write("stone", 5) && writer->flush());
    EXPECT_EQ(read(layers, u"Tex/Wall.tex"), "stone");
    EXPECT_EQ(read(layers, u"tex/floor.tex"), "tiles");
    EXPECT_EQ(read(u"Tex/Wall.tex"), "bricks") << "the data was changed";
    // Wall.tex exists in both layers under different spellings, but is listed once, with the
    // user's spelling.
    EXPECT_EQ(namesIn(layers, u"TEX", u"*"), "Floor.tex wall.tex ");
    EXPECT_FALSE(layers.list(u"no folder", u"*"));
}

// Tools leave theirs in the data, where a game could neither add to them nor remove those of an older renderer.
TEST_F(FolderFileSystem, HidesTheCachesOfTheData) {
    fs::create_directories(root / "user");
    fs::create_directories(root / "data/Cache");
    put("data/Cache/version", "old");
    host::LayeredFileSystem layers(root / "data", root / "user");
    // The path has to be resolved before it is compared, or the last spelling would slip past the
    // rule.
    for (const WChar* path : {u"Cache/version", u"cache\\version", u"./tex/../cache/version"}) {
        WText nativePath;
        CSafeStringW safe(nativePath);
        EXPECT_FALSE(layers.exists(path)) << platform::toUtf8(path);
        EXPECT_EQ(read(layers, path), "nothing");
        EXPECT_FALSE(owned(layers.openView(path)));
        // A native path is given although no file exists yet, and it points into the user's
        // folder, where a new cache belongs.
        EXPECT_TRUE(layers.getNativePath(path, &safe));
        EXPECT_TRUE(platform::toUtf8(nativePath).starts_with((root / "user").string())) << platform::toUtf8(nativePath);
    }
    EXPECT_EQ(namesIn(layers, u"cache", u"*"), "");

    const auto writer = owned(layers.openWriter(u"cache/version"));
    ASSERT_TRUE(writer);
    EXPECT_TRUE(writer->write("new", 3) && writer->flush());
    EXPECT_EQ(read(layers, u"cache/version"), "new");
    EXPECT_EQ(namesIn(layers, u"cache", u"*"), "version ");
}
