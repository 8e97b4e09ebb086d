#pragma once

#include "norvane/host.h"

#include <optional>

// Holders for what components hand to each other.

// One plain value for those who pass values on without knowing their type.
template <typename T>
struct CBoxedValue final : IGeneric {
    explicit CBoxedValue(const T& value) : value(value) {}
    void* query(uint32_t) override { return nullptr; }

    T value;
};

// Lets another component fill in a value that may stay absent.
template <typename T>
class CSafeOptional final : public ISafeVar<T> {
public:
    explicit CSafeOptional(std::optional<T>& value) : value_(value) {}
    void* query(uint32_t wanted) override { return wanted == ISafeVar<T>::id ? this : nullptr; }
    void assign(const T& value) override { value_ = value; }

private:
    std::optional<T>& value_;
};
