/*
 * Carries the particles of an emitter through a stretch of time: it steps the living ones, adds
 * those whose birth comes due and removes those whose life ends. A simulation holds only what was
 * parsed from the description, while what changes from update to update lies in the state passed
 * in. The shared loop calls a kind's `place` at birth and its `move` for each stretch of age, and
 * both get the particle's parameters, where `place` leaves the velocity or speed that `move` reads
 * back. Driven values are refreshed before each action and at the end of an update. A kind casts
 * the state without a check, so it must get one made by its own `createState`.
 */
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
        // Those that are born in the meantime come last, and have less time left.
        uint32_t births = 0;
        // `giveBirth` is asked only once all particles are stepped, and it cuts `microseconds`
        // down to what the newborn has left. With 100 ms to pass, 30 ms until the birth and a
        // period of 50 ms, the first newborn is stepped by 70 ms and the second by 20 ms, and 30
        // ms remain until the next. After a removal `i` stays, because the last particle, not yet
        // stepped, has taken that place.
        for (uint32_t i = 0; i < state.count() || giveBirth(state, microseconds, births);) {
            if (step(state, i, microseconds))
                ++i;
            else
                state.remove(i);
        }
        // `step` drives values only ahead of an action, so here they are brought to the final age
        // of each particle.
        driveValues(state, 0, state.count());
        state.setMoved();
    }

    // Particles that are alive stay; only the wait for the next birth begins anew.
    void restart(CParticlesStateBase& state) const override { state.untilBirth = evaluatePeriod(state); }

protected:
    // `program_` belongs to the base class and is therefore complete when its parameter names are
    // needed to parse the two values.
    StandardSimulation(const CPSBEmmiterImpl& description, bool isLit)
        : ParticleSimulation(description, isLit),
          period_(parseFloatValue(description.period, EmitterNames(program_.emitterParameters()), "Period")),
          lifetime_(parseFloatValue(description.lifetime, EmitterNames(program_.emitterParameters()), "Lifetime")) {}

    // Microseconds, as they pass for the particle.
    uint32_t ownTime(const ParticleRecord&, uint32_t microseconds) const { return microseconds; }

private:
    static constexpr uint32_t mostParticles = 100'000;  // of an emitter, and births in one update
    static constexpr uint32_t birthWork = 32;           // as many values could move on

    // Calls through this find a member of the kind first, so a kind replaces `ownTime` by
    // declaring its own, with no virtual call for each particle.
    const Kind& kind() const { return static_cast<const Kind&>(*this); }

    // When an action comes due.
    uint32_t dueAge(uint32_t action) const {
        // Ages are millionths of a life and stay below 1,000,000, so this one is not reached.
        constexpr uint32_t never = UINT32_MAX;
        return action < program_.actions().size() ? program_.actions()[action]->time : never;
    }

    // Microseconds. What is no positive number is 0.
    uint32_t evaluatePeriod(const CParticlesStateBase& state) const {
        // The text gives milliseconds. There are no particle values to pass, since the period is
        // evaluated for the emitter and not for one of its particles.
        return truncToInt<uint32_t>(period_->evaluate({state.emitterValues.data(), nullptr}) * 1000);
    }

    // Adds the next particle that is born within the time left, and leaves what it has of that. False when there is
    // none.
    bool giveBirth(CParticlesStateBase& state, uint32_t& microseconds, uint32_t& births) const {
        // A tiny period must not fill the memory, however many values a particle has.
        constexpr uint32_t mostValues = 10'000'000;
        // Up to 100 values per particle the count decides; with 200 values the limit falls to
        // 10,000,000 / 200 = 50,000 particles.
        const uint32_t most = std::min(mostParticles, mostValues / state.valueCount());
        constexpr uint32_t withoutPeriod = 1'000'000;
        while (microseconds >= state.untilBirth) {
            // Nor may it take minutes where hardly one finds a place, or lives for long.
            if (births == mostParticles) {
                // The time left over is dropped instead of being saved up, and the next update
                // begins with a birth that is due at once.
                state.untilBirth = 0;
                return false;
            }
            ++births;
            state.work += birthWork;
            microseconds -= state.untilBirth;
            const uint32_t period = evaluatePeriod(state);
            // A wait of zero would let the loop turn without using up time, so a period that comes
            // out as 0 counts as one second.
            state.untilBirth = period == 0 ? withoutPeriod : period;
            const auto lifetime = truncToInt<uint32_t>(lifetime_->evaluate({state.emitterValues.data(), nullptr}));
            // The birth is used up even though nobody is born: its time is already taken off and
            // the next wait is set, so the rhythm stays the same when particles are refused.
            if (lifetime == 0 || state.count() >= most) continue;
            state.add(lifetime);
            const uint32_t newborn = state.count() - 1;
            // Taken only after `add`, which may move the records in memory. The same holds for the
            // pointer to the values below.
            ParticleRecord& particle = state.particles()[newborn];
            particle.nextActionAge = dueAge(0);
            if (kind().place(state, particle, state.valuesOf(newborn) + program_.firstParameter())) return true;
            state.remove(newborn);
        }
        // The loop ended with less time left than the wait, so this cannot wrap. It happens once
        // per update, as the false that follows ends the loop there.
        state.untilBirth -= microseconds;
        return false;
    }

    // False when it dies. All is computed from the time since its birth, so that nothing adds up over many short steps.
    bool step(CParticlesStateBase& state, uint32_t index, uint32_t microseconds) const {
        constexpr uint64_t lastBreath = 500;  // microseconds: a life ends with the nearest millisecond
        ParticleRecord& particle = state.particles()[index];
        particle.lived += kind().ownTime(particle, microseconds);
        // A particle of 20 ms dies once it has lived 19,500 microseconds. This also keeps the age
        // below a full life.
        if (particle.lived + lastBreath >= uint64_t{particle.lifetime} * 1000) return false;
        // In millionths of the lifetime, which is in milliseconds: 500,000 microseconds of a 2000
        // ms life give 250,000, a quarter.
        const auto age = static_cast<uint32_t>(particle.lived * 1000 / particle.lifetime);
        // Goes from action to action, so that the way up to an action is made with the values from
        // before it. From age 50,000 to 250,000 with actions at 100,000 and 300,000, it moves to
        // 100,000, applies the first, moves on to 250,000 and returns. Actions must be sorted by
        // time: one that lies before the particle's age would make the unsigned difference in
        // `advance` wrap.
        for (;;) {
            if (!advance(state, index, std::min(particle.nextActionAge, age))) return false;
            if (particle.nextActionAge > age) return true;
            driveValues(state, index, index + 1);  // the action may need them
            apply(state, index);
        }
    }

    bool advance(CParticlesStateBase& state, uint32_t index, uint32_t age) const {
        ParticleRecord& particle = state.particles()[index];
        const uint32_t parts = age - particle.age;
        // Happens when several actions share one time, or when the step is too short to change the
        // age.
        if (parts == 0) return true;
        particle.age = age;
        // Parts are millionths and the lifetime is in milliseconds, hence 1e-9: 250,000 parts of
        // 2000 ms are 0.5 seconds. Taking the time from the ages means that what rounding cuts off
        // now is made up in a later step.
        const float seconds = static_cast<float>(parts) * static_cast<float>(particle.lifetime) * 1e-9f;
        return kind().move(state, particle, state.valuesOf(index) + program_.firstParameter(), seconds);
    }

    // Curve by curve, which is faster than particle by particle.
    void driveValues(CParticlesStateBase& state, uint32_t first, uint32_t end) const {
        const auto particles = state.particles().subspan(first, end - first);
        state.work += particles.size() * (1 + program_.drivenValues().size());
        for (size_t slot = 0; slot < program_.drivenValues().size(); ++slot) {
            // Both pointers start at the first particle and go on by a whole row, so they must
            // advance even where no curve runs. A value without a curve keeps what was last
            // written to it.
            float* value = state.valuesOf(first) + program_.drivenValues()[slot];
            const RunningCurve* running = state.curvesOf(first) + slot;
            const size_t valueStep = state.valueCount(), curveStep = state.curveCount();
            for (const ParticleRecord& particle : particles) {
                // A curve is read at the part of the life that has passed since its action, not
                // since birth.
                if (running->curve.function != ParticleCurve::none)
                    *value =
                        running->curve.valueAt(static_cast<float>(particle.age - running->begun) * (1.0f / lifeParts));
                value += valueStep;
                running += curveStep;
            }
        }
    }

    // The next action. A value follows one curve at a time, the latest.
    void apply(CParticlesStateBase& state, uint32_t index) const {
        ParticleRecord& particle = state.particles()[index];
        // `nextAction` moves on first, so that the line below looks up the age of the action after
        // this one.
        const ParticleAction& action = *program_.actions()[particle.nextAction++];
        particle.nextActionAge = dueAge(particle.nextAction);

        float* const values = state.valuesOf(index);
        const auto [count, curves] = action.apply({state.emitterValues.data(), values}, values + action.target);
        if (count == 0) return;
        const auto driven = program_.drivenValues();
        // The driven values must be in ascending order for this search. With driven values 5, 8
        // and 9, a target of 8 and a count of 3, slots 1 and 2 receive curves 0 and 1. Whatever
        // ran in a slot before is replaced, so a curve with the function `none` stops it.
        size_t slot = std::ranges::lower_bound(driven, action.target) - driven.begin();
        for (; slot < driven.size() && driven[slot] < action.target + count; ++slot)
            state.curvesOf(index)[slot] = {action.time, curves[driven[slot] - action.target]};
    }

    const FloatGenerator period_, lifetime_;
};

// One object answers for both the custom shapes and the spline. It lives inside the state, so the
// pointers handed out are good only as long as the state is.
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

    uint32_t ownTime(const ParticleRecord& particle, uint32_t microseconds) const {
        // Slows or speeds up the whole particle after a bounce: with a factor of 0.5, 16,000
        // microseconds count as 8,000, so it moves half as far and also ages half as fast.
        return particle.hasBounced ? truncToInt<uint32_t>(collisions_.timeFactor * static_cast<float>(microseconds))
                                   : microseconds;
    }

    bool place(CParticlesStateBase& state, ParticleRecord& particle, float* parameters) const {
        const CVector3 point = birthPoint(static_cast<const FlyingState&>(state).shapes);
        // Positions are kept in the emitter's space or in the world for good. In the world only
        // the emitter's place at this moment counts, and the particle does not follow it later.
        particle.position = localSpace_ ? point : transformPoint(point, state.emitterToWorld());
        const CVector3 speed = speed_->evaluate({state.emitterValues.data(), nullptr});
        const CVector3 velocity = turn(speed, emitterSpaceSpeed_, emitterSpaceVelocity_, state);
        // The first three parameters are the velocity, in the space that `emitterSpaceVelocity_`
        // tells; `move` and `heading` read them as such.
        for (size_t i = 0; i < 3; ++i) parameters[i] = velocity[i];
        return true;
    }

    bool move(CParticlesStateBase& state, ParticleRecord& particle, const float* parameters, float seconds) const {
        // Gravity pulls only after a bounce, along the world's y axis. Until then the parameters
        // alone decide the motion.
        if (particle.hasBounced) particle.velocity.y -= collisions_.gravity * seconds;
        // The way has to be in the same space as the position it is added to, hence `localSpace_`
        // as the wanted one.
        const CVector3 way = seconds * (particle.hasBounced ? turn(particle.velocity, false, localSpace_, state)
                                                            : turn({parameters[0], parameters[1], parameters[2]},
                                                                   emitterSpaceVelocity_, localSpace_, state));
        if (state.collider) return moveAgainst(state, particle, parameters, way);
        particle.position += way;
        return true;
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
        // Once the two flags differ, the first alone tells which matrix is needed.
        if (isOfEmitter == wantedOfEmitter) return direction;
        return transformDirection(direction, isOfEmitter ? state.emitterToWorld() : state.worldToEmitter());
    }

    CVector3 birthPoint(const CParticlesCustomShapes& shapes) const {
        RandomGenerator& random = particleRandom();
        if (shapes.empty()) return sources_.randomPoint(random);
        if (sources_.empty()) return shapes.randomPoint(random);
        const float own = sources_.weight(), custom = shapes.weight();
        // Chooses in proportion to the weights: with 1 for the sources and 3 for the shapes, a
        // draw of 0.2 gives 0.8 and picks the sources, a draw of 0.5 gives 2 and picks the shapes.
        // If both weights are 0 the comparison fails, and the first condition picks the sources.
        const bool fromSources = custom == 0 || own > (custom + own) * randomUnitFloat(random);
        return fromSources ? sources_.randomPoint(random) : shapes.randomPoint(random);
    }

    CVector3 worldVelocity(const CParticlesStateBase& state, const ParticleRecord& particle,
                           const float* parameters) const {
        if (particle.hasBounced) return particle.velocity;
        return turn({parameters[0], parameters[1], parameters[2]}, emitterSpaceVelocity_, false, state);
    }

    std::optional<Hit> findHit(const CParticlesStateBase& state, const CVector3& from, const CVector3& to) const {
        // The collider is asked in the world. The way is turned before it is measured, so the
        // distance is in world units even if the emitter is scaled.
        const CVector3 way = turn(to - from, localSpace_, false, state);
        const float distance = length(way);
        // Written this way round so that a NaN is turned away too, besides the zero that must not
        // divide.
        if (!(distance > 0)) return std::nullopt;
        Hit hit{{localSpace_ ? transformPoint(from, state.emitterToWorld()) : from, way / distance}, 0, {}};
        // Looks further by the gap, so that ending up closer than that to a surface is already a
        // hit.
        if (!state.collider->findNearest(hit.ray, distance + gap, &hit.distance, &hit.normal)) return std::nullopt;
        return hit;
    }

    // False when that ends it.
    bool moveAgainst(const CParticlesStateBase& state, ParticleRecord& particle, const float* parameters,
                     const CVector3& way) const {
        const CVector3 before = particle.position;
        particle.position += way;
        if (collisions_.mode != IPSBCollisions::bounce && collisions_.mode != IPSBCollisions::die) return true;
        const std::optional<Hit> hit = findHit(state, before, particle.position);
        if (!hit) return true;
        if (collisions_.mode == IPSBCollisions::die) return false;
        const CVector3 velocity = worldVelocity(state, particle, parameters);
        // Mirrors the velocity at the surface, which takes a normal of length one. (3, -4, 0) on a
        // floor with normal (0, 1, 0) becomes (3, 4, 0), and with a restitution of 0.5 (1.5, 2,
        // 0).
        particle.velocity = (velocity - 2 * dot(velocity, hit->normal) * hit->normal) * collisions_.restitution;
        particle.hasBounced = true;
        particle.position = before;
        // Already within the gap, it stays where it was before the step; going to the gap would
        // mean moving backwards. Otherwise it stops short of the hit, and the rest of this step's
        // way is lost.
        if (hit->distance <= gap) return true;
        const CVector3 place = hit->ray.origin + (hit->distance - gap) * hit->ray.direction;
        particle.position = localSpace_ ? transformPoint(place, state.worldToEmitter()) : place;
        return true;
    }

    static constexpr float gap = 0.005f;  // that particles keep to what they hit

    const Float3Generator speed_;
    const EmissionSources sources_;
    const bool localSpace_, emitterSpaceVelocity_, emitterSpaceSpeed_;
    const CPSBCollisions collisions_;
};

// The base is told that positions are not local, so the bounds are not transformed by the
// emitter's matrix. Callers must expect null for the custom shapes.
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
        // Without a text `position_` stays empty, and `place` then leaves the cursor at its
        // initial value.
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
        // With no path to follow the birth fails, and `giveBirth` removes the particle again.
        if (!chosen) return false;
        particle.path = *chosen;
        const ValueContext context{state.emitterValues.data(), nullptr};
        if (position_) {
            float part = position_->evaluate(context);
            // Brings the part into one length of the path: 1.25 becomes 0.25, and -0.25 becomes
            // 0.75.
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
        // Makes the speed count lengths per life instead of per second: a speed of 2 with a
        // lifetime of 4000 ms gives 0.5 lengths a second, which is 2 over the four seconds.
        if (speedRelativeToLife_) lengths *= 1000 / static_cast<float>(particle.lifetime);
        const float beyond = path.advance(particle.cursor, path.length() * lengths);
        // `passEnd` counts in lengths of the path, and a path without length must not divide.
        if (beyond != 0 && path.length() > 0) passEnd(path, particle, beyond / path.length());
        pathsOf(state).place(particle);
        return true;
    }

private:
    // Of the lengths that are left behind an end of the path, whole ones only tell the way.
    void passEnd(const PathPolyline& path, ParticleRecord& particle, float beyond) const {
        // In the other modes the particle stays where `advance` has left it.
        if (endMode_ != IPSBEmmiterTrajectory::loop && endMode_ != IPSBEmmiterTrajectory::pingPong) return;
        float whole = 0;
        const float rest = std::abs(std::modf(beyond, &whole));
        bool forward = beyond > 0;
        // An even number of whole lengths means an odd number of turns. At 0.25 beyond the end it
        // turns once and stands at 0.75, going back; at 1.25 it has turned at both ends and stands
        // at 0.25 with its direction unchanged. A loop merely enters again at the opposite end.
        if (endMode_ == IPSBEmmiterTrajectory::pingPong && std::fmod(whole, 2.0f) == 0) {
            forward = !forward;
            particle.direction = -particle.direction;
        }
        particle.cursor = forward ? PathCursor() : path.end();
        path.advance(particle.cursor, (forward ? rest : -rest) * path.length());
    }

    // A copy, because states are created from it long after the constructor has returned.
    const std::vector<CPSBEmmiterTrajectory::Trajectory> trajectories_;
    const bool speedRelativeToLife_;
    const IPSBEmmiterTrajectory::EndMode endMode_;
    FloatGenerator position_, speed_;
};

}  // namespace

std::unique_ptr<const ParticleSimulation> createSimulation(const CPSBEmmiterImpl& description, bool isLit) {
    if (const auto* flying = dynamic_cast<const CPSBEmmiterSimple*>(&description))
        return std::make_unique<FlyingSimulation>(*flying, isLit);
    // The cast to a reference throws `std::bad_cast` if the description is of neither kind.
    return std::make_unique<TravellingSimulation>(dynamic_cast<const CPSBEmmiterTrajectory&>(description), isLit);
}

}  // namespace renderer
