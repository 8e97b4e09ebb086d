/*
 * Gives a shared shape its identity, counts its uses and turns it into the bytes of a file.
 */
#include "geometry/prefab.h"

#include "foundation/chunks.h"
#include "foundation/identifiers.h"
#include "foundation/streams.h"
#include "geometry/prefabmanager.h"

namespace renderer {

CGeometryPrefabImpl::CGeometryPrefabImpl(CPrefabManager* manager, WText name)
    : manager_(manager), name_(std::move(name)), identifier_(generateUID64()) {}

void CGeometryPrefabImpl::setModified() {
    identifier_ = generateUID64();
    modified_ = true;
}

void CGeometryPrefabImpl::removeUse() {
    --uses_;
    // The manager may unload this prefab here, so the call comes last and nothing may touch a
    // member after it.
    if (manager_) manager_->unloadUnused(*this);
}

// Its kind in one byte, then its own content.
std::string CGeometryPrefabImpl::toFile() const {
    CMemoryWriteStream content;
    CChunkWriter writer(content);
    writer.writeValue<PrefabKind>(kind());
    write(writer);
    return std::move(content.bytes);
}

}  // namespace renderer
