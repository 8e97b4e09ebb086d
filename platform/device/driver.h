#pragma once

#include <d3d9.h>

#include <memory>
#include <new>

namespace image {
struct PixelFormat;
struct Texels;
}  // namespace image

namespace shader {
struct Program;
}

namespace device {

class Surface;
struct State;

// Of textures, targets and pictures on the screen. OpenGL 4.5 promises that much.
constexpr UINT maximumTextureEdge = 16384;

// What a texture or a surface on its own is made like.
struct ImageShape {
    const image::PixelFormat* format = nullptr;
    UINT width = 0;
    UINT height = 0;
    UINT levels = 1;
    UINT faces = 1;    // 6 for a cube
    UINT quality = 0;  // of multisampling; 0 is one sample a pixel
    DWORD usage = 0;
    D3DPOOL pool = D3DPOOL_DEFAULT;
};

// Thrown where the driver has no memory left for what a call needs; the call answers D3DERR_OUTOFVIDEOMEMORY.
struct OutOfVideoMemory {};

template <typename Call>
HRESULT withinMemory(Call call) {
    try {
        return call();
    } catch (const OutOfVideoMemory&) {
        return D3DERR_OUTOFVIDEOMEMORY;
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    }
}

// The driver's side of the objects of a device. Null stands for "no memory left" wherever one is created.

struct DriverImage {
    virtual ~DriverImage() = default;
};

struct DriverBuffer {
    virtual ~DriverBuffer() = default;
    // Memory of the driver for the caller to write to or read from, until `unmap`; flags as those of Lock.
    virtual void* map(UINT offset, UINT size, DWORD flags) = 0;
    virtual void unmap() = 0;
    virtual void write(UINT offset, UINT size, const void* data) = 0;
};

struct DriverShader {
    virtual ~DriverShader() = default;
};

struct DriverQuery {
    virtual ~DriverQuery() = default;
    virtual void begin() = 0;
    virtual void end() = 0;
    virtual bool ready(bool flush, DWORD& result) = 0;
};

constexpr uint64_t vertexCount(D3DPRIMITIVETYPE type, uint64_t primitives) {
    if (primitives == 0) return 0;
    switch (type) {
        case D3DPT_POINTLIST: return primitives;
        case D3DPT_LINELIST: return primitives * 2;
        case D3DPT_LINESTRIP: return primitives + 1;
        case D3DPT_TRIANGLELIST: return primitives * 3;
        case D3DPT_TRIANGLESTRIP:
        case D3DPT_TRIANGLEFAN: return primitives + 2;
    }
    return 0;
}

struct DrawCall {
    D3DPRIMITIVETYPE type;
    UINT primitives;
    UINT first = 0;  // vertex, or index where there are indices
    INT baseVertex = 0;
    bool indexed = false;
    const void* vertices = nullptr;  // the caller's own, instead of stream 0
    UINT stride = 0;
};

struct Presentation {
    Surface& picture;
    RECT source;
    const RECT* destination;  // null: the whole window
    HWND window;
    const D3DGAMMARAMP* gamma;  // null: as it is
    UINT refreshRate;           // as often a second at most; 0: at once
};

// What a device lets others do for it, after all checks of Direct3D's rules: one driver draws with OpenGL, another does
// nothing. Rectangles lie inside their surfaces.
class Driver {
public:
    virtual ~Driver() = default;

    virtual std::unique_ptr<DriverImage> createImage(const ImageShape& shape) = 0;
    virtual std::unique_ptr<DriverBuffer> createBuffer(UINT size, DWORD usage) = 0;
    // Null for a program that cannot run here.
    virtual std::unique_ptr<DriverShader> createShader(const shader::Program& program) = 0;
    virtual std::unique_ptr<DriverQuery> createQuery(D3DQUERYTYPE type) = 0;

    virtual void write(Surface& surface, const RECT& rect, const void* texels, size_t pitch) = 0;
    virtual void read(Surface& surface, const image::Texels& into) = 0;  // all of it
    virtual void copy(Surface& source, const RECT& from, Surface& destination, const RECT& to, bool smooth) = 0;
    virtual void fill(Surface& surface, const RECT& rect, D3DCOLOR color) = 0;

    // Between the two come many operations, and nothing that others do: see `DriverTurn`.
    virtual void beginTurn() {}
    virtual void endTurn() {}
    // A rectangle of the targets in the state.
    virtual void clear(State& state, const RECT& rect, DWORD flags, D3DCOLOR color, float z, DWORD stencil) = 0;
    virtual void draw(State& state, const DrawCall& call) = 0;
    virtual void present(const Presentation& presentation) = 0;
    // Whether the window covers the screen.
    virtual void setFullScreen(HWND window, bool on) = 0;

    // How often the driver asked OpenGL for something since the last call.
    virtual unsigned takeCalls() { return 0; }
};

// Operations that belong together take less time in one turn: the draws of a scene, the levels of a texture. Between
// two turns the host may go from one thread to another.
class DriverTurn {
public:
    explicit DriverTurn(Driver& driver) : driver_(driver) { driver.beginTurn(); }
    ~DriverTurn() { driver_.endTurn(); }
    DriverTurn(const DriverTurn&) = delete;
    DriverTurn& operator=(const DriverTurn&) = delete;

private:
    Driver& driver_;
};

}  // namespace device
