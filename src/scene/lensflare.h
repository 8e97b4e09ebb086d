/*
 * Declares a lens flare in two layers: a config with the texture and coronas, and the flare that
 * adds place, intensity and a texture source. The config tells of a changed texture through a
 * virtual call, and the flare answers by replacing its source. Drawing works from shownTexture,
 * project, intensity and coronas.
 */
#pragma once

#include "effects/viewrenderinfo.h"
#include "norvane/lensflare.h"
#include "textures/texturebase.h"

#include <optional>
#include <vector>

namespace renderer {

class CScene;
class Textures;

class CLensFlareConfig : public ILensFlareConfig {
public:
    const std::vector<Corona>& coronas() const { return coronas_; }

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    uint64_t getTexture() override { return texture_; }
    void setTexture(uint64_t texture) override;
    uint32_t getCoronaCount() override { return static_cast<uint32_t>(coronas_.size()); }
    void getCorona(uint32_t index, Corona* corona) override;
    void addCorona(const Corona& corona) override { coronas_.push_back(corona); }
    void setCorona(uint32_t index, const Corona& corona) override;
    void removeCorona(uint32_t index) override;
    void clearCoronas() override { coronas_.clear(); }
    void write(IXmlWriterNode* node) override;
    bool read(IXmlReaderNode* node, IErrorSink* sink) override;

protected:
    // Called by setTexture and read once `texture_` holds the new id.
    virtual void textureChanged() = 0;

private:
    uint64_t texture_ = 0;
    std::vector<Corona> coronas_;
};

// The config is a private base: outsiders get it by getConfig or query, not by a cast.
class CLensFlare final : public ILensFlare, private CLensFlareConfig {
public:
    CLensFlare(Textures& textures, const CVector3& position, bool directional);

    // Null for a flare that is not drawn.
    ITextureSource* shownTexture() const { return intensity_ > faintest ? source_.get() : nullptr; }
    float intensity() const { return intensity_; }
    void advance(uint32_t nanoseconds);
    // From -1 to 1 across the view, with y up; nothing for a light behind the eye.
    std::optional<CVector2> project(const CMatrix4& viewProjection) const;

    // ILensFlare
    void* query(uint32_t wanted) override;
    void release() override;
    void getPosition(CVector3* position) override { *position = position_; }
    void setPosition(const CVector3& position) override { position_ = position; }
    bool isDirectional() override { return directional_; }
    void setDirectional(bool directional) override { directional_ = directional; }
    ILensFlareConfig* getConfig() override { return this; }
    float getIntensity() override { return intensity_; }
    void setIntensity(float intensity) override { intensity_ = intensity; }
    void validate(engine::IValidator* validator, IUsageCollector* usage) override;

    using CLensFlareConfig::coronas;

private:
    friend class CScene;
    // An intensity must exceed this to be drawn, so 0 and negative ones hide the flare.
    static constexpr float faintest = 0.000001f;

    void textureChanged() override;

    Textures& textures_;
    // For a directional flare, the direction in which its light travels.
    CVector3 position_;
    bool directional_;
    float intensity_ = 1;
    // Null while the texture id is 0.
    TextureSourcePtr source_;
    // Null outside a scene; release uses it to leave the scene.
    CScene* scene_ = nullptr;
};

// All those of a scene, over the finished picture.
void drawLensFlares(const CScene& scene, const CViewRenderInfo& view);

}  // namespace renderer
