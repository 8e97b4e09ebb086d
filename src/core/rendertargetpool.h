#pragma once

#include "core/rendererdevice.h"

#include <map>
#include <memory>
#include <utility>
#include <vector>

namespace renderer {

// Small targets that are needed anew in every frame, packed into a few large textures: shadow maps above all. A user
// has a cache, takes from it what a frame needs, and gets the same places again in the next frame.
//
//     cache.resetUse();
//     CPooledTarget* target = cache.acquire(256, 128);
//     ...
//     cache.trim();

// The large textures, which all pools of a format share: what a pool drew lasts until another one draws.
class CRTManager {
public:
    static constexpr uint32_t textureEdge = 1024;

    struct Texture {
        ComPtr<IDirect3DTexture9> color;
        ComPtr<IDirect3DSurface9> depth;
    };

    explicit CRTManager(RendererDevice& device) : device_(device) {}

    // Makes the texture exist and counts a use of it. False when the device refuses. Indices are used without gaps.
    bool useTexture(D3DFORMAT format, uint32_t index);
    Texture getTexture(D3DFORMAT format, uint32_t index) const { return textures_.at(format).at(index).texture; }
    void releaseTexture(D3DFORMAT format, uint32_t index);

    size_t textureCount(D3DFORMAT format) const;

private:
    struct Record {
        Texture texture;
        uint32_t uses = 0;
    };

    Texture createTexture(D3DFORMAT format);

    RendererDevice& device_;
    std::map<D3DFORMAT, std::vector<Record>> textures_;
};

class CRTManagerPool;

// A target of one or more layers: rectangles of equal size in different textures. Its places may move when others go;
// what was drawn there is then lost.
class CPooledTarget {
public:
    struct Layer {
        CRTManager::Texture texture;
        RECT rect;
    };

    CPooledTarget(CRTManagerPool& pool, uint32_t width, uint32_t height, uint32_t layerCount);
    ~CPooledTarget();
    CPooledTarget(const CPooledTarget&) = delete;
    CPooledTarget& operator=(const CPooledTarget&) = delete;

    const std::vector<Layer>& layers() const { return layers_; }

    // The part that its user asked for; sizes are rounded up to powers of two.
    void setUsedSize(uint32_t width, uint32_t height);

private:
    friend class CRTManagerPool;

    CRTManagerPool& pool_;
    uint32_t width_, height_;
    std::vector<Layer> layers_;
};

// One user's targets.
class CRTTargetCache {
public:
    CRTTargetCache(CRTManager& manager, D3DFORMAT format, uint32_t layerCount = 2);
    ~CRTTargetCache();
    CRTTargetCache(const CRTTargetCache&) = delete;
    CRTTargetCache& operator=(const CRTTargetCache&) = delete;

    void resetUse();
    // Sizes from 1 to 1024. Lives until the next `trim` that finds it unused. Null when the device refuses, and when
    // the cache ended on the way, because video memory ran out and its owner gave everything up.
    CPooledTarget* acquire(uint32_t width, uint32_t height);
    // Gives back what was not acquired since the last `resetUse`.
    void trim();

private:
    struct Size {
        std::vector<std::unique_ptr<CPooledTarget>> targets;
        size_t used = 0;
    };
    // Shared with an `acquire` in progress, which may outlive the cache.
    struct Contents {
        std::unique_ptr<CRTManagerPool> pool;  // outlives its targets
        std::map<std::pair<uint32_t, uint32_t>, Size> sizes;
        bool ended = false;
    };

    uint32_t layerCount_;
    std::shared_ptr<Contents> contents_;
};

}  // namespace renderer
