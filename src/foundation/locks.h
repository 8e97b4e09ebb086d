#pragma once

#include "norvane/host.h"

#include <mutex>
#include <stdexcept>

// A lock that the thread which holds it may take again.
class CSyncSection final : public ISyncPrimitive {
public:
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    bool lock() override {
        mutex_.lock();
        return true;
    }
    bool unlock() override {
        mutex_.unlock();
        return true;
    }

private:
    std::recursive_mutex mutex_;
};

// Holds a lock for one scope.
class CSyncLock {
public:
    explicit CSyncLock(ISyncPrimitive& primitive) : primitive_(primitive) {
        if (!primitive.lock()) throw std::runtime_error("can't lock synchronization primitive");
    }
    ~CSyncLock() { primitive_.unlock(); }
    CSyncLock(const CSyncLock&) = delete;
    CSyncLock& operator=(const CSyncLock&) = delete;

private:
    ISyncPrimitive& primitive_;
};
