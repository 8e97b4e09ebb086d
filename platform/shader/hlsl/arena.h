#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>
#include <type_traits>
#include <vector>

namespace shader::hlsl {

// A compilation's memory: handed out in order, given back all at once. Nothing in it is destroyed one by one.
class Arena {
public:
    void* allocate(size_t bytes) {
        if (blockSize > 1) bytes = (bytes + 15) & ~size_t(15);
        if (bytes > size_t(end_ - next_)) grow(bytes);
        void* result = next_;
        next_ += bytes;
        return result;
    }

    template <class T, class... Arguments>
    T* make(Arguments&&... arguments) {
        static_assert(std::is_trivially_destructible_v<T>);
        return new (allocate(sizeof(T))) T{std::forward<Arguments>(arguments)...};
    }

    template <class T>
    T* array(size_t count) {
        static_assert(std::is_trivially_destructible_v<T>);
        return new (allocate(sizeof(T) * count)) T[count]();
    }

private:
    void grow(size_t bytes) {
        const size_t size = bytes > blockSize ? bytes : blockSize;
        blocks_.push_back(std::make_unique_for_overwrite<std::byte[]>(size));
        next_ = blocks_.back().get();
        end_ = next_ + size;
    }

#ifdef __SANITIZE_ADDRESS__
    static constexpr size_t blockSize = 1;  // each piece by itself, so that nobody reads beyond it unseen
#else
    static constexpr size_t blockSize = 64 * 1024;
#endif

    std::vector<std::unique_ptr<std::byte[]>> blocks_;
    std::byte* next_ = nullptr;
    std::byte* end_ = nullptr;
};

// A run of elements that lives in an arena.
template <class T>
struct List {
    T* items = nullptr;
    uint32_t count = 0;

    T* begin() const { return items; }
    T* end() const { return items + count; }
    T& operator[](size_t index) const { return items[index]; }
    bool empty() const { return count == 0; }
};

template <class T>
List<T> copyList(Arena& arena, const std::vector<T>& from, size_t first = 0) {
    List<T> list{arena.array<T>(from.size() - first), static_cast<uint32_t>(from.size() - first)};
    for (size_t i = first; i < from.size(); ++i) list.items[i - first] = from[i];
    return list;
}

}  // namespace shader::hlsl
