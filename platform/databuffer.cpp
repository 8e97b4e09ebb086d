/*
 * Copies bytes or text into D3DX buffers that own their memory and are counted by references. Both
 * functions return the only reference, adopted rather than added.
 */
#include "databuffer.h"

#include <vector>

#include "counted.h"

namespace platform {

namespace {

class DataBuffer final : public Counted<ID3DXBuffer> {
public:
    explicit DataBuffer(std::vector<std::byte> data) : data_(std::move(data)) {}
    void* GetBufferPointer() override { return data_.data(); }
    DWORD GetBufferSize() override { return static_cast<DWORD>(data_.size()); }

private:
    std::vector<std::byte> data_;
};

}  // namespace

ComPtr<ID3DXBuffer> makeBuffer(std::span<const std::byte> data) {
    return ComPtr<ID3DXBuffer>::adopt(new DataBuffer({data.begin(), data.end()}));
}

ComPtr<ID3DXBuffer> makeBuffer(std::string_view text) {
    // The vector starts zeroed, so its extra last byte ends the text: "abc" gives 4 bytes.
    std::vector<std::byte> data(text.size() + 1);
    text.copy(reinterpret_cast<char*>(data.data()), text.size());
    return ComPtr<ID3DXBuffer>::adopt(new DataBuffer(std::move(data)));
}

}  // namespace platform
