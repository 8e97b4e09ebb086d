/*
 * Describes a small, valid grid as plain fields and turns them into the bytes of its file. Tests
 * change a field and call bytes() again; the sizes written come from the vectors themselves, so a
 * change spoils what it is meant to and not the layout around it. The grid has three leaves, two
 * lights, and one group with a tree of its own.
 */
#pragma once

#include "foundation/chunks.h"
#include "foundation/errors.h"
#include "foundation/packedvalues.h"
#include "foundation/streams.h"
#include "foundation/zlibstreams.h"
#include "lighting/lightinggrid.h"

#include <bit>

// What a file of a grid holds.
struct GridFile {
    // An entry of a list names a light by its place in here, not by these identifiers.
    std::vector<uint32_t> lights = {70, 80};
    CVector3 origin = {10, 0, -4}, cellSize = {2, 1, 4};
    std::array<uint32_t, 3> cellCounts = {4, 2, 2};
    // clang-format off
    std::vector<uint8_t> lightLists = {
        2, 0, 0, 0, 0, 1, 0, 255,    // at 0: light 0 reaches all, light 1 nothing
        1, 0, 1, 0, 0b10111110, 16,  // at 8, with shares: light 1 at half its strength, in two eighths
        0, 0,                        // at 14
    };
    // clang-format on
    static constexpr uint32_t withShares = 0x80000000;
    // Cut at x = 1 cell; what lies above is cut at z = 1.
    std::vector<renderer::CLightingGrid::Node> nodes = {{2, 1, 1, 0}, {3, 4, 1, 2}};
    // Children are numbered through nodes first and leaves after them: with two nodes, child 2 is
    // leaf 0, and 3 and 4 are leaves 1 and 2. A leaf holds the offset of its list; the top bit
    // tells that entries have a share as a fourth byte.
    std::vector<renderer::CLightingGrid::Leaf> leaves = {
        {0, rgbe({1, 0, 0})}, {8 | withShares, rgbe({0, 0.5f, 0})}, {14, rgbe({0, 0, 4})}};
    uint32_t channel = 5;
    // One cut at y = 1 cell. Its children 1 and 2 are the two colors below.
    std::vector<renderer::CLightingGrid::Node> groupNodes = {{1, 2, 1, 1}};
    std::vector<uint32_t> groupColors = {rgbe({2, 0, 0}), rgbe({0, 2, 0})};

    static uint32_t rgbe(const ColorRGB& color) { return std::bit_cast<uint32_t>(colorToRgbe(color)); }

    std::string bytes() const {
        CMemoryWriteStream stream;
        CChunkWriter writer(stream);
        writer.beginChunk(0);
        writer.writeValue<uint32_t>(lights.size());
        writer.writeArray(lights);
        writer.writeValue<CVector3>(origin);
        writer.writeValue<CVector3>(cellSize);
        writer.writeValue<std::array<uint32_t, 3>>(cellCounts);
        writer.beginChunk(0);
        CZlibWriterIOS packed(writer);
        // The number of lists is fixed, so tests that replace the pool still announce three.
        packed.writeValue<uint32_t>(3);
        packed.writeValue<uint32_t>(lightLists.size());
        packed.writeArray(lightLists);
        packed.writeValue<uint32_t>(nodes.size());
        packed.writeValue<uint32_t>(leaves.size());
        packed.writeArray(nodes);
        packed.writeArray(leaves);
        packed.writeValue<uint32_t>(1);
        packed.writeValue<uint32_t>(channel);
        packed.writeValue<uint32_t>(groupNodes.size());
        packed.writeValue<uint32_t>(groupColors.size());
        packed.writeArray(groupNodes);
        packed.writeArray(groupColors);
        // The packer may hold bytes back until it is finished, so the chunks can only be closed
        // afterwards.
        packed.finish();
        writer.endChunk();
        writer.endChunk();
        return stream.bytes;
    }
};
