/*
 * Opens the renderer module, finds its factory function by name and prints the adapter that the
 * factory's description gives, or ends with 1 and a message at the first step that fails.
 */
#include <dlfcn.h>
#include <norvane/renderer.h>

#include <cstdio>
#include <string>

// Loads the installed module and asks what would draw.
int main() {
    // RTLD_NOW makes unresolved functions fail here, not at their first call.
    void* module = dlopen(NORVANE_MODULE, RTLD_NOW | RTLD_NODELETE);
    if (!module) return std::fprintf(stderr, "%s\n", dlerror()), 1;
    const auto createFactory = reinterpret_cast<renderer::IFactory* (*)()>(dlsym(module, "_createFactory"));
    if (!createFactory) return std::fprintf(stderr, "%s\n", dlerror()), 1;

    renderer::IRendererDesc* description = createFactory()->createRendererDesc();
    if (!description) return std::fprintf(stderr, "nothing can draw here\n"), 1;
    std::string adapter;
    CSafeString holder(adapter);
    description->getDescription(&holder);
    std::printf("%s\n", adapter.c_str());
    description->release();
}
