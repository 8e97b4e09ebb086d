#pragma once

#include <cstdint>
#include <memory_resource>
#include <optional>
#include <string>
#include <string_view>

namespace renderer {

class CProfile;

// Builds the key under which a generated shader is kept: a text that names everything the shader was generated for, in
// fields that "/" separates. Objects build keys while they draw, so the text stands in the builder itself and moves to
// the heap only when it grows unusually long.
//
//   number   base 36, lower case
//   code     a byte in hexadecimal; nothing for 0, which most fields are
//   flag     nothing for true, "-" for false
class CIDBuilder {
public:
    CIDBuilder() { text_.reserve(sizeof buffer_ - 1); }
    CIDBuilder(const CIDBuilder&) = delete;
    CIDBuilder& operator=(const CIDBuilder&) = delete;

    // Each begins a new field.
    void appendNumber(uint32_t number);
    void addCode(uint8_t code);
    void appendFlag(bool flag) { text_ += flag ? "/" : "/-"; }
    void appendText(std::string_view text) { (text_ += '/') += text; }
    void appendStar() { text_ += "/*"; }
    // Goes on with the last one.
    void appendRaw(std::string_view text) { text_ += text; }

    std::string_view text() const { return text_; }
    // Back to a shorter text, to try several endings of one beginning.
    void truncate(size_t length) { text_.resize(length); }

private:
    char buffer_[512];
    std::pmr::monotonic_buffer_resource memory_{buffer_, sizeof buffer_};
    std::pmr::string text_{&memory_};
};

// The key of a shader that belongs to an effects profile.
class CEffectIDB final : public CIDBuilder {
public:
    // Begins with an effect's short identifier, and goes on with the profile's name where that is wanted.
    CEffectIDB(const CProfile& profile, bool withName, uint32_t effect);
    // Begins with the name that the profile shares with its HDR variants, or with nothing.
    CEffectIDB(const CProfile& profile, bool withName);

    const CProfile& profile() const { return profile_; }

private:
    const CProfile& profile_;
};

// Reads the fields of a key, starting at the first. Reading does not move on; a field that is not of the kind asked for
// gives nothing, and so does the end.
class CEffectDescription {
public:
    explicit CEffectDescription(std::string_view key);  // borrowed

    bool nextField();  // false when there is none

    std::optional<uint32_t> readUIntField() const;
    std::optional<uint8_t> readCodeField() const;
    std::optional<bool> readFlagField() const;
    std::optional<std::string_view> readTextField() const { return field_; }

private:
    std::optional<std::string_view> field_;
    std::optional<std::string_view> rest_;  // what follows the field's "/"
};

}  // namespace renderer
