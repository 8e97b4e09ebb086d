#pragma once

#include "norvane/host.h"

#include <span>
#include <vector>

namespace host {

// Where people can walk: the height of the floor in each small square, found once by walking everywhere from a place
// that is free. Whoever stays on it never passes walls nor falls off anything.
class WalkMap {
public:
    struct Area {
        CVector3 from, to;    // two corners: nobody goes out of this box
        CVector3 start;       // on the floor
        float square = 0.2f;  // the length of its sides
    };
    // The triangles, three corners each, are all that people stand on or bump into. Throws std::runtime_error when
    // nobody can walk from the start.
    WalkMap(std::span<const CVector3> triangles, const Area& area);

    // Throws read_error.
    explicit WalkMap(IReadStream& stream);
    void save(IWOStream& stream) const;

    // Where somebody gets to who wants to go a short way, along a wall if need be. Heights are those of the floor.
    CVector3 walk(const CVector3& from, const CVector3& way) const;
    // The nearest place where one can stand.
    CVector3 findFloor(const CVector3& near) const;

private:
    static constexpr int16_t blocked = INT16_MIN;  // all others are centimetres

    bool isFree(const CVector3& place) const;
    float heightAt(const CVector3& place) const;
    int16_t& at(int32_t column, int32_t row) { return heights_[static_cast<size_t>(row) * columns_ + column]; }
    int16_t at(int32_t column, int32_t row) const {
        const bool isInside = column >= 0 && row >= 0 && column < columns_ && row < rows_;
        return isInside ? heights_[static_cast<size_t>(row) * columns_ + column] : blocked;
    }

    CVector3 corner_;  // the middle of the first square
    float square_ = 0;
    int32_t columns_ = 0, rows_ = 0;
    std::vector<int16_t> heights_;
};

}  // namespace host
