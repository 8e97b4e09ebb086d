/*
 * Ties the material of an imported mesh to its drawing buffers and to the face ranges that are
 * drawn together. Stream types and texture settings are looked up in the import data through
 * findSource, which each kind of geometry supplies, while counts and drawing come from the
 * buffers. The tree kind turns the visible leaves of a view into face ranges, either to draw them
 * at once or to hand their faces to a callback for sorting. The level kind only stores its ranges
 * and a flag. Writing and reading must keep the same order of chunks and values.
 */
#include "geometry/stdmaterialinfo.h"

#include "effects/effects.h"
#include "foundation/chunks.h"
#include "foundation/errors.h"
#include "geomath/fitboxes.h"
#include "geometry/import/importmesh.h"

namespace renderer {

CStdMaterialInfo::CStdMaterialInfo(Effects& effects, const ImportedMaterial& source) : CMaterialStatic(effects) {
    constexpr uint64_t diffuseEffect = 1;
    rename(source.name);
    setEffectID(diffuseEffect);
    setTextureID(0, source.diffuseTexture);
}

void CStdMaterialInfo::buildBuffers(const CGeomImportData::CMaterial& source) {
    // The buffers depend on the material's effect, so that has to be set first; the effect they
    // come with is then passed on.
    buffers_ = buildMaterialInfoBuffers(effects().core(), name(), source, effect());
    setStreamEffect(buffers_.effect);
}

void CStdMaterialInfo::requireRanges(size_t count, uint32_t faceCount) const {
    // The sum has 64 bits, so that large counts from a file can't wrap round to the right total.
    // For 3 ranges and 10 faces, {0, 4}, {4, 0}, {4, 6} pass; {0, 4}, {5, 5} fail at the second,
    // as 5 is not 4.
    uint64_t next = 0;
    for (const auto& [first, rangeCount] : ranges_) {
        if (first != next) throw read_error();
        next += rangeCount;
    }
    if (ranges_.size() != count || next != faceCount) throw read_error();
}

uint32_t CStdMaterialInfo::getStreamCount(IGeneric* importData) {
    const auto* const source = findSource(importData);
    return source ? static_cast<uint32_t>(source->mesh().elements.size()) : 0;
}

uint32_t CStdMaterialInfo::getStreamType(uint32_t index, ISafeString* typeName, IGeneric* importData) {
    // Also covers missing import data: the count is 0 then, and findSource below can't give null.
    if (index >= getStreamCount(importData)) return 0;
    const uint32_t type = findSource(importData)->mesh().elements[index].descriptor->getId();
    if (typeName) typeName->assign(CStreamDescriptor::getStreamName(type).c_str());
    return type;
}

bool CStdMaterialInfo::getTextureId(uint64_t* texture, IGeneric* importData) {
    const auto* const source = findSource(importData);
    // The caller's value stays untouched when there is no texture.
    if (!source || !source->textureId) return false;
    *texture = *source->textureId;
    return true;
}

void CStdMaterialInfo::setTextureId(const uint64_t* texture, IGeneric* importData) {
    // A null texture clears the one that is set. Without matching import data nothing happens.
    if (auto* const source = findSource(importData))
        source->textureId = texture ? std::optional(*texture) : std::nullopt;
}

float CStdMaterialInfo::getTextureFactor(IGeneric* importData) {
    const auto* const source = findSource(importData);
    return source ? source->textureFactor : 0;
}

void CStdMaterialInfo::setTextureFactor(float factor, IGeneric* importData) {
    if (auto* const source = findSource(importData)) source->textureFactor = factor;
}

void CStdMaterialInfo::writeRanges(CChunkWriter& writer) const {
    // The number goes first, as readRanges needs it to know how long the array is. The chunk
    // around both is the caller's.
    writer.writeValue<uint32_t>(static_cast<uint32_t>(ranges_.size()));
    writer.writeArray(ranges_);
}

void CStdMaterialInfo::readRanges(CChunkReader& reader) {
    ranges_ = reader.readArray<FaceRange>(reader.readValue<uint32_t>());
}

// Behind the material itself: a chunk with the box, one with the number of ranges and the ranges.
CStdMaterialInfoABT::CStdMaterialInfoABT(Effects& effects, CChunkReader& reader) : CStdMaterialInfo(effects, reader) {
    reader.openChunk();
    // The base has read the material itself by now. The ranges are not checked here, as neither
    // the number of leaves nor that of faces is known; requireRanges does that.
    box_ = reader.readValue<CObb3D>();
    reader.closeChunk();
    reader.openChunk();
    readRanges(reader);
    reader.closeChunk();
}

void CStdMaterialInfoABT::write(CChunkWriter& writer) const {
    CStdMaterialInfo::write(writer);
    writer.beginChunk(0);
    writer.writeValue<CObb3D>(box_);
    writer.endChunk();
    writer.beginChunk(0);
    writeRanges(writer);
    writer.endChunk();
}

void CStdMaterialInfoABT::fitBox(const CGeomImportData::CMaterial& source) {
    box_ = fitObbToPoints(source.mesh().positions);
}

// Leaves that follow each other are one range, as their faces lie in the same order.
FaceRange CStdMaterialInfoABT::facesIn(const LeafRange& leaves) const {
    // Both ends are included, and the ranges must lie one behind the other. With {0, 4}, {4, 0},
    // {4, 6}, leaves 1 to 2 give first 4 and count 4 + 6 - 4 = 6.
    const FaceRange &first = ranges()[leaves.first], &last = ranges()[leaves.last];
    return {first.first, last.first + last.count - first.first};
}

bool CStdMaterialInfoABT::hasFacesIn(std::span<const LeafRange> leaves) const {
    return std::ranges::any_of(leaves, [&](const LeafRange& range) { return facesIn(range).count > 0; });
}

void CStdMaterialInfoABT::drawLeaves(CViewRenderInfo& view, std::span<const LeafRange> leaves) const {
    for (const LeafRange& range : leaves) buffers().drawRange(*effects().core().device(), view, facesIn(range));
}

void CStdMaterialInfoABT::draw(IMaterialRenderChunkView& chunk, CViewRenderInfo& view, const CGeomClipper* clipper) {
    // The leaves are used up at once, since the view may replace them at its next call.
    drawLeaves(view, static_cast<CGeometryABTView&>(chunk).getVisibleLeaves(clipper));
}

void CStdMaterialInfoABT::enumFaces(IMaterialRenderChunkView& chunk, IFacesCallback& callback) {
    for (const LeafRange& leaves : static_cast<CGeometryABTView&>(chunk).getVisibleLeaves(nullptr)) {
        const auto [first, count] = facesIn(leaves);
        // An empty range may begin right behind the last face, where there is no element to point
        // to. Otherwise a range from face 4 on begins at index 12 and at center 4, for a face has
        // three indices but one center.
        if (count > 0) callback.addTriangles(count, &buffers().sortedIndices[first * 3], &buffers().centers[first]);
    }
}

void CStdMaterialInfoABT::drawFaces(IMaterialRenderChunkView&, CViewRenderInfo& view, uint32_t first, uint32_t count) {
    // Leaves no longer matter here: enumFaces has given out the faces of visible ones only.
    buffers().drawSorted(*effects().core().device(), view, first, count);
}

// Behind the material itself one chunk: the number of ranges, the ranges, and whether light is kept at the vertices.
// The first form ends before that.
constexpr uint32_t formWithPerVertex = 1;

CStdMaterialInfoLevel::CStdMaterialInfoLevel(Effects& effects, CChunkReader& reader)
    : CStdMaterialInfo(effects, reader) {
    const bool hasPerVertex = reader.openChunk() >= formWithPerVertex;
    readRanges(reader);
    // In the first form the chunk ends here, and the flag keeps its default of false.
    if (hasPerVertex) isPerVertex = reader.readBool();
    reader.closeChunk();
}

void CStdMaterialInfoLevel::write(CChunkWriter& writer) const {
    CStdMaterialInfo::write(writer);
    writer.beginChunk(formWithPerVertex);
    writeRanges(writer);
    // Comes last, so that both forms begin alike and share readRanges.
    writer.writeBool(isPerVertex);
    writer.endChunk();
}

}  // namespace renderer
