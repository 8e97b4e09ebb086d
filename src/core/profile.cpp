/*
 * Holds the fixed table of profiles and picks a row from it, either by what the device and the
 * host offer or by a name that the host forces. Both functions return pointers into the static
 * table, so a result stays valid for good and nobody has to free it. Rows are addressed by number,
 * so moving one means changing forcedNames and chooseProfile too.
 */
#include "core/profile.h"

#include <algorithm>
#include <initializer_list>

namespace renderer {

namespace {

// The two HDR profiles of shader model 3 share a cache: the shaders are the same, only the targets differ.
// clang-format off
constexpr CProfile profiles[] = {
    // name        short  base  variant               cache vs ps  model 3
    {"fx_2_0",    "20",  "20", CProfile::plain,     0, 1, 1, false},
    {"fx_2_0hs",  "20h", "20", CProfile::hdrSimple, 1, 1, 1, false},
    {"fx_2_a",    "2a",  "2a", CProfile::plain,     2, 2, 2, false},
    {"fx_2_ahs",  "2ah", "2a", CProfile::hdrSimple, 3, 2, 2, false},
    {"fx_2_b",    "2b",  "2b", CProfile::plain,     4, 1, 3, false},
    {"fx_2_bhs",  "2bh", "2b", CProfile::hdrSimple, 5, 1, 3, false},
    {"fx_3_0",    "30",  "30", CProfile::plain,     6, 1, 1, true},
    {"fx_3_0hs",  "30h", "30", CProfile::hdrSimple, 7, 1, 1, true},
    {"fx_3_0hf",  "30h", "30", CProfile::hdrFloat,  7, 1, 1, true},
};

struct ForcedName {
    std::u16string_view name;
    uint8_t profile;
};

// These names are not always those of the table: a host writes "fx_2_0h" for row 1, which calls
// itself "fx_2_0hs".
constexpr ForcedName forcedNames[] = {
    {u"fx_2_0",   0}, {u"fx_2_0h",  1}, {u"fx_2_a",   2}, {u"fx_2_ah", 3}, {u"fx_2_b", 4}, {u"fx_2_bh", 5},
    {u"fx_3_0",   6}, {u"fx_3_0hs", 7}, {u"fx_3_0hf", 8},
};
// clang-format on

bool isOneOf(const char* name, std::initializer_list<std::string_view> names) {
    // The null test comes first because a string_view must not be built from a null pointer.
    return name && std::ranges::find(names, std::string_view(name)) != names.end();
}

}  // namespace

std::span<const CProfile> getAllProfiles() {
    return profiles;
}

const CProfile* chooseProfile(const ProfileChoice& choice) {
    // Model 3 needs both halves. A device with vs_3_0 but ps_2_b falls through to the rows of
    // model 2.
    if (isOneOf(choice.vertexProfile, {"vs_3_0"}) && isOneOf(choice.pixelProfile, {"ps_3_0"})) {
        if (!choice.hdrSimple && choice.hasHdrFormat) return &profiles[8];
        return &profiles[choice.hdr ? 7 : 6];
    }
    if (!isOneOf(choice.vertexProfile, {"vs_2_0", "vs_2_a", "vs_3_0"})) return nullptr;
    // In model 2 each plain row is followed by its HDR row, so ps_2_b with HDR gives 4 + 1 = 5,
    // "fx_2_bhs".
    const size_t hdr = choice.hdr ? 1 : 0;
    if (isOneOf(choice.pixelProfile, {"ps_2_b"})) return &profiles[4 + hdr];
    if (isOneOf(choice.pixelProfile, {"ps_2_a"})) return &profiles[2 + hdr];
    // ps_3_0 gets here only beside a weaker vertex profile, and is then treated as ps_2_0.
    if (isOneOf(choice.pixelProfile, {"ps_2_0", "ps_3_0"})) return &profiles[hdr];
    return nullptr;
}

const CProfile* findForcedProfile(std::u16string_view name, bool hasHdrFormat) {
    // The reverse of the automatic choice, as hosts know it.
    if (name == u"fx_3_0h") return &profiles[hasHdrFormat ? 7 : 8];
    const auto found = std::ranges::find(forcedNames, name, &ForcedName::name);
    return found == std::end(forcedNames) ? nullptr : &profiles[found->profile];
}

}  // namespace renderer
