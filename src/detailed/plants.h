#pragma once

#include "core/indexbuffers.h"
#include "core/vertexbuffers.h"
#include "detailed/importdata.h"
#include "detailed/planttraits.h"
#include "geomath/abtree.h"
#include "geometry/prefabprimitive.h"

namespace renderer {

class Geometry;

// One kind of plant in a meadow, as its views and its lights see it. Plants stand in the order of the tree's leaves.
struct CPlantType {
    struct Cell {
        uint32_t begin, end;  // plants in one leaf
    };
    struct BakedLight {
        uint32_t channel;
        std::vector<ColorRGB> colors;  // for each plant
    };

    uint32_t plantCount() const { return static_cast<uint32_t>(colors.size()); }
    // In place of what the channel had. Light that nobody would see is not kept.
    void storeLight(uint32_t channel, std::vector<ColorRGB> baked);

    PrefabUse<CGeometryPrefabPrimitive> prefab;  // null without one
    TextureSourcePtr texture;
    std::vector<Cell> cells;
    std::vector<BakedLight> lights;
    std::vector<ColorRGB> colors;  // of the lights that shine
    // Each plant has vertices of its own. What they look like seldom changes; how they are lit and sway often does.
    std::shared_ptr<CVertexBuffer> vertices;
    std::shared_ptr<CVertexBufferDynamic> colorStream;
};

// All plants of a meadow.
class CPlantsBase {
public:
    explicit CPlantsBase(Geometry& geometry) : geometry_(geometry) {}

    const CMatrix& world() const { return world_; }  // where the ground lies
    const CABTree& tree() const { return tree_; }    // without leaves when there are no plants
    std::vector<CPlantType>& types() { return types_; }
    const std::vector<CPlantType>& types() const { return types_; }

    void setPrefab(uint32_t type, const WText& name);  // an empty one for none
    void advanceTextures(uint32_t microseconds);
    void discardBuffers();

    bool isLitBy(uint32_t channel) const;
    // Adds up the baked lights, each times what shines of its channel.
    void updateColors(std::span<const ColorRGB, 32> channelColors);

protected:
    Geometry& geometry_;
    CMatrix world_;
    CABTree tree_;
    std::vector<CPlantType> types_;
    bool colorsChanged_ = true;  // since they were written into the streams
};

//      chunk 0
//      48            where the ground lies
//      4             number of kinds; without any, the import data follows
//      tree          over all plants
//      kinds         name of the prefab, with one also its identifier (8 bytes); number of plants, and for each its
//                    position, orientation and, where plants sway, phase; for each leaf the range of plants; number of
//                    lights, and for each its channel and the colours
//      import data   a chunk of its own
template <typename Transformer, typename Animator>
class CPlants final : public CPlantsBase {
public:
    struct Plant {
        CVector3 position;  // in the world
        typename Transformer::Orientation orientation;
        float phase = 0;  // of those that sway
    };

    CPlants(Geometry& geometry, const CMatrix& world) : CPlantsBase(geometry) { world_ = world; }
    // The import data is read when it is wanted, as is the word whether prefabs are others than those that were saved.
    CPlants(Geometry& geometry, CChunkReader& reader, bool* prefabsChanged, std::unique_ptr<CImportData>* importData);
    void write(CChunkWriter& writer, const CImportData& source) const;

    Animator& animator() { return animator_; }
    const std::vector<Plant>& plants(uint32_t type) const { return plants_[type]; }
    bool fits(const CImportData& source) const;  // it is not that of another meadow

    void generate(const DensitySampleMap& samples, CImportData& source);
    void randomize(uint32_t type);
    std::vector<CVector3> getNormals(uint32_t type, const CImportData& source) const;  // of the ground, in the world
    // How far plants reach from where they stand, to the sides and up.
    CVector3 getReach() const;

    void buildBuffers();
    void refreshColors();  // does nothing unless something has changed
    void advance(uint32_t microseconds);

private:
    void readType(CChunkReader& reader, bool& prefabsChanged);
    void sortByLeaves(CImportData& source);
    void buildBuffers(uint32_t type, uint64_t& bytesLeft);
    void writeColors(size_t type);

    Animator animator_;
    std::vector<std::vector<Plant>> plants_;  // of each type
    std::vector<float> angles_;               // of one, while they are written
};

}  // namespace renderer
