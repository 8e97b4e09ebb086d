/*
 * Declares the factory for scenes, scene renders, lens flares, occluders and lights. It holds
 * nothing but a reference to the effects and reaches the core through them. What it makes is
 * handed out as a bare interface pointer, and the factory keeps no list of it.
 */
#pragma once

#include "effects/effects.h"
#include "norvane/lensflare.h"
#include "norvane/lights.h"
#include "norvane/occluder.h"
#include "norvane/scene.h"

namespace renderer {

// Worlds and their lights, and the pictures that cameras take of them.
class Scenes {
public:
    explicit Scenes(Effects& effects) : effects_(effects) {}

    Effects& effects() const { return effects_; }
    Core& core() const { return effects_.core(); }

    // As in IRenderer. What cannot be made is an exception.
    IScene* createScene();
    // The result ends by its own release(), which also takes it out of its scene.
    ISceneRender* createSceneRender(uint32_t identifier);
    ILensFlare* createLensFlare(const CVector3& position, bool directional);
    IOccluder* createOccluder(IPolygonSource& mesh, const CMatrix& placement);
    IOccluder* loadOccluder(IReadStream& stream);
    ILightDirectional* createLightDirectional(const CVector3& direction, const ColorRGB& color, uint32_t identifier);
    ILightPoint* createLightPoint(const CVector3& position, const ColorRGB& color, float range, uint32_t identifier);
    ILightDynamicDir* createLightDynamicDir(const CVector3& direction, const ColorRGB& color, uint32_t identifier);
    ILightDynamicPoint* createLightDynamicPoint(const CVector3& position, const ColorRGB& color, float range,
                                                uint32_t identifier);
    ILightGeneric* createLightGeneric(uint32_t identifier);
    ILightFake* createLightFake(const CVector3& position, const ColorRGB& color, float range, uint32_t identifier);

private:
    // Not owned: the effects have to outlive this object, and a reference cannot be pointed at
    // others later.
    Effects& effects_;
};

}  // namespace renderer
