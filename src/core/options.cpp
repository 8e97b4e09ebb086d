/*
 * Turns the host's XML configuration into RendererOptions, one lookup for each known child
 * element. What is absent keeps the default of the structure, and unknown elements are not looked
 * at. A bad `legacy` value is the one mistake that ends in an exception.
 */
#include "core/options.h"

#include "core/rendererdevice.h"

namespace renderer {

namespace {

// An attribute that is missing, or no truth value, is false.
bool getFlag(IXmlReaderNode& element, const WChar* name) {
    bool value = false;
    element.getAttributeBool(element.findAttribute(name, false), &value);
    return value;
}

}  // namespace

RendererOptions readOptions(IXmlReaderNode& configuration) {
    const auto find = [&](const WChar* name) { return configuration.findChild(name, false); };
    RendererOptions options;

    if (IXmlReaderNode* shaders = find(u"Shaders")) {
        // A negative index means that the attribute is missing, which leaves the default. Only an
        // attribute that is there but holds no truth value throws.
        const int32_t legacy = shaders->findAttribute(u"legacy", false);
        if (legacy >= 0 && !shaders->getAttributeBool(legacy, &options.legacyShaderCompiler))
            throw RendererDevice::InitError("invalid Shaders 'legacy' value");
    }
    // Without the element the device stays hardware; with it, a missing or false `ref` gives
    // nullReference.
    if (IXmlReaderNode* device = find(u"NullDev"))
        options.device =
            getFlag(*device, u"ref") ? RendererOptions::Device::reference : RendererOptions::Device::nullReference;
    options.debug = find(u"Debug") != nullptr;
    if (IXmlReaderNode* hdr = find(u"HDR")) {
        options.hdr = true;
        options.hdrSimple = getFlag(*hdr, u"simple");
        options.hdrForce32 = getFlag(*hdr, u"force32");
    }
    options.noTwoSidedStencil = find(u"NoTwoSidedStencil") != nullptr;
    options.noAutoGenMipmap = find(u"NoAutoGenMipmap") != nullptr;
    options.noOcclusionQuery = find(u"NoOcclusionQuery") != nullptr;
    if (IXmlReaderNode* profile = find(u"Profile")) {
        WText name;
        CSafeStringW holder(name);
        // An element without a readable `force` leaves forcedProfile empty, as if the element were
        // missing.
        if (profile->getAttributeString(profile->findAttribute(u"force", false), &holder)) options.forcedProfile = name;
    }
    return options;
}

}  // namespace renderer
