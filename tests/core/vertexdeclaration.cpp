/*
 * Checks how vertex layouts are described and turned into device declarations. A description
 * collects elements, and the manager gives out one shared declaration for equal descriptions,
 * keeps unused ones for a while, and extends a given one by streams of texture coordinates and
 * colors. The tests count creations in the calls that the device records, and let one creation
 * fail to have the manager entered a second time.
 */
#include "core/vertexdeclaration.h"

#include "testdevice.h"

#include <gtest/gtest.h>
#include <stdexcept>

using namespace renderer;

TEST(VertexLayout, IsTheSameInWhateverOrderItIsPutTogether) {
    TestDevice device;
    VDeclManager manager(device);
    CVertexDeclarationDesc a, b;
    a.addElement(1, 0, D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD, 3);
    a.addElement(0, 12, D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_NORMAL, 0);
    a.addElement(0, 0, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION, 0);
    b.addElement(0, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION, 0);
    b.addElement(12, D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_NORMAL, 0);
    b.addElement(1, 0, D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD, 3);
    EXPECT_EQ(a.streamCount(), 2u);
    // Just one set is used, but its index is 3, so the count is 3 + 1.
    EXPECT_EQ(a.texCoordCount(), 4u);
    EXPECT_EQ(a.elements()[1].Offset, 12);
    EXPECT_EQ(manager.getDeclaration(a), manager.getDeclaration(b));
}

TEST(VertexLayout, IsVoidWithMoreElementsThanFit) {
    TestDevice device;
    VDeclManager manager(device);
    CVertexDeclarationDesc desc;
    for (uint8_t i = 0; i < 16; ++i) desc.addElement(i * 4, D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_TEXCOORD, i);
    EXPECT_NE(manager.getDeclaration(desc).get(), nullptr);
    // The elements so far fill all 16 places; one more makes the description void, and the manager
    // answers with null.
    desc.addElement(64, D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR, 0);
    EXPECT_EQ(manager.getDeclaration(desc).get(), nullptr);
}

TEST(VertexDeclarations, StayForAWhileWhenNobodyUsesThem) {
    TestDevice device;
    VDeclManager manager(device);
    const auto layout = [](uint16_t offset) {
        CVertexDeclarationDesc desc;
        desc.addElement(offset, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION, 0);
        return desc;
    };
    const auto creations = [&] {
        size_t count = 0;
        for (const std::string& call : device.takeCalls()) count += call.starts_with("CreateVertexDeclaration");
        return count;
    };
    for (uint16_t i = 0; i < 128; ++i) manager.getDeclaration(layout(i * 4));
    // Counting also empties the record, so this call drops the first 128 creations.
    creations();
    manager.getDeclaration(layout(0));  // used again, so the second is now the oldest
    EXPECT_EQ(creations(), 0u);
    // Nobody holds any of these declarations. The 129th goes over the 128 that are kept, so
    // layout(4), now the longest unused, is dropped, while layout(0) was just asked for and stays.
    manager.getDeclaration(layout(512));
    manager.getDeclaration(layout(0));
    EXPECT_EQ(creations(), 1u);
    manager.getDeclaration(layout(4));
    EXPECT_EQ(creations(), 1u) << "the oldest was dropped";
    manager.logStatistics();
    EXPECT_TRUE(device.logged().contains("VDeclManager: Peak created: 129"));
}

TEST(VertexDeclarations, AreExtendedByStreamsWhileThereIsRoom) {
    TestDevice device;
    VDeclManager manager(device);
    CVertexDeclarationDesc desc;
    desc.addElement(0, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION, 0);
    desc.addElement(12, D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD, 1);
    const VDeclManager::Reference base = manager.getDeclaration(desc);
    const VDeclManager::Reference extended = manager.getExtendedDeclaration(base, 1, 1);
    ASSERT_NE(extended.get(), nullptr);
    EXPECT_EQ(manager.getExtendedDeclaration(base, 1, 1), extended);

    D3DVERTEXELEMENT9 elements[MAXD3DDECLLENGTH];
    UINT count = 0;
    extended.get()->GetDeclaration(elements, &count);
    ASSERT_EQ(count, 5u) << "with the end";
    // The base uses set 1, so new sets begin at 2. The texture coordinates go to stream 1, and the
    // color goes to stream 2 with the next index, 3.
    EXPECT_EQ(std::tuple(elements[2].Stream, elements[2].Type, elements[2].UsageIndex),
              std::tuple(1, D3DDECLTYPE_FLOAT2, 2));
    EXPECT_EQ(std::tuple(elements[3].Stream, elements[3].Type, elements[3].UsageIndex),
              std::tuple(2, D3DDECLTYPE_D3DCOLOR, 3));

    EXPECT_FALSE(manager.getExtendedDeclaration(base, 7, 0)) << "two of eight sets are taken";
    // A plain 32-bit sum of the two counts would wrap around to 1 and seem to fit.
    EXPECT_FALSE(manager.getExtendedDeclaration(base, 0xFFFFFFFF, 2));
    // These colors take no texture coordinate sets, so here the elements are the limit: 14 and 2
    // fit, 14 and 3 do not.
    for (uint8_t i = 0; i < 12; ++i) desc.addElement(20 + i * 4, D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR, i);
    EXPECT_TRUE(manager.getExtendedDeclaration(manager.getDeclaration(desc), 2, 0).get());
    EXPECT_FALSE(manager.getExtendedDeclaration(manager.getDeclaration(desc), 3, 0)) << "14 of 16 elements are taken";
}

// Code that looks for video memory has all objects built again, and they ask for declarations too.
TEST(VertexDeclarations, AreSharedWithWhoAsksInTheMiddleOfTheirCreation) {
    struct Geometry final : IDiscardable {
        Geometry(RendererDevice& device, VDeclManager& manager, const VDeclManager::Reference& base)
            : manager(manager), base(base), registration(device, this) {}
        void* query(uint32_t) override { return nullptr; }
        void discard() override {}
        void restore() override {
            for (uint32_t count = 1; count <= 4; ++count)
                extended.push_back(manager.getExtendedDeclaration(base, count, 0));
        }

        VDeclManager& manager;
        VDeclManager::Reference base;
        std::vector<VDeclManager::Reference> extended;
        // Declared last and so destroyed first, while the members that restore() uses still exist.
        DiscardableRegistration registration;
    };
    TestDevice device;
    VDeclManager manager(device);
    CVertexDeclarationDesc desc;
    desc.addElement(0, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION, 0);
    const VDeclManager::Reference base = manager.getDeclaration(desc);
    const Geometry geometry(device, manager, base);

    devicehooks::failCreations(devicehooks::Kind::any, 1);
    // Inside this call the failed creation leads to restore(), which asks for four declarations,
    // the one wanted here among them. The outer call has to notice that it exists by now and hand
    // it out, instead of adding a second.
    const VDeclManager::Reference extended = manager.getExtendedDeclaration(base, 1, 0);
    ASSERT_EQ(geometry.extended.size(), 4u);
    EXPECT_EQ(extended, geometry.extended[0]);
    EXPECT_EQ(manager.getExtendedDeclaration(base, 1, 0), extended);
}

TEST(Semantics, AreReadAndWrittenByName) {
    EXPECT_EQ(semanticName(D3DDECLUSAGE_TEXCOORD, 0), "TEXCOORD0");
    EXPECT_EQ(semanticName(D3DDECLUSAGE_POSITIONT, 0), "");
    EXPECT_EQ(parseSemantic("TEXCOORD").usageIndex, 0u);
    EXPECT_EQ(parseSemantic("COLOR1").usage, D3DDECLUSAGE_COLOR);
    EXPECT_EQ(parseSemantic("COLOR1").usageIndex, 1u);
    // A transformed position has no name to read or write, names are case-sensitive, and nothing
    // may follow the index.
    for (const char* bad : {"POSITIONT", "texcoord0", "", "COLOR1x"}) {
        try {
            parseSemantic(bad);
            ADD_FAILURE() << bad;
        } catch (const std::runtime_error& error) {
            EXPECT_EQ(error.what(), "invalid semantic '" + std::string(bad) + "'");
        }
    }
}
