/*
 * Declares the owner of all loaded prefabs, which serves the renderer through the typed get and
 * the host through IPrefabManager. Both ways lead to findOrLoad; they differ in who gives the use
 * back: PrefabUse for the renderer, an explicit releasePrefab for the host.
 */
#pragma once

#include "geometry/prefab.h"

#include <map>

namespace renderer {

class Particles;
class Scenes;

// All prefabs that are loaded, by their names.
class CPrefabManager final : public IPrefabManager {
public:
    CPrefabManager(Scenes& scenes, Particles& particles) : scenes_(scenes), particles_(particles) {}

    // Loads it when it is not there yet. Throws when that fails, or when a prefab of another kind has the name.
    template <typename Prefab>
    PrefabUse<Prefab> get(const WText& name) {
        // findOrLoad throws unless the kind matches prefabKind of the wanted class, which is what
        // makes this downcast valid.
        return usePrefab(static_cast<Prefab&>(findOrLoad(name, Prefab::prefabKind)));
    }
    // May destroy the prefab, so callers must not touch it afterwards.
    void unloadUnused(const CGeometryPrefabImpl& prefab);  // unless it is still needed

    // IPrefabManager
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    // Takes effect for later loads. Prefabs that are already there keep or lack their import data
    // as before.
    void setKeepInitData(bool keep) override { keepImportData_ = keep; }
    bool isAnyPrefabModified() override;
    uint32_t getPrefabCount() override { return static_cast<uint32_t>(prefabs_.size()); }
    bool isPrefabLoaded(const WChar* name) override { return prefabs_.contains(name); }
    bool savePrefabs(bool onlyModified, IErrorSink* sink) override;
    IGeometryPrefabRigid* acquireRigidPrefab(const WChar* name, IErrorSink* sink) override;
    IGeometryPrefabBAnim* acquireBAnimPrefab(const WChar* name, IErrorSink* sink) override;
    bool releasePrefab(IGeometryPrefab* prefab) override;
    void validateRigidPrefab(const WChar* name, engine::IValidator* validator, IUsageCollector* usage) override;
    void validateBAnimPrefab(const WChar* name, engine::IValidator* validator, IUsageCollector* usage) override;
    void validatePrimitivePrefab(const WChar* name, engine::IValidator* validator, IUsageCollector* usage) override;
    void validateParticleSystemByName(const WChar* name, engine::IValidator* validator,
                                      IUsageCollector* usage) override;

private:
    CGeometryPrefabImpl& findOrLoad(const WText& name, PrefabKind kind);
    std::unique_ptr<CGeometryPrefabImpl> load(const WText& name, PrefabKind kind);
    // Ends with unloadUnused, so the prefab may be gone when this returns.
    void save(CGeometryPrefabImpl& prefab);
    template <typename Prefab>
    Prefab* acquire(const WChar* name, IErrorSink* sink);
    void validate(const WChar* name, PrefabKind kind, engine::IValidator& validator, IUsageCollector* usage);

    Scenes& scenes_;
    Particles& particles_;
    // The pointers keep each prefab at one address while entries come and go, which the references
    // and interface pointers given out depend on.
    std::map<WText, std::unique_ptr<CGeometryPrefabImpl>> prefabs_;
    bool keepImportData_ = false;
};

}  // namespace renderer
