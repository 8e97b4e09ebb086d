#pragma once

#include "device/opengl/resources.h"

#include <vector>

namespace device {
class Surface;
}

namespace device::opengl {

// One level of one face of an image, or nothing.
struct Attachment {
    Attachment() = default;
    Attachment(const Image& image, UINT face, UINT level) : image(&image), face(face), level(level) {}
    Attachment(const Surface* surface);

    bool operator==(const Attachment&) const = default;

    const Image* image = nullptr;
    UINT face = 0;
    UINT level = 0;
};

// The driver's image of a surface.
Image& imageOf(const Surface& surface);

// One framebuffer object for each pair of colour and depth surfaces that was drawn to.
class Framebuffers {
public:
    explicit Framebuffers(Context& context) : context_(context) {}
    ~Framebuffers();

    GLuint find(const Attachment& color, const Attachment& depth = {});
    // For filling in the middle of drawing: the one in use when it has this colour surface, whatever its depth. A
    // change to another and back makes the driver finish all that was drawn so far.
    GLuint findToFill(const Attachment& color, GLuint inUse);
    // Before an image goes: OpenGL may give its name to the next one.
    void forget(const Image& image);

private:
    struct Entry {
        Attachment color, depth;
        GLuint name;
    };

    static void attach(GLuint framebuffer, GLenum point, const Attachment& attachment);

    Context& context_;
    std::vector<Entry> entries_;
};

}  // namespace device::opengl
