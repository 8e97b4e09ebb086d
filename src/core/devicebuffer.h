#pragma once

#include "core/rendererdevice.h"

#include <d3dx9.h>
#include <algorithm>
#include <functional>
#include <limits>
#include <set>

namespace renderer {

// What vertex and index buffers have in common: the device's buffer with its size, dynamic buffers that grow with what
// is asked of them, and one such buffer that many users share.

// How the device is asked for a buffer. The format is that of indices.
struct BufferRequest {
    DWORD usage;
    D3DFORMAT format;
    D3DPOOL pool;
};

inline HRESULT createDeviceBuffer(IDirect3DDevice9& device, uint32_t size, const BufferRequest& request,
                                  ComPtr<IDirect3DVertexBuffer9>& buffer) {
    return device.CreateVertexBuffer(size, request.usage, 0, request.pool, buffer.put(), nullptr);
}

inline HRESULT createDeviceBuffer(IDirect3DDevice9& device, uint32_t size, const BufferRequest& request,
                                  ComPtr<IDirect3DIndexBuffer9>& buffer) {
    return device.CreateIndexBuffer(size, request.usage, request.format, request.pool, buffer.put(), nullptr);
}

// A buffer on the device. It counts its bytes in its manager's total, which therefore outlives it.
template <typename Resource>
class DeviceBuffer {
public:
    DeviceBuffer(uint64_t& total, ComPtr<Resource> resource, uint32_t size)
        : total_(total), resource_(std::move(resource)), size_(size) {
        setCapacity(size);
    }
    ~DeviceBuffer() { setCapacity(0); }
    DeviceBuffer(const DeviceBuffer&) = delete;
    DeviceBuffer& operator=(const DeviceBuffer&) = delete;

    // Null after a creation that failed, and while the device is lost.
    Resource* get() const { return resource_.get(); }
    uint32_t size() const { return size_; }

    // The whole buffer, or null.
    void* lock(DWORD flags = 0) {
        void* data = nullptr;
        return resource_ && SUCCEEDED(resource_->Lock(0, 0, &data, flags)) ? data : nullptr;
    }
    void unlock() { resource_->Unlock(); }

protected:
    void setCapacity(uint32_t capacity) {
        total_ = total_ - capacity_ + capacity;
        capacity_ = capacity;
    }

    uint64_t& total_;
    ComPtr<Resource> resource_;
    uint32_t size_;
    uint32_t capacity_ = 0;
};

// A buffer that is filled anew for each use and follows the size of what it takes. Its capacity doubles when it is too
// small, and shrinks only when less than half of it is needed.
template <typename Resource>
class DynamicDeviceBuffer : public DeviceBuffer<Resource> {
public:
    DynamicDeviceBuffer(RendererDevice& device, uint64_t& total, ComPtr<Resource> resource, uint32_t size,
                        const BufferRequest& request, CreationSite site)
        : DeviceBuffer<Resource>(total, std::move(resource), size), device_(device), request_(request), site_(site) {}

    void* lockDiscard() { return this->lock(D3DLOCK_DISCARD); }

    // Video memory may run out on the way, and all other objects with it give up their buffers: the caller holds a
    // reference of its own, and looks up again afterwards what it got from others.
    void resize(uint32_t size, bool keepCapacity = false) {
        if (size == this->size_ && this->resource_) return;
        const uint32_t capacity = this->capacity_;
        if (size > capacity)
            recreate(grownCapacity(capacity, size));
        else if (size < this->size_ && !keepCapacity && capacity > smallest && size < capacity / 2)
            recreate(std::max(size, smallest));
        this->size_ = size;
    }

private:
    static constexpr uint32_t smallest = 16;

    static uint32_t grownCapacity(uint32_t capacity, uint32_t size) {
        uint64_t grown = std::max(capacity, 1u);
        while (grown < size) grown *= 2;
        return static_cast<uint32_t>(std::min<uint64_t>(grown, std::numeric_limits<uint32_t>::max()));
    }

    void recreate(uint32_t capacity) {
        this->resource_.reset();  // first, so that both need not fit at once
        this->setCapacity(0);
        const HRESULT result = device_.createWithRecovery(RendererDevice::Recovery::retry, site_, [&] {
            return createDeviceBuffer(*device_.device(), capacity, request_, this->resource_);
        });
        if (SUCCEEDED(result)) this->setCapacity(capacity);
    }

    RendererDevice& device_;
    BufferRequest request_;
    CreationSite site_;
};

// A buffer that the device refuses.
struct BufferError : std::runtime_error {
    using runtime_error::runtime_error;
};

// Throws BufferError, whose text is logged too: `failureText`, the size and the device's reason. Not logged while the
// device is lost, or each frame would repeat it.
template <typename Resource>
ComPtr<Resource> createLoggedBuffer(RendererDevice& device, uint32_t size, const BufferRequest& request,
                                    CreationSite site, const char* failureText) {
    ComPtr<Resource> buffer;
    std::string failure;
    const HRESULT result = device.createWithRecovery(
        RendererDevice::Recovery::final, site,
        [&] { return createDeviceBuffer(*device.device(), size, request, buffer); },
        [&](HRESULT reason) {
            const char* name = DXGetErrorString9A(reason);
            failure = failureText + std::to_string(size) + " (" + (name ? name : "unknown") + ")";
            if (reason != D3DERR_DEVICELOST) device.log(failure, LogLevel::error);
        });
    if (FAILED(result)) throw BufferError(failure);
    return buffer;
}

// For who can do without the buffer.
template <typename Create>
auto nullIfRefused(Create&& create) -> decltype(create()) {
    try {
        return create();
    } catch (const BufferError&) {
        return nullptr;
    }
}

// One dynamic buffer for many users who fill and draw in turn. It is as large as the largest of their requests, and
// there as long as there are any.
template <typename Buffer>
class SharedDynamicBuffer {
public:
    // `create` makes a buffer of a size, or null.
    SharedDynamicBuffer(const RendererDevice& device, std::function<std::shared_ptr<Buffer>(uint32_t)> create,
                        uint32_t smallest)
        : device_(device), create_(std::move(create)), smallest_(smallest) {}

    // What one user needs. It ends before the buffer's manager does.
    class Request {
    public:
        Request(SharedDynamicBuffer& owner, uint32_t size) : owner_(owner), size_(size) {
            owner_.sizes_.insert(size);
            owner_.fit();
        }
        ~Request() {
            owner_.remove(size_);
            try {
                owner_.fit();
            } catch (const std::exception&) {
                // Only a smaller buffer could not be had; the next request makes one.
            }
        }
        Request(const Request&) = delete;
        Request& operator=(const Request&) = delete;

        void resize(uint32_t size) {
            if (size == size_) return;
            owner_.remove(std::exchange(size_, size));
            owner_.sizes_.insert(size);
            owner_.fit();
        }
        // Null while the device is lost.
        Buffer* buffer() const { return owner_.buffer_.get(); }

    private:
        SharedDynamicBuffer& owner_;
        uint32_t size_;
    };

    void discard() { buffer_.reset(); }
    void restore() {
        if (!sizes_.empty()) buffer_ = create_(wantedSize());
    }

private:
    uint32_t wantedSize() const { return std::max(*sizes_.rbegin(), smallest_); }
    void remove(uint32_t size) { sizes_.erase(sizes_.find(size)); }

    void fit() {
        if (sizes_.empty())
            buffer_.reset();
        else if (const std::shared_ptr<Buffer> buffer = buffer_)  // a recovery may replace it while it is resized
            buffer->resize(wantedSize());
        else if (!device_.isDeviceLost())
            buffer_ = create_(wantedSize());
    }

    const RendererDevice& device_;
    std::function<std::shared_ptr<Buffer>(uint32_t)> create_;
    uint32_t smallest_;
    std::multiset<uint32_t> sizes_;
    std::shared_ptr<Buffer> buffer_;
};

}  // namespace renderer
