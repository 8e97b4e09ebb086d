#pragma once

#include "norvane/geometry.h"

// Particles. A system is a list of emitters, described by texts that artists write; it lies in "psys/". The host builds
// or loads it with a builder, makes data of it, and shows that in as many places as it likes:
//
//     const ReleasePtr<IParticleSystemBuilder> builder(renderer->loadParticleSystem(u"fire", &sink));
//     const ReleasePtr<IParticleSystemData> data(builder->createParticleSystemData(false, &sink));
//     IGeometryParticles* const fire = renderer->createGeometryParticles(data.get(), 0);
//     scene->addGeometry(fire);
//     fire->advance(16'667);  // microseconds, before each frame
//
// Indices are not checked unless an operation says so.
//
// Values of particles are texts:
//
// | text                    | value                                                                      |
// |-------------------------|----------------------------------------------------------------------------|
// | 12.5  pi  pi*2  -pi/4   | a number                                                                   |
// | rand 1 2                | from 1 to 2, another one each time                                         |
// | switch x y a b          | b where y is greater than x, else a                                        |
// | size  lifetime          | a parameter of the emitter or of the particle; its life in milliseconds    |
// | 0 1 0                   | a vector                                                                   |
// | rcone (0 1 0) 0.3 2     | of length 2, up to 0.3 radians off an axis                                 |
// | tex (3 0) (tsize (8 1)) | the middle of a cell of a texture with 8 x 1 of them; two numbers          |
//
// What has several words as part of another text stands in parentheses.

namespace renderer {

// Emitters as they are described

struct IPSBTextureList : IBase {
    static constexpr uint32_t id = 0x8b79abe6;

    virtual uint32_t getCount() = 0;
    virtual void getName(uint32_t index, ISafeStringW* name) = 0;  // of the shader's sampler
    virtual void setName(uint32_t index, const WChar* name) = 0;
    virtual uint64_t getTextureId(uint32_t index) = 0;
    virtual void setTextureId(uint32_t index, uint64_t texture) = 0;
    virtual void add() = 0;
    virtual void remove(uint32_t index) = 0;
};

enum class ParticleValueType : uint32_t { number = 0, vector2 = 1, vector3 = 2 };

// Values that all particles of an emitter share.
struct IPSBParameters : IBase {
    static constexpr uint32_t id = 0x7043ab9e;

    virtual uint32_t getCount() = 0;
    virtual void getParameter(uint32_t index, ISafeString* name, ParticleValueType* type) = 0;
    virtual void getValue(uint32_t index, ISafeString* text) = 0;
    virtual void setValue(uint32_t index, const char* text) = 0;
    virtual bool add(const char* name, ParticleValueType type) = 0;  // false when the name is taken
    virtual void remove(uint32_t index) = 0;
};

// A value that each particle has for itself, and what happens to it over a life, which runs from 0 to 1,000,000:
//
// | action          | from then on                                                                     |
// |-----------------|----------------------------------------------------------------------------------|
// | set 1           | this value                                                                       |
// | linear 1 0 0.5  | from 1 to 0 over half a life, and on in the same way                             |
// | quad a b c      | a * t^2 + b * t + c, with t in lives                                             |
// | noise f m s     | wanders with the frequency f, up to m; s seeds it                                |
// | stop            | what it is at that moment                                                        |
struct IPSBPParameter : IBase {
    static constexpr uint32_t id = 0xddfd9d40;

    virtual void getName(ISafeString* name) = 0;
    virtual ParticleValueType getKind() = 0;
    virtual bool isBuiltIn() = 0;  // the velocity: it stays, and has no initial value
    virtual void getInitialValue(ISafeString* text) = 0;
    virtual void setInitialValue(const char* text) = 0;
    virtual uint32_t getActionCount() = 0;
    virtual void getAction(uint32_t index, uint32_t* time, ISafeString* text) = 0;
    virtual void setAction(uint32_t index, uint32_t time, const char* text) = 0;
    virtual void addAction(uint32_t time, const char* text) = 0;
    virtual void removeAction(uint32_t index) = 0;
    virtual void sortActions() = 0;
};

struct IPSBEmmiter : IBase {
    static constexpr uint32_t id = 0xdb62a15f;

    virtual void getName(ISafeStringW* name) = 0;
    virtual void setName(const WChar* name) = 0;
    virtual void getRotation(CQuat* rotation) = 0;
    virtual void setRotation(const CQuat& rotation) = 0;
    virtual void getPosition(CVector3* position) = 0;
    virtual void setPosition(const CVector3& position) = 0;
    virtual bool getSorted() = 0;  // the farthest particles are drawn first
    virtual void setSorted(bool sorted) = 0;
    virtual uint32_t getStartupTime() = 0;  // milliseconds that `advanceByDescriptionTime` runs it ahead
    virtual void setStartupTime(uint32_t milliseconds) = 0;
    virtual IPSBTextureList* getTextures() = 0;
    virtual IPSBParameters* getParameters() = 0;
    virtual uint32_t getParticleParameterCount() = 0;
    virtual IPSBPParameter* getParticleParameter(uint32_t index) = 0;
    virtual IPSBPParameter* addParticleParameter(const char* name, ParticleValueType kind) = 0;  // null: name is taken
    virtual bool removeParticleParameter(uint32_t index) = 0;                                    // false: is built in
    virtual bool save(IWOStream* stream, IErrorSink* sink) = 0;  // for `IParticleSystemBuilder::loadEmitter`
};

// What both kinds have; a name in "effect/", and none draws nothing in that pass.
struct IPSBEmmiterShaders : IPSBEmmiter {
    virtual void getShader(ISafeStringW* name) = 0;
    virtual void setShader(const WChar* name) = 0;          // data/README.md tells how one is written
    virtual void getRBufferShader(ISafeStringW* name) = 0;  // bends the finished picture
    virtual void setRBufferShader(const WChar* name) = 0;
    virtual float getBoundsMargin() = 0;  // how far a particle reaches beyond its position
    virtual void setBoundsMargin(float margin) = 0;
    virtual void getPeriod(ISafeString* text) = 0;  // milliseconds from one particle to the next
    virtual void setPeriod(const char* text) = 0;
    virtual void getLifetime(ISafeString* text) = 0;  // milliseconds
    virtual void setLifetime(const char* text) = 0;
    virtual void getSpeed(ISafeString* text) = 0;
    virtual void setSpeed(const char* text) = 0;
};

// Where particles are born. Of several sources, the larger and heavier ones get more of them.
struct IPSBEmmiterSource : IBase {
    static constexpr uint32_t id = 0x66d8baa0;

    enum Type : uint32_t { box = 0, sphere = 1, surface = 2, spline = 3 };

    virtual Type getType() = 0;
    virtual float getWeight() = 0;
    virtual void setWeight(float weight) = 0;
};

struct IPSBEmmiterSourceOBB : IPSBEmmiterSource {
    static constexpr uint32_t id = 0x6571a1ce;

    virtual void getBox(CObb3D* box) = 0;
    virtual void setBox(const CObb3D& box) = 0;
};

struct IPSBEmmiterSourceSphere : IPSBEmmiterSource {
    static constexpr uint32_t id = 0x43638957;

    virtual void getSphere(CVector3* center, float* radius) = 0;
    virtual void setSphere(const CVector3& center, float radius) = 0;
};

struct IPSBEmmiterSourceSpline : IPSBEmmiterSource {
    static constexpr uint32_t id = 0x8770910a;

    virtual uint32_t getPointCount() = 0;
};

struct IPSBEmmiterSourceSurface : IPSBEmmiterSource {
    static constexpr uint32_t id = 0x7ce584fe;

    virtual uint32_t getTriangleCount() = 0;
};

struct IPSBCollisions : IBase {
    static constexpr uint32_t id = 0x910f8902;

    enum Mode : uint32_t { none = 0, bounce = 1, die = 2 };

    virtual Mode getMode() = 0;
    virtual void setMode(Mode mode) = 0;
    virtual float getGravity() = 0;  // pulls particles that have bounced
    virtual void setGravity(float gravity) = 0;
    virtual float getRestitution() = 0;  // how much of its speed a bounce leaves
    virtual void setRestitution(float restitution) = 0;
    virtual float getTimeFactor() = 0;  // how fast time runs for a particle that has bounced
    virtual void setTimeFactor(float factor) = 0;
};

// Particles fly. Their speed is a vector.
struct IPSBEmmiterSimple : IPSBEmmiterShaders {
    static constexpr uint32_t id = 0xc314b4da;

    virtual bool getLocalSpace() = 0;  // particles move along with the emitter
    virtual void setLocalSpace(bool local) = 0;
    virtual bool getEmitterSpaceVelocity() = 0;  // the particles' velocity turns with the emitter
    virtual void setEmitterSpaceVelocity(bool emitterSpace) = 0;
    virtual bool getEmitterSpaceSpeed() = 0;  // the speed at birth is given for the emitter, not for the world
    virtual void setEmitterSpaceSpeed(bool emitterSpace) = 0;
    virtual uint32_t getSourceCount() = 0;
    virtual IPSBEmmiterSource* getSource(uint32_t index) = 0;
    virtual void addOBBSource(const CObb3D& box) = 0;
    virtual void addSphereSource(const CVector3& center, float radius) = 0;
    virtual void addSurfaceSource(uint32_t vertexCount, const CVector3* vertices, uint32_t triangleCount,
                                  const uint16_t* indices) = 0;
    virtual void addSplineSource(uint32_t pointCount, const CVector3* points) = 0;
    virtual void removeSource(uint32_t index) = 0;
    virtual void clearSources() = 0;
    virtual IPSBCollisions* getCollisions() = 0;
};

// Particles travel along lines.
struct IPSBEmmiterTrajectory : IPSBEmmiterShaders {
    static constexpr uint32_t id = 0x21169c12;

    enum EndMode : uint32_t { stop = 0, loop = 1, pingPong = 2 };

    virtual bool getSpeedRelativeToLife() = 0;  // the speed counts lengths of the line in a life, not in a second
    virtual void setSpeedRelativeToLife(bool relative) = 0;
    virtual void getTrajectoryPosition(ISafeString* text) = 0;  // where on the line it begins, 0 to 1
    virtual void setTrajectoryPosition(const char* text) = 0;
    virtual EndMode getEndMode() = 0;
    virtual void setEndMode(EndMode mode) = 0;
    virtual uint32_t getTrajectoryCount() = 0;
    virtual void addTrajectory(uint32_t pointCount, const CVector3* points) = 0;
    virtual float getTrajectoryWeight(uint32_t index) = 0;
    virtual void setTrajectoryWeight(uint32_t index, float weight) = 0;
    virtual void removeTrajectory(uint32_t index) = 0;
    virtual void clearTrajectories() = 0;
    virtual uint32_t getTrajectoryPointCount(uint32_t index) = 0;
};

// Systems

// What particles are simulated and drawn by. It counts its users: who gets one releases it.
struct IParticleSystemData : IGeneric {
    static constexpr uint32_t id = 0x8113862f;
};

struct IParticleSystemBuilder : IGeneric {
    static constexpr uint32_t id = 0x3d92895d;

    virtual uint32_t getEmitterCount() = 0;
    virtual IPSBEmmiter* getEmitter(uint32_t index) = 0;
    virtual IPSBEmmiterSimple* addSimpleEmitter() = 0;
    virtual IPSBEmmiterTrajectory* addTrajectoryEmitter() = 0;
    virtual IPSBEmmiter* loadEmitter(IReadStream* stream, IErrorSink* sink) = 0;
    virtual void removeEmitter(uint32_t index) = 0;
    virtual void moveEmitter(uint32_t from, uint32_t to) = 0;
    virtual IPSBEmmiter* duplicateEmitter(uint32_t index) = 0;
    // With private shaders their files are read anew, for an editor that has changed them.
    virtual IParticleSystemData* createParticleSystemData(bool privateShaders, IErrorSink* sink) = 0;
    virtual bool save(IWOStream* stream, IErrorSink* sink) = 0;
};

// In a scene

// Lines of an emitter in use: along which its particles travel, or where they are born.
struct IParticlesSpline : IBase {
    static constexpr uint32_t id = 0x0e4cb07e;

    virtual uint32_t getCount() = 0;
    virtual void add(uint32_t pointCount, const CVector3* points) = 0;
    virtual void setWeight(uint32_t index, float weight) = 0;
    virtual void set(uint32_t index, uint32_t pointCount, const CVector3* points) = 0;
    virtual void clear() = 0;
};

// Points where particles are born, beside the sources of the description.
struct IParticlesCustomShapes : IBase {
    static constexpr uint32_t id = 0x06bf900f;

    virtual uint32_t getPointCount() = 0;
    virtual void getPoint(uint32_t index, CVector3* point, float* weight) = 0;              // the weight may be null
    virtual void setPoint(uint32_t index, const CVector3* point, const float* weight) = 0;  // null stays as it is
    virtual void addPoint(const CVector3& point, float weight) = 0;
    virtual void removePoint(uint32_t index) = 0;
    virtual void clearPoints() = 0;
};

struct IGeomParticlesEmmiter : IBase {
    static constexpr uint32_t id = 0x1744baf0;

    virtual bool isVisible() = 0;
    virtual void setVisible(bool visible) = 0;
    virtual bool isActive() = 0;  // moves with the geometry's time
    virtual void setActive(bool active) = 0;
    virtual void restart() = 0;  // the next particle comes after one period
    virtual void getMatrix(CMatrix* matrix) = 0;
    virtual void setMatrix(const CMatrix& matrix) = 0;
    // The emitter's own parameters: numbers, or vectors of three. -1 for a name that is not there; false for an index
    // of another type or of none.
    virtual int32_t findParameter(const char* name, bool isVector) = 0;
    virtual bool getVector(int32_t index, CVector3* value) = 0;
    virtual bool getFloat(int32_t index, float* value) = 0;
    virtual bool setVector(int32_t index, const CVector3& value) = 0;
    virtual bool setFloat(int32_t index, float value) = 0;
    virtual IParticlesCustomShapes* getCustomShapes() = 0;  // null where particles travel along lines
    virtual IParticlesSpline* getSpline() = 0;
};

struct IGeometryParticles : IGeometry {
    static constexpr uint32_t id = 0xa0beb1bb;

    virtual void getName(ISafeStringW* name) = 0;
    virtual void setName(const WChar* name) = 0;
    virtual void getWorldMatrix(CMatrix* matrix) = 0;
    virtual void setWorldMatrix(const CMatrix& matrix) = 0;
    // Runs each emitter ahead by its start-up time, so that a fire burns already when it is first seen.
    virtual void advanceByDescriptionTime() = 0;
    virtual void advance(uint32_t microseconds) = 0;
    virtual bool advanceEmitter(uint32_t index, uint32_t microseconds) = 0;
    virtual bool isFinished() = 0;  // no particle lives
    virtual uint32_t getParticleCount() = 0;
    virtual uint32_t getVisibleParticleCount() = 0;
    virtual uint32_t getEmitterCount() = 0;
    virtual IGeomParticlesEmmiter* getEmitter(uint32_t index) = 0;
    virtual IParticleCollider* getCollider() = 0;
    // The host's, which outlives the geometry. Null for none.
    virtual void setCollider(IParticleCollider* collider) = 0;
};

}  // namespace renderer
