#include "host/sectordata.h"

#include "host/owned.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

namespace {

using Sectors = ReleasePtr<engine::ISectorData>;

struct Answers final : engine::ISectorData::IIntersectionCallback {
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    bool onSector(uint32_t sector) override {
        EXPECT_EQ(sector, 0u);
        ++count;
        return false;
    }
    int count = 0;
};

class MemoryStream final : public IReadStream, public IWOStream {
public:
    void* query(uint32_t) override { return nullptr; }
    bool write(const void* data, uint32_t size) override {
        bytes.append(static_cast<const char*>(data), size);
        return true;
    }
    uint32_t read(void* buffer, uint32_t size, bool* error) override {
        *error = false;
        return read(buffer, size);
    }
    uint32_t read(void* buffer, uint32_t size) override {
        const uint32_t delivered = std::min<uint32_t>(size, bytes.size() - position);
        std::memcpy(buffer, bytes.data() + position, delivered);
        position += delivered;
        return delivered;
    }
    bool skip(int32_t) override { return false; }
    uint32_t tell() override { return position; }

    std::string bytes;
    uint32_t position = 0;
};

// The space from 0 to 2 along each axis.
const CAabb3D room{{1, 1, 1}, {1, 1, 1}};

}  // namespace

TEST(SectorData, ReportsWhatTouchesTheLevel) {
    const Sectors sectors(host::createSectorData(room));
    const float s = std::sqrt(0.5f);
    const CObb3D turned{{}, {1, 1, 0.1f}, {{s, s, 0}, {-s, s, 0}, {0, 0, 1}}};
    const auto turnedAt = [&](float x, float y) {
        CObb3D box = turned;
        box.center = {x, y, 1};
        return box;
    };
    const struct {
        CObb3D box;
        int sectors;
    } boxes[] = {
        {{{1, 1, 1}, {0.1f, 0.1f, 0.1f}}, 1},  // inside
        {{{1, 1, 1}, {9, 9, 9}}, 1},           // around it
        {{{3, 1, 1}, {0.9f, 1, 1}}, 0},        // beside it
        {{{3, 1, 1}, {1.1f, 1, 1}}, 1},
        {turnedAt(3.3f, 1), 1},  // a corner of the turned box reaches in
        {turnedAt(3.5f, 1), 0},
        {turnedAt(2.6f, 2.6f), 1},  // its face is near the level's edge
        {turnedAt(2.8f, 2.8f), 0},  // here only the turned box's own axis shows the gap
    };
    for (const auto& [box, expected] : boxes) {
        Answers answers;
        sectors->intersectBox(box, &answers);
        EXPECT_EQ(answers.count, expected) << box.center.x << ", " << box.center.y;
    }

    for (const auto& [point, expected] : {std::pair(CVector3{2, 2, 0}, 1), std::pair(CVector3{1, 1, 2.01f}, 0)}) {
        Answers answers;
        sectors->findSectorsAt(point, &answers);
        EXPECT_EQ(answers.count, expected);
    }
}

TEST(SectorData, TestsTheMeshItselfAndNotItsBox) {
    const Sectors sectors(host::createSectorData(room));
    const CObb3D around{{1, 1, 1}, {9, 9, 9}};
    const uint32_t indices[] = {0, 1, 2, 0, 1, 2};
    const struct {
        CVector3 corners[3];
        int sectors;
    } triangles[] = {
        {{{-9, -9, 1}, {9, -9, 1}, {1, 9, 1}}, 1},           // cuts through, all corners outside
        {{{4.2f, 0, 1}, {0, 4.2f, 1}, {4.2f, 4.2f, 1}}, 0},  // passes the corner, and its box overlaps
        {{{4, 0, 0}, {0, 4, 0}, {0, 0, 9}}, 1},
        {{{7, 0, 0}, {0, 7, 0}, {0, 0, 7}}, 0},  // in front of a corner: only its plane shows the gap
    };
    for (const auto& [corners, expected] : triangles) {
        Answers answers;
        sectors->intersectMesh(around, 3, corners, 2, indices, &answers);
        EXPECT_EQ(answers.count, expected) << corners[0].x;
    }
}

TEST(SectorData, FillsTheLevelThatItIsBuiltFrom) {
    const CVector3 positions[] = {{0, 0, 0}, {4, 0, 0}, {0, 2, 6}, {99, 99, 99}};
    const uint32_t indices[] = {0, 1, 2, 2, 1, 0};
    uint32_t faceSectors[] = {7, 7};
    engine::SectorBuild build{4, positions, 1, indices, 1, 0, nullptr, faceSectors};
    const Sectors sectors(host::buildSectorData(build, nullptr));
    ASSERT_TRUE(sectors);
    EXPECT_EQ(sectors->getBounds(), (CAabb3D{{2, 1, 3}, {2, 1, 3}}));
    EXPECT_EQ(faceSectors[0] + faceSectors[1], 0u);
    EXPECT_EQ(sectors->getSectorCount(), 1u);
    EXPECT_EQ(sectors->getSector(0)->getLinkCount(), 0u);

    WText error;
    CSafeStringW safe(error);
    build.vertexCount = 2;
    EXPECT_FALSE(Sectors(host::buildSectorData(build, &safe)));
    EXPECT_EQ(error, u"a face of the level has no such vertex");
}

TEST(SectorData, ComesBackFromAStream) {
    MemoryStream stream;
    EXPECT_TRUE(Sectors(host::createSectorData(room))->saveSectorData(&stream, nullptr));
    stream.bytes += "what follows in the file";
    const Sectors sectors(host::loadSectorData(&stream, nullptr));
    ASSERT_TRUE(sectors);
    EXPECT_EQ(sectors->getBounds(), room);
    EXPECT_EQ(stream.bytes.substr(stream.position), "what follows in the file");

    const std::string good = stream.bytes.substr(0, stream.position);
    const float notFinite = std::numeric_limits<float>::infinity();
    std::string endless = good;
    std::memcpy(endless.data() + 4, &notFinite, 4);
    for (const std::string& bad : {good.substr(1), good.substr(0, 20), endless}) {
        WText error;
        CSafeStringW safe(error);
        MemoryStream damaged;
        damaged.bytes = bad;
        EXPECT_FALSE(Sectors(host::loadSectorData(&damaged, &safe)));
        EXPECT_EQ(error, u"the level's sectors can't be read");
    }
}
