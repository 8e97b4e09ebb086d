#pragma once

#include "device/driver.h"
#include "device/lifetime.h"

#include <memory>

namespace device {

// What vertex and index buffers have in common. Managed buffers and those in system memory keep their content here too,
// where it can be read at any time; the others lie on the driver's side alone, and a lock reaches its memory directly.
class Buffer : public Lifetime {
public:
    Buffer(Device& device, UINT size, DWORD usage, D3DPOOL pool);

    UINT size() const { return size_; }
    DriverBuffer& storage() const { return *storage_; }

protected:
    HRESULT lock(UINT offset, UINT size, void** data, DWORD flags, const char* call);
    HRESULT unlock();

    DWORD usage_;
    D3DPOOL pool_;

private:
    enum class Lock { none, reading, writing, mapped };

    UINT size_;
    std::unique_ptr<DriverBuffer> storage_;
    std::unique_ptr<uint8_t[]> memory_;
    Lock lock_ = Lock::none;
    UINT lockedOffset_ = 0;
    UINT lockedSize_ = 0;
};

class VertexBuffer final : public Object<IDirect3DVertexBuffer9, Buffer> {
public:
    VertexBuffer(Device& device, UINT size, DWORD usage, D3DPOOL pool, DWORD fvf)
        : Object(device, size, usage, pool), fvf_(fvf) {}
    HRESULT GetDevice(IDirect3DDevice9** device) override;
    D3DRESOURCETYPE GetType() override { return D3DRTYPE_VERTEXBUFFER; }
    HRESULT GetDesc(D3DVERTEXBUFFER_DESC* desc) override;
    HRESULT Lock(UINT offset, UINT size, void** data, DWORD flags) override;
    HRESULT Unlock() override { return unlock(); }

private:
    DWORD fvf_;
};

class IndexBuffer final : public Object<IDirect3DIndexBuffer9, Buffer> {
public:
    IndexBuffer(Device& device, UINT size, DWORD usage, D3DPOOL pool, D3DFORMAT format)
        : Object(device, size, usage, pool), format_(format) {}
    HRESULT GetDevice(IDirect3DDevice9** device) override;
    D3DRESOURCETYPE GetType() override { return D3DRTYPE_INDEXBUFFER; }
    HRESULT GetDesc(D3DINDEXBUFFER_DESC* desc) override;
    HRESULT Lock(UINT offset, UINT size, void** data, DWORD flags) override;
    HRESULT Unlock() override { return unlock(); }

    UINT bytesPerIndex() const { return format_ == D3DFMT_INDEX32 ? 4 : 2; }

private:
    D3DFORMAT format_;
};

}  // namespace device
