#pragma once

#include "norvane/base.h"
#include "textures/texturebase.h"

#include <string>

namespace renderer {

class CTextureManager;

// How textures reach their manager. Hosts may hold a texture longer than the renderer lives; the manager is then null.
using TextureManagerLink = std::shared_ptr<CTextureManager*>;

// A texture that is its own source: everybody who binds it shares it.
class SelfSourcedTexture : public CTextureBase, public ITextureSource {
public:
    TextureSourcePtr createInstance() final {
        AddRef();
        return TextureSourcePtr(this);
    }

    void* query(uint32_t wanted) override { return wanted == id ? static_cast<ITextureSource*>(this) : nullptr; }
    CTextureBase* getTextureObject() final { return this; }
    void release() final { Release(); }

protected:
    ~SelfSourcedTexture() override = default;
};

// A texture of the device. Bound as the other kind than its own, it shows a label that says what it is.
class DeviceTexture : public SelfSourcedTexture {
public:
    DeviceTexture(TextureManagerLink manager, ComPtr<IDirect3DBaseTexture9> texture, WText name = {});

    // That of its file below "tex/"; empty for one that has none, or is private to whoever asked for it.
    const WText& name() const { return name_; }
    ComPtr<IDirect3DBaseTexture9> getBaseTexture() final { return texture_; }
    uint32_t getMemorySize() final { return memorySize_; }
    void prepare(TextureKind kind) final;
    IDirect3DBaseTexture9* getD3DTexture(TextureKind kind) final;

protected:
    void setTexture(ComPtr<IDirect3DBaseTexture9> texture);
    CTextureManager* manager() const { return *manager_; }

private:
    TextureManagerLink manager_;
    ComPtr<IDirect3DBaseTexture9> texture_;
    WText name_;
    TextureKind kind_;
    uint32_t memorySize_;
    bool mismatchReported_ = false;
};

// From a file below "tex/", shared by all who ask for the same name.
class CTexture final : public DeviceTexture {
public:
    using DeviceTexture::DeviceTexture;

    // Shows the file's new content to all who have it bound.
    void replace(ComPtr<IDirect3DBaseTexture9> texture) { setTexture(std::move(texture)); }

private:
    bool onLastRelease() override;
};

// Made empty, for somebody who fills it.
class CTextureRaw final : public DeviceTexture {
public:
    using DeviceTexture::DeviceTexture;

private:
    ~CTextureRaw() override;
};

// Computed when it was first asked for. The manager keeps it.
class CTextureProcedural final : public DeviceTexture {
public:
    using DeviceTexture::DeviceTexture;
};

// A coloured square with a text, in place of what is missing or wrong. Each kind is drawn when it is first needed.
class CTextureGeneric final : public SelfSourcedTexture {
public:
    CTextureGeneric(TextureManagerLink manager, std::string title, D3DCOLOR ground)
        : manager_(std::move(manager)), title_(std::move(title)), ground_(ground) {}

    ComPtr<IDirect3DBaseTexture9> getBaseTexture() override { return {}; }
    uint32_t getMemorySize() override { return 0; }
    void prepare(TextureKind kind) override;
    IDirect3DBaseTexture9* getD3DTexture(TextureKind kind) override { return forms_[static_cast<size_t>(kind)].get(); }

private:
    void drawLabel(IDirect3DSurface9& surface) const;

    TextureManagerLink manager_;
    std::string title_;
    D3DCOLOR ground_;
    ComPtr<IDirect3DBaseTexture9> forms_[2];
};

}  // namespace renderer
