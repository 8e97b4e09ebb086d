/*
 * Describes small meshes, sends their text through the geometry import and looks at the tangents
 * and names that come out. describeSheet makes a grid of squares shaped by a function, and
 * Imported turns it into a geometry with its import data. host::importTangents then needs the
 * materials, the same description and the import data of that very geometry, so the tests keep all
 * three at hand.
 */
#include "host/meshdescription.h"

#include "foundation/streams.h"
#include "norvane/lighting.h"
#include "scene/scenekit.h"

#include <gtest/gtest.h>

#include <cmath>
#include <stdexcept>

using namespace renderer;

namespace {

struct Vertex {
    CVector3 position, normal;
    CVector2 uv;
};

// Squares in rows and columns, whose corners `place` puts somewhere for places from 0 to 1, to the right and downwards.
host::MeshDescription describeSheet(uint32_t squares, const std::function<Vertex(float x, float y)>& place) {
    host::MeshDescription mesh = {.materials = {{"sheet", ""}}};
    std::vector<host::MeshDescription::Corner> corners;
    const auto step = 1 / static_cast<float>(squares);
    // Both loops include the end, since a row of n squares has n + 1 corners. Two squares a side
    // give 9 corners, stored row by row.
    for (uint32_t y = 0; y <= squares; ++y)
        for (uint32_t x = 0; x <= squares; ++x) {
            const auto [position, normal, uv] = place(static_cast<float>(x) * step, static_cast<float>(y) * step);
            // Positions, normals and corners grow together, so one number, taken before the push,
            // fits all three.
            const auto number = static_cast<uint32_t>(corners.size());
            mesh.positions.push_back(position);
            mesh.normals.push_back(normal);
            corners.push_back({number, number, uv});
        }
    for (uint32_t y = 0; y < squares; ++y)
        for (uint32_t x = 0; x < squares; ++x) {
            // The corner below lies one row further on. With 2 squares, square (1, 1) begins at
            // corner 1 * 3 + 1 = 4 and the one under it is 4 + 3 = 7.
            const auto* const upper = &corners[y * (squares + 1) + x];
            const auto* const lower = upper + squares + 1;
            // Both triangles turn the same way round and share the edge from the upper right to
            // the lower left corner. For a flat sheet going down along -y this winding faces -z,
            // like the normals the tests give it.
            mesh.faces.push_back({{upper[0], upper[1], lower[0]}});
            mesh.faces.push_back({{upper[1], lower[1], lower[0]}});
        }
    return mesh;
}

struct Imported {
    Imported(SceneKit& kit, const host::MeshDescription& mesh, IMissingTextureCallback* missing = nullptr) {
        const std::string text = mesh.text();
        CMemoryReadStream source(text);
        // The import hands out its data through a raw pointer, and the ReleasePtr takes charge of
        // it.
        IGeneric* data = nullptr;
        geometry.reset(kit.geometry.createGeometryStatic(source, missing, &data));
        importData.reset(data);
    }

    ReleasePtr<IGeometryStatic> geometry;
    ReleasePtr<IGeneric> importData;
};

}  // namespace

TEST(MeshDescription, GivesMaterialsTangentsAlongTheirTextures) {
    constexpr CVector3 right = {1, 0, 0}, left = {-1, 0, 0}, up = {0, 1, 0}, down = {0, -1, 0};
    const struct {
        const char* name;
        CVector3 u, v;  // where they grow
    } cases[] = {{"plain", right, down}, {"mirrored", left, down}, {"upside down", right, up}, {"turned", down, left}};
    SceneKit kit(SceneKit::recording);
    for (const auto& [name, u, v] : cases) {
        const auto mesh = describeSheet(1, [&](float x, float y) {
            const CVector3 position = {x, -y, 0};
            // The texture coordinates grow along u and v at different rates, to show that only the
            // direction counts. In the mirrored case the corner at x = 1 gets 3 * -1 = -3, so the
            // texture grows to the left.
            return Vertex{position, {0, 0, -1}, {3 * dot(position, u), 2 * dot(position, v)}};
        });
        const Imported sheet(kit, mesh);
        host::importTangents(*sheet.geometry->getMaterials(), mesh, sheet.importData.get());
        const ReleasePtr<IGeomSampler> surface(sheet.geometry->createSampler(sheet.importData.get()));
        // Both triangles of the square are sampled, as each has to give the same direction.
        for (const uint32_t face : {0, 1}) {
            CVector3 tangent, binormal;
            surface->sampleTangent(&tangent, 0, face, 0.3f, 0.3f);
            surface->sampleBinormal(&binormal, 0, face, 0.3f, 0.3f);
            // For unit vectors this allows about 2.5 degrees.
            EXPECT_GT(dot(tangent, u), 0.999f) << name;
            EXPECT_GT(dot(binormal, v), 0.999f) << name;
        }
    }
}

// Or one would see the edges between faces.
TEST(MeshDescription, GivesFacesOfACurvedSurfaceTheSameTangentsWhereTheyMeet) {
    const auto mesh = describeSheet(2, [](float x, float y) {
        // Angles in radians on a unit ball, where a position is its own normal. `below` starts at
        // 0.5 to stay away from the pole, where all values of `around` would fall on one point.
        const float around = x, below = 0.5f + y;
        const CVector3 place = {std::sin(below) * std::sin(around), std::cos(below),
                                -std::sin(below) * std::cos(around)};
        return Vertex{place, place, {x, y}};
    });
    SceneKit kit(SceneKit::recording);
    const Imported ball(kit, mesh), other(kit, mesh);
    IMaterialList& materials = *ball.geometry->getMaterials();
    host::importTangents(materials, mesh, ball.importData.get());
    // The 3 * 3 corners stay 9 vertices. If faces disagreed about the tangent at a shared corner,
    // it would have to be split and the count would rise.
    EXPECT_EQ(materials.getMaterial(0)->getVertexCount(), 9u);
    // Import data from another import is refused even though it comes from the same mesh.
    EXPECT_THROW(host::importTangents(materials, mesh, other.importData.get()), std::runtime_error);
}

TEST(MeshDescription, KeepsNamesInAnyScript) {
    struct MissingTextures final : IMissingTextureCallback {
        void* query(uint32_t) override { return nullptr; }
        // Names are joined without a separator, so the comparison below also fails if a texture is
        // reported twice.
        void onMissingTexture(const WChar* name) override { names += name; }
        WText names;
    } missing;
    auto mesh = describeSheet(1, [](float x, float y) { return Vertex{{x, -y, 0}, {0, 0, -1}, {x, y}}; });
    // The description is UTF-8, while the callback gets UTF-16 without the file's extension. The
    // material's name has to come back as UTF-8, byte for byte.
    mesh.materials = {{"штукатурка", "стена.tga"}};
    SceneKit kit(SceneKit::recording);
    const Imported wall(kit, mesh, &missing);
    EXPECT_EQ(missing.names, u"стена");
    std::string name;
    CSafeString out(name);
    wall.geometry->getMaterials()->getMaterial(0)->getName(&out);
    EXPECT_EQ(name, "штукатурка");
}
