#include "particles/particlesimulation.h"

#include "foundation/math.h"
#include "particles/trajectories.h"

namespace renderer {
namespace {

// What both kinds have in common. A kind puts a newborn particle in its place (`place`) and moves it (`move`); either
// may end it with false.
template <typename Kind>
class StandardSimulation : public ParticleSimulation {
public:
    void update(CParticlesStateBase& state, uint32_t microseconds) const override {
        for (uint32_t i = 0; i < state.count();) {
            if (step(state, i, microseconds))
                ++i;
            else
                state.remove(i);
        }
        giveBirth(state, microseconds);
        state.setMoved();
    }

    void restart(CParticlesStateBase& state) const override { state.untilBirth = evaluatePeriod(state); }

protected:
    StandardSimulation(const CPSBEmmiterImpl& description, bool isLit)
        : ParticleSimulation(description, isLit),
          period_(parseFloatValue(description.period, EmitterNames(program_.emitterParameters()), "Period")),
          lifetime_(parseFloatValue(description.lifetime, EmitterNames(program_.emitterParameters()), "Lifetime")) {}

    float timeFactor(const ParticleRecord&) const { return 1; }

private:
    const Kind& kind() const { return static_cast<const Kind&>(*this); }

    // Microseconds. What is no positive number is 0.
    uint32_t evaluatePeriod(const CParticlesStateBase& state) const {
        return truncToInt<uint32_t>(period_->evaluate({state.emitterValues.data(), nullptr}) * 1000);
    }

    void giveBirth(CParticlesStateBase& state, uint32_t microseconds) const {
        constexpr uint32_t mostParticles = 100'000;  // a tiny period must not fill the memory
        constexpr uint32_t withoutPeriod = 1'000'000;
        while (microseconds >= state.untilBirth) {
            microseconds -= state.untilBirth;
            const uint32_t period = evaluatePeriod(state);
            state.untilBirth = period == 0 ? withoutPeriod : period;
            const auto lifetime = truncToInt<uint32_t>(lifetime_->evaluate({state.emitterValues.data(), nullptr}));
            if (lifetime > 0 && state.count() < mostParticles) emit(state, lifetime, microseconds);
        }
        state.untilBirth -= microseconds;
    }

    void emit(CParticlesStateBase& state, uint32_t lifetime, uint32_t microseconds) const {
        state.add(lifetime);
        const uint32_t newborn = state.count() - 1;
        float* const parameters = state.valuesOf(newborn) + program_.firstParameter();
        const bool lives = kind().place(state, state.particles()[newborn], parameters);
        if (!lives || !step(state, newborn, microseconds)) state.remove(newborn);
    }

    // False when it dies. All is computed from the time since its birth, so that nothing adds up over many short steps.
    bool step(CParticlesStateBase& state, uint32_t index, uint32_t microseconds) const {
        constexpr uint64_t lastBreath = 500;  // microseconds: a life ends with the nearest millisecond
        ParticleRecord& particle = state.particles()[index];
        const float factor = kind().timeFactor(particle);
        particle.lived += factor == 1 ? microseconds : truncToInt<uint32_t>(factor * static_cast<float>(microseconds));
        if (particle.lived + lastBreath >= uint64_t{particle.lifetime} * 1000) return false;

        const auto age = static_cast<uint32_t>(particle.lived * 1000 / particle.lifetime);
        float* const values = state.valuesOf(index);
        const auto actions = program_.actions();
        for (; particle.nextAction < actions.size(); ++particle.nextAction) {
            const ParticleAction& action = *actions[particle.nextAction];
            if (action.time > age) break;
            if (!advance(state, particle, values, action.time)) return false;
            apply(action, state, particle, values);
        }
        return advance(state, particle, values, age);
    }

    bool advance(CParticlesStateBase& state, ParticleRecord& particle, float* values, uint32_t age) const {
        const uint32_t parts = age - particle.age;
        if (parts == 0) return true;
        particle.age = age;
        const float seconds = static_cast<float>(parts) * static_cast<float>(particle.lifetime) * 1e-9f;
        if (!kind().move(state, particle, values + program_.firstParameter(), seconds)) return false;
        for (auto& [target, elapsed, curve] : particle.curves) {
            elapsed += parts;
            values[target] = curve.valueAt(static_cast<float>(elapsed) * (1.0f / lifeParts));
        }
        return true;
    }

    // A float follows one curve at a time, the latest.
    static void apply(const ParticleAction& action, CParticlesStateBase& state, ParticleRecord& particle,
                      float* values) {
        const auto [count, curves] = action.apply({state.emitterValues.data(), values}, values + action.target);
        for (uint32_t i = 0; i < count; ++i) {
            const uint32_t target = action.target + i;
            std::erase_if(particle.curves, [&](const ParticleRecord::Curve& old) { return old.target == target; });
            if (curves[i].function != ParticleCurve::none) particle.curves.push_back({target, 0, curves[i]});
        }
    }

    const FloatGenerator period_, lifetime_;
};

struct FlyingState final : CParticlesStateBase {
    using CParticlesStateBase::CParticlesStateBase;
    IParticlesCustomShapes* getCustomShapes() override { return &shapes; }
    IParticlesSpline* getSpline() override { return &shapes; }

    CParticlesCustomShapes shapes;
};

std::vector<EmissionSource> sourcesOf(const CPSBEmmiterSimple& description) {
    std::vector<EmissionSource> sources;
    for (const auto& source : description.sources) sources.push_back(source->source);
    return sources;
}

// Positions, the velocity among the values and the speed at birth may each be given for the emitter or for the world.
// Once a particle has bounced, it has a velocity of its own, in the world.
class FlyingSimulation final : public StandardSimulation<FlyingSimulation> {
public:
    FlyingSimulation(const CPSBEmmiterSimple& description, bool isLit)
        : StandardSimulation(description, isLit),
          speed_(parseFloat3Value(description.speed, EmitterNames(program_.emitterParameters()), "Speed")),
          sources_(sourcesOf(description)),
          localSpace_(description.localSpace),
          emitterSpaceVelocity_(description.emitterSpaceVelocity),
          emitterSpaceSpeed_(description.emitterSpaceSpeed),
          collisions_(description.collisions) {}

    std::unique_ptr<CParticlesStateBase> createState() const override {
        return std::make_unique<FlyingState>(program_, localSpace_);
    }
    const char* headingName() const override { return "Velocity"; }
    CVector3 heading(const CParticlesStateBase& state, uint32_t particle) const override {
        const float* const parameters = state.valuesOf(particle) + program_.firstParameter();
        return worldVelocity(state, state.particles()[particle], parameters);
    }

    float timeFactor(const ParticleRecord& particle) const { return particle.hasBounced ? collisions_.timeFactor : 1; }

    bool place(CParticlesStateBase& state, ParticleRecord& particle, float* parameters) const {
        const CVector3 point = birthPoint(static_cast<const FlyingState&>(state).shapes);
        particle.position = localSpace_ ? point : transformPoint(point, state.emitterToWorld());
        const CVector3 speed = speed_->evaluate({state.emitterValues.data(), nullptr});
        const CVector3 velocity = turn(speed, emitterSpaceSpeed_, emitterSpaceVelocity_, state);
        for (size_t i = 0; i < 3; ++i) parameters[i] = velocity[i];
        return true;
    }

    bool move(CParticlesStateBase& state, ParticleRecord& particle, const float* parameters, float seconds) const {
        const CVector3 before = particle.position;
        if (particle.hasBounced) {
            particle.velocity.y -= collisions_.gravity * seconds;
            particle.position += seconds * turn(particle.velocity, false, localSpace_, state);
        } else {
            const CVector3 velocity{parameters[0], parameters[1], parameters[2]};
            particle.position += seconds * turn(velocity, emitterSpaceVelocity_, localSpace_, state);
        }
        if (!state.collider) return true;
        switch (collisions_.mode) {
            case IPSBCollisions::bounce: bounce(state, particle, parameters, before); return true;
            case IPSBCollisions::die: return !findHit(state, before, particle.position);
            default: return true;
        }
    }

private:
    struct Hit {
        CRay3D ray;
        float distance;
        CVector3 normal;
    };

    // A direction from one space to the other.
    static CVector3 turn(const CVector3& direction, bool isOfEmitter, bool wantedOfEmitter,
                         const CParticlesStateBase& state) {
        if (isOfEmitter == wantedOfEmitter) return direction;
        return transformDirection(direction, isOfEmitter ? state.emitterToWorld() : state.worldToEmitter());
    }

    CVector3 birthPoint(const CParticlesCustomShapes& shapes) const {
        RandomGenerator& random = particleRandom();
        if (shapes.empty()) return sources_.randomPoint(random);
        if (sources_.empty()) return shapes.randomPoint(random);
        const float own = sources_.weight(), custom = shapes.weight();
        const bool fromSources = custom == 0 || own > (custom + own) * randomUnitFloat(random);
        return fromSources ? sources_.randomPoint(random) : shapes.randomPoint(random);
    }

    CVector3 worldVelocity(const CParticlesStateBase& state, const ParticleRecord& particle,
                           const float* parameters) const {
        if (particle.hasBounced) return particle.velocity;
        return turn({parameters[0], parameters[1], parameters[2]}, emitterSpaceVelocity_, false, state);
    }

    std::optional<Hit> findHit(const CParticlesStateBase& state, const CVector3& from, const CVector3& to) const {
        constexpr float shortest = 1e-6f;
        const CVector3 way = turn(to - from, localSpace_, false, state);
        const float distance = length(way);
        if (!(distance > shortest)) return std::nullopt;
        Hit hit{{localSpace_ ? transformPoint(from, state.emitterToWorld()) : from, way / distance}, 0, {}};
        if (!state.collider->findNearest(hit.ray, distance + gap, &hit.distance, &hit.normal)) return std::nullopt;
        return hit;
    }

    void bounce(const CParticlesStateBase& state, ParticleRecord& particle, const float* parameters,
                const CVector3& before) const {
        const std::optional<Hit> hit = findHit(state, before, particle.position);
        if (!hit) return;
        const CVector3 velocity = worldVelocity(state, particle, parameters);
        particle.velocity = (velocity - 2 * dot(velocity, hit->normal) * hit->normal) * collisions_.restitution;
        particle.hasBounced = true;
        particle.position = before;
        if (hit->distance <= gap) return;
        const CVector3 place = hit->ray.origin + (hit->distance - gap) * hit->ray.direction;
        particle.position = localSpace_ ? transformPoint(place, state.worldToEmitter()) : place;
    }

    static constexpr float gap = 0.005f;  // that particles keep to what they hit

    const Float3Generator speed_;
    const EmissionSources sources_;
    const bool localSpace_, emitterSpaceVelocity_, emitterSpaceSpeed_;
    const CPSBCollisions collisions_;
};

struct TravellingState final : CParticlesStateBase {
    TravellingState(const ParticleProgram& program, std::span<const CPSBEmmiterTrajectory::Trajectory> trajectories)
        : CParticlesStateBase(program, false), paths(*this, trajectories) {}
    IParticlesCustomShapes* getCustomShapes() override { return nullptr; }
    IParticlesSpline* getSpline() override { return &paths; }

    CEmmiterTrajectoryData paths;
};

const CEmmiterTrajectoryData& pathsOf(const CParticlesStateBase& state) {
    return static_cast<const TravellingState&>(state).paths;
}

class TravellingSimulation final : public StandardSimulation<TravellingSimulation> {
public:
    TravellingSimulation(const CPSBEmmiterTrajectory& description, bool isLit)
        : StandardSimulation(description, isLit),
          trajectories_(description.trajectories),
          speedRelativeToLife_(description.speedRelativeToLife),
          endMode_(description.endMode) {
        const EmitterNames names(program_.emitterParameters());
        if (!description.trajectoryPosition.empty())
            position_ = parseFloatValue(description.trajectoryPosition, names, "Position");
        speed_ = parseFloatValue(description.speed, names, "Speed");
    }

    std::unique_ptr<CParticlesStateBase> createState() const override {
        return std::make_unique<TravellingState>(program_, trajectories_);
    }
    const char* headingName() const override { return "Tangent"; }
    CVector3 heading(const CParticlesStateBase& state, uint32_t index) const override {
        const ParticleRecord& particle = state.particles()[index];
        return pathsOf(state).path(particle.path).directionAt(particle.cursor);
    }

    bool place(CParticlesStateBase& state, ParticleRecord& particle, float* parameters) const {
        const CEmmiterTrajectoryData& paths = pathsOf(state);
        const std::optional<uint32_t> chosen = paths.choosePath(particleRandom());
        if (!chosen) return false;
        particle.path = *chosen;
        const ValueContext context{state.emitterValues.data(), nullptr};
        if (position_) {
            float part = position_->evaluate(context);
            if (endMode_ == IPSBEmmiterTrajectory::loop) part -= std::floor(part);
            const PathPolyline& path = paths.path(particle.path);
            path.advance(particle.cursor, part * path.length());
        }
        paths.place(particle);
        parameters[0] = speed_->evaluate(context);
        return true;
    }

    bool move(CParticlesStateBase& state, ParticleRecord& particle, const float* parameters, float seconds) const {
        const PathPolyline& path = pathsOf(state).path(particle.path);
        float lengths = parameters[0] * particle.direction * seconds;
        if (speedRelativeToLife_) lengths *= 1000 / static_cast<float>(particle.lifetime);
        const float beyond = path.advance(particle.cursor, path.length() * lengths);
        if (beyond != 0 && path.length() > 0) passEnd(path, particle, beyond / path.length());
        pathsOf(state).place(particle);
        return true;
    }

private:
    // Of the lengths that are left behind an end of the path, whole ones only tell the way.
    void passEnd(const PathPolyline& path, ParticleRecord& particle, float beyond) const {
        if (endMode_ != IPSBEmmiterTrajectory::loop && endMode_ != IPSBEmmiterTrajectory::pingPong) return;
        float whole = 0;
        const float rest = std::abs(std::modf(beyond, &whole));
        bool forward = beyond > 0;
        if (endMode_ == IPSBEmmiterTrajectory::pingPong && std::fmod(whole, 2.0f) == 0) {
            forward = !forward;
            particle.direction = -particle.direction;
        }
        particle.cursor = forward ? PathCursor() : path.end();
        path.advance(particle.cursor, (forward ? rest : -rest) * path.length());
    }

    const std::vector<CPSBEmmiterTrajectory::Trajectory> trajectories_;
    const bool speedRelativeToLife_;
    const IPSBEmmiterTrajectory::EndMode endMode_;
    FloatGenerator position_, speed_;
};

}  // namespace

std::unique_ptr<const ParticleSimulation> createSimulation(const CPSBEmmiterImpl& description, bool isLit) {
    if (const auto* flying = dynamic_cast<const CPSBEmmiterSimple*>(&description))
        return std::make_unique<FlyingSimulation>(*flying, isLit);
    return std::make_unique<TravellingSimulation>(dynamic_cast<const CPSBEmmiterTrajectory&>(description), isLit);
}

}  // namespace renderer
