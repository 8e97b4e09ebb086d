/*
 * Derives from the choices in a variant which graph output it draws, with which fog, and what
 * shape its programs have. The text of the code-choosing values is built here too, from the
 * material or from an object's own values.
 */
#include "effects/passes/passvariant.h"

#include "effects/effectcustom.h"
#include "effects/effects.h"
#include "foundation/values.h"

namespace renderer {

const EffectSummary::ColorOutput& PassVariant::colorOutput() const {
    // This asks whether there is a single pass at all, not which: rBuffer has the value 0 and
    // still counts.
    return request.isPlanar && !singlePass ? summary.planarColor : summary.color;
}

int32_t PassVariant::output() const {
    return singlePass == SinglePass::rBuffer ? summary.rBuffer : colorOutput().node;
}

ProgramShape PassVariant::shapeOf(size_t pass) const {
    const Effects& effects = effect.effects();
    return {effect.values(),
            summary,
            effects.fogProvider(fogType()),
            effects.transformProvider(transformProvider),
            hasAmbient && pass == 0,
            request.hasDistancePlane};
}

std::string describeSwitches(const EffectValues& effect, const CEffectStatParameters& material,
                             const CEffectRenderData::ParamRemap* object) {
    std::string text;
    // Order is that of the list: true, then false, gives "/T/F".
    for (size_t i = 0; i < effect.bools.list.size(); ++i)
        if (effect.bools.list[i].selectsCode) text += (object ? *object->bools[i] : material.bools[i]) ? "/T" : "/F";
    for (size_t i = 0; i < effect.longs.list.size(); ++i)
        if (effect.longs.list[i].selectsCode)
            text += "/" + toHex(static_cast<uint32_t>(object ? *object->longs[i] : material.longs[i]));
    return text;
}

}  // namespace renderer
