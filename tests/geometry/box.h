#pragma once

#include "effects/effect.h"
#include "geometry/import/meshtext.h"
#include "norvane/geometry.h"
#include "scene/scenekit.h"

// A box with an effect of the sample library. All its normals point at the camera. The scene ends it.
inline renderer::IGeometryStatic& addBox(SceneKit& kit, const WChar* effect, const CVector3& from, const CVector3& to) {
    // Clockwise from outside. The bits of a corner say along which axes it lies at the end.
    constexpr std::array<int, 4> sides[] = {{2, 3, 1, 0}, {7, 6, 4, 5}, {6, 2, 0, 4},
                                            {3, 7, 5, 1}, {6, 7, 3, 2}, {5, 4, 0, 1}};
    std::array<CVector3, 8> corners;
    for (size_t i = 0; i < corners.size(); ++i)
        corners[i] = {i & 1 ? to.x : from.x, i & 2 ? to.y : from.y, i & 4 ? to.z : from.z};
    std::vector<std::array<int, 3>> faces;
    for (const auto& [a, b, c, d] : sides) faces.insert(faces.end(), {{a, b, c}, {a, c, d}});

    const std::string mesh = describeTriangles(corners, faces, "");
    CMemoryReadStream stream(mesh);
    IGeneric* data = nullptr;
    renderer::IGeometryStatic& box = *kit.geometry.createGeometryStatic(stream, nullptr, &data);
    const ReleasePtr<IGeneric> importData(data);
    uint64_t identifier = 0;
    parseBase36(effect, identifier);
    box.getMaterials()->getMaterial(0)->setEffect(kit.effects.findEffect(identifier)->getInterface(), data);
    kit.scene->addGeometry(&box, renderer::IScene::normal);
    return box;
}
