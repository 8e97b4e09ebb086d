#pragma once

#include "norvane/base.h"

#include <comptr.h>
#include <d3d9.h>
#include <memory>

namespace renderer {

class CTextureBase;

// How a texture is read: as a picture, or as the six sides of a cube.
enum class TextureKind : uint32_t { flat = 0, cube = 1 };

// A texture as it is bound to a sampler. Code that draws calls `prepare` when a draw is put in line, and
// `getD3DTexture` when the sampler is set, both with the kind that the shader reads.
struct ITextureSource : IBase {
    static constexpr uint32_t id = 0xaf1dba55;

    virtual void prepare(TextureKind kind) = 0;
    virtual IDirect3DBaseTexture9* getD3DTexture(TextureKind kind) = 0;  // no reference is added; may be null
    virtual CTextureBase* getTextureObject() = 0;                        // the texture that this shows
    virtual void release() = 0;
    virtual void advance(uint32_t nanoseconds) { (void)nanoseconds; }
};

struct ReleaseTextureSource {
    void operator()(ITextureSource* source) const { source->release(); }
};
using TextureSourcePtr = std::unique_ptr<ITextureSource, ReleaseTextureSource>;

// A texture that many share: from a file, computed, animated, drawn into, or standing in for one of these. It counts
// its references, and decides itself what becomes of it when there are none.
class CTextureBase {
public:
    CTextureBase() = default;
    CTextureBase(const CTextureBase&) = delete;
    CTextureBase& operator=(const CTextureBase&) = delete;

    void AddRef() { ++count_; }
    void Release() {
        if (--count_ == 0 && onLastRelease()) delete this;
    }

    virtual uint64_t getLibraryID() { return 0; }
    // Either a source of its own, with its own clock, or the texture itself with one more reference.
    virtual TextureSourcePtr createInstance() = 0;
    virtual ComPtr<IDirect3DBaseTexture9> getBaseTexture() = 0;  // may be null
    virtual uint32_t getMemorySize() = 0;

protected:
    virtual ~CTextureBase() = default;
    // False for a texture that somebody else ends.
    virtual bool onLastRelease() { return true; }

private:
    int32_t count_ = 0;
};

using TexturePtr = ComPtr<CTextureBase>;

}  // namespace renderer
