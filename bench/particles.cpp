#include "benchhost.h"
#include "figure.h"
#include "tests/effects/smalltarget.h"
#include "tests/particles/drawnemitter.h"

using namespace renderer;

// Ten thousand particles, as they are in every frame.

namespace {

constexpr uint32_t frameTime = 16'667, untilFull = 2'100'000;  // microseconds

// Each has two curves, and lives for two seconds: in a frame, 83 die, and as many are born.
struct Sparks : CPSBEmmiterSimple {
    Sparks() {
        setPeriod("0.2");
        setLifetime("2000");
        setSpeed("rcone (0 1 0) 0.3 (rand 0.5 1)");
        setEmitterSpaceVelocity(false);  // as for all that does not turn with its emitter any more
        addOBBSource({{0, -0.5f, 0}, {0.5f, 0.05f, 0.5f}});
        addParticleParameter("size", ParticleValueType::number)->addAction(0, "linear 0.02 0.01 1");
        addParticleParameter("heat", ParticleValueType::number)->addAction(0, "quad -1 0 1");
        addParticleParameter("tint", ParticleValueType::vector3)->setInitialValue("1 0.6 0.2");
    }
};

// What there is to do in any case for those that live on, when nobody counts time in whole numbers and nothing begins
// or ends.
void movePlainly(CParticlesStateBase& state, uint32_t firstParameter, std::span<const uint32_t> driven) {
    constexpr float seconds = frameTime * 1e-6f;
    float* values = state.valuesOf(0);
    const RunningCurve* running = state.curvesOf(0);
    for (ParticleRecord& particle : state.particles()) {
        const float* const velocity = values + firstParameter;
        particle.position += CVector3{velocity[0], velocity[1], velocity[2]} * seconds;
        particle.lived += frameTime;
        const float lives = static_cast<float>(particle.lived) * (1.0f / lifeParts);
        for (const uint32_t value : driven) {
            const ParticleCurve& curve = running++->curve;
            values[value] = curve.c + lives * (curve.b + lives * curve.a);
        }
        values += state.valueCount();
    }
}

// The emitter's vertices by a loop for them alone, with the shader and the states that the emitter has left.
class PlainDrawing {
public:
    PlainDrawing(IDirect3DDevice9& device, const DrawnEmitter& emitter)
        : device_(device), emitter_(emitter), particleCount_(emitter.emitter.state->count()) {
        device.CreateVertexBuffer(particleCount_ * 4 * sizeof(Vertex), D3DUSAGE_DYNAMIC | D3DUSAGE_WRITEONLY, 0,
                                  D3DPOOL_DEFAULT, vertices_.put(), nullptr);
        device.CreateIndexBuffer(particleCount_ * 6 * sizeof(uint16_t), D3DUSAGE_WRITEONLY, D3DFMT_INDEX16,
                                 D3DPOOL_DEFAULT, indices_.put(), nullptr);
        void* memory = nullptr;
        indices_->Lock(0, 0, &memory, 0);
        auto* index = static_cast<uint16_t*>(memory);
        for (uint32_t first = 0; first < particleCount_ * 4; first += 4)
            for (const uint32_t corner : {0, 1, 2, 0, 2, 3}) *index++ = static_cast<uint16_t>(first + corner);
        indices_->Unlock();
    }

    void draw() {
        void* memory = nullptr;
        vertices_->Lock(0, 0, &memory, D3DLOCK_DISCARD);
        auto* vertex = static_cast<Vertex*>(memory);
        const CParticlesStateBase& state = *emitter_.emitter.state;
        const uint32_t first = emitter_.emitter.simulation->program().firstParameter() + 3;  // behind the velocity
        for (uint32_t i = 0; i < particleCount_; ++i) {
            const float* const values = state.valuesOf(i) + first;
            for (const CVector2& corner : {CVector2{-1, -1}, {-1, 1}, {1, 1}, {1, -1}})
                *vertex++ = {state.particles()[i].position, corner, values[0], {values[2], values[3], values[4]}};
        }
        vertices_->Unlock();
        device_.SetStreamSource(0, vertices_.get(), 0, sizeof(Vertex));
        device_.SetIndices(indices_.get());
        device_.DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, particleCount_ * 4, 0, particleCount_ * 2);
    }

private:
    struct Vertex {
        CVector3 position;
        CVector2 corner;
        float size;
        CVector3 tint;
    };

    IDirect3DDevice9& device_;
    const DrawnEmitter& emitter_;
    const uint32_t particleCount_;
    ComPtr<IDirect3DVertexBuffer9> vertices_;
    ComPtr<IDirect3DIndexBuffer9> indices_;
};

// Draws particles into a small picture, one frame at a time.
struct Stage {
    Stage() { target = setSmallTarget(device); }

    template <typename Draw>
    void frame(const Draw& draw) {
        device.BeginScene();
        draw();
        device.EndScene();
        finish(device);
    }

    BenchHost host;
    ReleasePtr<IRenderer> opened = host.open();
    Core& core = static_cast<CRenderer&>(*opened).core();
    IDirect3DDevice9& device = *core.device();
    ComPtr<IDirect3DSurface9> target;
};

// As after each step of the simulation.
void drawMoved(DrawnEmitter& emitter) {
    emitter.emitter.state->setMoved();
    emitter.draw();
}

}  // namespace

FIGURE("particles.update", 4) {
    RunningEmitter emitter{Sparks()}, plain{Sparks()};
    emitter.advance(untilFull);
    plain.advance(untilFull);
    const ParticleProgram& program = plain.simulation->program();
    constexpr int repetitions = 20;  // one alone is too short to be measured
    return bench::ratio(
        [&] {
            for (int i = 0; i < repetitions; ++i) emitter.advance(frameTime);
        },
        [&] {
            for (int i = 0; i < repetitions; ++i)
                movePlainly(*plain.state, program.firstParameter(), program.drivenValues());
        },
        51);
}

// Only what the module does itself: the device draws nothing.
FIGURE("particles.fill", 1.8) {
    host::Host host(SAMPLE_DATA, USER_FOLDER, "<renderer><NullDev/></renderer>");
    const auto renderer = host.createRenderer(factory(), {.width = 64, .height = 64});
    if (!renderer) throw std::runtime_error(host.sink.lastText());
    Core& core = static_cast<CRenderer&>(*renderer).core();
    DrawnEmitter emitter(core, Sparks(), CPSysEmmiterRenderer::Kind::plain);
    emitter.emitter.advance(untilFull);
    PlainDrawing plain(*core.device(), emitter);
    return bench::ratio([&] { drawMoved(emitter); }, [&] { plain.draw(); }, 101);
}

FIGURE("particles.draw", 1.5) {
    Stage stage;
    DrawnEmitter emitter(stage.core, Sparks(), CPSysEmmiterRenderer::Kind::plain);
    emitter.emitter.advance(untilFull);
    PlainDrawing plain(stage.device, emitter);
    return bench::ratio([&] { stage.frame([&] { drawMoved(emitter); }); }, [&] { stage.frame([&] { plain.draw(); }); },
                        51);
}

FIGURE("particles.sorted", 2) {
    Stage stage;
    DrawnEmitter sorted(stage.core, Sparks(), CPSysEmmiterRenderer::Kind::sorted);
    DrawnEmitter unsorted(stage.core, Sparks(), CPSysEmmiterRenderer::Kind::plain);
    for (DrawnEmitter* const emitter : {&sorted, &unsorted}) emitter->emitter.advance(untilFull);
    return bench::ratio([&] { stage.frame([&] { drawMoved(sorted); }); },
                        [&] { stage.frame([&] { drawMoved(unsorted); }); }, 51);
}
