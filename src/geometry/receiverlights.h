#pragma once

#include "scene/lightregistry.h"

namespace renderer {

// Makes of what the registry of lights says about an object the set that its effects take. It keeps its memory for the
// next time.
class ReceiverLights {
public:
    // The receiver is null for what does not move: its light is baked. The set is good until the next call, and as long
    // as the lights.
    const CReceiverLightSet& collect(const CDynamicLightReceiver* receiver, const ReceivedLights& lights);

private:
    struct Candidate {
        CReceiverLightSet::Point point;
        float importance;
    };

    CReceiverLightSet set_;
    std::vector<Candidate> candidates_;
};

}  // namespace renderer
