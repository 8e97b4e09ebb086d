#include "device/opengl/framebuffers.h"
#include "device/opengl/resources.h"
#include "image/pixelformat.h"

#include <algorithm>

namespace device::opengl {

namespace {

GLint channel(char source) {
    switch (source) {
        case 'r': return GL_RED;
        case 'g': return GL_GREEN;
        case 'b': return GL_BLUE;
        case 'a': return GL_ALPHA;
        case '0': return GL_ZERO;
        default: return GL_ONE;
    }
}

}  // namespace

Image::Image(Context& context, Framebuffers& framebuffers, const ImageShape& shape)
    : context_(context),
      framebuffers_(framebuffers),
      shape_(shape),
      renderbuffer_(shape.quality > 0 || shape.format->uses & image::depth) {
    const auto width = static_cast<GLsizei>(shape.width);
    const auto height = static_cast<GLsizei>(shape.height);
    const Context::Turn turn(context_);
    gl::GetError();  // of others
    if (renderbuffer_) {
        gl::CreateRenderbuffers(1, &name_);
        const GLsizei samples = shape.quality > 0 ? 1 << shape.quality : 0;
        gl::NamedRenderbufferStorageMultisample(name_, samples, shape.format->storage, width, height);
        GLint made = 0;
        gl::GetNamedRenderbufferParameteriv(name_, GL_RENDERBUFFER_SAMPLES, &made);
        samples_ = static_cast<UINT>(std::max(made, 1));
    } else {
        gl::CreateTextures(shape.faces == 6 ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D, 1, &name_);
        gl::TextureStorage2D(name_, static_cast<GLsizei>(shape.levels), shape.format->storage, width, height);
        GLint reads[4];
        for (int i = 0; i < 4; ++i) reads[i] = channel(shape.format->reads[i]);
        gl::TextureParameteriv(name_, GL_TEXTURE_SWIZZLE_RGBA, reads);
    }
    if (gl::GetError() == GL_NO_ERROR) return;
    renderbuffer_ ? gl::DeleteRenderbuffers(1, &name_) : gl::DeleteTextures(1, &name_);
    name_ = 0;
}

Image::~Image() {
    if (!name_) return;
    const Context::Turn turn(context_);
    framebuffers_.forget(*this);
    renderbuffer_ ? gl::DeleteRenderbuffers(1, &name_) : gl::DeleteTextures(1, &name_);
}

void Image::refreshLevels() {
    stale_ = false;
    gl::GenerateTextureMipmap(name_);
}

void Image::write(UINT face, UINT level, const RECT& rect, const void* texels, size_t pitch) {
    const image::PixelFormat& format = *shape_.format;
    const auto depth = static_cast<GLint>(face);
    const auto mip = static_cast<GLint>(level);
    const GLsizei width = rect.right - rect.left;
    const GLsizei height = rect.bottom - rect.top;
    if (!format.block) {
        gl::PixelStorei(GL_UNPACK_ALIGNMENT, 1);
        gl::PixelStorei(GL_UNPACK_ROW_LENGTH, static_cast<GLint>(pitch / format.bytes));
        if (shape_.faces == 6) {
            gl::TextureSubImage3D(name_, mip, rect.left, rect.top, depth, width, height, 1, format.transferFormat,
                                  format.transferType, texels);
        } else {
            gl::TextureSubImage2D(name_, mip, rect.left, rect.top, width, height, format.transferFormat,
                                  format.transferType, texels);
        }
        return;
    }
    // OpenGL takes blocks without a gap from row to row; a part of a level has them.
    const size_t rowBytes = image::rowPitch(format, static_cast<uint32_t>(width));
    const GLsizei rowsAtOnce = pitch == rowBytes ? height : 4;
    const char* next = static_cast<const char*>(texels);
    for (GLsizei y = 0; y < height; y += rowsAtOnce, next += pitch) {
        const GLsizei rows = std::min(rowsAtOnce, height - y);
        const auto bytes =
            static_cast<GLsizei>(image::levelSize(format, static_cast<uint32_t>(width), static_cast<uint32_t>(rows)));
        if (shape_.faces == 6) {
            gl::CompressedTextureSubImage3D(name_, mip, rect.left, rect.top + y, depth, width, rows, 1, format.storage,
                                            bytes, next);
        } else {
            gl::CompressedTextureSubImage2D(name_, mip, rect.left, rect.top + y, width, rows, format.storage, bytes,
                                            next);
        }
    }
}

}  // namespace device::opengl
