/*
 * Holds the editable descriptions of particle emitters and turns them into binary records and
 * back. A record is a byte for the kind, a body that both kinds share, and chunks of the kind's
 * own. readEmitter takes the byte and lets the matching constructor read the rest; save goes the
 * other way through write. Reading and writing must agree field by field, so a change to one needs
 * its counterpart in the other. Built-in particle parameters stay in front of the added ones,
 * since only their position tells the reader that they have no initial value.
 */
#include "particles/emitterdescription.h"

#include "foundation/errors.h"
#include "foundation/streams.h"

namespace renderer {
namespace {

// The values are the first byte of each record, so renumbering them would make existing records
// read as the wrong kind.
enum EmitterKind : uint8_t { simpleEmitter, trajectoryEmitter };

// Versions of what only simple emitters have.
enum SimpleVersion : uint32_t { withLocalSpace = 1, withCollisions = 2, newestVersion = withCollisions };

// The text has as many zeros as the type has components; componentCount yields 1 to 3, which keeps
// the index within the table.
const char* defaultText(ParticleValueType type) {
    constexpr const char* zeros[] = {"0", "0 0", "0 0 0"};
    return zeros[componentCount(type) - 1];
}

// As many as the file says, unless the chunk cannot hold them: each takes some bytes at least.
template <typename Read>
auto readList(CChunkReader& reader, size_t leastSize, Read read) {
    const auto count = reader.readValue<uint32_t>();
    // The product needs 64 bits: 536870912 entries of 8 bytes would wrap to 0 in 32 bits and pass.
    // Checking first keeps a damaged count from driving the loop.
    reader.requireRemaining(uint64_t{count} * leastSize);
    std::vector<decltype(read())> items;
    for (uint32_t i = 0; i < count; ++i) items.push_back(read());
    return items;
}

CPSBPParameter::Action readAction(CChunkReader& reader) {
    CPSBPParameter::Action action;
    action.time = reader.readValue<uint32_t>();
    action.text = reader.readString();
    return action;
}

std::unique_ptr<CPSBPParameter> readParticleParameter(CChunkReader& reader, bool isBuiltIn) {
    auto parameter = std::make_unique<CPSBPParameter>();
    parameter->name = reader.readString();
    parameter->type = static_cast<ParticleValueType>(reader.readValue<uint8_t>());
    // A built-in parameter has no such string in the record. Reading one here would take the bytes
    // of its action list for text.
    if (!isBuiltIn) parameter->initialValue = reader.readString();
    // An action takes at least its time and one byte for its string.
    parameter->actions = readList(reader, sizeof(uint32_t) + 1, [&] { return readAction(reader); });
    return parameter;
}

void writeParticleParameter(CChunkWriter& writer, const CPSBPParameter& parameter) {
    writer.writeString(parameter.name);
    writer.writeValue<uint8_t>(static_cast<uint8_t>(parameter.type));
    // The presence of the value decides here, while the reader goes by position; both agree as
    // long as exactly the leading built-in parameters lack one.
    if (parameter.initialValue) writer.writeString(*parameter.initialValue);
    writer.writeValue<uint32_t>(parameter.actions.size());
    for (const auto& [time, text] : parameter.actions) {
        writer.writeValue<uint32_t>(time);
        writer.writeString(text);
    }
}

}  // namespace

// The first type has one component, the second two, and every later one three.
uint32_t componentCount(ParticleValueType type) {
    return std::min(static_cast<uint32_t>(type), 2u) + 1;
}

void CPSBParameters::getParameter(uint32_t index, ISafeString* name, ParticleValueType* type) {
    name->assign(entries[index].name.c_str());
    *type = entries[index].type;
}

// Names are unique: a second parameter of the same name is refused and the list stays as it was. A
// new one starts with zeros that match its type.
bool CPSBParameters::add(const char* name, ParticleValueType type) {
    if (std::ranges::find(entries, name, &Entry::name) != entries.end()) return false;
    entries.push_back({name, type, defaultText(type)});
    return true;
}

void CPSBPParameter::setInitialValue(const char* text) {
    // A built-in parameter ignores the call. If it gained a value, the writer would store a string
    // that the reader does not expect.
    if (initialValue) initialValue = text;
}

void CPSBPParameter::getAction(uint32_t index, uint32_t* time, ISafeString* text) {
    *time = actions[index].time;
    text->assign(actions[index].text.c_str());
}

// The parameters made here get no initial value, which is what sets them apart from those that
// addParticleParameter makes.
CPSBEmmiterImpl::CPSBEmmiterImpl(std::initializer_list<const char*> builtInParameters) {
    for (const char* parameter : builtInParameters) {
        particleParameters.push_back(std::make_unique<CPSBPParameter>());
        particleParameters.back()->name = parameter;
    }
}

// Which parameters are built in is not stored: they are the first ones, as many as a new emitter has.
void CPSBEmmiterImpl::readBody(CChunkReader& reader) {
    reader.openChunk();
    name = reader.readWideString();
    rotation = reader.readValue<CQuat>();
    position = reader.readValue<CVector3>();
    textures.entries = readList(reader, 1 + sizeof(uint64_t), [&] {
        CPSBTextureList::Entry entry;
        entry.name = reader.readWideString();
        entry.texture = reader.readValue<uint64_t>();
        return entry;
    });
    // The least entry is one byte each for the name, the type and the text.
    parameters.entries = readList(reader, 3, [&] {
        CPSBParameters::Entry entry;
        entry.name = reader.readString();
        entry.type = static_cast<ParticleValueType>(reader.readValue<uint8_t>());
        entry.text = reader.readString();
        return entry;
    });
    // Must be counted before the list is replaced, while it still holds just what the default
    // constructor put there. With 3 built-in and 5 stored parameters, the first 3 are read without
    // an initial value and the other 2 with one.
    size_t builtIn = particleParameters.size();
    particleParameters = readList(reader, 2 + sizeof(uint32_t), [&] {
        const bool isBuiltIn = builtIn > 0;
        if (isBuiltIn) --builtIn;
        return readParticleParameter(reader, isBuiltIn);
    });
    // The record has fewer parameters than the emitter has built in, so code that relies on those
    // would miss some.
    if (builtIn > 0) throw read_error();
    sorted = reader.readBool();
    startupTime = reader.readValue<uint32_t>();
    reader.closeChunk();
}

// Mirrors readBody in order and types. The reader ignores the version of this chunk, so a new
// field here would first need a version check there.
void CPSBEmmiterImpl::writeBody(CChunkWriter& writer) const {
    writer.beginChunk(0);
    writer.writeWideString(name);
    writer.writeValue<CQuat>(rotation);
    writer.writeValue<CVector3>(position);
    writer.writeValue<uint32_t>(textures.entries.size());
    for (const auto& [sampler, texture] : textures.entries) {
        writer.writeWideString(sampler);
        writer.writeValue<uint64_t>(texture);
    }
    writer.writeValue<uint32_t>(parameters.entries.size());
    for (const auto& [parameter, type, text] : parameters.entries) {
        writer.writeString(parameter);
        writer.writeValue<uint8_t>(static_cast<uint8_t>(type));
        writer.writeString(text);
    }
    writer.writeValue<uint32_t>(particleParameters.size());
    for (const auto& parameter : particleParameters) writeParticleParameter(writer, *parameter);
    writer.writeBool(sorted);
    writer.writeValue<uint32_t>(startupTime);
    writer.endChunk();
}

// The byte is consumed here, so the constructors start right at the body, although write puts out
// both.
std::unique_ptr<CPSBEmmiterImpl> readEmitter(CChunkReader& reader) {
    switch (reader.readValue<uint8_t>()) {
        case simpleEmitter: return std::make_unique<CPSBEmmiterSimple>(reader);
        case trajectoryEmitter: return std::make_unique<CPSBEmmiterTrajectory>(reader);
        default: throw gen_exception("invalid emmiter type");
    }
}

// Returns null when the name is taken, by a built-in parameter too. The new one goes to the end,
// behind the built-in ones. The pointer survives growth of the list, which holds each parameter in
// its own allocation, and ends with the parameter's removal.
template <typename Interface>
IPSBPParameter* CPSBEmmiter<Interface>::addParticleParameter(const char* parameter, ParticleValueType kind) {
    const auto isTaken = [&](const auto& other) { return other->name == parameter; };
    if (std::ranges::any_of(particleParameters, isTaken)) return nullptr;
    auto added = std::make_unique<CPSBPParameter>();
    added->name = parameter;
    added->type = kind;
    added->initialValue = defaultText(kind);
    return particleParameters.emplace_back(std::move(added)).get();
}

template <typename Interface>
bool CPSBEmmiter<Interface>::removeParticleParameter(uint32_t index) {
    // Removing a built-in parameter would shift the others forward, and the reader would then take
    // an added one for built in.
    if (particleParameters[index]->isBuiltIn()) return false;
    particleParameters.erase(particleParameters.begin() + index);
    return true;
}

template <typename Interface>
bool CPSBEmmiter<Interface>::save(IWOStream* stream, IErrorSink* sink) {
    return orReport(sink, [&] {
        // The record is completed in memory and goes out as one block, so that an exception while
        // it is built leaves the stream untouched.
        CMemoryWriteStream record;
        CChunkWriter writer(record);
        write(writer);
        CSStreamWriter(*stream).writeBlock(record.bytes.data(), record.bytes.size());
        return true;
    });
}

// The member templates are defined in this source file, so both variants must be instantiated here
// for other sources to link against them.
template class CPSBEmmiter<IPSBEmmiterSimple>;
template class CPSBEmmiter<IPSBEmmiterTrajectory>;

// The delegated constructor runs first and creates the built-in parameters that readBody counts;
// it also sets the values of fields that older records lack.
CPSBEmmiterSimple::CPSBEmmiterSimple(CChunkReader& reader) : CPSBEmmiterSimple() {
    readBody(reader);

    reader.openChunk();
    constexpr size_t leastSource = 1 + 3 * sizeof(uint32_t);  // its kind and its weight
    sources = readList(reader, leastSource, [&] { return createEmitterSource(readEmissionSource(reader)); });
    reader.closeChunk();

    const uint32_t version = reader.openChunk();
    shader = reader.readWideString();
    rBufferShader = reader.readWideString();
    boundsMargin = reader.readValue<float>();
    emitterSpaceVelocity = reader.readBool();
    // A record of version 0 goes straight on to the period, so reading the flag regardless would
    // shift all that follows. Version 1 has the flag but no collisions.
    if (version >= withLocalSpace) localSpace = reader.readBool();
    period = reader.readString();
    lifetime = reader.readString();
    speed = reader.readString();
    emitterSpaceSpeed = reader.readBool();
    if (version >= withCollisions) {
        // The collisions have a chunk of their own inside the outer one, which must be closed
        // before the outer one is.
        reader.openChunk();
        collisions.mode = static_cast<IPSBCollisions::Mode>(reader.readValue<uint8_t>());
        collisions.gravity = reader.readValue<float>();
        collisions.restitution = reader.readValue<float>();
        collisions.timeFactor = reader.readValue<float>();
        reader.closeChunk();
    }
    reader.closeChunk();
}

void CPSBEmmiterSimple::write(CChunkWriter& writer) const {
    writer.writeValue<uint8_t>(simpleEmitter);
    writeBody(writer);

    writer.beginChunk(0);
    writer.writeValue<uint32_t>(sources.size());
    for (const auto& source : sources) source->source.write(writer);
    writer.endChunk();

    // The newest version goes out whatever version was read, so all the optional fields have to be
    // written below.
    writer.beginChunk(newestVersion);
    writer.writeWideString(shader);
    writer.writeWideString(rBufferShader);
    writer.writeValue<float>(boundsMargin);
    writer.writeBool(emitterSpaceVelocity);
    writer.writeBool(localSpace);
    writer.writeString(period);
    writer.writeString(lifetime);
    writer.writeString(speed);
    writer.writeBool(emitterSpaceSpeed);
    writer.beginChunk(0);
    writer.writeValue<uint8_t>(static_cast<uint8_t>(collisions.mode));
    writer.writeValue<float>(collisions.gravity);
    writer.writeValue<float>(collisions.restitution);
    writer.writeValue<float>(collisions.timeFactor);
    writer.endChunk();
    writer.endChunk();
}

void CPSBEmmiterSimple::addSurfaceSource(uint32_t vertexCount, const CVector3* vertices, uint32_t triangleCount,
                                         const uint16_t* indices) {
    const size_t indexCount = size_t{triangleCount} * 3;
    // One index out of range drops the whole surface without a message: with 4 vertices, the
    // indices 0 to 3 are valid and a 4 is not.
    if (std::any_of(indices, indices + indexCount, [&](uint16_t index) { return index >= vertexCount; })) return;
    addSource({SurfaceRegion({vertices, vertices + vertexCount}, {indices, indices + indexCount})});
}

void CPSBEmmiterSimple::addSplineSource(uint32_t pointCount, const CVector3* points) {
    // A spline without points adds no source.
    if (pointCount > 0) addSource({SplineRegion({points, points + pointCount})});
}

// Delegates for the same reason as the simple emitter: readBody needs the built-in parameters in
// place.
CPSBEmmiterTrajectory::CPSBEmmiterTrajectory(CChunkReader& reader) : CPSBEmmiterTrajectory() {
    readBody(reader);

    reader.openChunk();
    // The least entry is a trajectory without points, which still has its count and its weight.
    trajectories = readList(reader, sizeof(uint32_t) + sizeof(float), [&] {
        Trajectory trajectory;
        trajectory.points = reader.readArray<CVector3>(reader.readValue<uint32_t>());
        trajectory.weight = reader.readValue<float>();
        return trajectory;
    });
    shader = reader.readWideString();
    rBufferShader = reader.readWideString();
    boundsMargin = reader.readValue<float>();
    speedRelativeToLife = reader.readBool();
    period = reader.readString();
    lifetime = reader.readString();
    trajectoryPosition = reader.readString();
    speed = reader.readString();
    endMode = static_cast<EndMode>(reader.readValue<uint8_t>());
    reader.closeChunk();
}

// Unlike the simple emitter, this one keeps its trajectories and settings in a single chunk, and
// the reader does not look at its version.
void CPSBEmmiterTrajectory::write(CChunkWriter& writer) const {
    writer.writeValue<uint8_t>(trajectoryEmitter);
    writeBody(writer);

    writer.beginChunk(0);
    writer.writeValue<uint32_t>(trajectories.size());
    for (const auto& [points, weight] : trajectories) {
        writer.writeValue<uint32_t>(points.size());
        writer.writeArray(points);
        writer.writeValue<float>(weight);
    }
    writer.writeWideString(shader);
    writer.writeWideString(rBufferShader);
    writer.writeValue<float>(boundsMargin);
    writer.writeBool(speedRelativeToLife);
    writer.writeString(period);
    writer.writeString(lifetime);
    writer.writeString(trajectoryPosition);
    writer.writeString(speed);
    writer.writeValue<uint8_t>(static_cast<uint8_t>(endMode));
    writer.endChunk();
}

void CPSBEmmiterTrajectory::addTrajectory(uint32_t pointCount, const CVector3* points) {
    // Copies the points, so the caller's array may go afterwards. The weight is not given and
    // takes the default of its type.
    trajectories.push_back({{points, points + pointCount}});
}

}  // namespace renderer
