/*
 * Derives new meshes from a sphere or from loose corners and leaves its input unchanged.
 * displaceByBrightness returns bare corners, three to a triangle, which is the form that
 * makeFlatMesh takes to add normals and indices. makeCapsule keeps the sphere's normals and
 * indices as far as it can and only splits the equator.
 */
#include "overlay/shapegeometry.h"

#include "foundation/math.h"

namespace renderer {

ShapeGeometry makeCapsule(const ShapeGeometry& sphere, float length) {
    constexpr float tolerance = 0.00001f;
    const auto isBelow = [&](uint32_t vertex) { return sphere.vertices[vertex].position.y < -tolerance; };
    const auto isOnEquator = [&](uint32_t vertex) { return std::abs(sphere.vertices[vertex].position.y) <= tolerance; };
    const CVector3 up = {0, length / 2, 0};

    // A vertex of the equator goes up and leaves a copy of itself below.
    ShapeGeometry capsule = sphere;
    // Maps a vertex of the equator to its copy; the entries of other vertices stay 0 and must not
    // be used.
    std::vector<uint32_t> lowerCopies(sphere.vertices.size());
    for (uint32_t vertex = 0; vertex < sphere.vertices.size(); ++vertex) {
        ShapeVertex& moved = capsule.vertices[vertex];
        // With a length of 2, the equator vertex (1, 0, 0) moves to (1, 1, 0) and its copy lies at
        // (1, -1, 0).
        moved.position += isBelow(vertex) ? -up : up;
        if (!isOnEquator(vertex)) continue;
        lowerCopies[vertex] = static_cast<uint32_t>(capsule.vertices.size());
        capsule.vertices.push_back({sphere.vertices[vertex].position - up, moved.normal});
    }

    // The two faces at an edge of the equator bring a triangle each, which together close the gap between them.
    for (size_t face = 0; face < sphere.indices.size(); face += 3) {
        // Points into the sphere and not into the capsule, whose indices grow in this loop and may
        // move in memory.
        const uint32_t* corners = &sphere.indices[face];
        const bool isLower = isBelow(corners[0]) || isBelow(corners[1]) || isBelow(corners[2]);
        for (size_t i = 0; i < 3; ++i) {
            if (isLower && isOnEquator(corners[i])) capsule.indices[face + i] = lowerCopies[corners[i]];
        }
        for (size_t i = 0; i < 3; ++i) {
            const uint32_t a = corners[i], b = corners[(i + 1) % 3];
            if (!isOnEquator(a) || !isOnEquator(b)) continue;
            if (isLower) {
                // For an edge a to b, this triangle and the one from the upper face share the
                // diagonal from b to the copy of a. Each runs along its face's edge in the
                // direction that keeps the winding consistent across the seam.
                capsule.indices.insert(capsule.indices.end(), {lowerCopies[a], a, b});
            } else {
                capsule.indices.insert(capsule.indices.end(), {a, lowerCopies[a], lowerCopies[b]});
            }
            break;
        }
    }
    return capsule;
}

ShapeGeometry makeFlatMesh(std::span<const CVector3> corners) {
    ShapeGeometry mesh;
    mesh.vertices.reserve(corners.size());
    for (size_t i = 0; i + 2 < corners.size(); i += 3) {
        const CVector3 area = cross(corners[i + 1] - corners[i], corners[i + 2] - corners[i]);
        // A triangle without area has no direction to normalize, so it keeps the zero vector as
        // its normal.
        const CVector3 normal = area == CVector3() ? area : normalizeVector3(area);
        for (size_t corner = i; corner < i + 3; ++corner) {
            mesh.indices.push_back(static_cast<uint32_t>(corner));
            mesh.vertices.push_back({corners[corner], normal});
        }
    }
    return mesh;
}

std::vector<CVector3> displaceByBrightness(const ShapeGeometry& sphere,
                                           const std::function<ColorRGB(const CVector3& direction)>& colorAt) {
    std::vector<CVector3> points;
    for (const auto& [position, normal] : sphere.vertices) {
        const float distance = length(position);
        // The centre has no direction to ask a colour for, and dividing by its distance would
        // fail.
        if (distance < 0.000001f) {
            points.push_back({});
            continue;
        }
        const ColorRGB color = colorAt(position / distance);
        // The factor is the mean of the channels: (0.5, 1, 0) puts the point at half its distance.
        points.push_back(position * ((color.r + color.g + color.b) * 0.33333334f));
    }
    std::vector<CVector3> corners;
    for (size_t i = 0; i < sphere.indices.size(); i += 3) {
        const CVector3 face[] = {points[sphere.indices[i]], points[sphere.indices[i + 1]],
                                 points[sphere.indices[i + 2]]};
        // Only a face that has shrunk to the origin altogether is dropped; one with two corners
        // there stays and gets a zero normal later.
        if (face[0] == CVector3() && face[1] == CVector3() && face[2] == CVector3()) continue;
        corners.insert(corners.end(), std::begin(face), std::end(face));
    }
    return corners;
}

}  // namespace renderer
