/*
 * Measures three parts of lightmap baking, each as a ratio to a simpler way of doing the same
 * work. Shadow rays cast through the library run against rays asked of Embree directly, the
 * lighting of a page of texels runs against its bare rays, and the loading of stored pages runs
 * against plain decompression. Each figure builds its input first, so that the two functions it
 * hands over repeat just the work to be timed. The hilly land and the ray scene serve the first
 * two figures, and the second also remarks on the sky and on the layout of charts.
 */
#include "benchhost.h"
#include "figure.h"
#include "foundation/chunks.h"
#include "foundation/math.h"
#include "foundation/streams.h"
#include "foundation/zlibstreams.h"
#include "lighting/atlas.h"
#include "lighting/facelighting.h"
#include "lighting/lightmapbuilderscene.h"
#include "lighting/lightmapsset.h"
#include "lighting/tarvix.h"
#include "tarvix/embree.h"
#include "textures/surfaces.h"

#include <tbb/parallel_for.h>

#include <atomic>
#include <random>

using namespace renderer;

namespace {

// A plain list of triangles: three indices in a row make a face, and several faces may share a
// vertex.
struct Mesh {
    uint32_t vertexCount() const { return static_cast<uint32_t>(vertices.size()); }
    uint32_t faceCount() const { return static_cast<uint32_t>(indices.size() / 3); }

    std::vector<CVector3> vertices;
    std::vector<uint32_t> indices;
};

// A hilly land of 100 x 100.
struct Land : Mesh {
    // 400 squares a side need 401 vertices a side. That makes 160,801 vertices and 320,000
    // triangles, and at 0.25 a square the land reaches from -50 to 50.
    static constexpr uint32_t edge = 400;  // squares
    static float height(float x, float z) { return std::sin(x * 0.7f) * std::cos(z * 0.5f) * 1.5f; }

    Land() {
        for (uint32_t row = 0; row <= edge; ++row) {
            for (uint32_t column = 0; column <= edge; ++column) {
                const float x = static_cast<float>(column) * 0.25f - 50, z = static_cast<float>(row) * 0.25f - 50;
                vertices.push_back({x, height(x, z), z});
                // The last row and column add vertices but start no square. Without this, column
                // 400 of row 0 would be joined to vertex 401, which is the first one of the next
                // row, and the last row would point past the end.
                if (row == edge || column == edge) continue;
                // The vertex one row further on has the same column: for row 1 and column 2,
                // corner is 403 and next is 804.
                const uint32_t corner = row * (edge + 1) + column, next = corner + edge + 1;
                indices.insert(indices.end(), {corner, next, corner + 1, corner + 1, next, next + 1});
            }
        }
    }
};

// The same, for Embree alone.
class PlainScene {
public:
    // Copies the mesh into buffers that Embree allocates, so the land isn't needed for tracing
    // afterwards. Embree wants the geometry committed before the scene that holds it, and the
    // scene committed before any ray.
    explicit PlainScene(const Land& land) {
        RTCGeometry geometry = rtcNewGeometry(device_, RTC_GEOMETRY_TYPE_TRIANGLE);
        std::ranges::copy(land.vertices, static_cast<CVector3*>(rtcSetNewGeometryBuffer(
                                             geometry, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3, sizeof(CVector3),
                                             land.vertices.size())));
        std::ranges::copy(land.indices, static_cast<uint32_t*>(rtcSetNewGeometryBuffer(
                                            geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3, 3 * sizeof(uint32_t),
                                            land.faceCount())));
        rtcCommitGeometry(geometry);
        rtcAttachGeometry(scene_, geometry);
        // The scene took a reference of its own when the geometry was attached, so this gives up
        // just the one from its creation.
        rtcReleaseGeometry(geometry);
        rtcCommitScene(scene_);
    }
    ~PlainScene() {
        rtcReleaseScene(scene_);
        rtcReleaseDevice(device_);
    }
    PlainScene(const PlainScene&) = delete;
    PlainScene& operator=(const PlainScene&) = delete;

    // The ray starts 0.001 along its way, so as not to hit the surface it leaves. Embree's search
    // for any hit sets tfar to minus infinity when it finds one and leaves the 10000 as it is
    // otherwise, so the sign is the answer.
    bool isLit(const CVector3& place, const CVector3& direction) const {
        RayContext context;
        initialize(context);
        RTCRay ray = {place.x, place.y, place.z, 0.001f, direction.x, direction.y, direction.z, 0, 10000, ~0u, 0, 0};
        findAny(scene_, context, ray);
        return ray.tfar > 0;
    }

private:
    // Must stay declared before scene_, whose initializer uses it.
    RTCDevice device_ = rtcNewDevice(nullptr);
    RTCScene scene_ = rtcNewScene(device_);
};

// The answer to one ray, which adds what gets through to a float of the caller. It deletes itself
// in finish, so it must be made with new and finished just once, and the float must stay in place
// until then.
struct Shadow final : CTarvix::CIntersectionResult {
    explicit Shadow(float& light) : light(light) {}
    void finish(const CRay3D&, float opacity) override {
        // A clear way adds 1 and an opaque hit adds 0, so a texel that asks four lights can gather
        // up to 4.
        light += 1 - opacity;
        delete this;
    }

    float& light;
};

// The ray-tracing library without a bake.
struct RayScene {
    // Members are destroyed in reverse order, which would end tarvix before objects. Clearing them
    // in the body drops the meshes while tarvix still exists.
    ~RayScene() { objects.clear(); }  // their meshes are the library's

    void add(const Mesh& mesh) {
        ReleasePtr<tarvix::IMesh> traced(tarvix.system().createMesh(mesh.vertexCount(), mesh.vertices.data(),
                                                                    mesh.faceCount(), mesh.indices.data(), {}));
        objects.push_back(std::make_unique<CLightmapObject>(std::move(traced), nullptr));
    }
    // The result may come later than this call returns. Callers therefore give the vector behind
    // light its full size before the first cast, and flush before they read it.
    void cast(float& light, const CRay3D& ray, float distance, tarvix::ITarvix::Mode mode) {
        tarvix.castShadow(new Shadow(light), ray, distance, nullptr, tarvix::ITarvix::none, mode);
    }

    // Declared before tarvix, which is constructed with it while it is still empty.
    LightmapObjects objects;
    CTarvix tarvix{objects, 0};
};

}  // namespace

// Two million rays towards a low sun, each with a result that hears of it, against Embree alone.
FIGURE("baking.rays", 2.2) {
    // 2,097,152 rays in 1,024 rows of 2,048.
    constexpr uint32_t rayCount = 1 << 21, rowLength = 2048;
    // A vector of length 1 that climbs one unit for each four it goes sideways, so that hills
    // throw long shadows.
    const CVector3 towardsSun = {0.970143f, 0.242536f, 0};
    const Land land;
    std::vector<CVector3> places;
    for (uint32_t i = 0; i < rayCount; ++i) {
        // x runs from -41 to 40.88 and z from -41 to 40.84, which keeps the starting points well
        // inside the land. They float 0.05 above the surface.
        const float x = static_cast<float>(i % rowLength) * 0.04f - 41,
                    z = static_cast<float>(i / rowLength) * 0.08f - 41;
        places.push_back({x, Land::height(x, z) + 0.05f, z});
    }

    const PlainScene plain(land);
    std::atomic<size_t> plainlyLit = 0;
    const auto askEmbree = [&] {
        // The function may run many times, and the check below needs the count of a single pass.
        plainlyLit = 0;
        // The rays split into 8,192 chunks of 256 with no rest, so none is left out. Each chunk
        // counts for itself and touches the shared atomic once, which keeps the threads from
        // contending for it at each ray.
        tbb::parallel_for(size_t{0}, places.size() / 256, [&](size_t chunk) {
            size_t count = 0;
            for (size_t i = chunk * 256; i < (chunk + 1) * 256; ++i) count += plain.isLit(places[i], towardsSun);
            plainlyLit += count;
        });
    };

    RayScene scene;
    scene.add(land);
    std::vector<float> light;
    const auto askLibrary = [&] {
        // Sets the sums back to zero for this pass and fixes the size before any Shadow refers to
        // an element.
        light.assign(places.size(), 0);
        for (size_t i = 0; i < places.size(); ++i)
            scene.cast(light[i], {places[i], towardsSun}, 10000, tarvix::ITarvix::fromSurface);
        scene.tarvix.flush();
    };

    const double result = bench::processorRatio(askLibrary, askEmbree);
    // A free ray adds exactly 1 to 0, so the comparison of floats needs no tolerance. Both counts
    // are those of the last pass of their functions, which is why this comes after the
    // measurement.
    const auto lit = static_cast<size_t>(std::ranges::count(light, 1.0f));
    // Allows the two to disagree by 2,097 rays, about one in a thousand. More than that means that
    // they did not do the same work, and the ratio would say nothing.
    if (std::abs(static_cast<double>(lit) - static_cast<double>(plainlyLit)) > rayCount / 1000.0)
        throw std::runtime_error("the library finds other shadows than Embree");
    return result;
}

namespace {

// A sheet above the valleys of the land, and the four lights of its texels, which fill a page.
struct Sheet : Mesh {
    // The page has 512 x 512 texels, 262,144 in all, spread over a square from -20 to 20 at height
    // 0.5.
    static constexpr uint32_t texels = 512;
    static constexpr float size = 40;
    static constexpr CVector3 corner = {-20, 0.5f, -20}, along = {0, 0, size}, across = {size, 0, 0};

    Sheet() {
        vertices = {corner, corner + along, corner + along + across, corner + across};
        // Both faces share the diagonal from vertex 0 to vertex 2. The texel coordinates in
        // lightPage follow the same order of corners.
        indices = {0, 1, 2, 0, 2, 3};
    }
    // Dividing by 511 puts the first and the last texel right on the edges, as lightPage does with
    // its coordinates from 0 to 511. Texel 513 is column 1 of row 1 and lies 40 / 511, or about
    // 0.078, from the corner both ways.
    static CVector3 placeOf(uint32_t texel) {
        constexpr float step = 1.0f / (texels - 1);
        return corner + across * (static_cast<float>(texel % texels) * step) +
               along * (static_cast<float>(texel / texels) * step);
    }

    // The way the light travels, so it points down. Rays towards the sun take its negative.
    static constexpr CVector3 sun = {-0.970143f, -0.242536f, 0};
    static constexpr CVector3 lamps[] = {{-10, 12, -10}, {10, 14, -8}, {2, 16, 12}};
    // Goes to the scene's lamps alone. The bare rays take no account of it and ask every lamp for
    // every texel, which makes 1,048,576 rays with those to the sun.
    static constexpr float reach = 20;
};

// What else a bake spends its time with.
void remarkOnSky(IRenderer& renderer, CLightmapBuilderScene& scene) {
    const uint64_t texture = renderer.getTextureLibrary()->findTextureID(u"skybox_up");
    for (uint32_t face = 0; face < 6; ++face) scene.setSkyTexture(face, texture);
    const auto measure = [&] {
        const CVector3 place = {0, 3, 0}, up = {0, 1, 0};
        ColorRGB color;
        return std::to_string(bench::milliseconds([&] { scene.lightVertexColors(0, {&color, 1}, &place, &up, 0); }));
    };
    const std::string fromLand = measure();
    // Object 0 is the land because it was added first. The sheet remains.
    scene.removeObject(scene.getObject(0));
    bench::remark("a look at the sky: " + measure() + " ms, among 320,000 faces " + fromLand + " ms");
}

// Times the packing of 1,500 rectangles, each with four vertices and two faces of its own, so that
// no two charts touch.
void remarkOnLayout() {
    constexpr uint32_t chartCount = 1500;
    struct : IBaseMesh {
        void* query(uint32_t) override { return nullptr; }
        uint32_t getFaceCount() override { return mesh.faceCount(); }
        const uint32_t* getFaces() override { return mesh.indices.data(); }
        uint32_t getVertexCount() override { return mesh.vertexCount(); }
        const CVector3* getVertices() override { return mesh.vertices.data(); }
        Mesh mesh;
    } rectangles;
    Charts charts;
    charts.count = chartCount;
    // The fixed seed gives the same rectangles on every run, so the times can be compared.
    std::mt19937 random(1);
    for (uint32_t chart = 0; chart < chartCount; ++chart) {
        // Sides are whole numbers from 4 to 31.
        const auto width = static_cast<float>(4 + random() % 28), height = static_cast<float>(4 + random() % 28);
        const CVector2 corners[] = {{0, 0}, {width, 0}, {width, height}, {0, height}};
        const uint32_t first = rectangles.mesh.vertexCount();
        for (const CVector2& corner : corners) rectangles.mesh.vertices.push_back({corner.x, corner.y, 0});
        for (const uint32_t corner : {0, 1, 2, 0, 2, 3}) {
            rectangles.mesh.indices.push_back(first + corner);
            // Coordinates go by corners of faces, not by vertices: six for a chart, in the order
            // of its indices.
            charts.coords.push_back(corners[corner]);
        }
        // One entry for each face, hence two for each chart.
        charts.chartOf.insert(charts.chartOf.end(), 2, chart);
    }
    AtlasPage page;
    const double time = bench::milliseconds([&] { page = packCharts(rectangles, charts, {}); }, 3);
    bench::remark("the layout of 1,500 charts on " + std::to_string(page.width) + " x " + std::to_string(page.height) +
                  " texels: " + std::to_string(time) + " ms");
}

}  // namespace

// Lights the whole sheet from four lights through the builder's scene, against casting the same
// kind of shadow rays and adding them up. What is over in the ratio is the work around the rays.
FIGURE("baking.texels", 1.5) {
    const Land land;
    const Sheet sheet;
    BenchHost host;
    // Declared before the builder and the scene, so that these are released before the renderer
    // that made them.
    const auto opened = host.open();
    const ReleasePtr<ILightmapBuilder> builder(opened->createLightmapBuilder());
    const ReleasePtr<ILightmapBuilderScene> scene(builder->createScene(1, 0, &host.sink));
    if (!scene) throw std::runtime_error(host.sink.lastText());
    const auto add = [&](const Mesh& mesh) {
        return scene->addObject(mesh.vertexCount(), mesh.vertices.data(), mesh.faceCount(), mesh.indices.data(), {},
                                nullptr);
    };
    // The land has to come first, since remarkOnSky removes object 0.
    add(land);
    ILightmapObject& object = *add(sheet);
    constexpr uint32_t channel = 1;
    scene->addDirectionalLight("sun", Sheet::sun, {1, 1, 1}, 1, 0, channel);
    for (const CVector3& lamp : Sheet::lamps)
        scene->addPointLight("lamp", lamp, {1, 1, 1}, Sheet::reach, 1, 0, channel);
    const auto lightPage = [&] {
        constexpr float end = Sheet::texels - 1;
        // These are made anew on each run, so that none starts with the lighting of the run
        // before. The triangles cover the page in texels and match faces 0 and 1 of the sheet.
        CFaceLighting first({{{0, 0}, {0, end}, {end, end}}}, 1), second({{{0, 0}, {end, end}, {end, 0}}}, 1);
        const CLightmapBuilderScene::TexelFace faces[] = {{0, &first}, {1, &second}};
        static_cast<CLightmapBuilderScene&>(*scene).lightTexels(LightQuantities::side, channel, object, faces, nullptr);
    };

    RayScene alone;
    alone.add(land);
    alone.add(sheet);
    std::vector<float> light;
    const auto castRays = [&] {
        light.assign(size_t{Sheet::texels} * Sheet::texels, 0);
        for (uint32_t i = 0; i < light.size(); ++i) {
            const CVector3 place = Sheet::placeOf(i);
            alone.cast(light[i], {place, -Sheet::sun}, 10000, tarvix::ITarvix::fromSurface);
            for (const CVector3& lamp : Sheet::lamps) {
                // The lamps hang at 12 or higher and the sheet lies at 0.5, so the distance is
                // never near zero and the division is sound.
                const float distance = length(place - lamp);
                // This ray starts at the lamp and ends 0.001 short of the texel, since the sheet
                // itself would otherwise count as a hit.
                alone.cast(light[i], {lamp, (place - lamp) / distance}, distance - 0.001f, tarvix::ITarvix::fromLight);
            }
        }
        alone.tarvix.flush();
    };
    const double result = bench::processorRatio(lightPage, castRays);
    // Has to wait until the ratio is measured, since it takes the land out of the scene.
    remarkOnSky(*opened, static_cast<CLightmapBuilderScene&>(*scene));
    remarkOnLayout();
    return result;
}

namespace {

// A page as it could be stored at its shortest: its levels one by one, each to be unpacked into its place.
class PackedPage {
public:
    // Reads every level of the page and keeps just the packed bytes and the description of level
    // 0, from which unpack creates a texture of the same size, format and number of levels.
    explicit PackedPage(CTextureBase& texture) {
        const ComPtr<IDirect3DBaseTexture9> page = texture.getBaseTexture();
        form_ = describe(*surfaceOf(*page, 0, 0));
        for (DWORD i = 0; i < page->GetLevelCount(); ++i) {
            const LockedSurface surface(surfaceOf(*page, 0, i), D3DLOCK_READONLY);
            // Packs the rows with their pitch in one piece. Unpacking counts on the new texture
            // having the same pitch at this level.
            levels_.push_back(compressToBuffer(surface.row(0), sizeOf(surface)));
        }
    }

    TexturePtr unpack(CTextureManager& textures) const {
        TexturePtr texture = textures.createTexture(form_.Width, form_.Height, levels_.size(), form_.Format);
        for (uint32_t i = 0; i < levels_.size(); ++i) {
            const LockedSurface surface(surfaceOf(*texture->getBaseTexture(), 0, i));
            decompressBuffer(levels_[i], surface.row(0), sizeOf(surface));
        }
        return texture;
    }

private:
    size_t sizeOf(const LockedSurface& surface) const {
        // DXT1 stores blocks of 4 x 4 texels, so a row of memory covers four lines: 512 lines make
        // 128 rows, and a level of 2 lines still takes one.
        const uint32_t rows = form_.Format == D3DFMT_DXT1 ? (surface.height() + 3) / 4 : surface.height();
        return size_t{rows} * surface.pitch();
    }

    D3DSURFACE_DESC form_;
    std::vector<std::string> levels_;
};

// Soft light with a hard shadow, as lightmaps have.
LightmapLevels paintLight(uint32_t edge) {
    LightmapLevels levels;
    for (ColorGrid& level : levels) {
        level = {edge, edge, std::vector<ColorRGB>(size_t{edge} * edge)};
        for (uint32_t i = 0; i < level.texels.size(); ++i) {
            const float x = static_cast<float>(i % edge) / static_cast<float>(edge),
                        y = static_cast<float>(i / edge) / static_cast<float>(edge);
            // Past the line x + y = 1.1 the light drops from 1.3 to 0.2. The waves add up to 0.2
            // either way, so values range from about 0 to 1.5 and go beyond 1.
            const float light = (x + y > 1.1f ? 0.2f : 1.3f) + 0.2f * std::sin(20 * x) * std::cos(17 * y);
            level.texels[i] = {light, light * 0.9f, light * 0.7f};
        }
        edge /= 2;
    }
    return levels;
}

}  // namespace

// Reads the pages of four stored lightmaps into textures, against unpacking the same pages from
// their packed bytes. Writing and packing happen before the measurement.
FIGURE("baking.load", 1.2) {
    BenchHost host;
    const auto opened = host.open();
    Textures& textures = static_cast<CRenderer&>(*opened).effects().textures();
    CLightmapsSet set(textures);
    for (int i = 0; i < 4; ++i) set.addLightmap(paintLight(512), {});
    CMemoryWriteStream stored;
    CChunkWriter writer(stored);
    set.write(writer);
    std::vector<PackedPage> pages;
    // There are two pages for each lightmap. The created texture is a temporary that lasts until
    // PackedPage has read it.
    for (uint32_t slot = 0; slot < 2 * set.getLightmapCount(); ++slot) pages.emplace_back(*set.createPageTexture(slot));

    const std::vector<bool> all(pages.size(), true);
    return bench::ratio(
        [&] {
            // Reading moves the stream on, so each run needs a new one that starts at the
            // beginning.
            CMemoryReadStream stream(stored.bytes);
            CChunkReader reader(stream);
            CLightmapsSet::readPageTextures(textures, reader, all);
        },
        [&] {
            // Keeps the textures until the end of the run, so that all pages exist at once.
            std::vector<TexturePtr> unpacked;
            for (const PackedPage& page : pages) unpacked.push_back(page.unpack(textures.manager()));
        });
}
