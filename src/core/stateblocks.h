#pragma once

#include <comptr.h>
#include <d3d9.h>
#include <cstdint>
#include <functional>
#include <vector>

namespace renderer {

class RendererDevice;

// The groups of device states that drawing code switches together, in the order of the table in stateblocks.cpp.
enum class StateGroup : uint8_t {
    fogVolumeBegin,
    fogVolumeOutside,
    fogVolumeFront,
    fogVolumeBack,
    fogVolumeCount,
    fogVolumeInside,
    fogVolumeCover,
    fogVolumeStencilEnd,
    fogVolumeEnd,
    text,
    billboard,
    transparencyBegin,
    transparencyBlend,
    hdrBegin,
    hdrEnd,
    alphaTestedColor,
    alphaTested,
    blended,
    overlay,
    blendMax,
    rBuffer,
    stencilMasked,
    stencilMaskedEnd,
    skyBox,
    softShadowsBlur,
    particles,
    bendingParticles,
    count
};

// What `setStates` sets on the device, as one block; null when the device is lost.
ComPtr<IDirect3DStateBlock9> recordStateBlock(IDirect3DDevice9& device, const std::function<void()>& setStates);

// The recorded state blocks of one device.
class StateBlocks {
public:
    explicit StateBlocks(RendererDevice& device);

    // Switches the group on. Does nothing while the device is lost.
    void apply(StateGroup group);
    // Puts its states back to the base state, where the group has a way back. `clockwise` chooses the side that is
    // culled afterwards, for the groups that are used in mirrored views too.
    void unset(StateGroup group, bool clockwise = false);

    void discard();
    void restore();

    // How many blocks there are in all.
    static size_t count();

private:
    void applyBlock(size_t index);

    RendererDevice& device_;
    std::vector<ComPtr<IDirect3DStateBlock9>> blocks_;
};

// A group that is on for one scope, also when an exception ends it.
class ScopedStateGroup {
public:
    ScopedStateGroup(StateBlocks& blocks, StateGroup group, bool clockwise = false)
        : blocks_(blocks), group_(group), clockwise_(clockwise) {
        blocks_.apply(group_);
    }
    ~ScopedStateGroup() { blocks_.unset(group_, clockwise_); }
    ScopedStateGroup(const ScopedStateGroup&) = delete;
    ScopedStateGroup& operator=(const ScopedStateGroup&) = delete;

private:
    StateBlocks& blocks_;
    StateGroup group_;
    bool clockwise_;
};

}  // namespace renderer
