/*
 * Builds the composers that moving textures need, one to convert video images and one to blend two
 * frames, and draws a composer's result into a texture.
 */
#include "textures/movingtextures.h"

#include "core/rendertargetstate.h"
#include "core/scopedrenderstate.h"
#include "textures/imagecomposer.h"
#include "textures/imagecomposerbuilder.h"

namespace renderer {

MovingTextureTools makeMovingTextureTools(Shaders& shaders, const CImageComposerLibrary& nodes) {
    MovingTextureTools tools;
    tools.black = shaders.core().internals().black();

    CImageComposerBuilder graph(shaders, nodes);
    graph.addYUV12Conversion(graph.addImage(0), 0);
    tools.videoConversion.reset(new CImageComposer(shaders, graph.nodes()));

    // The builder is used twice; without this the blend would also contain the nodes of the
    // conversion.
    graph.clear();
    graph.addImage(0);
    graph.addImage(1);
    graph.addColorInterpolate(0, 0, 1, 0, 0);
    tools.frameBlend.reset(new CImageComposer(shaders, graph.nodes()));
    return tools;
}

// Draws into the top level only, and does nothing when that can't be had.
void composeInto(RendererDevice& device, IDirect3DTexture9& texture, IImageComposer& composer,
                 const IC_PARAMS& values) {
    ComPtr<IDirect3DSurface9> target;
    if (FAILED(texture.GetSurfaceLevel(0, target.put()))) return;
    // Materials ask for it while a pass fills its queue, with the states of that pass.
    constexpr DWORD allChannels = 15;
    IDirect3DDevice9& direct3D = *device.device();
    // Named objects, so that they last until the drawing is done.
    const ScopedForeignState states[] = {{direct3D, D3DRS_FILLMODE, D3DFILL_SOLID},
                                         {direct3D, D3DRS_CULLMODE, D3DCULL_NONE},
                                         {direct3D, D3DRS_ALPHABLENDENABLE, FALSE},
                                         {direct3D, D3DRS_COLORWRITEENABLE, allChannels}};
    const CRenderTargetState pass(direct3D);
    // Without the new target the composer would draw over whatever is bound, so it is skipped.
    if (SUCCEEDED(direct3D.SetRenderTarget(0, target.get()))) composer.render(values);
}

}  // namespace renderer
