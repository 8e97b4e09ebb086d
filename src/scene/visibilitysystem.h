#pragma once

#include "geomath/viewfrustum.h"
#include "scene/levelinfo.h"
#include "scene/visibilityobjects.h"

#include <memory>
#include <optional>

namespace renderer {

class COccluderData;
class CVisibilitySystem;

// What can be seen at all in a scene: the part that its views have in common.
class CSceneVisibilityData {
public:
    // The list of entities that stand in no level is the scene's.
    explicit CSceneVisibilityData(const std::vector<CGeomEntity*>& outside) : outside_(outside) {}

    void addLevel(CLevelInfo& level);
    void removeLevel(CLevelInfo& level);
    void addOccluder(COccluderData& occluder);
    void removeOccluder(COccluderData& occluder);

private:
    friend class CVisibilitySystem;
    friend class CVisObjBox;
    friend class CVisObjGeomTree;

    const std::vector<CGeomEntity*>& outside_;
    std::vector<CVisibilitySystem*> views_;
    std::vector<CVisObjBox*> boxes_;
    std::vector<CVisObjGeomTree*> trees_;
    std::vector<CLevelInfo*> levels_;
    std::vector<COccluderData*> occluders_;
};

// What one view sees. Visibility objects and levels ask it after `update`.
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
    void setRectangle(const std::optional<ScreenRect>& rectangle);
    void setClipPlane(const std::optional<CPlane3D>& plane);
    void setWorldTransform(const std::optional<CMatrix4>& transform);

    // Once a frame, when all entities are in their places.
    void update();

    bool isSectorVisible(const CLevelInfo& level, uint32_t sector) const;

private:
    friend class CSceneVisibilityData;
    friend class CVisObjBox;
    friend class CVisObjGeomTree;

    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace renderer
