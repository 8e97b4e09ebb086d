/*
 * Finds which sectors of each level the mesh of an entity touches and whether some level holds the
 * mesh whole, and keeps that result in files. calculatePlacement works it out from vertices and
 * faces and stores it in the levels and in the entity. CGEPlacementInfo writes what is stored
 * there as one chunk and reads it back, and setEntries puts it into a scene again.
 * CSimplePlaceableGeom offers both ways to hosts and changes nothing while the geometry has no
 * entity.
 */
#include "geometry/placement.h"

#include "foundation/chunks.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "geomath/bsptreetests.h"
#include "scene/levelinfo.h"
#include "scene/scene.h"

#include <cstring>

namespace renderer {

namespace {

struct SectorCollector final : engine::ISectorData::IIntersectionCallback {
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    bool onSector(uint32_t sector) override {
        sectors.push_back(sector);
        return false;
    }

    std::vector<uint32_t> sectors;
};

// Only the position at the start of each vertex is read. The stride steps over what follows it,
// and memcpy asks for no alignment of the source.
std::vector<CVector3> transformVertices(const PlacedMesh& mesh, const CMatrix& matrix) {
    std::vector<CVector3> positions(mesh.vertexCount);
    const auto* source = static_cast<const uint8_t*>(mesh.vertices);
    for (CVector3& position : positions) {
        std::memcpy(&position, source, sizeof position);
        position = transformPoint(position, matrix);
        source += mesh.stride;
    }
    return positions;
}

// The extents are half sizes, and the border counts as inside: with center 5 and extent 2, an x of
// 7 passes and 7.5 does not.
bool isInside(const std::vector<CVector3>& positions, const CAabb3D& box) {
    return std::ranges::all_of(positions, [&](const CVector3& position) {
        const CVector3 distance = absolute(position - box.center);
        return distance.x <= box.extents.x && distance.y <= box.extents.y && distance.z <= box.extents.z;
    });
}

// Tests whole triangles and not just corners, as three corners inside a bent room can span a face
// that leaves it. The first such triangle decides.
bool isInside(const std::vector<CVector3>& positions, std::span<const uint32_t> indices, const CBSPTree& tree) {
    for (size_t i = 0; i + 2 < indices.size(); i += 3) {
        const std::array corners = {positions[indices[i]], positions[indices[i + 1]], positions[indices[i + 2]]};
        if (triangleLeavesBspVolume(corners, tree)) return false;
    }
    return true;
}

}  // namespace

void calculatePlacement(CGeomEntity& entity, const PlacedMesh& mesh, const CMatrix& world) {
    bool outside = true;
    for (CLevelInfo* level : entity.scene().levels()) {
        // The world matrix takes the mesh into the scene, and the inverse of the level takes it on
        // into the space in which the sectors are tested.
        const auto positions = transformVertices(mesh, multiplyAffineMatrix(world, level->inverseWorld()));
        const CObb3D box = transformObb(level->inverseWorld(), entity.box());
        SectorCollector touched;
        level->sectors().intersectMesh(box, mesh.vertexCount, positions.data(),
                                       static_cast<uint32_t>(mesh.indices.size() / 3), mesh.indices.data(), &touched);
        // Stored even when empty, which replaces what an earlier placement left. It has to come
        // before isPartlyOutside, which is handed the sectors stored here.
        level->setEntitySectors(entity, touched.sectors);
        if (touched.sectors.empty()) continue;  // in a yard between its rooms, or far away
        // One level that holds the whole mesh is enough to clear the flag. Without such a level it
        // stays true.
        if (level->bound() ? isInside(positions, mesh.indices, level->bound()->tree)
                           : isInside(positions, level->sectors().getBounds()) &&
                                 !level->isPartlyOutside(box, level->sectorsOf(entity)))
            outside = false;
    }
    entity.setPlaced(outside);
}

CGEPlacementInfo::CGEPlacementInfo(CChunkReader& reader) {
    reader.openChunk();
    outside_ = reader.readBool();
    for (auto left = reader.readValue<uint32_t>(); left > 0; --left) {
        const auto level = reader.readValue<uint32_t>();
        entries_.push_back({level, reader.readArray<uint32_t>(reader.readValue<uint32_t>())});
    }
    reader.closeChunk();
}

void CGEPlacementInfo::write(CChunkWriter& writer, const CGeomEntity& entity) {
    // The number of levels stands before their entries, so those with sectors are collected before
    // anything is written.
    std::vector<const CLevelInfo*> levels;
    std::ranges::copy_if(entity.scene().levels(), std::back_inserter(levels),
                         [&](const CLevelInfo* level) { return !level->sectorsOf(entity).empty(); });

    writer.beginChunk(0);
    writer.writeBool(entity.isOutside());
    writer.writeValue<uint32_t>(levels.size());
    for (const CLevelInfo* level : levels) {
        const std::span<const uint32_t> sectors = level->sectorsOf(entity);
        writer.writeValue<uint32_t>(level->identifier());
        writer.writeValue<uint32_t>(sectors.size());
        writer.writeBlock(sectors.data(), sectors.size_bytes());
    }
    writer.endChunk();
}

void CGEPlacementInfo::writeHeader(CChunkWriter& writer) {
    // The layout is that of write with no levels, so the reading constructor takes it too.
    writer.beginChunk(0);
    writer.writeBool(false);
    writer.writeValue<uint32_t>(0);
    writer.endChunk();
}

void CGEPlacementInfo::setEntries(CGeomEntity& entity) const {
    // What stands outside counts as placed even without sectors. If the file says it is inside and
    // names only level 7, a scene without level 7 leaves this false, and the placement is
    // requested anew.
    bool isSeen = outside_;
    for (CLevelInfo* level : entity.scene().levels()) {
        const auto entry = std::ranges::find(entries_, level->identifier(), &Entry::level);
        level->setEntitySectors(entity, entry == entries_.end() ? std::span<const uint32_t>() : entry->sectors);
        // Asks the level and not the entry, since the level may not have kept the numbers it was
        // given.
        isSeen |= !level->sectorsOf(entity).empty();
    }
    if (isSeen)
        entity.setPlaced(outside_);
    else
        entity.requestPlacement();  // its level is gone, or was imported anew, which makes it another one
}

void CSimplePlaceableGeom::resetPlacement() {
    CGeomEntity* const entity = getEntity();
    if (entity && entity->isPlaced()) entity->requestPlacement();
}

void CSimplePlaceableGeom::computePlacement(IGeneric* importData) {
    CGeomEntity* const entity = getEntity();
    if (!entity) return;
    CMatrix world;
    const ReleasePtr<IBaseMesh> mesh = getPlacementSource(importData, &world);
    if (!mesh) return;
    // A view into the faces of the mesh, which must therefore be held until the calculation is
    // done.
    const std::span indices(mesh->getFaces(), size_t{3} * mesh->getFaceCount());
    calculatePlacement(*entity, {mesh->getVertexCount(), mesh->getVertices(), sizeof(CVector3), indices}, world);
}

bool CSimplePlaceableGeom::writePlacement(IWOStream* stream, IErrorSink* sink) {
    return orReport(sink, [&] {
        // The chunk is completed in memory first, so an error while it is built leaves the host's
        // stream untouched.
        CMemoryWriteStream content;
        CChunkWriter writer(content);
        if (const CGeomEntity* const entity = getEntity())
            CGEPlacementInfo::write(writer, *entity);
        else
            CGEPlacementInfo::writeHeader(writer);
        CSStreamWriter(*stream).writeBlock(content.bytes.data(), content.bytes.size());
        return true;
    });
}

IPlacementInfo* CSimplePlaceableGeom::readPlacement(IReadStream* stream, IErrorSink* sink) {
    return orReport(sink, [&]() -> IPlacementInfo* {
        CChunkReader reader(*stream);
        return new CGEPlacementInfo(reader);
    });
}

void CSimplePlaceableGeom::setPlacement(IPlacementInfo* placement) {
    CGeomEntity* const entity = getEntity();
    const auto* const info = queryInterface<CGEPlacementInfo>(placement);
    if (entity && info) info->setEntries(*entity);
}

}  // namespace renderer
