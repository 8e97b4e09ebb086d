/*
 * Exercises the texture library from adding a picture under a name to saving it, reading it back
 * and rebuilding it from a master file. The test pictures append a short text for whatever is done
 * to them, so the end of a saved file tells which steps the library took and in which order. A
 * test builder hands out such pictures for rebuilds, and a kit joins builder, library and a
 * counter of reported changes. The tests compare files and descriptors on disk with what the
 * library says of its entries; the last ones cover the reader of animated files and the details
 * given about a stored picture.
 */
#include "damage.h"
#include "foundation/bytebuffer.h"
#include "foundation/streams.h"
#include "fulldisk.h"
#include "textures/texturekit.h"
#include "textures/texturelibrary.h"

using namespace renderer;

namespace {

constexpr D3DCOLOR red = 0xFFFF0000, blue = 0xFF0000FF;

// An animation of one frame, as far as the builder writes it.
std::string packed(const std::string& frame) {
    // The count of frames comes first, then the length of the one frame, then its bytes:
    // packed("ab") is 1, 2 and "ab" in ten bytes. A stored animation goes on with five bytes for
    // speed and interpolation, which callers append themselves.
    CByteBuffer file;
    file.writeValue<uint32_t>(1);
    file.writeValue<uint32_t>(frame.size());
    return file.bytes + frame;
}

// A picture of the builder that saves what it was given, and tells in its last bytes what was done to it.
template <typename Interface>
class TestPicture : public Interface {
public:
    explicit TestPicture(std::string content, uint32_t kind = ITBImageBase::flat)
        : content(std::move(content)), kind(kind) {}

    void* query(uint32_t) override { return nullptr; }
    uint32_t getKind() override { return kind; }
    bool saveToStream(IWOStream* stream) override {
        // For a pack the record goes inside the frame, so that the length counts it: content "f"
        // and done "format 4" give a frame of nine bytes.
        const std::string bytes = kind == ITBImageBase::pack ? packed(content + done) : content + done;
        return !failsToSave && stream->write(bytes.data(), static_cast<uint32_t>(bytes.size()));
    }
    bool saveToFile(const WChar*) override { return false; }
    IBase* getStorageInterface() override { return nullptr; }

    std::string content, done;
    uint32_t kind;
    bool failsToSave = false;
};

class TestImage final : public TestPicture<ITBImage> {
public:
    using TestPicture::TestPicture;

    // The copy takes along the record so far and both failure switches, so a picture set to fail
    // still does when the library works on a copy of it.
    TestImage* clone() override { return new TestImage(*this); }
    void generateMipmaps() override {}
    void convert(uint32_t format) override { compress("format " + std::to_string(format)); }
    // std::to_string writes six decimals, so 0.1f becomes "0.100000". The space parts this from
    // the "normals" that follows.
    void computeNormalMap(float amplitude) override { done += "heights " + std::to_string(amplitude) + ' '; }
    void remapNormalMap(uint32_t, const float*, const float*) override {}
    void scaleNormalMap(float) override {}
    void convertToNormalMapDXT() override { compress("normals"); }
    void setAlphaFromColour() override {}
    void applyGamma(float) override {}

    bool toolFails = false;

private:
    // Throws before the record changes, so a failed tool leaves no trace in the picture.
    void compress(const std::string& text) {
        if (toolFails) throw std::runtime_error("can't start process");
        done += text;
    }
};

class TestHdrImage final : public TestPicture<ITBHImage> {
public:
    using TestPicture::TestPicture;
    TestHdrImage* clone() override { return new TestHdrImage(*this); }
};

// Takes every file as a picture. A pack is one byte.
class TestBuilder final : public ITextureBuilder {
public:
    void* query(uint32_t) override { return nullptr; }
    ITBImage* loadImageFromMemory(const void*, uint32_t, bool*) override { return nullptr; }
    ITBImage* loadImageFromFile(const WChar* path, bool*) override {
        TestImage* image = load<TestImage>(path);
        // The library loads the pictures for a rebuild itself, out of the test's reach. The
        // builder's switch is how a test makes them fail.
        if (image) image->toolFails = toolFails;
        return image;
    }
    ITBImage* createImageFromPixels(const void*, uint32_t, uint32_t, bool) override { return nullptr; }
    ITBImage* createCubeImage(ITBImage* const*) override { return nullptr; }
    ITBImage* loadImagePack(IReadStream* stream) override {
        // Takes one byte and leaves the stream right behind it, where speed and flag follow in a
        // master file. An empty stream gives null.
        char byte;
        return stream->read(&byte, 1) ? new TestImage(std::string(1, byte), ITBImageBase::pack) : nullptr;
    }
    ITBImage* loadImagePackFromFile(const WChar*) override { return nullptr; }
    ITBImage* createImagePack() override { return nullptr; }
    ITBHImage* loadHDRImageFromMemory(const void*, uint32_t, bool*, bool*) override { return nullptr; }
    ITBHImage* loadHDRImageFromFile(const WChar* path, bool*, bool*) override { return load<TestHdrImage>(path); }

    bool toolFails = false;

private:
    template <typename Image>
    static Image* load(const WChar* path) {
        // Null when the file can't be opened, otherwise its whole content unchecked, so even "new"
        // serves as a picture.
        const File file = openFile(path, "rb");
        return file ? new Image(fileToMemory(file.get())) : nullptr;
    }
};

struct AddingKit : TextureKit {
    AddingKit() {
        // The library refers to this builder and its callback to this object, so the kit has to
        // stay at its address as long as the library lives.
        library = std::make_unique<CTextureLibrary>(textures.manager(), &builder, [this] { ++changes; });
    }

    // What an image saved: its picture lies in front.
    std::string done(const std::string& name, const std::string& content) const {
        // Expects the picture unchanged in front and returns what was appended, such as "format
        // 6". A shorter file gives "", since substr throws when it starts beyond the end.
        const std::string file = host.read("tex/" + name + ".tex");
        EXPECT_EQ(file.substr(0, content.size()), content);
        return file.size() < content.size() ? "" : file.substr(content.size());
    }
    std::string master(const std::string& name) const { return host.read("root/working/MasterTextures/" + name); }
    bool masterHolds(const std::string& name, std::string_view text) const {
        return master(name).find(text) != std::string::npos;
    }

    // Declared before the library so that it is destroyed after it.
    TestBuilder builder;
    std::unique_ptr<CTextureLibrary> library;
    int changes = 0;
};

}  // namespace

TEST(AddedTexture, IsStoredAsItsKindWantsIt) {
    AddingKit kit;
    const std::string picture = kit.flatImage(red);
    // One picture serves them all, so the saved files differ just in the record behind it.
    TestImage image(picture), heights(picture), normals(picture), frames(picture, ITBImageBase::pack);
    TestHdrImage hdr(picture);
    CTextureLibrary& library = *kit.library;

    // The first argument decides the format: 2 leads to format 6, which the descriptor calls DXT5,
    // and 7 to format 4, called DXT1.
    library.addColor(2, &image, u"walls/a");
    EXPECT_EQ(kit.done("walls/a", picture), "format 6");
    EXPECT_TRUE(kit.masterHolds("walls/a.xml", "<Descriptor type=\"color\" format=\"DXT5\""))
        << kit.master("walls/a.xml");
    library.addColor(7, &image, u"b");
    EXPECT_EQ(kit.done("b", picture), "format 4");
    EXPECT_TRUE(kit.masterHolds("b.xml", "format=\"DXT1\""));
    EXPECT_EQ(image.done, "") << "a copy was converted";
    library.addHdrColor(&hdr, u"c");
    EXPECT_EQ(kit.done("c", picture), "");
    // Heights are turned into normals first and compressed afterwards, so both steps show up in
    // this order. The descriptor keeps the height, which a rebuild needs.
    library.addHeightMap(0.1f, &heights, u"d");
    EXPECT_EQ(kit.done("d", picture), "heights 0.100000 normals");
    EXPECT_TRUE(kit.masterHolds("d.xml", "type=\"height-map\" height=\"0.1")) << kit.master("d.xml");
    library.addNormalMap(&normals, u"e");
    EXPECT_EQ(kit.done("e", picture), "normals");
    // Behind the pack lie the speed in four bytes, lowest first, and the flag for interpolation:
    // 30 is \x1e\0\0\0 and true is \1. The length 5 is given because the text contains zeros.
    library.addAnimated(3, &frames, u"f", 30, true);
    EXPECT_EQ(kit.host.read("tex/f.tex"), packed(picture + "format 2") + std::string("\x1e\0\0\0\1", 5));
    library.addAnimatedHeightMap(2, &frames, u"g", 1, false);
    EXPECT_EQ(kit.host.read("tex/g.tex"), packed(picture + "heights 2.000000 normals") + std::string("\1\0\0\0\0", 5));
    // A video gets an entry and an identifier but no file in the tex folder.
    const uint64_t video = library.addVideo(u"intro");
    EXPECT_GE(video, 1000u);
    EXPECT_FALSE(kit.host.vfs.exists(u"tex/intro.tex"));

    // Height maps and normal maps share type 4, and both kinds of animation type 2, so the type
    // alone doesn't tell how a texture was made.
    const uint32_t types[] = {0, 0, 1, 4, 4, 2, 2, 3};
    const WChar* names[] = {u"walls/a", u"b", u"c", u"d", u"e", u"f", u"g", u"intro"};
    for (size_t i = 0; i < std::size(types); ++i)
        EXPECT_EQ(library.getTextureInfo(library.findTextureID(names[i]))->getType(), types[i]) << i;
    // One report for each of the eight additions above; the refused ones come later.
    EXPECT_EQ(kit.changes, 8);
    EXPECT_THROW(library.addColor(0, &image, u"../outside"), std::exception);
    EXPECT_THROW(library.addVideo(u"C:/windows"), std::exception);
    // 0xD83D is the first half of a surrogate pair, and no second half follows. Such a name is
    // refused, while the same text is accepted as a category and must not keep the library from
    // being saved.
    constexpr WChar half[] = {u'a', 0xD83D, 0};
    EXPECT_THROW(library.addVideo(half), std::exception);
    library.setCategory(video, half);
    EXPECT_TRUE(library.save()) << "with half a character in it";
}

TEST(AddedTexture, TakesThePlaceOfItsNamesake) {
    AddingKit kit;
    TestImage first(kit.flatImage(red)), second(kit.flatImage(blue));
    const uint64_t identifier = kit.library->addColor(3, &first, u"wall");
    kit.library->setCategory(identifier, u"stone");
    // Bound before the texture is replaced and asked again afterwards: whoever holds an instance
    // must see the new picture without fetching it anew.
    const TextureSourcePtr bound = kit.library->getTexture(identifier, false)->createInstance();
    EXPECT_EQ(firstColor(bound->getD3DTexture(TextureKind::flat)), red);
    // Names are compared without regard to case, so this replaces the entry instead of adding one,
    // and the identifier stays valid.
    EXPECT_EQ(kit.library->addNormalMap(&second, u"WALL"), identifier);
    EXPECT_EQ(firstColor(bound->getD3DTexture(TextureKind::flat)), blue);
    EXPECT_EQ(kit.library->getTextureInfo(identifier)->getType(), 4u);

    // Turning the entry into a video removes the picture and its descriptor, yet the identifier
    // remains.
    EXPECT_EQ(kit.library->addVideo(u"wall"), identifier);
    EXPECT_FALSE(kit.host.vfs.exists(u"tex/wall.tex"));
    EXPECT_EQ(kit.master("wall.xml"), "");
}

TEST(AddedTexture, ReplacesTheFileOfAnImageThatWasNoEntry) {
    AddingKit kit;
    // Written past the library, so the manager has loaded an image for which there is no entry.
    // Adding under its name must refresh that image too, or one file would show two pictures.
    kit.host.write("tex/loose.tex", kit.flatImage(red));
    const TexturePtr image = kit.textures.manager().loadTextureFile(u"loose.tex", false);
    TestImage picture(kit.flatImage(blue));
    const uint64_t identifier = kit.library->addColor(3, &picture, u"loose");
    EXPECT_EQ(firstColor(kit.library->getTexture(identifier, false)->getBaseTexture().get()), blue);
    EXPECT_EQ(firstColor(image->getBaseTexture().get()), blue);
}

TEST(AddedTexture, LeavesTheOldOneWhenItCannotBeMade) {
    AddingKit kit;
    TestImage good(kit.flatImage(red)), uncompressed(kit.flatImage(blue)), unsaved(kit.flatImage(blue));
    uncompressed.toolFails = true;
    unsaved.failsToSave = true;
    const uint64_t identifier = kit.library->addColor(0, &good, u"wall");
    // Saving writes the description, so that there are three files to compare after the failures.
    ASSERT_TRUE(kit.library->save());
    const std::string file = kit.host.read("tex/wall.tex"), descriptor = kit.master("wall.xml");
    const std::string description = kit.master("wall#desc.xml");
    EXPECT_NE(description, "");

    // These two fail at different points: the first can't be compressed, the second is compressed
    // and then refuses to be written. Either way the old file must stay whole.
    EXPECT_THROW(kit.library->addNormalMap(&uncompressed, u"wall"), std::runtime_error);
    EXPECT_THROW(kit.library->addNormalMap(&unsaved, u"wall"), write_error);
    EXPECT_THROW(kit.library->addColor(0, nullptr, u"wall"), std::exception);
    // Nobody could show these.
    TestImage frames("frames", ITBImageBase::pack), cubes(kit.cubeImage(red), ITBImageBase::pack);
    // Refused in turn: a flat picture as an animation, a speed of 0, frames that are cubes, a flat
    // picture as animated heights, and a pack as a plain colour texture.
    EXPECT_THROW(kit.library->addAnimated(0, &good, u"wall", 30, false), std::exception);
    EXPECT_THROW(kit.library->addAnimated(0, &frames, u"wall", 0, false), std::exception);
    EXPECT_THROW(kit.library->addAnimated(0, &cubes, u"wall", 30, true), std::exception);
    EXPECT_THROW(kit.library->addAnimatedHeightMap(1, &good, u"wall", 30, false), std::exception);
    EXPECT_THROW(kit.library->addColor(0, &frames, u"wall"), std::exception);
    EXPECT_EQ(kit.host.read("tex/wall.tex"), file);
    EXPECT_EQ(kit.master("wall.xml"), descriptor);
    EXPECT_EQ(kit.master("wall#desc.xml"), description);
    EXPECT_EQ(kit.library->getTextureInfo(identifier)->getType(), 0u);

    // Under a new name there is nothing to fall back on. The entry is made all the same, and the
    // next addition that succeeds takes over its identifier.
    EXPECT_THROW(kit.library->addColor(0, &unsaved, u"new"), write_error);
    const uint64_t repaired = kit.library->findTextureID(u"new");
    EXPECT_NE(repaired, 0u);
    EXPECT_EQ(kit.library->addColor(0, &good, u"new"), repaired);
}

TEST(SavedLibrary, ComesBackAsItWas) {
    AddingKit kit;
    TestImage image(kit.flatImage(red));
    // The name needs escaping in XML and the category has letters beyond ASCII; both must survive
    // being written and read.
    const uint64_t wall = kit.library->addNormalMap(&image, u"stone & <wood>");
    kit.library->setCategory(wall, u"\u00e9t\u00e9");
    const uint64_t plain = kit.library->addColor(0, &image, u"plain");
    EXPECT_TRUE(kit.library->isModified());
    EXPECT_TRUE(kit.library->saveLibrary(false));
    EXPECT_TRUE(kit.library->isModified()) << "descriptions are still due";
    EXPECT_TRUE(kit.library->save());
    EXPECT_FALSE(kit.library->isModified());

    const auto check = [&] {
        kit.library = std::make_unique<CTextureLibrary>(kit.textures.manager(), &kit.builder, [] {});
        WText category;
        CSafeStringW holder(category);
        ASSERT_EQ(kit.library->findTextureID(u"stone & <wood>"), wall);
        kit.library->getTextureInfo(wall)->getCategory(&holder);
        EXPECT_EQ(category, u"\u00e9t\u00e9");
        EXPECT_EQ(kit.library->getTextureInfo(wall)->getType(), 4u);
        EXPECT_TRUE(kit.library->hasTexture(plain));
    };
    check();
    // Without the list, identifiers, type and category have to come from the other files on disk.
    std::filesystem::remove(kit.host.folder / "tex/library.xml");
    check();
}

// Hosts may answer each change with one of their own.
TEST(SavedLibrary, ToleratesWhatHostsDoWhenTheyHearOfChanges) {
    AddingKit kit;
    TestImage image(kit.flatImage(red));
    uint64_t removed = 0;
    kit.library = std::make_unique<CTextureLibrary>(kit.textures.manager(), &kit.builder, [&] {
        // Removes the entry while addColor is still running. Once it is gone the lookup gives 0,
        // so a further report can't lead to another removal, and addColor must still return the
        // identifier it gave.
        if (const uint64_t found = kit.library->findTextureID(u"unwanted")) kit.library->removeTexture(removed = found);
    });
    EXPECT_EQ(kit.library->addColor(0, &image, u"unwanted"), removed);

    int savings = 0;
    std::optional<FullDisk> disk;
    kit.library = std::make_unique<CTextureLibrary>(kit.textures.manager(), &kit.builder, [&] {
        // The disk fills up at the first report, when the texture is already written, so it is the
        // saving that fails. The limit of 10 ends the recursion should each failed saving report
        // again.
        if (!disk) disk.emplace(0);
        if (++savings < 10) kit.library->save();
    });
    kit.library->addColor(0, &image, u"a");
    EXPECT_EQ(savings, 2) << "for the texture, and because that failed";
    EXPECT_TRUE(kit.library->isModified());
}

TEST(SavedLibrary, KeepsInMindWhatCouldNotBeWritten) {
    AddingKit kit;
    TestImage image(kit.flatImage(red));
    kit.library->addColor(0, &image, u"a");
    kit.library->addColor(0, &image, u"b");
    const std::filesystem::path obstacle = kit.host.folder / "root/working/MasterTextures/a#desc.xml";
    // A folder with the name of the file makes writing that file fail.
    std::filesystem::create_directories(obstacle);
    EXPECT_FALSE(kit.library->save());
    EXPECT_TRUE(kit.library->isModified());
    std::filesystem::remove(obstacle);
    EXPECT_TRUE(kit.library->save());
    EXPECT_NE(kit.master("a#desc.xml"), "");
    EXPECT_NE(kit.master("b#desc.xml"), "");
}

TEST(RebuiltTexture, FollowsItsDescriptor) {
    AddingKit kit;
    TestImage old("old"), frames("old", ITBImageBase::pack);
    const uint64_t identifier = kit.library->addColor(0, &old, u"a");
    // The flag tells what the entry is before the rebuild; descriptor and master are then put on
    // disk. A master for an animation holds the pack in one byte, then speed and flag:
    // "f\5\0\0\0\1" is frame "f" at speed 5, interpolated. Refused are an unknown or missing
    // format, a height that is no number, a missing type or one in other case, and a change
    // between still and animated.
    const struct {
        bool animated;
        std::string descriptor, master, file;  // no file: refused
    } cases[] = {
        {false, "type='color' format='A8'", "new", "newformat 3"},
        {false, "type='color' format='DXT2'", "new", ""},
        {false, "type='color'", "new", ""},
        {false, "type='hcolor'", "new", "new"},
        {false, "type='height-map' height='1.5'", "new", "newheights 1.500000 normals"},
        {false, "type='height-map' height=''", "new", ""},
        {false, "type='height-map' height='x'", "new", ""},
        {false, "type='normal-map'", "new", "newnormals"},
        {false, "type='Color' format='A8'", "new", ""},
        {false, "format='A8'", "new", ""},
        {false, "type='animated' format='DXT1'", std::string("f\5\0\0\0\1", 6), ""},
        {true, "type='animated' format='DXT1'", std::string("f\5\0\0\0\1", 6),
         packed("fformat 4") + std::string("\5\0\0\0\1", 5)},
        {true, "type='animated-hmap' height='1'", std::string("f\5\0\0\0\0", 6),
         packed("fheights 1.000000 normals") + std::string("\5\0\0\0\0", 5)},
        {true, "type='color' format='A8'", "new", ""},
        {true, "type='animated' format='DXT1'", "", ""},
    };
    for (const auto& test : cases) {
        // Adding again resets entry and file, so no case depends on the one before. The descriptor
        // of the case must be written after this, since adding writes its own.
        if (test.animated)
            kit.library->addAnimated(0, &frames, u"a", 1, false);
        else
            kit.library->addColor(0, &old, u"a");
        const std::string before = kit.host.read("tex/a.tex");
        kit.host.write("root/working/MasterTextures/a.xml", "<Descriptor " + test.descriptor + "/>");
        kit.host.write("root/working/MasterTextures/a.dds", test.master);
        EXPECT_EQ(kit.library->rebuildFromMaster(identifier), !test.file.empty()) << test.descriptor;
        EXPECT_EQ(kit.host.read("tex/a.tex"), test.file.empty() ? before : test.file) << test.descriptor;
    }

    // Behind the pack just one of five bytes is left. A master that ends too early throws, where a
    // descriptor that doesn't fit gives false.
    kit.host.write("root/working/MasterTextures/a.dds", "f\5");
    kit.library->addAnimated(0, &frames, u"a", 1, false);
    EXPECT_THROW(kit.library->rebuildFromMaster(identifier), read_error);
    // No entry has this identifier. A video is refused as well, even with a usable descriptor at
    // its name.
    EXPECT_FALSE(kit.library->rebuildFromMaster(5));
    kit.library->addVideo(u"a");
    kit.host.write("root/working/MasterTextures/a.xml", "<Descriptor type='normal-map'/>");
    EXPECT_FALSE(kit.library->rebuildFromMaster(identifier));
}

TEST(RebuiltTexture, StaysAsItWasWhenTheToolFails) {
    AddingKit kit;
    TestImage old("old");
    const uint64_t identifier = kit.library->addColor(0, &old, u"a");
    const std::string before = kit.host.read("tex/a.tex");
    kit.host.write("root/working/MasterTextures/a.dds", "new");
    // The picture loaded for the rebuild throws when it is converted. The rebuild turns that into
    // false, whereas an addition lets the exception out.
    kit.builder.toolFails = true;
    EXPECT_FALSE(kit.library->rebuildFromMaster(identifier));
    EXPECT_EQ(kit.host.read("tex/a.tex"), before);
}

TEST(AnimatedFile, IsReadOnlyWhenAllIsThere) {
    // Two frames: the count, the lengths 3 and 1, the bytes of both without a gap, speed 30 and
    // the flag. That makes 4 + 8 + 4 + 5 = 21 bytes.
    const std::string frames("\2\0\0\0\3\0\0\0\1\0\0\0abcd\x1e\0\0\0\1", 21);
    const AnimatedFile file = readAnimatedFile(frames);
    EXPECT_EQ(file.frames, (std::vector<std::string_view>{"abc", "d"}));
    EXPECT_EQ(file.framesPerSecond, 30u);
    EXPECT_TRUE(file.interpolate);
    // Lengths 0 to 20, so even a file that lacks just the flag is refused.
    for (size_t size = 0; size < frames.size(); ++size)
        EXPECT_THROW(readAnimatedFile(frames.substr(0, size)), std::exception) << size;
    forEachDamagedCopy(frames, 2000, [](const std::string& content) {
        try {
            // The frames are views into content, not copies, so none may reach past its end. A
            // damaged file may be read or refused as long as this holds.
            for (const std::string_view frame : readAnimatedFile(content).frames)
                EXPECT_LE(frame.data() + frame.size(), content.data() + content.size());
        } catch (const std::exception&) {
            // refused
        }
    });
    // In order: no frames, more frames than could fit, a speed of 0, a frame longer than the file,
    // and a flag that is neither 0 nor 1.
    const std::string wrong[] = {std::string("\0\0\0\0\x1e\0\0\0\0", 9), std::string("\xff\xff\xff\xff\0\0\0\0", 8),
                                 std::string("\1\0\0\0\1\0\0\0a\0\0\0\0\0", 14),
                                 std::string("\1\0\0\0\xff\xff\xff\xff", 8) + "a\1\1\1\1\1",
                                 std::string("\1\0\0\0\1\0\0\0a\1\0\0\0\2", 14)};
    for (const std::string& content : wrong) EXPECT_THROW(readAnimatedFile(content), std::exception);
}

TEST(AdditionalInfo, DescribesTheFile) {
    AddingKit kit;
    TestImage flat(kit.flatImage(red, 8, 4, 3, D3DFMT_DXT5)), cube(kit.cubeImage(blue, 8));
    const auto describe = [&](uint64_t identifier) {
        return ReleasePtr<ITexAdditionalInfo>(kit.library->getTextureInfo(identifier)->getAdditionalInfo());
    };
    const auto text = [](ITexAdditionalInfo& info) {
        std::string file, format;
        CSafeString fileHolder(file), formatHolder(format);
        info.getFileFormat(&fileHolder);
        info.getFormatName(&formatHolder);
        return file + " " + format + " " + std::to_string(info.getLevelCount()) + " " +
               std::to_string(info.getMemorySize());
    };
    const uint64_t identifier = kit.library->addColor(0, &flat, u"flat");
    const auto info = describe(identifier);
    // The size counts one byte for each DXT5 texel: 8 * 4 + 4 * 2 + 2 * 1 = 42 for the three
    // levels.
    EXPECT_EQ(text(*info), "DDS DXT5 3 42");
    auto* details = queryInterface<ITexAdditionalInfo2D>(info.get());
    ASSERT_TRUE(details);
    EXPECT_EQ(details->getWidth() * 10 + details->getHeight(), 84u);

    std::vector<ColorRGBA> texels(8 * 4);
    details->readTexels(&texels[0].r);
    EXPECT_EQ(texels.back(), (ColorRGBA{1, 0, 0, 1}));
    // One texel more than the 3 * 2 asked for. It keeps its 5 when nothing is written past the
    // end.
    texels.assign(3 * 2 + 1, {5, 5, 5, 5});
    details->readTexelsResized(&texels[0].r, 3, 2);
    EXPECT_NEAR(texels[5].r, 1, 1e-5);
    EXPECT_EQ(texels[6].r, 5);
    // The details outlive the texture and then give transparent black, overwriting the red left in
    // the buffer.
    kit.library->removeTexture(identifier);
    details->readTexelsResized(&texels[0].r, 3, 2);
    EXPECT_EQ(texels[5], (ColorRGBA{0, 0, 0, 0}));

    // Six sides of 8 * 8 texels with four bytes each make 1536. A cube offers no 2D details, and a
    // video no details at all.
    const auto cubeInfo = describe(kit.library->addColor(0, &cube, u"cube"));
    EXPECT_EQ(text(*cubeInfo), "DDS A8R8G8B8 1 1536");
    EXPECT_EQ(queryInterface<ITexAdditionalInfo2D>(cubeInfo.get()), nullptr);
    EXPECT_EQ(describe(kit.library->addVideo(u"video")), nullptr);
}
