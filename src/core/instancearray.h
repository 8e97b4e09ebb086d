#pragma once

#include "norvane/geometry.h"

#include <memory>
#include <vector>

namespace renderer {

// One object for each entry of a geometry's list of scene renders, and null where its effects show nothing of it. The
// objects of the old list end only when all of the new one are made.
template <typename Instance>
class InstanceArray {
public:
    // create(identifier, uses) gives a new object.
    template <typename Create>
    void rebuild(ISceneRenderList& list, Create&& create) {
        std::vector<ReleasePtr<Instance>> instances(list.getSceneRenderCount());
        for (uint32_t i = 0; i < instances.size(); ++i)
            if (const uint32_t uses = list.getUses(i)) instances[i].reset(create(list.getSceneRender(i), uses));
        instances_ = std::move(instances);
    }
    void clear() { instances_.clear(); }

    uint32_t size() const { return static_cast<uint32_t>(instances_.size()); }
    // Null also for an entry that the list did not have when the array was built.
    Instance* operator[](uint32_t index) const { return index < size() ? instances_[index].get() : nullptr; }

private:
    std::vector<ReleasePtr<Instance>> instances_;
};

}  // namespace renderer
