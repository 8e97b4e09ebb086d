/*
 * Makes normal maps from heights with D3DX, and turns the normals of an existing map into the
 * frames of the triangles that show it. For the turning, texels are read from the locked surface
 * while results gather in a separate buffer, which is written back only after the last triangle.
 * Triangles that share a texel therefore all start from the stored normal, not from one already
 * turned. In between, the covered area is widened so that filtering at triangle borders finds
 * usable values.
 */
#include "textures/normalmaps.h"

#include "geomath/barycentric.h"
#include "geomath/rasterizetriangle.h"

#include <d3dx9.h>
#include <vector>

namespace renderer {

// D3DX works on whole textures, so both surfaces get one of their own.
void computeNormals(IDirect3DSurface9& heights, IDirect3DSurface9& normals, float amplitude) {
    const D3DSURFACE_DESC desc = describe(heights);
    ComPtr<IDirect3DDevice9> device;
    heights.GetDevice(device.put());
    const auto source = createScratchTexture(*device, desc.Width, desc.Height, desc.Format);
    const auto result = createScratchTexture(*device, desc.Width, desc.Height, D3DFMT_X8R8G8B8);
    copyTexels(heights, *surfaceOf(*source, 0, 0));
    if (FAILED(D3DXComputeNormalMap(result.get(), source.get(), nullptr, 0, D3DX_CHANNEL_LUMINANCE, amplitude)))
        throw std::runtime_error("can't compute normal map");
    copyTexels(*surfaceOf(*result, 0, 0), normals);
}

namespace {

// A map while its normals are turned.
class NormalBuffer {
public:
    NormalBuffer(uint32_t width, uint32_t height)
        : width_(width), height_(height), normals_(size_t{width} * height), covered_(normals_.size()) {}

    // When several triangles cover the same texel, the last one wins.
    void set(uint32_t x, uint32_t y, const CVector3& normal) {
        normals_[at(x, y)] = normal;
        covered_[at(x, y)] = true;
    }

    // Lets what is covered grow by a texel, so that filtering at the borders of triangles finds normals there too.
    void dilate() {
        // Neighbours are judged by a copy from before the pass. Otherwise a texel filled a moment
        // ago would feed the next one, and the area would run on to the right and down instead of
        // growing by one.
        const std::vector<bool> before = covered_;
        for (uint32_t y = 0; y < height_; ++y) {
            for (uint32_t x = 0; x < width_; ++x) {
                if (before[at(x, y)]) continue;
                CVector3 sum;
                bool found = false;
                // Unsigned y must not go below 0: row 0 starts at 0, row 5 at 4. Neighbours stop
                // at the edges here and do not wrap.
                for (uint32_t row = y - (y > 0); row <= std::min(y + 1, height_ - 1); ++row) {
                    for (uint32_t column = x - (x > 0); column <= std::min(x + 1, width_ - 1); ++column) {
                        if (!before[at(column, row)]) continue;
                        sum += normals_[at(column, row)];
                        found = true;
                    }
                }
                if (found) set(x, y, normalizeVector3(sum));
            }
        }
    }

    void write(const LockedSurface& surface) const {
        constexpr uint32_t nothing = 0xFF7F7F7F;
        for (uint32_t y = 0; y < height_; ++y) {
            for (uint32_t x = 0; x < width_; ++x)
                surface.row<uint32_t>(y)[x] = covered_[at(x, y)] ? normalToARGB(normals_[at(x, y)]) : nothing;
        }
    }

private:
    size_t at(uint32_t x, uint32_t y) const { return size_t{y} * width_ + x; }

    uint32_t width_, height_;
    std::vector<CVector3> normals_;
    std::vector<bool> covered_;
};

struct Corner {
    CVector2 position;  // in texels
    CMatrix3 frame;
};

// Triangles may leave the texture, which repeats.
uint32_t wrap(int64_t position, int64_t size) {
    // The remainder keeps the sign of the position: with size 256, -1 gives -1 and so 255, while
    // 300 gives 44.
    const int64_t rest = position % size;
    return static_cast<uint32_t>(rest < 0 ? rest + size : rest);
}

}  // namespace

// Each triangle takes 6 floats from the coordinates and 27 from the frames, three rows of three
// for each corner, so 10 triangles need 60 and 270. Nothing is indexed or shared.
void remapNormals(const LockedSurface& surface, uint32_t triangleCount, const float* coordinates, const float* frames) {
    const auto width = static_cast<float>(surface.width()), height = static_cast<float>(surface.height());
    NormalBuffer buffer(surface.width(), surface.height());
    for (uint32_t triangle = 0; triangle < triangleCount; ++triangle) {
        Corner corners[3];
        for (Corner& corner : corners) {
            // The half texel puts texel centres on whole numbers: at width 256, a coordinate of
            // 0.5 becomes 127.5, midway between texels 127 and 128.
            corner.position = {width * coordinates[0] - 0.5f, height * coordinates[1] - 0.5f};
            coordinates += 2;
            for (CVector3& row : corner.frame.rows) {
                row = {frames[0], frames[1], frames[2]};
                frames += 3;
            }
        }
        rasterizeTriangle(corners[0].position, corners[1].position, corners[2].position, [&](int32_t x, int32_t y) {
            const auto [second, third] = barycentric2D({static_cast<float>(x), static_cast<float>(y)},
                                                       corners[0].position, corners[1].position, corners[2].position);
            if (!std::isfinite(second) || !std::isfinite(third)) return false;  // only snapping gave it an area
            CMatrix3 frame;
            for (int i = 0; i < 3; ++i)
                frame.rows[i] = corners[0].frame.rows[i] * (1 - second - third) + corners[1].frame.rows[i] * second +
                                corners[2].frame.rows[i] * third;
            const uint32_t column = wrap(x, surface.width()), row = wrap(y, surface.height());
            const CVector3 stored = normalFromARGB(surface.row<uint32_t>(row)[column]);
            // A stored (0, 1, 0) is read as (0, 0, 1). The result is written without swapping
            // back.
            const CVector3 normal = {stored.x, stored.z, stored.y};  // up is green in maps of whole objects
            const bool isDirection = length(normal) > 1e-6f;
            buffer.set(column, row,
                       isDirection ? normalizeVector3(transformDirection(normal, invertMatrix3(frame))) : CVector3());
            return false;
        });
    }
    constexpr int borderWidth = 4;
    // Each pass reaches one texel further, diagonals included, so a texel four away from a
    // triangle gets a normal and one five away stays grey.
    for (int i = 0; i < borderWidth; ++i) buffer.dilate();
    buffer.write(surface);
}

}  // namespace renderer
