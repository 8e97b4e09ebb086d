#pragma once

#include "core/core.h"
#include "shaders/customcache.h"
#include "shaders/effectscache.h"
#include "shaders/shaderdatabase.h"
#include "shaders/staticshaders.h"

#include <array>

namespace renderer {

// Everything that is compiled, and what is kept of it across runs.
class Shaders {
public:
    // There are no caches before `openCaches`, so rooms that are made of this one use none in their constructors.
    explicit Shaders(Core& core) : core_(core) {}

    // Caches that are damaged are made anew. `storeFirst` makes the first shaders. What cannot be stored, for a disk
    // that is full or a file that is locked, is kept in memory.
    void openCaches(const std::function<void()>& storeFirst);

    Core& core() const { return core_; }

    CDBCustom& customCache() { return *customCache_; }
    // Levels: vertex 0 "1_1", 1 "2_0", 2 "3_0"; pixel 0 "2_0", 1 "3_0".
    CDBVertexShader& vertexShaders(unsigned level) { return *vertexShaders_.at(level); }
    CDBPixelShader& pixelShaders(unsigned level) { return *pixelShaders_.at(level); }
    // The effect cache of a profile, made on first use; null for an index that no profile has.
    CDBEffects* getEffectsDB(uint32_t cacheIndex);
    CStaticShaderDB& staticShaders() { return *staticShaders_; }

    // A look into the caches, for tools; as in IRenderer
    IDBShaderEnum* createShaderEnumerator(uint32_t kind);
    void disassembleCachedShader(uint32_t kind, uint32_t index, bool colorCode, ISafeString* text);
    IDBEffectEnum* createEffectEnumerator(uint8_t cacheIndex);
    void getStaticShaderName(ShaderStage stage, uint32_t index, ISafeString* name);
    bool disassembleStaticShader(ShaderStage stage, uint32_t index, bool colorCode, ISafeString* text);

    void logStatistics() const;

private:
    void openOrRenew();
    void openAll();
    // By the numbers of `createShaderEnumerator`; null for one that does not exist.
    ShaderDatabase* shaderDatabase(uint32_t kind);

    Core& core_;
    IVfs* cacheFiles_ = &core_.vfs();
    std::unique_ptr<CDBCustom> customCache_;
    std::array<std::unique_ptr<CDBVertexShader>, 3> vertexShaders_;
    std::array<std::unique_ptr<CDBPixelShader>, 2> pixelShaders_;
    std::array<std::unique_ptr<CDBEffects>, 8> effectCaches_;
    std::unique_ptr<CStaticShaderDB> staticShaders_;
};

}  // namespace renderer
