/*
 * Lets a library texture change its content while it is in use. Each instance enters itself in its
 * texture's list, and setContent goes through that list so that all of them show the new content.
 * An instance also holds a reference to the texture, which therefore outlives it.
 */
#include "textures/librarytexture.h"

#include "foundation/lists.h"
#include "textures/texturelibrary.h"

#include <algorithm>

namespace renderer {

class CTextureLib::CInstance final : public ITextureSource {
public:
    explicit CInstance(CTextureLib& texture) : texture_(&texture) {
        // Comes before the entry in the list: if it throws, no destructor would take the entry out
        // again.
        show(texture.content());
        texture.instances_.push_back(this);
    }
    ~CInstance() override { eraseFromBack(texture_->instances_, this); }

    void show(CTextureBase& content) { content_ = content.createInstance(); }

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void prepare(TextureKind kind) override { content_->prepare(kind); }
    IDirect3DBaseTexture9* getD3DTexture(TextureKind kind) override { return content_->getD3DTexture(kind); }
    CTextureBase* getTextureObject() override { return texture_.get(); }
    void release() override { delete this; }
    void advance(uint32_t nanoseconds) override { content_->advance(nanoseconds); }

private:
    ComPtr<CTextureLib> texture_;
    TextureSourcePtr content_;
};

TextureSourcePtr CTextureLib::createInstance() {
    return TextureSourcePtr(new CInstance(*this));
}

void CTextureLib::setContent(TexturePtr content) {
    content_ = std::move(content);
    for (CInstance* instance : instances_) instance->show(*content_);
}

bool CTextureLib::onLastRelease() {
    // The link itself stays, but what it points to is null once the library is gone.
    if (*library_) (*library_)->forgetProxy(*this);
    return true;
}

}  // namespace renderer
