/*
 * Turns the imported mesh of a material into buffers laid out for its effect, and draws from them.
 * `buildMaterialInfoBuffers` checks the vertex count, finds the streams that the effect reads,
 * writes one interleaved vertex buffer and then the indices: on the device for opaque drawing, in
 * memory with the centres of the faces for blended drawing. If the effect or one of its streams is
 * missing, the vertices carry just position and tail, and the result is marked with the invalid
 * effect.
 */
#include "geometry/meshbuffers.h"

#include "foundation/errors.h"
#include "foundation/math.h"

#include <cstring>

namespace renderer {

namespace {

// The streams that the effect reads, in its order. Null, with a line in the log, when the mesh lacks one.
std::optional<std::vector<const VertexElement*>> findStreams(const Core& core, const std::string& material,
                                                             const CGeomImportData::CMaterial& source,
                                                             const CEffectImpl& effect) {
    std::vector<const VertexElement*> streams;
    for (const uint32_t type : effect.getOutputStreams()) {
        streams.push_back(source.findElement(type));
        if (streams.back()) continue;
        reportMissingStream(core, type, effect, material);
        return {};
    }
    // An effect that reads no streams gets an empty list here, which is not the same as null: its
    // buffers still count as its own.
    return streams;
}

template <typename T>
void copyEach(const std::vector<T>& values, char* destination, uint32_t stride) {
    // Fills one field of interleaved vertices: the stride leads from a vertex to the next, and the
    // bytes between are left to the other fields. The destination needs room for as many vertices
    // as there are values.
    for (const T& value : values) {
        std::memcpy(destination, &value, sizeof value);
        destination += stride;
    }
}

void createVertices(Core& core, MeshBuffers& buffers, const CGeomImportData::CMaterial& source,
                    std::span<const VertexElement* const> streams) {
    const VertexTail tail = source.getVertexTail();
    CVertexDeclarationDesc layout;
    // A vertex is the position, then the effect's streams in their order, then the tail. The
    // position takes 12 bytes, so a first stream of 8 bytes starts at 12, and whatever follows it
    // at 20.
    layout.addElement(0, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION, 0);
    std::vector<uint32_t> offsets;
    buffers.stride = sizeof(CVector3);
    // Kept across the loop, because a Direct3D 9 declaration can't hold the same usage with the
    // same usage index twice.
    CStreamDescriptor::UsageCounters next;
    for (const VertexElement* const stream : streams) {
        stream->descriptor->addToDeclaration(layout, static_cast<uint16_t>(buffers.stride), next);
        offsets.push_back(buffers.stride);
        buffers.stride += stream->descriptor->getRenderSize();
    }
    for (D3DVERTEXELEMENT9 element : tail.elements) {
        // Offsets in the tail count from its own start. With 20 bytes in front of it, an element
        // at 4 ends up at 24; the loop works on copies, so the tail itself stays as it was.
        element.Offset = static_cast<uint16_t>(element.Offset + buffers.stride);
        layout.addElement(element);
    }
    const uint32_t tailOffset = buffers.stride;
    buffers.stride += tail.elements.empty() ? 0 : sizeof(VertexTail::Value);
    buffers.declaration = core.vertexDeclarations().getDeclaration(layout);
    // Direct3D 9 makes no buffers of length zero. The declaration and stride are set by now, but
    // `vertices` stays null.
    if (buffers.vertexCount == 0) return;

    buffers.vertices = core.vertexBuffers().createStaticOrThrow(buffers.vertexCount * buffers.stride, false);
    auto* const vertices = static_cast<char*>(buffers.vertices->lock());
    if (!vertices) return;
    copyEach(source.mesh().positions, vertices, buffers.stride);
    // Uses the offsets noted while the layout was built, so both loops have to go through the
    // streams in the same order.
    for (size_t i = 0; i < streams.size(); ++i)
        streams[i]->descriptor->writeRenderData(vertices + offsets[i], buffers.stride, streams[i]->values.data(),
                                                buffers.vertexCount);
    copyEach(tail.values, vertices + tailOffset, buffers.stride);
    buffers.vertices->unlock();
}

void packIndices(const MaterialMesh& mesh, uint16_t* indices) {
    for (const Face& face : mesh.faces) {
        // The cast loses nothing as long as `requireVertexCount` has passed the mesh. The caller
        // provides room for three indices per face.
        for (const uint32_t vertex : face) *indices++ = static_cast<uint16_t>(vertex);
    }
}

void createFaces(Core& core, MeshBuffers& buffers, const MaterialMesh& mesh, CEffectImpl::RenderKinds kinds) {
    if (mesh.faces.empty()) return;
    const size_t indexCount = mesh.faces.size() * 3;
    // An effect can want both kinds, and then the indices are stored twice.
    if (kinds.opaque) {
        const auto size = static_cast<uint32_t>(indexCount * sizeof(uint16_t));
        buffers.indices = core.indexBuffers().createStaticOrThrow(size, false);
        if (void* const indices = buffers.indices->lock()) {
            packIndices(mesh, static_cast<uint16_t*>(indices));
            buffers.indices->unlock();
        }
    }
    if (!kinds.blended) return;
    // Centres and indices go in step: the centre at position 2 belongs to the indices 6 to 8.
    // Whoever reorders faces by their centres depends on that.
    buffers.sortedIndices.resize(indexCount);
    packIndices(mesh, buffers.sortedIndices.data());
    buffers.centers.reserve(mesh.faces.size());
    for (const auto& [a, b, c] : mesh.faces)
        buffers.centers.push_back((mesh.positions[a] + mesh.positions[b] + mesh.positions[c]) * (1 / 3.0f));
}

}  // namespace

void reportMissingStream(const Core& core, uint32_t type, const CEffectImpl& effect, const std::string& material) {
    std::string text = "Geometry stream \"" + CStreamDescriptor::getStreamName(type) +
                       "\" was not found for the effect \"" + std::string(effect.name()) + '"';
    if (!material.empty()) text += " of the material \"" + material + '"';
    core.log(text, LogLevel::error);
}

void requireVertexCount(const std::string& material, const CGeomImportData::CMaterial& source) {
    constexpr uint32_t most = CGeomImportData::CMaterial::maxVertexCount;
    // A mesh with exactly the highest count still passes.
    if (source.mesh().vertexCount() <= most) return;
    throw gen_exception("material \"" + material + "\" has " + std::to_string(source.mesh().vertexCount()) +
                        " vertices, and can have " + std::to_string(most));
}

MeshBuffers buildMaterialInfoBuffers(Core& core, const std::string& material, const CGeomImportData::CMaterial& source,
                                     const CEffectImpl* effect) {
    constexpr CEffectImpl::RenderKinds ofInvalidEffect = {.opaque = true, .blended = false};
    constexpr uint64_t invalidEffect = 0;
    // Has to come first, because the indices written later are narrowed to 16 bits without another
    // check.
    requireVertexCount(material, source);
    const MaterialMesh& mesh = source.mesh();
    MeshBuffers buffers;
    const CEffectImpl::RenderKinds wanted = effect ? effect->getRenderKinds() : ofInvalidEffect;
    // An effect that draws in neither way gets empty buffers, and its streams aren't even looked
    // for, so none is reported missing.
    if (!wanted.opaque && !wanted.blended) return buffers;
    const auto streams = effect ? findStreams(core, material, source, *effect) : std::nullopt;
    buffers.effect = streams ? effect->getID() : invalidEffect;
    buffers.vertexCount = mesh.vertexCount();
    buffers.faceCount = mesh.faceCount();
    createVertices(core, buffers, source, streams.value_or(std::vector<const VertexElement*>()));
    // After a missing stream the effect's own kinds no longer count: the mesh gets opaque indices
    // even if the effect wanted blended ones.
    createFaces(core, buffers, mesh, streams ? wanted : ofInvalidEffect);
    return buffers;
}

void MeshBuffers::drawRange(IDirect3DDevice9& device, CViewRenderInfo& view, FaceRange range) const {
    // There is no index buffer if the mesh has no faces or was built for blended drawing alone.
    if (range.count == 0 || !indices) return;
    device.SetIndices(indices->get());
    // Turns faces into indices: a range of 2 faces from face 4 starts at index 12 and covers 12 to
    // 17.
    drawSorted(device, view, range.first * 3, range.count);
}

void MeshBuffers::drawSorted(IDirect3DDevice9& device, CViewRenderInfo& view, uint32_t firstIndex,
                             uint32_t triangleCount) const {
    // Binds the vertices but no indices: the caller has to set an index buffer first, as
    // `drawRange` does. `vertices` must not be null, so buffers without vertices can't be drawn.
    device.SetStreamSource(0, vertices->get(), 0, stride);
    device.DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, vertexCount, firstIndex, triangleCount);
    ++view.draws;
    view.triangles += triangleCount;
}

}  // namespace renderer
