#pragma once

#include "geomath/abtree.h"
#include "scene/sceneobjects.h"

#include <span>
#include <vector>

namespace renderer {

class CVisibilitySystem;

// What a view has decided about something. Each frame begins with `undecided`; what stays so is not seen.
enum class Visibility : uint8_t { hidden, undecided, visible };

// What becomes of something undecided that lies behind all planes, behind some of them, or in front of one. Where the
// answer for `partly` is needed, a tree asks for each of its parts.
struct VisibilityTest {
    Visibility inside, partly, outside;
};

// How an entity takes part in deciding what is seen. The answer is kept by the CVisibilitySystem of each view.
class CVisibilityObject {
public:
    virtual ~CVisibilityObject();
    CVisibilityObject(const CVisibilityObject&) = delete;
    CVisibilityObject& operator=(const CVisibilityObject&) = delete;

    CGeomEntity& entity() const { return entity_; }
    virtual void entityMoved() {}  // its box is another one

protected:
    CVisibilityObject(CGeomEntity& entity, bool testedInSubViews);

    uint32_t index() const { return index_; }
    void setBounds(const CAabb3D& box);  // around all of it, in the world

private:
    friend class CSceneVisibilityData;
    friend class CVisibilitySystem;

    // Its bounds lie on both sides of a plane.
    virtual void test(CVisibilitySystem& view, std::span<const CPlane3D> planes, const VisibilityTest& test) = 0;
    // All tests of the frame are done. False when nothing of it is seen.
    virtual bool finish(CVisibilitySystem& view) = 0;

    CGeomEntity& entity_;
    uint32_t index_ = 0;  // in the scene's list, and in those of all views
    bool testedInSubViews_;
};

// Seen or not, as a whole, by the entity's box.
class CVisObjBox final : public CVisibilityObject {
public:
    // Mirrors and water see only those that are tested there.
    CVisObjBox(CGeomEntity& entity, bool testedInSubViews);

    bool isVisible(const CSceneView& view) const;
    void entityMoved() override;

private:
    void test(CVisibilitySystem& view, std::span<const CPlane3D> planes, const VisibilityTest& test) override;
    bool finish(CVisibilitySystem& view) override;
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

    void setMatrix(const CMatrix& world);
    void setMargin(const CVector3& margin);  // around each leaf, in the tree's space

    // Near ones first. They stay where they are until the view looks again.
    std::span<const LeafRange> visibleLeaves(const CSceneView& view) const;
    bool isVisible(const CSceneView& view) const;
    // Whether other leaves are seen than when this was asked last.
    bool takeChanged(const CSceneView& view) const;
    // Leaves that reach into a space, given in the world, for draws that matter only there.
    void collectVisibleAt(const CSceneView& view, const CVector3& center, float radius,
                          std::vector<LeafRange>& leaves) const;
    void collectInBox(const CObb3D& box, std::vector<LeafRange>& leaves) const;

private:
    void test(CVisibilitySystem& view, std::span<const CPlane3D> planes, const VisibilityTest& test) override;
    bool finish(CVisibilitySystem& view) override;

    template <typename Visit>
    void visitParts(const Visit& visit) const;
    template <typename Visit>
    void visitParts(uint32_t part, const CBounds3D& bounds, const Visit& visit) const;
    void updateBounds();

    const CABTree& tree_;
    CMatrix world_, inverseWorld_;
    CVector3 margin_;
};

}  // namespace renderer
