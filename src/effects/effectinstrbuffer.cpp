#include "effects/effectinstrbuffer.h"

#include "core/core.h"
#include "effects/effectcustom.h"
#include "effects/effects.h"
#include "foundation/values.h"

namespace renderer {

void CEffectCustomInstRBuffer::submit(const CObb3D& box, IMaterialRenderChunkView& chunk, CRenderQueueSimple& queue) {
    const Core& core = drawn_.effect.effects().core();
    if (!isFound_) {
        pass_ = findSinglePass(drawn_, SinglePass::rBuffer, {});
        isFound_ = true;
        if (!pass_)
            core.log("Error generating RBuffer pass for effect '" + uint64ToBase36(drawn_.effect.getID()) + "'",
                     LogLevel::error);
    }
    if (!pass_) return;
    // No shadow falls on what only bends.
    pass_->submit(box.center, chunk, core.internals().transparent(), queue);
}

}  // namespace renderer
