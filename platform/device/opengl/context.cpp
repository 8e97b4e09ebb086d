#include "device/opengl/context.h"

#include "device/opengl/driver.h"

namespace device::opengl {

const Capabilities& capabilities() {
    static const Capabilities all;
    return all;
}

std::unique_ptr<Driver> createDriver() {
    return nullptr;
}

}  // namespace device::opengl
