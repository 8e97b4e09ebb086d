#include "counted.h"
#include "mesh/screentriangles.h"

#include <d3dx9.h>

#include <algorithm>
#include <cmath>
#include <vector>

namespace mesh {
namespace {

D3DXVECTOR2 operator+(D3DXVECTOR2 a, D3DXVECTOR2 b) {
    return {a.x + b.x, a.y + b.y};
}
D3DXVECTOR2 operator-(D3DXVECTOR2 a, D3DXVECTOR2 b) {
    return {a.x - b.x, a.y - b.y};
}
D3DXVECTOR2 operator*(D3DXVECTOR2 a, float factor) {
    return {a.x * factor, a.y * factor};
}
bool isSame(D3DXVECTOR2 a, D3DXVECTOR2 b) {
    return a.x == b.x && a.y == b.y;
}

class Line final : public platform::Counted<ID3DXLine> {
public:
    explicit Line(IDirect3DDevice9* device) : triangles_(device) {}

    HRESULT SetWidth(float width) override;
    HRESULT Draw(const D3DXVECTOR2* points, DWORD count, D3DCOLOR color) override;

    // Each drawing leaves the device as it was, and nothing here is lost with it.
    HRESULT Begin() override { return S_OK; }
    HRESULT End() override { return S_OK; }
    HRESULT OnLostDevice() override { return S_OK; }
    HRESULT OnResetDevice() override { return S_OK; }

private:
    void addThinLine(bool closed);
    void addWideLine(bool closed);
    void addTriangle(D3DXVECTOR2 a, D3DXVECTOR2 b, D3DXVECTOR2 c);
    void addQuad(D3DXVECTOR2 start, D3DXVECTOR2 startSide, D3DXVECTOR2 end, D3DXVECTOR2 endSide);

    ScreenTriangles triangles_;
    float width_ = 1;
    D3DCOLOR color_ = 0;
    std::vector<D3DXVECTOR2> points_;  // without those that repeat the one before
    std::vector<ScreenVertex> vertices_;
};

HRESULT Line::SetWidth(float width) {
    if (!(width > 0)) return D3DERR_INVALIDCALL;
    width_ = width;
    return S_OK;
}

HRESULT Line::Draw(const D3DXVECTOR2* points, DWORD count, D3DCOLOR color) {
    if (!points || count == 0) return D3DERR_INVALIDCALL;
    color_ = color;
    vertices_.clear();
    points_.clear();
    std::unique_copy(points, points + count, std::back_inserter(points_), isSame);
    if (points_.size() == 1) points_.push_back(points_[0]);  // a dot
    const bool closed = points_.size() > 3 && isSame(points_.front(), points_.back());
    if (width_ <= 1) {
        addThinLine(closed);
    } else {
        addWideLine(closed);
    }
    return triangles_.draw(vertices_);
}

// One pixel in each column of a flat line and in each row of a steep one, both ends included. Where two parts meet, the
// later one has the pixel, so that no pixel is drawn twice.
void Line::addThinLine(bool closed) {
    for (D3DXVECTOR2& point : points_) point = {std::round(point.x), std::round(point.y)};
    for (size_t i = 0; i + 1 < points_.size(); ++i) {
        const D3DXVECTOR2 start = points_[i], end = points_[i + 1], way = end - start;
        const float length = std::max(std::abs(way.x), std::abs(way.y));
        const D3DXVECTOR2 halfPixel = length > 0 ? way * (0.5f / length) : D3DXVECTOR2{0.5f, 0};
        const bool flat = std::abs(way.x) >= std::abs(way.y);
        const D3DXVECTOR2 side = flat ? D3DXVECTOR2{0, 0.5f} : D3DXVECTOR2{0.5f, 0};
        const bool isLast = i + 2 == points_.size() && !closed;
        addQuad(start - halfPixel, side, isLast ? end + halfPixel : end - halfPixel, side);
    }
}

// As wide as asked for at a right angle to the line, with pointed corners.
void Line::addWideLine(bool closed) {
    const size_t parts = points_.size() - 1;
    const auto wayOf = [&](size_t part) { return points_[part + 1] - points_[part]; };
    const auto lengthOf = [&](size_t part) { return std::hypot(wayOf(part).x, wayOf(part).y); };
    const auto direction = [&](size_t part) {
        const float length = lengthOf(part);
        return length > 0 ? wayOf(part) * (1 / length) : D3DXVECTOR2{1, 0};
    };
    const auto sideOf = [&](D3DXVECTOR2 along) { return D3DXVECTOR2{-along.y, along.x} * (width_ / 2); };

    // Leads from a joint to the corner where the borders of both parts meet; the flat end of `part` where a corner
    // would stick out too far or lie beyond the other end of a short part.
    const auto corner = [&](size_t before, size_t after, size_t part) {
        const D3DXVECTOR2 in = direction(before), out = direction(after);
        const float cosine = in.x * out.x + in.y * out.y;
        const D3DXVECTOR2 both = in + out;
        const float reach =
            cosine > -0.5f ? width_ / 2 * std::sqrt(std::max(0.0f, 1 - cosine) / (1 + cosine)) : INFINITY;
        if (reach > std::min(lengthOf(before), lengthOf(after))) return sideOf(direction(part));
        return sideOf(both) * (1 / (1 + cosine));
    };

    for (size_t part = 0; part < parts; ++part) {
        const D3DXVECTOR2 along = direction(part), halfPixel = along * 0.5f;
        D3DXVECTOR2 start = points_[part], end = points_[part + 1];
        D3DXVECTOR2 startSide = sideOf(along), endSide = startSide;
        if (part > 0 || closed) {
            startSide = corner((part + parts - 1) % parts, part, part);
        } else {
            start = start - halfPixel;  // the pixel of the end belongs to the line
        }
        if (part + 1 < parts || closed) {
            const size_t next = (part + 1) % parts;
            endSide = corner(part, next, part);
            // Between two flat ends, a triangle on either side closes the gap; one of them is hidden.
            const D3DXVECTOR2 nextSide = corner(part, next, next);
            if (!isSame(endSide, nextSide)) {
                addTriangle(end, end + endSide, end + nextSide);
                addTriangle(end, end - endSide, end - nextSide);
            }
        } else {
            end = end + halfPixel;
        }
        addQuad(start, startSide, end, endSide);
    }
}

void Line::addTriangle(D3DXVECTOR2 a, D3DXVECTOR2 b, D3DXVECTOR2 c) {
    for (const D3DXVECTOR2 point : {a, b, c}) vertices_.push_back({.x = point.x, .y = point.y, .color = color_});
}

void Line::addQuad(D3DXVECTOR2 start, D3DXVECTOR2 startSide, D3DXVECTOR2 end, D3DXVECTOR2 endSide) {
    addTriangle(start + startSide, start - startSide, end + endSide);
    addTriangle(end + endSide, start - startSide, end - endSide);
}

}  // namespace
}  // namespace mesh

HRESULT D3DXCreateLine(IDirect3DDevice9* device, ID3DXLine** line) {
    if (!device || !line) return D3DERR_INVALIDCALL;
    *line = new mesh::Line(device);
    return S_OK;
}
