/*
 * Gives tests small things to bake: a sampler that answers alike for every place, the boundary of
 * a box of open space, and a scene of level panes. addPane lets the library make a mesh, pairs it
 * with a sampler and keeps both as one object in the list from which the library was constructed.
 * The order of the members matters, because that list has to exist before the library does.
 */
#pragma once

#include "lighting/tarvix.h"

// A surface that is the same everywhere.
struct PlainSampler final : renderer::IGeomSampler {
    PlainSampler(float opacity, const ColorRGB& color, const CVector3& normal)
        : opacity(opacity), color(color), normal(normal) {}
    void* query(uint32_t) override { return nullptr; }
    // Whatever is not fully opaque counts as varying, although its weight is the same in all
    // places.
    bool isVarying(uint32_t) override { return opacity < 1; }
    float sampleWeight(uint32_t, float, float) override { return opacity; }
    void sampleColor(ColorRGB* result, uint32_t, float, float) override { *result = color; }
    void sampleWeightAndNormal(uint32_t, float, float, float* weight, CVector3* result) override {
        // Either output may be null, for callers that want only the other one.
        if (weight) *weight = opacity;
        if (result) *result = normal;
    }
    void sampleTangent(CVector3* tangent, uint32_t, uint32_t, float, float) override { *tangent = {1, 0, 0}; }
    void sampleBinormal(CVector3* binormal, uint32_t, uint32_t, float, float) override { *binormal = {0, 0, 1}; }
    void getCornerNormals(uint32_t, CVector3* normals) override { std::fill_n(normals, 3, normal); }
    float getGatherRadius() override { return 1; }

    float opacity;
    ColorRGB color;
    CVector3 normal;
};

// The open space of a room of 8 x 4 x 8, whose walls face out of it.
struct OpenRoom final : IPolygonSource {
    void* query(uint32_t) override { return nullptr; }
    uint32_t getFaceCount() override { return 6; }
    const uint32_t* getFace(uint32_t face) override { return faces[face]; }
    uint32_t getCornerCount(uint32_t) override { return 4; }
    uint32_t getVertexCount() override { return 8; }
    const CVector3* getVertices() override { return vertices; }

    // The bits of an index choose the corner: bit 0 the side in x, bit 1 in y, bit 2 in z. So 5 is
    // (4, 0, 4).
    CVector3 vertices[8] = {{-4, 0, -4}, {4, 0, -4}, {-4, 4, -4}, {4, 4, -4},
                            {-4, 0, 4},  {4, 0, 4},  {-4, 4, 4},  {4, 4, 4}};
    uint32_t faces[6][4] = {{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 4, 6, 2}, {1, 3, 7, 5}, {0, 1, 5, 4}, {2, 6, 7, 3}};
};

// Squares of 10 x 10 that lie around the y axis and face up.
struct BakeScene {
    renderer::CLightmapObject& addPane(float height, float opacity = 1, const ColorRGB& color = {1, 1, 1},
                                       float slope = 0) {
        const CVector3 corners[] = {{-5, 0, -5}, {5, 0, -5}, {5, 0, 5}, {-5, 0, 5}};
        // The edges of the first triangle, (10, 0, 10) and (10, 0, 0), have the cross product (0,
        // 100, 0), which points up.
        const uint32_t faces[] = {0, 2, 1, 0, 3, 2};
        // The first row is where x goes: with a slope of 0.5, the edge at x = 5 lies 2.5 above
        // `height`.
        const CMatrix placement = {{{1, slope, 0}, {0, 1, 0}, {0, 0, 1}, {0, height, 0}}};
        ReleasePtr<tarvix::IMesh> mesh(tarvix.system().createMesh(4, corners, 2, faces, placement));
        ReleasePtr<renderer::IGeomSampler> sampler(new PlainSampler(opacity, color, {0, 1, 0}));
        return *objects.emplace_back(std::make_unique<renderer::CLightmapObject>(std::move(mesh), std::move(sampler)));
    }

    // Members are destroyed in reverse order, so `tarvix` would go first and the objects would
    // release their meshes after it.
    ~BakeScene() { objects.clear(); }  // their meshes are the library's

    renderer::LightmapObjects objects;
    renderer::CTarvix tarvix{objects, 0};
};
