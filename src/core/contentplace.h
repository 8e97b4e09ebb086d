#pragma once

#include "core/rendererdevice.h"

#include <exception>

namespace renderer {

// Names a file of the content, or a part of one, in the log when an exception leaves the scope: the error itself tells
// what is wrong, but not where.
class ContentPlace {
public:
    ContentPlace(const RendererDevice& device, const std::string& name) : device_(device), text_("Error in " + name) {}
    ~ContentPlace() {
        if (std::uncaught_exceptions() > exceptions_) device_.log(text_, LogLevel::error);
    }
    ContentPlace(const ContentPlace&) = delete;
    ContentPlace& operator=(const ContentPlace&) = delete;

private:
    const RendererDevice& device_;
    const std::string text_;
    const int exceptions_ = std::uncaught_exceptions();
};

}  // namespace renderer
