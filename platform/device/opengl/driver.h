#pragma once

#include "device/driver.h"

namespace device::opengl {

// Null on a machine without OpenGL 4.5.
std::unique_ptr<Driver> createDriver();

}  // namespace device::opengl
