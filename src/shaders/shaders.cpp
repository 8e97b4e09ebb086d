/*
 * Opens the caches of shaders and effects, makes damaged ones anew, and answers tools that ask for
 * their contents by number. `openCaches` goes through up to three stages: open what is there,
 * remove it and open again, and at last run on `NoFiles` with everything in memory. `cacheFiles_`
 * holds the outcome, and effect caches that `getEffectsDB` makes later use it too. `openCaches`
 * has to run before the static shaders or the statistics are asked for, since those calls follow
 * pointers that it sets.
 */
#include "shaders/shaders.h"

#include "core/profile.h"
#include "shaders/shadercompiler.h"

#include <system.h>

namespace renderer {

namespace {

// The enumerator of a cache that `find` gives; null without one, and when its files cannot be read.
template <typename Find>
auto enumerate(const RendererDevice& device, Find&& find) -> decltype(find()->enumerate().release()) {
    // `find` is called inside the try because it may open a cache itself, as `getEffectsDB` does.
    // The result is a released pointer, so the caller owns it.
    try {
        auto* cache = find();
        return cache ? cache->enumerate().release() : nullptr;
    } catch (const std::runtime_error& error) {
        device.log(error.what(), LogLevel::error);
        return nullptr;
    }
}

// Caches that find no files, and can make none, keep everything in memory.
struct NoFiles final : IVfs {
    void* query(uint32_t) override { return nullptr; }
    IVfsReader* openReader(const WChar*) override { return nullptr; }
    IVfsWriter* openWriter(const WChar*, bool) override { return nullptr; }
    IVfsMemory* readWhole(const WChar*) override { return nullptr; }
    IVfsStream* openStream(const WChar*, bool) override { return nullptr; }
    IVfsMemory* openView(const WChar*) override { return nullptr; }
    bool exists(const WChar*) override { return false; }
    IVfsFileList* list(const WChar*, const WChar*) override { return nullptr; }
    bool remove(const WChar*) override { return false; }
    bool getNativePath(const WChar*, ISafeStringW*) override { return false; }
};

void assign(ISafeString* result, const std::string& text) {
    result->assign(text.data(), static_cast<uint32_t>(text.size()));
}

}  // namespace

// Opening

void Shaders::openCaches(const std::function<void()>& storeFirst) {
    core_.log("Loading effect databases...", LogLevel::information);
    // What is reported below doesn't name it.
    if (const std::string folder = cacheFolder(core_.vfs()); !folder.empty())
        core_.log("Shaders are kept in " + folder, LogLevel::information);
    // Two renderers that start together must not take each other's new caches for damaged ones.
    const auto lock = lockCaches(core_.vfs());
    // Gets here both for an `InitError` that comes again after the caches were removed and for
    // other runtime errors, since `InitError` is one of them.
    try {
        openOrRenew();
    } catch (const std::runtime_error& error) {
        core_.log(std::string("The shader caches can't be used: ") + error.what(), LogLevel::error);
        // Static, because the caches keep a reference to it long after this call.
        static NoFiles none;
        cacheFiles_ = &none;
        openAll();
    }
    // Outside the try: a list of static shaders that cannot be read is no fault of the caches and
    // goes to the caller. It reads from the real files even when the caches have fallen back to
    // `NoFiles`.
    staticShaders_ = std::make_unique<CStaticShaderDB>(core_, core_.vfs());
    core_.log("Effect databases loaded", LogLevel::information);
    // Last, so that it finds all caches and static shaders ready, and still under the lock.
    storeFirst();
}

// Damaged caches hold nothing that cannot be made anew.
void Shaders::openOrRenew() {
    try {
        openAll();
    } catch (const ShaderDatabase::InitError& error) {
        core_.log(std::string("The shader caches are damaged: ") + error.what(), LogLevel::error);
        // The objects go before their files, because a shader database keeps its file open for as
        // long as it lives.
        effectCaches_ = {};
        pixelShaders_ = {};
        vertexShaders_ = {};
        customCache_.reset();
        removeCaches(*cacheFiles_);
        // What this throws is not caught here but in `openCaches`, which then does without files.
        openAll();
    }
}

void Shaders::openAll() {
    static constexpr const char* vertexLevels[] = {"1_1", "2_0", "3_0"};
    static constexpr const char* pixelLevels[] = {"2_0", "3_0"};
    IVfs& files = *cacheFiles_;
    customCache_ = std::make_unique<CDBCustom>(core_, files);  // the first: it may remove the others
    for (size_t i = 0; i < vertexShaders_.size(); ++i)
        vertexShaders_[i] = std::make_unique<CDBVertexShader>(core_, files, core_.hostServices(), vertexLevels[i]);
    for (size_t i = 0; i < pixelShaders_.size(); ++i)
        pixelShaders_[i] = std::make_unique<CDBPixelShader>(core_, files, core_.hostServices(), pixelLevels[i]);
    // Made now and not on first use, so that an error in it still reaches the handlers of
    // `openOrRenew` and `openCaches`.
    getEffectsDB(core_.getProfile().cacheIndex());
}

CDBEffects* Shaders::getEffectsDB(uint32_t cacheIndex) {
    if (cacheIndex >= effectCaches_.size()) return nullptr;
    std::unique_ptr<CDBEffects>& cache = effectCaches_[cacheIndex];
    // When the constructor throws, the slot stays null and the next call tries again. The list of
    // profiles must have an entry for each slot.
    if (!cache) cache = std::make_unique<CDBEffects>(core_, *cacheFiles_, getAllProfiles()[cacheIndex].shortName());
    return cache.get();
}

void Shaders::logStatistics() const {
    for (const auto& shaders : vertexShaders_) shaders->logStatistics();
    for (const auto& shaders : pixelShaders_) shaders->logStatistics();
}

// A look into the caches

ShaderDatabase* Shaders::shaderDatabase(uint32_t kind) {
    // Vertex levels come first, then pixel levels: 0 to 2 are vertex shaders, 4 becomes 4 - 3 = 1,
    // the pixel shaders of "3_0", and 5 gives null.
    if (kind < vertexShaders_.size()) return vertexShaders_[kind].get();
    kind -= static_cast<uint32_t>(vertexShaders_.size());
    return kind < pixelShaders_.size() ? pixelShaders_[kind].get() : nullptr;
}

IDBShaderEnum* Shaders::createShaderEnumerator(uint32_t kind) {
    return enumerate(core_, [&] { return shaderDatabase(kind); });
}

void Shaders::disassembleCachedShader(uint32_t kind, uint32_t index, bool colorCode, ISafeString* text) {
    ShaderDatabase* database = shaderDatabase(kind);
    // Tools count from 0, ids from 1, so index 0 reads id 1. Without a database the code is empty,
    // and `text` stays as it was if there is no assembly.
    const std::vector<DWORD> code = database ? database->readCode(index + 1) : std::vector<DWORD>();
    if (const auto assembly = disassembleShader(code, colorCode)) assign(text, *assembly);
}

IDBEffectEnum* Shaders::createEffectEnumerator(uint8_t cacheIndex) {
    return enumerate(core_, [&] {
        // Held until the cache is found or made; it is released before the enumerator is created.
        const auto lock = lockCaches(core_.vfs());  // that of another profile may be new
        return getEffectsDB(cacheIndex);
    });
}

void Shaders::getStaticShaderName(ShaderStage stage, uint32_t index, ISafeString* name) {
    // An index that does not exist gives an empty name.
    assign(name, staticShaders_->getName(stage, index));
}

bool Shaders::disassembleStaticShader(ShaderStage stage, uint32_t index, bool colorCode, ISafeString* text) {
    const auto assembly = staticShaders_->disassemble(stage, index, colorCode);
    // `text` is left alone when the result is false.
    if (assembly) assign(text, *assembly);
    return assembly.has_value();
}

}  // namespace renderer
