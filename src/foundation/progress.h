#pragma once

#include "norvane/host.h"

// The progress of one step of a longer operation: the step's 0 to 1 is offset to offset + scale for the parent.
class CProgressPart : public IProgressCallback {
public:
    CProgressPart(IProgressCallback* parent, float offset, float scale)
        : parent_(parent), offset_(offset), scale_(scale) {}

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void report(float fraction) override { parent_->report(offset_ + scale_ * fraction); }
    uint32_t notify(uint32_t value) override { return parent_->notify(value); }

private:
    IProgressCallback* parent_;
    float offset_, scale_;
};
