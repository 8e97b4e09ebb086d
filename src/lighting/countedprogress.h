#pragma once

#include "norvane/host.h"

namespace renderer {

// The progress of many small steps: hosts hear of every thousandth.
class CCountedProgress {
public:
    CCountedProgress(IProgressCallback* parent, uint64_t total) : parent_(parent), total_(total) {}

    void countDone(uint64_t steps = 1) {
        const uint64_t before = done_ * 1000 / total_;
        done_ += steps;
        if (parent_ && done_ * 1000 / total_ != before) {
            parent_->report(static_cast<float>(done_) / static_cast<float>(total_));
        }
    }

private:
    IProgressCallback* parent_;  // or null
    uint64_t done_ = 0, total_;
};

}  // namespace renderer
