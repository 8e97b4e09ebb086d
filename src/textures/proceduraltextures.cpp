/*
 * Reads the list of named textures from XML, and later makes single ones from their declarations.
 * The two halves treat errors differently: the list is all or nothing, and one bad entry throws
 * away the whole load, while a texture that fails to be made is logged and comes back as null.
 * Computed textures are first fitted to what the device supports, then created, and only then is
 * their shader compiled and run over them. Precomputed ones are decoded from an image file and
 * skip all of that.
 */
#include "textures/proceduraltextures.h"

#include "core/contentplace.h"
#include "core/formatinfo.h"
#include "core/rendererdevice.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "foundation/xmlparser.h"
#include "shaders/shadercompiler.h"

#include <d3dx9.h>
#include <system.h>
#include <algorithm>

namespace renderer {

namespace {

using Type = ProceduralTexture::Type;
using Recovery = RendererDevice::Recovery;

// Names are compared exactly, so case matters. The error for an unknown format lists them in this
// order.
constexpr std::pair<std::u16string_view, D3DFORMAT> formats[] = {
    {u"C8", D3DFMT_X8R8G8B8},   {u"C5", D3DFMT_X1R5G5B5},
    {u"A8C8", D3DFMT_A8R8G8B8}, {u"A8", D3DFMT_A8},
    {u"L8", D3DFMT_L8},         {u"G16R16", D3DFMT_G16R16},
    {u"A8L8", D3DFMT_A8L8},     {u"G16R16F", D3DFMT_G16R16F},
    {u"R32F", D3DFMT_R32F},     {u"A32B32G32R32F", D3DFMT_A32B32G32R32F},
    {u"DXT1", D3DFMT_DXT1},     {u"DXT3", D3DFMT_DXT3},
    {u"DXT5", D3DFMT_DXT5}};

// The file

WText readText(IXmlReaderNode& element, const WChar* attribute, const char* failure) {
    WText value;
    CSafeStringW holder(value);
    // The caller's text is all that the exception says, so it has to name what is absent.
    if (!element.getAttributeString(element.findAttribute(attribute, false), &holder)) throw gen_exception(failure);
    return value;
}

uint32_t readNumber(IXmlReaderNode& element, const WChar* attribute, const char* failure) {
    uint32_t value;
    if (!element.getAttributeULong(element.findAttribute(attribute, false), &value)) throw gen_exception(failure);
    return value;
}

D3DFORMAT readTextureFormat(IXmlReaderNode& element) {
    const WText name = readText(element, u"format", "no texture format specified");
    const auto found = std::ranges::find(formats, name, [](const auto& known) { return known.first; });
    if (found != std::end(formats)) return found->second;
    WText supported;
    // The separator goes before each name but the first, which gives "C8, C5, A8C8" and so on.
    for (const auto& [known, format] : formats) (supported += supported.empty() ? u"" : u", ") += known;
    throw gen_exception(u"invalid texture format '" + name + u"' (supported formats: " + supported + u')');
}

// The first problem found is the one reported. For a flat texture the order is width, height, file
// name, format, because the values in braces are evaluated from left to right. A precomputed one
// keeps size 0 and an unknown format, since its image decides both.
ProceduralTexture readDeclaration(IXmlReaderNode& element, const WText& type) {
    // Read only once the type is known, so that a wrong type is reported even when the file name
    // is absent too.
    const auto fileName = [&] { return readText(element, u"filename", "no texture filename specified"); };
    if (type == u"2D") {
        const uint32_t width = readNumber(element, u"width", "no texture width specified");
        const uint32_t height = readNumber(element, u"height", "no texture height specified");
        return {Type::flat, fileName(), width, height, readTextureFormat(element)};
    }
    if (type == u"cube") {
        const uint32_t size = readNumber(element, u"size", "no texture size specified");
        // Cubes have one edge length, which fills both width and height.
        return {Type::cube, fileName(), size, size, readTextureFormat(element)};
    }
    if (type == u"precomputed") return {Type::precomputed, fileName()};
    throw gen_exception(u"invalid texture type '" + type + u'\'');
}

ProceduralTextures readDeclarations(const RendererDevice& device, IVfs& vfs, IVfsReader& file) {
    CStdXmlResolver resolver(vfs, u"tex/");
    CXmlParser document(fileToMemory(file), &resolver, u"procedural.xml");
    IXmlReaderNode& root = *document.getRoot();
    if (!root.isName(u"textures")) throw gen_exception("invalid file");

    ProceduralTextures textures;
    // Each search goes on from the last hit, with -1 before the first, and a negative index ends
    // the loop.
    for (int32_t i = -1; (i = root.findChildIndex(u"Texture", i, false)) >= 0;) {
        IXmlReaderNode& element = *root.getChild(i);
        const WText type = readText(element, u"type", "no texture type specified");
        std::string name;
        // The map is keyed by narrow strings, so a name that does not convert is refused.
        if (!wideToAscii(readText(element, u"name", "no texture name specified"), name))
            throw gen_exception("invalid texture name");
        // Needs the name, so it can only be set up here. It lasts to the end of the iteration and
        // so spans the reading of the declaration.
        const ContentPlace place(device, "tex/procedural.xml, texture '" + name + '\'');
        // The declaration is read before the map looks for the name, so an error inside a
        // duplicate is reported ahead of the duplication. On a duplicate, emplace leaves the first
        // entry alone and returns false.
        if (!textures.emplace(name, readDeclaration(element, type)).second)
            throw gen_exception("duplicated texture with name '" + name + '\'');
    }
    return textures;
}

// Making textures

// "'normalize.hlsl' (64x1, X8R8G8B8)": the size, the levels and the format.
std::string describe(const ProceduralTexture& texture) {
    std::string text = '\'' + platform::toUtf8(texture.fileName) + "' (" + std::to_string(texture.width);
    // For a cube, "64x1" is the edge and the single level. A flat texture gets both sides, as in
    // "256x128x1".
    if (texture.type == Type::flat) text += 'x' + std::to_string(texture.height);
    return text + "x1, " + std::string(formatName(texture.format)) + ')';
}

// Empty only when the file cannot be opened; a file without content gives an empty string.
// Exceptions from reading are left to createProceduralTexture.
std::optional<std::string> readFile(const RendererDevice& device, IVfs& vfs, const WText& name) {
    const ReleasePtr<IVfsReader> file(vfs.openReader((u"tex/" + name).c_str()));
    if (file) return fileToMemory(*file);
    device.log("Can't open procedural texture file \"" + platform::toUtf8(name) + '"', LogLevel::error);
    return {};
}

ComPtr<ID3DXTextureShader> compileTextureShader(const RendererDevice& device, IVfs& vfs, const WText& name) {
    const std::optional<std::string> text = readFile(device, vfs, name);
    if (!text) return {};
    ComPtr<ID3DXBuffer> code, messages;
    // There are no defines and no include handler, so a texture shader has to be one
    // self-contained source with a function called main.
    if (FAILED(D3DXCompileShader(text->data(), static_cast<UINT>(text->size()), nullptr, nullptr, "main", "tx_1_0", 0,
                                 code.put(), messages.put(), nullptr))) {
        // The compiler can fail without leaving a message buffer, and a null pointer must not
        // reach the string.
        const char* reason = messages ? static_cast<const char*>(messages->GetBufferPointer()) : "no code";
        device.log("Error compiling procedural texture shader \"" + platform::toUtf8(name) + "\": " + reason,
                   LogLevel::error);
        return {};
    }
    ComPtr<ID3DXTextureShader> shader;
    // On failure the pointer is still empty and is returned that way, so the caller has a single
    // test for all errors.
    if (FAILED(D3DXCreateTextureShader(tokensOf(*code).data(), shader.put())))
        device.log("Error creating texture shader from file \"" + platform::toUtf8(name) + '"', LogLevel::error);
    return shader;
}

// What differs between pictures and cubes.
struct Flat {
    using Texture = IDirect3DTexture9;
    static constexpr const char* name = "2D";

    static HRESULT fitToDevice(IDirect3DDevice9* device, ProceduralTexture& wanted) {
        // One level is asked for. D3DX writes its corrections through these pointers, so size and
        // format may differ afterwards: a device that needs powers of two can turn a width of 100
        // into 128.
        UINT levels = 1;
        return D3DXCheckTextureRequirements(device, &wanted.width, &wanted.height, &levels, 0, &wanted.format,
                                            D3DPOOL_MANAGED);
    }
    static HRESULT fill(Texture* texture, ID3DXTextureShader* shader) { return D3DXFillTextureTX(texture, shader); }
};

struct Cube {
    using Texture = IDirect3DCubeTexture9;
    static constexpr const char* name = "cube";

    static HRESULT fitToDevice(IDirect3DDevice9* device, ProceduralTexture& wanted) {
        UINT levels = 1;
        // Only width is corrected, and height keeps the declared value. Read the edge of a fitted
        // cube from width.
        return D3DXCheckCubeTextureRequirements(device, &wanted.width, &levels, 0, &wanted.format, D3DPOOL_MANAGED);
    }
    static HRESULT fill(Texture* texture, ID3DXTextureShader* shader) { return D3DXFillCubeTextureTX(texture, shader); }
};

template <typename Form>
ComPtr<IDirect3DBaseTexture9> compute(RendererDevice& device, IVfs& vfs, const ProceduralTexture& declared) {
    const std::string form = Form::name;
    // The fitting changes a copy, so the declaration keeps what the file asked for.
    ProceduralTexture fitting = declared;
    if (FAILED(Form::fitToDevice(device.device(), fitting))) {
        // Names the declared values, because the fitted ones mean nothing after a failure.
        device.log("Can't find appropriate format for " + form + " texture " + describe(declared), LogLevel::error);
        return {};
    }
    ComPtr<typename Form::Texture> texture;
    if (FAILED(device.createTexture(Recovery::final, {"texturemanager", 300},
                                    {fitting.width, fitting.height, fitting.format}, texture))) {
        device.log("Error creating " + form + " texture " + describe(fitting), LogLevel::error);
        return {};
    }
    device.log("Procedural " + form + " texture info: " + describe(fitting), LogLevel::information);
    const ComPtr<ID3DXTextureShader> shader = compileTextureShader(device, vfs, declared.fileName);
    if (!shader) return {};
    if (FAILED(Form::fill(texture.get(), shader.get()))) {
        device.log("Error filling procedural texture from file \"" + platform::toUtf8(declared.fileName) + '"',
                   LogLevel::error);
        return {};
    }
    // The local pointer lets go on return, so the result has to hold a reference of its own.
    return ComPtr<IDirect3DBaseTexture9>(texture.get());
}

ComPtr<IDirect3DBaseTexture9> loadPrecomputed(RendererDevice& device, IVfs& vfs, const WText& name) {
    const std::optional<std::string> file = readFile(device, vfs, name);
    if (!file) return {};
    ComPtr<IDirect3DTexture9> texture;
    if (FAILED(device.createWithRecovery(Recovery::final, {"texturemanager", 310}, [&] {
            // The image keeps its own size, even when that is no power of two, and its own format,
            // and it gets a full chain of levels, unlike the computed textures.
            return D3DXCreateTextureFromFileInMemoryEx(device.device(), file->data(), static_cast<UINT>(file->size()),
                                                       D3DX_DEFAULT_NONPOW2, D3DX_DEFAULT_NONPOW2, D3DX_DEFAULT, 0,
                                                       D3DFMT_UNKNOWN, D3DPOOL_MANAGED, D3DX_DEFAULT, D3DX_DEFAULT, 0,
                                                       nullptr, nullptr, texture.put());
        }))) {
        device.log("Error loading precomputed texture from file \"" + platform::toUtf8(name) + '"', LogLevel::error);
        return {};
    }
    return ComPtr<IDirect3DBaseTexture9>(texture.get());
}

}  // namespace

// Failure always ends in an exception, also when the file is absent, so a caller never gets a
// partial list.
ProceduralTextures loadProceduralTextures(const RendererDevice& device, IVfs& vfs) {
    const ReleasePtr<IVfsReader> file(vfs.openReader(u"tex/procedural.xml"));
    if (!file) {
        device.log("Can't open tex/procedural.xml", LogLevel::error);
        throw gen_exception("no procedural textures file found");
    }
    try {
        return readDeclarations(device, vfs, *file);
    } catch (const std::exception& error) {
        // Puts the file in front of the reason, since messages such as "invalid file" do not say
        // where they come from.
        throw gen_exception(std::string("error loading procedural textures file: ") + error.what());
    }
}

ComPtr<IDirect3DBaseTexture9> createProceduralTexture(RendererDevice& device, IVfs& vfs,
                                                      const ProceduralTexture& declared) {
    try {
        // Each type returns from its case. The null at the end is reached after a file that could
        // not be read; other exceptions go on to the caller.
        switch (declared.type) {
            case Type::flat: return compute<Flat>(device, vfs, declared);
            case Type::cube: return compute<Cube>(device, vfs, declared);
            case Type::precomputed: return loadPrecomputed(device, vfs, declared.fileName);
        }
    } catch (const except::cant_read_file& error) {
        device.log(error.what(), LogLevel::error);
    }
    return {};
}

}  // namespace renderer
