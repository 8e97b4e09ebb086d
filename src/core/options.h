#pragma once

#include "norvane/host.h"

#include <optional>

namespace renderer {

// What the host's configuration asks for. An element that is present switches its option on.
struct RendererOptions {
    enum class Device { hardware, reference, nullReference };

    bool legacyShaderCompiler = false;
    Device device = Device::hardware;
    bool debug = false;
    bool hdr = false;
    bool hdrSimple = false;
    bool hdrForce32 = false;
    bool noTwoSidedStencil = false;
    bool noAutoGenMipmap = false;
    bool noOcclusionQuery = false;
    std::optional<WText> forcedProfile;
};

// Throws RendererDevice::InitError for a value that cannot be meant.
RendererOptions readOptions(IXmlReaderNode& configuration);

}  // namespace renderer
