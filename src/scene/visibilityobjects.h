#pragma once

#include "geomath/abtree.h"
#include "scene/sceneobjects.h"

#include <span>
#include <vector>

namespace renderer {

class CSceneVisibilityData;
class CVisibilitySystem;

// How an entity takes part in deciding what is seen. The answer is kept by the CVisibilitySystem of each view.
class CVisibilityObject {
public:
    virtual ~CVisibilityObject();
    CVisibilityObject(const CVisibilityObject&) = delete;
    CVisibilityObject& operator=(const CVisibilityObject&) = delete;

    CGeomEntity& entity() const { return entity_; }

protected:
    explicit CVisibilityObject(CGeomEntity& entity);

private:
    CGeomEntity& entity_;
};

// Seen or not, as a whole, by the entity's box.
class CVisObjBox final : public CVisibilityObject {
public:
    // Mirrors and water see only those that are tested there.
    CVisObjBox(CGeomEntity& entity, bool testedInSubViews);
    ~CVisObjBox() override;

    bool isVisible(const CSceneView& view) const;

private:
    friend class CSceneVisibilityData;
    friend class CVisibilitySystem;

    uint32_t index_ = 0;
    bool testedInSubViews_;
};

// Leaves of a tree, both ends included.
struct LeafRange {
    uint32_t first, last;
    bool operator==(const LeafRange&) const = default;
};

// Seen leaf by leaf.
class CVisObjGeomTree final : public CVisibilityObject {
public:
    CVisObjGeomTree(CGeomEntity& entity, const CABTree& tree, const CMatrix& world);
    ~CVisObjGeomTree() override;

    void setMatrix(const CMatrix& world);
    void setMargin(const CVector3& margin);  // around each leaf, in the tree's space

    // Near ones first. They stay where they are until the view looks again.
    std::span<const LeafRange> visibleLeaves(const CSceneView& view) const;
    bool isVisible(const CSceneView& view) const { return !visibleLeaves(view).empty(); }
    // Whether other leaves are seen than when this was asked last.
    bool takeChanged(const CSceneView& view) const;
    // Leaves in a space of the world, for draws that matter only there.
    void collectVisibleAt(const CSceneView& view, const CVector3& center, float radius,
                          std::vector<LeafRange>& leaves) const;
    void collectInBox(const CObb3D& box, std::vector<LeafRange>& leaves) const;

private:
    friend class CSceneVisibilityData;
    friend class CVisibilitySystem;

    const CABTree& tree_;
    CMatrix world_, inverseWorld_;
    CVector3 margin_;
    uint32_t index_ = 0;
};

}  // namespace renderer
