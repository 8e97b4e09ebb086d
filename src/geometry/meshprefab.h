#pragma once

#include "foundation/lists.h"
#include "geometry/prefab.h"
#include "norvane/host.h"

#include <utility>
#include <vector>

namespace renderer {

class Scenes;

// What prefabs of all kinds answer to hosts.
template <typename Interface>
class CPrefabBase : public CGeometryPrefabImpl, public Interface {
public:
    using CGeometryPrefabImpl::CGeometryPrefabImpl;

    IGeometryPrefab& getInterface() final { return *this; }

    void* query(uint32_t wanted) final {
        if (wanted == CGeometryPrefabImpl::id) return static_cast<CGeometryPrefabImpl*>(this);
        return wanted == IGeometryPrefab::id || wanted == Interface::id ? static_cast<Interface*>(this) : nullptr;
    }
    void getName(ISafeStringW* name) final { name->assign(this->name().c_str()); }
};

// A prefab whose instances stand in scenes and have materials. The host may keep the mesh that it was imported from.
template <typename Interface, typename Instance, typename ImportData, typename Source>
class CMeshPrefab : public CPrefabBase<Interface> {
public:
    Scenes& scenes() const { return scenes_; }
    const std::shared_ptr<Source>& source() const { return source_; }  // null when it was not kept
    // Null for what is no import data of an instance that has this prefab as it was loaded.
    Source* findSource(IGeneric* importData) const {
        const auto* const data = queryInterface<ImportData>(importData);
        return data && data->source == source_ ? source_.get() : nullptr;
    }

    void addInstance(Instance& instance) { instances_.push_back(&instance); }
    void removeInstance(Instance& instance) { eraseFromBack(instances_, &instance); }

    bool hasImportData() const final { return source_ != nullptr; }
    void dropImportData() final { source_.reset(); }

protected:
    CMeshPrefab(Scenes& scenes, CPrefabManager* manager, WText name)
        : CPrefabBase<Interface>(manager, std::move(name)), scenes_(scenes) {}

    Scenes& scenes_;
    CMatrix transform_;
    std::shared_ptr<Source> source_;
    std::vector<Instance*> instances_;
};

}  // namespace renderer
