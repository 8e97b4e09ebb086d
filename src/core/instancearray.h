#pragma once

#include "norvane/base.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace renderer {

class CSceneRender;

// The scene renders that a geometry is drawn into.
struct ISceneRenderSource {
    virtual uint32_t getSceneRenderCount() const = 0;
    virtual uint32_t getSceneRenderId(uint32_t index) const = 0;
    virtual CSceneRender* findSceneRender(uint32_t index) const = 0;  // null when there is none with that identifier

protected:
    ~ISceneRenderSource() = default;
};

// One object for each of them, and null where the scene render is missing. The objects of the old list end only when
// all of the new one are made.
template <typename Instance>
class InstanceArray {
public:
    // create(identifier, sceneRender) gives a new object.
    template <typename Create>
    void rebuild(const ISceneRenderSource& source, Create&& create) {
        std::vector<ReleasePtr<Instance>> instances(source.getSceneRenderCount());
        for (uint32_t i = 0; i < instances.size(); ++i)
            if (CSceneRender* render = source.findSceneRender(i))
                instances[i].reset(create(source.getSceneRenderId(i), *render));
        instances_ = std::move(instances);
    }
    void clear() { instances_.clear(); }

    uint32_t size() const { return static_cast<uint32_t>(instances_.size()); }
    // Null also for an index that the scene renders did not reach when the array was built.
    Instance* operator[](uint32_t index) const { return index < size() ? instances_[index].get() : nullptr; }

private:
    std::vector<ReleasePtr<Instance>> instances_;
};

}  // namespace renderer
