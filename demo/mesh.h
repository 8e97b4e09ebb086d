#pragma once

#include "norvane/base.h"

#include <string>
#include <vector>

// Shapes that a scene computes.
struct Mesh {
    struct Vertex {
        CVector3 position, normal;
        CVector2 uv;
    };

    std::vector<Vertex> vertices;
    std::vector<uint16_t> faces;  // three vertices each, clockwise from outside
};

// Rows and columns of vertices, which `place` puts somewhere for places from 0 to 1.
template <typename Place>
Mesh makeGrid(uint16_t across, uint16_t down, const Place& place) {
    Mesh mesh;
    for (uint16_t y = 0; y <= down; ++y)
        for (uint16_t x = 0; x <= across; ++x)
            mesh.vertices.push_back(place(static_cast<float>(x) / across, static_cast<float>(y) / down));
    for (uint16_t y = 0; y < down; ++y)
        for (uint16_t x = 0; x < across; ++x) {
            const auto corner = static_cast<uint16_t>(y * (across + 1) + x);
            const auto below = static_cast<uint16_t>(corner + across + 1);
            for (const int vertex : {corner + 0, corner + 1, below + 0, corner + 1, below + 1, below + 0})
                mesh.faces.push_back(static_cast<uint16_t>(vertex));
        }
    return mesh;
}

// What a potter turns: an outline around the upright axis, from the top on the outside down. `x` is the distance to the
// axis. Corners of the outline stay sharp.
Mesh turnOutline(const std::vector<CVector2>& outline, uint16_t sides);

// As a modelling program would export it. The texture is one of the library, by its name.
std::string describeMesh(const Mesh& mesh, const std::string& texture);
