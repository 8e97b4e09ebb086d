#pragma once

#include "scene/geometryimpl.h"
#include "scene/geometryview.h"

// What hosts see of a geometry that always shows itself: tests and benchmarks add what is in it.
class PlainGeometry : public renderer::CGeometryImpl, public renderer::IGeometry {
public:
    using renderer::CGeometryImpl::id;

    PlainGeometry() : CGeometryImpl(0) {}

    IGeometry* getInterface() final { return this; }

    void* query(uint32_t wanted) override {
        if (wanted == CGeometryImpl::id) return static_cast<CGeometryImpl*>(this);
        return wanted == IGeometry::id ? static_cast<IGeometry*>(this) : nullptr;
    }
    void release() final {
        leaveScene();
        delete this;
    }
    uint32_t getId() final { return identifier(); }
    void setId(uint32_t identifier) final { setIdentifier(identifier); }
    bool isVisible() final { return true; }
    void setVisible(bool) final {}
    bool isVisibleInPlanarViews() final { return true; }
    void setVisibleInPlanarViews(bool) final {}
};
