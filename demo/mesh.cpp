/*
 * Computes shapes as lists of vertices and triangles and hands them to the renderer as if they had
 * been imported from a file. The shape functions fill a Mesh, describe turns it into a mesh
 * description, and createGeometry imports the text of that. setEffect then needs the same Mesh
 * again, to add tangents to what was imported. The texture coordinates are scaled so that textures
 * repeat.
 */
#include "mesh.h"

#include "foundation/math.h"
#include "foundation/streams.h"
#include "foundation/values.h"
#include "host/host.h"
#include "host/meshdescription.h"

#include <cmath>
#include <numbers>
#include <stdexcept>

using namespace renderer;

namespace {

// Positions and normals are pushed in step, so one index serves for both in a corner. The texture
// coordinates go into the corner itself. The number of indices in `faces` must be a multiple of
// three.
host::MeshDescription describe(const Mesh& mesh) {
    host::MeshDescription description = {.materials = {{"surface", ""}}};
    for (const Mesh::Vertex& vertex : mesh.vertices) {
        description.positions.push_back(vertex.position);
        description.normals.push_back(vertex.normal);
    }
    const auto corner = [&](size_t i) {
        const uint32_t vertex = mesh.faces[i];
        return host::MeshDescription::Corner{vertex, vertex, mesh.vertices[vertex].uv};
    };
    for (size_t i = 0; i < mesh.faces.size(); i += 3)
        description.faces.push_back({{corner(i), corner(i + 1), corner(i + 2)}});
    return description;
}

}  // namespace

Mesh turnOutline(const std::vector<CVector2>& outline, uint32_t sides) {
    Mesh mesh;
    float way = 0;
    for (size_t i = 0; i + 1 < outline.size(); ++i) {
        const CVector2 from = outline[i], step = outline[i + 1] - from;
        const float length = std::sqrt(dot(step, step));
        // Each line of the outline gets a ring with vertices of its own, so normals are not shared
        // across a corner and it stays sharp.
        const Mesh ring = makeGrid(sides, 1, [&](float x, float y) {
            const float angle = 2 * std::numbers::pi_v<float> * x, sine = std::sin(angle), cosine = -std::cos(angle);
            // The slope is the step turned by a quarter: straight down, (0, -1), gives (1, 0),
            // away from the axis. Neighbouring points must differ, or the length is 0.
            const CVector2 place = from + step * y, slope = CVector2{-step.y, step.x} / length;
            return Mesh::Vertex{{place.x * sine, place.y, place.x * cosine},
                                {slope.x * sine, slope.y, slope.x * cosine},
                                {-4 * x, way + length * y}};
        });
        // Taken before the ring's vertices are added, as its indices count from 0.
        const auto first = static_cast<uint32_t>(mesh.vertices.size());
        for (size_t corner = 0; corner < ring.faces.size(); ++corner) {
            // Of the two triangles of a square, one is flat where the outline meets the axis.
            const bool isUpper = corner / 3 % 2 == 0;
            if ((isUpper ? from : from + step).x > 0) mesh.faces.push_back(first + ring.faces[corner]);
        }
        mesh.vertices.insert(mesh.vertices.end(), ring.vertices.begin(), ring.vertices.end());
        // Lets the texture run on from one ring to the next without a break.
        way += length;
    }
    return mesh;
}

std::string describeMesh(const Mesh& mesh) {
    return describe(mesh).text();
}

void setEffect(IRenderer& renderer, IMaterialList& materials, const Mesh& mesh, const WChar* effect,
               IGeneric* importData) {
    // The description is made anew, so `mesh` must be the one that was imported. Material 0 is the
    // single one that describe writes.
    host::importTangents(materials, describe(mesh), importData);
    uint64_t identifier = 0;
    parseBase36(effect, identifier);
    materials.getMaterial(0)->setEffect(renderer.getEffectLibrary()->getEffect(identifier), importData);
}

// With a radius of 1, the normal is also the position. The last column lies on the first but has
// other texture coordinates, 4 instead of 0, so that the texture closes.
Mesh makeBall() {
    constexpr uint32_t columns = 64, rows = 32;
    constexpr float pi = std::numbers::pi_v<float>;
    Mesh mesh;
    for (uint32_t row = 0; row <= rows; ++row)
        for (uint32_t column = 0; column <= columns; ++column) {
            const float x = static_cast<float>(column) / columns, y = static_cast<float>(row) / rows;
            const float around = 2 * pi * x, down = pi * y;
            const CVector3 normal = {std::sin(down) * std::sin(around), std::cos(down),
                                     -std::sin(down) * std::cos(around)};
            mesh.vertices.push_back({normal, normal, {4 * x, 2 * y}});
        }
    const auto addFace = [&](uint32_t a, uint32_t b, uint32_t c) { mesh.faces.insert(mesh.faces.end(), {a, b, c}); };
    for (uint32_t row = 0; row < rows; ++row)
        for (uint32_t column = 0; column < columns; ++column) {
            const uint32_t corner = row * (columns + 1) + column, below = corner + columns + 1;
            // At the top pole the upper edge of a square shrinks to a point, at the bottom pole
            // the lower one, so one triangle is left out there.
            if (row > 0) addFace(corner, corner + 1, below);
            if (row + 1 < rows) addFace(corner + 1, below + 1, below);
        }
    return mesh;
}

void addPanel(Mesh& mesh, const Panel& panel) {
    const auto& [corner, across, down, textureSize] = panel;
    // Across to the right and down gives a normal towards the viewer. The two must not be
    // parallel.
    const CVector3 normal = normalizeVector3(cross(across, down));
    // A side of 3 with a texture size of 1.5 repeats the texture twice.
    const CVector2 end = {length(across) / textureSize, length(down) / textureSize};
    const auto first = static_cast<uint32_t>(mesh.vertices.size());
    mesh.vertices.push_back({corner, normal, {0, 0}});
    mesh.vertices.push_back({corner + across, normal, {end.x, 0}});
    mesh.vertices.push_back({corner + across + down, normal, end});
    mesh.vertices.push_back({corner + down, normal, {0, end.y}});
    for (const uint32_t vertex : {0, 1, 2, 0, 2, 3}) mesh.faces.push_back(first + vertex);
}

IGeometryStatic* createGeometry(IRenderer& renderer, const Mesh& mesh, const WChar* effect) {
    const std::string description = describeMesh(mesh);
    CMemoryReadStream source(description);
    IGeneric* importData = nullptr;
    IGeometryStatic* const geometry = renderer.createGeometryStatic(&source, nullptr, nullptr, &importData);
    // Takes hold before the check, so the import data is released on a throw as well as on return.
    // The geometry itself goes to the caller.
    const ReleasePtr<IGeneric> kept(importData);
    if (!geometry) throw std::runtime_error("Can't import a mesh");
    setEffect(renderer, *geometry->getMaterials(), mesh, effect, importData);
    return geometry;
}
