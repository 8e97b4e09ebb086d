#include "platform/device/drawing.h"

#include <epoxy/egl.h>
#include <epoxy/gl.h>

#include <thread>

// A host can use OpenGL itself, on the same thread and with the same names for its objects as the device has.
class HostContext : public DeviceDrawing {
protected:
    HostContext() {
        const EGLint attributes[] = {EGL_CONTEXT_MAJOR_VERSION, 4, EGL_CONTEXT_MINOR_VERSION, 5, EGL_NONE};
        context_ = eglCreateContext(display_, EGL_NO_CONFIG_KHR, EGL_NO_CONTEXT, attributes);
        takeTurn();
        glGenTextures(std::size(textures_), textures_);
        glGenBuffers(std::size(buffers_), buffers_);
        for (const GLuint name : textures_) glBindTexture(GL_TEXTURE_2D, name);
        for (const GLuint name : buffers_) glBindBuffer(GL_ARRAY_BUFFER, name);
    }
    ~HostContext() override {
        takeTurn();
        device.reset();
        eglDestroyContext(display_, context_);
    }

    void takeTurn() { eglMakeCurrent(display_, EGL_NO_SURFACE, EGL_NO_SURFACE, context_); }

    const EGLDisplay display_ =  // the device's
        eglGetPlatformDisplayEXT(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);
    EGLContext context_;
    GLuint textures_[100], buffers_[100];
};

TEST_F(HostContext, KeepsItsObjectsAndLeavesTheDeviceItsOwn) {
    auto texture = makeTexture(1, 1, [](int, int) { return 0xFF00FF00; });
    ComPtr<IDirect3DVertexBuffer9> buffer;
    device->CreateVertexBuffer(64, D3DUSAGE_WRITEONLY, 0, D3DPOOL_DEFAULT, buffer.put(), nullptr);
    device->SetPixelShader(pixelShader("ps_2_0\ndcl t0.xy\ndcl_2d s0\ntexld r0, t0, s0\nmov oC0, r0\n").get());
    device->SetTexture(0, texture.get());

    takeTurn();
    D3DLOCKED_RECT locked;
    texture->LockRect(0, &locked, nullptr, 0);
    *static_cast<D3DCOLOR*>(locked.pBits) = 0xFF0000FF;
    texture->UnlockRect(0);
    takeTurn();
    void* data;
    EXPECT_EQ(buffer->Lock(0, 0, &data, 0), D3D_OK);
    buffer->Unlock();
    takeTurn();
    device->BeginScene();
    cover();
    device->EndScene();
    takeTurn();
    EXPECT_EQ(colorAt(targetPicture(), 5, 5), 0xFF0000FFu);

    takeTurn();
    buffer.reset();
    takeTurn();
    device->SetTexture(0, nullptr);
    texture.reset();
    takeTurn();
    for (const GLuint name : textures_) EXPECT_TRUE(glIsTexture(name)) << name;
    for (const GLuint name : buffers_) EXPECT_TRUE(glIsBuffer(name)) << name;
    EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
}

TEST_F(DeviceDrawing, GoesOnInAnotherThread) {
    const auto drawAs = [&](D3DCOLOR color) {
        device->Clear(0, nullptr, D3DCLEAR_TARGET, color, 1, 0);
        EXPECT_EQ(colorAt(targetPicture(), 5, 5), color);
    };
    auto texture = makeTexture(1, 1, [](int, int) { return 0xFF00FF00; });
    std::thread([&] {
        texture.reset();
        drawAs(0xFF00FF00);
        device->Present(nullptr, nullptr, 0, nullptr);
    }).join();
    drawAs(0xFF0000FF);
}
