#pragma once

#include "core/vertexbuffers.h"
#include "core/vertexdeclaration.h"
#include "effects/renderchunks.h"
#include "lighting/lightmaptype.h"
#include "norvane/effects.h"
#include "textures/texturebase.h"

#include <memory>
#include <span>
#include <vector>

class CChunkReader;
class CChunkWriter;

// What effects and geometries know of each other: the values of materials, how single objects change them, the lights
// that reach an object, and what a geometry gives to be drawn.

namespace renderer {

class CEffectImpl;
class Textures;

// Lights

// A light as shaders take it.
struct IEffectLightData {
    virtual CVector4 getPosition4() const = 0;  // a place with 1, or the way to the light with 0
    virtual CVector4 getColor4() const = 0;     // and 1 / range^2, 0 for a light without one

protected:
    ~IEffectLightData() = default;
};

// One that moves: each gets a pass of its own.
struct EffectPointLight {
    CVector3 position;
    ColorRGB color;
    float range = 0;
};

// The lights that reach an object. It is there only while the object is told of them.
struct CReceiverLightSet {
    struct Directional {
        const IEffectLightData* light;
        ColorRGB weight;
    };
    struct Point {
        const IEffectLightData* light;
        ColorRGB weight;
    };

    std::vector<Directional> directional;
    std::vector<Point> points;                           // the most important first
    std::vector<const EffectPointLight*> dynamicPoints;  // these live as long as their lights
    std::span<const uint32_t> activeChannels;            // of baked light
};

// Values of materials

struct CEffectStatParameters {
    std::vector<uint8_t> bools;
    std::vector<int32_t> longs;
    std::vector<float> floats;
    std::vector<CVector3> vectors;
    std::vector<TexturePtr> textures;
};

// The names by which values are found again, also after their effect was edited. None for null.
std::vector<std::string> keyNamesOf(IEffectParametersDesc* parameters);

// Of a skinned mesh: sets the matrices of the bones that a draw needs. A register that the shader does not use is
// `unusedRegister`.
struct IBones {
    static constexpr uint32_t unusedRegister = 0xFFFFFFFF;

    virtual void setBoneConstants(IDirect3DDevice9& device, uint32_t bonesRegister, uint32_t scaleRegister,
                                  class CEffectRenderData& instance) = 0;

protected:
    ~IBones() = default;
};

// The values of one material, sized by its effect. What stands below `equals` is the material's to give.
class CEffectParameters : public IEffectParameters, public CEffectStatParameters {
public:
    // How the positions of a mesh become those of the object.
    struct Transform {
        uint32_t provider = 0;  // 0 rigid, 1 skinned
        IBones* bones = nullptr;
    };
    struct Declaration {
        VDeclManager::Reference layout;
        uint32_t streamCount;  // further streams come behind these
    };

    void* query(uint32_t wanted) override { return wanted == IEffectParameters::id ? this : nullptr; }
    bool getBool(uint32_t index, bool* value) override;
    bool getLong(uint32_t index, int32_t* value) override;
    bool getFloat(uint32_t index, float* value) override;
    bool getVector(uint32_t index, CVector3* value) override;
    bool getTextureID(uint32_t index, uint64_t* texture) override;
    bool setBool(uint32_t index, bool value) override;
    bool setLong(uint32_t index, int32_t value) override;
    bool setFloat(uint32_t index, float value) override;
    bool setVector(uint32_t index, const CVector3& value) override;
    bool setTexture(uint32_t index, IImage* image) override;
    bool setTextureID(uint32_t index, uint64_t texture) override;

    // Same effect, same values. A texture that is not from the library equals none.
    bool equals(const CEffectParameters& other) const;

    // A block of values in a file, read into a material that has none yet. Those whose names the effect no longer has
    // are dropped; without an effect the bytes are kept, to be written again.
    void write(CChunkWriter& writer) const;
    void read(CChunkReader& reader);

    virtual Textures& getTextures() const = 0;
    virtual CEffectImpl* getEffect() const = 0;  // null for one that the library does not have
    virtual Transform getTransformProvider() = 0;
    virtual Declaration getVertexDeclaration() = 0;
    // What the planar view of an entry of the geometry's list shows; null without one. `use` is 1, 2 or 4.
    virtual IDirect3DBaseTexture9* getSceneRenderTexture(uint32_t entry, uint32_t use,
                                                         IMaterialRenderChunkView& chunk) = 0;

protected:
    virtual void onBoolChanged(uint32_t index) = 0;
    virtual void onLongChanged(uint32_t index) = 0;
    virtual void onFloatChanged(uint32_t index) = 0;
    virtual void onVectorChanged(uint32_t index) = 0;
    virtual void onTextureChanged(uint32_t index) = 0;

private:
    std::string unknownEffectBytes_;
};

// What an object of a geometry gives to the effect that draws one of its materials: its faces, its textures, its baked
// light; and the values that it does not share with other objects.
class CEffectRenderData {
public:
    // Where each value of the effect stands: in the material, or in this object.
    struct ParamRemap {
        std::vector<const uint8_t*> bools;
        std::vector<const int32_t*> longs;
        std::vector<const float*> floats;
        std::vector<const CVector3*> vectors;
        std::vector<const TextureSourcePtr*> textures;
    };
    struct LocalValues;

    // A page of baked light, with the coordinates that lead to it.
    struct LightmapPage {
        IDirect3DBaseTexture9* texture = nullptr;  // null without one
        CVertexBuffer* coordinates = nullptr;
    };

    CEffectRenderData();
    virtual ~CEffectRenderData();

    virtual std::string getName() const = 0;  // "crate::wood", for messages
    // Null where the material keeps no such faces.
    virtual IRenderChunkNormal* getNormalChunk() = 0;
    virtual IRenderChunkSorted* getSortedChunk() = 0;
    virtual const TextureSourcePtr* getTextureSlot(uint32_t parameter) = 0;
    virtual LightmapPage getLightmapPage(uint32_t channel, const LightInput& input) = 0;
    virtual CVertexBuffer* getVertexLighting(uint32_t channel, const LightInput& input) = 0;  // null without any
    // Coordinates for a light that lacks some of the pages: zeros.
    virtual IDirect3DVertexBuffer9* getDefaultLightmapCoords() = 0;
    // Draws the faces for a shadow map or for a shadow that falls on them, all with the device as it is. Only what lies
    // in the box matters.
    virtual void drawShadowFaces(IMaterialRenderChunkView* chunk, CViewRenderInfo& view, const CObb3D& box) = 0;

    // Null as long as the object has no values of its own. It leads into the material, whose values therefore stay
    // where they are: another effect begins without local values.
    const ParamRemap* getRemap() const { return remap_.get(); }

protected:
    void dropLocalValues();

private:
    friend class CLocalEffectParameters;

    std::unique_ptr<ParamRemap> remap_;
    std::unique_ptr<LocalValues> localValues_;
};

// The values that an object sets for itself.
class CLocalEffectParameters : public ILocalEffectParameters {
public:
    void* query(uint32_t wanted) override;
    bool getBool(uint32_t index, bool* value) override;
    bool getLong(uint32_t index, int32_t* value) override;
    bool getFloat(uint32_t index, float* value) override;
    bool getVector(uint32_t index, CVector3* value) override;
    bool getTextureID(uint32_t index, uint64_t* texture) override;
    bool setBool(uint32_t index, bool value) override;
    bool setLong(uint32_t index, int32_t value) override;
    bool setFloat(uint32_t index, float value) override;
    bool setVector(uint32_t index, const CVector3& value) override;
    bool setTexture(uint32_t index, IImage* image) override;
    bool setTextureID(uint32_t index, uint64_t texture) override;
    void resetBool(uint32_t index) override;
    void resetLong(uint32_t index) override;
    void resetFloat(uint32_t index) override;
    void resetVector(uint32_t index) override;
    void resetTexture(uint32_t index) override;

protected:
    virtual CEffectParameters& getSharedParameters() = 0;
    virtual CEffectRenderData& getRenderData() = 0;
    virtual void onLocalBoolChanged(uint32_t index) = 0;
    virtual void onLocalLongChanged(uint32_t index) = 0;
    virtual void onLocalFloatChanged(uint32_t index) = 0;
    virtual void onLocalVectorChanged(uint32_t index) = 0;
    virtual void onLocalTextureChanged(uint32_t index) = 0;

private:
    void ensureLocalValues();
    bool setTextureSource(uint32_t index, TextureSourcePtr source);
};

}  // namespace renderer
