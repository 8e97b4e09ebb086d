#pragma once

#include "particles/particlesystem.h"

#include <unordered_map>

namespace renderer {

class Scenes;

// Fire, smoke and sparks: the systems in use, and the shaders that draw them.
class Particles {
public:
    explicit Particles(Scenes& scenes) : scenes_(scenes) {}

    Scenes& scenes() const { return scenes_; }

    // A shared one: the caller releases it. Throws what keeps it from being loaded.
    CParticleSystemData* getParticleSystem(const std::u16string& name);
    void validateParticleSystemByName(const WChar* name, engine::IValidator* validator, IUsageCollector* usage);

    // The file in "effect/". A shader is shared while somebody uses it, unless it is private.
    std::shared_ptr<const CPSysShader> loadShaderFile(const std::u16string& name, bool isPrivate);

    // As in IRenderer. What cannot be made is an exception.
    IParticleSystemBuilder* createParticleSystemBuilder();
    IParticleSystemBuilder* loadParticleSystem(const std::u16string& name);
    IGeometryParticles* createGeometryParticles(IParticleSystemData& data, uint32_t identifier);
    IGeometryParticles* createGeometryParticlesEx(const std::u16string& name, uint32_t identifier);

private:
    friend class CParticleSystemData;

    CParticleSystemBuilder::CreateData dataMaker();

    Scenes& scenes_;
    std::unordered_map<std::u16string, CParticleSystemData*> systems_;
    std::unordered_map<std::u16string, std::weak_ptr<const CPSysShader>> shaders_;
};

}  // namespace renderer
