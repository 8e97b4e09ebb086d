/*
 * Holds the plants of a meadow by kind and by leaf of a tree, and turns them into vertex buffers.
 * They come from a chunk or, through generate, from samples of a picture; types_, plants_ and the
 * entries of the import data share one index for the kind. buildBuffers writes the shapes into one
 * stream for each kind and creates a second one for light and sway angles. refreshColors fills
 * that one, but does nothing until updateColors, advance or buildBuffers has set colorsChanged_.
 */
#include "detailed/plants.h"

#include "foundation/chunks.h"
#include "foundation/colors.h"
#include "geometry/geometry.h"
#include "scene/scenes.h"

#include <system.h>

namespace renderer {

namespace {

// What does not change while a plant is only lit and sways.
struct PlantVertex {
    CVector3 offset;  // from where the plant stands
    CVector2 uv;
    CVector3 center;  // where it stands
};
static_assert(sizeof(PlantVertex) == 32);

struct SwayingColor {
    float angle;
    ColorRGB color;
};
static_assert(sizeof(SwayingColor) == 16);

}  // namespace

// Clears the kind first, so an empty name or a prefab that is not found leaves it without one, and
// it gets no buffers. Failures go to the log, not to the caller. Where buffers exist, buildBuffers
// has to run before the next refreshColors: writeColors counts vertices by the new mesh, while the
// stream still has the old size.
void CPlantsBase::setPrefab(uint32_t type, const WText& name) {
    CPlantType& changed = types_[type];
    changed.texture.reset();
    changed.prefab.reset();
    if (name.empty()) return;
    try {
        changed.prefab = geometry_.prefabs().get<CGeometryPrefabPrimitive>(name);
        changed.texture = changed.prefab->texture()->createInstance();
    } catch (const std::exception& error) {
        geometry_.scenes().core().log(
            "Can't load primitive prefab \"" + platform::toUtf8(name) + "\", reason: " + error.what(), LogLevel::error);
    }
}

// baked needs one colour for each plant, as updateColors adds it up by plant index. It replaces
// what the channel had, and is not stored when no colour shows in 8 bits per component.
void CPlantType::storeLight(uint32_t channel, std::vector<ColorRGB> baked) {
    std::erase_if(lights, [&](const BakedLight& light) { return light.channel == channel; });
    const auto isVisible = [](const ColorRGB& color) { return (toARGB(color) & 0xFFFFFF) != 0; };
    if (std::ranges::any_of(baked, isVisible)) lights.push_back({channel, std::move(baked)});
}

void CPlantsBase::advanceTextures(uint32_t microseconds) {
    // 4,000,000 * 1000 stays below 4,294,967,295. Ten seconds thus go in steps of 4, 4 and 2
    // million microseconds.
    constexpr uint32_t longestStep = 4'000'000;  // whose nanoseconds fit into 32 bits
    while (microseconds > 0) {
        const uint32_t step = std::min(microseconds, longestStep);
        for (const CPlantType& type : types_)
            if (type.texture) type.texture->advance(step * 1000);
        microseconds -= step;
    }
}

void CPlantsBase::discardBuffers() {
    for (CPlantType& type : types_) {
        type.vertices.reset();
        type.colorStream.reset();
    }
}

// channel must be below 32, since stored channels are cut down to that: a stored 37 answers to 5.
bool CPlantsBase::isLitBy(uint32_t channel) const {
    return std::ranges::any_of(types_, [&](const CPlantType& type) {
        return std::ranges::any_of(type.lights, [&](const auto& light) { return (light.channel & 31) == channel; });
    });
}

// Sums up the light of each plant, starting from black. A baked 0.5 under a shine of 2 and a baked
// 0.25 under a shine of 1 give 1.25.
void CPlantsBase::updateColors(std::span<const ColorRGB, 32> channelColors) {
    for (CPlantType& type : types_) {
        std::ranges::fill(type.colors, ColorRGB{});
        for (const auto& [channel, colors] : type.lights) {
            const ColorRGB& shine = channelColors[channel & 31];
            if (shine == ColorRGB()) continue;
            for (size_t i = 0; i < colors.size(); ++i) type.colors[i] += colors[i] * shine;
        }
    }
    colorsChanged_ = true;
}

// Files

template <typename Transformer, typename Animator>
CPlants<Transformer, Animator>::CPlants(Geometry& geometry, CChunkReader& reader, bool* prefabsChanged,
                                        std::unique_ptr<CImportData>* importData)
    : CPlantsBase(geometry) {
    bool unwanted;
    bool& changed = prefabsChanged ? *prefabsChanged : unwanted;
    changed = false;  // hosts may look at it though the stream is damaged
    reader.openChunk();
    world_ = reader.readValue<CMatrix>();
    const auto count = reader.readValue<uint32_t>();
    if (count > 0) tree_ = CABTree::read(reader);
    for (uint32_t i = 0; i < count; ++i) readType(reader, changed);
    if (importData) {
        auto source = std::make_unique<CImportData>(reader, count);
        // Other methods index the normals by plant, so the counts have to agree. The caller's
        // pointer is set after the check and stays untouched on failure.
        if (!fits(*source)) throw read_error();
        *importData = std::move(source);
    }
    reader.closeChunk();
}

template <typename Transformer, typename Animator>
void CPlants<Transformer, Animator>::readType(CChunkReader& reader, bool& prefabsChanged) {
    CPlantType& type = types_.emplace_back();
    const WText prefab = reader.readWideString();
    if (!prefab.empty()) {
        setPrefab(static_cast<uint32_t>(types_.size() - 1), prefab);
        const auto saved = reader.readValue<uint64_t>();
        // write saves 0 for a prefab it did not have. One that is missing then and now compares 0
        // with 0, which is no change.
        if (saved != (type.prefab ? type.prefab->identifier() : 0)) prefabsChanged = true;
    }

    const auto count = reader.readValue<uint32_t>();
    constexpr uint32_t storedSize =
        sizeof(CVector3) + sizeof(typename Transformer::Orientation) + (Animator::sways ? sizeof(float) : 0);
    // In 64 bits, because 400,000,000 plants of 12 bytes or more pass 4,294,967,295 and would wrap
    // to a smaller size.
    reader.requireRemaining(uint64_t{count} * storedSize);
    // The size of the chunk may be wrong, too: memory follows the plants that are really there.
    std::vector<Plant>& plants = plants_.emplace_back();
    for (uint32_t i = 0; i < count; ++i) {
        Plant& plant = plants.emplace_back();
        plant.position = reader.readValue<CVector3>();
        plant.orientation = reader.readValue<typename Transformer::Orientation>();
        if constexpr (Animator::sways) plant.phase = reader.readValue<float>();
    }
    type.colors.resize(count);

    type.cells = reader.readArray<CPlantType::Cell>(static_cast<uint32_t>(tree_.leaves.size()));
    // The cells must cover the plants in order, without gap or overlap. For 5 plants, 0 to 2, 2 to
    // 2 and 2 to 5 will do; the middle one is a leaf without this kind.
    uint32_t end = 0;
    for (const CPlantType::Cell& cell : type.cells) {
        if (cell.begin != end || cell.end < end) throw read_error();
        end = cell.end;
    }
    if (end != count) throw read_error();

    for (auto left = reader.readValue<uint32_t>(); left > 0; --left) {
        const auto channel = reader.readValue<uint32_t>();
        type.lights.push_back({channel, reader.readArray<ColorRGB>(count)});
    }
}

// Has to keep the order in which the constructor and readType read. Names come from source, which
// needs an entry for each kind, so a prefab that could not be loaded keeps its name in the file,
// with 0 as identifier.
template <typename Transformer, typename Animator>
void CPlants<Transformer, Animator>::write(CChunkWriter& writer, const CImportData& source) const {
    writer.beginChunk(0);
    writer.writeValue<CMatrix>(world_);
    writer.writeValue<uint32_t>(static_cast<uint32_t>(types_.size()));
    if (!types_.empty()) tree_.write(writer);
    for (size_t i = 0; i < types_.size(); ++i) {
        const CPlantType& type = types_[i];
        const WText& prefab = source.entries[i].prefab;
        writer.writeWideString(prefab);
        if (!prefab.empty()) writer.writeValue<uint64_t>(type.prefab ? type.prefab->identifier() : 0);
        writer.writeValue<uint32_t>(type.plantCount());
        for (const Plant& plant : plants_[i]) {
            writer.writeValue<CVector3>(plant.position);
            writer.writeValue<typename Transformer::Orientation>(plant.orientation);
            if constexpr (Animator::sways) writer.writeValue<float>(plant.phase);
        }
        writer.writeArray(type.cells);
        writer.writeValue<uint32_t>(static_cast<uint32_t>(type.lights.size()));
        for (const auto& [channel, colors] : type.lights) {
            writer.writeValue<uint32_t>(channel);
            writer.writeArray(colors);
        }
    }
    source.write(writer);
    writer.endChunk();
}

// True when both have the same number of kinds, and each kind as many normals as plants: 3 and 4
// normals do not fit 3 and 5 plants.
template <typename Transformer, typename Animator>
bool CPlants<Transformer, Animator>::fits(const CImportData& source) const {
    return std::ranges::equal(
        source.entries, plants_, {}, [](const CPlantEntry& entry) { return entry.normals.size(); },
        &std::vector<Plant>::size);
}

// Where plants stand

template <typename Transformer, typename Animator>
void CPlants<Transformer, Animator>::generate(const DensitySampleMap& samples, CImportData& source) {
    types_.clear();
    plants_.clear();
    source.entries.clear();
    RandomGenerator random;
    // The map is sorted, so kinds are numbered by rising colour: 0xFF0000FF comes before
    // 0xFFFF0000.
    for (const auto& [key, places] : samples) {
        CPlantEntry& entry = source.entries.emplace_back(CPlantEntry{key, {}, {}});
        std::vector<Plant>& plants = plants_.emplace_back();
        for (const DensitySample& place : places) {
            // Plants stand in the world and are oriented by a world normal, while the entry keeps
            // that of the ground. world_ must be set before.
            const CVector3 normal = unitOrUp(transformDirection(place.normal, world_));
            Plant& plant = plants.emplace_back();
            plant.position = transformPoint(place.position, world_);
            plant.orientation = Transformer::orient(normal, random);
            if constexpr (Animator::sways) plant.phase = randomUnitFloat(random);
            entry.normals.push_back(place.normal);
        }
        types_.emplace_back().colors.resize(places.size());
    }
    sortByLeaves(source);
}

// Builds one tree over all kinds and reorders the plants so that those of a leaf are neighbours.
// Normals move along, but colours and baked light do not: that suits kinds fresh from generate,
// which are unlit and have no cells yet.
template <typename Transformer, typename Animator>
void CPlants<Transformer, Animator>::sortByLeaves(CImportData& source) {
    struct Place {
        size_t type, plant;
    };
    std::vector<CVector3> positions;
    std::vector<Place> places;
    for (size_t type = 0; type < plants_.size(); ++type) {
        for (size_t plant = 0; plant < plants_[type].size(); ++plant) {
            positions.push_back(plants_[type][plant].position);
            places.push_back({type, plant});
        }
    }
    tree_ = {};
    if (types_.empty()) return;

    FilledABTree built = buildPointTree(positions);
    std::vector<std::vector<Plant>> sorted(types_.size());
    std::vector<std::vector<CVector3>> normals(types_.size());
    for (size_t leaf = 0; leaf < built.leaves.size(); ++leaf) {
        // Opens a cell in each kind, even where the leaf has none of it, so that cell i belongs to
        // leaf i. A kind with 2 plants in the first leaf and 3 in the second gets 0 to 2 and 2 to
        // 5.
        for (size_t type = 0; type < types_.size(); ++type) {
            const auto first = static_cast<uint32_t>(sorted[type].size());
            types_[type].cells.push_back({first, first});
        }
        for (const uint32_t item : built.leafItems(leaf)) {
            const auto [type, plant] = places[item];
            sorted[type].push_back(plants_[type][plant]);
            normals[type].push_back(source.entries[type].normals[plant]);
            ++types_[type].cells.back().end;
        }
    }
    tree_ = std::move(built.tree);
    plants_ = std::move(sorted);
    for (size_t type = 0; type < types_.size(); ++type) source.entries[type].normals = std::move(normals[type]);
}

template <typename Transformer, typename Animator>
void CPlants<Transformer, Animator>::randomize(uint32_t type) {
    // Row 1 is the up direction of the plant, which is kept while the turn about it is drawn anew.
    // Vertex buffers hold the old orientation until buildBuffers runs.
    RandomGenerator random;
    for (Plant& plant : plants_[type])
        plant.orientation = Transformer::orient(unitOrUp(Transformer::toMatrix(plant.orientation).rows[1]), random);
}

// The normals of the import data may be in another order: a plant that leans knows its own.
template <typename Transformer, typename Animator>
std::vector<CVector3> CPlants<Transformer, Animator>::getNormals(uint32_t type, const CImportData& source) const {
    std::vector<CVector3> normals;
    for (size_t i = 0; i < plants_[type].size(); ++i)
        normals.push_back(unitOrUp(Transformer::leans ? Transformer::toMatrix(plants_[type][i].orientation).rows[1]
                                                      : transformDirection(source.entries[type].normals[i], world_)));
    return normals;
}

// Gives the largest radius and height among the kinds with a prefab, or zeros without one. The
// radius holds for any turn about the vertical: a farthest corner at x 3 and z 4 gives 5.
template <typename Transformer, typename Animator>
CVector3 CPlants<Transformer, Animator>::getReach() const {
    float radius = 0, height = 0;
    for (const CPlantType& type : types_) {
        if (!type.prefab) continue;
        const auto& [center, extents] = type.prefab->box();
        const CVector3 farthest = absolute(center) + extents;
        float typeRadius = std::hypot(farthest.x, farthest.z), typeHeight = 2 * extents.y;
        if constexpr (Animator::sways) {
            typeRadius += std::sin(animator_.amplitude) * typeHeight;
            typeHeight *= 1.1f;
        }
        radius = std::max(radius, typeRadius);
        height = std::max(height, typeHeight);
    }
    return {radius, height, radius};
}

// Video memory

template <typename Transformer, typename Animator>
void CPlants<Transformer, Animator>::buildBuffers() {
    constexpr uint64_t mostBytes = 1 << 30;  // of a whole meadow
    // Shared by the kinds in turn. One that does not fit takes nothing from it, so a smaller one
    // after it may still get its buffers.
    uint64_t bytesLeft = mostBytes;
    for (uint32_t type = 0; type < types_.size(); ++type) buildBuffers(type, bytesLeft);
    colorsChanged_ = true;
}

// Each creation can make the device give up and rebuild all buffers, these too.
template <typename Transformer, typename Animator>
void CPlants<Transformer, Animator>::buildBuffers(uint32_t index, uint64_t& bytesLeft) {
    CPlantType& type = types_[index];
    type.vertices.reset();
    type.colorStream.reset();
    if (!type.prefab || type.plantCount() == 0) return;

    Core& core = geometry_.scenes().core();
    const std::vector<TexturedMesh::Vertex>& shape = type.prefab->mesh().vertices;
    constexpr uint32_t entrySize = Animator::sways ? sizeof(SwayingColor) : sizeof(ColorRGB);
    // In 64 bits, so that a huge meadow is refused and does not wrap. 1000 swaying plants of 24
    // vertices and 12 faces need 24,000 * 48 + 36,000 * 4 = 1,296,000 bytes.
    const uint64_t vertexCount = uint64_t{shape.size()} * type.plantCount();
    const uint64_t indexCount = uint64_t{type.prefab->mesh().faces.size()} * 3 * type.plantCount();  // of a view
    const uint64_t size = vertexCount * (sizeof(PlantVertex) + entrySize) + indexCount * sizeof(uint32_t);
    if (size > bytesLeft) {
        core.log("A meadow has too many plants of the prefab \"" + platform::toUtf8(type.prefab->name()) + "\"",
                 LogLevel::error);
        return;
    }
    bytesLeft -= size;
    type.vertices = core.vertexBuffers().createStatic(static_cast<uint32_t>(vertexCount * sizeof(PlantVertex)), true);
    if (auto* vertex = static_cast<PlantVertex*>(type.vertices ? type.vertices->lock() : nullptr)) {
        for (const Plant& plant : plants_[index]) {
            // The turn is worked into the offsets, so the stream carries no orientation. Plants
            // follow one another as in plants_, which makes a cell one unbroken run of vertices.
            const CMatrix3 turn = Transformer::toMatrix(plant.orientation);
            for (const auto& [position, uv] : shape)
                *vertex++ = {transformDirection(position, turn), uv, plant.position};
        }
        type.vertices->unlock();
    }
    type.colorStream = core.vertexBuffers().createDynamic(static_cast<uint32_t>(vertexCount * entrySize));
}

template <typename Transformer, typename Animator>
void CPlants<Transformer, Animator>::refreshColors() {
    // Cleared before the writing, so a change that comes up meanwhile is kept for the next call.
    if (!std::exchange(colorsChanged_, false)) return;
    for (size_t type = 0; type < types_.size(); ++type) writeColors(type);
}

template <typename Transformer, typename Animator>
void CPlants<Transformer, Animator>::writeColors(size_t index) {
    using Entry = std::conditional_t<Animator::sways, SwayingColor, ColorRGB>;
    const CPlantType& type = types_[index];
    auto* entry = static_cast<Entry*>(type.colorStream ? type.colorStream->lockDiscard() : nullptr);
    // Also covers a kind without a prefab, which gets no stream; the code below uses type.prefab
    // without another check.
    if (!entry) return;
    if constexpr (Animator::sways) {
        // In a row of their own, several are computed at once.
        angles_.resize(type.plantCount());
        std::ranges::transform(plants_[index], angles_.begin(), &Plant::phase);
        for (float& angle : angles_) angle = animator_.getAngle(angle);
    }
    const size_t vertexCount = type.prefab->mesh().vertices.size();
    for (size_t plant = 0; plant < type.plantCount(); ++plant) {
        // All vertices of a plant get the same entry, in the order buildBuffers used: with 24
        // vertices, plant 2 fills entries 48 to 71.
        if constexpr (Animator::sways)
            entry = std::fill_n(entry, vertexCount, Entry{angles_[plant], type.colors[plant]});
        else
            entry = std::fill_n(entry, vertexCount, type.colors[plant]);
    }
    type.colorStream->unlock();
}

template <typename Transformer, typename Animator>
void CPlants<Transformer, Animator>::advance(uint32_t microseconds) {
    advanceTextures(microseconds);
    // |= keeps a change that updateColors has announced and refreshColors has not yet written,
    // even if the animator reports none.
    if constexpr (Animator::sways) colorsChanged_ |= animator_.advance(microseconds);
}

// The templates are defined in this source file, so others can link just these four pairs; a new
// transformer or animator needs its own lines here.
template class CPlants<CDOTransformerBent, CDOStaticAnimator>;
template class CPlants<CDOTransformerBent, CDOLoopAnimator>;
template class CPlants<CDOTransformerVertical, CDOStaticAnimator>;
template class CPlants<CDOTransformerVertical, CDOLoopAnimator>;

}  // namespace renderer
