#pragma once

#include <vector>

#include "shader/hlsl/packing.h"

namespace shader::hlsl {

// Finds the order of a shader's instructions, and uses the freedom in it: computations that run side by side in the
// text, as those for several lights or texels do, take common instructions. What these read is put into one register.
class Ordering {
public:
    // Without `merge` only the order changes: each number is made right before it is needed.
    Ordering(const Code& code, const Selection& selection, Packing& packing, bool merge);

    // Teams of one neighbourhood want one register; Packing::none for those who don't care.
    uint32_t neighbourhoodOf(uint32_t team) const {
        return neighbourhoods_.empty() ? Packing::none : neighbourhoods_[team];
    }

private:
    // A team that gets a place in a neighbourhood.
    struct Arrival {
        uint32_t team;
        uint32_t host;  // a team that is there, or will be
        uint8_t component;
    };

    template <class Function>
    void forProducers(Ref ref, Function function) const;
    std::vector<uint32_t> producersOf(uint32_t team) const;
    void mergeAll();
    bool merge(uint32_t from, uint32_t into);
    bool comeTogether(Ref there, uint8_t thereAt, Ref here, uint8_t hereAt, std::vector<Arrival>& arrivals) const;
    unsigned takenBeside(uint32_t team, const std::vector<Arrival>& arrivals) const;
    void arrange(const Code& code);

    const Graph& graph_;
    const Selection& selection_;
    Packing& packing_;
    enum class Place : uint8_t { Any, Output, Everywhere };  // Everywhere: in several components of an output
    std::vector<Place> places_;                              // by team
    std::vector<uint32_t> neighbourhoods_;                   // by team
    std::vector<uint8_t> taken_;                             // by neighbourhood: its components
};

}  // namespace shader::hlsl
