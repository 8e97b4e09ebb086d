#pragma once

#include "norvane/base.h"

#include <optional>

namespace renderer {

// What shaders ask of the scene that they draw.
struct IRenderedScene {
    virtual ColorRGB getAmbientColor() const = 0;
    virtual ColorRGB getChannelColor(uint32_t channel) const = 0;  // of baked light

protected:
    ~IRenderedScene() = default;
};

// One view of a scene by one camera, as everything that draws into it sees it.
struct CViewRenderInfo {
    struct Lens {
        float near = 0;
        float fov = 0;  // vertical, in radians
    };

    CViewRenderInfo(const IRenderedScene& scene, const CMatrix& view, const CMatrix4& viewProjection, const Lens& lens,
                    uint32_t width, uint32_t height);

    const CVector3& eye() const { return inverseView.rows[3]; }
    const CVector3& right() const { return inverseView.rows[0]; }
    const CVector3& up() const { return inverseView.rows[1]; }
    const CVector3& forward() const { return inverseView.rows[2]; }

    const IRenderedScene& scene;
    CMatrix view, inverseView;
    CMatrix4 viewProjection;
    // Without the near plane that mirrors and water set: for what lies behind everything.
    CMatrix4 openViewProjection;
    Lens lens;
    uint32_t width, height;  // of the target
    float aspect;
    bool isPlanar = false;              // a picture for a mirror or for water
    bool isMirrored = false;            // triangles turn the other way round
    bool isWireframe = false;           // but quads that lay one picture over another are solid
    std::optional<CVector4> clipPlane;  // of a planar view, in the world

    // What was drawn with it.
    uint32_t draws = 0;
    uint32_t triangles = 0;
};

}  // namespace renderer
