#pragma once

#include "norvane/particles.h"
#include "particles/emitterdata.h"
#include "scene/geometrybase.h"

namespace renderer {

// A particle system in one place. The emitters are those of the system, which it keeps as long as it needs them.
class CGeometryParticles final : public CGeometryBase<IGeometryParticles> {
public:
    using Emitters = std::span<const std::unique_ptr<CPSysEmmiterData>>;

    // 0 takes a new identifier.
    CGeometryParticles(ReleasePtr<IParticleSystemData> system, Emitters emitters, uint32_t identifier);
    ~CGeometryParticles() override;

    // CGeometryImpl
    std::unique_ptr<CGeometryView> createView(CSceneView& view) override;
    void updateEntity() override;
    void sceneChanged(CScene* previous) override;

    // IGeometryParticles
    void* query(uint32_t wanted) override;
    void setVisibleInPlanarViews(bool visible) override;
    void getName(ISafeStringW* name) override { name->assign(name_.c_str()); }
    void setName(const WChar* name) override { name_ = name; }
    void getWorldMatrix(CMatrix* matrix) override { *matrix = world_; }
    void setWorldMatrix(const CMatrix& matrix) override;
    void advanceByDescriptionTime() override;
    void advance(uint32_t microseconds) override;
    bool advanceEmitter(uint32_t index, uint32_t microseconds) override;
    bool isFinished() override { return getParticleCount() == 0; }
    uint32_t getParticleCount() override;
    uint32_t getVisibleParticleCount() override;
    uint32_t getEmitterCount() override { return static_cast<uint32_t>(emitters_.size()); }
    IGeomParticlesEmmiter* getEmitter(uint32_t index) override;
    IParticleCollider* getCollider() override { return collider_; }
    void setCollider(IParticleCollider* collider) override;

private:
    class Emitter;
    class Presence;
    class View;

    const ReleasePtr<IParticleSystemData> system_;
    std::vector<std::unique_ptr<Emitter>> emitters_;
    std::u16string name_;
    CMatrix world_;
    IParticleCollider* collider_ = nullptr;
    std::unique_ptr<Presence> presence_;  // while it is in a scene and has particles
};

}  // namespace renderer
