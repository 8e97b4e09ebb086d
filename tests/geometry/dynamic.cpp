/*
 * Tests geometry whose vertices and faces the host writes itself, without rendering pictures. A
 * material starts with its content lost: locks are refused until the host calls clearContentsLost,
 * and a change of its layout or effect, or a lost device, brings that state back. Which effect a
 * material can draw with depends on the streams it has, and the box of the geometry on those
 * materials that have faces. Saving keeps the layout of the materials but not their vertices, so a
 * loaded geometry has to be written again.
 */
#include "geometry/geometrydynamic.h"

#include "damage.h"
#include "effects/effectlibrary.h"
#include "foundation/streams.h"
#include "foundation/values.h"
#include "host/reports.h"
#include "host/xmlwriter.h"
#include "scene/scene.h"
#include "testrooms.h"

using namespace renderer;

namespace {

// Its surface shows a texture by its second set of coordinates; to those who look at surfaces on the CPU it shows one
// by the first set.
constexpr uint64_t sign = 1000;
// Inputs name nodes by their place in the list, counted from 0. The last node reaches stream 1
// through nodes 3 and 1, and the one before it reaches stream 0 through nodes 2 and 0, so either
// set can be the one that is not there.
const std::string signEffect = R"(<Effects Revision="1"><Effect ID=")" + uint64ToBase36(sign) +
                               R"(" VersionID="1" Name="Sign"><Nodes Count="6">
<Node ID="14"><InternalAttributes><UVStream Value="0"/></InternalAttributes><Attributes/></Node>
<Node ID="14"><InternalAttributes><UVStream Value="1"/></InternalAttributes><Attributes/></Node>
<Node ID="1"><Attributes/><Inputs><Input Node="0" Output="0"/></Inputs></Node>
<Node ID="1"><Attributes/><Inputs><Input Node="1" Output="0"/></Inputs></Node>
<Node ID="250"><Attributes/><Inputs><Input Node="2" Output="0"/></Inputs></Node>
<Node ID="202"><Attributes/><Inputs><Input Node="3" Output="0"/></Inputs></Node>
</Nodes></Effect></Effects>)";

struct DynamicKit : TestRooms {
    DynamicKit()
        : TestRooms(Settings{.files = {{"effect/library.xml", signEffect}}}),
          scene(createScene()),
          object(static_cast<CGeometryDynamic*>(geometry.createGeometryDynamicEx())) {
        openCaches();
    }

    CMaterialDynamic& addMaterial(uint32_t vertexCount, uint32_t faceCount) {
        return static_cast<CMaterialDynamic&>(*object->getMaterials()->addMaterial(vertexCount, faceCount));
    }
    void setEffect(IMaterialDynamic& material, uint64_t effect) {
        material.setEffect(effects.library().getEffect(effect), nullptr);
    }

    ReleasePtr<CScene> scene;
    ReleasePtr<CGeometryDynamic> object;
};

}  // namespace

TEST(DynamicMaterial, GivesEffectsWhatTheyRead) {
    DynamicKit kit;
    CMaterialDynamic& material = kit.addMaterial(4, 2);
    EXPECT_EQ(material.effectID(), 1u);
    EXPECT_EQ(material.streamEffectID(), 0u) << "there is nothing yet that it reads";
    EXPECT_FALSE(kit.logger.contains("was not found")) << "nor has the host done anything wrong";

    // The count passed with this array says how many entries are read: two give sets 1 and 0,
    // while one, further down, gives set 1 alone.
    const uint8_t sets[] = {1, 0};
    material.setCoordinateSets(2, sets);
    kit.setEffect(material, sign);
    EXPECT_EQ(material.streamEffectID(), sign);
    CVertexDeclarationDesc layout;
    // Stream 0 has the positions and stream 1 the one set that the surface reads, under usage
    // index 0. The set that only the CPU reads gets no place in the declaration.
    layout.addElement(0, 0, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION, 0);
    layout.addElement(1, 0, D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD, 0);
    EXPECT_EQ(material.getVertexDeclaration().layout, kit.core.vertexDeclarations().getDeclaration(layout));
    EXPECT_EQ(material.getVertexDeclaration().streamCount, 2u);

    // Only the CPU reads the first set. The effect needs it all the same.
    material.setCoordinateSets(1, sets);
    EXPECT_EQ(material.streamEffectID(), 0u);
    EXPECT_EQ(material.getVertexDeclaration().streamCount, 1u);
    EXPECT_TRUE(kit.logger.contains("Geometry stream \"UV0\" was not found for the effect \"Sign\""));
}

TEST(DynamicMaterial, IsWrittenWhenItsContentIsLost) {
    DynamicKit kit;
    CMaterialDynamic& material = kit.addMaterial(4, 2);
    const auto isOpen = [&] {
        if (!material.lockPositions() || !material.lockIndices(2)) return false;
        material.unlockPositions();
        material.unlockIndices();
        return true;
    };
    EXPECT_TRUE(material.isContentsLost());
    EXPECT_FALSE(isOpen());
    material.clearContentsLost();
    EXPECT_TRUE(isOpen());
    EXPECT_FALSE(material.lockNormals());
    EXPECT_FALSE(material.lockCoordinates(0));
    EXPECT_FALSE(material.lockIndices(3)) << "more than there is room for";

    // The changes add up over the loop: after it the material has 8 vertices, normals and the sign
    // effect, and the checks below it build on that.
    const struct {
        const char* name;
        std::function<void()> change;
    } losses[] = {
        {"vertices", [&] { material.setVertexCount(8); }},
        {"normals", [&] { material.setNormals(true); }},
        {"effect", [&] { kit.setEffect(material, sign); }},
        {"device",
         [&] {
             devicehooks::loseDevice(kit.core.device());
             // Direct3D 9 reports a loss when a picture is presented, so this comes between losing
             // the device and restoring it.
             kit.core.primarySurface().present(nullptr, 0);
             EXPECT_TRUE(kit.core.tryRestoreDevice());
         }},
    };
    for (const auto& [name, change] : losses) {
        change();
        EXPECT_TRUE(material.isContentsLost()) << name;
        EXPECT_FALSE(isOpen()) << name;
        material.clearContentsLost();
        EXPECT_TRUE(isOpen()) << name;
    }
    EXPECT_TRUE(material.lockNormals());

    // What is the same, or cannot be, changes nothing.
    const uint8_t sets[] = {0, 1, 2, 1};
    material.setVertexCount(8);
    material.setNormals(true);
    // That is 65537 vertices, one more than 16-bit indices can address, and the sets in the next
    // line name 1 twice. Both calls are refused as a whole, so the old counts of 8 and 0 remain.
    material.setVertexCount(0x10001);
    material.setCoordinateSets(4, sets);
    EXPECT_FALSE(material.isContentsLost());
    EXPECT_EQ(material.getVertexCount(), 8u);
    EXPECT_EQ(material.getCoordinateSetCount(), 0u);
    // Three indices for each of 0x55555556 faces make 0x100000002, which would wrap to 2 in 32
    // bits. Such a material must be refused, not given a tiny buffer.
    EXPECT_EQ(kit.object->getMaterials()->addMaterial(4, 0x55555556), nullptr);
}

TEST(DynamicMaterial, TakesVideoMemoryWhenItIsFirstWritten) {
    DynamicKit kit;
    const auto countBuffers = [&] { return devicehooks::defaultPoolObjects(kit.core.device()); };
    const unsigned before = countBuffers();
    // 0x10000 vertices are as many as 16-bit indices can address, and 0x555555 faces need 16777215
    // indices. Neither these counts nor clearContentsLost make a buffer; the first lock makes
    // those for positions, normals and faces together.
    CMaterialDynamic& material = kit.addMaterial(0x10000, 0x555555);
    material.setNormals(true);
    material.clearContentsLost();
    EXPECT_EQ(countBuffers(), before);
    ASSERT_TRUE(material.lockNormals());
    material.unlockNormals();
    EXPECT_EQ(countBuffers(), before + 3) << "with those of positions and faces: a host may have several open";
}

TEST(DynamicGeometry, StandsWhereItsMaterialsAre) {
    DynamicKit kit;
    CMaterialDynamic& near = kit.addMaterial(3, 1);
    CMaterialDynamic& far = kit.addMaterial(3, 1);
    kit.scene->addGeometry(kit.object->getInterface(), IScene::normal);
    const auto boxAfterFrame = [&] {
        kit.object->updateEntity();
        kit.scene->updateFrame();
        return kit.object->entity() ? std::optional(kit.object->entity()->box()) : std::nullopt;
    };
    near.setBounds({{0, 0, 0}, {1, 1, 1}});
    far.setBounds({{9, 0, 0}, {1, 1, 1}});
    EXPECT_EQ(boxAfterFrame(), std::nullopt) << "there are no faces yet";

    near.clearContentsLost();
    // The number of faces locked is the number that counts from now on, so near has a face and its
    // bounds take part in the box.
    near.lockIndices(1);
    EXPECT_EQ(boxAfterFrame(), obbFromAabb({{0, 0, 0}, {1, 1, 1}}));
    far.clearContentsLost();
    far.lockIndices(1);
    // From -1 to 1 and from 8 to 10 along x make -1 to 10: a centre of 4.5 and a half extent of
    // 5.5.
    EXPECT_EQ(boxAfterFrame(), obbFromAabb({{4.5f, 0, 0}, {5.5f, 1, 1}}));

    // The scene looks for a new place only when there is one.
    kit.object->updateEntity();
    EXPECT_TRUE(kit.object->entity()->isPlaced());
    kit.object->setWorldMatrix({{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 5, 0}}});
    kit.object->updateEntity();
    EXPECT_FALSE(kit.object->entity()->isPlaced());
    EXPECT_EQ(boxAfterFrame(), obbFromAabb({{4.5f, 5, 0}, {5.5f, 1, 1}}));

    // Bounds of the host's own stay until a material has new ones.
    kit.object->setBounds({{0, 0, 0}, {20, 20, 20}});
    // Takes away the only face of far, which does not yet displace the host's bounds. Once near
    // has new bounds, the box is made from near alone.
    far.lockIndices(0);
    EXPECT_EQ(boxAfterFrame(), obbFromAabb({{0, 5, 0}, {20, 20, 20}}));
    near.setBounds({{0, 0, 0}, {2, 2, 2}});
    EXPECT_EQ(boxAfterFrame(), obbFromAabb({{0, 5, 0}, {2, 2, 2}}));
    kit.scene->removeGeometry(kit.object->getInterface());
    EXPECT_EQ(kit.object->entity(), nullptr);
}

TEST(DynamicGeometry, ComesBackWithoutItsVertices) {
    DynamicKit kit;
    CMaterialDynamic& material = kit.addMaterial(4, 2);
    const uint8_t sets[] = {1, 0};
    material.setName("stone");
    material.setNormals(true);
    material.setCoordinateSets(2, sets);
    kit.setEffect(material, sign);
    kit.object->setCast(true);
    kit.object->setFadeLength(7);

    CMemoryWriteStream file;
    host::XmlWriter description(u"Geometry");
    ASSERT_TRUE(kit.object->save(&file, description.root(), nullptr));
    CMemoryWriteStream alone;
    EXPECT_TRUE(kit.object->save(&alone, nullptr, nullptr)) << "hosts need not keep a description";
    EXPECT_EQ(alone.bytes, file.bytes);
    const std::string text = description.text();
    CXmlParser parser(text);

    // Only the bytes vary between calls; the description stays the intact one.
    const auto load = [&](const std::string& bytes) {
        CMemoryReadStream stream(bytes);
        return ReleasePtr<CGeometryDynamic>(
            static_cast<CGeometryDynamic*>(kit.geometry.loadGeometryDynamic(stream, parser.getRoot(), 5)));
    };
    const auto loaded = load(file.bytes);
    EXPECT_EQ(loaded->getId(), 5u);
    EXPECT_TRUE(loaded->getCast());
    EXPECT_EQ(loaded->getFadeLength(), 7);
    ASSERT_EQ(loaded->getMaterials()->getCount(), 1u);
    auto& stone = static_cast<CMaterialDynamic&>(*loaded->getMaterials()->getMaterial(0));
    EXPECT_EQ(stone.name(), "stone");
    EXPECT_EQ(stone.streamEffectID(), sign);
    EXPECT_TRUE(stone.hasNormals());
    // The counts come back but the content does not, so the host has to write it before anything
    // can be drawn.
    EXPECT_EQ(stone.getFaceCount(), 2u);
    EXPECT_TRUE(stone.isContentsLost());

    // A damaged file may either load or throw a std::exception. Anything else, such as a crash,
    // fails the test; what does load is released at once.
    forEachDamagedCopy(file.bytes, 300, [&](const std::string& damaged) {
        try {
            load(damaged);
        } catch (const std::exception&) {
            // A mistake that is noticed
        }
    });
}

TEST(DynamicGeometry, MayHaveNamesInLatin1AsOlderFilesHaveThem) {
    DynamicKit kit;
    kit.addMaterial(4, 2).setName("T*r");
    CMemoryWriteStream file;
    host::XmlWriter description(u"Geometry");
    ASSERT_TRUE(kit.object->save(&file, description.root(), nullptr));
    // 0xFC is u with a diaeresis in Latin-1 and not valid in UTF-8. It replaces a single byte, so
    // the length of the name and of the file stays the same.
    file.bytes[file.bytes.find("T*r") + 1] = '\xFC';
    const std::string text = description.text();
    CXmlParser parser(text);
    CMemoryReadStream stream(file.bytes);
    const ReleasePtr<IGeometryDynamic> loaded(kit.geometry.loadGeometryDynamic(stream, parser.getRoot(), 0));
    host::Validator validator(u"level|");
    host::UsageCollector usage;
    loaded->validate(&validator, &usage);
    EXPECT_EQ(validator.reports.at(0).location, u"Material: T\u00FCr|Effect");
}

TEST(DynamicGeometry, TellsWhatIsWrongWithItsMaterials) {
    DynamicKit kit;
    kit.addMaterial(4, 2).setName("stone");
    host::Validator validator(u"level|");
    host::UsageCollector usage;
    kit.object->validate(&validator, &usage);
    // Nothing was set but the name: the effect that a new material starts with lacks its streams,
    // and its texture is not valid either.
    ASSERT_EQ(validator.reports.size(), 2u);
    EXPECT_EQ(validator.reports[0].location, u"Material: stone|Effect");
    EXPECT_EQ(validator.reports[0].message, u"Effect has missing streams");
    EXPECT_EQ(validator.reports[1].message, u"Invalid assigned texture");
}
