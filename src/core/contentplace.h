#pragma once

#include "core/rendererdevice.h"

#include <exception>

namespace renderer {

// Names a file of the content in the log when an exception leaves the scope: the error itself tells what is wrong, and
// on which line, but not in which file.
class ContentPlace {
public:
    ContentPlace(const RendererDevice& device, std::string file) : device_(device), text_("Error in " + file) {}
    ~ContentPlace() {
        if (std::uncaught_exceptions() > exceptions_) device_.log(text_, 3);
    }
    ContentPlace(const ContentPlace&) = delete;
    ContentPlace& operator=(const ContentPlace&) = delete;

private:
    const RendererDevice& device_;
    const std::string text_;
    const int exceptions_ = std::uncaught_exceptions();
};

}  // namespace renderer
