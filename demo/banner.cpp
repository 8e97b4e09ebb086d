/*
 * Moves a cloth by formula, without any state from frame to frame. The constructor makes a dynamic
 * geometry with one material of 425 vertices and 768 faces and gives it to the scene. From then on
 * each call of `wave` computes the whole grid for the given time and writes places, normals,
 * coordinates, indices and bounds through that material.
 */
#include "banner.h"

#include "foundation/math.h"
#include "foundation/values.h"

#include <algorithm>
#include <array>
#include <cmath>

using namespace renderer;

Banner::Banner(IRenderer& renderer, IScene& scene, const CMatrix& place, const Cloth& cloth) : cloth_(cloth) {
    IGeometryDynamic* const geometry = renderer.createGeometryDynamicEx();
    geometry->setWorldMatrix(place);
    material_ = geometry->getMaterials()->addMaterial(vertexCount, faceCount);
    constexpr uint8_t coordinateSet = 0;
    material_->beginUpdate();
    material_->setNormals(true);
    material_->setCoordinateSets(1, &coordinateSet);
    material_->endUpdate();
    uint64_t effect = 0;
    parseBase36(cloth.effect, effect);
    material_->setEffect(renderer.getEffectLibrary()->getEffect(effect), nullptr);
    scene.addGeometry(geometry);
}

// It hangs from its upper edge, and moves more the further down. `x` and `y` run from 0 to 1, to the right and down.
CVector3 Banner::findPlace(float x, float y, float time) const {
    // Stays between 0.2 and 1, so the wind never stops or turns.
    const float gust = 0.6f + 0.25f * std::sin(0.37f * time) + 0.15f * std::sin(0.91f * time + 2);
    const float waves = std::sin(7 * x + 4 * y - 3.1f * time) + 0.4f * std::sin(11 * x - 7 * y - 4.7f * time + 1);
    // The waves reach 1.4 either way, so the last factor runs from 0.002 to 0.338: the cloth
    // swings to one side only. The factor `y` keeps the upper edge still.
    const float depth = cloth_.height * y * gust * (0.12f * waves + 0.17f);
    const float aside = 0.05f * y * y * std::sin(1.3f * time) * gust;
    return {cloth_.width * (x - 0.5f) * (1 - 0.03f * y) + aside, -cloth_.height * y * (1 - 0.06f * gust * y), -depth};
}

void Banner::wave(float time) {
    material_->clearContentsLost();
    CVector3* const positions = material_->lockPositions();
    if (!positions) return;
    // Collected here while the places are written, so that one pass serves all three and no two
    // buffers are locked at once.
    std::array<CVector3, vertexCount> normals;
    std::array<CVector2, vertexCount> coordinates;
    for (uint32_t i = 0; i < vertexCount; ++i) {
        constexpr float near = 0.01f;
        // With 25 vertices in a row, number 30 is column 5 of row 1: x is 5/24 and y 1/16.
        const float x = static_cast<float>(i % (columns + 1)) / columns;
        const float y = static_cast<float>(i / (columns + 1)) / rows;
        const CVector3 place = findPlace(x, y, time);
        // The slopes come from two more places a hundredth away. At the far edges these lie beyond
        // 1, where the formula still holds.
        const CVector3 right = findPlace(x + near, y, time) - place, down = findPlace(x, y + near, time) - place;
        positions[i] = place;
        // Directions from -1 to 1 are stored as 0 to 1: a flat cloth has (0, 0, -1), which becomes
        // (0.5, 0.5, 0).
        normals[i] = normalizeVector3(cross(right, down)) * 0.5f + CVector3{0.5f, 0.5f, 0.5f};
        coordinates[i] = {cloth_.pictures.x * x, cloth_.pictures.y * y};
    }
    material_->unlockPositions();
    if (CVector3* const target = material_->lockNormals()) {
        std::ranges::copy(normals, target);
        material_->unlockNormals();
    }
    if (CVector2* const target = material_->lockCoordinates(0)) {
        std::ranges::copy(coordinates, target);
        material_->unlockCoordinates(0);
    }
    if (uint16_t* index = material_->lockIndices(faceCount)) {
        for (int y = 0; y < rows; ++y)
            for (int x = 0; x < columns; ++x) {
                // Two triangles for each cell, wound the same way: the first cell gives 0, 1, 25
                // and 1, 26, 25.
                const int corner = y * (columns + 1) + x, below = corner + columns + 1;
                for (const int vertex : {corner, corner + 1, below, corner + 1, below + 1, below})
                    *index++ = static_cast<uint16_t>(vertex);
            }
        material_->unlockIndices();
    }
    const float reach = 0.4f * cloth_.height;
    // Middle and half size. The cloth swings out by at most 0.338 of its height and aside by 0.05,
    // so both fit; a stronger wind in `findPlace` needs more room here.
    material_->setBounds({{0, -cloth_.height / 2, 0}, {cloth_.width / 2 + 0.1f, cloth_.height / 2, reach}});
}
