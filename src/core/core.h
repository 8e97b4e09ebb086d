#pragma once

#include "core/indexbuffers.h"
#include "core/internalresources.h"
#include "core/rendertargetpool.h"
#include "core/rendertargetstate.h"
#include "core/screenquads.h"
#include "core/surface.h"
#include "core/vertexbuffers.h"
#include "core/vertexdeclaration.h"

namespace renderer {

// The device as all rooms see it, with what everybody draws with; the host's services; and the frame.
class Core : public RendererDevice {
public:
    struct Host {
        IDatabaseService* databases;
        IVfs* vfs;
        IRenderer* renderer;  // as the host knows it; null in tests of rooms
    };

    // Throws InitError.
    Core(const Host& host, const Settings& settings, const RendererOptions& options);
    ~Core();

    IDatabaseService& hostServices() const { return *host_.databases; }
    IVfs& vfs() const { return *host_.vfs; }
    // For `getRenderer` of what hosts hold, and nothing else.
    IRenderer* renderer() const { return host_.renderer; }

    CPrimarySurface& primarySurface() { return primarySurface_; }
    VDeclManager& vertexDeclarations() { return vertexDeclarations_; }
    CVBManager& vertexBuffers() { return vertexBuffers_; }
    CIBManager& indexBuffers() { return indexBuffers_; }
    // Shaders and textures that need no material, and quads in pixels to draw them with.
    const InternalResources& internals() const { return internals_; }
    ScreenQuads& quads() { return quads_; }
    CRTManager& renderTargets() { return renderTargets_; }

    // The frame, as in IRenderer
    bool beginScene();
    bool pushTarget(IBase* surface);
    IBase* getCurrentTarget();
    bool popTarget(IBase* surface);
    bool endScene();
    bool isInScene() const { return inScene_; }
    ITargetSurface* createTargetSurface(uint32_t width, uint32_t height, uint8_t antialiasing);
    float getGamma() const { return gamma_; }
    void setGamma(float gamma);

    // What the host leaves with the renderer
    uint32_t getUserValue() const { return userValue_; }
    void setUserValue(uint32_t value) { userValue_ = value; }
    IGeneric* getHandler() const { return handler_.get(); }
    void setHandler(IGeneric* handler) {
        if (handler != handler_.get()) handler_.reset(handler);
    }
    void addCallback(IRenderer::ICallback* callback);
    void removeCallback(IRenderer::ICallback* callback);
    // Tells every registered callback that textures have changed.
    void notifyCallbacks();

    void logStatistics() const;

private:
    struct PushedTarget {
        IBase* surface;  // as the host knows it
        ID3DSurface* target;
        CRenderTargetState before;  // comes back when it is popped, also in the middle of a view's frame
        bool reported = false;      // as one that was not popped
    };

    void reportForgottenTarget();

    Host host_;
    uint32_t userValue_ = 0;
    float gamma_ = 1;
    bool inScene_ = false;
    ReleasePtr<IGeneric> handler_;
    std::vector<IRenderer::ICallback*> callbacks_;

    // Each stands on those above it; they end in the reverse order, also when a start-up fails half-way.
    CPrimarySurface primarySurface_{*this, host_.renderer};
    VDeclManager vertexDeclarations_{*this};
    CVBManager vertexBuffers_{*this};
    CIBManager indexBuffers_{*this};
    InternalResources internals_{*this};
    ScreenQuads quads_{*this, vertexBuffers_, vertexDeclarations_, internals_};
    CRTManager renderTargets_{*this};
    std::vector<PushedTarget> targets_;
};

}  // namespace renderer
