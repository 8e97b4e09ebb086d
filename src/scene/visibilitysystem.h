#pragma once

#include "geomath/viewfrustum.h"
#include "scene/levelinfo.h"
#include "scene/visibilityobjects.h"
#include "scene/worldboxes.h"

#include <optional>

namespace renderer {

class COccluderData;

// What can be seen at all in a scene: the part that its views have in common.
class CSceneVisibilityData {
public:
    CSceneVisibilityData() = default;
    ~CSceneVisibilityData();
    CSceneVisibilityData(const CSceneVisibilityData&) = delete;
    CSceneVisibilityData& operator=(const CSceneVisibilityData&) = delete;

    void addLevel(CLevelInfo& level);
    void removeLevel(CLevelInfo& level);
    // One of another scene leaves that first; removing one that is not here changes nothing.
    void addOccluder(COccluderData& occluder);
    void removeOccluder(COccluderData& occluder);

private:
    friend class CVisibilityObject;
    friend class CVisibilitySystem;

    void addObject(CVisibilityObject& object);
    void removeObject(CVisibilityObject& object);

    std::vector<CVisibilitySystem*> views_;
    std::vector<CVisibilityObject*> objects_;
    WorldBoxes bounds_;  // of the objects
    std::vector<CLevelInfo*> levels_;
    std::vector<COccluderData*> occluders_;
};

// What one view sees. Visibility objects and levels ask it after `update`.
//
// First everything that lies outside the view is hidden, then what stands behind occluders. Of the rest is seen what
// can be reached from the eye: through the portals of the level that it stands in, out through exterior links, and into
// other levels through theirs. Each opening on the way narrows the view. All of this happens in the space of the world.
class CVisibilitySystem {
public:
    enum Kind : uint8_t { root, planar };  // what mirrors and water show is found in a cheaper way

    CVisibilitySystem(CSceneVisibilityData& scene, Kind kind);
    ~CVisibilitySystem();
    CVisibilitySystem(const CVisibilitySystem&) = delete;
    CVisibilitySystem& operator=(const CVisibilitySystem&) = delete;

    // With a far distance: what is farther away is not seen.
    void setCamera(const CMatrix& view, const CMatrix4& projection);
    // Of planar views: only this part of the screen is looked at; nothing that lies in front of the plane is seen; and
    // the world is bent before it is drawn.
    void setRectangle(const std::optional<ScreenRect>& rectangle) { rectangle_ = rectangle; }
    void setClipPlane(const std::optional<CPlane3D>& plane) { clipPlane_ = plane; }
    void setWorldTransform(const std::optional<CMatrix>& transform) { worldTransform_ = transform; }

    // Once a frame, when all entities are in their places.
    void update();

    bool isSectorVisible(const CLevelInfo& level, uint32_t sector) const;
    // Whether some of it may be in the picture, whatever stands in front of it.
    bool isInPicture(const CObb3D& box) const;

private:
    friend class CSceneVisibilityData;
    friend class CVisObjBox;
    friend class CVisObjGeomTree;

    // Of trees; those of boxes stay empty.
    struct Parts {
        bool areDivided = false;            // or all of them are what the object is
        std::vector<Visibility> decisions;  // about nodes, then leaves
        std::vector<LeafRange> visible;
        mutable bool changed = true;  // since somebody asked
    };
    struct ExteriorLink {
        uint32_t innerSector;
        CObb3D box;  // in the world
        bool isOccluded;
    };
    struct Level {
        std::vector<uint8_t> isVisible, isOnWay;  // for each sector
        std::vector<ExteriorLink> exteriorLinks;
    };
    struct Shadow {  // of an occluder
        const CLevelInfo* level;
        size_t firstPlane, planeCount;
    };

    void addLevel(const CLevelInfo& level);
    void updatePlanes();
    void updateLevels();
    void cullObjects();
    void castShadows();
    void applyOccluders();
    void showAll();
    void showWholeLevels();
    void lookAround();
    void finishFrame();

    void hide(uint32_t object);
    void decide(uint32_t object, std::span<const CPlane3D> planes, const VisibilityTest& test);
    void reveal(uint32_t object);
    std::span<const CPlane3D> planesOf(const Shadow& shadow) const;
    bool isOccluded(const CObb3D& box, const CLevelInfo& level) const;
    bool isOutOfSight(const CObb3D& box) const;

    bool processLevel(const CLevelInfo& level);
    void walkPortals(const CLevelInfo& level, uint32_t sector);
    void walkThroughPortal(const CLevelInfo& level, uint32_t sector, engine::IPortal& portal);
    bool canTryOpening();
    void walkObjects();
    void narrowToBox(const CObb3D& box);
    void narrowToOpening(const CVector3& center, const CVector3& u, const CVector3& v);

    CSceneVisibilityData& scene_;
    Kind kind_;
    CMatrix view_;
    CMatrix4 projection_;
    std::optional<ScreenRect> rectangle_;
    std::optional<CPlane3D> clipPlane_;
    std::optional<CMatrix> worldTransform_;

    CVector3 eye_, up_;
    std::vector<CPlane3D> planes_;  // the view's own, the near one first; then those of the openings on the way
    size_t viewPlaneCount_ = 0;

    std::vector<Visibility> objects_;
    std::vector<Parts> parts_;  // of each object
    std::vector<Level> levels_;
    std::vector<uint32_t> inView_;  // objects that may be seen; all others are hidden
    std::vector<Shadow> shadows_;
    std::vector<CPlane3D> shadowPlanes_;
    bool isOutsideOnWay_ = false;
    uint32_t openingsTried_ = 0;
    uint32_t roomsOnWay_ = 0, roomsEntered_ = 0;
    bool isLost_ = false;  // in a level where the walk would not end

    // Kept for their memory.
    std::vector<int8_t> sides_;
    std::vector<CPlane3D> localPlanes_;
    std::vector<uint32_t> eyeSectors_;
    std::vector<LeafRange> visibleLeaves_;
    std::vector<std::pair<float, LeafRange>> byDistance_;
};

}  // namespace renderer
