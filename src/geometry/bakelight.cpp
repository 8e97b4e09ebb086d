/*
 * Bakes light for a mesh into lightmap pages and into values at vertices. bakeLight checks the
 * mesh against the scene's object, then LightBake lights the faces batch by batch and keeps the
 * finished pictures in one CFacePictures for each lightmap type. The caller's PageLayout sorts
 * these into pages, which storePages rasterizes and turns into texture coordinates. Vertex
 * lighting is a separate path, for chosen materials or when the request has no densities. Faces
 * are numbered through the whole mesh, and `offsets_` leads from a material to its first.
 */
#include "geometry/bakelight.h"

#include "foundation/errors.h"
#include "foundation/math.h"
#include "foundation/progress.h"
#include "geomath/rotation.h"
#include "geometry/materiallist.h"
#include "lighting/facelighting.h"
#include "lighting/lightmapbuilderscene.h"

namespace renderer {

namespace {

using CMaterial = CGeomImportData::CMaterial;
using FaceLightings = std::vector<std::unique_ptr<CFaceLighting>>;

// Light would end up on other faces, and nobody could tell why.
void requireSameFaces(ILightmapObject& object, const CGeomImportData& mesh) {
    auto& baked = *queryInterface<IBaseMesh>(&object);
    const uint32_t* corner = baked.getFaces();
    // Counts come first, so that the walk below cannot run past the baked faces.
    bool isSame = baked.getFaceCount() == mesh.getFaceOffsets().back();
    for (size_t material = 0; isSame && material < mesh.materials.size(); ++material) {
        const MaterialMesh& own = mesh.materials[material]->mesh();
        // Positions must match exactly and in the same order of materials, faces and corners. `&=`
        // does not short-circuit, so `corner` keeps in step even after a difference.
        for (const Face& face : own.faces)
            for (const uint32_t vertex : face) isSame &= own.positions[vertex] == baked.getVertices()[*corner++];
    }
    if (!isSame) throw gen_exception("the mesh has changed since it was put into the bake scene");
}

// A face on its own plane, `scale` times as large.
std::array<CVector2, 3> layFlat(const CVector3& a, const CVector3& b, const CVector3& c, float scale) {
    const CVector3 normal = cross(b - a, c - a);
    // Written as a negation so that NaN from broken positions is refused too. The length is twice
    // the face's area.
    if (!(length(normal) >= 1e-8f)) throw gen_exception("too thin triangle");
    const auto [u, v] = buildOrthonormalBasis(normalizeVector3(normal));
    // u and v are perpendicular unit vectors in the plane, so shapes are kept: an edge of 2 units
    // at scale 10 becomes 20 texels long.
    const auto place = [&](const CVector3& corner) { return CVector2{dot(corner, u), dot(corner, v)} * scale; };
    return {place(a), place(b), place(c)};
}

// How many texels a unit of a face gets. One that no page has room for is lit with a few, which are enough to say so.
float chooseDensity(const CVector3& a, const CVector3& b, const CVector3& c, float wanted) {
    constexpr float longestEdge = 3 * largestPage, few = 16;  // directions take half of the texels
    const float texels = std::max({length(b - a), length(c - b), length(a - c)}) * wanted;
    // Beyond the limit the density shrinks until the longest edge has 16 texels: 2 units at a
    // wanted 10000 make 20000 texels, so the density becomes 10000 * 16 / 20000 = 8.
    return texels <= longestEdge ? wanted : wanted * few / texels;
}

// Carries one bake through its steps. It refers to the request and the mesh without owning them,
// so both must outlive it.
class LightBake {
public:
    // The cast is unchecked: the request's scene has to be a CLightmapBuilderScene.
    LightBake(const BakeRequest& request, const CGeomImportData& mesh)
        : request_(request),
          scene_(static_cast<CLightmapBuilderScene&>(request.scene)),
          mesh_(mesh),
          offsets_(mesh.getFaceOffsets()) {}

    // This is what takes the time. The pictures for each type, in the order of `users`.
    std::vector<CFacePictures> lightFaces(const LightUsers& users) const {
        std::vector<CFacePictures> pictures;
        for (const auto& [type, materials] : users) pictures.emplace_back(request_, type, offsets_.back());
        // A mask for each material, joined from the types that want it, so that one pass of
        // lighting serves them together. 0 means that no type wants the material and it is
        // skipped.
        std::vector<uint32_t> quantities(mesh_.materials.size());
        for (const auto& [type, materials] : users)
            for (const uint32_t material : materials) quantities[material] |= type.getTexelSize();
        // Progress is measured in surface area, counting just the materials that get lit, so that
        // the shares add up to 1.
        float area = 0, done = 0;
        for (size_t i = 0; i < quantities.size(); ++i)
            if (quantities[i]) area += mesh_.materials[i]->getSurfaceArea();

        for (uint32_t i = 0; i < quantities.size(); ++i) {
            if (!quantities[i]) continue;
            // The mean area of the material's faces, which spares measuring them one by one.
            const float ofFace =
                mesh_.materials[i]->getSurfaceArea() / static_cast<float>(offsets_[i + 1] - offsets_[i]);
            for (uint32_t first = offsets_[i]; first < offsets_[i + 1];) {
                const FaceLightings lights = prepareFaces(i, first);
                const float own = ofFace * static_cast<float>(lights.size());
                // With an area of 40 in all, 10 done and a batch of 5, this part starts at 0.25
                // and takes 0.125.
                CProgressPart part(request_.progress, done / area, own / area);
                lightTexels(quantities[i], first, lights, request_.progress ? &part : nullptr);
                for (size_t kind = 0; const auto& [type, materials] : users) {
                    // Pictures are made before the batch ends, because `lights` and its texels are
                    // freed with this turn of the loop.
                    if (std::ranges::find(materials, i) != materials.end())
                        for (uint32_t face = 0; face < lights.size(); ++face)
                            pictures[kind].add(first + face, *lights[face]);
                    ++kind;
                }
                // A batch holds at least one face, so the loop comes to an end.
                first += static_cast<uint32_t>(lights.size());
                done += own;
            }
        }
        if (request_.progress) request_.progress->report(1);
        return pictures;
    }

    void storePages(const CFacePictures& pictures, std::span<const uint32_t> materials, std::span<const FacePage> pages,
                    CLightmapsSet& lightmaps, BakedLight& result) const {
        std::vector<uint32_t>& lightmapOf = result.lightmapOf[pictures.type()];
        // Faces that end up on no page keep this mark, which the search for a lit face below
        // depends on.
        lightmapOf.assign(offsets_.back(), BakedLight::noLightmap);
        std::vector<CVector2> coords(size_t{offsets_.back()} * 3);
        for (const auto& [group, faces, place] : pages) {
            // A width of 0 stands for the empty page that CFacePictures::layOut returns when no
            // atlas could be made. The group is reported and its faces stay without a lightmap.
            if (place.width == 0) {
                result.tooLarge.insert(group);
                continue;
            }
            const LightmapLevels levels =
                rasterizeLightmapPage(pictures.type(), place.width, place.height, pictures.getSignals(faces),
                                      place.coords, request_.atlas.border);
            const uint32_t lightmap = lightmaps.addLightmap(levels, pictures.type());
            for (size_t corner = 0; corner < place.coords.size(); ++corner) {
                const uint32_t face = faces[corner / 3];
                // Page coordinates count from texel centres and texture coordinates from the
                // page's edge. On a page 64 wide, 0 becomes 0.5 / 64, about 0.0078.
                const CVector2 texel = place.coords[corner] + CVector2{0.5f, 0.5f};
                lightmapOf[face] = lightmap;
                // A page lists its faces in its own order; this puts their corners back in the
                // order of the mesh, three to a face.
                coords[size_t{face} * 3 + corner % 3] = {texel.x / static_cast<float>(place.width),
                                                         texel.y / static_cast<float>(place.height)};
            }
        }
        for (const uint32_t material : materials) {
            const uint32_t first = offsets_[material], end = offsets_[material + 1];
            // The set names a single lightmap, that of the first lit face. The lightmap of each
            // face is in `lightmapOf`. A material without lit faces stores no set.
            uint32_t lit = first;
            while (lit < end && lightmapOf[lit] == BakedLight::noLightmap) ++lit;
            if (lit == end) continue;
            result.materials[material].store(
                LightmapCoords::UVSet{request_.channel,
                                      pictures.type(),
                                      lightmapOf[lit],
                                      {coords.begin() + size_t{first} * 3, coords.begin() + size_t{end} * 3}});
        }
    }

    void lightVertices(const CMaterial& mesh, std::span<const LightmapType> types, LightmapCoords& result) const {
        if (types.empty()) return;
        uint32_t quantities = 0;
        for (const LightmapType& type : types) quantities |= type.getTexelSize();
        // Vertices that belong together are lit once: `first` names one vertex for each group, and
        // `groupOf` leads from a vertex to its group.
        const CMaterial::VertexGroups groups = mesh.groupVertices();
        std::vector<CVector3> positions, normals;
        for (const uint32_t vertex : groups.first) {
            positions.push_back(mesh.mesh().positions[vertex]);
            normals.push_back(CVertexInfo(mesh, vertex).getNormal());
        }
        // Positions, normals and records run in parallel, one for each group.
        std::vector<TexelLighting> lights(groups.first.size());
        scene_.lightVertexRecords(quantities, request_.channel, request_.object, lights, positions.data(),
                                  normals.data());

        const CMatrix& placement = CLightmapBuilderScene::surfaceOf(request_.object).placement();
        for (const LightmapType& type : types) {
            LightmapCoords::ValueSet plain = {request_.channel, type, false, {}},
                                     exponent = {request_.channel, type, true, {}};
            for (const uint32_t group : groups.groupOf) {
                // Converted with the group's first vertex, not the current one, so that vertices
                // of one group get equal values and no seam shows between them.
                const CVertexInfo vertex(mesh, groups.first[group]);
                const CVector4 value = rasterizeLightmapTexels(lights[group], type, vertex, placement);
                plain.values.push_back(convertLightmapTexel({value.x, value.y, value.z}, type));
                exponent.values.push_back(packSharedExponentColor({value.x, value.y, value.z}, type.isSigned()));
            }
            // Directions are stored in the plain form alone; other types get both, the shared
            // exponent first.
            if (!type.isDirection()) result.store(std::move(exponent));
            result.store(std::move(plain));
        }
    }

private:
    // Those of a material from `first` on. Texels take thirty times the memory of the pictures that they become, so
    // that only some faces have theirs at a time.
    FaceLightings prepareFaces(uint32_t material, uint32_t first) const {
        // Checked before a face is added, so a batch may exceed it by its last face, and a huge
        // face still gets a batch. With faces of 50000 texels, the third is still added at 100000
        // and the fourth is not.
        constexpr size_t manyTexels = 1 << 17;
        const MaterialMesh& mesh = mesh_.materials[material]->mesh();
        const auto detail = static_cast<float>(request_.detail);
        FaceLightings lights;
        size_t texels = 0;
        for (uint32_t face = first; face < offsets_[material + 1] && texels < manyTexels; ++face) {
            // `mesh.faces` counts from the material's start, while the densities are numbered
            // through the whole mesh.
            const auto& [a, b, c] = mesh.faces[face - offsets_[material]];
            const CVector3 &one = mesh.positions[a], &two = mesh.positions[b], &three = mesh.positions[c];
            const float density = chooseDensity(one, two, three, request_.atlas.density[face]);
            // A detail of 2 doubles the texels along both directions, about four times as many in
            // all. The chart size below grows with it to keep the proportion.
            const auto corners = layFlat(one, two, three, density * detail);
            lights.push_back(std::make_unique<CFaceLighting>(corners, request_.atlas.minChartSize * detail));
            texels += lights.back()->coverage().size();
        }
        return lights;
    }

    void lightTexels(uint32_t quantities, uint32_t first, const FaceLightings& lights,
                     IProgressCallback* progress) const {
        std::vector<CLightmapBuilderScene::TexelFace> faces;
        // The faces borrow the lightings, which have to stay alive until lightTexels returns.
        // Numbers follow on from `first`, as prepareFaces took the faces in order.
        for (const auto& light : lights) faces.push_back({first + static_cast<uint32_t>(faces.size()), light.get()});
        scene_.lightTexels(quantities, request_.channel, request_.object, faces, progress);
    }

    const BakeRequest& request_;
    CLightmapBuilderScene& scene_;
    const CGeomImportData& mesh_;
    const std::vector<uint32_t> offsets_;
};

}  // namespace

void CFacePictures::add(uint32_t face, CFaceLighting& light) {
    pictures_[face] = convertTexels(type_, light, CLightmapBuilderScene::surfaceOf(request_.object), face);
    // Kept here because getSignals needs the corners after the lighting has been freed with its
    // batch.
    corners_[face] = light.corners();
}

bool CFacePictures::isAnyLit(std::span<const uint32_t> faces) const {
    // An empty picture means that the face received no light.
    return std::ranges::any_of(faces, [&](uint32_t face) { return !pictures_[face].texels.empty(); });
}

std::vector<FaceSignal> CFacePictures::getSignals(std::span<const uint32_t> faces) const {
    std::vector<FaceSignal> signals;
    for (const uint32_t face : faces) {
        const ColorGrid& picture = pictures_[face];
        const auto& [a, b, c] = corners_[face];
        // The signal points into `pictures_`, so it holds until the picture is replaced. A null
        // pointer marks a dark face.
        signals.push_back(
            {picture.width, picture.height, picture.texels.empty() ? nullptr : &picture.texels[0].r, {a, b, c}});
    }
    return signals;
}

std::vector<float> CFacePictures::getDensities(std::span<const uint32_t> faces) const {
    // Directions are laid out at half the density: 8 texels a unit become 4.
    const float scale = type_.isDirection() ? 0.5f : 1;
    std::vector<float> densities;
    for (const uint32_t face : faces) densities.push_back(request_.atlas.density[face] * scale);
    return densities;
}

namespace {

// Dark faces that touch lit ones get a picture, too. Without room of their own, light that ends beside the common edge
// would go on to it and be cut off there.
void addDarkNeighbours(IBaseMesh& mesh, std::span<FaceSignal> signals) {
    // Static, because the signals still point to it after this function has returned.
    static constexpr float black[3] = {};
    // Face i of `mesh` must be the one that signal i describes.
    const std::span corners(mesh.getFaces(), 3 * signals.size());
    const auto place = [&](uint32_t vertex) {  // faces of different materials share no vertices
        const CVector3& position = mesh.getVertices()[vertex];
        return std::tuple(position.x, position.y, position.z);
    };
    // Complete before a signal changes, so black spreads by one face at most: a dark face that
    // touches a lit one gets a picture, its dark neighbour farther out does not.
    std::set<std::tuple<float, float, float>> lit;
    for (size_t i = 0; i < corners.size(); ++i)
        if (signals[i / 3].signal) lit.insert(place(corners[i]));
    for (size_t face = 0; face < signals.size(); ++face) {
        const auto isLit = [&](uint32_t vertex) { return lit.contains(place(vertex)); };
        // A picture of a single black texel.
        if (!signals[face].signal && std::ranges::any_of(corners.subspan(3 * face, 3), isLit))
            signals[face] = {1, 1, black, {}};
    }
}

}  // namespace

AtlasPage CFacePictures::layOut(IBaseMesh& mesh, std::span<const uint32_t> faces) const {
    const std::vector<float> densities = getDensities(faces);
    AtlasParams params = request_.atlas;
    // The copied parameters point to densities in the order of `faces`, since those of the request
    // are numbered through the whole mesh. `densities` has to live until the atlas is built.
    params.density = densities.data();
    std::vector<FaceSignal> signals = getSignals(faces);
    // Has to come before the atlas is built, which gives room according to the signals.
    addDarkNeighbours(mesh, signals);
    std::vector<CVector2> coords(faces.size() * 3);
    AtlasResult result;
    try {
        if (!request_.scene.getBuilder()->buildAtlasFromSignal(params, &mesh, coords.data(), sizeof(CVector2),
                                                               signals.data(), &result))
            return {};
    } catch (const AtlasSizeError&) {
        // Too large is an expected outcome here, so it gives an empty page rather than ending the
        // bake. Other exceptions pass through.
        return {};
    }
    return {result.width, result.height, std::move(coords)};
}

BakedLight bakeLight(const BakeRequest& request, const CGeomImportData& mesh, const CMaterialListBase& materials,
                     const std::vector<bool>& atVertices, const PageLayout& layOut, CLightmapsSet& lightmaps) {
    // Comes before the lighting, so that a stale mesh is refused before time is spent on it.
    requireSameFaces(request.object, mesh);
    const LightBake bake(request, mesh);
    BakedLight result;
    result.materials.resize(materials.size());
    // Without densities there are no pages, and the loop at the end lights the materials at their
    // vertices instead.
    if (request.atlas.density) {
        const LightUsers users = materials.collectLightmapTypes(atVertices);
        const std::vector<CFacePictures> pictures = bake.lightFaces(users);
        for (size_t kind = 0; const auto& [type, chosen] : users) {
            // `layOut` is the caller's function, not the member of CFacePictures. `pictures` is in
            // the order of `users`, so `kind` fits both.
            bake.storePages(pictures[kind], chosen, layOut(pictures[kind], chosen), lightmaps, result);
            ++kind;
        }
    }
    // One index serves the material list, `atVertices`, the mesh's materials and the result, so
    // they must share an order. Materials without an effect are passed over.
    for (uint32_t i = 0; i < materials.size(); ++i) {
        const CEffectImpl* const effect = materials.base(i).effect();
        if (effect && (atVertices[i] || !request.atlas.density))
            bake.lightVertices(*mesh.materials[i], effect->getLightInputKeys(), result.materials[i]);
    }
    return result;
}

}  // namespace renderer
