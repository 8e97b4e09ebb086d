/*
 * Makes Direct3D textures and keeps track of them: empty ones to fill, those read from files,
 * procedural ones and placeholders. Image files are measured first and then handed to D3DX, with
 * the largest levels left out as the quality option asks. Two maps by name hold bare pointers to
 * the shared still and animated textures; a texture is entered when loaded, may be reloaded in
 * place, and is taken out by removeTexture, and loadedBytes_ follows each of these steps. The link
 * given to textures becomes null when the manager goes.
 */
#include "textures/texturemanager.h"

#include "foundation/values.h"
#include "textures/libraryfiles.h"
#include "textures/texelinfo.h"
#include "textures/textureanim.h"
#include "textures/texturevideo.h"

#include <d3dx9.h>
#include <algorithm>
#include <stdexcept>

namespace renderer {

namespace {

constexpr D3DCOLOR magenta = 0xFFFF00FF;
constexpr D3DCOLOR green = 0xFF80FF00;

// An absent option counts as 0. One that is there but cannot be read throws, and since the
// constructor calls this, no manager comes to be.
uint32_t readQuality(IXmlReaderNode& configuration, const WChar* name, const char* failure) {
    IXmlReaderNode* option = configuration.findChild(name, false);
    uint32_t value = 0;
    if (option && !option->getULong(&value)) throw std::runtime_error(failure);
    return value;
}

}  // namespace

// Members are initialised in the order of their declaration in the class, whatever the order here.
// The placeholders take link_, so it has to be declared above them.
CTextureManager::CTextureManager(Core& core, IXmlReaderNode& configuration)
    : core_(core),
      link_(std::make_shared<CTextureManager*>(this)),
      textureQuality_(readQuality(configuration, u"TextureQuality", "invalid value of TextureQuality")),
      lightmapQuality_(readQuality(configuration, u"LightmapQuality", "invalid value of LightmapQuality")),
      procedural_(loadProceduralTextures(core, core.vfs())),
      notFound_(createGenericTexture("Texture not found", green)),
      invalidId_(createGenericTexture("Invalid texture ID", magenta)),
      kindMismatch_{createGenericTexture("2D texture", magenta), createGenericTexture("Cube texture", magenta)} {}

// Textures that somebody still holds go on without their manager.
CTextureManager::~CTextureManager() {
    *link_ = nullptr;
}

ComPtr<CTextureGeneric> CTextureManager::createGenericTexture(const char* title, D3DCOLOR ground) {
    return ComPtr(new CTextureGeneric(link_, title, ground));
}

// Textures to fill

TexturePtr CTextureManager::createTexture(uint32_t width, uint32_t height, uint32_t levels, D3DFORMAT format) {
    return createRaw({"texturemanager", 100}, {.width = width, .height = height, .format = format, .levels = levels});
}

// Direct3D 9 allows no dynamic texture in the managed pool, hence the default one, whose textures
// must be released before the device can be reset.
TexturePtr CTextureManager::createDynamicTexture(uint32_t width, uint32_t height) {
    return createRaw({"texturemanager", 110}, {width, height, D3DFMT_X8R8G8B8, D3DUSAGE_DYNAMIC, D3DPOOL_DEFAULT});
}

TexturePtr CTextureManager::createRaw(CreationSite site, const TextureForm& form) {
    ComPtr<IDirect3DTexture9> texture;
    if (FAILED(core_.createTexture(RendererDevice::Recovery::final, site, form, texture))) return {};
    TexturePtr object(new CTextureRaw(link_, ComPtr<IDirect3DBaseTexture9>(texture.get())));
    createdBytes_ += object->getMemorySize();
    return object;
}

// Textures from files

ComPtr<IDirect3DBaseTexture9> CTextureManager::createTextureFromMemory(const void* data, uint32_t size) {
    return createFromImage(data, data, size);
}

// `memory` is what D3DX takes: the bytes alone, or a share in them that the texture may keep.
template <typename Memory>
ComPtr<IDirect3DBaseTexture9> CTextureManager::createFromImage(const Memory& memory, const void* data, uint32_t size) {
    D3DXIMAGE_INFO info;
    if (FAILED(D3DXGetImageInfoFromFileInMemory(data, size, &info))) return {};

    // The quality option leaves out the largest levels, but not those of small textures.
    uint32_t levels = std::max(info.MipLevels, 1u);
    uint32_t skipped = 0;
    // A texture is large when its shorter side has at least 4 << quality texels. With quality 2
    // that is 16: a 256 by 128 picture with 9 levels loses 2 and becomes 64 by 32 with 7, while a
    // 16 by 8 one stays whole. The bound of 30 is tested first, since 4 << 30 no longer fits into
    // 32 bits and would come out as 0, making every texture large.
    const bool isLarge = textureQuality_ < 30 && std::min(info.Width, info.Height) >= 4u << textureQuality_;
    // At least one level remains, so a file with a single level is not reduced at all.
    if (textureQuality_ && isLarge) skipped = std::min(textureQuality_, levels - 1);
    levels -= skipped;
    const uint32_t width = std::max(info.Width >> skipped, 1u);
    const uint32_t height = std::max(info.Height >> skipped, 1u);
    // D3DX has to start at the level that the size above belongs to. Without the skip it would
    // begin with the largest one, which does not fit the smaller texture.
    const DWORD mipFilter = D3DX_SKIP_DDS_MIP_LEVELS(skipped, D3DX_FILTER_NONE);

    const auto load = [&](auto& texture, auto&& call) {
        const HRESULT result = core_.createWithRecovery(RendererDevice::Recovery::final, {"texturemanager", 200}, call);
        return FAILED(result) ? ComPtr<IDirect3DBaseTexture9>() : ComPtr<IDirect3DBaseTexture9>(texture.get());
    };
    if (info.ResourceType == D3DRTYPE_TEXTURE) {
        ComPtr<IDirect3DTexture9> texture;
        return load(texture, [&] {
            return D3DXCreateTextureFromFileInMemoryEx(core_.device(), memory, size, width, height, levels, 0,
                                                       D3DFMT_UNKNOWN, D3DPOOL_MANAGED, D3DX_FILTER_NONE, mipFilter, 0,
                                                       nullptr, nullptr, texture.put());
        });
    }
    if (info.ResourceType == D3DRTYPE_CUBETEXTURE) {
        ComPtr<IDirect3DCubeTexture9> texture;
        return load(texture, [&] {
            return D3DXCreateCubeTextureFromFileInMemoryEx(core_.device(), memory, size, width, levels, 0,
                                                           D3DFMT_UNKNOWN, D3DPOOL_MANAGED, D3DX_FILTER_NONE, mipFilter,
                                                           0, nullptr, nullptr, texture.put());
        });
    }
    return {};
}

ComPtr<IDirect3DBaseTexture9> CTextureManager::readTextureFile(const WText& name) {
    const WText path = u"tex/" + name;
    if (const ReleasePtr<IVfsMemory> whole{core_.vfs().readWhole(path.c_str())})
        return createTextureFromMemory(whole->data(), whole->size());
    // Reached when the file cannot be had as one block of memory. Its bytes go into a shared
    // array, so that createFromImage can pass on a share in them and not only a pointer.
    const ReleasePtr<IVfsReader> reader(core_.vfs().openReader(path.c_str()));
    if (!reader) return {};
    const uint32_t size = reader->size();
    const std::shared_ptr<uint8_t[]> bytes = std::make_shared_for_overwrite<uint8_t[]>(size);
    bool error = false;
    // The array starts uninitialised, so a short read must not go on: D3DX would be given leftover
    // memory behind the real bytes.
    if (reader->read(bytes.get(), size, &error) != size || error) return {};
    return createFromImage(bytes, bytes.get(), size);
}

// A private texture is neither looked up nor entered in the map and adds nothing to loadedBytes_,
// so each call that asks for one reads the file anew.
TexturePtr CTextureManager::loadTextureFile(const WText& name, bool isPrivate) {
    if (!isPrivate)
        if (const auto found = shared_.find(name); found != shared_.end()) return TexturePtr(found->second);
    ComPtr<IDirect3DBaseTexture9> content = readTextureFile(name);
    if (!content) return {};
    auto* texture = new CTexture(link_, std::move(content), isPrivate ? WText() : name);
    TexturePtr object(texture);
    if (!isPrivate) {
        // The map has no share in the texture and does not keep it alive, so removeTexture must
        // take the entry out before the texture is gone.
        shared_.emplace(name, texture);
        loadedBytes_ += texture->getMemorySize();
    }
    return object;
}

TexturePtr CTextureManager::loadAnimatedTexture(const WText& name, bool isPrivate) {
    if (!isPrivate)
        if (const auto found = animated_.find(name); found != animated_.end()) return TexturePtr(found->second);
    try {
        const std::optional<std::string> file = readFile(core_.vfs(), u"tex/" + name);
        if (!file) return {};
        const ComPtr texture(new CTextureAnim(*this, *file, isPrivate ? WText() : name));
        if (!isPrivate) {
            // Entered only once the constructor is through. When that throws, the map and the
            // count stay as they were.
            animated_.emplace(name, texture.get());
            loadedBytes_ += texture->getMemorySize();
        }
        return TexturePtr(texture.get());
    } catch (const std::runtime_error&) {
        return {};
    }
}

TexturePtr CTextureManager::createVideoTexture(const WText& streamName) {
    return TexturePtr(new CTextureVideo(*this, streamName));
}

void CTextureManager::reloadTexture(const WText& name) {
    const auto reload = [&](auto& texture, auto&& load) {
        // The size is taken before and after, as the new content may differ: going from 100 to 160
        // bytes adds 60. When the texture is removed, forget takes off its size at that moment, so
        // the count has to follow here.
        const uint32_t before = texture.getMemorySize();
        load();
        loadedBytes_ += texture.getMemorySize() - before;
    };
    if (const auto found = shared_.find(name); found != shared_.end())
        if (ComPtr<IDirect3DBaseTexture9> content = readTextureFile(name))
            reload(*found->second, [&] { found->second->replace(std::move(content)); });
    if (const auto found = animated_.find(name); found != animated_.end()) {
        try {
            if (const std::optional<std::string> file = readFile(core_.vfs(), u"tex/" + name))
                reload(*found->second, [&] { found->second->load(*file); });
        } catch (const std::runtime_error&) {
            // As for all others: what cannot be read changes nothing.
        }
    }
}

template <typename Texture>
void CTextureManager::forget(std::unordered_map<WText, Texture*>& textures, Texture& texture) {
    const auto found = textures.find(texture.name());
    // The name alone is not enough: for a texture that was not entered, going on would take out
    // another's entry and spoil the count.
    if (found == textures.end() || found->second != &texture) return;
    loadedBytes_ -= texture.getMemorySize();
    textures.erase(found);
}

void CTextureManager::removeTexture(CTexture& texture) {
    forget(shared_, texture);
}

void CTextureManager::removeTexture(CTextureAnim& texture) {
    forget(animated_, texture);
}

// Textures by name

TexturePtr CTextureManager::getProceduralTexture(std::string_view name) {
    const auto found = procedural_.find(name);
    if (found == procedural_.end()) return {};
    // Made at the first request and then kept by the map, which has a share in it, unlike the maps
    // of file textures. The reference lets the assignment below reach the map's own entry, so that
    // the next call finds the texture and its bytes are counted once.
    ComPtr<CTextureProcedural>& texture = found->second.texture;
    if (!texture) {
        texture = ComPtr(new CTextureProcedural(link_, createProceduralTexture(core_, core_.vfs(), found->second)));
        proceduralBytes_ += texture->getMemorySize();
    }
    return TexturePtr(texture.get());
}

}  // namespace renderer
