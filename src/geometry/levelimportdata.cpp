/*
 * Writes and reads the geometry that a level keeps for its host, as nested chunks whose order is
 * the same in both methods. Counts stand ahead of the arrays they belong to, so reading knows how
 * much to take. Indices are tested against their number of vertices before they are stored, and a
 * bad one ends the reading with an exception. Reading adds to the portals and faces already there,
 * so it wants a fresh object.
 */
#include "geometry/levelimportdata.h"

#include "foundation/chunks.h"
#include "foundation/errors.h"

namespace renderer {

// One chunk with three: the outer faces, the portals, and what encloses the level. Each begins with its counts.
void CLevelImportData::write(CChunkWriter& writer) const {
    const auto writeCount = [&](size_t count) { writer.writeValue<uint32_t>(static_cast<uint32_t>(count)); };
    const auto writeSpan = [&](const auto& values) {
        // Elements go out as raw bytes, so their layout in memory is the layout in the file.
        writer.writeBlock(values.data(), std::span(values).size_bytes());
    };
    writer.beginChunk(0);

    writer.beginChunk(0);
    writeCount(outside.positions().size());
    // Counts triangles, not indices: 12 indices are written as 4, and `read` multiplies by 3
    // again.
    writeCount(outside.indices().size() / 3);
    writeSpan(outside.positions());
    writeSpan(outside.indices());
    writer.endChunk();

    writer.beginChunk(0);
    writeCount(portals.size());
    for (const std::vector<CVector3>& portal : portals) {
        writeCount(portal.size());
        writeSpan(portal);
    }
    writer.endChunk();

    writer.beginChunk(0);
    writeCount(bound.vertices.size());
    writeCount(bound.faces.size());
    writeSpan(bound.vertices);
    for (const std::vector<uint32_t>& face : bound.faces) {
        writeCount(face.size());
        writeSpan(face);
    }
    writer.endChunk();

    writer.endChunk();
}

void CLevelImportData::read(CChunkReader& reader) {
    const auto readIndices = [&](uint32_t count, size_t vertexCount) {
        std::vector<uint32_t> indices = reader.readArray<uint32_t>(count);
        // The highest valid index is `vertexCount` - 1; with no vertices any index at all throws.
        if (std::ranges::any_of(indices, [&](uint32_t vertex) { return vertex >= vertexCount; })) throw read_error();
        return indices;
    };
    reader.openChunk();

    reader.openChunk();
    const auto vertexCount = reader.readValue<uint32_t>(), triangleCount = reader.readValue<uint32_t>();
    // Worked out in 64 bits and asked for before the 32-bit product below is used: 1431655766
    // triangles times 3 would wrap round to 2 indices.
    reader.requireRemaining(uint64_t{triangleCount} * 3 * sizeof(uint32_t));
    const std::vector<CVector3> positions = reader.readArray<CVector3>(vertexCount);
    const std::vector<uint32_t> indices = readIndices(triangleCount * 3, vertexCount);
    if (triangleCount > 0) outside.append(positions, indices);
    reader.closeChunk();

    reader.openChunk();
    for (auto left = reader.readValue<uint32_t>(); left > 0; --left)
        portals.push_back(reader.readArray<CVector3>(reader.readValue<uint32_t>()));
    reader.closeChunk();

    reader.openChunk();
    const auto boundVertexCount = reader.readValue<uint32_t>();
    auto facesLeft = reader.readValue<uint32_t>();
    bound.vertices = reader.readArray<CVector3>(boundVertexCount);
    // Faces of the bound are polygons, so each brings its own number of corners, unlike the
    // triangles above.
    for (; facesLeft > 0; --facesLeft)
        bound.faces.push_back(readIndices(reader.readValue<uint32_t>(), boundVertexCount));
    reader.closeChunk();

    reader.closeChunk();
}

}  // namespace renderer
