#pragma once

#include "foundation/packedvalues.h"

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
    using LightList = std::vector<CellLight>;
    struct Cell {
        const LightList* lights;  // a key of `lightLists`
        uint32_t skyColor = 0, indirectColor = 0;
    };

    CVector3 origin, cellSize;
    std::array<uint32_t, 3> cellCounts{};
    std::map<LightList, uint32_t> lightLists;          // with the number of cells that have them
    std::vector<Cell> cells;                           // x runs first, then y
    std::map<uint32_t, std::vector<uint32_t>> layers;  // for each lighting channel with a group, a colour for each cell
};

}  // namespace renderer
