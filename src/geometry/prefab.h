#pragma once

#include "norvane/prefabs.h"

#include <memory>

class CChunkWriter;

namespace renderer {

class CPrefabManager;

enum class PrefabKind : uint8_t { rigid, skinned, primitive };  // as files have it

// A shape that many objects share. It stays as long as somebody uses it, or while it has changes that are not saved.
class CGeometryPrefabImpl {
public:
    static constexpr uint32_t id = 0x79b5a4e7;

    virtual ~CGeometryPrefabImpl() = default;
    CGeometryPrefabImpl(const CGeometryPrefabImpl&) = delete;
    CGeometryPrefabImpl& operator=(const CGeometryPrefabImpl&) = delete;

    virtual PrefabKind kind() const = 0;
    virtual IGeometryPrefab& getInterface() = 0;
    // The mesh that it was imported from. Without it, it can neither be saved nor checked.
    virtual bool hasImportData() const = 0;
    virtual void dropImportData() = 0;
    std::string toFile() const;

    const WText& name() const { return name_; }
    uint64_t identifier() const { return identifier_; }  // of what it is like now: each change gives it a new one
    bool isModified() const { return modified_; }
    void setModified();

    void addUse() { ++uses_; }
    void removeUse();

protected:
    // Without a manager it belongs to whoever makes it.
    CGeometryPrefabImpl(CPrefabManager* manager, WText name);

    void setIdentifier(uint64_t identifier) { identifier_ = identifier; }  // that of the file
    virtual void write(CChunkWriter& writer) const = 0;

private:
    friend class CPrefabManager;

    CPrefabManager* manager_;
    WText name_;
    uint64_t identifier_;
    uint32_t uses_ = 0;
    uint32_t hostUses_ = 0;  // those of them that the host has, and may give back
    bool modified_ = false;
};

struct EndPrefabUse {
    void operator()(CGeometryPrefabImpl* prefab) const { prefab->removeUse(); }
};
template <typename Prefab>
using PrefabUse = std::unique_ptr<Prefab, EndPrefabUse>;

template <typename Prefab>
PrefabUse<Prefab> usePrefab(Prefab& prefab) {
    prefab.addUse();
    return PrefabUse<Prefab>(&prefab);
}

}  // namespace renderer
