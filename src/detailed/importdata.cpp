/*
 * Gets the ground of a meadow from a mesh description or a saved chunk, and finds places for
 * plants on it. scanTextureOverMesh loads a picture and hands the faces one by one to a
 * DensityScan, which turns the texels that are not black into positions and normals, grouped by
 * colour. The faces share the limits on work and plants, and passing one ends the scan without a
 * result. After an import from a description the entries stay empty until CPlants::generate fills
 * them.
 */
#include "detailed/importdata.h"

#include "core/rendererdevice.h"
#include "foundation/chunks.h"
#include "foundation/math.h"
#include "foundation/text.h"
#include "geomath/boxes.h"
#include "geomath/rasterizetriangle.h"

#include <d3dx9.h>
#include <cstring>

namespace renderer {

namespace {

CAabb3D boundsOf(const TexturedMesh& mesh) {
    if (mesh.vertices.empty()) return {};
    // Starts at a vertex and not at zero, or the box would reach to the origin. With x from 3 to 7
    // it has centre 5 and half extent 2.
    CBounds3D bounds = {mesh.vertices.front().position, mesh.vertices.front().position};
    for (const TexturedMesh::Vertex& vertex : mesh.vertices)
        bounds = {minimum(bounds.min, vertex.position), maximum(bounds.max, vertex.position)};
    return aabbFromBounds(bounds);
}

// The texels of a picture, as they repeat over the plane.
struct Picture {
    int32_t width, height;
    const uint8_t* texels;
    int32_t pitch;

    uint32_t colorAt(int32_t x, int32_t y) const {
        // % keeps the sign of the left side: at size 256, -1 stays -1 and becomes 255 by adding
        // 256. The second % brings the other values back below the size.
        const auto wrap = [](int32_t value, int32_t size) { return (value % size + size) % size; };
        uint32_t texel;
        std::memcpy(&texel, texels + ptrdiff_t{wrap(y, height)} * pitch + ptrdiff_t{wrap(x, width)} * 4, sizeof texel);
        // The top byte of X8R8G8B8 has no meaning and must go, or black might not compare equal to
        // 0.
        return texel & 0xFFFFFF;
    }
};

// Where the plants of a picture stand. A picture that repeats can mean more than anybody has memory or time for.
class DensityScan {
public:
    explicit DensityScan(const Picture& picture) : picture_(picture) {}

    // False when that is too much.
    bool addFace(const TexturedMesh::Vertex* const (&corners)[3]);

    DensitySampleMap samples;

private:
    static constexpr size_t mostPlants = 1 << 22;
    static constexpr double mostTexels = 1 << 28;  // to look at
    static constexpr float longestSide = 1 << 16;  // of a face, in texels: larger ones have no positions

    const Picture& picture_;
    size_t plants_ = 0;
    double texels_ = 0;
};

bool DensityScan::addFace(const TexturedMesh::Vertex* const (&corners)[3]) {
    CVector2 texels[3];
    for (int i = 0; i < 3; ++i) {
        const CVector2& uv = corners[i]->uv;
        // Minus a half puts texel centres on whole numbers: at width 256, u = 0.5 / 256 becomes 0.
        texels[i] = {uv.x * static_cast<float>(picture_.width) - 0.5f,
                     uv.y * static_cast<float>(picture_.height) - 0.5f};
    }
    const CVector2 box =
        maximum(maximum(texels[0], texels[1]), texels[2]) - minimum(minimum(texels[0], texels[1]), texels[2]);
    // Counts the box around the face, before a texel of it is read, so a face that is too large is
    // refused without the work.
    texels_ += double{box.x} * box.y;
    if (texels_ > mostTexels || std::max(box.x, box.y) > longestSide) return false;

    const CVector3 &p0 = corners[0]->position, &p1 = corners[1]->position, &p2 = corners[2]->position;
    const CVector3 normal = unitOrUp(cross(p1 - p0, p2 - p0));
    const CVector2 side0 = texels[0] - texels[2], side1 = texels[1] - texels[2];
    // Twice the area, with a sign that cancels out in the weights. For texels (4, 0), (0, 4) and
    // (0, 0) it is 16, and place (1, 1) gets weights 0.25, 0.25 and 0.5.
    const float area = side1.y * side0.x - side0.y * side1.x;
    // Without area the weights would be divided by zero. This is no reason to end the scan, hence
    // true.
    if (area == 0) return true;

    return !rasterizeTriangle(texels[0], texels[1], texels[2], [&](int32_t x, int32_t y) {
        const uint32_t color = picture_.colorAt(x, y);
        if (color == 0) return false;
        const CVector2 place = CVector2{static_cast<float>(x), static_cast<float>(y)} - texels[2];
        const float weight0 = (side1.y * place.x - place.y * side1.x) / area;
        const float weight1 = (place.y * side0.x - side0.y * place.x) / area;
        samples[color | 0xFF000000].push_back({weight0 * p0 + weight1 * p1 + (1 - weight0 - weight1) * p2, normal});
        return ++plants_ > mostPlants;
    });
}

}  // namespace

CImportData::CImportData(IReadStream& description, CMatrix* world) {
    CStreamReader reader(description);
    CGenFileNode root;
    root.load(reader);
    ImportedSimpleMesh imported = importSimpleMesh(root);
    mesh = std::move(imported.mesh);
    *world = matrixFromQuatTranslation(imported.rotation, imported.translation);
    // Takes out of the positions what world will add again. The bounds are computed after that, so
    // they lie in the space of the ground too.
    const CMatrix toLocal = invertRigidMatrix(*world);
    for (TexturedMesh::Vertex& vertex : mesh.vertices) vertex.position = transformPoint(vertex.position, toLocal);
    bounds = boundsOf(mesh);
}

CImportData::CImportData(CChunkReader& reader, uint32_t entryCount) {
    reader.openChunk();
    mesh = readTexturedMesh(reader);
    for (uint32_t i = 0; i < entryCount; ++i) {
        CPlantEntry& entry = entries.emplace_back();
        entry.key = reader.readValue<uint32_t>();
        entry.prefab = reader.readWideString();
        entry.normals = reader.readArray<CVector3>(reader.readValue<uint32_t>());
    }
    bounds = reader.readValue<CAabb3D>();
    reader.closeChunk();
}

// The constructor above reads in this order, so change both together. The number of entries is not
// written here: CPlants stores it earlier and passes it back as entryCount.
void CImportData::write(CChunkWriter& writer) const {
    writer.beginChunk(0);
    writeTexturedMesh(writer, mesh);
    for (const CPlantEntry& entry : entries) {
        writer.writeValue<uint32_t>(entry.key);
        writer.writeWideString(entry.prefab);
        writer.writeValue<uint32_t>(static_cast<uint32_t>(entry.normals.size()));
        writer.writeArray(entry.normals);
    }
    writer.writeValue<CAabb3D>(bounds);
    writer.endChunk();
}

std::optional<DensitySampleMap> scanTextureOverMesh(RendererDevice& device, const WChar* nativePicturePath,
                                                    const TexturedMesh& mesh, IErrorSink* sink) {
    ComPtr<IDirect3DTexture9> texture;
    const HRESULT result =
        device.createWithRecovery(RendererDevice::Recovery::final, {"geometrydetailedobject", 69}, [&] {
            // Keeps the size of the picture and filters nothing, as each texel can stand for a
            // plant. The scratch pool lies in main memory and can be locked.
            return D3DXCreateTextureFromFileExW(device.device(), nativePicturePath, D3DX_DEFAULT_NONPOW2,
                                                D3DX_DEFAULT_NONPOW2, 1, 0, D3DFMT_X8R8G8B8, D3DPOOL_SCRATCH,
                                                D3DX_FILTER_NONE, D3DX_FILTER_NONE, 0, nullptr, nullptr, texture.put());
        });
    D3DLOCKED_RECT locked;
    if (FAILED(result) || FAILED(texture->LockRect(0, &locked, nullptr, D3DLOCK_READONLY))) {
        const char* const reason = DXGetErrorString9A(result);
        if (sink) sink->report((u"can't load texture, reason: " + latin1ToWide(reason ? reason : "unknown")).c_str());
        return {};
    }
    D3DSURFACE_DESC desc;
    texture->GetLevelDesc(0, &desc);
    const Picture picture = {static_cast<int32_t>(desc.Width), static_cast<int32_t>(desc.Height),
                             static_cast<const uint8_t*>(locked.pBits), locked.Pitch};
    DensityScan scan(picture);
    const bool complete = std::ranges::all_of(mesh.faces, [&](const TexturedMesh::Face& face) {
        return scan.addFace({&mesh.vertices[face[0]], &mesh.vertices[face[1]], &mesh.vertices[face[2]]});
    });
    // Runs after a full scan and after one cut short. The texels must not be read from here on;
    // the samples hold no pointers to them.
    texture->UnlockRect(0);
    if (complete) return std::move(scan.samples);
    if (sink) sink->report(u"too many plants: the texture repeats too often over the mesh, or is too large");
    return {};
}

}  // namespace renderer
