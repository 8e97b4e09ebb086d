/*
 * Answers questions about what an effect reads from public fields that a test fills in, and
 * creates neither instances nor samplers, so it serves code that prepares data for an effect but
 * not code that draws.
 */
#pragma once

#include "effects/effect.h"

// An effect that only says what it reads.
struct PlainEffect final : renderer::CEffectImpl {
    // The getters return spans of these vectors, so they must not be changed while someone still
    // uses such a span.
    std::vector<uint32_t> streams;
    // Opaque alone unless a test says otherwise.
    RenderKinds kinds = {.opaque = true, .blended = false};
    std::vector<renderer::LightInput> lightInputs;

    // The tests of buffers compare with this number, which has to differ from the 0 of an invalid
    // effect.
    uint64_t getID() const override { return 7; }
    std::string_view name() const override { return "Plain"; }
    renderer::IEffectBase* getInterface() override { return nullptr; }
    void initParameterValues(renderer::CEffectStatParameters&, CEffectImpl*, renderer::Textures&) const override {}
    std::unique_ptr<renderer::CEffectInstance> createInstance(renderer::CEffectParameters&,
                                                              renderer::CEffectRenderData&) override {
        return nullptr;
    }
    std::unique_ptr<renderer::CEffectSampler> createSampler(const renderer::CEffectParameters&) override {
        return nullptr;
    }
    std::span<const uint32_t> getOutputStreams() const override { return streams; }
    std::span<const uint32_t> getStreams() const override { return streams; }
    RenderKinds getRenderKinds() const override { return kinds; }
    std::span<const renderer::LightInput> getLightInputs() const override { return lightInputs; }
    std::span<const renderer::LightmapType> getLightInputKeys() const override { return {}; }
    uint32_t getProjectionUsage(uint32_t) const override { return 0; }
};
