/*
 * Reads and writes the choice of shaders to make ahead of use as attributes of an effect element,
 * with one list of names serving both directions.
 */
#include "effects/effectpregen.h"

#include "effects/effectgraph.h"
#include "foundation/text.h"
#include "foundation/values.h"

namespace renderer {

namespace {

// A missing attribute leaves the option as it was, so unnamed options stay unset only in a fresh
// object.
template <typename T>
void readOption(const xml::CXmlNodeElement& effect, const char* name, std::optional<T>& option) {
    const WText* text = effect.findNamedEntry(latin1ToWide(name));
    if (!text) return;
    if (!parseLenient(std::u16string_view(*text), option.emplace()))
        throw EffectError("invalid " + std::string(name) + " attribute");
}

// In the order of the file.
void forEachOption(auto& options, const auto& visit) {
    visit("PGFog", options.fog);
    visit("PGDirLights", options.dirLights);
    visit("PGPointLights", options.pointLights);
    visit("PGLightmaps", options.lightmaps);
    visit("PGPerTexel", options.perTexel);
    visit("PGPerVertex", options.perVertex);
}

}  // namespace

void PregenOptions::read(const xml::CXmlNodeElement& effect) {
    std::optional<bool> enabled;
    readOption(effect, "PGEnabled", enabled);
    isEnabled = enabled.value_or(true);
    forEachOption(*this, [&](const char* name, auto& option) { readOption(effect, name, option); });
}

void PregenOptions::write(xml::CXmlNodeElement& effect) const {
    // Only the off state is written, since a missing attribute reads as on.
    if (!isEnabled) effect.addAttribute(u"PGEnabled", u"0");
    forEachOption(*this, [&](const char* name, const auto& option) {
        // Flags go through the same cast as counts and become 1 or 0.
        if (option) effect.addAttribute(latin1ToWide(name), toWideText(static_cast<uint32_t>(*option)));
    });
}

}  // namespace renderer
