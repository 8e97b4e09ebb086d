// Plays the driver of a graphics card beside Mesa's, which does its work: it knows X11's display and its own card, and
// none without either. That is how NVIDIA's driver is found. CARD_FAULT lets it tell nothing of itself ("mute"), refuse
// to draw ("idle"), have room for one context alone ("full"), also where it knows every display ("crowded"), or know no
// OpenGL 4.5, but every display ("old").

#include <dlfcn.h>
#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <GL/gl.h>
#include <glvnd/libeglabi.h>

#include <cstdlib>
#include <string_view>
#include <utility>

namespace {

__EGLapiImports mesa;
int card;

template <typename Function>
Function find(const char* name) {
    return reinterpret_cast<Function>(mesa.getProcAddress(name));
}

bool has(std::string_view fault) {
    const char* const its = std::getenv("CARD_FAULT");
    return its && its == fault;
}

EGLContext createContext(EGLDisplay display, EGLConfig config, EGLContext shared, const EGLint* attributes) {
    static bool isFirst = true;
    if (has("old")) return EGL_NO_CONTEXT;
    if (!std::exchange(isFirst, false) && (has("full") || has("crowded"))) return EGL_NO_CONTEXT;
    return find<decltype(&createContext)>("eglCreateContext")(display, config, shared, attributes);
}

EGLBoolean makeCurrent(EGLDisplay display, EGLSurface draw, EGLSurface read, EGLContext context) {
    if (context && has("idle")) return EGL_FALSE;
    return find<decltype(&makeCurrent)>("eglMakeCurrent")(display, draw, read, context);
}

const GLubyte* getString(GLenum name) {
    if (has("mute")) return nullptr;
    if (name == GL_RENDERER) return reinterpret_cast<const GLubyte*>("A graphics card");
    return find<const GLubyte* (*)(GLenum)>("glGetString")(name);
}

EGLBoolean queryDevices(EGLint room, EGLDeviceEXT* devices, EGLint* count) {
    if (devices && room > 0) *devices = &card;
    *count = 1;
    return EGL_TRUE;
}

const char* queryDeviceString(EGLDeviceEXT /*device*/, EGLint name) {
    return name == EGL_EXTENSIONS ? "EGL_EXT_device_drm" : nullptr;
}

EGLDisplay getPlatformDisplay(EGLenum platform, void* native, const EGLAttrib* attributes) {
    const bool knowsAll = has("old") || has("crowded");
    if (platform == EGL_PLATFORM_X11_EXT || (knowsAll && platform != EGL_PLATFORM_DEVICE_EXT))
        return mesa.getPlatformDisplay(platform, native, attributes);
    if (knowsAll || platform != EGL_PLATFORM_DEVICE_EXT || native != &card) return EGL_NO_DISPLAY;
    EGLDeviceEXT processor = nullptr;
    EGLint count = 0;
    find<PFNEGLQUERYDEVICESEXTPROC>("eglQueryDevicesEXT")(1, &processor, &count);
    return mesa.getPlatformDisplay(platform, processor, attributes);
}

void* getProcAddress(const char* name) {
    if (name == std::string_view("eglCreateContext")) return reinterpret_cast<void*>(createContext);
    if (name == std::string_view("eglMakeCurrent")) return reinterpret_cast<void*>(makeCurrent);
    if (name == std::string_view("glGetString")) return reinterpret_cast<void*>(getString);
    if (name == std::string_view("eglQueryDevicesEXT")) return reinterpret_cast<void*>(queryDevices);
    if (name == std::string_view("eglQueryDeviceStringEXT")) return reinterpret_cast<void*>(queryDeviceString);
    return mesa.getProcAddress(name);
}

}  // namespace

// Called by the library that chooses among the drivers of a machine.
extern "C" EGLBoolean __egl_Main(uint32_t version, const __EGLapiExports* exports, __EGLvendorInfo* vendor,
                                 __EGLapiImports* imports) {
    void* const library = dlopen("libEGL_mesa.so.0", RTLD_NOW);
    const auto main = library ? reinterpret_cast<__PFNEGLMAINPROC>(dlsym(library, __EGL_MAIN_PROTO_NAME)) : nullptr;
    if (!main || !main(version, exports, vendor, imports)) return EGL_FALSE;
    mesa = *imports;
    imports->getPlatformDisplay = getPlatformDisplay;
    imports->getProcAddress = getProcAddress;
    return EGL_TRUE;
}
