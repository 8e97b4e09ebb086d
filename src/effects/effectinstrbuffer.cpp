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
    // No shadow falls on what only bends.
    if (pass_) pass_->submit(queue, box.center, chunk, core.internals().transparent());
}

}  // namespace renderer
