#pragma once

#include "shaders/cachefiles.h"

#include <unordered_map>

namespace renderer {

class RendererDevice;

// What was generated for objects that are no effects of their own, and stays across runs: by its kind and its key, a
// value that each user reads in its own way, as a rule the ids of two shaders and how to feed them.
//
// Kinds in use: 0 shadow depth, 1 second depth, 2 shadow receiver and the built-in effects, 3 fog depth, 4 fog volume,
// 5 depth, 10 detailed objects, 20 image composer.
//
// Made before every other cache: it decides whether those of earlier runs can still be used. What cannot be stored
// lasts as long as the object.
class CDBCustom {
public:
    // Throws CacheFiles::InitError when no cache may be used.
    CDBCustom(const RendererDevice& device, IVfs& vfs);

    // Null without one. A value stays where it is for as long as nobody replaces it.
    const std::string* find(uint32_t kind, std::string_view key) const;
    // Null, and no change, when the key is there already.
    const std::string* addEntry(uint32_t kind, std::string_view key, std::string_view value);
    // For a value that turned out to be damaged, or to name shaders that are gone.
    const std::string* replaceEntry(uint32_t kind, std::string_view key, std::string_view value);

    // The short number, from 1, that stands for a version of an effect in the keys of its shaders. Always the same for
    // one version identifier, which is not 0.
    uint32_t getShortIdentifier(uint64_t version);

private:
    struct TextHash {
        using is_transparent = void;
        size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
    };
    using Values = std::unordered_map<std::string, std::string, TextHash, std::equal_to<>>;

    // Numbers by 64-bit keys.
    struct Number {
        uint32_t value;
        uint32_t offset;  // in the data file
    };

    bool open(IVfs& vfs);
    // Within a lock of the files. False when something could not be written.
    bool store(const std::function<void()>& write);
    bool readNewRecords();
    const Number* findNumber(uint64_t key) const;
    void setNumber(uint64_t key, uint32_t value);
    uint32_t append(std::string_view value, std::string_view record);  // within a lock; gives the value's place

    const RendererDevice& device_;
    std::unique_ptr<CacheFiles> files_;
    bool stores_ = false;
    uint32_t dataSize_ = 0;  // of the values that have a record
    std::unordered_map<uint32_t, Values> kinds_;
    std::unordered_map<uint64_t, Number> numbers_;
};

}  // namespace renderer
