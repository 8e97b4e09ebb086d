/*
 * Keeps the identifiers of scene renders in slots and reports a change through sceneRendersChanged
 * once the list has its new state. Setters that change nothing stay silent, and so does read,
 * which replaces the whole list.
 */
#include "scene/scenerenderlist.h"

#include "foundation/values.h"
#include "norvane/host.h"

namespace renderer {

void CSceneRenderList::setSceneRenderCount(uint32_t count) {
    if (count == identifiers_.size()) return;
    // Added slots hold 0, the same answer that getSceneRender gives beyond the end.
    identifiers_.resize(count);
    sceneRendersChanged();
}

uint32_t CSceneRenderList::getSceneRender(uint32_t index) {
    return index < identifiers_.size() ? identifiers_[index] : 0;
}

void CSceneRenderList::setSceneRender(uint32_t index, uint32_t identifier) {
    if (index >= identifiers_.size() || identifiers_[index] == identifier) return;
    identifiers_[index] = identifier;
    sceneRendersChanged();
}

void CSceneRenderList::removeSceneRender(uint32_t index) {
    if (index >= identifiers_.size()) return;
    identifiers_.erase(identifiers_.begin() + index);
    sceneRendersChanged();
}

void CSceneRenderList::read(IXmlReaderNode* description) {
    identifiers_.clear();
    IXmlReaderNode* const list = description ? description->findChild(u"SRList", false) : nullptr;
    if (!list) return;
    // The search goes on from the last child found; -1 starts it and a negative result ends it.
    for (int32_t child = -1; (child = list->findChildIndex(u"SR", child, false)) >= 0;) {
        uint32_t identifier;
        // A child without a readable number is skipped, so later identifiers move up.
        if (list->getChild(child)->getULong(&identifier)) identifiers_.push_back(identifier);
    }
}

void CSceneRenderList::write(IXmlWriterNode& description) const {
    const ReleasePtr<IXmlWriterNode> list(description.addChild(u"SRList"));
    for (const uint32_t identifier : identifiers_)
        ReleasePtr<IXmlWriterNode>(list->addChild(u"SR"))->setText(toWideText(identifier).c_str());
}

}  // namespace renderer
