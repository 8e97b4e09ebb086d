#pragma once

#include "scene/geometryimpl.h"

namespace renderer {

// What all kinds of geometry answer alike. The host's interface of each kind continues where this one ends.
template <typename Interface>
class CGeometryBase : public CGeometryImpl, public Interface {
public:
    using CGeometryImpl::CGeometryImpl;

    IGeometry* getInterface() final { return this; }

    // IGeometry. Kinds answer for what they have beside this, and come here for the rest.
    void* query(uint32_t wanted) override {
        if (wanted == CGeometryImpl::id) return static_cast<CGeometryImpl*>(this);
        if (wanted == IGeometry::id) return static_cast<IGeometry*>(this);
        return nullptr;
    }
    void release() override {
        leaveScene();
        delete this;
    }
    uint32_t getId() final { return identifier(); }
    void setId(uint32_t identifier) override { setIdentifier(identifier); }
    bool isVisible() override { return visible_; }
    void setVisible(bool visible) override { visible_ = visible; }
    bool isVisibleInPlanarViews() override { return visibleInPlanarViews_; }
    void setVisibleInPlanarViews(bool visible) override { visibleInPlanarViews_ = visible; }

private:
    bool visible_ = true;
    bool visibleInPlanarViews_ = true;
};

}  // namespace renderer
