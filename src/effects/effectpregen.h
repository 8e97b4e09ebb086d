/*
 * Keeps the choice of shaders to make ahead of use, and shows it to hosts through an interface.
 * The struct tells an unset option from one set to its default, and only set ones are written to
 * the file. The class holds a copy of the struct, fills in defaults when asked for a value, and
 * reports changes to its owner, who then fetches the new state with options().
 */
#pragma once

#include "foundation/xmldocument.h"
#include "norvane/effects.h"

#include <functional>
#include <optional>

namespace renderer {

// Which shaders of an effect are made ahead of use. What is not set has its default.
struct PregenOptions {
    // Attributes of the element "Effect". Reading throws EffectError for what is no value.
    void read(const xml::CXmlNodeElement& effect);
    // Adds attributes for set options only, and doesn't remove any that the element already has.
    void write(xml::CXmlNodeElement& effect) const;

    bool isEnabled = true;
    std::optional<bool> fog;
    std::optional<uint32_t> dirLights, pointLights, lightmaps;
    std::optional<bool> perTexel, perVertex;
};

// The options as hosts see them.
class CEffectPregen final : public IEffectPregen {
public:
    // Tells `changed` of each change.
    CEffectPregen(const PregenOptions& options, std::function<void()> changed)
        : options_(options), changed_(std::move(changed)) {}

    const PregenOptions& options() const { return options_; }

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    bool isEnabled() override { return options_.isEnabled; }
    void setEnabled(bool value) override { set(options_.isEnabled, value); }
    // The getters give the default for an unset option; hasFog and its like tell the two cases
    // apart.
    bool getFog() override { return options_.fog.value_or(true); }
    void setFog(bool value) override { set(options_.fog, value); }
    void resetFog() override { reset(options_.fog); }
    bool hasFog() override { return options_.fog.has_value(); }
    uint32_t getDirLights() override { return options_.dirLights.value_or(1); }
    void setDirLights(uint32_t value) override { set(options_.dirLights, value); }
    void resetDirLights() override { reset(options_.dirLights); }
    bool hasDirLights() override { return options_.dirLights.has_value(); }
    uint32_t getPointLights() override { return options_.pointLights.value_or(4); }
    void setPointLights(uint32_t value) override { set(options_.pointLights, value); }
    void resetPointLights() override { reset(options_.pointLights); }
    bool hasPointLights() override { return options_.pointLights.has_value(); }
    uint32_t getLightmaps() override { return options_.lightmaps.value_or(4); }
    void setLightmaps(uint32_t value) override { set(options_.lightmaps, value); }
    void resetLightmaps() override { reset(options_.lightmaps); }
    bool hasLightmaps() override { return options_.lightmaps.has_value(); }
    bool getPerTexel() override { return options_.perTexel.value_or(true); }
    void setPerTexel(bool value) override { set(options_.perTexel, value); }
    void resetPerTexel() override { reset(options_.perTexel); }
    bool hasPerTexel() override { return options_.perTexel.has_value(); }
    bool getPerVertex() override { return options_.perVertex.value_or(true); }
    void setPerVertex(bool value) override { set(options_.perVertex, value); }
    void resetPerVertex() override { reset(options_.perVertex); }
    bool hasPerVertex() override { return options_.perVertex.has_value(); }

private:
    // Setting an unset option to its default is a change too: after setFog(true) getFog gives what
    // it gave before, but hasFog turns true and the option will be written.
    template <typename Option, typename T>
    void set(Option& option, T value) {
        if (option == value) return;
        option = value;
        // Called after the value is stored, so that the callback finds it in options(). The
        // function must not be empty, or this call throws.
        changed_();
    }
    template <typename T>
    void reset(std::optional<T>& option) {
        if (!option) return;
        option.reset();
        changed_();
    }

    PregenOptions options_;
    std::function<void()> changed_;
};

}  // namespace renderer
