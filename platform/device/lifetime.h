#pragma once

#include <d3d9.h>

#include <utility>

namespace device {

class Device;

// What keeps an object of a device alive: the caller, who counts with AddRef and Release, and the device, for as long
// as it uses the object itself (a bound texture, the target that is drawn to). As in Direct3D, the caller's count says
// nothing about the second. An object keeps its device alive while the caller has it.
class Lifetime {
public:
    // Whether the device can be reset while the caller has the object.
    enum class AtReset { survives, mustBeGone };

    Lifetime(Device& device, AtReset atReset) : device_(device), atReset_(atReset) {}
    // A part, such as one level of a texture, lives and dies with its whole, and its references are those of the whole.
    struct PartOf {
        Lifetime& whole;
    };
    explicit Lifetime(PartOf part) : device_(part.whole.device_), atReset_(part.whole.atReset_), whole_(&part.whole) {}
    virtual ~Lifetime() = default;
    Lifetime(const Lifetime&) = delete;
    Lifetime& operator=(const Lifetime&) = delete;

    ULONG addReference();
    ULONG giveBackReference();
    void hold() { ++whole_->uses_; }
    void letGo();

    Device& device() const { return device_; }
    // Objects are numbered as a device creates them, for its record of calls.
    unsigned number() const { return whole_->number_; }

private:
    void dieWhenUnused();

    Device& device_;
    AtReset atReset_;
    Lifetime* whole_ = this;
    ULONG references_ = 0;
    unsigned uses_ = 0;
    unsigned number_ = 0;
};

// The counting half of a Direct3D interface.
template <typename Interface, typename Base = Lifetime>
class Object : public Interface, public Base {
public:
    using Base::Base;
    ULONG AddRef() final { return Base::addReference(); }
    ULONG Release() final { return Base::giveBackReference(); }
};

// The device's own hold on an object.
template <typename T>
class Held {
public:
    Held() = default;
    explicit Held(T* object) : object_(object) {
        if (object_) object_->hold();
    }
    Held(const Held& other) : Held(other.object_) {}
    Held(Held&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    ~Held() {
        if (object_) object_->letGo();
    }
    Held& operator=(Held other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    T* get() const { return object_; }
    T* operator->() const { return object_; }
    T& operator*() const { return *object_; }
    explicit operator bool() const { return object_ != nullptr; }

private:
    T* object_ = nullptr;
};

// Hands an object to the caller, with a reference of its own.
template <typename T, typename Interface>
HRESULT give(T* object, Interface** out) {
    if (!out) return D3DERR_INVALIDCALL;
    *out = object;
    if (object) object->AddRef();
    return D3D_OK;
}

}  // namespace device
