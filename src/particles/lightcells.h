#pragma once

#include "lighting/lightinggrid.h"

#include <optional>

namespace renderer {

class CSceneLightRegistry;

// The baked light of many points that are close together. It is worked out in the middles of the grid's cells around
// them, for each when it is first needed, and blended in between. Where the grid is too fine for that, all of them have
// the light of the whole box.
class CLightCells {
public:
    explicit CLightCells(CSceneLightRegistry& lights) : lights_(lights) {}

    // What is in the box can be asked for then. As long as the cells reach that far, they stay.
    void cover(const CBounds3D& box);
    // Begins anew: the light has changed, or nobody asks for it.
    void clear();
    ColorRGB colorAt(const CVector3& point);  // black where there is no grid

private:
    using Position = std::array<uint32_t, 3>;
    struct Cell {
        uint32_t leaf = 0;
        ColorRGB color;  // at first only what has bounced
        bool isComplete = false;
    };

    bool isActive(uint32_t channel) const;
    CellRange findRange(const CBounds3D& box) const;
    void fill();
    ColorRGB averageOver(const CBounds3D& box) const;
    template <typename Visit>
    void forEachCell(const CellRange& part, Visit&& visit);
    Cell& cellAt(const Position& position);
    const ColorRGB& completeColor(const Position& position);
    CVector3 toCells(const CVector3& point) const;

    CSceneLightRegistry& lights_;
    CellRange range_{};
    std::vector<Cell> cells_;          // of the range, along x first
    std::optional<ColorRGB> average_;  // in place of cells
};

}  // namespace renderer
