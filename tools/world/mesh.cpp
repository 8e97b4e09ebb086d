/*
 * Turns faces of several shapes into the triangles of a Mesh. addFace(), addFlatFace() and
 * addOutline() all end in addTriangle(), which turns a triangle to the side of its normals, moves
 * it by the current matrix and lets it share corners with others of its piece. The matrix and the
 * followed bones are state that Moved and Following set while they exist. beginPiece() has to come
 * before the first face, as it sets the material that faces refer to.
 */
#include "mesh.h"

#include "foundation/math.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <stdexcept>

CMatrix makePlacement(const CVector3& at, float turn) {
    const float angle = turn * std::numbers::pi_v<float> / 180, sine = std::sin(angle), cosine = std::cos(angle);
    // The rows are the turned axes, then the place. At 90 degrees, the third row is (1, 0, 0):
    // what pointed along z now points along x.
    return {{{cosine, 0, -sine}, {0, 1, 0}, {sine, 0, cosine}, at}};
}

CVector2 layTexture(const CVector3& position, const CVector3& normal) {
    const CVector3 steepness = absolute(normal);
    if (steepness.y >= steepness.x && steepness.y >= steepness.z) return {position.x, -position.z};
    const bool facesX = steepness.x > steepness.z;
    const float across = facesX ? position.z : position.x;
    // Opposite walls count in opposite directions, so that a picture is not mirrored on one of
    // them. At z = 3 and y = 2, a normal along +x gives (3, -2), and one along -x gives (-3, -2).
    const bool growsToTheRight = facesX ? normal.x > 0 : normal.z < 0;  // for somebody in front of it
    return {growsToTheRight ? across : -across, -position.y};
}

MeshBuilder::Moved::Moved(MeshBuilder& builder, const CMatrix& matrix) : builder_(builder), before_(builder.matrix_) {
    // Combined with the matrix from before, so nested moves add up. The destructors restore the
    // older state, so these objects have to end in the reverse order of their beginning.
    builder.matrix_ = multiplyAffineMatrix(matrix, before_);
}

MeshBuilder::Following::Following(MeshBuilder& builder, std::span<const std::string> bones)
    : builder_(builder), before_(std::exchange(builder.followed_, {})) {
    for (const std::string& name : bones) builder.followed_.push_back(builder.findBone(name));
}

void MeshBuilder::beginPiece(const std::string& material) {
    const auto found = std::ranges::find(mesh_.materials, material);
    material_ = static_cast<uint32_t>(found - mesh_.materials.begin());
    if (found == mesh_.materials.end()) mesh_.materials.push_back(material);
    // Forgetting the corners and sides keeps the new piece from sharing vertices with the one
    // before.
    positions_.clear();
    sides_.clear();
}

void MeshBuilder::addFace(std::span<const Vertex> corners) {
    // A fan around the first corner: five corners give 0 1 2, 0 2 3 and 0 3 4. Fewer than three
    // give nothing.
    for (size_t i = 2; i < corners.size(); ++i) addTriangle(corners[0], corners[i - 1], corners[i]);
}

void MeshBuilder::addFlatFace(std::span<const CVector3> corners, const CVector3& normal) {
    std::vector<Vertex> vertices;
    for (const CVector3& corner : corners) vertices.push_back({corner, normal, layTexture(corner, normal)});
    addFace(vertices);
}

// Cuts off one corner after the other.
void MeshBuilder::addOutline(std::span<const CVector3> outline, const CVector3& normal) {
    std::vector<CVector3> left(outline.begin(), outline.end());
    const auto area = [&](const CVector3& a, const CVector3& b, const CVector3& c) {
        return dot(cross(b - a, c - a), normal);
    };
    float whole = 0;
    for (size_t i = 2; i < left.size(); ++i) whole += area(left[0], left[i - 1], left[i]);
    // The sum is negative if the corners run the other way round the normal. After reversing,
    // area() is positive where a corner points outwards.
    if (whole < 0) std::ranges::reverse(left);

    while (left.size() > 3) {
        const size_t count = left.size();
        size_t ear = 0;
        for (; ear < count; ++ear) {
            const CVector3 &a = left[(ear + count - 1) % count], &b = left[ear], &c = left[(ear + 1) % count];
            // A corner that points inwards, or lies on a straight line, cannot be cut off. Neither
            // can one whose triangle holds another corner, even on its edge.
            if (area(a, b, c) <= 0) continue;
            const auto isInside = [&](const CVector3& p) {
                return p != a && p != b && p != c && area(a, b, p) >= 0 && area(b, c, p) >= 0 && area(c, a, p) >= 0;
            };
            if (std::ranges::none_of(left, isInside)) break;
        }
        if (ear == count) throw std::runtime_error("an outline crosses itself");
        const CVector3 triangle[] = {left[(ear + count - 1) % count], left[ear], left[(ear + 1) % count]};
        addFlatFace(triangle, normal);
        left.erase(left.begin() + static_cast<ptrdiff_t>(ear));
    }
    addFlatFace(left, normal);
}

uint32_t MeshBuilder::findBone(const std::string& name) const {
    const auto found = std::ranges::find(mesh_.bones, name, &Mesh::Bone::name);
    if (found == mesh_.bones.end()) throw std::runtime_error("there is no bone '" + name + "' above");
    return static_cast<uint32_t>(found - mesh_.bones.begin());
}

void MeshBuilder::addBone(const Mesh::Bone& bone) {
    // Called only because it throws: so a parent always stands before its children.
    if (!bone.parent.empty()) findBone(bone.parent);
    mesh_.bones.push_back(bone);
}

void MeshBuilder::addLamp(const Mesh::Lamp& lamp) {
    mesh_.lamps.push_back({transformPoint(lamp.at, matrix_), lamp.color, lamp.range});
}

void MeshBuilder::addPortal(const std::array<CVector3, 4>& corners) {
    mesh_.portals.push_back(corners);
    for (CVector3& corner : mesh_.portals.back()) corner = transformPoint(corner, matrix_);
}

bool MeshBuilder::hasPlaces(size_t first) const {
    return std::ranges::all_of(std::span(mesh_.positions).subspan(first), [](const CVector3& position) {
        // One coordinate that is infinite or not a number spoils the whole sum, so one test does
        // for three.
        return std::isfinite(position.x + position.y + position.z);
    });
}

void MeshBuilder::wear(size_t first, float most) {
    for (size_t i = first; i < mesh_.positions.size(); ++i) {
        CVector3& place = mesh_.positions[i];
        // The shift depends on nothing but the place, so vertices of different pieces at the same
        // spot move together and no gap opens between them.
        place += CVector3{std::sin(5.3f * place.y + 3.1f * place.z + 1), std::sin(4.7f * place.x + 3.7f * place.z + 2),
                          std::sin(5.9f * place.y + 2.9f * place.x + 4)} *
                 most;
    }
}

void MeshBuilder::addTriangle(const Vertex& a, const Vertex& b, const Vertex& c) {
    constexpr float smallestArea = 1e-7f;  // in square metres: what is thinner has no front
    const CVector3 front = cross(b.position - a.position, c.position - a.position);
    if (length(front) < smallestArea) return;

    std::array<const Vertex*, 3> corners = {&a, &b, &c};
    // Callers need not care about the order of corners, since the normals decide which side is the
    // front.
    if (dot(front, a.normal + b.normal + c.normal) < 0) std::swap(corners[1], corners[2]);
    Mesh::Face face = {.positions = {}, .normals = {}, .uvs = {}, .material = material_};
    for (size_t i = 0; i < 3; ++i) {
        face.positions[i] = findPosition(transformPoint(corners[i]->position, matrix_));
        face.normals[i] = normalizeVector3(transformDirection(corners[i]->normal, matrix_));
        face.uvs[i] = corners[i]->uv;
    }
    const auto& [first, second, third] = face.positions;
    // findPosition() may have merged corners that lie very close together, which leaves no
    // triangle.
    if (first == second || second == third || third == first) return;
    const std::pair<uint32_t, uint32_t> sides[] = {{first, second}, {second, third}, {third, first}};
    // Two neighbours run along their common edge in opposite directions, as (4, 7) and (7, 4). If
    // a direction is taken already, the face gets three new positions, and its sides are not
    // recorded.
    if (std::ranges::any_of(sides, [&](const auto& side) { return sides_.contains(side); }))
        for (size_t i = 0; i < 3; ++i) face.positions[i] = addPosition(mesh_.positions[face.positions[i]]);
    else
        sides_.insert(std::begin(sides), std::end(sides));
    mesh_.faces.push_back(face);
}

uint32_t MeshBuilder::findPosition(const CVector3& position) {
    // 1.23456 and 1.23458 both become 12346 and share a vertex, which keeps the position of the
    // first.
    const auto place = [](float x) { return static_cast<int32_t>(std::lround(x * 10'000)); };
    const auto [found, isNew] = positions_.try_emplace({place(position.x), place(position.y), place(position.z)}, 0);
    if (isNew) found->second = addPosition(position);
    return found->second;
}

uint32_t MeshBuilder::addPosition(const CVector3& position) {
    mesh_.positions.push_back(position);
    // Grows together with positions, so one index serves both. A corner that is found again keeps
    // the bones it was first added with.
    mesh_.followed.push_back(followed_);
    return static_cast<uint32_t>(mesh_.positions.size() - 1);
}
