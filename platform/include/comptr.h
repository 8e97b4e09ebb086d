#pragma once

#include <cstddef>
#include <utility>

// One reference to a device object, given back when the pointer goes. A creating call fills it through `put`:
//
//     ComPtr<IDirect3DTexture9> texture;
//     device->CreateTexture(..., texture.put(), nullptr);
template <typename T>
class ComPtr {
public:
    ComPtr() = default;
    ComPtr(std::nullptr_t) {}
    // Shares an object that somebody else owns.
    explicit ComPtr(T* object) : object_(object) {
        if (object_) object_->AddRef();
    }
    ComPtr(const ComPtr& other) : ComPtr(other.object_) {}
    ComPtr(ComPtr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    ~ComPtr() { reset(); }

    ComPtr& operator=(ComPtr other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    // Takes over a reference that the caller owns already.
    static ComPtr adopt(T* object) {
        ComPtr pointer;
        pointer.object_ = object;
        return pointer;
    }

    void reset() {
        if (T* object = std::exchange(object_, nullptr)) object->Release();
    }

    T** put() {
        reset();
        return &object_;
    }

    // Gives the reference to the caller.
    T* detach() { return std::exchange(object_, nullptr); }

    T* get() const { return object_; }
    T* operator->() const { return object_; }
    T& operator*() const { return *object_; }
    explicit operator bool() const { return object_ != nullptr; }
    bool operator==(const ComPtr& other) const = default;
    bool operator==(const T* other) const { return object_ == other; }

private:
    T* object_ = nullptr;
};
