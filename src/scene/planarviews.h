#pragma once

#include "geomath/viewfrustum.h"
#include "scene/sceneview.h"

#include <memory>
#include <vector>

namespace renderer {

class CRootSceneView;
class CSceneRender;
struct SceneFrame;

// The pictures that mirrors, water and windows in a view show: one view of its own for each use that the materials
// make of a scene render.
class CPlanarViews {
public:
    explicit CPlanarViews(CRootSceneView& view);
    ~CPlanarViews();

    // As CSceneView::getSceneRenderInst. Materials may ask before the scene has the scene render.
    ISceneRenderInst* createInstance(uint32_t identifier, uint32_t uses, ISceneRenderUser& user);

    // What happens to the scene's lists.
    void addSceneRender(CSceneRender& sceneRender);
    void changeSceneRender(CSceneRender& sceneRender);
    void removeSceneRender(CSceneRender& sceneRender);
    void addGeometry(CGeometryImpl& geometry);
    void removeGeometry(uint32_t index);
    void clear();  // when nobody is left to show anything

    // Those that somebody in view shows.
    void render(SceneFrame& frame);

    void releaseTargets();
    void restoreTargets();

private:
    class Instance;

    struct Use;
    struct Entry;

    Entry& getEntry(uint32_t identifier);
    CSceneRender* findSceneRender(uint32_t identifier) const;  // null while the scene has none
    void createTargets(Entry& entry);
    void releaseInstance(Instance& instance);
    static std::optional<ScreenRect> findShownArea(const Use& use, const SceneFrame& frame);

    CRootSceneView& view_;
    std::vector<std::unique_ptr<Entry>> entries_;  // in the order in which they were asked for
};

}  // namespace renderer
