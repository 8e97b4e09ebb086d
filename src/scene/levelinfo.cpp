/*
 * Keeps two mirrored tables for one level, the entities in each sector and the sectors of each
 * entity. placeEntity takes an entity's box into the level's space, gathers the sectors it meets
 * and passes them to setEntitySectors, which changes both tables together. Slots follow the
 * scene's entity numbers, so they must be added and removed in step with the scene's own list.
 * Construction enters the level in the scene, and destruction takes it out.
 */
#include "scene/levelinfo.h"

#include "foundation/lists.h"
#include "geomath/boxtests.h"
#include "geomath/bsptreetests.h"
#include "scene/scene.h"

#include <algorithm>

namespace renderer {

CLevelInfo::CLevelInfo(CScene& scene, engine::ISectorData& sectors, const LevelBound* bound, const CMatrix& world,
                       bool allVisible)
    : scene_(scene),
      sectors_(sectors),
      bound_(bound),
      world_(world),
      inverseWorld_(invertRigidMatrix(world)),
      allVisible_(allVisible),
      sectorEntities_(sectors.getSectorCount()),
      entitySectors_(scene.entities().size()) {
    scene_.addLevel(*this);
}

CLevelInfo::~CLevelInfo() {
    scene_.removeLevel(*this);
}

std::span<const uint32_t> CLevelInfo::sectorsOf(const CGeomEntity& entity) const {
    return entitySectors_[entity.index()];
}

bool CLevelInfo::placeEntity(CGeomEntity& entity) {
    struct CPlaceEntity final : engine::ISectorData::IIntersectionCallback {
        explicit CPlaceEntity(std::vector<uint32_t>& found) : found(found) {}
        void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
        bool onSector(uint32_t sector) override {
            found.push_back(sector);
            return false;
        }
        std::vector<uint32_t>& found;
    };

    found_.clear();
    const CObb3D box = transformObb(inverseWorld_, entity.box());
    // Below 0 is wholly inside, 0 may cross the edge, above 0 is outside. Without a bound the
    // result is never above 0, so the sectors are asked in any case.
    const int side = bound_                                       ? classifyObbAgainstTree(box, bound_->tree)
                     : isObbInsideAabb(box, sectors_.getBounds()) ? -1
                                                                  : 0;
    if (side <= 0) {
        CPlaceEntity callback(found_);
        sectors_.intersectBox(box, &callback);
    }
    setEntitySectors(entity, found_);
    // What stands in a yard between the rooms is in no sector: it is seen from outside, or never.
    return side < 0 && !found_.empty() && (bound_ || !isPartlyOutside(box, sectorsOf(entity)));
}

bool CLevelInfo::isPartlyOutside(const CObb3D& box, std::span<const uint32_t> sectors) const {
    struct CAnySector final : engine::ISectorData::IIntersectionCallback {
        void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
        bool onSector(uint32_t) override { return found = true; }
        bool found = false;
    };

    CAnySector middle;  // what leans against a wall touches the room behind it
    sectors_.findSectorsAt(box.center, &middle);
    // A box whose middle is in no sector counts as outside, whichever rooms it touches.
    if (!middle.found) return true;
    const uint32_t portalCount = sectors_.getPortalCount();
    for (const uint32_t sector : sectors) {
        engine::ISector& room = *sectors_.getSector(sector);
        for (uint32_t i = 0; i < room.getLinkCount(); ++i) {
            const uint32_t link = room.getLinkIndex(i);
            // Links below the portal count are portals, those from it on are exterior links, which
            // the cast relies on: with 10 portals, link 9 is skipped and link 10 is cast.
            if (link < portalCount) continue;
            auto& exit = static_cast<engine::IExteriorLink&>(*sectors_.getLink(link));
            if (testObbObb(exit.getBox(), box)) return true;
        }
    }
    return false;
}

void CLevelInfo::setEntitySectors(CGeomEntity& entity, std::span<const uint32_t> sectors) {
    std::vector<uint32_t>& current = entitySectors_[entity.index()];
    // An unchanged list ends here; otherwise the old entries must go first, or the entity would
    // stand twice in a sector that it keeps.
    if (std::ranges::equal(current, sectors)) return;
    leaveSectors(entity);
    for (const uint32_t sector : sectors) {
        if (sector >= sectorEntities_.size()) continue;  // stored for another version of the level
        current.push_back(sector);
        sectorEntities_[sector].push_back(&entity);
    }
}

void CLevelInfo::leaveSectors(CGeomEntity& entity) {
    std::vector<uint32_t>& current = entitySectors_[entity.index()];
    for (const uint32_t sector : current) eraseFromBack(sectorEntities_[sector], &entity);
    current.clear();
}

void CLevelInfo::addEntitySlot() {
    entitySectors_.emplace_back();
}

void CLevelInfo::removeEntitySlot(CGeomEntity& entity) {
    leaveSectors(entity);
    // With five entities and index 1 leaving, slot 4 takes its place. The entity must still have
    // its old index here.
    std::swap(entitySectors_[entity.index()], entitySectors_.back());  // as the scene does
    entitySectors_.pop_back();
}

}  // namespace renderer
