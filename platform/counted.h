#pragma once

#include <d3d9.h>

#include <atomic>

namespace platform {

// The counting half of an object that belongs to no device; it begins with one reference, its maker's.
template <typename Interface>
class Counted : public Interface {
public:
    ULONG AddRef() final { return ++references_; }
    ULONG Release() final {
        const ULONG left = --references_;
        if (left == 0) delete this;
        return left;
    }

protected:
    Counted() = default;
    Counted(const Counted&) = delete;
    Counted& operator=(const Counted&) = delete;
    virtual ~Counted() = default;

private:
    std::atomic<ULONG> references_ = 1;
};

}  // namespace platform
