#pragma once

#include "core/rendererdevice.h"
#include "norvane/shaders.h"
#include "shaders/recentlyused.h"
#include "shaders/registerlist.h"

#include <span>
#include <unordered_map>
#include <unordered_set>

namespace renderer {

// The byte code of all shaders of one stage and level, kept across runs in a database of the host. Everybody else knows
// a shader by its id: 1 for the first, 2 for the next. Those that cannot be stored last as long as the object.
class ShaderDatabase {
public:
    struct InitError : std::runtime_error {
        using runtime_error::runtime_error;
    };

    // The level is the end of the file's name, "2_0" for cache/vs2_0.db. Throws InitError for a file that is damaged.
    ShaderDatabase(const RendererDevice& device, IVfs& vfs, IDatabaseService& databases, ShaderStage stage,
                   std::string level);

    uint32_t findOrAddCode(std::span<const DWORD> code);
    // Empty for an id that does not exist, and for code that is damaged.
    std::vector<DWORD> readCode(uint32_t id);
    // The digests in the order of their ids.
    std::unique_ptr<IDBShaderEnum> enumerate();

protected:
    const std::string& level() const { return level_; }
    // The code of a shader that is to be drawn with. Others than `readCode` it may be called for each frame.
    std::vector<DWORD> readWanted(uint32_t id);

private:
    struct Digest;

    // 0 without one.
    uint32_t findStored(std::span<const DWORD> code, const Digest& digest);
    uint32_t store(std::span<const DWORD> code, const Digest& digest);
    bool isStored(uint32_t id) const;
    ReleasePtr<IDatabaseStatement> prepare(const char* sql) const;
    std::string name() const;

    const RendererDevice& device_;
    IVfs& vfs_;
    IDatabaseService& databases_;
    ShaderStage stage_;
    std::string level_;
    WText nativePath_;
    // All null when it cannot be opened, and the last one once something could not be stored.
    ReleasePtr<IDatabase> database_;
    ReleasePtr<IDatabaseStatement> findById_;
    ReleasePtr<IDatabaseStatement> findByDigest_;
    ReleasePtr<IDatabaseStatement> insert_;
    std::unordered_map<uint32_t, std::vector<DWORD>> unstored_;
    std::unordered_set<uint32_t> missing_;  // ids that were wanted and cannot be had
};

// Makes the shaders of a database on the device, and keeps those that were used last.
template <typename Shader>
class CDBType1 : public ShaderDatabase {
public:
    CDBType1(RendererDevice& device, IVfs& vfs, IDatabaseService& databases, std::string level);

    // Null when there is no such shader or the device refuses it.
    ComPtr<Shader> getShader(uint32_t id);
    // Stores code that is new. `id` may be null.
    ComPtr<Shader> addShader(std::span<const DWORD> code, uint32_t* id);

    void logStatistics() const;

private:
    ComPtr<Shader> create(uint32_t id, std::span<const DWORD> code, unsigned line);

    RendererDevice& device_;
    RecentlyUsed<uint32_t, ComPtr<Shader>> loaded_{100};  // null for one that the device refuses
};

class CDBVertexShader final : public CDBType1<IDirect3DVertexShader9> {
public:
    using CDBType1::CDBType1;
};

class CDBPixelShader final : public CDBType1<IDirect3DPixelShader9> {
public:
    using CDBType1::CDBType1;
};

}  // namespace renderer
