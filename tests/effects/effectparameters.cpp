/*
 * Checks how the typed values of an effect are set, read, saved, loaded, compared and overridden
 * for one object. An Effect supplies the names and the starting values, a Material holds one array
 * of values per type, and an Object lays its own values over those of its Material. Both holders
 * record the notices they are sent, so a test can tell a reported change from a silent one. Saving
 * and loading go through chunks in memory. The holders keep plain references, so what they refer
 * to must outlive them.
 */
#include "effects/effectparameters.h"

#include "damage.h"
#include "effects/effect.h"
#include "foundation/chunks.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "testrooms.h"

using namespace renderer;

namespace {

using Names = std::vector<std::string>;

// Parameters of one type.
struct Parameters final : IEffectParametersDesc {
    explicit Parameters(Names names) : names(std::move(names)) {}

    void* query(uint32_t) override { return nullptr; }
    uint32_t getCount() override { return static_cast<uint32_t>(names.size()); }
    void getDisplayName(uint32_t, ISafeString*) override {}
    void getKeyName(uint32_t index, ISafeString* name) override { name->assign(names[index].c_str()); }

    Names names;
};

// An effect that has parameters and nothing else. Numbers start as 7.
struct Effect final : CEffectImpl, IEffectBase {
    // The order of the five lists is fixed: the getters below and initParameterValues reach the
    // types by position, from truths at 0 to textures at 4.
    Effect(Names truths, Names wholes, Names numbers, Names vectors, Names textures)
        : types{Parameters(truths), Parameters(wholes), Parameters(numbers), Parameters(vectors),
                Parameters(textures)} {}

    uint64_t getID() const override { return 1; }
    std::string_view name() const override { return "Effect"; }
    IEffectBase* getInterface() override { return this; }
    // Sizes the arrays by the number of names. The 7 differs from the values that the tests set,
    // so after loading it shows that a number was not found in the file. Texture slots start
    // empty.
    void initParameterValues(CEffectStatParameters& values, CEffectImpl*, Textures&) const override {
        values.bools.assign(types[0].names.size(), false);
        values.longs.assign(types[1].names.size(), 7);
        values.floats.assign(types[2].names.size(), 7);
        values.vectors.assign(types[3].names.size(), {7, 7, 7});
        values.textures.assign(types[4].names.size(), {});
    }
    std::unique_ptr<CEffectInstance> createInstance(CEffectParameters&, CEffectRenderData&) override { return {}; }
    std::unique_ptr<CEffectSampler> createSampler(const CEffectParameters&) override { return {}; }
    std::span<const uint32_t> getOutputStreams() const override { return {}; }
    std::span<const uint32_t> getStreams() const override { return {}; }
    RenderKinds getRenderKinds() const override { return {}; }
    std::span<const LightInput> getLightInputs() const override { return {}; }
    std::span<const LightmapType> getLightInputKeys() const override { return {}; }
    uint32_t getProjectionUsage(uint32_t) const override { return 0; }

    void* query(uint32_t) override { return nullptr; }
    IEffectLibrary* getLibrary() override { return nullptr; }
    uint64_t getID() override { return 1; }
    uint64_t getVersionID() override { return 1; }
    void getName(ISafeString*) override {}
    void getDescription(ISafeStringW*) override {}
    IEffectParametersDesc* getBoolParameters() override { return &types[0]; }
    IEffectParametersDesc* getLongParameters() override { return &types[1]; }
    IEffectParametersDesc* getFloatParameters() override { return &types[2]; }
    IEffectParametersDesc* getVectorParameters() override { return &types[3]; }
    IEffectParametersDesc* getTextureParameters() override { return &types[4]; }
    IEffectIntParamInfo* getIntParamInfo(uint32_t) override { return nullptr; }
    IEffectVectorParamInfo* getVectorParamInfo(uint32_t) override { return nullptr; }
    IEffectBuilder* edit() override { return nullptr; }
    bool pregenerate() override { return false; }
    bool isBlended() override { return false; }

    std::array<Parameters, 5> types;
};

struct Material final : CEffectParameters {
    Material(Textures& rooms, Effect* effect) : rooms(rooms), effect(effect) {
        if (effect) effect->initParameterValues(*this, nullptr, rooms);
    }

    Textures& getTextures() const override { return rooms; }
    CEffectImpl* getEffect() const override { return effect; }
    Transform getTransformProvider() override { return {}; }
    Declaration getVertexDeclaration() override { return {}; }
    IDirect3DBaseTexture9* getSceneRenderTexture(uint32_t, uint32_t, IMaterialRenderChunkView&) override { return {}; }
    // The letter of the type and the index are appended, so notices keeps the order of the changes
    // as well: setBool(1, true) followed by setLong(0, 3) gives "b1l0".
    void onBoolChanged(uint32_t index) override { notices += "b" + std::to_string(index); }
    void onLongChanged(uint32_t index) override { notices += "l" + std::to_string(index); }
    void onFloatChanged(uint32_t index) override { notices += "f" + std::to_string(index); }
    void onVectorChanged(uint32_t index) override { notices += "v" + std::to_string(index); }
    void onTextureChanged(uint32_t index) override { notices += "t" + std::to_string(index); }

    Textures& rooms;
    Effect* effect;
    std::string notices;
};

// An object of a geometry, with its own values.
struct Object final : CEffectRenderData, CLocalEffectParameters {
    // Makes one source per texture slot, null for an empty one, so that an index into sources
    // equals the texture's number. Textures that the material gets later are not picked up here.
    explicit Object(Material& material) : material(material) {
        for (const TexturePtr& texture : material.textures)
            sources.push_back(texture ? texture->createInstance() : nullptr);
    }

    std::string getName() const override { return "object"; }
    IRenderChunkNormal* getNormalChunk() override { return nullptr; }
    IRenderChunkSorted* getSortedChunk() override { return nullptr; }
    const TextureSourcePtr* getTextureSlot(uint32_t parameter) override { return &sources[parameter]; }
    LightmapPage getLightmapPage(uint32_t, const LightInput&) override { return {}; }
    CVertexBuffer* getVertexLighting(uint32_t, const LightInput&) override { return nullptr; }
    IDirect3DVertexBuffer9* getDefaultLightmapCoords() override { return nullptr; }
    void drawShadowFaces(IMaterialRenderChunkView*, CViewRenderInfo&, const CObb3D&) override {}

    CEffectParameters& getSharedParameters() override { return material; }
    CEffectRenderData& getRenderData() override { return *this; }
    void onLocalBoolChanged(uint32_t) override { ++notices; }
    void onLocalLongChanged(uint32_t) override { ++notices; }
    void onLocalFloatChanged(uint32_t) override { ++notices; }
    void onLocalVectorChanged(uint32_t) override { ++notices; }
    void onLocalTextureChanged(uint32_t) override { ++notices; }

    Material& material;
    std::vector<TextureSourcePtr> sources;
    int notices = 0;
};

class EffectParameters : public testing::Test {
protected:
    // IDs in the file are hexadecimal, hence "A" is 10 and "B" is 11.
    static constexpr uint64_t brick = 10, wood = 11;  // "A" and "B" in the library's file

    static std::string save(const Material& material) {
        CMemoryWriteStream stream;
        CChunkWriter writer(stream);
        material.write(writer);
        return stream.bytes;
    }
    static void load(Material& material, std::string_view bytes) {
        CMemoryReadStream stream(bytes);
        CChunkReader reader(stream);
        material.read(reader);
    }

    TestRooms rooms{{.files = {{"tex/library.xml",
                                "<Textures><Texture ID='A' Filename='brick'/>"
                                "<Texture ID='B' Filename='wood'/></Textures>"}}}};
    Effect effect{{"shiny", "wet"}, {"count"}, {"power", "scale"}, {"color"}, {"base", "bump"}};
    Material material{rooms.textures, &effect};
};

}  // namespace

// A setter returns true when the number exists, even if the value stays the same. Equal truths,
// numbers and vectors bring no second notice, while setting brick twice brings two t0.
TEST_F(EffectParameters, TellOfEachChange) {
    EXPECT_TRUE(material.setBool(1, true) && material.setLong(0, 3) && material.setFloat(1, 2.5f) &&
                material.setVector(0, {1, 2, 3}) && material.setTextureID(0, brick) && material.setTextureID(0, brick));
    EXPECT_EQ(material.notices, "b1l0f1v0t0t0") << "a texture may have changed itself";
    EXPECT_TRUE(material.setBool(1, true) && material.setLong(0, 3) && material.setFloat(1, 2.5f) &&
                material.setVector(0, {1, 2, 3}));
    EXPECT_EQ(material.notices, "b1l0f1v0t0t0");

    uint64_t texture = 0;
    EXPECT_TRUE(material.getTextureID(0, &texture));
    EXPECT_EQ(texture, brick);
    const ReleasePtr<IImage> image(rooms.textures.createImage(wood));
    EXPECT_TRUE(material.setTexture(1, image.get()) && material.getTextureID(1, &texture));
    EXPECT_EQ(texture, wood);
    EXPECT_FALSE(material.setTexture(1, nullptr));
    EXPECT_TRUE(material.textures[1]);
}

TEST_F(EffectParameters, RefuseNumbersThatTheEffectDoesNotHave) {
    bool truth;
    int32_t whole;
    float number = 5;
    CVector3 vector;
    uint64_t texture;
    Object object(material);
    // With a value of its own the object has something to look in. Otherwise its getters would
    // fail for that reason alone, whatever the number.
    object.CLocalEffectParameters::setFloat(0, 1);
    for (IEffectParameters* values :
         {static_cast<IEffectParameters*>(&material), static_cast<IEffectParameters*>(&object)}) {
        // These are the first numbers past the end, for example 2 where the effect has the truths
        // 0 and 1. The 5 in number shows further down that a failed get leaves its result
        // untouched.
        EXPECT_FALSE(values->getBool(2, &truth) || values->getLong(1, &whole) || values->getFloat(2, &number) ||
                     values->getVector(1, &vector) || values->getTextureID(2, &texture));
        EXPECT_FALSE(values->setBool(2, true) || values->setLong(1, 1) || values->setFloat(2, 1) ||
                     values->setVector(1, {}) || values->setTextureID(2, brick));
    }
    EXPECT_EQ(number, 5);
    EXPECT_EQ(material.notices, "");
}

TEST_F(EffectParameters, AreFoundAgainByTheirNames) {
    material.setBool(1, true);
    material.setLong(0, -3);
    material.setFloat(0, 0.5f);
    material.setFloat(1, 2.5f);
    material.setVector(0, {1, 2, 3});
    material.setTextureID(1, wood);
    // The extra text stands for what follows in a larger file. Reading has to stop at the end of
    // the material's own chunk.
    const std::string saved = save(material) + "next";

    // Some names have moved, some are gone and some are new. "scale" was number 1 and is now 0, so
    // its 2.5 goes from floats[1] to floats[0]. "new" and "tint" have nothing in the file and keep
    // their 7.
    Effect changed{{"wet"}, {"count", "new"}, {"scale", "power"}, {"tint"}, {"bump", "detail"}};
    Material loaded(rooms.textures, &changed);
    load(loaded, saved);
    EXPECT_EQ(loaded.bools, (std::vector<uint8_t>{true}));
    EXPECT_EQ(loaded.longs, (std::vector<int32_t>{-3, 7}));
    EXPECT_EQ(loaded.floats, (std::vector<float>{2.5f, 0.5f}));
    EXPECT_EQ(loaded.vectors, (std::vector<CVector3>{{7, 7, 7}}));
    ASSERT_TRUE(loaded.textures[0] && loaded.textures[1]);
    EXPECT_EQ(loaded.textures[0]->getLibraryID(), wood);
    // "detail" is not in the file, yet loading fills its slot: it holds a texture with the library
    // ID 0.
    EXPECT_EQ(loaded.textures[1]->getLibraryID(), 0u);
}

// Without an effect there are no names to match, so the material has to keep what it read and
// write it again byte for byte. Later an effect finds its values there, here 0.5 for "power".
TEST_F(EffectParameters, OutliveTheAbsenceOfTheirEffect) {
    material.setFloat(0, 0.5f);
    const std::string saved = save(material);
    Material withoutEffect(rooms.textures, nullptr), back(rooms.textures, &effect);
    load(withoutEffect, saved);
    EXPECT_EQ(save(withoutEffect), saved);
    load(back, save(withoutEffect));
    EXPECT_EQ(back.floats, material.floats);
}

// A damaged file may load with odd values or end in read_error. Another exception is not caught
// and fails the test.
TEST_F(EffectParameters, SurviveDamagedFiles) {
    forEachDamagedCopy(save(material), 500, [&](const std::string& bytes) {
        Material loaded(rooms.textures, &effect);
        try {
            load(loaded, bytes);
        } catch (const read_error&) {
        }
    });
    std::string longName = save(material);
    // Six bytes of 0xFF replace one, and the length of the first name becomes larger than what is
    // left to read. Loading has to notice this and throw.
    longName.replace(12, 1, "\xFF\xFF\xFF\xFF\xFF\xFF");  // behind the chunk's head and the count
    Material loaded(rooms.textures, &effect);
    EXPECT_THROW(load(loaded, longName), read_error);
}

TEST_F(EffectParameters, AreEqualWithTheSameTexturesOfTheLibrary) {
    Material other(rooms.textures, &effect);
    for (Material* each : {&material, &other}) each->setTextureID(0, brick), each->setTextureID(1, wood);
    EXPECT_TRUE(material.equals(other));
    other.setFloat(1, 3);
    EXPECT_FALSE(material.equals(other));
    // The numbers are made equal again, so that the textures alone decide the next comparison. ID
    // 0 does not name a texture of the library, and two textures with it do not count as the same.
    material.setFloat(1, 3);
    for (Material* each : {&material, &other}) each->setTextureID(1, 0);
    EXPECT_FALSE(material.equals(other));
    EXPECT_FALSE(Material(rooms.textures, nullptr).equals(Material(rooms.textures, nullptr)));
}

TEST_F(EffectParameters, OfAnObjectAreTheMaterialsUntilTheyAreSet) {
    material.setTextureID(0, brick);
    material.setTextureID(1, brick);
    Object object(material);
    CLocalEffectParameters& local = object;
    float number = 0;
    EXPECT_FALSE(local.getFloat(0, &number)) << "nothing was ever set here";

    // Unlike in a material, an equal value is reported again: two floats, a truth and a texture
    // make 4 notices.
    EXPECT_TRUE(local.setFloat(1, 2) && local.setFloat(1, 2) && local.setBool(0, true) && local.setTextureID(1, wood));
    EXPECT_EQ(object.notices, 4);
    material.setFloat(0, 9);
    material.setFloat(1, 9);
    const CEffectRenderData::ParamRemap& remap = *object.getRemap();
    // The remap points to the material's value where the object has none, so the material's 9
    // shows through at 0, while 1 keeps the object's 2.
    EXPECT_EQ(std::pair(*remap.floats[0], *remap.floats[1]), std::pair(9.0f, 2.0f));
    EXPECT_TRUE(*remap.bools[0] && !*remap.bools[1] && !material.bools[0]);
    EXPECT_EQ((*remap.textures[0])->getTextureObject()->getLibraryID(), brick);
    EXPECT_EQ((*remap.textures[1])->getTextureObject()->getLibraryID(), wood);

    local.resetFloat(1);
    local.resetTexture(1);
    // There is no truth 5, so this reset is passed over and the count goes from 4 to 6, not to 7.
    local.resetBool(5);
    EXPECT_EQ(object.notices, 6) << "a reset is a change, too";
    uint64_t texture = 0;
    EXPECT_TRUE(local.getFloat(1, &number) && local.getTextureID(1, &texture));
    EXPECT_EQ(std::pair(number, texture), std::pair(9.0f, brick));
}
