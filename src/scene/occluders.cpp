/*
 * Hands occluders to the host, either as single objects or as the list of a level. The list keeps
 * the level's transform, owner and scene; a change goes to all present members at once, and
 * `takeOver` gives the same state to those that are added or read later. Members leave the scene
 * through `detach` or through their own destructors.
 */
#include "scene/occluders.h"

#include "foundation/chunks.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "scene/scenes.h"
#include "scene/visibilitysystem.h"

namespace renderer {

namespace {

void assignName(ISafeString& result, const COccluderData& occluder) {
    result.assign(occluder.name().data(), static_cast<uint32_t>(occluder.name().size()));
}

}  // namespace

// Nothing is caught here: what the constructor throws for an unsuitable mesh reaches the caller.
IOccluder* Scenes::createOccluder(IPolygonSource& mesh, const CMatrix& placement) {
    return new COccluderObj(mesh, placement);
}

IOccluder* Scenes::loadOccluder(IReadStream& stream) {
    CChunkReader reader(stream);
    return new COccluderObj(reader);
}

// COccluderObj

void COccluderObj::getName(ISafeString* name) {
    assignName(*name, data_);
}

bool COccluderObj::save(IWOStream* stream, IErrorSink* sink) {
    return orReport(sink, [&] {
        CMemoryWriteStream content;  // chunks get their sizes afterwards, and the host's stream may not go back
        CChunkWriter writer(content);
        data_.write(writer);
        // The host's stream is touched only once the whole chunk is complete, so a failure while
        // it is composed writes nothing.
        CSStreamWriter(*stream).writeBlock(content.bytes.data(), content.bytes.size());
        return true;
    });
}

// COccluderList

void COccluderList::setTransform(const CMatrix& world) {
    world_ = world;
    for (const auto& occluder : occluders_) occluder->setWorld(world);
}

void COccluderList::setOwner(const CLevelInfo* level) {
    owner_ = level;
    for (const auto& occluder : occluders_) occluder->setLevel(level);
}

void COccluderList::attachToVisibility(CSceneVisibilityData& scene) {
    // Kept for later members and for `detach`, so the scene has to live until then.
    scene_ = &scene;
    for (const auto& occluder : occluders_) scene.addOccluder(*occluder);
}

void COccluderList::detach() {
    if (!scene_) return;
    for (const auto& occluder : occluders_) scene_->removeOccluder(*occluder);
    scene_ = nullptr;
}

void COccluderList::takeOver(COccluderData& occluder) {
    // Place and level are set first, so that the occluder enters the scene with both in force.
    occluder.setWorld(world_);
    occluder.setLevel(owner_);
    if (scene_) scene_->addOccluder(occluder);
}

void COccluderList::write(CChunkWriter& writer) const {
    writer.writeValue<uint32_t>(static_cast<uint32_t>(occluders_.size()));
    for (const auto& occluder : occluders_) occluder->write(writer);
}

void COccluderList::read(CChunkReader& reader) {
    // Read into a list of its own, so that an error in a later chunk leaves the present occluders
    // as they were.
    std::vector<std::unique_ptr<COccluderData>> occluders;
    for (auto count = reader.readValue<uint32_t>(); count > 0; --count) {
        occluders.push_back(std::make_unique<COccluderData>(reader));
    }
    // This destroys the old occluders, whose destructors take them out of the scene before the new
    // ones enter it.
    occluders_ = std::move(occluders);
    for (const auto& occluder : occluders_) takeOver(*occluder);
}

uint32_t COccluderList::getFaceCount(uint32_t index) {
    // An index past the end is no error in this list: it yields 0, an empty name or null, or
    // changes nothing.
    return index < occluders_.size() ? occluders_[index]->faceCount() : 0;
}

bool COccluderList::addOccluder(IPolygonSource* mesh, const CMatrix& placement, IErrorSink* sink) {
    return orReport(sink, [&] {
        // The occluder is built before the list grows, so a mesh that is refused leaves no empty
        // place behind.
        takeOver(*occluders_.emplace_back(std::make_unique<COccluderData>(*mesh, placement)));
        return true;
    });
}

void COccluderList::getName(uint32_t index, ISafeString* name) {
    if (index < occluders_.size())
        assignName(*name, *occluders_[index]);
    else
        name->assign("");
}

void COccluderList::setName(uint32_t index, const char* name) {
    if (index < occluders_.size()) occluders_[index]->setName(name);
}

void COccluderList::removeOccluder(uint32_t index) {
    // Later ones move down: after index 1 is removed, the former 2 is 1. Indices that the host has
    // kept must follow.
    if (index < occluders_.size()) occluders_.erase(occluders_.begin() + index);
}

IEdgeMesh* COccluderList::createEdgeMesh(uint32_t index) {
    return index < occluders_.size() ? occluders_[index]->createEdgeMesh().release() : nullptr;
}

}  // namespace renderer
