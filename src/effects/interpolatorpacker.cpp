/*
 * Shares out shader registers among the values that pass from vertices to pixels. The constructor
 * gives each value a register of its own; once a pixel shader is compiled that way, dropUnread
 * strikes out what it does not read, and pack can be called again with the limits of a profile.
 * The text functions describe the present layout, so both stages must be written after the same
 * call of pack. widths_ has one entry for each texture coordinate register, and the index is the
 * register's number.
 */
#include "effects/interpolatorpacker.h"

#include "shaders/shadercompiler.h"

#include <algorithm>

namespace renderer {

namespace {

constexpr uint32_t colorRegisters = 2;
constexpr size_t model2Registers = 8;   // beside those for colours
constexpr size_t model3Registers = 10;  // with them
constexpr char components[] = "xyzw";

uint32_t widthOf(Interpolator kind) {
    return interpolatorKinds[static_cast<size_t>(kind)].width;
}

}  // namespace

CInterpolatorPacker::CInterpolatorPacker(const InterpolatorCounts& counts) {
    for (size_t kind = 0; kind < counts.size(); ++kind) requests_[kind].resize(counts[kind]);
    pack(Mode::separate);
}

// Starts the layout afresh on each call, but isRead stays as dropUnread left it. Large values go
// first, so that numbers find the gaps later: a vector of three leaves w free, a lone pair z and
// w.
bool CInterpolatorPacker::pack(Mode mode) {
    colorCount_ = 0;
    widths_.clear();
    const auto forEachRead = [&](Interpolator kind, auto&& use) {
        for (Request& request : requests(kind))
            if (request.isRead) use(request);
    };
    const auto alone = [&](Interpolator kind) {
        forEachRead(kind, [&](Request& request) { placeAlone(request, widthOf(kind)); });
    };

    alone(Interpolator::four);
    forEachRead(Interpolator::color, [&](Request& request) {
        // From the third colour on, values go to ordinary registers as vectors of three. isColor
        // is set anew each time, since an earlier colour may have been dropped in between.
        request.isColor = colorCount_ < colorRegisters;
        if (request.isColor) {
            place(request, colorCount_++, 0);
        } else {
            placeAlone(request, 3);
        }
    });
    alone(Interpolator::three);

    uint32_t readCount = 0;
    for (size_t kind = 0; kind < requests_.size(); ++kind) readCount += countRead(static_cast<Interpolator>(kind));
    // With at most four values in all, the eight registers of model 2 suffice even when no pairs
    // are joined.
    if (mode == Mode::separate || (mode == Mode::model2 && readCount <= 4)) {
        alone(Interpolator::two);
    } else {
        placePairs(requests(Interpolator::two));
    }
    forEachRead(Interpolator::one, [&](Request& request) {
        if (mode == Mode::separate) {
            placeAlone(request, 1);
        } else {
            placeNumber(request);
        }
    });

    if (mode == Mode::separate) return true;
    if (mode == Mode::model2) {
        spill(model2Registers);
        return widths_.size() <= model2Registers;
    }
    // The minimum keeps the unsigned difference from wrapping below zero when there are more than
    // ten colours.
    spill(model3Registers - std::min<size_t>(countRead(Interpolator::color), model3Registers));
    return widths_.size() + colorCount_ <= model3Registers;
}

void CInterpolatorPacker::place(Request& request, uint32_t registerIndex, uint32_t offset) {
    for (uint32_t i = 0; i < request.places.size(); ++i) request.places[i] = {registerIndex, offset + i};
}

void CInterpolatorPacker::placeAlone(Request& request, uint32_t width) {
    place(request, static_cast<uint32_t>(widths_.size()), 0);
    widths_.push_back(width);
}

void CInterpolatorPacker::placePairs(std::vector<Request>& requests) {
    bool isSecond = false;
    for (Request& request : requests) {
        if (!request.isRead) continue;
        if (isSecond) {
            const auto last = static_cast<uint32_t>(widths_.size() - 1);
            // The second pair lies backwards, its x in w and its y in z, so it is written and read
            // as .wz. Pixel shaders of model 2 have the swizzle wzyx, but none that begins with
            // zw.
            request.places = {Component{last, 3}, Component{last, 2}};
            widths_.back() = 4;
        } else {
            placeAlone(request, 2);
        }
        isSecond = !isSecond;
    }
}

// Behind a vector of three, if there is one.
void CInterpolatorPacker::placeNumber(Request& request) {
    // With widths 4, 3, 2 the first number takes w of register 1, the second z of register 2 and
    // the third w of register 2.
    auto found = std::ranges::find(widths_, 3u);
    if (found == widths_.end()) found = std::ranges::find_if(widths_, [](uint32_t width) { return width < 4; });
    if (found == widths_.end()) {
        placeAlone(request, 1);
        widths_.back() = 3;  // the next number then takes the last component
    } else {
        place(request, static_cast<uint32_t>(found - widths_.begin()), *found);
        ++*found;
    }
}

// Spreads whole vectors over the last components of vectors of three, until there are no more registers than allowed.
void CInterpolatorPacker::spill(size_t limit) {
    if (widths_.size() <= limit) return;
    // placePairs leaves at most one pair alone, which needs the w of two vectors of three. With
    // fewer than two of those, the loop below, which needs four, could not help either.
    const std::vector<Request*> pair = findLone(Interpolator::two, 1);
    if (!pair.empty()) {
        const std::vector<Request*> hosts = findLone(Interpolator::three, 2);
        if (hosts.size() < 2) return;
        spread(*pair[0], hosts);
    }
    // Four lone vectors of three become three registers: x, y and z of the first go to the w of
    // the other three, and twelve components fill 3 times 4.
    while (widths_.size() > limit) {
        const std::vector<Request*> lone = findLone(Interpolator::three, 4);
        if (lone.size() < 4) return;
        spread(*lone[0], std::span(lone).subspan(1));
    }
}

// The first ones that have a register for themselves.
std::vector<CInterpolatorPacker::Request*> CInterpolatorPacker::findLone(Interpolator kind, size_t count) {
    // A register as wide as the value itself holds nothing else. Hosts grow to width 4 in spread,
    // so they are not found again.
    std::vector<Request*> found;
    for (Request& request : requests(kind))
        if (request.isRead && found.size() < count && widths_[request.places[0].registerIndex] == widthOf(kind))
            found.push_back(&request);
    return found;
}

// Registers above the freed one move down to close the gap: when 2 is freed, 5 becomes 4. The
// hosts' places are among those changed, so their indexes may be read only after the renumbering.
// Colours are numbered apart and keep their places.
void CInterpolatorPacker::spread(Request& request, std::span<Request* const> hosts) {
    const uint32_t freed = request.places[0].registerIndex;
    widths_.erase(widths_.begin() + freed);
    for (std::vector<Request>& all : requests_)
        for (Request& other : all)
            for (Component& component : other.places)
                if (!other.isColor && component.registerIndex > freed) --component.registerIndex;
    for (size_t i = 0; i < hosts.size(); ++i) {
        const uint32_t host = hosts[i]->places[0].registerIndex;
        request.places[i] = {host, 3};
        widths_[host] = 4;
    }
}

uint32_t CInterpolatorPacker::countRead(Interpolator kind) const {
    return static_cast<uint32_t>(std::ranges::count(requests(kind), true, &Request::isRead));
}

// Must run while the places are still those the shader was compiled with, since a value is looked
// up by its semantic and register number. Packing again closes the gaps and may change the
// numbers, so code written before no longer matches the layout.
void CInterpolatorPacker::dropUnread(const CShaderCompiler& pixelShader) {
    for (std::vector<Request>& all : requests_)
        for (Request& request : all)
            request.isRead = request.isRead &&
                             pixelShader.hasInputSemantic(request.isColor ? D3DDECLUSAGE_COLOR : D3DDECLUSAGE_TEXCOORD,
                                                          request.places[0].registerIndex);
    pack(Mode::separate);
}

std::string CInterpolatorPacker::writeMembers() const {
    std::string text;
    for (uint32_t i = 0; i < colorCount_; ++i) {
        const std::string number = std::to_string(i);
        text += "half3 Color" + number + ": COLOR" + number + ";\n";
    }
    for (size_t i = 0; i < widths_.size(); ++i) {
        const std::string number = std::to_string(i);
        text += "half" + std::to_string(widths_[i]) + " Interp" + number + ": TEXCOORD" + number + ";\n";
    }
    return text;
}

// Some components hold no value, such as y and z of a register that placeNumber began, and the
// statements for the values would leave them unset.
std::string CInterpolatorPacker::writeOutputClear() const {
    std::string text;
    for (uint32_t i = 0; i < colorCount_; ++i) text += "result.Color" + std::to_string(i) + " = 0;\n";
    for (size_t i = 0; i < widths_.size(); ++i) text += "result.Interp" + std::to_string(i) + " = 0;\n";
    return text;
}

std::string CInterpolatorPacker::memberOf(const Request& request, uint32_t component) const {
    return (request.isColor ? "Color" : "Interp") + std::to_string(request.places[component].registerIndex) + ".";
}

// A value in one register becomes a swizzle such as inp.Interp2.wz, a spread one a constructor
// such as half3(inp.Interp0.w, inp.Interp1.w, inp.Interp2.w).
std::string CInterpolatorPacker::readExpression(Interpolator kind, uint32_t number) const {
    const Request& request = requests(kind)[number];
    const uint32_t width = widthOf(kind);
    if (!request.isRead) return {};
    if (!request.isSpread()) {
        std::string text = "inp." + memberOf(request, 0);
        for (uint32_t i = 0; i < width; ++i) text += components[request.places[i].offset];
        return text;
    }
    std::string text = "half" + std::to_string(width) + "(";
    for (uint32_t i = 0; i < width; ++i)
        text += (i ? ", inp." : "inp.") + memberOf(request, i) + components[request.places[i].offset];
    return text + ")";
}

std::string CInterpolatorPacker::writeStatements(Interpolator kind, uint32_t number) const {
    const Request& request = requests(kind)[number];
    const uint32_t width = widthOf(kind);
    if (!request.isRead) return {};
    std::string text;
    if (!request.isSpread()) {
        text = "result." + memberOf(request, 0);
        for (uint32_t i = 0; i < width; ++i) text += components[request.places[i].offset];
        return text + " = (val);\n";
    }
    // One assignment cannot reach several registers, so each component gets its own. The
    // parentheses make .x and the others apply to the whole of what val stands for.
    for (uint32_t i = 0; i < width; ++i)
        text += "result." + memberOf(request, i) + components[request.places[i].offset] + " = (val)." + components[i] +
                ";\n";
    return text;
}

}  // namespace renderer
