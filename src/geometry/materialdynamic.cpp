/*
 * Lets the host write vertices and faces into buffers in video memory, and draws them with an
 * effect that the layout can feed. A change of streams or effect leads through bindStreams() to
 * drawWith(), which takes on the stream effect, drops the buffers and marks the contents lost. The
 * host then calls clearContentsLost(), and the next lock that needs buffers makes them. Effects
 * that blend also keep indices and positions in system memory: unlocking copies these to the
 * buffers, and updateCenters() makes face centres from them for sorting. drawnEffect() is null
 * until everything that the stream effect reads is there.
 */
#include "geometry/materialdynamic.h"

#include "core/core.h"
#include "core/streamdescriptor.h"
#include "effects/effects.h"
#include "foundation/chunks.h"
#include "foundation/errors.h"
#include "geometry/geometrydynamic.h"
#include "geometry/meshbuffers.h"
#include "scene/scenes.h"

namespace renderer {

namespace {

constexpr uint64_t firstEffect = 1;  // "Diffuse", which new materials have
constexpr uint32_t normalStream = 0;

bool isCoordinateStream(uint32_t type) {
    return type >= CStreamDescriptor::firstUV && type < CStreamDescriptor::firstBump;
}

CMaterialDynamic::Layout readLayout(CChunkReader& reader) {
    CMaterialDynamic::Layout layout;
    reader.openChunk();
    layout.vertexCount = reader.readValue<uint32_t>();
    layout.faceCount = reader.readValue<uint32_t>();
    layout.hasNormals = reader.readBool();
    layout.coordinateSets = reader.readArray<uint8_t>(reader.readValue<uint32_t>());
    reader.closeChunk();
    if (!layout.isValid()) throw read_error();
    return layout;
}

// Without a buffer there is nothing to write to.
template <typename Item>
Item* lockWhole(auto& buffer) {
    return buffer ? static_cast<Item*>(buffer->lockDiscard()) : nullptr;
}

template <typename Item>
void copyWhole(auto& buffer, const std::vector<Item>& items, size_t count) {
    Item* const target = lockWhole<Item>(buffer);
    if (!target) return;
    std::copy_n(items.begin(), count, target);
    buffer->unlock();
}

}  // namespace

// Indices have 16 bits, and Direct3D draws no more triangles at once.
bool CMaterialDynamic::Layout::isValid() const {
    // 65536 vertices have the indices 0 to 65535, and 0x555555 faces make 0xFFFFFF indices. The
    // sets are sorted in a copy, which puts equal numbers side by side, because their own order is
    // that of the buffers.
    constexpr uint32_t mostVertices = 0x10000, mostFaces = 0x555555;
    std::vector<uint8_t> sorted = coordinateSets;
    std::ranges::sort(sorted);
    return vertexCount <= mostVertices && faceCount <= mostFaces &&
           coordinateSets.size() <= CVertexDeclarationDesc::maxTexCoords &&
           std::ranges::adjacent_find(sorted) == sorted.end();
}

bool CMaterialDynamic::Layout::hasStream(uint32_t type) const {
    if (type == normalStream) return hasNormals;
    return isCoordinateStream(type) &&
           std::ranges::find(coordinateSets, type - CStreamDescriptor::firstUV) != coordinateSets.end();
}

CMaterialDynamic::CMaterialDynamic(CGeometryDynamic& geometry, const Layout& layout)
    : CMaterialBase(geometry.scenes().effects()), geometry_(geometry), layout_(layout), instance_(*this, geometry) {
    setEffectID(firstEffect);
    drawWith(0);  // the host has yet to say what vertices have
}

CMaterialDynamic::CMaterialDynamic(CGeometryDynamic& geometry, CChunkReader& reader)
    : CMaterialBase(geometry.scenes().effects(), reader),
      geometry_(geometry),
      layout_(readLayout(reader)),
      instance_(*this, geometry) {
    bindStreams();
}

// Only sizes and sets are saved. A loaded material has no active faces, no bounds and lost
// contents, so it draws nothing until the host writes it again.
void CMaterialDynamic::write(CChunkWriter& writer) const {
    CMaterialBase::write(writer);
    writer.beginChunk(0);
    writer.writeValue<uint32_t>(layout_.vertexCount);
    writer.writeValue<uint32_t>(layout_.faceCount);
    writer.writeBool(layout_.hasNormals);
    writer.writeValue<uint32_t>(layout_.coordinateSets.size());
    writer.writeArray(layout_.coordinateSets);
    writer.endChunk();
}

void* CMaterialDynamic::query(uint32_t wanted) {
    if (wanted == IMaterial::id) return static_cast<IMaterial*>(this);
    if (wanted == IMaterialDynamic::id) return static_cast<IMaterialDynamic*>(this);
    return nullptr;
}

// What it is made of

void CMaterialDynamic::setEffect(IBase* effect, IGeneric*) {
    const auto* const wanted = queryInterface<CEffectImpl>(effect);
    if (!wanted) return;
    setEffectID(wanted->getID());
    bindStreams();
}

void CMaterialDynamic::setVertexCount(uint32_t count) {
    Layout layout = layout_;
    layout.vertexCount = count;
    // The count is no part of the vertex declaration, so new buffers are enough and the streams
    // stay bound.
    if (layout == layout_ || !layout.isValid()) return;
    layout_ = layout;
    discardBuffers();
}

void CMaterialDynamic::setNormals(bool hasNormals) {
    Layout layout = layout_;
    layout.hasNormals = hasNormals;
    changeLayout(layout);
}

void CMaterialDynamic::setCoordinateSets(uint32_t count, const uint8_t* usages) {
    Layout layout = layout_;
    layout.coordinateSets.assign(usages, usages + count);
    changeLayout(layout);
}

void CMaterialDynamic::changeLayout(const Layout& layout) {
    if (layout == layout_ || !layout.isValid()) return;
    layout_ = layout;
    // Between beginUpdate() and endUpdate() the material stays unbound, so a layout that changes
    // in several steps is checked against the effect once, and no stream is reported missing that
    // a later step adds.
    isBound_ = false;
    discardBuffers();
    if (!isUpdating_) bindStreams();
}

void CMaterialDynamic::endUpdate() {
    isUpdating_ = false;
    if (!isBound_) bindStreams();
}

void CMaterialDynamic::bindStreams() {
    uint64_t bound = 0;
    if (effect()) {
        const auto streams = effect()->getStreams();
        const auto missing = std::ranges::find_if(streams, [&](uint32_t type) { return !layout_.hasStream(type); });
        if (missing == streams.end())
            bound = effectID();
        else
            reportMissingStream(effects().core(), *missing, *effect(), name());
    }
    drawWith(bound);
}

void CMaterialDynamic::drawWith(uint64_t streamEffect) {
    // The effect must exist: bindStreams() passes the material's own only when effect() is not
    // null, and otherwise 0.
    const CEffectImpl& drawn = *effects().findEffect(streamEffect);
    kinds_ = drawn.getRenderKinds();
    declaration_ = declareStreams(drawn.getOutputStreams());
    discardBuffers();
    isBound_ = true;
    // Last, because instances that are rebuilt can ask for the chunks and the declaration, which
    // must be those of the new effect by then.
    setStreamEffect(streamEffect);
}

// Shaders count their coordinates over the sets that they read.
CEffectParameters::Declaration CMaterialDynamic::declareStreams(std::span<const uint32_t> types) const {
    // Each element has a stream of its own at offset 0, and drawRange() must set them in this same
    // order. Normals and two sets give position 0, normal 1 and coordinates 2 and 3, with TEXCOORD
    // 0 and 1 whatever the numbers of the sets; the count returned is 4.
    CVertexDeclarationDesc layout;
    uint16_t stream = 0;
    uint8_t coordinates = 0;
    layout.addElement(stream++, 0, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION, 0);
    for (const uint32_t type : types) {
        if (type == normalStream)
            layout.addElement(stream++, 0, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_NORMAL, 0);
        else
            layout.addElement(stream++, 0, D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD, coordinates++);
    }
    return {effects().core().vertexDeclarations().getDeclaration(layout), stream};
}

// Buffers

// They are in video memory, which can be lost at any time.
void CMaterialDynamic::discardBuffers() {
    positions_.reset();
    normals_.reset();
    coordinates_.clear();
    indices_.reset();
    areBuffersMade_ = false;
    // The locks give null until the host calls clearContentsLost(), and then everything has to be
    // written again.
    contentsLost_ = true;
}

// All at once, and not before the host has something to write: a file names sizes, and needs no bytes for them. Making
// them can lose the content, for want of video memory.
bool CMaterialDynamic::isOpen() {
    if (contentsLost_) return false;
    if (!areBuffersMade_) createBuffers();
    return !contentsLost_;
}

void CMaterialDynamic::createBuffers() {
    Core& core = effects().core();
    const auto createVertices = [&](uint32_t itemSize) -> VertexBuffer {
        return layout_.vertexCount ? core.vertexBuffers().createDynamic(layout_.vertexCount * itemSize) : nullptr;
    };
    // Set first: if making a buffer leads to discardBuffers(), the false from there must not be
    // overwritten at the end.
    areBuffersMade_ = true;
    positions_ = createVertices(sizeof(CVector3));
    if (layout_.hasNormals) normals_ = createVertices(sizeof(CVector3));
    // Filled aside for the same reason, as discardBuffers() would clear coordinates_ in the middle
    // of the loop.
    std::vector<VertexBuffer> coordinates(layout_.coordinateSets.size());
    std::ranges::generate(coordinates, [&] { return createVertices(sizeof(CVector2)); });
    coordinates_ = std::move(coordinates);

    constexpr uint32_t faceSize = 3 * sizeof(uint16_t);
    if (kinds_.opaque && layout_.faceCount) indices_ = core.indexBuffers().createDynamic(layout_.faceCount * faceSize);

    if (kinds_.blended) {
        SystemCopy& copy = systemCopy_.emplace();
        copy.indices.resize(size_t{3} * layout_.faceCount);
        copy.positions.resize(layout_.vertexCount);
    } else {
        systemCopy_.reset();
    }
}

// The type must be a stream of the layout and coordinates_ must be filled, or the index runs past
// the end. With the sets {2, 0}, firstUV leads to coordinates_[1].
const CMaterialDynamic::VertexBuffer& CMaterialDynamic::bufferOf(uint32_t type) const {
    if (type == normalStream) return normals_;
    const auto set = std::ranges::find(layout_.coordinateSets, type - CStreamDescriptor::firstUV);
    return coordinates_[set - layout_.coordinateSets.begin()];
}

bool CMaterialDynamic::hasBuffers() const {
    // positions_ comes first: while it is null, coordinates_ can be empty, and bufferOf() must not
    // be asked.
    return positions_ && (indices_ || !kinds_.opaque) &&
           std::ranges::all_of(streamEffect()->getOutputStreams(),
                               [&](uint32_t type) { return bufferOf(type) != nullptr; });
}

uint16_t* CMaterialDynamic::lockIndices(uint32_t faceCount) {
    if (contentsLost_ || faceCount > layout_.faceCount) return nullptr;
    // The geometry hears only of a step between no faces and some: 10 to 20 is silent, 10 to 0 is
    // not.
    if ((activeFaceCount_ == 0) != (faceCount == 0)) geometry_.materialFacesChanged();
    activeFaceCount_ = faceCount;
    if (faceCount == 0 || !isOpen()) return nullptr;
    return systemCopy_ ? systemCopy_->indices.data() : lockWhole<uint16_t>(indices_);
}

void CMaterialDynamic::unlockIndices() {
    if (activeFaceCount_ == 0) return;
    if (systemCopy_) {
        systemCopy_->isStale = true;
        // Only the faces in use are copied, 3 indices each. An effect that only blends has no
        // indices_, and the copy is then skipped.
        copyWhole(indices_, systemCopy_->indices, size_t{3} * activeFaceCount_);
    } else if (indices_) {
        indices_->unlock();
    }
}

CVector3* CMaterialDynamic::lockPositions() {
    if (!isOpen()) return nullptr;
    if (systemCopy_) return systemCopy_->positions.data();
    return kinds_.opaque ? lockWhole<CVector3>(positions_) : nullptr;
}

void CMaterialDynamic::unlockPositions() {
    if (systemCopy_) {
        systemCopy_->isStale = true;
        copyWhole(positions_, systemCopy_->positions, layout_.vertexCount);
    } else if (positions_) {
        positions_->unlock();
    }
}

CVector3* CMaterialDynamic::lockNormals() {
    return isOpen() ? lockWhole<CVector3>(normals_) : nullptr;
}

void CMaterialDynamic::unlockNormals() {
    if (normals_) normals_->unlock();
}

CVector2* CMaterialDynamic::lockCoordinates(uint32_t set) {
    // isOpen() must come first, since it fills coordinates_. The set is a place in the list and
    // not its number: with {2, 0}, set 0 is the one numbered 2.
    return isOpen() && set < coordinates_.size() ? lockWhole<CVector2>(coordinates_[set]) : nullptr;
}

void CMaterialDynamic::unlockCoordinates(uint32_t set) {
    if (set < coordinates_.size() && coordinates_[set]) coordinates_[set]->unlock();
}

bool CMaterialDynamic::getBounds(CAabb3D* bounds) {
    if (bounds_) *bounds = *bounds_;
    return bounds_.has_value();
}

void CMaterialDynamic::setBounds(const CAabb3D& bounds) {
    if (bounds_ == bounds) return;
    bounds_ = bounds;
    geometry_.materialBoundsChanged();
}

// Drawing

CEffectInstance* CMaterialDynamic::drawnEffect() const {
    // isBound_ is tested before hasBuffers(): a changed layout may lack streams of the old stream
    // effect, which bufferOf() could not find.
    return isBound_ && activeFaceCount_ && !contentsLost_ && hasBuffers() ? instance_.effect() : nullptr;
}

// The index buffer must be set beforehand. firstIndex counts indices and not faces: face 10 starts
// at 30.
void CMaterialDynamic::drawRange(CViewRenderInfo& view, uint32_t firstIndex, uint32_t faceCount) const {
    IDirect3DDevice9& device = *effects().core().device();
    UINT stream = 0;
    device.SetStreamSource(stream++, positions_->get(), 0, sizeof(CVector3));
    for (const uint32_t type : streamEffect()->getOutputStreams())
        device.SetStreamSource(stream++, bufferOf(type)->get(), 0,
                               type == normalStream ? sizeof(CVector3) : sizeof(CVector2));
    device.DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, layout_.vertexCount, firstIndex, faceCount);
    ++view.draws;
    view.triangles += faceCount;
}

void CMaterialDynamic::drawAll(CViewRenderInfo& view) const {
    // There are no indices when the effect only blends, when the layout has no room for faces, or
    // after discardBuffers().
    if (!indices_) return;
    effects().core().device()->SetIndices(indices_->get());
    drawRange(view, 0, activeFaceCount_);
}

void CMaterialDynamic::updateCenters() {
    auto& [indices, positions, centers, isStale] = *systemCopy_;
    // The flag is tested and cleared at once, so the centres are made again only after indices or
    // positions were unlocked. Corners at x 0, 3 and 6 give a centre at 3.
    if (!std::exchange(isStale, false)) return;
    centers.resize(activeFaceCount_);
    for (size_t i = 0; i < centers.size(); ++i) {
        const uint16_t* const corners = &indices[3 * i];
        centers[i] = (positions[corners[0]] + positions[corners[1]] + positions[corners[2]]) / 3;
    }
}

void CMaterialDynamic::enumFaces(IMaterialRenderChunkView&, IFacesCallback& callback) {
    // First, because it can resize the centres and so move the data that the callback gets.
    updateCenters();
    callback.addTriangles(activeFaceCount_, systemCopy_->indices.data(), systemCopy_->centers.data());
}

// As above, the buffers may be gone: video memory can run out since it was queued.
void CMaterialDynamic::drawFaces(IMaterialRenderChunkView&, CViewRenderInfo& view, uint32_t first, uint32_t count) {
    if (positions_) drawRange(view, first, count);
}

void CMaterialDynamic::Instance::drawShadowFaces(IMaterialRenderChunkView*, CViewRenderInfo& view, const CObb3D&) {
    // The box is not used: all active faces are drawn, or none for an effect that only blends.
    material_.drawAll(view);
}

WText CMaterialDynamic::Instance::getObjectName() const {
    return geometry_.name();
}

void CMaterialDynamic::Instance::requestLights() {
    geometry_.requestLights();
}

}  // namespace renderer
