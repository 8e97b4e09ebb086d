/*
 * Plays textures that change with time: animations read from a file and videos streamed by the
 * host. A manager makes the texture, createInstance gives a source with a time of its own, advance
 * moves that time on in nanoseconds, and prepare comes before getD3DTexture. The tests compare
 * colours at chosen moments, also after a lost device, a damaged file or a change of size.
 */
#include "textures/movingtextures.h"

#include "foundation/bytebuffer.h"
#include "textures/composerkit.h"
#include "textures/renderimages.h"
#include "textures/texturekit.h"

using namespace renderer;

namespace {

constexpr D3DCOLOR red = 0xFFFF0000, green = 0xFF00FF00, blue = 0xFF0000FF, white = 0xFFFFFFFF;

// Lays the file out as the number of frames, the size of each, their bytes back to back, the
// frames per second and the interpolate flag. The sizes all come before the first picture, hence
// two loops over the frames.
std::string animation(const std::vector<std::string>& frames, uint32_t framesPerSecond, uint8_t interpolate) {
    CByteBuffer file;
    file.writeValue<uint32_t>(frames.size());
    for (const std::string& frame : frames) file.writeValue<uint32_t>(frame.size());
    for (const std::string& frame : frames) file.bytes += frame;
    file.writeValue<uint32_t>(framesPerSecond);
    file.writeValue<uint8_t>(interpolate);
    return file.bytes;
}

D3DCOLOR shown(const TextureSourcePtr& source) {
    source->prepare(TextureKind::flat);
    return firstColor(source->getD3DTexture(TextureKind::flat));
}

}  // namespace

TEST(AnimatedTexture, ShowsItsFramesInTime) {
    TextureKit kit;
    kit.host.write(
        "tex/a.tex",
        animation({kit.flatImage(red), kit.flatImage(green), kit.flatImage(blue), kit.cubeImage(white)}, 30, 0));
    const TexturePtr texture = kit.textures.manager().loadAnimatedTexture(u"a.tex", false);
    ASSERT_TRUE(texture);
    EXPECT_EQ(kit.textures.manager().loadAnimatedTexture(u"a.tex", false), texture);
    // The three flat frames have one face each and the cube has six: nine faces of 4 by 4 texels
    // at 4 bytes make 576.
    EXPECT_EQ(kit.textures.manager().loadedTextureBytes(), (3u + 6) * 4 * 4 * 4);

    // At 30 per second a frame lasts 33,333,333.33 ns, just longer than this constant, so one such
    // step still shows red and 1 ns more shows green. Two frames end at 66,666,666.67 ns: a total
    // of 66,666,666 is still green and 66,666,667 is blue.
    constexpr uint32_t frame = 33'333'333;
    const struct {
        std::vector<uint32_t> steps;  // nanoseconds
        D3DCOLOR expected;
    } cases[] = {{{}, red},
                 {{frame}, red},
                 {{frame, 1}, green},
                 {{frame, 1, frame - 1}, green},
                 {{frame, 1, frame}, blue},
                 {{1'000'000'000}, blue},  // after thirty frames
                 {{frame + 1, 4'000'000'000}, green}};
    // The four frames repeat. One second is 30 frames and 30 % 4 = 2, blue; 33,333,334 ns and four
    // seconds more is just past 121 frames, and 121 % 4 = 1, green. Four billion still fits in a
    // 32-bit step.
    for (const auto& test : cases) {
        const TextureSourcePtr source = texture->createInstance();
        for (const uint32_t step : test.steps) source->advance(step);
        EXPECT_EQ(shown(source), test.expected) << test.steps.size();
    }
    const TextureSourcePtr source = texture->createInstance();
    source->advance(3 * frame + 1);
    source->prepare(TextureKind::cube);
    EXPECT_EQ(firstColor(source->getD3DTexture(TextureKind::cube)), white);
    EXPECT_EQ(shown(source), 0xFFFF00FF) << "a label that says what it is";
}

TEST(AnimatedTexture, KeepsItsFramesWhenTheFileIsDamaged) {
    TextureKit kit;
    const std::string sound = animation({kit.flatImage(red), kit.flatImage(green)}, 1, 1);
    kit.host.write("tex/a.tex", sound);
    const TexturePtr texture = kit.textures.manager().loadAnimatedTexture(u"a.tex", false);
    const TextureSourcePtr source = texture->createInstance();
    // At one frame per second this is just past the first frame, so the source stands on the
    // second one while the file is replaced beneath it.
    source->advance(1'000'000'001);

    // The first file lacks its last byte, the interpolate flag, and the second sets that flag for
    // a cube. Both are refused: a reload leaves the red frame in place, and a load returns
    // nothing.
    const std::string damaged[] = {sound.substr(0, sound.size() - 1), animation({kit.cubeImage(red)}, 1, 1)};
    for (const std::string& file : damaged) {
        kit.host.write("tex/a.tex", file);
        kit.textures.manager().reloadTexture(u"a.tex");
        EXPECT_EQ(firstColor(texture->getBaseTexture().get()), red);
        EXPECT_FALSE(kit.textures.manager().loadAnimatedTexture(u"a.tex", true));
    }
    kit.host.write("tex/a.tex", animation({kit.flatImage(blue, 8, 8), "no picture"}, 1, 1));
    kit.textures.manager().reloadTexture(u"a.tex");
    EXPECT_EQ(firstColor(texture->getBaseTexture().get()), blue);
    EXPECT_EQ(kit.textures.manager().loadedTextureBytes(), 8u * 8 * 4);
    // The source still stands on the second frame, which has no picture now; preparing it must get
    // through all the same.
    source->prepare(TextureKind::flat);
}

TEST(AnimatedTexture, BlendsItsFrames) {
    std::string file;
    {
        TextureKit pictures;
        file = animation({pictures.flatImage(0xFFC80000, 4, 4), pictures.flatImage(0xFF006432, 1, 1)}, 10, 1);
    }
    // Locals are destroyed in reverse order, so declaring the source before kit makes it outlive
    // the kit.
    TextureSourcePtr source;  // hosts may hold what they show for longer
    ComposerKit kit;
    kit.host.write("tex/a.tex", file);
    const TexturePtr texture = kit.textures.manager().loadAnimatedTexture(u"a.tex", false);
    ASSERT_TRUE(texture);
    source = texture->createInstance();
    IDirect3DDevice9& device = *kit.core.device();
    // Of passes in the middle of which materials ask for it: of mirrors, shadows, lines and what bends the picture.
    constexpr std::pair<D3DRENDERSTATETYPE, DWORD> states[] = {{D3DRS_CULLMODE, D3DCULL_CW},
                                                               {D3DRS_COLORWRITEENABLE, 0},
                                                               {D3DRS_FILLMODE, D3DFILL_WIREFRAME},
                                                               {D3DRS_ALPHABLENDENABLE, TRUE},
                                                               {D3DRS_BLENDOP, D3DBLENDOP_MAX}};
    const auto expect = [&](D3DCOLOR color) {
        kit.core.beginScene();
        for (const auto& [state, value] : states) device.SetRenderState(state, value);
        source->prepare(TextureKind::flat);
        kit.core.endScene();
        // Preparing a blend in the middle of a scene must leave the states of the pass as they
        // were, and must not be disturbed by them: with colour writes off, for instance, nothing
        // would be drawn.
        for (const auto& [state, value] : states) {
            DWORD kept = 0;
            device.GetRenderState(state, &kept);
            EXPECT_EQ(kept, value) << state;
        }
        auto* picture = static_cast<IDirect3DTexture9*>(source->getD3DTexture(TextureKind::flat));
        ASSERT_TRUE(picture);
        EXPECT_TRUE(
            matches(takePicture(picture), computePicture(4, 4, [=](int, int) { return color; }), {.difference = 1}));
    };
    expect(0xFFC80000);
    source->advance(50'000'000);
    // Ten frames per second last 100 ms each, so 50 ms is halfway from (200, 0, 0) to (0, 100,
    // 50), which gives (100, 50, 25) or 0x643219.
    expect(0xFF643219);
    // This makes 125 ms in all: three quarters of (0, 100, 50) and one quarter of (200, 0, 0) give
    // (50, 75, 37.5), or 0x324B26 when rounded.
    source->advance(75'000'000);
    expect(0xFF324B26);  // a quarter of the way back to the first

    devicehooks::loseDevice(kit.core.device());
    kit.core.primarySurface().present(nullptr, 0);
    ASSERT_TRUE(kit.core.tryRestoreDevice());
    expect(0xFF324B26);

    // The material has it as an image of the host.
    const ComPtr<CRImage> image(new CRImage(kit.textures.manager(), texture));
    source = image->createInstance();
    image->update(50'000'000);
    expect(0xFF643219);
}

namespace {

// Two frames of one colour each; the second comes when time passes.
struct Video final : IVideoHandler {
    // Counts itself in video.open for as long as it lives, so that a test can see whether a source
    // closes its stream. It refers to the Video, which must live longer.
    struct Stream final : IVideoStream {
        explicit Stream(Video& video) : video(video) { ++video.open; }
        ~Stream() override { --video.open; }
        void* query(uint32_t) override { return nullptr; }
        uint32_t getWidth() override { return video.width; }
        uint32_t getHeight() override { return video.height; }
        bool advance(uint32_t nanoseconds) override { return std::exchange(second, nanoseconds > 0) != second; }
        // Rows lie pitch bytes apart, so the offset is taken on char before the cast to pixels.
        // The values are not the colours shown: the tests expect 0xF05A51 to appear as 0xFFE60A0B
        // and 0x8080EB as white.
        void copyFrame(void* pixels, uint32_t pitch) override {
            ++video.copies;
            for (uint32_t y = 0; y < video.height; ++y)
                std::fill_n(reinterpret_cast<uint32_t*>(static_cast<char*>(pixels) + y * pitch), video.width,
                            second ? 0x8080EB : 0xF05A51);
        }

        Video& video;
        bool second = false;
    };

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void release() override {}
    IVideoStream* openStream(const WChar* name) override {
        return std::u16string_view(name) == u"intro" ? new Stream(*this) : nullptr;
    }

    uint32_t width = 4, height = 2;
    int open = 0, copies = 0;
};

}  // namespace

TEST(VideoTexture, ShowsTheFramesOfTheHost) {
    Video video;
    ComposerKit kit;
    kit.core.setHandler(&video);
    CTextureManager& textures = kit.textures.manager();
    const TexturePtr texture = textures.createVideoTexture(u"intro");
    TextureSourcePtr source = texture->createInstance();
    const auto look = kit.compose([](IImageComposerBuilder& graph) { graph.addImage(0); });
    const auto expect = [&](D3DCOLOR color) {
        kit.core.beginScene();
        source->prepare(TextureKind::flat);
        kit.core.endScene();
        auto* picture = static_cast<IDirect3DTexture9*>(source->getD3DTexture(TextureKind::flat));
        ASSERT_TRUE(picture);
        // From near, and from so far that it is a single pixel.
        const ComPtr<CRImageRef> image(new CRImageRef(textures, ComPtr<IDirect3DTexture9>(picture)));
        const IC_IMAGE images[] = {{image.get()}};
        for (const uint32_t width : {4u, 1u}) {
            EXPECT_TRUE(matches(kit.picture(width, 1, [&] { look->render({.images = images}); }),
                                computePicture(width, 1, [=](int, int) { return color; }), {.difference = 1}));
        }
    };
    expect(0xFFE60A0B);
    source->advance(0);
    expect(0xFFE60A0B);
    // Two prepares but one copy: a step of zero brings no new frame, so the pixels are not fetched
    // again.
    EXPECT_EQ(video.copies, 1);
    source->advance(40'000'000);
    expect(white);

    devicehooks::loseDevice(kit.core.device());
    kit.core.primarySurface().present(nullptr, 0);
    ASSERT_TRUE(kit.core.tryRestoreDevice());
    expect(white);
    source.reset();
    // The texture is still held here, so it is the source that owns the stream and closes it.
    EXPECT_EQ(video.open, 0);

    // For this name openStream returns null, yet there is a source and it shows black. The alpha
    // is masked, so it may have either value.
    source = textures.createVideoTexture(u"lost")->createInstance();
    EXPECT_EQ(shown(source) | 0xFF000000, 0xFF000000);
}

// Streams may not know their size before the first frame, and change it later.
TEST(VideoTexture, GrowsWithItsFrames) {
    Video video;
    ComposerKit kit;
    kit.core.setHandler(&video);
    CTextureManager& textures = kit.textures.manager();
    video.width = video.height = 0;
    const TextureSourcePtr source = textures.createVideoTexture(u"intro")->createInstance();
    kit.core.beginScene();
    EXPECT_EQ(shown(source), 0u);
    for (const uint32_t size : {4u, 64u, 2u}) {
        video.width = video.height = size;
        // A step of 0 puts the stream back on its first frame, so size 64 expects 0xFFE60A0B and
        // the other two white. The sizes go up and then down, and the texture has to follow both
        // ways.
        source->advance(size == 64 ? 0 : 1);
        EXPECT_EQ(shown(source) | 0xFF000000, size == 64 ? 0xFFE60A0B : white);
        D3DSURFACE_DESC desc;
        static_cast<IDirect3DTexture9*>(source->getD3DTexture(TextureKind::flat))->GetLevelDesc(0, &desc);
        EXPECT_EQ(desc.Width, size);
    }
    kit.core.endScene();
}
