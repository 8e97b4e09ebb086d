#pragma once

#include "foundation/packedvalues.h"

#include <algorithm>
#include <array>
#include <bit>
#include <compare>
#include <map>
#include <vector>

namespace renderer {

inline uint32_t packColor(const ColorRGB& color) {
    return std::bit_cast<uint32_t>(colorToRgbe(color));
}

// What a bake finds out about each cell of a lighting grid, before cells that are alike are joined. Colours are RGBE.
struct CLightingGridBuildData {
    struct CellLight {
        uint16_t light;      // its place among the lights of the bake
        uint8_t shadowMask;  // a bit for each eighth of the cell that lies in shadow
        uint8_t share;       // of the light that reaches the others, in 32nds
        auto operator<=>(const CellLight&) const = default;
    };
    // Those that reach a cell, in the order of `lights`. Files name all lights, and begin with lists whose first lights
    // shine.
    using LightList = std::vector<CellLight>;
    struct FileOrder {
        bool operator()(const LightList& a, const LightList& b) const {
            const auto [inA, inB] = std::ranges::mismatch(a, b);
            return inA != a.end() && (inB == b.end() || *inA < *inB);
        }
    };
    struct Cell {
        const LightList* lights;  // a key of `lightLists`, or null for one within a wall
        uint32_t skyColor = 0, indirectColor = 0;
    };

    CVector3 origin, cellSize;
    std::array<uint32_t, 3> cellCounts{};
    std::vector<uint16_t> lights;                         // those that were asked
    std::map<LightList, uint32_t, FileOrder> lightLists;  // with the number of cells that have them
    std::vector<Cell> cells;                              // x runs first, then y
    std::map<uint32_t, std::vector<uint32_t>> layers;  // for each lighting channel with a group, a colour for each cell
};

}  // namespace renderer
