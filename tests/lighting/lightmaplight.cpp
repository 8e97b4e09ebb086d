/*
 * Measures what lamps give to single points and texels of a small scene built from horizontal
 * panes. Points go through light(), which asks one lamp for one colour, flushes tarvix and hands
 * back a number; the last test calls litAll itself and so has to flush before it reads its texel.
 * Photons are checked by where they land in a photon map. Expected values are worked out by hand
 * from distance, opacity and angle.
 */
#include "lighting/lightmaplight.h"

#include "lighting/bakescene.h"
#include "lighting/photonmap.h"
#include "textures/texturedata.h"
#include "textures/texturekit.h"

using renderer::CLightmapLight;

namespace {

constexpr CVector3 up = {0, 1, 0};

// Red alone is enough, since the callers use lamps with three equal channels. The face normal
// decides whether the lamp is in front; a shading normal, if given, takes its place in the cosine.
float light(BakeScene& scene, const CLightmapLight& lamp, const CVector3& position, const CVector3& faceNormal = up,
            const CVector3* shadingNormal = nullptr) {
    ColorRGB color;
    lamp.lit(color, scene.tarvix, {position}, faceNormal, shadingNormal);
    scene.tarvix.flush();
    return color.r;
}

// White on one side.
std::shared_ptr<const renderer::CTextureDataCube> makeCube(D3DCUBEMAP_FACES side) {
    TextureKit kit;
    ComPtr<IDirect3DCubeTexture9> texture;
    kit.core.device()->CreateCubeTexture(1, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_SCRATCH, texture.put(), nullptr);
    // The index here is the slot in Faces, which starts with Z, unlike the Direct3D enumeration,
    // which starts with X. Another order would turn the cube.
    const D3DCUBEMAP_FACES order[] = {D3DCUBEMAP_FACE_POSITIVE_Z, D3DCUBEMAP_FACE_NEGATIVE_Z,
                                      D3DCUBEMAP_FACE_POSITIVE_X, D3DCUBEMAP_FACE_NEGATIVE_X,
                                      D3DCUBEMAP_FACE_POSITIVE_Y, D3DCUBEMAP_FACE_NEGATIVE_Y};
    renderer::CTextureDataCube::Faces faces;
    for (size_t i = 0; i < std::size(order); ++i) {
        texture->GetCubeMapSurface(order[i], 0, faces[i].put());
        TextureKit::fill(*faces[i], order[i] == side ? 0xFFFFFFFF : 0xFF000000);
    }
    return std::make_shared<const renderer::CTextureDataCube>(faces);
}

}  // namespace

TEST(LightmapLight, FadesWithTheDistanceAndEnds) {
    BakeScene scene;
    const renderer::CLightmapLightPoint lamp({.color = {1, 1, 1}}, {0, 10, 0}, 1);
    // The lamp hangs straight above, so the angle costs nothing and 1 / (1 + d²) remains: distance
    // 1 gives 1/2, distance 3 gives 1/10.
    EXPECT_FLOAT_EQ(light(scene, lamp, {0, 9, 0}), 0.5f);
    EXPECT_FLOAT_EQ(light(scene, lamp, {0, 7, 0}), 0.1f);
    // Distance 9.1 would leave 0.0119 and distance 9.2 leaves 0.0117; the cut-off lies between
    // them.
    EXPECT_GT(light(scene, lamp, {0, 0.9f, 0}), 0);
    EXPECT_EQ(light(scene, lamp, {0, 0.8f, 0}), 0) << "farther than anybody sees it";
    EXPECT_EQ(light(scene, lamp, {0, 10, 0}), 0) << "within the lamp";
    EXPECT_EQ(light(scene, lamp, {0, 9, 0}, {0, -1, 0}), 0) << "from behind";
    EXPECT_EQ(light(scene, lamp, {0, 9, 0}, {1, 0, 0}), 0) << "along the surface";
}

TEST(LightmapLight, ShinesThroughColouredGlass) {
    seedAllGenerators(1);
    BakeScene scene;
    scene.addPane(0);
    scene.addPane(4);
    // It shines along its own x axis, which points down.
    const CMatrix placement = {{{0, -1, 0}, {1, 0, 0}, {0, 0, 1}, {0, 2, 0}}};
    const renderer::CLightmapLightCubemap lamp({.color = {2, 2, 2}}, placement, 4,
                                               makeCube(D3DCUBEMAP_FACE_POSITIVE_X));
    const renderer::CLightmapLightCubemap bare({.color = {2, 2, 2}}, placement, 4, nullptr);
    // Below, above and beside the lamp at height 2. Just the first lies along the white face; the
    // bare lamp, which has no cube, supplies the full value to compare with.
    const std::pair<CVector3, float> places[] = {{{0, 1, 0}, 1}, {{0, 3, 0}, 0}, {{1, 2, 0}, 0}};
    for (const auto& [place, share] : places) {
        const CVector3 towards = (CVector3{0, 2, 0} - place);
        EXPECT_FLOAT_EQ(light(scene, lamp, place, towards), share * light(scene, bare, place, towards));
    }
    renderer::CPhotonMap map(scene.tarvix, 0, 0, true);
    lamp.shootPhotons(map, 10000, {}, nullptr);
    EXPECT_GT(map.photons[1].size(), 1000u);
    // The panes lie at heights 0 and 4, so a photon above 1 would have left through a black face.
    for (const renderer::Photon& photon : map.photons[1]) ASSERT_LT(photon.position.y, 1);
}

TEST(LightmapLight, CountsItsPhotons) {
    // Three photons are scaled by the power: 1.5 is cut to 1, a negative power gives none, and
    // 3e10 stops at the largest 32-bit number instead of wrapping.
    const std::pair<float, uint32_t> powers[] = {{0.5f, 1}, {-1, 0}, {1e10f, 0xFFFFFFFF}};
    for (const auto& [power, count] : powers)
        EXPECT_EQ(renderer::CLightmapLightDir({.color = {}, .photonPower = power}, {}).getPhotonCount(3), count)
            << power;
}

TEST(LightmapLight, PassesWhatIsNotOpaque) {
    BakeScene scene;
    scene.addPane(1, 0.3f);
    scene.addPane(2, 0.3f);
    const renderer::CLightmapLightDir sun({.color = {1, 1, 1}}, {0, -1, 0});
    const renderer::CLightmapLightPoint lamp({.color = {2, 2, 2}}, {1, 4, 1}, 4);
    const CVector3 leaning = {0.8f, 0.6f, 0}, away = {0.8f, -0.6f, 0};
    // Opacities add up: 1 - 0.3 - 0.3 = 0.4, where multiplying would give 0.49. The lamp below
    // agrees, as its colour 2 is halved at distance 4, its own range.
    EXPECT_FLOAT_EQ(light(scene, sun, {1, 0, 1}), 0.4f);
    EXPECT_FLOAT_EQ(light(scene, lamp, {1, 0, 1}), 0.4f);
    // Above both panes nothing is lost, so the cosine with the shading normal shows. It keeps its
    // sign as long as the face normal is towards the sun.
    EXPECT_FLOAT_EQ(light(scene, sun, {1, 3, 1}, up, &leaning), 0.6f);
    EXPECT_FLOAT_EQ(light(scene, sun, {1, 3, 1}, up, &away), -0.6f);
    scene.addPane(2.5f);
    EXPECT_EQ(light(scene, sun, {1, 0, 1}), 0);
}

TEST(LightmapLight, LightsTheSideWhereItArrives) {
    BakeScene scene;
    for (const size_t side : {0, 1}) {
        const float height = side == 0 ? 1.0f : -1.0f;
        const renderer::CLightmapLightDir sun({.color = {1, 0.5f, 0}}, {0, -height, 0});
        renderer::TexelLighting texel = {};
        texel.basis = {{{1, 0, 0}, {0, 0, 1}, up}};
        // The flags stand for sides 0 and 1, and just the unlit one is asked for. This call must
        // add nothing, because the same texel is used again below.
        EXPECT_FALSE(sun.litAll(texel, scene.tarvix, {}, side == 1, side == 0, nullptr)) << "nobody wants that side";
        EXPECT_TRUE(sun.litAll(texel, scene.tarvix, {}, true, true, nullptr));
        scene.tarvix.flush();
        EXPECT_EQ(texel.basisColors[side][2], (ColorRGB{1, 0.5f, 0}));
        EXPECT_EQ(texel.allColor[side], (ColorRGB{1, 0.5f, 0}));
        // The direction points to where the light comes from, scaled by 0.5, which equals (1 + 0.5
        // + 0) / 3.
        EXPECT_FLOAT_EQ(texel.direction[side].y, height * 0.5f);
        EXPECT_EQ(texel.allColor[1 - side], ColorRGB());
    }
}
