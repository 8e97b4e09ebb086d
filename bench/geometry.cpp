/*
 * Two figures for meshes on their way into device buffers. The first times the whole import, from
 * a text through welding, face ordering and checking to buffers, against parsing that text alone.
 * The second saves an imported mesh once into memory, then times reading it back and filling
 * buffers against a plain copy into arrays and buffers. Kit holds the renderer, the effect and the
 * buffers of the latest run for both.
 */
#include "benchhost.h"
#include "figure.h"
#include "foundation/streams.h"
#include "geomath/fitboxes.h"
#include "geometry/import/facetree.h"
#include "geometry/import/importmaterials.h"
#include "geometry/import/importmesh.h"
#include "geometry/meshbuffers.h"
#include "tests/geometry/import/meshtext.h"
#include "tests/geometry/plaineffect.h"

#include <cstring>

using namespace renderer;

// A mesh with 200,000 faces on its way into the buffers.

namespace {

constexpr int fieldSize = 316, materialCount = 5;

struct Kit {
    Kit() { effect.streams = {0, CStreamDescriptor::firstUV}; }

    Core& core() { return static_cast<CRenderer&>(*opened).core(); }

    // As a static geometry is made from its description.
    CGeomImportDataStatic import(std::string_view text) {
        auto& textures = static_cast<CTextureLibrary&>(*opened->getTextureLibrary());
        ImportedMesh mesh = importMesh(loadDescription(text), MeshUse::object, textures, nullptr);
        CGeomImportDataStatic data;
        for (ImportedMaterial& material : mesh.materials) data.add(std::move(material.mesh));
        // Built before welding. Its ranges belong to the materials by index, so the order of the
        // materials must not change before the loop.
        const FaceTree tree = buildFaceTree(data);
        for (uint32_t i = 0; i < data.materials.size(); ++i) {
            data[i].weldVertices();
            data[i].optimizeFaceRanges(tree.ranges[i]);
            // The fitted box is not kept; the step is here for the time that it takes.
            fitObbToPoints(data[i].mesh().positions);
        }
        data.requireValidMesh(limits);
        fillBuffers(data);
        return data;
    }

    void fillBuffers(const CGeomImportData& data) {
        buffers.clear();
        for (const auto& material : data.materials)
            buffers.push_back(buildMaterialInfoBuffers(core(), "field", *material, &effect));
    }

    // Members are destroyed from the last to the first: the buffers go before the renderer, and
    // the renderer before its host.
    BenchHost host;
    ReleasePtr<IRenderer> opened = host.open();
    PlainEffect effect;
    CImportSystem limits;
    std::vector<MeshBuffers> buffers;
};

// What has to be done for a saved mesh in any case: its arrays are read, and vertices and indices packed.
struct PlainVertex {
    CVector3 position;
    D3DCOLOR normal;
    CVector2 uv;
};

void loadPlainly(Core& core, const CGeomImportDataStatic& data, std::string_view bytes,
                 std::vector<std::shared_ptr<void>>& buffers) {
    buffers.clear();
    // Takes the type and length from its argument, not the values, and moves on through the bytes.
    // They are read in sequence from the start without regard to the saved layout, so the amount
    // of work counts here, not what the values are. There have to be enough bytes for all the
    // calls.
    const auto take = [&]<typename T>(const std::vector<T>& like) {
        std::vector<T> values(like.size());
        const size_t size = values.size() * sizeof(T);
        std::memcpy(values.data(), bytes.data(), size);
        bytes.remove_prefix(size);
        return values;
    };
    for (const auto& material : data.materials) {
        const MaterialMesh& mesh = material->mesh();
        const auto positions = take(mesh.positions);
        take(mesh.positionIds);
        const auto normals = take(std::vector<CVector3>(positions.size()));
        const auto coords = take(std::vector<CVector2>(positions.size()));
        const auto faces = take(mesh.faces);

        const auto vertexBuffer = core.vertexBuffers().createStaticOrThrow(
            static_cast<uint32_t>(positions.size() * sizeof(PlainVertex)), false);
        auto* vertex = static_cast<PlainVertex*>(vertexBuffer->lock());
        for (size_t i = 0; i < positions.size(); ++i) *vertex++ = {positions[i], packVector(normals[i]), coords[i]};
        vertexBuffer->unlock();
        const auto indexBuffer =
            core.indexBuffers().createStaticOrThrow(static_cast<uint32_t>(faces.size() * 3 * sizeof(uint16_t)), false);
        auto* index = static_cast<uint16_t*>(indexBuffer->lock());
        for (const Face& face : faces) {
            // Sixteen bits hold corners up to 65,535, so a material can have at most 65,536
            // vertices.
            for (const uint32_t corner : face) *index++ = static_cast<uint16_t>(corner);
        }
        indexBuffer->unlock();
        // A shared_ptr to void keeps buffers of both kinds in one list and still destroys each as
        // its own type.
        buffers.push_back(vertexBuffer);
        buffers.push_back(indexBuffer);
    }
}

}  // namespace

FIGURE("geometry.import", 1.6) {
    Kit kit;
    const std::string text = describeField(fieldSize, materialCount);
    // Parsing is part of both sides, so the limit of 1.6 leaves 0.6 of the parsing time for all
    // that follows it.
    return bench::ratio([&] { kit.import(text); }, [&] { loadDescription(text); }, 7);
}

FIGURE("geometry.load", 1.5) {
    Kit kit;
    const CGeomImportDataStatic data = kit.import(describeField(fieldSize, materialCount));
    CMemoryWriteStream file;
    CChunkWriter writer(file);
    data.write(writer);
    std::vector<std::shared_ptr<void>> plainBuffers;
    return bench::ratio(
        [&] {
            CMemoryReadStream stream(file.bytes);
            CChunkReader reader(stream);
            kit.fillBuffers(CGeomImportDataStatic(reader));
        },
        [&] { loadPlainly(kit.core(), data, file.bytes, plainBuffers); });
}
