// How the renderer starts and ends.

#include "core/options.h"
#include "effects/effectinstance.h"
#include "foundation/typesizes.h"
#include "module/renderer.h"

namespace renderer {

namespace {

// Runs during static initialization, before any renderer is made; the variable exists only to
// trigger the calls.
const bool reported = [] {
    reportTypeSize("CEffectCustomInstance", sizeof(CEffectCustomInstance));
    reportTypeSize("CEffectCustomInstBlend", sizeof(CEffectCustomInstBlend));
    reportTypeSize("CEffectCustomInstNormal", sizeof(CEffectCustomInstNormal));
    reportTypeSize("CRenderer", sizeof(CRenderer));
    return true;
}();

}  // namespace

// The core receives `this` before any other member exists, so its constructor must not call back
// through it.
CRenderer::CRenderer(const Arguments& arguments)
    : core_({arguments.database, arguments.vfs, this},
            {arguments.logger, arguments.focusWindow, arguments.windowed, arguments.display},
            readOptions(*arguments.configuration)),
      textures_(core_, shaders_, *arguments.configuration) {
    // Has to wait for the body, where textures_ is complete.
    shaders_.openCaches([&] { textures_.makeMovingTools(); });
}

// Members are destroyed only after this body, so both can still report.
CRenderer::~CRenderer() {
    core_.logStatistics();
    shaders_.logStatistics();
}

}  // namespace renderer
