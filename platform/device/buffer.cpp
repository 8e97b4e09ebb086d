/*
 * Carries out the lock and unlock cycle that vertex and index buffers share. A lock hands out
 * either a place in the buffer's own memory or a mapped range of driver storage, and remembers
 * which. Unlock uses that to decide between uploading the written range, unmapping, or doing
 * nothing after a read.
 */
#include "device/buffer.h"

#include "device/device.h"

namespace device {

Buffer::Buffer(Device& device, UINT size, DWORD usage, D3DPOOL pool)
    : Lifetime(device, pool == D3DPOOL_DEFAULT ? AtReset::mustBeGone : AtReset::survives),
      usage_(usage),
      pool_(pool),
      size_(size),
      storage_(device.driver().createBuffer(size, usage)) {
    // A constructor has no result to return, so failure leaves as an exception and no half-made
    // buffer exists.
    if (!storage_) throw OutOfVideoMemory();
    if (pool != D3DPOOL_DEFAULT) memory_ = std::make_unique<uint8_t[]>(size);
}

HRESULT Buffer::lock(UINT offset, UINT size, void** data, DWORD flags, const char* call) {
    if (data) *data = nullptr;
    // The offset is checked first, so the subtraction cannot wrap. With 100 bytes and offset 40, a
    // size of 60 passes and 61 fails.
    if (!data || lock_ != Lock::none || offset >= size_ || size > size_ - offset) return D3DERR_INVALIDCALL;
    if (!(usage_ & D3DUSAGE_DYNAMIC)) flags &= ~D3DLOCK_DISCARD;  // only dynamic buffers give up their content
    lockedOffset_ = offset;
    // Zero means the rest of the buffer: offset 40 of 100 locks 60 bytes.
    lockedSize_ = size > 0 ? size : size_ - offset;
    if (memory_) {
        *data = memory_.get() + offset;
        lock_ = flags & D3DLOCK_READONLY ? Lock::reading : Lock::writing;
    } else {
        *data = storage_->map(lockedOffset_, lockedSize_, flags);
        // lock_ is still none here, so a failed map needs no unlock.
        if (!*data) return D3DERR_DRIVERINVALIDCALL;
        lock_ = Lock::mapped;
    }
    device().noteLock(call, *this, flags);
    return D3D_OK;
}

HRESULT Buffer::unlock() {
    if (lock_ == Lock::none) return D3DERR_INVALIDCALL;
    if (lock_ == Lock::mapped) storage_->unmap();
    // Only the locked range goes to the driver; a reading lock uploads nothing.
    if (lock_ == Lock::writing) storage_->write(lockedOffset_, lockedSize_, memory_.get() + lockedOffset_);
    lock_ = Lock::none;
    return D3D_OK;
}

HRESULT VertexBuffer::GetDevice(IDirect3DDevice9** owner) {
    return give(&device(), owner);
}

HRESULT VertexBuffer::GetDesc(D3DVERTEXBUFFER_DESC* desc) {
    if (!desc) return D3DERR_INVALIDCALL;
    *desc = {D3DFMT_VERTEXDATA, D3DRTYPE_VERTEXBUFFER, usage_, pool_, size(), fvf_};
    return D3D_OK;
}

HRESULT VertexBuffer::Lock(UINT offset, UINT size, void** data, DWORD flags) {
    return lock(offset, size, data, flags, "LockVertexBuffer");
}

HRESULT IndexBuffer::GetDevice(IDirect3DDevice9** owner) {
    return give(&device(), owner);
}

HRESULT IndexBuffer::GetDesc(D3DINDEXBUFFER_DESC* desc) {
    if (!desc) return D3DERR_INVALIDCALL;
    *desc = {format_, D3DRTYPE_INDEXBUFFER, usage_, pool_, size()};
    return D3D_OK;
}

HRESULT IndexBuffer::Lock(UINT offset, UINT size, void** data, DWORD flags) {
    return lock(offset, size, data, flags, "LockIndexBuffer");
}

}  // namespace device
