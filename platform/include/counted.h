#pragma once

#include <d3d9.h>

#include <atomic>

namespace platform {

// The counting of an object that is reached through `Interface`. It starts with the one reference that its creator
// hands out, and ends with the last:
//
//     class Line final : public platform::Counted<ID3DXLine> { ... };
template <typename Interface>
class Counted : public Interface {
public:
    ULONG AddRef() override { return ++references_; }
    ULONG Release() override {
        const ULONG left = --references_;
        if (left == 0) delete this;
        return left;
    }

    Counted(const Counted&) = delete;
    Counted& operator=(const Counted&) = delete;

protected:
    Counted() = default;
    virtual ~Counted() = default;

private:
    std::atomic<ULONG> references_ = 1;
};

}  // namespace platform
