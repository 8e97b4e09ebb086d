#pragma once

#include "core/rendertargetpool.h"
#include "effects/scenepassqueue.h"
#include "effects/shadowreceivers.h"
#include "scene/softshadowsrender.h"

namespace renderer {

class CLightReceiverRecord;
class CShadowCaster;
struct ILightReceiverView;

// The shadows of a frame. Each caster that matters has two maps of depth, as its light sees it: of itself, and of the
// first surfaces behind it. By these, the receivers draw the shadows that fall on them into the view's screen buffer,
// where materials read them.
class CShadowPass {
public:
    explicit CShadowPass(Shaders& shaders)
        : core_(shaders.core()), depths_{CScenePassQueue(core_), CScenePassQueue(core_)}, soft_(shaders) {}

    // Before everything else of the frame. Leaves depth behind.
    void render(CRootSceneView& view, SceneFrame& frame);
    bool hasShadows() const { return hasShadows_; }  // in this frame
    // Whether some may be seen on a thing in this box, or close behind it.
    bool mayReach(const CObb3D& box) const;
    void releaseTargets();

private:
    struct Receiver {
        CLightReceiverRecord* record;
        ILightReceiverView* view;
        CBounds3D bounds;
    };
    struct Caster {
        CShadowCaster* caster;
        float intensity;                        // less in the distance
        uint32_t firstReceiver, receiverCount;  // what its shadow falls on: places in `accepted_`
        CPooledTarget* maps = nullptr;
    };
    // What falls on the receivers, of one batch.
    struct Shadows {
        std::vector<CShadowReceiverGroup> groups;  // for each receiver; there may be more, left from other frames
        std::vector<uint32_t> receivers;           // those that have some

        void add(uint32_t receiver, const ShadowBatch& maps, const ShadowGroup& shadow);
        void clear();
    };

    void findReceivers(CRootSceneView& view);
    void findCasters(const CRootSceneView& view, const SceneFrame& frame);
    void findReceiversOf(const CShadowCaster& caster);
    void findHidden(CRootSceneView& view);
    bool reserveMaps();

    void drawDepth(const CRootSceneView& view, SceneFrame& frame);
    void drawMaps(const Caster& caster, CViewRenderInfo& camera);
    void drawShadows(SceneFrame& frame, bool adds);
    void markReceivers(SceneFrame& frame);
    std::span<const uint32_t> receiversOf(const Caster& caster) const {
        return std::span(accepted_).subspan(caster.firstReceiver, caster.receiverCount);
    }

    Core& core_;
    LayerQueues depths_;  // of all that is seen, until the end of the pass
    CSoftShadowsRender soft_;
    bool hasShadows_ = false;

    CVector3 eye_;
    std::vector<Receiver> receivers_;  // that are visible
    std::vector<Caster> casters_;
    std::vector<uint32_t> accepted_;  // numbers of receivers, caster by caster
    std::vector<Receiver> hidden_;    // those that may keep a shadow from the others
    RECT area_ = {};                  // of the screen, where shadows can be

    // Up to eight casters draw their maps, then the receivers the shadows of these; for the next ones, the maps may lie
    // in the same places.
    std::vector<std::unique_ptr<CRTTargetCache>> batches_;
    Shadows shadows_;
    std::vector<CVector3> boxes_;  // around their receivers, as triangles
};

}  // namespace renderer
