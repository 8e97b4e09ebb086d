/*
 * Loads images through a renderer whose texture folder the test has filled itself. One texture is
 * entered in library.xml and the other just lies in a folder, so both ways of finding an image are
 * taken. Requests that cannot be met must give null, and a failed load must also leave its message
 * in the host's sink.
 */
#include "norvane/image.h"
#include "testhost.h"
#include "textures/texturekit.h"

using namespace renderer;

TEST(RenderImages, ComeFromTheLibraryOrFromFiles) {
    // The file contents outlive the kit, which ends before the host is made.
    std::string eightByFour, twoByTwo;
    {
        TextureKit kit;
        eightByFour = kit.flatImage(0xFF112233, 8, 4, 1, D3DFMT_DXT5);
        twoByTwo = kit.flatImage(0xFF112233, 2, 2, 1, D3DFMT_DXT1);
    }
    TestHost host;
    const auto write = [&](const WChar* path, const std::string& bytes) {
        const ReleasePtr<IVfsWriter> file(host.files.openWriter(path, true));
        ASSERT_TRUE(file->write(bytes.data(), static_cast<uint32_t>(bytes.size())) && file->flush());
    };
    // These files must be there before createRenderer, since the library is loaded while the
    // renderer starts.
    write(u"tex/library.xml", "<Textures><Texture ID='RS' Filename='listed'/></Textures>");
    write(u"tex/listed.tex", eightByFour);
    write(u"tex/folder/loose.tex", twoByTwo);
    const TestRendererPtr renderer = host.createRenderer();
    ASSERT_TRUE(renderer) << host.failure();

    // The name differs in case from the entry in the library and is found all the same.
    const auto listed = host::owned(renderer->loadImage(u"LISTED", &host.sink));
    ASSERT_TRUE(listed);
    EXPECT_TRUE(listed->hasAlpha());
    uint32_t width, height;
    listed->getSize(&width, &height);
    // Both sizes in one number: 8 * 10 + 4 = 84.
    EXPECT_EQ(width * 10 + height, 84u);
    EXPECT_TRUE(host::owned(renderer->createImage(1000, &host.sink)));
    const auto loose = host::owned(renderer->loadImage(u"folder\\loose", &host.sink));
    ASSERT_TRUE(loose);
    EXPECT_FALSE(loose->hasAlpha());

    EXPECT_EQ(renderer->loadImage(u"nowhere", &host.sink), nullptr);
    EXPECT_EQ(host.failure(), "can't load image \"nowhere\"");
    EXPECT_EQ(renderer->createImage(999, &host.sink), nullptr);
    EXPECT_EQ(host.failure(), "can't load image");
    EXPECT_EQ(renderer->createImageRT(0, 4, true), nullptr);
    EXPECT_EQ(renderer->createImageCustom(1 << 20, 4, true), nullptr);
}
