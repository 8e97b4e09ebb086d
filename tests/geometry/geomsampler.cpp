/*
 * Asks samplers for the weight, colour and normals at points of a textured wall, and compares the
 * answers with what the wall's own mesh and texture give. The kit creates the wall together with
 * its import data. A sampler is made from both, and a new one is created after the material or its
 * streams have changed.
 */
#include "geometry/geomsampler.h"

#include "foundation/values.h"
#include "prefabkit.h"
#include "scene/scenekit.h"

using namespace renderer;

namespace {

// A wall whose texture lets light through on its left half, two units wide around the origin.
struct SamplerKit : SceneKit {
    SamplerKit()
        : SceneKit(recording),
          window(addTexture(image(64, 64, [](UINT x, UINT) { return x < 32 ? 0x000000FF : 0xFF0000FF; }))) {
        // The texture is named by its id in base 36, so that the wall's description leads back to
        // the image made above. In that image the left half has alpha 0 and the right half alpha
        // 255.
        host.write("prefab/wall", importRigid(geometry, describeWall(uint64ToBase36(window) + ".tga")));
        geometry.prefabs().setKeepInitData(true);
        // The creation hands the import data out through this pointer. It is kept as long as the
        // wall, because the samplers and positionAt read it.
        IGeneric* data = nullptr;
        wall.reset(geometry.createGeometryRigid(nullptr, u"wall", &data));
        importData.reset(data);
        material = queryInterface<IMaterialStatic>(wall->getMaterials()->getMaterial(0));
    }

    ReleasePtr<IGeomSampler> createSampler() { return ReleasePtr<IGeomSampler>(wall->createSampler(importData.get())); }
    // Weights the corners by u, v and what remains of 1. For (0.8, 0.1) the third corner gets 0.1,
    // so the point lies close to the first corner.
    CVector3 positionAt(uint32_t face, float u, float v) const {
        const MaterialMesh& mesh = queryInterface<CRigidImportData>(importData.get())->source->materials[0]->mesh();
        const auto corner = [&](int k) { return mesh.positions[mesh.faces[face][k]]; };
        return corner(0) * u + corner(1) * v + corner(2) * (1 - u - v);
    }

    uint64_t window;
    ReleasePtr<IGeometryRigid> wall;
    ReleasePtr<IGeneric> importData;
    IMaterialStatic* material;
};

}  // namespace

TEST(GeomSampler, KnowsWhereLightPasses) {
    SamplerKit kit;
    kit.material->setTextureId(&kit.window, kit.importData.get());
    kit.material->setTextureFactor(0.5f, kit.importData.get());
    const ReleasePtr<IGeomSampler> sampler = kit.createSampler();
    for (const uint32_t face : {0u, 1u}) {
        EXPECT_TRUE(sampler->isVarying(face));
        for (const auto& [u, v] : {std::pair(0.8f, 0.1f), {0.1f, 0.8f}, {0.1f, 0.1f}}) {
            // Left of the origin alpha is 0 and so is the weight. On the right the full alpha is
            // multiplied by the texture factor of 0.5.
            const float expected = kit.positionAt(face, u, v).x < 0 ? 0 : 0.5f;
            EXPECT_FLOAT_EQ(sampler->sampleWeight(face, u, v), expected) << face << " " << u << " " << v;
        }
    }
    // Id 0 takes the texture away, so that a point gets the bare factor wherever it lies.
    const uint64_t none = 0;
    kit.material->setTextureId(&none, kit.importData.get());
    EXPECT_FLOAT_EQ(kit.createSampler()->sampleWeight(0, 0.1f, 0.8f), 0.5f);
    kit.material->setTextureFactor(0, kit.importData.get());
    EXPECT_EQ(kit.createSampler()->sampleWeight(0, 0.1f, 0.8f), 0);
}

TEST(GeomSampler, KnowsWhichWayTheSurfaceLooks) {
    SamplerKit kit;
    constexpr CVector3 front = {0, 0, -1};
    // The first pass reads the normals of the mesh and removes stream 0 at its end. The second
    // pass must get the same direction without them.
    for (const bool hasNormals : {true, false}) {
        const ReleasePtr<IGeomSampler> sampler = kit.createSampler();
        CVector3 normal, corners[3];
        sampler->sampleWeightAndNormal(1, 0.2f, 0.3f, nullptr, &normal);
        EXPECT_EQ(normal, front) << hasNormals;
        sampler->getCornerNormals(1, corners);
        for (const CVector3& corner : corners) EXPECT_EQ(corner, front) << hasNormals;
        sampler->sampleTangent(&normal, 0, 1, 0.2f, 0.3f);
        EXPECT_EQ(normal, front) << "it has no tangents";
        if (hasNormals) kit.material->removeStream(0, kit.importData.get());
    }
}

TEST(GeomSampler, FindsNothingBehindTheLastFace) {
    SamplerKit kit;
    const ReleasePtr<IGeomSampler> sampler = kit.createSampler();
    // Starts as white, so that the comparison below shows that the sampler has written black for a
    // face that does not exist. The wall has the faces 0 and 1.
    ColorRGB color = {1, 1, 1};
    sampler->sampleColor(&color, 2, 0, 0);
    EXPECT_EQ(color, ColorRGB());
    EXPECT_EQ(sampler->sampleWeight(2, 0, 0), 0);
    EXPECT_EQ(kit.wall->createSampler(nullptr), nullptr);
}

// The same questions for a wall read from a stream as static geometry, without the kit's texture.
// Its weight is a full 1.
TEST(GeomSampler, AnswersForStaticGeometryToo) {
    TestRooms rooms;
    const std::string description = describeWall("none.tga");
    CMemoryReadStream source(description);
    IGeneric* data = nullptr;
    const ReleasePtr<IGeometryStatic> wall(rooms.geometry.createGeometryStatic(source, nullptr, &data));
    const ReleasePtr<IGeneric> importData(data);
    const ReleasePtr<IGeomSampler> sampler(wall->createSampler(importData.get()));
    float weight = 0;
    CVector3 normal;
    sampler->sampleWeightAndNormal(1, 0.2f, 0.3f, &weight, &normal);
    EXPECT_EQ(weight, 1);
    EXPECT_EQ(normal, (CVector3{0, 0, -1}));
}
