#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace renderer {

// A shader level at which all material effects are generated and compiled. The renderer chooses one of nine at start-up
// and keeps it; compiled effects are cached per profile.
class CProfile {
public:
    // Plain, HDR with ordinary targets, or HDR with floating-point ones (shader model 3 alone).
    enum Variant : uint32_t { plain, hdrSimple, hdrFloat };

    constexpr CProfile(const char* name, const char* shortName, const char* baseShortName, Variant variant,
                       uint8_t cacheIndex, uint8_t vertexShaderLevel, uint8_t pixelShaderLevel, bool allowsModel3)
        : name_(name),
          shortName_(shortName),
          baseShortName_(baseShortName),
          variant_(variant),
          cacheIndex_(cacheIndex),
          vertexShaderLevel_(vertexShaderLevel),
          pixelShaderLevel_(pixelShaderLevel),
          allowsModel3_(allowsModel3) {}

    const char* name() const { return name_; }            // "fx_2_bhs"
    const char* shortName() const { return shortName_; }  // "2bh"; names the effect cache
    const char* baseShortName() const { return baseShortName_; }
    Variant variant() const { return variant_; }
    uint32_t cacheIndex() const { return cacheIndex_; }                // 0 to 7
    uint32_t vertexShaderLevel() const { return vertexShaderLevel_; }  // 1 "vs_2_0", 2 "vs_2_a"
    uint32_t pixelShaderLevel() const { return pixelShaderLevel_; }    // 1 "ps_2_0", 2 "ps_2_a", 3 "ps_2_b"
    // The names of these levels, as the shader compiler knows them.
    const char* vertexProfile2x() const { return vertexShaderLevel_ == 2 ? "vs_2_a" : "vs_2_0"; }
    const char* pixelProfile2x() const {
        return pixelShaderLevel_ == 3 ? "ps_2_b" : pixelShaderLevel_ == 2 ? "ps_2_a" : "ps_2_0";
    }
    bool allowsVS30() const { return allowsModel3_; }
    bool allowsPS30() const { return allowsModel3_; }

private:
    const char* name_;
    const char* shortName_;
    const char* baseShortName_;
    Variant variant_;
    uint8_t cacheIndex_;
    uint8_t vertexShaderLevel_;
    uint8_t pixelShaderLevel_;
    bool allowsModel3_;
};

// All nine, from the weakest to the strongest.
std::span<const CProfile> getAllProfiles();

// What the device offers and the host wants, as far as it decides the profile. The texts may be null.
struct ProfileChoice {
    const char* vertexProfile;
    const char* pixelProfile;
    bool hdr;
    bool hdrSimple;
    bool hasHdrFormat;
};

// Null when the device's shaders are too weak for any profile.
const CProfile* chooseProfile(const ProfileChoice& choice);

// The profile that a host forces by name; null for a name that does not exist.
const CProfile* findForcedProfile(std::u16string_view name, bool hasHdrFormat);

}  // namespace renderer
