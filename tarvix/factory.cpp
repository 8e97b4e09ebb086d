/*
 * Exports one function with C linkage, through which a host gets the factory for systems of meshes
 * and for the tracers that work on them.
 */
#include "tarvix/tracer.h"

namespace tarvix {

namespace {

class Factory final : public IFactory {
public:
    void* query(uint32_t) override { return nullptr; }
    ISystem* createSystem() override { return new System; }
    ITarvix* createTracer(ISystem* system, const uint32_t* threads) override {
        // The cast is unchecked: the system must come from createSystem().
        return new Tracer(static_cast<System&>(*system), *threads);
    }
};

}  // namespace

}  // namespace tarvix

extern "C" [[gnu::visibility("default")]] tarvix::IFactory* _createFactory() {
    return new tarvix::Factory;
}
