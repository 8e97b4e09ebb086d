#pragma once

#include "core/rendererdevice.h"
#include "norvane/shaders.h"
#include "shaders/recentlyused.h"
#include "shaders/registerlist.h"

#include <span>

namespace renderer {

// The byte code of all shaders of one stage and level, kept across runs in a database of the host. Everybody else knows
// a shader by its id: 1 for the first, 2 for the next.
class ShaderDatabase {
public:
    struct InitError : std::runtime_error {
        using runtime_error::runtime_error;
    };

    // The level is the end of the file's name, "2_0" for cache/vs2_0.db.
    ShaderDatabase(const RendererDevice& device, IVfs& vfs, IDatabaseService& databases, ShaderStage stage,
                   std::string level);

    // Throws write_error when code that is new cannot be stored.
    uint32_t findOrAddCode(std::span<const DWORD> code);
    // Empty for an id that does not exist, and for code that is damaged.
    std::vector<DWORD> readCode(uint32_t id);
    // The digests in the order of their ids.
    std::unique_ptr<IDBShaderEnum> enumerate();

protected:
    const std::string& level() const { return level_; }

private:
    ReleasePtr<IDatabaseStatement> prepare(const char* sql) const;
    std::string name() const;

    const RendererDevice& device_;
    ShaderStage stage_;
    std::string level_;
    ReleasePtr<IDatabase> database_;
    ReleasePtr<IDatabaseStatement> findById_;
    ReleasePtr<IDatabaseStatement> findByDigest_;
    ReleasePtr<IDatabaseStatement> insert_;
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
    RecentlyUsed<uint32_t, ComPtr<Shader>> loaded_{100};  // null for one that cannot be had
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
