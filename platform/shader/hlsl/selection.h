#pragma once

#include <vector>

#include "shader/hlsl/lowering.h"

namespace shader::hlsl {

// Decides which numbers of a graph are computed at all, and by which instructions: joins products with sums, takes
// clamps into the instruction before them, and moves signs to where they cost nothing.
class Selection {
public:
    explicit Selection(Code& code);

    bool isUsed(uint32_t index) const { return uses_[index] > 0; }
    bool isLoopUsed(uint32_t loop) const { return loops_[loop]; }
    uint32_t uses(uint32_t index) const { return uses_[index]; }
    // The instruction computes the negated number.
    bool isFlipped(uint32_t index) const { return flipped_[index]; }

    // The same number computed a second time, for one of its readers.
    Ref duplicate(Ref ref);
    // `node` takes the place of a number for one of its readers.
    Ref replace(Ref ref, const Node& node);

private:
    void use(Ref ref);
    void drop(Ref ref);
    template <class Function>
    void forOperands(const Node& node, Function function);
    void markPosition(const Code& code);
    void gatherFactors();
    void gatherFactors(const uint32_t* numbers, int count);
    void joinSaturate(uint32_t index);
    void joinProduct(uint32_t index);
    void orderOperands(uint32_t index);
    void flipSigns(const Code& code);

    Graph& graph_;
    std::vector<uint32_t> uses_;
    std::vector<uint8_t> flipped_;
    std::vector<uint32_t> open_;
    // Numbers that a vertex's position depends on. They are computed as the text has them, whatever else the shader
    // does: all passes of an object must put it in the same place, to the last bit.
    std::vector<bool> exact_;
    std::vector<uint8_t> loops_;
};

}  // namespace shader::hlsl
