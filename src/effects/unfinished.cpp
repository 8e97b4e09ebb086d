// Until materials have passes, all of them look like the invalid effect.

#include "effects/effectlibrary.h"
#include "effects/effects.h"
#include "effects/effectvariants.h"

namespace renderer {

std::unique_ptr<CEffectInstance> CEffectCustomBase::createInstance(CEffectParameters& material,
                                                                   CEffectRenderData& object) {
    return effects_.findEffect(0)->createInstance(material, object);
}

bool CEffectLibrary::pregenerateBuiltins() {
    return false;
}

}  // namespace renderer
