#pragma once

#include "norvane/geometry.h"

#include <vector>

struct IXmlReaderNode;
struct IXmlWriterNode;

namespace renderer {

// The part of a geometry that says which scene renders its materials show.
class CSceneRenderList : public ISceneRenderList {
public:
    uint32_t getSceneRenderCount() final { return static_cast<uint32_t>(identifiers_.size()); }
    void setSceneRenderCount(uint32_t count) final;
    uint32_t getSceneRender(uint32_t index) final;
    void setSceneRender(uint32_t index, uint32_t identifier) final;
    void removeSceneRender(uint32_t index) final;

    void read(IXmlReaderNode* description);  // the child "SRList"; tells nobody
    void write(IXmlWriterNode& description) const;

protected:
    virtual void sceneRendersChanged() = 0;

private:
    std::vector<uint32_t> identifiers_;
};

}  // namespace renderer
