/*
 * Keeps an ordered list of emitter descriptions for editing, and turns it into bytes or hands it
 * to the callback that makes it run. Reading a file, loading one emitter and duplicating one share
 * readEmitter, and what it reads is what an emitter's write produces. The list owns the
 * descriptions; callers get plain pointers to their interfaces, which end with the removal of the
 * emitter.
 */
#include "particles/particlesystembuilder.h"

#include "foundation/errors.h"
#include "foundation/streams.h"

namespace renderer {

CParticleSystemBuilder::CParticleSystemBuilder(std::string_view file, CreateData createData)
    : createData_(std::move(createData)) {
    CMemoryReadStream stream(file);
    CChunkReader reader(stream);
    reader.openChunk();
    const auto count = reader.readValue<uint32_t>();
    // An emitter takes at least the byte of its kind, so the count is also the least number of
    // bytes that must follow.
    reader.requireRemaining(count);
    for (uint32_t i = 0; i < count; ++i) emitters_.push_back(readEmitter(reader));
    reader.closeChunk();
}

IPSBEmmiterSimple* CParticleSystemBuilder::addSimpleEmitter() {
    auto emitter = std::make_unique<CPSBEmmiterSimple>();
    // Taken before the move, which leaves the unique_ptr null.
    IPSBEmmiterSimple* const added = emitter.get();
    emitters_.push_back(std::move(emitter));
    return added;
}

IPSBEmmiterTrajectory* CParticleSystemBuilder::addTrajectoryEmitter() {
    auto emitter = std::make_unique<CPSBEmmiterTrajectory>();
    IPSBEmmiterTrajectory* const added = emitter.get();
    emitters_.push_back(std::move(emitter));
    return added;
}

IPSBEmmiter* CParticleSystemBuilder::appendEmitter(IReadStream& record) {
    CChunkReader reader(record);
    // The emitter is read before the list grows, so a record that throws leaves the list as it
    // was.
    return &emitters_.emplace_back(readEmitter(reader))->asInterface();
}

IPSBEmmiter* CParticleSystemBuilder::loadEmitter(IReadStream* stream, IErrorSink* sink) {
    return orReport(sink, [&] { return appendEmitter(*stream); });
}

void CParticleSystemBuilder::moveEmitter(uint32_t from, uint32_t to) {
    const auto begin = emitters_.begin();
    // Moving 1 to 3 turns A B C D into A C D B, and 3 to 1 turns it into A D B C. Equal numbers
    // change nothing.
    if (from < to) std::rotate(begin + from, begin + from + 1, begin + to + 1);
    if (from > to) std::rotate(begin + to, begin + from, begin + from + 1);
}

// A copy is what its file would hold.
IPSBEmmiter* CParticleSystemBuilder::duplicateEmitter(uint32_t index) {
    CMemoryWriteStream record;
    CChunkWriter writer(record);
    emitters_[index]->write(writer);
    CMemoryReadStream stream(record.bytes);
    // The copy goes to the end of the list, not next to its model.
    return appendEmitter(stream);
}

IParticleSystemData* CParticleSystemBuilder::createParticleSystemData(bool privateShaders, IErrorSink* sink) {
    return orReport(sink, [&] { return createData_(emitters_, privateShaders); });
}

// Hosts' streams need not seek, and get nothing that is half done.
bool CParticleSystemBuilder::save(IWOStream* stream, IErrorSink* sink) {
    return orReport(sink, [&] {
        CMemoryWriteStream file;
        CChunkWriter writer(file);
        writer.beginChunk(0);
        writer.writeValue<uint32_t>(emitters_.size());
        for (const auto& emitter : emitters_) emitter->write(writer);
        writer.endChunk();
        CSStreamWriter(*stream).writeBlock(file.bytes.data(), file.bytes.size());
        return true;
    });
}

}  // namespace renderer
