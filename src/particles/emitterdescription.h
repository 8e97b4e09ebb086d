/*
 * Holds the editable form of a particle emitter: placement, textures, parameters, shader names and
 * the texts of its values, which hosts read and change through interfaces. CPSBEmmiterImpl carries
 * the data that both kinds of emitter share, CPSBEmmiter lays an interface over it, and the two
 * classes at the end add what moves the particles: sources with velocities, or trajectories.
 * readEmitter() makes an emitter from chunks and write() puts it back. Lists are handed out as
 * pointers into the emitter and last no longer than it does. Indices are used as they come, so
 * callers keep them below the matching count.
 */
#pragma once

#include "particles/emittersources.h"

#include <optional>
#include <string>

// Emitters as artists describe them, and as they lie in files. Texts of values are kept as they are: only an emitter
// that is made to run reads them.

namespace renderer {

// How many numbers a value has. Files may hold greater types than there are.
uint32_t componentCount(ParticleValueType type);

class CPSBTextureList final : public IPSBTextureList {
public:
    struct Entry {
        std::u16string name;
        uint64_t texture = 0;
    };

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    uint32_t getCount() override { return static_cast<uint32_t>(entries.size()); }
    void getName(uint32_t index, ISafeStringW* name) override { name->assign(entries[index].name.c_str()); }
    // The text must not be null: the string reads it up to its terminator. The same goes for the
    // setters below that assign a string in this way.
    void setName(uint32_t index, const WChar* name) override { entries[index].name = name; }
    uint64_t getTextureId(uint32_t index) override { return entries[index].texture; }
    void setTextureId(uint32_t index, uint64_t texture) override { entries[index].texture = texture; }
    void add() override { entries.emplace_back(); }
    // Later entries move down by one, so a host that removes several goes from the highest index
    // to the lowest.
    void remove(uint32_t index) override { entries.erase(entries.begin() + index); }

    std::vector<Entry> entries;
};

class CPSBParameters final : public IPSBParameters {
public:
    struct Entry {
        std::string name;
        ParticleValueType type = ParticleValueType::number;
        std::string text;
    };

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    uint32_t getCount() override { return static_cast<uint32_t>(entries.size()); }
    void getParameter(uint32_t index, ISafeString* name, ParticleValueType* type) override;
    void getValue(uint32_t index, ISafeString* text) override { text->assign(entries[index].text.c_str()); }
    // The text is not compared with the type, so one that does not fit is stored all the same.
    void setValue(uint32_t index, const char* text) override { entries[index].text = text; }
    bool add(const char* name, ParticleValueType type) override;
    void remove(uint32_t index) override { entries.erase(entries.begin() + index); }

    std::vector<Entry> entries;
};

// One value that a particle has, with its start value and a list of timed actions. Whether it is
// built in is not stored on its own: it follows from the missing start value.
class CPSBPParameter final : public IPSBPParameter {
public:
    struct Action {
        uint32_t time = 0;
        std::string text;
    };

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void getName(ISafeString* text) override { text->assign(name.c_str()); }
    ParticleValueType getKind() override { return type; }
    bool isBuiltIn() override { return !initialValue; }
    // Gives the empty text for a built-in parameter. To tell that from a start value that is
    // itself empty, a host asks isBuiltIn().
    void getInitialValue(ISafeString* text) override { text->assign(initialValue ? initialValue->c_str() : ""); }
    void setInitialValue(const char* text) override;
    uint32_t getActionCount() override { return static_cast<uint32_t>(actions.size()); }
    void getAction(uint32_t index, uint32_t* time, ISafeString* text) override;
    // Replaces time and text together and leaves the action at its index, even if the new time
    // belongs elsewhere. Hosts call sortActions() to get the order of time back.
    void setAction(uint32_t index, uint32_t time, const char* text) override { actions[index] = {time, text}; }
    void addAction(uint32_t time, const char* text) override { actions.push_back({time, text}); }
    void removeAction(uint32_t index) override { actions.erase(actions.begin() + index); }
    // Stable, so that actions of the same time keep their order: times 200, 100, 100 with texts a,
    // b, c become b, c, a. Indices that a host remembers may lead to other actions afterwards.
    void sortActions() override { std::ranges::stable_sort(actions, {}, &Action::time); }

    std::string name;
    ParticleValueType type = ParticleValueType::number;
    std::optional<std::string> initialValue;  // none: built in
    std::vector<Action> actions;
};

// Settings for collisions, kept as they are given. The mode and the numbers do not touch each
// other, so a host can switch to `none` and back and find the numbers again.
class CPSBCollisions final : public IPSBCollisions {
public:
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    Mode getMode() override { return mode; }
    void setMode(Mode value) override { mode = value; }
    float getGravity() override { return gravity; }
    void setGravity(float value) override { gravity = value; }
    float getRestitution() override { return restitution; }
    void setRestitution(float value) override { restitution = value; }
    float getTimeFactor() override { return timeFactor; }
    void setTimeFactor(float value) override { timeFactor = value; }

    Mode mode = none;
    float gravity = 9.8f;
    float restitution = 1;
    float timeFactor = 1;
};

// What all emitters have, whatever moves their particles.
class CPSBEmmiterImpl {
public:
    // Needed because emitters are owned, and so deleted, through this base, as in what
    // readEmitter() returns.
    virtual ~CPSBEmmiterImpl() = default;
    virtual IPSBEmmiter& asInterface() = 0;
    virtual void write(CChunkWriter& writer) const = 0;  // for `readEmitter`

    std::u16string name;
    CQuat rotation;
    CVector3 position;
    // CGeometryParticles::advanceByDescriptionTime() plays this time through before the emitter is
    // shown, and counts at most an hour of it.
    uint32_t startupTime = 0;  // milliseconds
    bool sorted = false;
    CPSBTextureList textures;
    CPSBParameters parameters;
    // Held by pointer, so that what getParticleParameter() gave out stays valid when the vector
    // grows.
    std::vector<std::unique_ptr<CPSBPParameter>> particleParameters;  // the built-in ones first

    // An empty name means no shader, and a running emitter then draws nothing in that pass:
    // `shader` serves the normal one, `rBufferShader` the R-buffer.
    std::u16string shader, rBufferShader;
    // Goes into the bounds that decide whether the particles are in sight. The bounds for lighting
    // are taken with a margin of 0.
    float boundsMargin = 0;
    std::string period, lifetime, speed;

protected:
    explicit CPSBEmmiterImpl(std::initializer_list<const char*> builtInParameters);

    void readBody(CChunkReader& reader);
    void writeBody(CChunkWriter& writer) const;
};

// Throws what is wrong with it.
std::unique_ptr<CPSBEmmiterImpl> readEmitter(CChunkReader& reader);

// Puts an emitter interface over the shared data, so that the common getters and setters are
// written once. Interface has to derive from IPSBEmmiter, since asInterface() and query() convert
// to it.
template <typename Interface>
class CPSBEmmiter : public Interface, public CPSBEmmiterImpl {
public:
    IPSBEmmiter& asInterface() override { return *this; }

    // The casts come before the conversion to void*: the caller casts the result back to the
    // interface it asked for, and with two base classes the address of the object need not be that
    // of the interface. An unknown id gives null.
    void* query(uint32_t wanted) override {
        if (wanted == Interface::id) return static_cast<Interface*>(this);
        return wanted == IPSBEmmiter::id ? static_cast<IPSBEmmiter*>(this) : nullptr;
    }
    void getName(ISafeStringW* text) override { text->assign(name.c_str()); }
    void setName(const WChar* text) override { name = text; }
    void getRotation(CQuat* value) override { *value = rotation; }
    void setRotation(const CQuat& value) override { rotation = value; }
    void getPosition(CVector3* value) override { *value = position; }
    void setPosition(const CVector3& value) override { position = value; }
    bool getSorted() override { return sorted; }
    void setSorted(bool value) override { sorted = value; }
    uint32_t getStartupTime() override { return startupTime; }
    void setStartupTime(uint32_t milliseconds) override { startupTime = milliseconds; }
    IPSBTextureList* getTextures() override { return &textures; }
    IPSBParameters* getParameters() override { return &parameters; }
    uint32_t getParticleParameterCount() override { return static_cast<uint32_t>(particleParameters.size()); }
    IPSBPParameter* getParticleParameter(uint32_t index) override { return particleParameters[index].get(); }
    IPSBPParameter* addParticleParameter(const char* parameter, ParticleValueType kind) override;
    bool removeParticleParameter(uint32_t index) override;
    bool save(IWOStream* stream, IErrorSink* sink) override;

    void getShader(ISafeStringW* text) override { text->assign(shader.c_str()); }
    void setShader(const WChar* text) override { shader = text; }
    void getRBufferShader(ISafeStringW* text) override { text->assign(rBufferShader.c_str()); }
    void setRBufferShader(const WChar* text) override { rBufferShader = text; }
    float getBoundsMargin() override { return boundsMargin; }
    void setBoundsMargin(float margin) override { boundsMargin = margin; }
    void getPeriod(ISafeString* text) override { text->assign(period.c_str()); }
    void setPeriod(const char* text) override { period = text; }
    void getLifetime(ISafeString* text) override { text->assign(lifetime.c_str()); }
    void setLifetime(const char* text) override { lifetime = text; }
    void getSpeed(ISafeString* text) override { text->assign(speed.c_str()); }
    void setSpeed(const char* text) override { speed = text; }

protected:
    using CPSBEmmiterImpl::CPSBEmmiterImpl;
};

// Lets particles start in sources, with the velocity in three built-in parameters. A new emitter
// has no sources yet.
class CPSBEmmiterSimple : public CPSBEmmiter<IPSBEmmiterSimple> {
public:
    CPSBEmmiterSimple() : CPSBEmmiter({"velX", "velY", "velZ"}) {}
    explicit CPSBEmmiterSimple(CChunkReader& reader);

    void write(CChunkWriter& writer) const override;

    bool getLocalSpace() override { return localSpace; }
    void setLocalSpace(bool local) override { localSpace = local; }
    bool getEmitterSpaceVelocity() override { return emitterSpaceVelocity; }
    void setEmitterSpaceVelocity(bool emitterSpace) override { emitterSpaceVelocity = emitterSpace; }
    bool getEmitterSpaceSpeed() override { return emitterSpaceSpeed; }
    void setEmitterSpaceSpeed(bool emitterSpace) override { emitterSpaceSpeed = emitterSpace; }
    uint32_t getSourceCount() override { return static_cast<uint32_t>(sources.size()); }
    // The pointer stays good while other sources come and go, because the vector moves owning
    // pointers and not the sources themselves. removeSource() and clearSources() destroy what they
    // take out.
    IPSBEmmiterSource* getSource(uint32_t index) override { return &sources[index]->asInterface(); }
    void addOBBSource(const CObb3D& box) override { addSource({BoxRegion{box}}); }
    void addSphereSource(const CVector3& center, float radius) override { addSource({SphereRegion{center, radius}}); }
    // Indices that lead to no vertex, and lines without points, add nothing.
    void addSurfaceSource(uint32_t vertexCount, const CVector3* vertices, uint32_t triangleCount,
                          const uint16_t* indices) override;
    void addSplineSource(uint32_t pointCount, const CVector3* points) override;
    void removeSource(uint32_t index) override { sources.erase(sources.begin() + index); }
    void clearSources() override { sources.clear(); }
    IPSBCollisions* getCollisions() override { return &collisions; }

    std::vector<std::unique_ptr<CPSBEmmiterSource>> sources;
    bool localSpace = false;
    bool emitterSpaceVelocity = true;
    bool emitterSpaceSpeed = true;
    CPSBCollisions collisions;

private:
    // Wraps the source in the class that fits its region and puts it last, so that its index is
    // the former count: the third source gets index 2. Its weight is still the default of 1.
    void addSource(EmissionSource source) { sources.push_back(createEmitterSource(std::move(source))); }
};

class CPSBEmmiterTrajectory : public CPSBEmmiter<IPSBEmmiterTrajectory> {
public:
    struct Trajectory {
        std::vector<CVector3> points;  // may be none
        float weight = 1;
    };

    CPSBEmmiterTrajectory() : CPSBEmmiter({"vel"}) {}
    explicit CPSBEmmiterTrajectory(CChunkReader& reader);

    void write(CChunkWriter& writer) const override;

    bool getSpeedRelativeToLife() override { return speedRelativeToLife; }
    void setSpeedRelativeToLife(bool relative) override { speedRelativeToLife = relative; }
    void getTrajectoryPosition(ISafeString* text) override { text->assign(trajectoryPosition.c_str()); }
    void setTrajectoryPosition(const char* text) override { trajectoryPosition = text; }
    EndMode getEndMode() override { return endMode; }
    void setEndMode(EndMode mode) override { endMode = mode; }
    uint32_t getTrajectoryCount() override { return static_cast<uint32_t>(trajectories.size()); }
    void addTrajectory(uint32_t pointCount, const CVector3* points) override;
    float getTrajectoryWeight(uint32_t index) override { return trajectories[index].weight; }
    void setTrajectoryWeight(uint32_t index, float weight) override { trajectories[index].weight = weight; }
    void removeTrajectory(uint32_t index) override { trajectories.erase(trajectories.begin() + index); }
    void clearTrajectories() override { trajectories.clear(); }
    uint32_t getTrajectoryPointCount(uint32_t index) override {
        return static_cast<uint32_t>(trajectories[index].points.size());
    }

    std::vector<Trajectory> trajectories;
    bool speedRelativeToLife = true;
    std::string trajectoryPosition;
    EndMode endMode = stop;
};

}  // namespace renderer
