/*
 * Keeps geometry views in the order of the scene's geometries, so that one index serves both
 * lists; findShown picks out those that are shown and notes their layers.
 */
#include "scene/sceneview.h"

#include "scene/scene.h"

namespace renderer {

CSceneView::CSceneView(CScene& scene, std::unique_ptr<CVisibilitySystem> visibility)
    : scene_(&scene), visibility_(std::move(visibility)) {}

CSceneView::~CSceneView() = default;

void CSceneView::addGeometry(CGeometryImpl& geometry) {
    geometryViews_.push_back(geometry.createView(*this));
}

void CSceneView::removeGeometry(uint32_t index) {
    // One that could not be added everywhere is missing here.
    if (index >= geometryViews_.size()) return;
    // These entries hold bare pointers to the views, so they have to go before the view itself
    // does.
    std::erase_if(shown_, [&](const Shown& shown) { return shown.geometry == geometryViews_[index].get(); });
    geometryViews_.erase(geometryViews_.begin() + index);
}

void CSceneView::addAllGeometries() {
    try {
        // The qualified name skips overrides in derived classes, so this creates the geometry's
        // view and does nothing more.
        for (const CScene::Entry& entry : scene_->geometries()) CSceneView::addGeometry(*entry.geometry);
    } catch (...) {
        removeAllGeometries();  // while the whole view is there
        throw;
    }
}

void CSceneView::findShown() {
    shown_.clear();
    for (size_t i = 0; i < geometryViews_.size(); ++i)
        if (geometryViews_[i]->isShown()) shown_.push_back({geometryViews_[i].get(), scene_->geometries()[i].layer});
}

void countDraws(const CViewRenderInfo& view, SCENE_RENDER_STAT* statistics) {
    if (!statistics) return;
    statistics->draws += view.draws;
    statistics->triangles += view.triangles;
}

}  // namespace renderer
