#pragma once

#include "device/driver.h"
#include "device/opengl/context.h"
#include "device/opengl/functions.h"

namespace device::opengl {

class Framebuffers;

// Tells objects apart for good: OpenGL gives the names of deleted ones to new ones.
using Serial = uint64_t;
Serial nextSerial();

// A texture, or a render buffer where nobody samples it and OpenGL has no plain texture for it.
class Image final : public DriverImage {
public:
    // Without a name when there is no memory for it.
    Image(Context& context, Framebuffers& framebuffers, const ImageShape& shape);
    ~Image() override;

    GLuint name() const { return name_; }
    Serial serial() const { return serial_; }
    bool isRenderbuffer() const { return renderbuffer_; }
    const ImageShape& shape() const { return shape_; }
    UINT samples() const { return samples_; }  // a pixel; can be more than was asked for

    // Lower levels that follow the first one by themselves are made anew before they are read.
    void markDrawn() { stale_ = shape_.usage & D3DUSAGE_AUTOGENMIPMAP; }
    bool isStale() const { return stale_; }
    void refreshLevels();

    void write(UINT face, UINT level, const RECT& rect, const void* texels, size_t pitch);

private:
    Context& context_;
    Framebuffers& framebuffers_;
    ImageShape shape_;
    const Serial serial_ = nextSerial();
    GLuint name_ = 0;
    UINT samples_ = 1;
    bool renderbuffer_;
    bool stale_ = false;
};

class Buffer final : public DriverBuffer {
public:
    Buffer(Context& context, UINT size, DWORD usage);
    ~Buffer() override;

    GLuint name() const { return name_; }
    Serial serial() const { return serial_; }

    void* map(UINT offset, UINT size, DWORD flags) override;
    void unmap() override;
    void write(UINT offset, UINT size, const void* data) override;

private:
    Context& context_;
    const Serial serial_ = nextSerial();
    GLuint name_ = 0;
    bool readable_;
};

std::unique_ptr<DriverQuery> createOcclusionQuery(Context& context, const UINT& samplesPerPixel);
std::unique_ptr<DriverQuery> createEventQuery(Context& context);

}  // namespace device::opengl
