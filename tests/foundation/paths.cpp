/*
 * Tables of paths with both kinds of slash pin down how a folder and a file are joined and how a
 * path is split.
 */
#include "foundation/paths.h"

#include <gtest/gtest.h>

TEST(Paths, FilesAreFoundFromTheirFolder) {
    const struct {
        WText folder, file, path;
    } cases[] = {
        {u"effect", u"static.xml", u"effect/static.xml"},
        {u"C:\\data", u"\\/tex/a.dds", u"C:/data/tex/a.dds"},
        {u"lib/old", u"..\\new\\.\\x.xml", u"lib/new/x.xml"},
        {u"lib", u"../../../x.xml", u"x.xml"},
        {u"/srv/data", u"a", u"/srv/data/a"},
        {u"", u"/etc/a", u"etc/a"},
    };
    // Results use forward slashes, a slash in front of the file does not make it absolute, and a
    // .. above the top is dropped.
    for (const auto& [folder, file, path] : cases) EXPECT_EQ(combinePath(folder, file), path);
}

TEST(Paths, PartsOfAPath) {
    const struct {
        WText path, folder, name, title;
    } cases[] = {
        {u"a\\b/c.old.txt", u"a\\b", u"c.old.txt", u"c.old"},
        {u"c.txt", u"", u"c.txt", u"c"},
        {u"v1.2/readme", u"v1.2", u"readme", u"readme"},
        {u"\\\\", u"", u"", u""},
    };
    // Only a dot in the file name can end the title: v1.2/readme gives readme.
    for (const auto& [path, folder, name, title] : cases) {
        EXPECT_EQ(getParentFolder(path), folder);
        EXPECT_EQ(getFileName(path), name);
        EXPECT_EQ(makeFileTitle(path), title);
    }
}
