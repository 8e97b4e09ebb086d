#pragma once

#include "norvane/surface.h"

#include <d3d9.h>
#include <compare>
#include <span>
#include <string>
#include <vector>

namespace renderer {

// How a caster's depth lies in its maps. The product of an axis with the way from the origin to a place is where the
// place lies: from -1 to 1 across the map, and from 0 to 1 in depth. So the axes are shorter, the larger the map.
struct ShadowFrame {
    CVector3 origin;
    CVector3 xAxis, yAxis;
    CVector3 depthAxis;
    CObb3D volume;  // where its shadow can be
};

// From an object to the map: across it and in depth.
CMatrix transformToFrame(const ShadowFrame& frame, const CMatrix& world);

// A caster's region in one of the two maps, in texture coordinates.
using ShadowRegion = RectFloat;

// For those who draw themselves into the maps of a caster.
struct ShadowMapRecord {
    ShadowFrame frame;
    ShadowRegion region;
    float maxDistance;              // of the volume along the light, in the world
    IDirect3DTexture9* firstDepth;  // what the second map lies behind; null while the first one is drawn
};

// The two maps that up to eight casters share.
struct ShadowBatch {
    IDirect3DTexture9* firstDepth;
    IDirect3DTexture9* secondDepth;
    auto operator<=>(const ShadowBatch&) const = default;
};

// A shadow as it falls on a receiver.
struct ShadowGroup {
    ShadowFrame frame;
    ShadowRegion firstRegion, secondRegion;
    float solidLength, fadeLength;  // in the world
    float intensity;
    float depthBias;
};

// "c.3.1" for 12, 3 and 1 shadows: what names the shaders of receivers.
std::string shadowReceiverKey(std::span<const uint32_t> shadowsOfBatches);

// The shadows that fall on one receiver. Their numbers in each batch name the shader that draws them.
class CShadowReceiverGroup {
public:
    struct Batch {
        ShadowBatch maps;
        std::vector<ShadowGroup> shadows;
    };

    void addGroup(const ShadowBatch& maps, const ShadowGroup& shadow);
    void clear();
    bool isEmpty() const { return batches_.empty(); }
    CObb3D volume() const;  // around all of them

    // The batch with most shadows first.
    const std::string& key();
    const std::vector<Batch>& batches();  // in the order of the key

private:
    void sort();

    std::vector<Batch> batches_;
    std::string key_;
    bool isSorted_ = true;
};

}  // namespace renderer
