// The functions that a host finds in the loaded module by their names.

#include "module/commandutilities.h"
#include "module/factory.h"

#include <new>

#define EXPORTED extern "C" [[gnu::visibility("default")]]

// The way to everything else.
EXPORTED renderer::IFactory* _createFactory() {
    return &renderer::factory();
}

// Hosts call it to see that the module is there.
EXPORTED void test() {}

// Utilities for developers. Programs that run such functions of a library pass a window, the library, the arguments as
// one text, and how to show a window: norvane_runexport Norvane.so shcode "water.hlsl ps_3_0"
EXPORTED void shcode(uint32_t, void*, const char* commandLine, int) {
    renderer::writeShaderCode(commandLine);
}

EXPORTED void sphereMap(uint32_t, void*, const char* commandLine, int) {
    renderer::writeSphereMap(commandLine);
}

namespace {

// An allocation that fails asks the host's handler for memory, and throws when there is none. The handler is one for
// the whole process: the module takes its own back when it is unloaded, or it would point to code that is gone.
class NewHandler {
public:
    NewHandler() : previous_(std::set_new_handler(handle)) { current_ = this; }
    ~NewHandler() {
        if (std::get_new_handler() == handle) std::set_new_handler(previous_);
    }

private:
    static void handle() {
        if (!current_->previous_) throw std::bad_alloc();
        current_->previous_();
    }

    static inline NewHandler* current_;
    std::new_handler previous_;
};

const NewHandler newHandler;

}  // namespace
