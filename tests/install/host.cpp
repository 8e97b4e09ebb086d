#include <norvane/host.h>

#include <dlfcn.h>

#include <cstdio>

int main() {
    void* module = dlopen(NORVANE_MODULE, RTLD_NOW);
    if (!module) return std::fprintf(stderr, "%s\n", dlerror()), 1;
    if (!dlsym(module, "test")) return std::fprintf(stderr, "%s\n", dlerror()), 1;
}
