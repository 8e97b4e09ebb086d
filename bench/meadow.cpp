/*
 * Three figures for a field of 50,176 plants made from a picture. The first draws it through the
 * renderer against a hand-written loop of three draw calls; the other two use the null device and
 * compare a turn of the camera and a step of swaying with copying ready data into buffers. View
 * owns a scene, a camera view and the frame around it. Field puts the renderer's own plant object
 * into that scene, while PlainField adds nothing to its scene and draws from the view's callback.
 */
#include "benchhost.h"
#include "core/defaultstates.h"
#include "core/scopedrenderstate.h"
#include "detailed/plants.h"
#include "detailed/plantshaders.h"
#include "figure.h"
#include "foundation/streams.h"
#include "host/camera.h"
#include "host/text.h"
#include "image/png.h"
#include "tests/detailed/groundtext.h"

#include <cstring>
#include <fstream>

// A field of 50,000 plants of three kinds, all of them in view.

namespace {

using namespace renderer;

using PlainPlants = CPlants<CDOTransformerBent, CDOStaticAnimator>;

constexpr uint32_t edge = 224;  // of the picture; each of its pixels is a plant
constexpr const WChar* prefabs[] = {u"turf", u"daisy", u"grass"};

const std::string ground = describeSquare(40);

WText paintPicture() {
    image::Picture picture = {edge, edge, {}};
    // Blue runs 1, 2, 3, 1 and so on over the pixels, so the kinds mix evenly: 16,726 pixels hold
    // 1, and 16,725 each hold 2 and 3.
    for (uint32_t i = 0; i < edge * edge; ++i)
        picture.rgba.insert(picture.rgba.end(), {0, 0, static_cast<uint8_t>(i % std::size(prefabs) + 1), 255});
    const std::vector<uint8_t> file = image::writePng(picture);
    const std::string path = USER_FOLDER "/meadow.png";
    // The temporary stream closes at the end of this statement, so the file is complete before its
    // path is used.
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(file.data()), std::ssize(file));
    return host::toWide(path);
}

// A scene with a camera above the field.
struct View {
    explicit View(IRenderer& renderer)
        : renderer(renderer),
          scene(renderer.createScene()),
          view(scene->createView(renderer.getPrimarySurface(), nullptr, nullptr)) {
        scene->setAmbientColor({1, 1, 1});
        // Straight down on (20, 0, 20) from height 42. The up vector has to be z, since y is
        // parallel to that line of sight. The view must exist by now.
        look(0);
    }

    // Down; with `ahead`, farther to where the field ends.
    void look(float ahead) { host::lookAt(*view->getCamera(), {20, 42, 20}, {20, 0, 20 + ahead}, {0, 0, 1}); }
    uint32_t render(ISceneView::IRenderCallback* callback = nullptr) {
        SCENE_RENDER_STAT statistics;
        renderer.beginScene();
        view->render({}, nullptr, false, &statistics, callback);
        renderer.endScene();
        finish(*static_cast<CRenderer&>(renderer).core().device());
        return statistics.triangles;
    }

    IRenderer& renderer;
    ReleasePtr<IScene> scene;
    ReleasePtr<ISceneView> view;
};

struct Field : View {
    Field(IRenderer& renderer, bool sways) : View(renderer) {
        CMemoryReadStream source(ground);
        IGeneric* importData = nullptr;
        meadow = sways ? static_cast<IGeometryDetailedObject*>(
                             renderer.createDetailedObjectAnim(true, &source, nullptr, &importData))
                       : renderer.createDetailedObjectStatic(true, &source, nullptr, &importData);
        // The import data is needed until the prefabs are set; the owner releases it when the
        // constructor ends.
        const ReleasePtr<IGeneric> owner(importData);
        // PlainField uses the same picture, ground text and prefabs, which makes the two fields
        // alike.
        meadow->generatePlants(paintPicture().c_str(), nullptr, importData);
        for (uint32_t type = 0; type < std::size(prefabs); ++type)
            meadow->setPlantTypePrefab(type, prefabs[type], importData);
        scene->addGeometry(meadow);
    }

    IGeometryDetailedObject* meadow;  // its scene ends it
};

// The same plants, drawn with three calls and nothing else.
class PlainField final : public View, ISceneView::IRenderCallback {
public:
    explicit PlainField(CRenderer& renderer)
        : View(renderer),
          device_(*renderer.core().device()),
          plants_(renderer.geometry(), {}),
          shaders_(getPlantShaders(renderer.effects(), {FogType::none, 1, 0, false}, PlantPass::colors)) {
        CMemoryReadStream description(ground);
        CMatrix world;
        CImportData source(description, &world);
        plants_.generate(*scanTextureOverMesh(renderer.core(), paintPicture().c_str(), source.mesh, nullptr), source);
        for (uint32_t type = 0; type < std::size(prefabs); ++type) plants_.setPrefab(type, prefabs[type]);
        plants_.buildBuffers();
        plants_.refreshColors();
        // Goes in the order of types(), so that indices_[i] belongs to type i in drawNormal.
        for (const CPlantType& type : plants_.types()) addIndices(renderer.core(), type);

        // Stream 0 takes 12 + 8 + 12 = 32 bytes a vertex and stream 1 takes 12; the strides in
        // drawNormal have to match.
        constexpr D3DVERTEXELEMENT9 elements[] = {
            {0, 0, D3DDECLTYPE_FLOAT3, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_POSITION, 0},
            {0, 12, D3DDECLTYPE_FLOAT2, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_TEXCOORD, 0},
            {0, 20, D3DDECLTYPE_FLOAT3, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_POSITION, 1},
            {1, 0, D3DDECLTYPE_FLOAT3, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_COLOR, 0},
            D3DDECL_END(),
        };
        device_.CreateVertexDeclaration(elements, layout_.put());
    }

    // The view calls back into drawNormal during the frame. The callback base is private, so this
    // can be passed as one inside the class alone.
    void render() { View::render(this); }

private:
    void addIndices(Core& core, const CPlantType& type) {
        const auto vertexCount = static_cast<uint32_t>(type.prefab->mesh().vertices.size());
        std::vector<uint32_t> indices;
        // Repeats the prefab's faces for each plant, moved on by its vertices: with 8 vertices,
        // corner 3 of plant 2 becomes 2 * 8 + 3 = 19.
        for (uint32_t plant = 0; plant < type.plantCount(); ++plant)
            for (const TexturedMesh::Face& face : type.prefab->mesh().faces)
                for (const uint16_t corner : face) indices.push_back(plant * vertexCount + corner);
        const auto size = static_cast<uint32_t>(indices.size() * sizeof(uint32_t));
        // Sixteen bits would not do: 16,725 plants of just four vertices already make 66,900.
        indices_.push_back(core.indexBuffers().createDynamic32(size));
        std::memcpy(indices_.back()->lockDiscard(), indices.data(), size);
        indices_.back()->unlock();
    }

    void* query(uint32_t) override { return nullptr; }
    void drawRBuffer() override {}
    void drawNormal() override {
        CMatrix4 viewProjection;
        view->getCamera()->getViewProjection(&viewProjection);
        const CVector4 light = {1, 1, 1, 1};
        device_.SetVertexShader(shaders_.vertexShader.get());
        device_.SetPixelShader(shaders_.pixelShader.get());
        device_.SetVertexDeclaration(layout_.get());
        setVertexShaderMatrix(device_, viewProjection);
        device_.SetVertexShaderConstantF(4, &light.x, 1);
        // The three guards live to the end of the method, so their states hold for all the draws
        // below and are put back afterwards.
        const ScopedAlphaTest cut(device_);
        const ScopedRenderState alpha(device_, D3DRS_ALPHAREF, 200, getDefaultRenderState(D3DRS_ALPHAREF));
        const ScopedRenderState culling(device_, D3DRS_CULLMODE, D3DCULL_NONE, D3DCULL_CCW);
        for (size_t i = 0; i < indices_.size(); ++i) {
            const CPlantType& type = plants_.types()[i];
            type.texture->prepare(TextureKind::flat);
            device_.SetStreamSource(0, type.vertices->get(), 0, 32);
            device_.SetStreamSource(1, type.colorStream->get(), 0, 12);
            device_.SetIndices(indices_[i]->get());
            device_.SetTexture(0, type.texture->getD3DTexture(TextureKind::flat));
            const TexturedMesh& shape = type.prefab->mesh();
            // One call covers the whole type, because its index buffer holds the faces of all its
            // plants.
            device_.DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0,
                                         static_cast<UINT>(shape.vertices.size() * type.plantCount()), 0,
                                         static_cast<UINT>(shape.faces.size() * type.plantCount()));
        }
    }

    IDirect3DDevice9& device_;
    PlainPlants plants_;
    PlantShaders shaders_;
    ComPtr<IDirect3DVertexDeclaration9> layout_;
    std::vector<std::shared_ptr<CIndexBufferDynamic>> indices_;
};

}  // namespace

FIGURE("details.draw", 1.1) {
    BenchHost host;
    const auto renderer = host.open(160, 120);  // small, so that pixels cost little
    Field field(*renderer, false);
    PlainField plain(static_cast<CRenderer&>(*renderer));
    field.render();
    plain.render();
    bench::remark("details.draw: plain calls take " + std::to_string(bench::milliseconds([&] { plain.render(); })) +
                  " ms");
    return bench::ratio([&] { field.render(); }, [&] { plain.render(); }, 31);
}

// Without drawing, which takes far longer than what is measured here.

FIGURE("details.turn", 2) {
    BenchHost host("<renderer><NullDev/></renderer>");
    const auto renderer = host.open(640, 480);
    Field field(*renderer, false);
    const uint32_t triangles = field.render();
    field.look(4);
    // The timing below needs two views that show different plants; with equal ones the ratio would
    // say nothing about turning.
    if (field.render() == triangles) throw std::runtime_error("the same plants are in view");
    // The frame's index bytes are shared among three buffers: 300,000 triangles make 3,600,000
    // bytes, 1,200,000 for each.
    const std::vector<uint8_t> ready(size_t{triangles} * 3 * sizeof(uint32_t) / std::size(prefabs));
    std::vector<std::shared_ptr<CIndexBufferDynamic>> buffers;
    for (size_t i = 0; i < std::size(prefabs); ++i)
        buffers.push_back(static_cast<CRenderer&>(*renderer).core().indexBuffers().createDynamic32(
            static_cast<uint32_t>(ready.size())));
    float ahead = 0;
    const auto turn = [&] {
        // Looks at 0, 4, 0, 4 in turn. The last look above was at 4, so the first turn already
        // changes the view.
        field.look(std::exchange(ahead, 4 - ahead));
        field.render();
    };
    const auto copy = [&] {
        for (const auto& buffer : buffers) {
            std::memcpy(buffer->lockDiscard(), ready.data(), ready.size());
            buffer->unlock();
        }
    };
    return bench::ratio(turn, copy, 51);
}

FIGURE("details.sway", 2) {
    BenchHost host("<renderer><NullDev/></renderer>");
    const auto renderer = host.open(640, 480);
    Field field(*renderer, true);
    constexpr size_t entrySize = 16;
    std::vector<std::vector<uint8_t>> ready;
    std::vector<std::shared_ptr<CVertexBufferDynamic>> buffers;
    for (uint32_t type = 0; type < std::size(prefabs); ++type) {
        // Counts each vertex of each plant of the type: 8 vertices and 16,725 plants make 133,800
        // entries, or 2,140,800 bytes.
        const size_t vertexCount =
            size_t{field.meadow->getPlantTypePrefab(type)->getVertexCount()} * field.meadow->getPlantCount(type);
        // Zeros will do, as the size of the copy matters here and not its content.
        ready.emplace_back(vertexCount * entrySize);
        buffers.push_back(static_cast<CRenderer&>(*renderer).core().vertexBuffers().createDynamic(
            static_cast<uint32_t>(vertexCount * entrySize)));
    }
    const auto sway = [&] {
        // The step comes before the frame, so that the render after it works with the new state.
        field.meadow->update(33000);
        field.render();
    };
    const auto copy = [&] {
        for (size_t i = 0; i < buffers.size(); ++i) {
            std::memcpy(buffers[i]->lockDiscard(), ready[i].data(), ready[i].size());
            buffers[i]->unlock();
        }
    };
    sway();
    return bench::ratio(sway, copy, 51);
}
