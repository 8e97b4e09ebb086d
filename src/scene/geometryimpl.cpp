/*
 * Takes a geometry out of its scene, and stores the look of a shadow as a chunk of five floats,
 * which read must take in the same order as write puts them.
 */
#include "scene/geometryimpl.h"

#include "foundation/chunks.h"
#include "scene/scene.h"

namespace renderer {

void CGeometryImpl::leaveScene() {
    if (scene_) scene_->removeGeometryEntry(*this);
}

// Files have chunk 2. The first versions had fewer values.
void CPrefabShadowsParam::write(CChunkWriter& writer) const {
    writer.beginChunk(2);
    for (const float value : {solidLength, fadeLength, intensity, depthBias, resolution})
        writer.writeValue<float>(value);
    writer.endChunk();
}

void CPrefabShadowsParam::read(CChunkReader& reader) {
    const uint32_t version = reader.openChunk();
    solidLength = reader.readValue<float>();
    fadeLength = reader.readValue<float>();
    intensity = reader.readValue<float>();
    // Version 0 ends after intensity; version 1 added depthBias, version 2 resolution.
    depthBias = version >= 1 ? reader.readValue<float>() : CPrefabShadowsParam().depthBias;
    if (version >= 2) resolution = reader.readValue<float>();
    if (version == 0) resolution = CPrefabShadowsParam().resolution;
    reader.closeChunk();
}

}  // namespace renderer
