/*
 * Changes single tables of a real font and checks that the text code copes with the result.
 * FontFile loads the system's Arial into memory, the test edits its bytes, and install makes it
 * the only font that fontconfig can find. That has to happen before a process first looks for
 * fonts, so each check runs in a child process, which answers with its exit code.
 */
#include "font/textline.h"
#include "scratch.h"

#include <fontconfig/fontconfig.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace {

// The system's Arial, to be changed and put in the place of all other fonts.
class FontFile {
public:
    // Asks fontconfig for the file as any program would, with both substitutions before the match.
    FontFile() {
        FcPattern* wanted = FcNameParse(reinterpret_cast<const FcChar8*>("Arial"));
        FcConfigSubstitute(nullptr, wanted, FcMatchPattern);
        FcDefaultSubstitute(wanted);
        FcResult result = FcResultNoMatch;
        FcPattern* found = FcFontMatch(nullptr, wanted, &result);
        FcChar8* path = nullptr;
        FcPatternGetString(found, FC_FILE, 0, &path);
        std::ifstream file(reinterpret_cast<const char*>(path), std::ios::binary);
        bytes_.assign(std::istreambuf_iterator<char>(file), {});
        // The path belongs to the pattern found, so the file is read before this.
        FcPatternDestroy(found);
        FcPatternDestroy(wanted);
        // Forgets the configuration loaded here, or the one from install would not be looked at in
        // the same process.
        FcFini();
    }

    // Font files store the highest byte first: 0x01 and 0x02 are read as 0x0102.
    uint32_t read(size_t at, int size) const {
        uint32_t value = 0;
        for (int i = 0; i < size; ++i) value = value << 8 | static_cast<uint8_t>(bytes_[at + i]);
        return value;
    }
    // Starts at the last byte and moves up, so the order is that of read. Bits beyond the size are
    // dropped.
    void write(size_t at, int size, uint32_t value) {
        for (int i = size; i-- > 0; value >>= 8) bytes_[at + i] = static_cast<char>(value);
    }

    size_t startOf(std::string_view table) const { return read(entryOf(table) + 8, 4); }

    // Takes over the old table's entry, so the directory keeps its size, for which the name must
    // have four letters. The content goes to the end of the file, and its start is noted before it
    // is added. The checksum stays.
    void replaceTable(std::string_view old, std::string_view name, std::string_view content) {
        const size_t entry = entryOf(old);
        bytes_.replace(entry, 4, name);
        write(entry + 8, 4, static_cast<uint32_t>(bytes_.size()));
        write(entry + 12, 4, static_cast<uint32_t>(content.size()));
        bytes_ += content;
    }

    // For a process that has not looked for fonts yet.
    void install() const {
        const std::filesystem::path folder = scratchFolder();
        std::ofstream(folder / "font.ttf", std::ios::binary) << bytes_;
        std::ofstream(folder / "fonts.conf") << "<fontconfig><dir>" << folder.native() << "</dir></fontconfig>";
        // Both streams were temporaries, so the files are complete and closed by now.
        setenv("FONTCONFIG_FILE", (folder / "fonts.conf").c_str(), 1);
    }

private:
    // Name, checksum, start and size of a table, four bytes each.
    size_t entryOf(std::string_view table) const {
        // The directory follows a header of 12 bytes and has 16 bytes for each table.
        size_t entry = 12;
        while (std::string_view(bytes_).substr(entry, 4) != table) entry += 16;
        return entry;
    }

    std::string bytes_;
};

}  // namespace

TEST(FontFileDeathTest, KerningNeverLeadsBackBeyondALetter) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    FontFile file;
    const size_t table = file.startOf("kern"), pairs = file.read(table + 10, 2);
    // A pair has two glyphs of two bytes each and then its distance. 0x8000 is the lowest signed
    // value, -32768, so each pair pulls as far back as it can.
    for (size_t pair = 0; pair < pairs; ++pair) file.write(table + 18 + pair * 6 + 4, 2, 0x8000);
    const auto staysAhead = [&] {
        file.install();
        font::Typeface typeface("Arial", 20, 400, false);
        font::Fine least = 0;
        // The line starts at 0, so this falls below only if the pen ever does.
        font::walkLine(typeface, u"AVAVAV",
                       [&](const font::Character&, font::Fine pen, size_t) { least = std::min(least, pen); });
        return least == 0;
    };
    // Success has to become exit code 0, hence the negation.
    EXPECT_EXIT(std::exit(!staysAhead()), testing::ExitedWithCode(0), "");
}

TEST(FontFileDeathTest, OutlinesAreDrawnWhereThereAreBitmapsToo) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    using namespace std::string_literals;
    // One bitmap of a single byte for each of 4,096 glyphs, for letters of 16 pixels.
    const std::string places =
        "\0\2\0\0\0\0\0\1"s                        // version, sizes
        "\0\0\0\x38\0\0\0\x1C\0\0\0\1\0\0\0\0"s +  // where they are listed
        std::string(24, '\1') +
        "\0\0\x0F\xFF\x10\x10\1\1"s                        // glyphs, pixels, depth
        "\0\0\x0F\xFF\0\0\0\x08\0\2\0\5\0\0\0\4\0\0\0\1"s  // all of one size
        "\1\x08\0\1\x08\0\0\x08"s;                         // which is this
    FontFile file;
    file.replaceTable("GPOS", "EBLC", places);
    // Four bytes of version, then one byte for each glyph, as the sizes above promise.
    file.replaceTable("GSUB", "EBDT", "\0\2\0\0"s + std::string(4096, '\xFF'));
    const auto showsOutline = [&] {
        file.install();
        font::Typeface typeface("Arial", 18, 400, false);
        const font::Character& letter = typeface.character(U'A');
        // The bitmaps are one pixel high, so more than 10 rows can only come from the outline.
        return letter.visible && typeface.rasterize(letter, 0).height > 10;
    };
    EXPECT_EXIT(std::exit(!showsOutline()), testing::ExitedWithCode(0), "");
}

TEST(FontFileDeathTest, SymbolsAreFoundByTheirLetters) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    FontFile file;
    const size_t table = file.startOf("cmap"), encodings = file.read(table + 2, 2);
    // An entry starts with platform and encoding, two bytes each: 3 << 16 makes them 3 and 0,
    // which means symbols. No Unicode table is left to look in.
    for (size_t i = 0; i < encodings; ++i) file.write(table + 4 + i * 8, 4, 3 << 16);  // all symbols
    const size_t names = file.startOf("post");
    file.write(names, 4, 0x30000);  // glyphs have no names
    const auto findsGlyph = [&] {
        file.install();
        // Glyph 0 would mean that the letter was not found.
        return font::Typeface("Arial", 18, 400, false).character(U'A').glyph != 0;
    };
    EXPECT_EXIT(std::exit(!findsGlyph()), testing::ExitedWithCode(0), "");
}
