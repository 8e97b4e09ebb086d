/*
 * Writes the shader code of a fog and sets its constants, and keeps the values that hosts edit,
 * save and load. A type of fog is ranged, by the distance from the camera, or goes by height, and
 * either kind can be linear or exponential. The vertex shader scales the way and the pixel shader
 * turns it into a share of the surface's colour, with scale and offset both from `getGrowth`. Code
 * comes in two forms, one with allocated interpolators and one with a fixed TEXCOORD2. The write
 * methods record the registers in the order in which the upload methods read them, so each pair
 * has to change together.
 */
#include "effects/fogproviders.h"

#include "effects/shadergencontext.h"
#include "foundation/math.h"
#include "shaders/registerlist.h"
#include "shaders/shadercompiler.h"
#include "shaders/shaderinspection.h"

namespace renderer {

namespace {

// False for FogType::none too, as is isExponential. Code that tells the types apart by these two
// has to deal with `none` first.
bool isRanged(FogType type) {
    return type == FogType::linear || type == FogType::exponential;
}
bool isExponential(FogType type) {
    return type == FogType::exponential || type == FogType::heightExponential;
}

// What hosts see of the values. The two leaves below add what the type has beside its begin.
template <typename Interface>
class Parameters : public CFogParametersImpl, public Interface, public IFogAnisotropy {
public:
    using CFogParametersImpl::CFogParametersImpl;

    IFogParameters& getParameters() override { return *this; }

    // The result is an untyped pointer, so the cast has to choose the right base: with several
    // bases, `this` itself need not be the address of the interface. Anisotropy is offered only
    // for ranged fogs, and other ids give null.
    void* query(uint32_t wanted) override {
        if (wanted == IFogParameters::id || wanted == Interface::id) return static_cast<Interface*>(this);
        return wanted == IFogAnisotropy::id && isRanged() ? static_cast<IFogAnisotropy*>(this) : nullptr;
    }

    void getColor(ColorRGB* value) override { *value = color; }
    void setColor(const ColorRGB& value) override { color = value; }
    // Needs the qualified name, because the member hides the free function.
    bool isRanged() override { return renderer::isRanged(type); }
    // A ranged fog is measured from the camera in any case, so a value from setRelative shows only
    // in fogs by height.
    bool isRelative() override { return isRanged() || relative; }
    void setRelative(bool value) override { relative = value; }
    float getBegin() override { return begin; }
    void setBegin(float value) override { begin = value; }
    void getAnisotropy(CVector3* factors) override { *factors = anisotropy; }
    void setAnisotropy(const CVector3& factors) override { anisotropy = factors; }

    // Writes only the attributes that the type uses, the same set that `load` looks for.
    void save(IXmlWriterNode* node) override {
        node->setAttributeColor(u"color", color);
        node->setAttributeFloat(u"begin", begin);
        if (isExponential(type)) {
            node->setAttributeFloat(u"density", density);
        } else {
            node->setAttributeFloat(u"end", end);
        }
        if (isRanged()) {
            node->setAttributeVector3(u"anisotropy", anisotropy);
        } else {
            node->setAttributeBool(u"relative", relative);
        }
    }

    // Stops at the first attribute that is there but cannot be read. Those before it have then
    // already changed, and those after it keep their old values.
    bool load(IXmlReaderNode* node, IErrorSink* sink) override {
        // A missing attribute is no error: it takes the default, such as 50 for `begin`, and
        // reading goes on. Only a malformed one is reported, and `sink` may be null.
        const auto read = [&](const WText& name, auto& value, auto missing, auto get) {
            const int32_t index = node->findAttribute(name.c_str(), true);
            if (index < 0) value = missing;
            if (index < 0 || (node->*get)(index, &value)) return true;
            if (sink) sink->report((u"invalid fog '" + name + u"' parameter").c_str());
            return false;
        };
        const auto getFloat = &IXmlReaderNode::getAttributeFloat;
        return read(u"color", color, ColorRGB(), &IXmlReaderNode::getAttributeColor) &&
               read(u"begin", begin, 50.0f, getFloat) &&
               (isExponential(type) ? read(u"density", density, 0.01f, getFloat)
                                    : read(u"end", end, 100.0f, getFloat)) &&
               (isRanged() ? read(u"anisotropy", anisotropy, CVector3{1, 1, 1}, &IXmlReaderNode::getAttributeVector3)
                           : read(u"relative", relative, true, &IXmlReaderNode::getAttributeBool));
    }
};

// Serves linear fogs of both kinds, ranged and by height, since only the way of growing decides
// between this class and the next.
class LinearParameters final : public Parameters<IFogParametersLinear> {
public:
    using Parameters::Parameters;
    float getEnd() override { return end; }
    void setEnd(float value) override { end = value; }
};

class ExponentialParameters final : public Parameters<IFogParametersExp> {
public:
    using Parameters::Parameters;
    float getDensity() override { return density; }
    void setDensity(float value) override { density = value; }
};

// The shaders compare way * scale with offset, for the way into the fog or up.
struct Growth {
    // A linear fog leaves offset - way * scale of the surface's colour, an exponential one
    // exp(-(way * scale - offset)).
    float scale, offset;
};
// Multiplies out what the shaders would otherwise subtract and divide. A linear fog from 50 to 100
// has scale 0.02 and offset 2, so a way of 75 leaves 2 - 1.5 = 0.5. An exponential one with
// density 0.01 and begin 50 has offset 0.5, so a way of 150 leaves exp(-1), about 0.37.
Growth getGrowth(const CFogParametersImpl& fog) {
    if (isExponential(fog.type)) return {fog.density, fog.density * fog.begin};
    // A fog without depth is a wall. One that ends below its begin lies on the ground.
    constexpr float wallDepth = 0.001f;
    // Equal ends would divide by zero. With an end below the begin the depth is negative: from 10
    // down to 0 the scale is -0.1 and the offset 0, so a height of 5 leaves half of the colour and
    // the ground nothing.
    const float depth = fog.end == fog.begin ? wallDepth : fog.end - fog.begin;
    return {1 / depth, fog.end / depth};
}

// From `way`, the scaled way, to the share of the surface's colour that is left.
std::string writeFactor(FogType type, const std::string& way, const std::string& fogColor) {
    // Before the begin either formula gives more than 1, and `saturate` then leaves the surface's
    // colour as it is. FogColor.w carries the offset, not an alpha.
    const std::string factor = isExponential(type) ? "exp(-(" + way + " - FogColor.w))" : "FogColor.w - " + way;
    return "return lerp(" + fogColor + ", color, saturate(" + factor + "));\n";
}

}  // namespace

std::string CFogProvider::getName() const {
    return fogNames[static_cast<size_t>(type_)];
}

// Null for `none`, which has no values; the upload methods do not touch the pointer for that type.
std::unique_ptr<CFogParametersImpl> CFogProvider::createParameters() const {
    if (type_ == FogType::none) return nullptr;
    if (isExponential(type_)) return std::make_unique<ExponentialParameters>(type_);
    return std::make_unique<LinearParameters>(type_);
}

// The caller pastes these pieces into its own shader, which has to provide `position`,
// `CameraPosition`, `WorldTransform`, `color` and, for the pixels, `fog_alpha`.
CFogProvider::Code CFogProvider::writeShaderCode(CShaderGenContext& context) const {
    Code code;
    if (type_ == FogType::none) {
        code.calcFog = "return color;\n";
        return code;
    }
    const bool ranged = isRanged(type_);
    const Interpolator kind = ranged ? Interpolator::three : Interpolator::one;
    // Allocated after the test for `none`, so a material without fog uses up no interpolator.
    // Distance needs three components, height a single number.
    const uint32_t number = context.allocate(kind);
    const std::string interpolator = interpolatorName(kind, number);
    const std::string guard = "#ifndef " + interpolatorGuard(kind, number) + "\n";
    if (ranged) {
        code.vertexDeclarations = "float3 FogScale;\n";
        // Passes on the vector and leaves its length to the pixel shader: a vector can be
        // interpolated over a triangle, while a distance taken at the vertices would be wrong in
        // between.
        code.vertex = "set" + interpolator + "(mul(position - CameraPosition, WorldTransform) * FogScale);\n";
    } else {
        // The camera's position is in the space of the object, as the vertex is.
        code.vertexDeclarations = "float3 FogDir;\nbool FogRelative;\n";
        code.vertex = guard +
                      "{\n"
                      "float3 dir = mul(position, WorldTransform);\n"
                      "if (FogRelative) dir = mul(position - CameraPosition, WorldTransform);\n"
                      "set" +
                      interpolator + "(dot(dir, FogDir));\n}\n#endif\n";
    }
    code.pixelDeclarations = "half4 FogColor;\n";
    // When the guard is defined, the interpolator is not there to be read, and the colour passes
    // through without fog.
    code.calcFog =
        guard + writeFactor(type_, ranged ? "length(" + interpolator + ")" : interpolator, "FogColor.rgb * fog_alpha") +
        "#else\nreturn color;\n#endif\n";
    return code;
}

// Takes `position` as it is, without WorldTransform, so it has to lie in the world already, along
// with CameraPosition. TEXCOORD2 is fixed, and the shader around it must leave it free.
CFogProvider::TexcoordCode CFogProvider::writeShaderCodeTexcoord() const {
    TexcoordCode code;
    if (type_ == FogType::none) {
        code.calcFog = "return color;\n";
        return code;
    }
    code.pixelDeclarations = "half4 FogColor;\n";
    if (isRanged(type_)) {
        code.vertexMember = code.pixelMember = "float3 FogDirection: TEXCOORD2;\n";
        code.vertexDeclarations = "float3 FogScale;\n";
        code.vertex = "result.FogDirection = (position - CameraPosition) * FogScale;\n";
        code.calcFog = writeFactor(type_, "length(inp.FogDirection)", "FogColor.rgb");
    } else {
        // The scalar product fills all three components with one value, and the pixel shader reads
        // x.
        code.vertexMember = code.pixelMember = "float3 FogDProd: TEXCOORD2;\n";
        code.vertexDeclarations = "float3 FogDir;\nbool FogRelative;\n";
        code.vertex =
            "{\n"
            "float3 dir = position.xyz;\n"
            "if (FogRelative) dir -= CameraPosition;\n"
            "result.FogDProd = dot(dir, FogDir);\n"
            "}\n";
        code.calcFog = writeFactor(type_, "inp.FogDProd.x", "FogColor.rgb");
    }
    return code;
}

void CFogProvider::writePixelProgram(CByteBuffer& program, const CShaderCompiler& shader) const {
    if (type_ != FogType::none) writeRegisterList(program, shader.findConstant("FogColor"));
}

// uploadVertex takes FogDir before FogRelative, so they are recorded in that order.
void CFogProvider::writeVertexProgram(CByteBuffer& program, const CShaderCompiler& shader) const {
    if (type_ == FogType::none) return;
    if (isRanged(type_)) {
        writeRegisterList(program, shader.findConstant("FogScale"));
    } else {
        writeRegisterList(program, shader.findConstant("FogDir"));
        writeRegisterList(program, shader.findConstant("FogRelative"));
    }
}

// `fog` may be null only for `none`. Passes after the first fade towards a default ColorRGB, so
// the fog's own colour comes in with the first pass alone.
void CFogProvider::uploadPixel(IDirect3DDevice9& device, RegisterListReader& program, const CFogParametersImpl* fog,
                               bool isFirstPass) const {
    if (type_ == FogType::none) return;
    const ColorRGB color = isFirstPass ? fog->color : ColorRGB();
    // The offset travels in w, where writeFactor expects it, and so takes no constant of its own.
    setConstant(device, ShaderStage::pixel, program, CVector4{color.r, color.g, color.b, getGrowth(*fog).offset});
}

void CFogProvider::uploadVertex(IDirect3DDevice9& device, RegisterListReader& program,
                                const CFogParametersImpl* fog) const {
    if (type_ == FogType::none) return;
    const float scale = getGrowth(*fog).scale;
    if (isRanged(type_)) {
        // Factors of 1 make the fog equal in all directions. A factor of 0 for y would leave
        // differences in height out of the distance.
        setConstant(device, ShaderStage::vertex, program, fog->anisotropy * scale);
    } else {
        // Only y is set, so the shader's scalar product with FogDir gives the height times the
        // scale.
        setConstant(device, ShaderStage::vertex, program, CVector3{0, scale, 0});
        setConstant(device, ShaderStage::vertex, program, fog->relative);
    }
}

uint32_t CFogProvider::countPixelConstants() const {
    return type_ == FogType::none ? 0 : 1;
}

// Has to agree with writeVertexProgram: FogScale alone for a ranged fog, FogDir and FogRelative
// for one by height.
uint32_t CFogProvider::countVertexConstants() const {
    return type_ == FogType::none ? 0 : isRanged(type_) ? 1 : 2;
}

}  // namespace renderer
