/*
 * Wraps an OpenGL buffer for vertex or index style data, taking a turn on its context around each
 * group of calls, and hands out serial numbers.
 */
#include "device/opengl/resources.h"

#include <atomic>

namespace device::opengl {

Serial nextSerial() {
    static std::atomic<Serial> last = 0;  // devices of several threads draw from it
    return ++last;
}

Buffer::Buffer(Context& context, UINT size, DWORD usage) : context_(context), readable_(!(usage & D3DUSAGE_WRITEONLY)) {
    const Context::Turn turn(context_);
    // Clears an error left by earlier calls, which would otherwise be taken for a failed
    // allocation below.
    gl::GetError();
    gl::CreateBuffers(1, &name_);
    gl::NamedBufferData(name_, size, nullptr, usage & D3DUSAGE_DYNAMIC ? GL_STREAM_DRAW : GL_STATIC_DRAW);
    if (gl::GetError() == GL_NO_ERROR) return;
    gl::DeleteBuffers(1, &name_);
    // A name of 0 marks the failure, and the destructor then has nothing to delete.
    name_ = 0;
}

Buffer::~Buffer() {
    if (!name_) return;
    const Context::Turn turn(context_);
    gl::DeleteBuffers(1, &name_);
}

// Discarding goes before the other flags. OpenGL refuses read access together with invalidating or
// unsynchronized mapping, so readable_ only matters for a plain lock.
void* Buffer::map(UINT offset, UINT size, DWORD flags) {
    const Context::Turn turn(context_);
    GLbitfield access = GL_MAP_WRITE_BIT;
    if (flags & D3DLOCK_DISCARD) {
        access |= GL_MAP_INVALIDATE_BUFFER_BIT;  // draws that still run keep the old memory
    } else if (flags & D3DLOCK_NOOVERWRITE) {
        access |= GL_MAP_UNSYNCHRONIZED_BIT;
    } else if (flags & D3DLOCK_READONLY) {
        access = GL_MAP_READ_BIT;
    } else if (readable_) {
        access |= GL_MAP_READ_BIT;
    }
    return gl::MapNamedBufferRange(name_, offset, size, access);
}

void Buffer::unmap() {
    const Context::Turn turn(context_);
    gl::UnmapNamedBuffer(name_);
}

void Buffer::write(UINT offset, UINT size, const void* data) {
    const Context::Turn turn(context_);
    gl::NamedBufferSubData(name_, offset, size, data);
}

}  // namespace device::opengl
