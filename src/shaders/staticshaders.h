#pragma once

#include "core/rendererdevice.h"
#include "norvane/shaders.h"
#include "shaders/registerlist.h"

#include <map>
#include <memory>
#include <optional>
#include <string>

struct ID3DXBuffer;
struct ID3DXConstantTable;

namespace xml {
class CXmlNodeElement;
}

namespace renderer {

// A constant that users of a static shader may set.
template <typename T>
struct ShaderConstant {
    std::string name;
    T value;  // what the text of the shader says
};

// What vertex and pixel shaders have in common.
struct CStaticShader {
    CStaticShader(ShaderStage stage, ID3DXConstantTable& table);

    ShaderStage stage;
    std::vector<ShaderConstant<bool>> bools;
    std::vector<ShaderConstant<int32_t>> longs;
    std::vector<ShaderConstant<float>> floats;
    std::vector<ShaderConstant<ColorRGB>> colors;
    std::string registers;  // a register list for each constant, in this order
};

template <typename Shader>
struct StaticShader : CStaticShader {
    StaticShader(ShaderStage stage, ID3DXConstantTable& table, ComPtr<Shader> shader)
        : CStaticShader(stage, table), shader(std::move(shader)) {}

    ComPtr<Shader> shader;
};

using CStaticVertexShader = StaticShader<IDirect3DVertexShader9>;
using CStaticPixelShader = StaticShader<IDirect3DPixelShader9>;

// The shaders with a fixed job, from HLSL files that "effect/static.xml" names. Each is compiled when somebody asks for
// it, for the best profile that the device's effects profile allows, and shared while it is in use.
class CStaticShaderDB {
public:
    CStaticShaderDB(RendererDevice& device, IVfs& vfs);

    // Null when there is none with this name or it does not compile.
    std::shared_ptr<const CStaticPixelShader> createPixelShader(std::string_view name);
    std::shared_ptr<const CStaticVertexShader> getBillboardShader();
    bool hasPixelShader(std::string_view name) const;

    // For tools: the shaders in the order of their names. Nothing for an index that does not exist.
    uint32_t count(ShaderStage stage) const { return static_cast<uint32_t>(shadersOf(stage).size()); }
    std::string getName(ShaderStage stage, uint32_t index) const;
    std::optional<std::string> disassemble(ShaderStage stage, uint32_t index, bool colorCode) const;

private:
    struct Entry {
        WText fileName;
        const char* profile;
        std::map<std::string, std::string> defines;
        std::weak_ptr<const CStaticShader> live;
    };
    using Entries = std::map<std::string, Entry, std::less<>>;

    const Entries& shadersOf(ShaderStage stage) const { return entries_[static_cast<size_t>(stage)]; }
    void addEntry(ShaderStage stage, const xml::CXmlNodeElement& element);
    const Entries::value_type* at(ShaderStage stage, uint32_t index) const;
    ComPtr<ID3DXBuffer> compile(const Entries::value_type& entry) const;
    template <typename Shader>
    std::shared_ptr<const StaticShader<Shader>> create(ShaderStage stage, std::string_view name, unsigned line);

    RendererDevice& device_;
    IVfs& vfs_;
    Entries entries_[2];  // by stage
};

// Values for the constants of a static shader, which start as the shader's text has them.
class CStaticShaderConstants final : public IShaderConstants {
public:
    explicit CStaticShaderConstants(std::shared_ptr<const CStaticShader> shader)
        : shader_(std::move(shader)),
          bools_(shader_->bools),
          longs_(shader_->longs),
          floats_(shader_->floats),
          colors_(shader_->colors) {}

    // Sets all of them on the device.
    void apply(IDirect3DDevice9& device) const;

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    IShaderConstTable<bool>* getBools() override { return &bools_; }
    IShaderConstTable<int32_t>* getLongs() override { return &longs_; }
    IShaderConstTable<float>* getFloats() override { return &floats_; }
    IShaderConstTable<ColorRGB>* getColors() override { return &colors_; }

private:
    template <typename T>
    class Table final : public IShaderConstTable<T> {
    public:
        explicit Table(std::vector<ShaderConstant<T>> constants) : constants(std::move(constants)) {}

        void* query(uint32_t wanted) override { return wanted == this->id ? this : nullptr; }
        uint32_t count() override { return static_cast<uint32_t>(constants.size()); }
        void getName(uint32_t index, ISafeString* name) override {
            if (index < constants.size()) name->assign(constants[index].name.c_str());
        }
        T get(uint32_t index) override { return index < constants.size() ? constants[index].value : T(); }
        void set(uint32_t index, T value) override {
            if (index < constants.size()) constants[index].value = value;
        }
        int32_t find(const char* name) override {
            for (size_t i = 0; i < constants.size(); ++i)
                if (constants[i].name == name) return static_cast<int32_t>(i);
            return -1;
        }

        std::vector<ShaderConstant<T>> constants;
    };

    std::shared_ptr<const CStaticShader> shader_;
    Table<bool> bools_;
    Table<int32_t> longs_;
    Table<float> floats_;
    Table<ColorRGB> colors_;
};

}  // namespace renderer
