/*
 * Keeps an imported mesh as separate vertices and faces for each material, and reads, writes,
 * queries and rearranges them. Corners are tied together by position ids, not by positions:
 * welding, grouping, matching faces and joining materials go by them. Whoever rearranges vertices
 * builds newToOld and passes it to remapVertices, which moves positions, ids and elements together
 * but leaves the indices in the faces to its caller; reorderFaces moves the faces. Both are
 * virtual, so that what a derived material keeps beside the mesh can follow.
 */
#include "geometry/import/importdata.h"

#include "core/indexbuffers.h"
#include "foundation/errors.h"
#include "foundation/math.h"
#include "geomath/raytests.h"
#include "geometry/import/reordering.h"
#include "geometry/vertexsearch.h"
#include "textures/texturelibrary.h"

#include <d3dx9.h>
#include <map>
#include <numbers>
#include <numeric>
#include <unordered_map>

namespace renderer {

namespace {

using CMaterial = CGeomImportData::CMaterial;

// Marks a vertex that has no new place yet. optimizeVertices also looks for it in what D3DX
// returns, where all bits set means an unused vertex, so the value can't be chosen freely.
constexpr uint32_t none = ~0u;

// A view, not a copy: corner k of face f is at 3 * f + k. It shows later changes to the faces and
// ends when their vector reallocates.
std::span<const uint32_t> indicesOf(std::span<const Face> faces) {
    if (faces.empty()) return {};
    return {faces.data()->data(), faces.size() * 3};
}

std::array<CVector3, 3> cornersOf(const MaterialMesh& mesh, const Face& face) {
    return {mesh.positions[face[0]], mesh.positions[face[1]], mesh.positions[face[2]]};
}

bool isEqual(const VertexElement& element, uint32_t a, uint32_t b) {
    const size_t size = element.descriptor->getSize();
    return element.descriptor->isEqual(&element.values[a * size], &element.values[b * size]);
}

// Calls `visit` with the three positions of each face of all materials, until it returns true; tells whether it did.
bool anyFace(const CGeomImportData& data, auto&& visit) {
    // The corners are a temporary that lives until the call of visit returns, so a visitor must
    // not keep the pointer.
    return std::ranges::any_of(data.materials, [&](const auto& material) {
        return std::ranges::any_of(material->mesh().faces,
                                   [&](const Face& face) { return visit(cornersOf(material->mesh(), face).data()); });
    });
}

// As if the texture were wrapped around the origin, in radians.
CVector2 sphericalCoords(const CVector3& position) {
    const float distance = length(position);
    // The origin has no direction, and dividing by its length would give NaN. The clamp below is
    // for rounding, which can push the quotient just past 1, where asin has no value. The position
    // (0, 0, 2) gives (pi / 2, 0), and (1, 0, 0) gives (0, pi / 2).
    if (distance == 0) return {};
    return {std::asin(std::clamp(position.z / distance, -1.0f, 1.0f)), std::atan2(position.x, position.y)};
}

// One value for each corner, in the order of the positions. Without a descriptor when there is no such stream.
VertexElement importElement(const IStreamImport::Source& source, uint32_t index, std::span<const CVector3> positions) {
    VertexElement element{CStreamDescriptor::createById(source.streamTypes[index]), source.streamNames[index], {}};
    if (!element.descriptor) return element;
    constexpr uint32_t spherical = 1;
    const uint32_t type = source.streamTypes[index];
    // The generation mode counts for texture coordinates alone; for other types it is ignored and
    // the host's values are read. These are expected without gaps, one for each corner, so
    // positions must be in the host's order of corners too.
    const bool isSpherical = source.generationModes && source.generationModes[index] == spherical &&
                             type >= CStreamDescriptor::firstUV && type < CStreamDescriptor::firstBump;

    const uint32_t size = element.descriptor->getSize(), sourceSize = element.descriptor->getSourceSize();
    element.values.resize(positions.size() * size);
    for (size_t corner = 0; corner < positions.size(); ++corner) {
        const CVector2 generated = isSpherical ? sphericalCoords(positions[corner]) : CVector2();
        const void* const given = static_cast<const char*>(source.streamData[index]) + corner * sourceSize;
        element.descriptor->fromSource(&element.values[corner * size], isSpherical ? &generated : given, source.flip);
    }
    return element;
}

// The third form of a chunk with names, or with a factor, does not exist yet: newer ones are read as the second.
constexpr uint32_t formWithNames = 1, formWithFactor = 1;

}  // namespace

// All materials

std::vector<uint32_t> CGeomImportData::getFaceOffsets() const {
    // One entry more than there are materials, so that a material's faces end where the next one's
    // begin, even for the last. Materials with 2, 0 and 3 faces give 0, 2, 2, 5.
    std::vector<uint32_t> offsets = {0};
    for (const auto& material : materials) offsets.push_back(offsets.back() + material->mesh().faceCount());
    return offsets;
}

std::unique_ptr<CSimpleMesh> CGeomImportData::createSimpleMesh(std::span<const uint32_t> chosen) const {
    std::vector<uint32_t> all(chosen.empty() ? materials.size() : 0);
    std::iota(all.begin(), all.end(), 0);
    if (chosen.empty()) chosen = all;

    VertexSearch search(1 << 16);
    std::vector<CVector3> positions;
    std::vector<uint32_t> ids, indices, faceCounts;
    for (const uint32_t index : chosen) {
        if (index >= materials.size()) return nullptr;
        const MaterialMesh& mesh = materials[index]->mesh();
        // Remembers where each vertex of this material went, so that the search runs once for each
        // vertex in use. The search itself spans all chosen materials, which is how they come to
        // share corners at their seams.
        std::vector<uint32_t> places(mesh.vertexCount(), none);
        for (const uint32_t vertex : indicesOf(mesh.faces)) {
            if (places[vertex] == none) {
                const uint32_t id = mesh.positionIds[vertex];
                places[vertex] = search.findOrAdd(hashOf(id), [&](uint32_t other) { return ids[other] == id; });
                // The place equals the count when the id is new. Later vertices with the same id
                // take the position of the first: ids 7, 7, 9 get the places 0, 0, 1. A vertex
                // that no face uses does not get into the result.
                if (places[vertex] == ids.size()) {
                    ids.push_back(id);
                    positions.push_back(mesh.positions[vertex]);
                }
            }
            indices.push_back(places[vertex]);
        }
        faceCounts.push_back(mesh.faceCount());
    }
    return std::make_unique<CSimpleMesh>(std::move(positions), std::move(indices), std::move(faceCounts));
}

std::vector<uint32_t> CGeomImportData::listFaces(std::span<const uint32_t> chosen) const {
    const std::vector<uint32_t> offsets = getFaceOffsets();
    std::vector<uint32_t> faces;
    // The numbers come in the order of the list, as createSimpleMesh puts its faces, so that entry
    // i belongs to face i there. Each material in the list must exist, since the offsets are read
    // without a check.
    for (const uint32_t material : chosen)
        for (uint32_t face = offsets[material]; face < offsets[material + 1]; ++face) faces.push_back(face);
    return faces;
}

void CGeomImportData::requireValidMesh(const CImportSystem& limits) const {
    // Without a list all materials are taken, so the mesh can't be null here.
    const std::string faults = createSimpleMesh()->validate(limits);
    if (!faults.empty()) throw std::runtime_error("invalid mesh:\n\n" + faults);
}

bool CGeomImportData::intersectRay(const CRay3D& ray, bool edges, float* distance) const {
    float nearest = std::numeric_limits<float>::infinity();
    anyFace(*this, [&](const CVector3* corners) {
        float found;
        if (intersectRayMeshFirst(ray, corners, edges, found)) nearest = std::min(nearest, found);
        // Returning false keeps the search going, because a later face may be nearer;
        // intersectRayAny returns the hit itself and so ends with the first. The distance of the
        // caller is written just when something was hit.
        return false;
    });
    if (nearest == std::numeric_limits<float>::infinity()) return false;
    *distance = nearest;
    return true;
}

bool CGeomImportData::intersectRayAny(const CRay3D& ray, bool edges) const {
    float distance;
    return anyFace(*this,
                   [&](const CVector3* corners) { return intersectRayMeshFirst(ray, corners, edges, distance); });
}

uint32_t CGeomImportData::getExtraDataSize() const {
    uint32_t size = 0;
    for (const auto& material : materials) size += material->getExtraDataSize();
    return size;
}

void CGeomImportData::write(CChunkWriter& writer) const {
    // The count comes first because the constructor of CGeomImportDataOf reads it to know how many
    // materials follow.
    writer.writeValue<uint32_t>(static_cast<uint32_t>(materials.size()));
    for (const auto& material : materials) material->write(writer);
}

MaterialSource CGeomImportData::getSource(uint32_t material) const {
    MaterialSource source = {materials[material]->getSurfaceArea(), {}};
    for (const VertexElement& element : materials[material]->mesh().elements)
        source.streams.push_back(element.descriptor->getId());
    return source;
}

bool CGeomImportData::sameTexture(uint32_t a, uint32_t b) const {
    // Two materials without a texture count as the same, but one without differs from one whose
    // identifier is 0.
    return materials[a]->textureId == materials[b]->textureId;
}

// One material, in a file:
//
//      chunk: number of elements; for each its kind and its name
//      chunk: number of vertices
//          chunk: positions, then their ids
//          a chunk for each element
//      chunk: number of faces, the faces
//
// Elements have no names where the first chunk is of the first form.
CMaterial::CMaterial(CChunkReader& reader) {
    const bool hasNames = reader.openChunk() >= formWithNames;
    for (auto left = reader.readValue<uint32_t>(); left > 0; --left) {
        VertexElement& element = mesh_.elements.emplace_back();
        element.descriptor = CStreamDescriptor::readFromStream(reader);
        if (hasNames) element.name = reader.readString();
    }
    reader.closeChunk();

    reader.openChunk();
    const auto vertexCount = reader.readValue<uint32_t>();
    reader.openChunk();
    mesh_.positions = reader.readArray<CVector3>(vertexCount);
    mesh_.positionIds = reader.readArray<uint32_t>(vertexCount);
    reader.closeChunk();
    for (VertexElement& element : mesh_.elements) {
        const CStreamDescriptor& descriptor = *element.descriptor;
        // Comes before the resize, so that a count that the file can't back up fails before memory
        // is taken for it. The product needs 64 bits: 0x80000000 vertices of 12 bytes would give 0
        // in 32.
        reader.requireRemaining(uint64_t{vertexCount} * std::min(descriptor.getSourceSize(), descriptor.getSize()));
        element.values.resize(size_t{vertexCount} * descriptor.getSize());
        descriptor.readData(reader, element.values.data(), vertexCount);
    }
    reader.closeChunk();

    reader.openChunk();
    mesh_.faces = reader.readArray<Face>(reader.readValue<uint32_t>());
    reader.closeChunk();
    // The other operations use these indices as subscripts without looking again, so a file with
    // one out of range has to be refused here.
    if (std::ranges::any_of(indicesOf(mesh_.faces), [&](uint32_t vertex) { return vertex >= vertexCount; }))
        throw read_error();
}

void CMaterial::write(CChunkWriter& writer) const {
    // The order of chunks and values must stay in step with the constructor that reads them. The
    // texture and its factor are not among them; writeTexture and readTexture handle those in a
    // chunk of their own.
    writer.beginChunk(formWithNames);
    writer.writeValue<uint32_t>(static_cast<uint32_t>(mesh_.elements.size()));
    for (const VertexElement& element : mesh_.elements) {
        element.descriptor->writeHeader(writer);
        writer.writeString(element.name);
    }
    writer.endChunk();

    writer.beginChunk(0);
    writer.writeValue<uint32_t>(mesh_.vertexCount());
    writer.beginChunk(0);
    writer.writeArray(mesh_.positions);
    writer.writeArray(mesh_.positionIds);
    writer.endChunk();
    for (const VertexElement& element : mesh_.elements)
        element.descriptor->writeData(writer, element.values.data(), mesh_.vertexCount());
    writer.endChunk();

    writer.beginChunk(0);
    writer.writeValue<uint32_t>(mesh_.faceCount());
    writer.writeArray(mesh_.faces);
    writer.endChunk();
}

const VertexElement* CMaterial::findElement(uint32_t type) const {
    const auto found =
        std::ranges::find(mesh_.elements, type, [](const VertexElement& e) { return e.descriptor->getId(); });
    return found == mesh_.elements.end() ? nullptr : &*found;
}

float CMaterial::getSurfaceArea() const {
    float area = 0;
    for (const Face& face : mesh_.faces) {
        const auto [a, b, c] = cornersOf(mesh_, face);
        // The cross product is as long as the parallelogram of two edges is large, and the
        // triangle is half of it: edges (2, 0, 0) and (0, 3, 0) give 6 / 2 = 3. A face without
        // extent adds nothing.
        area += length(cross(b - a, c - a)) / 2;
    }
    return area;
}

void CMaterial::weldVertices() {
    // The hash takes in just the position id, which equal vertices must share; sameVertex then
    // decides, with what an override adds. New numbers follow the first use by a face, and unused
    // vertices drop out. With vertex 9 equal to 5, the faces {5, 2, 7}, {7, 2, 9} become {0, 1,
    // 2}, {2, 1, 0} and newToOld is {5, 2, 7}. The vertices themselves move at the very end,
    // because the comparisons need them at their old places.
    VertexSearch search(mesh_.vertexCount());
    std::vector<uint32_t> newToOld, oldToNew(mesh_.vertexCount(), none);
    for (Face& face : mesh_.faces) {
        for (uint32_t& corner : face) {
            uint32_t& place = oldToNew[corner];
            if (place == none) {
                place = search.findOrAdd(hashOf(mesh_.positionIds[corner]),
                                         [&](uint32_t other) { return sameVertex(corner, newToOld[other]); });
                if (place == newToOld.size()) newToOld.push_back(corner);
            }
            corner = place;
        }
    }
    remapVertices(newToOld);
}

void CMaterial::splitVertices() {
    const std::span<const uint32_t> indices = indicesOf(mesh_.faces);
    // This has to be a copy: the view looks into the faces, whose indices the loop overwrites.
    const std::vector<uint32_t> newToOld(indices.begin(), indices.end());
    for (uint32_t next = 0; Face & face : mesh_.faces) {
        for (uint32_t& corner : face) corner = next++;
    }
    remapVertices(newToOld);
}

void CMaterial::removeElement(uint32_t index) {
    if (index >= mesh_.elements.size()) return;
    mesh_.elements.erase(mesh_.elements.begin() + index);
    // Vertices that differed just in the removed element are now equal and can become one.
    if (!mesh_.elements.empty()) weldVertices();
}

void CMaterial::optimizeFaces(FaceRange range) {
    if (range.count == 0) return;
    const std::span<const Face> faces = std::span(mesh_.faces).subspan(range.first, range.count);
    std::vector<uint32_t> oldToNew(range.count), newToOld(range.count);
    if (!optimizeFaces32(indicesOf(faces), mesh_.vertexCount(), oldToNew)) return;
    // optimizeFaces32 tells where each face goes, while reorderFaces asks which one comes to each
    // place, so the list is turned around: {2, 0, 1} becomes {1, 2, 0}. Both count from the start
    // of the range. When the optimization fails the old order stays.
    for (uint32_t face = 0; face < range.count; ++face) newToOld[oldToNew[face]] = face;
    reorderFaces(range.first, newToOld);
}

void CMaterial::optimizeVertices() {
    std::vector<DWORD> oldToNew(mesh_.vertexCount());
    if (FAILED(D3DXOptimizeVertices(mesh_.faces.data(), mesh_.faceCount(), mesh_.vertexCount(), TRUE, oldToNew.data())))
        return;
    // Those that no face uses stay behind.
    std::vector<uint32_t> newToOld(mesh_.vertexCount() - std::ranges::count(oldToNew, none));
    // Turned around in the same way, but with gaps: {1, none, 0} becomes {2, 0}. No face refers to
    // a vertex marked none, so the loop over the faces below doesn't meet the mark.
    for (uint32_t vertex = 0; vertex < oldToNew.size(); ++vertex) {
        if (oldToNew[vertex] != none) newToOld[oldToNew[vertex]] = vertex;
    }
    for (Face& face : mesh_.faces) {
        for (uint32_t& corner : face) corner = oldToNew[corner];
    }
    remapVertices(newToOld);
}

void CMaterial::optimizeFaceRanges(std::span<const FaceRange> ranges) {
    for (const FaceRange& range : ranges) optimizeFaces(range);
    // Must come last, since the best order of vertices depends on the order in which the faces use
    // them.
    optimizeVertices();
}

bool CMaterial::arrangeFacesAs(const MaterialMesh& other) {
    // Whichever corner a face begins with, it is the same one.
    const auto cornersFrom = [](const MaterialMesh& mesh, const Face& face) {
        Face ids = face;
        for (uint32_t& corner : ids) corner = mesh.positionIds[corner];
        // Turning the smallest id to the front keeps the winding: {7, 3, 5} becomes {3, 5, 7}, but
        // the reversed face {5, 3, 7} becomes {3, 7, 5} and doesn't match it.
        std::ranges::rotate(ids, std::ranges::min_element(ids));
        return ids;
    };
    std::map<Face, uint32_t> places;
    for (uint32_t face = 0; face < mesh_.faceCount(); ++face)
        places.emplace(cornersFrom(mesh_, mesh_.faces[face]), face);
    // The map has fewer entries than there are faces when two of them have the same corners; which
    // one belongs where would then be open, so this counts as a difference.
    if (places.size() != mesh_.faceCount() || places.size() != other.faceCount()) return false;
    std::vector<uint32_t> newToOld;
    for (const Face& face : other.faces) {
        const auto found = places.find(cornersFrom(other, face));
        if (found == places.end()) return false;
        newToOld.push_back(found->second);
        // Each face can be taken once, so a face that the other mesh has twice fails at the second
        // search. With equal counts newToOld thus names each face exactly once.
        places.erase(found);
    }
    reorderFaces(0, newToOld);
    return true;
}

std::unique_ptr<CMaterial> CMaterial::importStreams(const IStreamImport::Source& source) const {
    if (source.faceCount != mesh_.faceCount()) return nullptr;
    std::unordered_map<uint32_t, uint32_t> vertexOf;  // the first with each id
    // Any vertex with the right id will do, because just its position and id are used; its
    // elements are replaced by the host's streams. An id that this mesh doesn't have makes the
    // import fail.
    for (uint32_t vertex = 0; vertex < mesh_.vertexCount(); ++vertex)
        vertexOf.try_emplace(mesh_.positionIds[vertex], vertex);
    std::vector<uint32_t> newToOld;
    newToOld.reserve(size_t{source.faceCount} * 3);
    for (size_t corner = 0; corner < size_t{source.faceCount} * 3; ++corner) {
        const auto found = vertexOf.find(source.positionIds[corner]);
        if (found == vertexOf.end()) return nullptr;
        newToOld.push_back(found->second);
    }

    std::unique_ptr<CMaterial> result = clone();
    MaterialMesh& mesh = result->mesh_;
    // Elements and baked light go first, so that remapVertices doesn't spread values over the
    // corners that are thrown away anyway.
    mesh.elements.clear();
    result->clearBakedLight();
    result->remapVertices(newToOld);
    for (uint32_t next = 0; Face & face : mesh.faces) {
        face = {next, next + 1, next + 2};
        // Turns the winding around in the face and leaves the vertices in the host's order of
        // corners, because importElement reads the streams by vertex number. The second face
        // becomes {5, 4, 3}.
        if (source.flip) std::swap(face[0], face[2]);
        next += 3;
    }
    for (uint32_t i = 0; i < source.streamCount; ++i) {
        mesh.elements.push_back(importElement(source, i, mesh.positions));
        if (!mesh.elements.back().descriptor) return nullptr;
    }
    result->weldVertices();
    // The limit holds for the welded mesh: 30000 faces start with 90000 vertices, more than the
    // 65536 allowed, but may end with far fewer.
    return mesh.vertexCount() <= maxVertexCount ? std::move(result) : nullptr;
}

CMaterial::VertexGroups CMaterial::groupVertices() const {
    // Normals and the first bump stream decide, beside the position id. An element that the
    // material lacks separates nothing, and texture coordinates are not looked at. If vertices 0
    // and 1 differ just in those and vertex 2 has another id, groupOf is {0, 0, 1} and first is
    // {0, 2}.
    const VertexElement* const surfaces[] = {findElement(0), findElement(CStreamDescriptor::firstBump)};
    const auto isSameSurface = [&](uint32_t a, uint32_t b) {
        return mesh_.positionIds[a] == mesh_.positionIds[b] &&
               std::ranges::all_of(surfaces, [&](const VertexElement* e) { return !e || isEqual(*e, a, b); });
    };
    VertexSearch search(mesh_.vertexCount());
    VertexGroups groups;
    for (uint32_t vertex = 0; vertex < mesh_.vertexCount(); ++vertex) {
        groups.groupOf.push_back(search.findOrAdd(hashOf(mesh_.positionIds[vertex]), [&](uint32_t group) {
            return isSameSurface(groups.first[group], vertex);
        }));
        if (groups.groupOf.back() == groups.first.size()) groups.first.push_back(vertex);
    }
    return groups;
}

// Entry i is the old number of the vertex that comes to place i. Old numbers may repeat, as in
// splitVertices, or be absent, as after welding, so the vertex count can grow or shrink.
void CMaterial::remapVertices(std::span<const uint32_t> newToOld) {
    followVertices(mesh_.positions, newToOld);
    followVertices(mesh_.positionIds, newToOld);
    for (VertexElement& element : mesh_.elements) {
        const uint32_t size = element.descriptor->getSize();
        // A buffer of its own is needed, since a value written in place could overwrite one that
        // is still to be copied.
        std::vector<uint8_t> moved(newToOld.size() * size);
        for (size_t vertex = 0; vertex < newToOld.size(); ++vertex)
            std::copy_n(&element.values[size_t{newToOld[vertex]} * size], size, &moved[vertex * size]);
        element.values = std::move(moved);
    }
}

void CMaterial::reorderFaces(uint32_t first, std::span<const uint32_t> newToOld) {
    followFaces(mesh_.faces, first, newToOld);
}

bool CMaterial::sameVertex(uint32_t a, uint32_t b) const {
    // Ids are compared, not coordinates: two corners of the description that lie in the same place
    // stay apart.
    return mesh_.positionIds[a] == mesh_.positionIds[b] &&
           std::ranges::all_of(mesh_.elements, [&](const VertexElement& element) { return isEqual(element, a, b); });
}

bool CMaterial::getTexture(CTextureLibrary& library, std::shared_ptr<const CTextureData>& data) const {
    // Leaves `data` as it was, so callers must look at the result first.
    if (!textureId) return false;
    data = *textureId ? library.getTextureData(*textureId) : nullptr;
    return true;
}

// One chunk: whether there is a texture (8 bits), its identifier (64 bits) if so, the factor. The first form has no
// factor.
void CMaterial::writeTexture(CChunkWriter& writer) const {
    writer.beginChunk(formWithFactor);
    writer.writeBool(textureId.has_value());
    if (textureId) writer.writeValue<uint64_t>(*textureId);
    writer.writeValue<float>(textureFactor);
    writer.endChunk();
}

void CMaterial::readTexture(CChunkReader& reader) {
    const bool hasFactor = reader.openChunk() >= formWithFactor;
    if (reader.readBool()) textureId = reader.readValue<uint64_t>();
    // In a file without the factor it keeps its initial value of 1, which changes nothing when
    // multiplied.
    if (hasFactor) textureFactor = reader.readValue<float>();
    reader.closeChunk();
}

// Vertices for baked light

CVector3 CVertexInfo::getNormal() const {
    const auto normals = material_.findValues<CVector3>(0);
    // Without normals the surface is taken to look along y, so that conversions always have a
    // direction to work with.
    return normals.empty() ? CVector3{0, 1, 0} : normals[vertex_];
}

CVector3 CVertexInfo::getTangent(uint32_t stream) const {
    const auto bumps = material_.findValues<BumpVertex>(CStreamDescriptor::firstBump + stream);
    return bumps.empty() ? getNormal() : bumps[vertex_].tangent;
}

CVector3 CVertexInfo::getBinormal(uint32_t stream) const {
    const auto bumps = material_.findValues<BumpVertex>(CStreamDescriptor::firstBump + stream);
    if (bumps.empty() || material_.findValues<CVector3>(0).empty()) return getNormal();
    const CVector3 binormal = cross(getNormal(), bumps[vertex_].tangent);
    // The binormal isn't stored, just its sign, in the top byte of `packed`: anything but 0 there
    // means mirrored. The normal (0, 0, 1) and the tangent (1, 0, 0) give (0, 1, 0), or (0, -1, 0)
    // with the byte set.
    return bumps[vertex_].packed >> 24 ? -binormal : binormal;
}

}  // namespace renderer
