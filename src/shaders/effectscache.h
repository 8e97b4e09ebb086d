#pragma once

#include "core/defaultstates.h"
#include "core/rendererdevice.h"
#include "norvane/shaders.h"
#include "shaders/cachefiles.h"
#include "shaders/recentlyused.h"

#include <deque>
#include <unordered_map>

namespace renderer {

// One pass of an effect, as it is generated and kept.
struct EffectRecord {
    // Joined to a cull mode, this changes nothing of the drawing itself, but which side is culled afterwards: that of
    // mirrored views.
    static constexpr DWORD mirrored = 0x80000000;

    struct RenderState {
        D3DRENDERSTATETYPE state;
        DWORD value;
    };
    struct SamplerState {
        uint8_t sampler;
        D3DSAMPLERSTATETYPE state;
        DWORD value;  // of a filter: a filter set of the device, 0 to 2, 3 for linear, or 4 for none
    };

    uint8_t blendKind = noBlendKind;  // the base state that its states change, as in defaultStateFor
    uint8_t vertexLevel = 0;          // the databases of its shaders
    uint8_t pixelLevel = 0;
    uint32_t vertexShader = 0;
    uint32_t pixelShader = 0;
    std::vector<RenderState> renderStates;
    std::vector<SamplerState> samplerStates;
    std::string program;  // tells how textures and constants are set
};

// The device states that a pass draws with. Render queues group by them what they draw.
class EffectStates final : public IDiscardable {
public:
    // The record must outlive it.
    EffectStates(RendererDevice& device, const EffectRecord& record);

    // Nothing happens while the device is lost.
    void apply() const;
    void unset() const;

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void discard() override;
    void restore() override;

private:
    RendererDevice& device_;
    const EffectRecord& record_;
    ComPtr<IDirect3DStateBlock9> apply_;
    ComPtr<IDirect3DStateBlock9> unset_;
    DiscardableRegistration registration_;
};

// A pass that can be drawn.
struct DBEffectData {
    DBEffectData(RendererDevice& device, EffectRecord record)
        : record(std::move(record)), states(device, this->record) {}

    const EffectRecord record;
    const EffectStates states;
};

// The states of a pass for one scope, also when an exception ends it. None for null.
class ScopedEffectStates {
public:
    explicit ScopedEffectStates(const DBEffectData* effect) : effect_(effect) {
        if (effect_) effect_->states.apply();
    }
    ~ScopedEffectStates() {
        if (effect_) effect_->states.unset();
    }
    ScopedEffectStates(const ScopedEffectStates&) = delete;
    ScopedEffectStates& operator=(const ScopedEffectStates&) = delete;

private:
    const DBEffectData* effect_;
};

// The generated passes of all effects at one effects profile, by their keys. Those that cannot be stored last as long
// as the object.
class CDBEffects {
public:
    // The name is the profile's short one.
    CDBEffects(RendererDevice& device, IVfs& vfs, const char* profile);

    // Null for a pass that is to be generated.
    std::shared_ptr<const DBEffectData> find(std::string_view key);
    void add(std::string_view key, const EffectRecord& record);

    std::unique_ptr<IDBEffectEnum> enumerate();

private:
    struct Entry {
        std::string key;
        uint32_t offset;
        uint32_t size;
        std::string unstored = {};  // the value, when it is not in the file
    };
    class CEnumerator;
    class CEnumEntry;

    bool readNewRecords();
    Entry& insert(std::string key, uint32_t offset, uint32_t size);
    std::shared_ptr<const DBEffectData> read(const Entry& entry);

    RendererDevice& device_;
    std::unique_ptr<CacheFiles> files_;
    bool stores_ = false;
    std::deque<Entry> entries_;
    std::unordered_map<std::string_view, Entry*> index_;
    RecentlyUsed<const Entry*, std::shared_ptr<const DBEffectData>> loaded_{200};
};

}  // namespace renderer
