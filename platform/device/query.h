#pragma once

#include "device/driver.h"
#include "device/lifetime.h"

#include <memory>

namespace device {

// Asks how far the device is (event), or how many pixels passed the depth test (occlusion).
class Query final : public Object<IDirect3DQuery9> {
public:
    Query(Device& device, D3DQUERYTYPE type, std::unique_ptr<DriverQuery> query)
        : Object(device, AtReset::mustBeGone), type_(type), query_(std::move(query)) {}

    HRESULT Issue(DWORD flags) override;
    HRESULT GetData(void* data, DWORD size, DWORD flags) override;

private:
    enum class Step { idle, begun, ended };

    D3DQUERYTYPE type_;
    std::unique_ptr<DriverQuery> query_;
    Step step_ = Step::idle;
};

}  // namespace device
