#pragma once

#include "norvane/geometry.h"
#include "norvane/renderer.h"

#include <string>
#include <vector>

// Shapes that a scene computes.
struct Mesh {
    struct Vertex {
        CVector3 position, normal;
        CVector2 uv;
    };

    std::vector<Vertex> vertices;
    std::vector<uint32_t> faces;  // three vertices each, clockwise from outside
};

// Rows and columns of vertices, which `place` puts somewhere for places from 0 to 1.
template <typename Place>
Mesh makeGrid(uint32_t across, uint32_t down, const Place& place) {
    Mesh mesh;
    for (uint32_t y = 0; y <= down; ++y)
        for (uint32_t x = 0; x <= across; ++x)
            mesh.vertices.push_back(place(static_cast<float>(x) / static_cast<float>(across),
                                          static_cast<float>(y) / static_cast<float>(down)));
    for (uint32_t y = 0; y < down; ++y)
        for (uint32_t x = 0; x < across; ++x) {
            const uint32_t corner = y * (across + 1) + x, below = corner + across + 1;
            mesh.faces.insert(mesh.faces.end(), {corner, corner + 1, below, corner + 1, below + 1, below});
        }
    return mesh;
}

// What a potter turns: an outline around the upright axis, from the top on the outside down. `x` is the distance to the
// axis. Corners of the outline stay sharp.
Mesh turnOutline(const std::vector<CVector2>& outline, uint32_t sides);

// As a modelling program would export it.
std::string describeMesh(const Mesh& mesh);

// Around the origin, with a radius of 1.
Mesh makeBall();
// Flat, from its upper left corner on, with a texture that covers a square of this size. May be part of another mesh.
struct Panel {
    CVector3 corner, across, down;
    float textureSize = 1;
};
void addPanel(Mesh& mesh, const Panel& panel);

// For what was imported from the description of the mesh, with its import data: gives it an effect of the library, by
// its ID there.
void setEffect(renderer::IRenderer& renderer, renderer::IMaterialList& materials, const Mesh& mesh, const WChar* effect,
               IGeneric* importData);

// As scenery with one material. Throws when it cannot be made.
renderer::IGeometryStatic* createGeometry(renderer::IRenderer& renderer, const Mesh& mesh, const WChar* effect);
