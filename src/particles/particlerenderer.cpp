/*
 * Turns the particles of one state into vertices in device buffers and draws them as quads, for
 * one pass. `prepare` comes first: it refreshes shader constants and buffers as far as the state
 * marks them pending for this pass, and `draw` sends what it left. Sorted particles take a step in
 * between: `addSorted` enters them in a list, which gets their centres through `enumFaces` and
 * later tells `draw` which indices to use. Making a buffer can lead to `discard` of the ones
 * already here, so the filling steps watch for that loss.
 */
#include "particles/particlerenderer.h"

#include "core/stateblocks.h"
#include "foundation/math.h"

namespace renderer {
namespace {

constexpr uint32_t verticesPerParticle = ShaderData::verticesPerParticle;
// Two triangles that share the diagonal from corner 0 to corner 2.
constexpr uint16_t quad[] = {0, 1, 2, 0, 2, 3};

// As far as indices of 16 bits reach.
constexpr uint32_t mostQuads = 0x10000 / verticesPerParticle;
constexpr uint32_t mostSortedQuads = mostQuads - 1;  // to whoever sorts faces, the last index means no vertex

// Grows the buffer, or makes it. While that happens, others and this renderer may give up theirs: the caller keeps
// what comes back.
template <typename Buffer, typename Create>
std::shared_ptr<Buffer> withSize(std::shared_ptr<Buffer> buffer, uint32_t size, Create create) {
    // The pointer came by value, so the buffer outlives a `discard` that drops the member while
    // `resize` runs. A buffer that has no device object afterwards counts as none.
    if (!buffer) return create(size);
    buffer->resize(size);
    return buffer->get() ? buffer : nullptr;
}

}  // namespace

// Each register takes four floats. `registration_` is the last member, so the renderer is
// registered when all the others are in place.
CPSysEmmiterRenderer::CPSysEmmiterRenderer(Core& core, const ShaderData& data, CParticlesStateBase& state,
                                           std::span<const TextureSourcePtr> textures, Kind kind)
    : core_(core),
      data_(data),
      state_(state),
      textures_(textures),
      kind_(kind),
      vertexConstants_(size_t{4} * data.shader().vertexConstants().registerCount),
      pixelConstants_(size_t{4} * data.shader().pixelConstants().registerCount),
      registration_(core, this) {}

// The count of indexed quads goes with the indices, or `fillQuadIndices` would take the missing
// buffer for one that is long enough. The pending flag makes the next `prepare` fill the buffers
// anew. Constants stay, since they live in plain memory.
void CPSysEmmiterRenderer::discard() {
    vertices_.reset();
    indices_.reset();
    indexedQuads_ = 0;
    state_.verticesPending[pass()] = true;
}

bool CPSysEmmiterRenderer::prepare() {
    if (state_.count() == 0) return false;
    // These go to memory that `setShader` sends with each draw, so they are written only after a
    // change.
    if (std::exchange(state_.constantsPending[pass()], false))
        data_.writeConstants(state_.emitterValues, vertexConstants_.data(), pixelConstants_.data());
    if (state_.verticesPending[pass()]) {
        if (!fill()) return false;
        // Cleared only after success, so a failed `fill` is repeated by the next call.
        state_.verticesPending[pass()] = false;
    }
    for (const auto& [stage, texture] : data_.textures()) textures_[texture]->prepare(TextureKind::flat);
    return true;
}

bool CPSysEmmiterRenderer::fill() {
    if (kind_ == Kind::sorted)
        collectFaces();
    else if (!fillQuadIndices())
        return false;

    const uint32_t size = state_.count() * verticesPerParticle * data_.shader().vertexSize();
    // This copy keeps the old buffer alive, so that no new one can take its address and pass for
    // it in the comparison below. For sorted particles both are null, and equal.
    const std::shared_ptr<CIndexBufferDynamic> indices = indices_;
    vertices_ = withSize(vertices_, size, [&](uint32_t bytes) { return core_.vertexBuffers().createDynamic(bytes); });
    if (indices_ != indices) return false;  // lost on the way
    void* const memory = vertices_ ? vertices_->lockDiscard() : nullptr;
    if (!memory) return false;
    data_.writeVertices(state_, static_cast<float*>(memory));
    vertices_->unlock();
    // `draw` goes by what was written here, as the state's own count may differ by then.
    particleCount_ = state_.count();
    return true;
}

// All quads look alike to indices, so only more of them need new ones.
bool CPSysEmmiterRenderer::fillQuadIndices() {
    // No more indices than this are needed for any number of particles, because `draw` uses the
    // same ones again for each batch.
    const uint32_t quadCount = std::min(state_.count(), mostQuads);
    if (quadCount <= indexedQuads_) return true;
    const auto size = static_cast<uint32_t>(quadCount * sizeof quad);
    indices_ = withSize(indices_, size, [&](uint32_t bytes) { return core_.indexBuffers().createDynamic(bytes); });
    auto* index = indices_ ? static_cast<uint16_t*>(indices_->lockDiscard()) : nullptr;
    if (!index) return false;
    for (uint32_t i = 0; i < quadCount; ++i) {
        // With four vertices to a particle, quad 2 gets 8, 9, 10, 8, 10, 11.
        for (const uint16_t corner : quad) *index++ = static_cast<uint16_t>(i * verticesPerParticle + corner);
    }
    indices_->unlock();
    indexedQuads_ = quadCount;
    return true;
}

// What lies beyond the reach of indices is not drawn.
void CPSysEmmiterRenderer::collectFaces() {
    const uint32_t quadCount = std::min(state_.count(), mostSortedQuads);
    faceCenters_.resize(quadCount);
    for (uint32_t i = 0; i < quadCount; ++i) faceCenters_[i] = state_.worldPosition(i);
    // Corners are just 0, 1, 2 and so on, so the list only grows. A surplus does no harm, as the
    // number of centres tells how many quads count. The limit above keeps each corner within 16
    // bits.
    for (size_t i = faceCorners_.size(); i < size_t{quadCount} * verticesPerParticle; ++i)
        faceCorners_.push_back(static_cast<uint16_t>(i));
}

void CPSysEmmiterRenderer::enumFaces(IRenderChunkView&, IFacesCallback& callback) {
    callback.addQuads(static_cast<uint32_t>(faceCenters_.size()), faceCorners_.data(), faceCenters_.data());
}

std::optional<uint32_t> CPSysEmmiterRenderer::addSorted(IRenderChunkView& chunk, CSortedRenderList& list) {
    if (kind_ != Kind::sorted) return std::nullopt;
    return list.addSortedChunk(chunk, *this);
}

void CPSysEmmiterRenderer::draw(IMaterialRenderChunkView& chunk, CViewRenderInfo& view, CSortedRenderList& list,
                                std::optional<uint32_t> sortedChunk) {
    // A `discard` since `prepare` leaves no vertices.
    if (!vertices_ || state_.count() == 0) return;
    const StateGroup group = kind_ == Kind::rBuffer ? StateGroup::bendingParticles : StateGroup::particles;
    const ScopedStateGroup states(core_.stateBlocks(), group, view.isMirrored);
    setShader(chunk, view);
    if (kind_ == Kind::sorted) {
        if (!sortedChunk) return;
        const auto [first, triangleCount] = list.writeSortedIndices(*sortedChunk);
        drawTriangles(view, 0, std::min(particleCount_, mostSortedQuads), first, triangleCount);
        return;
    }
    core_.device()->SetIndices(indices_->get());
    // With four vertices to a particle, 40000 particles take three draws, of 16384, 16384 and 7232
    // quads.
    for (uint32_t first = 0; first < particleCount_; first += mostQuads) {
        const uint32_t count = std::min(particleCount_ - first, mostQuads);
        drawTriangles(view, first, count, 0, 2 * count);
    }
}

void CPSysEmmiterRenderer::setShader(IMaterialRenderChunkView& chunk, const CViewRenderInfo& view) {
    const auto write = [&](int32_t offset, const CVector3& value, float w) {
        // A negative offset stands for a constant that has no place in the block.
        if (offset < 0) return;
        const float constant[] = {value.x, value.y, value.z, w};
        std::ranges::copy(constant, &vertexConstants_[offset]);
    };
    const ShaderData::ViewConstants& constants = data_.viewConstants();
    if (constants.fullTransform >= 0) {
        // Each register takes a column of the matrix, hence the transposition. A shader that uses
        // fewer than four registers gets just the first columns.
        const CMatrix4 columns = transposeMatrix4(chunk.getWorldViewProjection());
        std::copy_n(&columns.m[0][0], 4 * constants.fullTransformRegisters, &vertexConstants_[constants.fullTransform]);
    }
    write(constants.eye, view.eye(), 1);
    write(constants.forward, view.forward(), 0);
    write(constants.right, view.right(), 0);
    write(constants.up, view.up(), 0);

    IDirect3DDevice9& device = *core_.device();
    const CPSysShader& shader = data_.shader();
    device.SetVertexShader(shader.vertexShader());
    device.SetPixelShader(shader.pixelShader());
    device.SetVertexDeclaration(shader.declaration());
    if (const auto& block = shader.vertexConstants(); block.registerCount > 0)
        device.SetVertexShaderConstantF(block.firstRegister, vertexConstants_.data(), block.registerCount);
    if (const auto& block = shader.pixelConstants(); block.registerCount > 0)
        device.SetPixelShaderConstantF(block.firstRegister, pixelConstants_.data(), block.registerCount);
    for (const auto& [stage, texture] : data_.textures())
        device.SetTexture(stage, textures_[texture]->getD3DTexture(TextureKind::flat));
    device.SetStreamSource(0, vertices_->get(), 0, shader.vertexSize());
}

void CPSysEmmiterRenderer::drawTriangles(CViewRenderInfo& view, uint32_t firstParticle, uint32_t particleCount,
                                         uint32_t firstIndex, uint32_t triangleCount) const {
    if (triangleCount == 0) return;
    // The base vertex moves each batch to its own particles, so that 16-bit indices can start from
    // 0 again.
    core_.device()->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, static_cast<INT>(firstParticle * verticesPerParticle), 0,
                                         particleCount * verticesPerParticle, firstIndex, triangleCount);
    ++view.draws;
    view.triangles += triangleCount;
}

}  // namespace renderer
