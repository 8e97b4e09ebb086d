// How the renderer starts and ends. Everything that it owns is complete here, and nowhere else.

#include "core/indexbuffers.h"
#include "core/internalresources.h"
#include "core/profile.h"
#include "core/renderer.h"
#include "core/rendertargetpool.h"
#include "core/screenquads.h"
#include "core/surface.h"
#include "core/vertexbuffers.h"
#include "core/vertexdeclaration.h"
#include "foundation/errors.h"
#include "foundation/typesizes.h"
#include "module/factory.h"
#include "overlay/auxgeometrymanager.h"
#include "overlay/drawing2d.h"
#include "overlay/fontregistry.h"
#include "shaders/cachefiles.h"
#include "shaders/customcache.h"
#include "shaders/effectscache.h"
#include "shaders/shaderdatabase.h"
#include "shaders/staticshaders.h"
#include "textures/imagecomposerlibrary.h"
#include "textures/texturebuilder.h"
#include "textures/texturelibrary.h"
#include "textures/texturemanager.h"

#include <system.h>

namespace renderer {

CRenderer::CRenderer(const Arguments& arguments)
    : RendererDevice({arguments.logger, arguments.focusWindow, arguments.windowed, arguments.display}),
      database_(arguments.database),
      vfs_(arguments.vfs) {
    createCacheFolder();
    logTypeSizes();
    setOptions(readOptions(*arguments.configuration));

    openDevice();
    probeCapabilities();
    chooseEffectsProfile();
    probeTargetFormats();
    setGamma(1);
    device()->SetFVF(D3DFVF_XYZ);
    createStateBlocks();

    createManagers();
    createLibraries(*arguments.configuration);
    createEffectDatabases();

    drawing2D_ = std::make_unique<CDrawing2D>(*this, *quads_, *internals_);
    auxGeometry_ =
        std::make_unique<CAuxGeometryManager>(*this, *internals_, *vertexBuffers_, *indexBuffers_, *textureLibrary_);
}

// The rest ends by itself, in the reverse order of the members.
CRenderer::~CRenderer() {
    for (const PushedTarget& pushed : targets_) pushed.target->unlock();  // a frame that was never ended
    vertexDeclarations_->logStatistics();
    vertexBuffers_->logStatistics();
    for (const auto& shaders : vertexShaders_) shaders->logStatistics();
    for (const auto& shaders : pixelShaders_) shaders->logStatistics();
}

// When that fails, the first cache says so.
void CRenderer::createCacheFolder() {
    std::error_code ignored;
    std::filesystem::create_directories(cacheFolder(*vfs_), ignored);
}

void CRenderer::logTypeSizes() {
    if (typeSizeRegistry().empty()) return;
    log("Renderer internal statistics:", LogLevel::statistics);
    for (const std::string& line : typeSizeRegistry()) log("    " + line, LogLevel::statistics);
}

void CRenderer::createManagers() {
    textureBuilder_ = std::make_unique<CTextureBuilder>(*device());
    primarySurface_ = std::make_unique<CPrimarySurface>(*this, this);
    vertexDeclarations_ = std::make_unique<VDeclManager>(*this);
    createEventQuery({"renderer", 675});
    vertexBuffers_ = std::make_unique<CVBManager>(*this);
    indexBuffers_ = std::make_unique<CIBManager>(*this);
    internals_ = std::make_unique<InternalResources>(*this);
    quads_ = std::make_unique<ScreenQuads>(*this, *vertexBuffers_, *vertexDeclarations_, *internals_);
}

void CRenderer::createLibraries(IXmlReaderNode& configuration) {
    textures_ = std::make_unique<CTextureManager>(*this, *vfs_, configuration);
    textureLibrary_ =
        std::make_unique<CTextureLibrary>(*textures_, textureBuilder_.get(), [this] { notifyCallbacks(); });
    composerLibrary_ = std::make_unique<CImageComposerLibrary>(*this, *vfs_);
    fonts_ = std::make_unique<CFontRegistry>(*textures_, *quads_, *internals_);
    renderTargets_ = std::make_unique<CRTManager>(*this);
}

void CRenderer::createEffectDatabases() {
    static constexpr const char* vertexLevels[] = {"1_1", "2_0", "3_0"};
    static constexpr const char* pixelLevels[] = {"2_0", "3_0"};
    const auto load = [this] {
        log("Loading effect databases...", LogLevel::information);
        customCache_ = std::make_unique<CDBCustom>(*this, *vfs_);  // the first: it may remove the others
        for (size_t i = 0; i < vertexShaders_.size(); ++i)
            vertexShaders_[i] = std::make_unique<CDBVertexShader>(*this, *vfs_, *database_, vertexLevels[i]);
        for (size_t i = 0; i < pixelShaders_.size(); ++i)
            pixelShaders_[i] = std::make_unique<CDBPixelShader>(*this, *vfs_, *database_, pixelLevels[i]);
        getEffectsDB(getProfile().cacheIndex());
        staticShaders_ = std::make_unique<CStaticShaderDB>(*this, *vfs_);
        log("Effect databases loaded", LogLevel::information);
        textures_->setMovingTools(makeMovingTextureTools(*this));  // the first shaders to be stored
    };
    // Damaged databases would keep the renderer from ever starting again, and hold nothing that cannot be made anew.
    const auto loadAnew = [&](const std::exception& error) {
        log(std::string("The shader caches are damaged: ") + error.what(), LogLevel::error);
        effectCaches_ = {};
        pixelShaders_ = {};
        vertexShaders_ = {};
        customCache_.reset();
        removeCaches(*vfs_);
        load();
    };
    // Two renderers that start together must not take each other's new caches for damaged ones.
    const platform::FileLock lock(cacheFolder(*vfs_));
    try {
        load();
    } catch (const ShaderDatabase::InitError& error) {
        loadAnew(error);
    } catch (const write_error& error) {
        loadAnew(error);
    }
}

IFactory* CRenderer::getFactory() {
    return &factory();
}

void CRenderer::getMemoryStats(MemoryStats* stats) {
    *stats = {.loadedTextures = textures_->loadedTextureBytes(),
              .proceduralTextures = textures_->proceduralTextureBytes(),
              .createdTextures = textures_->createdTextureBytes(),
              .available = device()->GetAvailableTextureMem(),
              .vertexBuffers = vertexBuffers_->totalBytes(),
              .indexBuffers = indexBuffers_->totalBytes()};
}

namespace {

const bool reported = (reportTypeSize("CRenderer", sizeof(CRenderer)), true);

}  // namespace

}  // namespace renderer
