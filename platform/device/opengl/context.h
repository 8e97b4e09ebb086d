#pragma once

#include <string>

namespace device::opengl {

// What the machine's OpenGL says of itself; asked for once.
struct Capabilities {
    bool available = false;  // OpenGL 4.5 can be had
    std::string renderer;
    std::string version;
};

const Capabilities& capabilities();

}  // namespace device::opengl
