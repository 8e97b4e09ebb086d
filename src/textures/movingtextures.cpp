#include "textures/movingtextures.h"

#include "core/rendertargetstate.h"
#include "textures/imagecomposer.h"
#include "textures/imagecomposerbuilder.h"

namespace renderer {

MovingTextureTools makeMovingTextureTools(Shaders& shaders, const CImageComposerLibrary& nodes) {
    MovingTextureTools tools;
    tools.black = shaders.core().internals().black();

    CImageComposerBuilder graph(shaders, nodes);
    graph.addYUV12Conversion(graph.addImage(0), 0);
    tools.videoConversion.reset(new CImageComposer(shaders, graph.nodes()));

    graph.clear();
    graph.addImage(0);
    graph.addImage(1);
    graph.addColorInterpolate(0, 0, 1, 0, 0);
    tools.frameBlend.reset(new CImageComposer(shaders, graph.nodes()));
    return tools;
}

void composeInto(RendererDevice& device, IDirect3DTexture9& texture, IImageComposer& composer,
                 const IC_PARAMS& values) {
    ComPtr<IDirect3DSurface9> target;
    if (FAILED(texture.GetSurfaceLevel(0, target.put()))) return;
    const CRenderTargetState state(*device.device());
    if (SUCCEEDED(device.device()->SetRenderTarget(0, target.get()))) composer.render(values);
}

}  // namespace renderer
