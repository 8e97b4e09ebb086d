#pragma once

#include "effects/shadergencontext.h"

namespace renderer {

class CShaderCompiler;

// Puts what the vertex stage hands to the pixels into registers, as few as the profile has: the vectors and numbers
// that nodes ask for are smaller than a register, and there are more of them.
class CInterpolatorPacker {
public:
    enum class Mode {
        separate,  // a register for each, to find out which of them the pixels read
        model2,    // 8 registers, and 2 for colours
        model3,    // 10 for all
    };

    explicit CInterpolatorPacker(const InterpolatorCounts& counts);

    // False when the profile has too few registers, however they are shared.
    bool pack(Mode mode);
    // Leaves out for good what a pixel shader does not read that was compiled with separate registers.
    void dropUnread(const CShaderCompiler& pixelShader);

    std::string writeMembers() const;      // of the structure between the stages
    std::string writeOutputClear() const;  // a vertex shader must fill them whole
    // What stands for an interpolator in a pixel shader, and the statements that store "val" in a vertex shader. Empty
    // for one that is left out.
    std::string readExpression(Interpolator kind, uint32_t number) const;
    std::string writeStatements(Interpolator kind, uint32_t number) const;

private:
    struct Component {
        uint32_t registerIndex;
        uint32_t offset;  // 0 is x
    };
    struct Request {
        bool isRead = true;
        bool isColor = false;                  // lies in a register for colours
        std::array<Component, 4> places = {};  // of its components: in one register, or each in another

        bool isSpread() const { return places[0].registerIndex != places[1].registerIndex; }
    };

    static void place(Request& request, uint32_t registerIndex, uint32_t offset);
    void placeAlone(Request& request, uint32_t width);
    void placePairs(std::vector<Request>& requests);
    void placeNumber(Request& request);
    void spill(size_t limit);
    std::vector<Request*> findLone(Interpolator kind, size_t count);
    void spread(Request& request, std::span<Request* const> hosts);
    uint32_t countRead(Interpolator kind) const;
    std::string memberOf(const Request& request, uint32_t component) const;

    std::vector<Request>& requests(Interpolator kind) { return requests_[static_cast<size_t>(kind)]; }
    const std::vector<Request>& requests(Interpolator kind) const { return requests_[static_cast<size_t>(kind)]; }

    std::array<std::vector<Request>, std::size(interpolatorKinds)> requests_;
    uint32_t colorCount_ = 0;       // registers for colours, all of three components
    std::vector<uint32_t> widths_;  // components in use of all others
};

}  // namespace renderer
