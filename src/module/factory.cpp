/*
 * Gives out the module's one factory, through which a host starts renderers. createRenderer()
 * turns a std::exception into a report to the sink and a null result; withResult() first adds the
 * Direct3D result to the errors that carry one.
 */
#include "module/factory.h"

#include "foundation/errors.h"
#include "foundation/values.h"
#include "foundation/xmlparser.h"
#include "module/renderer.h"
#include "module/rendererdesc.h"

#include <d3dx9.h>

namespace renderer {

namespace {

// The reason, with the Direct3D result behind it and what that means.
RendererDevice::InitError withResult(const RendererDevice::InitError& error) {
    const char* description = DXGetErrorDescription9A(error.result);
    return RendererDevice::InitError(std::string(error.what()) + " (0x" + toHex(static_cast<uint32_t>(error.result)) +
                                     ", " + (description ? description : "no description") + ")");
}

class CFactory final : public IFactory, public IAllocationReporter {
public:
    void* query(uint32_t wanted) override {
        // The pointer travels as void*, so it must be that of the very base asked for; the two
        // bases lie at different addresses.
        if (wanted == IFactory::id) return static_cast<IFactory*>(this);
        if (wanted == IAllocationReporter::id) return static_cast<IAllocationReporter*>(this);
        return nullptr;
    }
    // The object is static, so a host that releases it must not end it.
    void release() override {}

    IRenderer* createRenderer(IDatabaseService* database, ILogger* logger, IVfs* vfs, void* hostOpaque,
                              uint32_t focusWindow, bool windowed, const DisplaySettings& settings,
                              IXmlReaderNode* configuration, IErrorSink* sink) override {
        try {
            // It is read while the renderer starts, and not kept.
            const auto noOptions = configuration ? nullptr : std::make_unique<CXmlParser>("<renderer/>");
            // The parser owns this root and lives until the constructor below is done.
            if (noOptions) configuration = noOptions->getRoot();
            return new CRenderer({database, logger, vfs, hostOpaque, focusWindow, windowed, settings, configuration});
        } catch (const RendererDevice::InitError& error) {
            reportError(sink, withResult(error));
        } catch (const std::exception& error) {
            reportError(sink, error);
        }
        return nullptr;
    }

    IRendererDesc* createRendererDesc() override {
        return orNull([] { return new CRendererDesc; });
    }
};

// Initialized at compile time, so factory() also works while other static objects are still being
// built.
constinit CFactory globalFactory;

}  // namespace

IFactory& factory() {
    return globalFactory;
}

}  // namespace renderer
