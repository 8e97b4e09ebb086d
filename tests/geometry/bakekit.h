#pragma once

#include "geometry/prefabkit.h"
#include "norvane/lighting.h"
#include "scene/scenekit.h"

// A bake as hosts make it, lit by the sun alone: it shines along z, as the cameras of most tests look.
struct BakeKit {
    explicit BakeKit(SceneKit& kit)
        : builder(kit.lighting.createLightmapBuilder()), scene(builder->createScene(1, 0, &kit.sink)) {
        if (!scene) throw std::runtime_error(kit.sink.lastText());
    }

    // Geometries that can be baked have the same operations.
    template <typename Geometry>
    renderer::ILightmapObject& add(Geometry& geometry, IGeneric* importData) {
        const ReleasePtr<ISimpleMesh> mesh(geometry.createSimpleMesh(0, nullptr, importData));
        CMatrix placement;
        geometry.getWorldMatrix(&placement);
        return *scene->addObject(mesh->getVertexCount(), mesh->getVertices(), mesh->getFaceCount(), mesh->getFaces(),
                                 placement, geometry.createSampler(importData));
    }
    // Its shadow covers all that lies behind a square of 100 x 100.
    renderer::ILightmapObject& addShade(const CVector3& center) {
        const CVector3 corners[] = {{-50, -50, 0}, {-50, 50, 0}, {50, 50, 0}, {50, -50, 0}};
        const uint32_t faces[] = {0, 1, 2, 0, 2, 3};
        return *scene->addObject(4, corners, 2, faces, {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, center}}, nullptr);
    }
    void addSun(uint32_t channel = 0, const ColorRGB& color = {1, 1, 1}) {
        scene->addDirectionalLight("sun", {0, 0, 1}, color, 1, 0, channel);
    }

    // With as many texels for a unit of the world; none for light at the vertices.
    template <typename Geometry>
    bool store(Geometry& geometry, renderer::ILightmapObject& object, IGeneric* importData, float texels,
               uint32_t channel = 0) {
        const ReleasePtr<ISimpleMesh> mesh(geometry.createSimpleMesh(0, nullptr, importData));
        const std::vector<float> densities(mesh->getFaceCount(), texels);
        return geometry.storeBakedLighting(scene.get(), &object, channel,
                                           {.density = texels > 0 ? densities.data() : nullptr}, 1, importData, nullptr,
                                           &sink);
    }

    host::ErrorSink sink;
    ReleasePtr<renderer::ILightmapBuilder> builder;
    ReleasePtr<renderer::ILightmapBuilderScene> scene;
};
