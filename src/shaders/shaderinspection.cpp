/*
 * Turns the text key of a generated pass back into readable lines of label and value. The key is
 * walked field by field in a fixed order, and codes become words through small tables whose
 * positions are the codes. A required field that is missing or has no known text ends the walk
 * with nothing, so a caller gets no half-finished description.
 */
#include "shaders/shaderinspection.h"

#include "foundation/values.h"
#include "shaders/cachekeys.h"

namespace renderer {

namespace {

// By the codes that stand for them in keys.
constexpr const char* transformationNames[] = {"biased", "bones"};
constexpr const char* renderTypeNames[] = {"normal", "projection"};
constexpr const char* specialPassNames[] = {"Render to R-Buffer", "Render without color"};

// In the order in which the key holds these counts; the loop in `describeEffectKey` pairs them by
// position.
constexpr const char* countNames[] = {
    "Directional/Point lights: ", "Dynamic point lights: ", "Per-Texel Lightmaps: ", "Per-Vertex Lightmaps: "};

// The text for a field's code; null when the field is missing or has no text.
template <size_t size>
const char* nameOf(const CEffectDescription& key, const char* const (&names)[size]) {
    // The bound comes from the table itself: code 1 in `transformationNames` gives "bones", code 2
    // gives null.
    const auto code = key.readCodeField();
    return code && *code < size ? names[*code] : nullptr;
}

}  // namespace

std::optional<std::string> describeEffectKey(std::string_view text, const EffectNames* effects) {
    std::string result;
    const auto add = [&](const char* label, const std::string& value) { result += label + value + "\n"; };
    CEffectDescription key(text);

    const auto identifier = key.readUIntField();
    if (!identifier) return {};
    // An effect that cannot be found doesn't spoil the rest: the line then says "unknown".
    const auto effect = effects ? effects->findEffectByShortIdentifier(*identifier) : std::nullopt;
    add("Effect: ", effect ? effect->name + " (" + uint64ToBase36(effect->identifier) + ")" : "unknown");

    if (!key.nextField()) return {};
    // A "*" here marks a special pass. Its code is in the field after it, where other keys have
    // their fog directly in this one.
    const bool special = key.readTextField() == "*";
    if (special) key.nextField();
    const char* const first = special ? nameOf(key, specialPassNames) : nameOf(key, fogNames);
    if (!first) return {};
    add(special ? "" : "Fog: ", first);

    key.nextField();
    const char* const transformation = nameOf(key, transformationNames);
    if (!transformation) return {};
    add("Transformation: ", transformation);
    // The key of a special pass has nothing more to say after the transformation.
    if (special) return result;

    key.nextField();
    const char* const renderType = nameOf(key, renderTypeNames);
    if (!renderType) return {};
    add("Render type: ", renderType);

    for (const char* const name : countNames) {
        key.nextField();
        const auto count = key.readCodeField();
        if (!count) return {};
        // A count of zero is read to keep the place in the key, but gets no line.
        if (*count) add(name, std::to_string(*count));
    }

    key.nextField();
    const auto lowQuality = key.readFlagField();
    if (!lowQuality) return {};
    if (*lowQuality) add("Low quality rendering", "");

    key.nextField();
    const auto options = key.readCodeField();
    if (!options) return {};
    // The options are bits, so 3 gives both lines and 0 gives none.
    if (*options & 1) add("Distance to alpha", "");
    if (*options & 2) add("Rendering of back side", "");
    return result;
}

}  // namespace renderer
