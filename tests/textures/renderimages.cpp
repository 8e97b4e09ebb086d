/*
 * Covers images that hosts create and fill themselves: custom images written through lock and
 * unlock, and render target images that are drawn into. Both are textures of the manager and can
 * be shown by materials or by 2D drawing. Custom images are checked for their alpha and lifetime.
 * Render targets are checked for what happens when the device is lost or a creation fails, since
 * their surfaces are then replaced and must be fetched again.
 */
#include "textures/renderimages.h"

#include "textures/texturekit.h"

#include <cstring>

using namespace renderer;

namespace {

// Copies row by row because rows in the locked image lie pitch bytes apart, which may be more than
// width * 4. The colours must hold width * height entries. A failed ASSERT_TRUE leaves just this
// function, not the test that called it.
void write(IImageCustom& image, uint32_t width, uint32_t height, const std::vector<D3DCOLOR>& colors) {
    uint32_t pitch = 0;
    auto* pixels = static_cast<char*>(image.lock(&pitch));
    ASSERT_TRUE(pixels);
    for (uint32_t y = 0; y < height; ++y) std::memcpy(pixels + y * pitch, &colors[y * width], width * sizeof(D3DCOLOR));
    image.unlock();
}

}  // namespace

TEST(RenderImage, TellsItsOpacity) {
    TextureKit kit;
    const std::vector<D3DCOLOR> colors = {0x10FFFFFF, 0x20000000, 0x30000000, 0x40000000, 0x50000000, 0x60000000};
    const ComPtr<CRImageCustom> image(new CRImageCustom(kit.textures.manager(), 3, 2, true));
    write(*image, 3, 2, colors);
    EXPECT_TRUE(image->hasAlpha());
    // Six texels need six bytes; the seventh must keep its 1, which shows that nothing is written
    // past the end.
    std::vector<uint8_t> alpha(7, 1);
    image->readAlpha(alpha.data(), nullptr);
    EXPECT_EQ(alpha, (std::vector<uint8_t>{0x10, 0x20, 0x30, 0x40, 0x50, 0x60, 1}));

    // The right and bottom edges are exclusive, so this takes texels 1 and 2 of both rows, packed
    // without gaps: 0x20, 0x30, 0x50, 0x60.
    const Rect corner = {1, 0, 3, 2};
    std::ranges::fill(alpha, 1);
    image->readAlpha(alpha.data(), &corner);
    EXPECT_EQ(alpha, (std::vector<uint8_t>{0x20, 0x30, 0x50, 0x60, 1, 1, 1}));

    // These rectangles start left of the image, end beyond its width of 3, or have their right
    // edge before the left. The last one's width, INT32_MAX - INT32_MIN, does not fit in 32 signed
    // bits. Nothing may be written for them, which the null buffer would reveal by a crash.
    for (const Rect& outside :
         {Rect{-1, 0, 2, 2}, Rect{0, 0, 4, 2}, Rect{2, 0, 1, 1}, Rect{INT32_MIN, 0, INT32_MAX, 1}})
        image->readAlpha(nullptr, &outside);

    const ComPtr<CRImageCustom> opaque(new CRImageCustom(kit.textures.manager(), 3, 2, false));
    write(*opaque, 3, 2, colors);
    EXPECT_FALSE(opaque->hasAlpha());
    opaque->readAlpha(alpha.data(), nullptr);
    EXPECT_EQ(alpha, (std::vector<uint8_t>{255, 255, 255, 255, 255, 255, 1}));
}

TEST(RenderImage, IsATextureForMaterials) {
    TextureKit kit;
    ComPtr<CRImageCustom> image(new CRImageCustom(kit.textures.manager(), 4, 4, true));
    IDirect3DBaseTexture9* texture = image->getD3DTexture().get();
    EXPECT_EQ(image->getMemorySize(), 64u);
    const TextureSourcePtr bound = image->createInstance();
    EXPECT_EQ(bound->getTextureObject(), image.get());
    // This drops the test's own reference, so from here the source alone keeps the image and the
    // raw texture pointer valid.
    image.reset();
    EXPECT_EQ(bound->getD3DTexture(TextureKind::flat), texture) << "the material keeps it";
    bound->prepare(TextureKind::cube);
    EXPECT_EQ(firstColor(bound->getD3DTexture(TextureKind::cube)), 0xFFFF00FF);
}

TEST(RenderTargetImage, ComesBackEmptyAfterALoss) {
    TextureKit kit;
    const ComPtr<CRImageRT> image(new CRImageRT(kit.textures.manager(), 8, 4, false));
    EXPECT_FALSE(image->isContentLost());
    ID3DSurface* target = queryInterface<ID3DSurface>(image->getTargetSurface());
    ASSERT_TRUE(target);
    EXPECT_EQ(target->getDepthSurface(), nullptr);
    image->ensureDepth();
    IDirect3DSurface9* depth = target->getDepthSurface();
    EXPECT_TRUE(depth);
    image->ensureDepth();
    EXPECT_EQ(target->getDepthSurface(), depth);

    devicehooks::loseDevice(kit.core.device());
    target->lock();  // somebody draws into it
    kit.core.discardDeviceObjects();
    EXPECT_EQ(image->getTargetSurface(), nullptr);
    // Clearing the mark while there is no surface must not hide the loss: after the restore the
    // image still reports lost content, until it is cleared again.
    image->clearContentLost();
    uint32_t width = 1, height = 1;
    image->getSize(&width, &height);
    EXPECT_EQ(width, 0u);
    EXPECT_FALSE(image->hasAlpha());
    // Direct3D 9 refuses to reset a device while resources in its default pool still exist, so the
    // lock taken above must not keep the old surface alive.
    ASSERT_TRUE(kit.core.tryRestoreDevice()) << "nothing of the image may keep the device from coming back";
    target->unlock();

    EXPECT_TRUE(image->isContentLost());
    image->clearContentLost();
    EXPECT_FALSE(image->isContentLost());
    target = queryInterface<ID3DSurface>(image->getTargetSurface());
    ASSERT_TRUE(target);
    // The depth surface was asked for before the loss and comes back without another ensureDepth.
    EXPECT_TRUE(target->getDepthSurface());
    image->getSize(&width, &height);
    EXPECT_EQ(width, 8u);
}

TEST(RenderTargetImage, SurvivesAShortageOfMemory) {
    TextureKit kit;
    const ComPtr<CRImageRT> first(new CRImageRT(kit.textures.manager(), 8, 4, true));
    // Makes the next texture creation fail once. The second image must still get its surface, at
    // the price of the first one's content.
    devicehooks::failCreations(devicehooks::Kind::texture, 1);
    const ComPtr<CRImageRT> second(new CRImageRT(kit.textures.manager(), 8, 4, true));
    EXPECT_TRUE(second->getTargetSurface());
    EXPECT_TRUE(first->isContentLost()) << "it was given up and built again";

    devicehooks::failCreations(devicehooks::Kind::depthStencil, 1);
    second->ensureDepth();
    EXPECT_TRUE(queryInterface<ID3DSurface>(second->getTargetSurface())->getDepthSurface());
}

TEST(RenderImages, LetAFrameEndAfterAShortageOfMemory) {
    TestRooms rooms;
    Core& core = rooms.core;
    const auto image = host::owned(rooms.textures.createImageRT(4, 4, true));
    const auto inner = host::owned(rooms.textures.createImageRT(2, 2, true));
    core.beginScene();
    ASSERT_TRUE(core.pushTarget(image->getTargetSurface()));
    ASSERT_TRUE(core.pushTarget(inner->getTargetSurface()));
    devicehooks::failCreations(devicehooks::Kind::texture, 1);
    host::owned(rooms.textures.createImageCustom(2, 2, true));  // all other textures are built again for it
    // Targets are popped in the reverse order of the pushes, inner first. The failed creation has
    // replaced their surfaces while both were pushed, so the device must be drawing into the new
    // surface each time, or the pop would not match.
    for (IImageRT* const drawn : {inner.get(), image.get()}) {
        ComPtr<IDirect3DSurface9> target;
        core.device()->GetRenderTarget(0, target.put());
        EXPECT_EQ(target.get(), queryInterface<ID3DSurface>(drawn->getTargetSurface())->getSurface());
        EXPECT_TRUE(core.popTarget(drawn->getTargetSurface()));
    }
    EXPECT_TRUE(core.endScene());
}

TEST(RenderImages, AreDrawnIntoAndShown) {
    TestRooms rooms({.configuration = TestRooms::drawing});
    Core& core = rooms.core;
    const auto target = host::owned(rooms.textures.createImageRT(4, 4, true));
    const auto custom = host::owned(rooms.textures.createImageCustom(2, 2, true));
    const std::vector<D3DCOLOR> colors = {0xFFFF0000, 0xFF00FF00, 0xFF0000FF, 0xFFFFFFFF};
    write(*custom, 2, 2, colors);
    IDrawing2D& drawing = rooms.overlay.drawing2D();
    core.beginScene();
    ASSERT_TRUE(core.pushTarget(target->getTargetSurface()));
    target->getTargetSurface()->clear({0, 0, 0, 1});
    drawing.drawImageAt(custom.get(), {1, 1});
    // The target has to be popped before it is drawn, so that the next call goes to the screen and
    // not into the image itself.
    ASSERT_TRUE(core.popTarget(target->getTargetSurface()));
    drawing.drawImageAt(target.get(), {0, 0});
    core.endScene();

    std::vector<uint32_t> pixels(64 * 48);
    ASSERT_TRUE(core.primarySurface().readPixels(pixels.data()));
    const auto at = [&](size_t x, size_t y) { return pixels[y * 64 + x] | 0xFF000000; };
    EXPECT_EQ(at(0, 0), 0xFF000000);
    // The 2 by 2 image was drawn at (1, 1) of the target, and the target at (0, 0) of the screen,
    // so its texels land on x and y of 1 and 2. Pixel (0, 0) shows the black of the clear.
    EXPECT_EQ((std::vector{at(1, 1), at(2, 1), at(1, 2), at(2, 2)}), colors);
}
