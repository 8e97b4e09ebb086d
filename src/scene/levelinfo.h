#pragma once

#include "geomath/boxes.h"
#include "geomath/bsptree.h"
#include "norvane/host.h"

#include <span>
#include <vector>

namespace renderer {

class CGeomEntity;
class CScene;

// The open space of a level, for things that reach out of it.
struct LevelBound {
    float radius;  // what the eye needs around it to count as inside
    CBSPTree tree;
};

// A level in its scene: which entities stand in which of its sectors. Entities are counted as the scene counts them.
// The geometry owns it; it takes itself out of the scene when it ends.
class CLevelInfo {
public:
    // Sectors and bound outlive it; there may be no bound. With `allVisible`, one that sees into the level sees all of
    // it.
    CLevelInfo(CScene& scene, engine::ISectorData& sectors, const LevelBound* bound, const CMatrix& world,
               bool allVisible);
    ~CLevelInfo();
    CLevelInfo(const CLevelInfo&) = delete;
    CLevelInfo& operator=(const CLevelInfo&) = delete;

    CScene& scene() const { return scene_; }
    uint32_t identifier() const { return identifier_; }  // of its geometry, by which files name it
    void setIdentifier(uint32_t identifier) { identifier_ = identifier; }
    uint32_t index() const { return index_; }  // in the scene's list, which changes when others leave
    engine::ISectorData& sectors() const { return sectors_; }
    const LevelBound* bound() const { return bound_; }
    const CMatrix& world() const { return world_; }
    const CMatrix& inverseWorld() const { return inverseWorld_; }
    bool isAllVisible() const { return allVisible_; }
    void setAllVisible(bool allVisible) { allVisible_ = allVisible; }

    std::span<CGeomEntity* const> entitiesIn(uint32_t sector) const { return sectorEntities_[sector]; }
    std::span<const uint32_t> sectorsOf(const CGeomEntity& entity) const;
    // Finds an entity's sectors by its box. True when it stands wholly inside the level.
    bool placeEntity(CGeomEntity& entity);
    // Whether a box, in the level's space, that touches these sectors stands outside of all, or reaches out of one.
    // The bounds of all sectors do not tell: they hold yards between the rooms, too.
    bool isPartlyOutside(const CObb3D& box, std::span<const uint32_t> sectors) const;
    // Its sectors were found by other means. Those that the level does not have are left out.
    void setEntitySectors(CGeomEntity& entity, std::span<const uint32_t> sectors);

private:
    friend class CScene;

    void addEntitySlot();
    void removeEntitySlot(CGeomEntity& entity);
    void leaveSectors(CGeomEntity& entity);

    CScene& scene_;
    uint32_t identifier_ = 0;
    uint32_t index_ = 0;
    engine::ISectorData& sectors_;
    const LevelBound* bound_;
    CMatrix world_, inverseWorld_;
    bool allVisible_;
    std::vector<std::vector<CGeomEntity*>> sectorEntities_;
    std::vector<std::vector<uint32_t>> entitySectors_;
    std::vector<uint32_t> found_;  // while an entity is placed
};

}  // namespace renderer
