/*
 * Keeps a list of framebuffer objects, each found again by its pair of colour and depth
 * attachments and made when first asked for. Attachments compare by the image's address, face and
 * level, so an image has to be forgotten before it goes. Except for the destructor, callers must
 * have the context.
 */
#include "device/opengl/framebuffers.h"

#include "device/image.h"

#include <algorithm>

namespace device::opengl {

Image& imageOf(const Surface& surface) {
    return static_cast<Image&>(*surface.storage());
}

// A null surface leaves the attachment empty, so a missing depth buffer can be passed on as it is.
Attachment::Attachment(const Surface* surface) {
    if (surface) *this = {imageOf(*surface), surface->face(), surface->level()};
}

Framebuffers::~Framebuffers() {
    const Context::Turn turn(context_);
    for (const Entry& entry : entries_) gl::DeleteFramebuffers(1, &entry.name);
}

void Framebuffers::attach(GLuint framebuffer, GLenum point, const Attachment& attachment) {
    const Image* image = attachment.image;
    if (!image) return;
    if (image->isRenderbuffer()) {
        gl::NamedFramebufferRenderbuffer(framebuffer, point, GL_RENDERBUFFER, image->name());
    } else if (image->shape().faces == 6) {
        // One face of the cube. NamedFramebufferTexture would attach all six as layers.
        gl::NamedFramebufferTextureLayer(framebuffer, point, image->name(), static_cast<GLint>(attachment.level),
                                         static_cast<GLint>(attachment.face));
    } else {
        gl::NamedFramebufferTexture(framebuffer, point, image->name(), static_cast<GLint>(attachment.level));
    }
}

GLuint Framebuffers::find(const Attachment& color, const Attachment& depth) {
    const auto known = std::ranges::find_if(
        entries_, [&](const Entry& entry) { return entry.color == color && entry.depth == depth; });
    if (known != entries_.end()) return known->name;
    GLuint name = 0;
    gl::CreateFramebuffers(1, &name);
    attach(name, GL_COLOR_ATTACHMENT0, color);
    // A format with stencil needs the combined attachment point, or its stencil would stay unused.
    const bool stencil = depth.image && depth.image->shape().format->uses & image::stencil;
    attach(name, stencil ? GL_DEPTH_STENCIL_ATTACHMENT : GL_DEPTH_ATTACHMENT, depth);
    entries_.push_back({color, depth, name});
    return name;
}

GLuint Framebuffers::findToFill(const Attachment& color, GLuint inUse) {
    const bool fits =
        std::ranges::any_of(entries_, [&](const Entry& entry) { return entry.name == inUse && entry.color == color; });
    return fits ? inUse : find(color);
}

void Framebuffers::forget(const Image& image) {
    std::erase_if(entries_, [&](const Entry& entry) {
        if (entry.color.image != &image && entry.depth.image != &image) return false;
        // Deleted together with its entry, so that no later `find` returns a dead name.
        gl::DeleteFramebuffers(1, &entry.name);
        return true;
    });
}

}  // namespace device::opengl
