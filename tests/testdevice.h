#pragma once

#include "core/rendererdevice.h"
#include "host/logger.h"

#include <devicehooks.h>

// The device of all rooms without anything else, opened on the device that records. Every test gets one of its own, and
// undone hooks.
class TestDevice : public renderer::RendererDevice {
public:
    explicit TestDevice(renderer::RendererOptions options = recording(),
                        const renderer::DisplaySettings& display = {.width = 64, .height = 48})
        : TestDevice(std::make_unique<host::Logger>(LogLevel::error), options, display) {}
    ~TestDevice() { devicehooks::reset(); }

    const host::Logger& logged() const { return *logger_; }
    std::vector<std::string> takeCalls() { return devicehooks::takeCalls(device()); }

    static renderer::RendererOptions recording() {
        renderer::RendererOptions options;
        options.device = renderer::RendererOptions::Device::nullReference;
        return options;
    }

private:
    // The logger must be there before the base class starts to log.
    TestDevice(std::unique_ptr<host::Logger> logger, const renderer::RendererOptions& options,
               const renderer::DisplaySettings& display)
        : RendererDevice(
              {.logger = logger.get(), .window = 0, .windowed = display.refreshRate == 0, .display = display}, options),
          logger_(std::move(logger)) {}

    std::unique_ptr<host::Logger> logger_;
};
