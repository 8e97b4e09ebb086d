#pragma once

#include "textures/imagecomposer.h"
#include "textures/imagecomposerparams.h"
#include "textures/renderimages.h"

#include <optional>

namespace renderer {

class Textures;

// The host's composer, which draws over the finished frame.
class CPostProcess {
public:
    explicit CPostProcess(Textures& textures) : textures_(textures) {}

    void setComposer(IImageComposer* composer);  // null for none
    void setParameters(const IC_PARAMS& values);

    // Before anything is drawn: what the composer will read of the frame.
    void prepare(const D3DSURFACE_DESC& view);
    void render();
    void releaseTargets();

private:
    // A picture of the target.
    struct Copy {
        ComPtr<CRImageRef> image;
        RectFloat area;
    };

    void update(Copy& copy, bool isWanted, const D3DSURFACE_DESC& view);
    void take(Copy& copy);

    Textures& textures_;
    CImageComposer* composer_ = nullptr;
    std::optional<CImageComposerParams> parameters_;  // while there is a composer
    Copy frame_;
    Copy previous_;  // what was drawn last
    bool isPreviousEmpty_ = true;
};

}  // namespace renderer
