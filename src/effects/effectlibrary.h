#pragma once

#include "effects/effectcustom.h"
#include "effects/effectinvalid.h"
#include "shaders/shaderinspection.h"

namespace renderer {

// All effects: those that are always there, and those of "effect/library.xml", which hosts can edit.
class CEffectLibrary final : public IEffectLibrary, public EffectNames {
public:
    struct InitError : std::runtime_error {
        using runtime_error::runtime_error;
    };

    // Throws InitError, or the exception of a file that is no XML. An effect with a mistake is left out: the log tells.
    explicit CEffectLibrary(Effects& effects);

    CEffectImpl* findEffect(uint64_t identifier);  // as Effects::findEffect
    std::optional<Effect> findEffectByShortIdentifier(uint32_t identifier) const override;

    // IEffectLibrary
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    bool isModified() override { return isModified_; }
    bool hasModifiedAttribute() override { return hasModifiedAttribute_; }
    uint32_t getRevision() override { return revision_; }
    bool isEffectUsed(IBase* effect) override;
    uint32_t getBuiltinCount() override { return 1; }
    IEffectBuiltin* getBuiltin(uint32_t) override { return &diffuse_; }
    IEffectDiffuse* getDiffuse() override { return &diffuse_; }
    ILibEffectEnum* createEnumerator() override;
    uint32_t getNodeKindCount() override;
    IEffectNode* getNodeKind(uint32_t index) override;
    IEffectBase* getEffect(uint64_t effect) override;
    IEffectBuilder* createBuilder() override;
    IEffectCustom* addEffect(IEffectBuilder* builder, IErrorSink* sink) override;
    IEffectCustom* replaceEffect(IBase* effect, IEffectBuilder* builder, IErrorSink* sink) override;
    bool removeEffect(IBase* effect) override;
    bool save() override;
    bool pregenerateBuiltins() override;

private:
    class CEffectEnum;

    void readEffect(const xml::CXmlNodeElement& element);  // throws EffectError
    IEffectCustom* store(uint64_t identifier, IEffectBuilder& builder);
    std::function<void()> noteChange() {
        return [this] { isModified_ = true; };
    }

    Effects& effects_;
    CEffectInvalid invalid_;
    CEffectDiffuse diffuse_;
    std::map<uint64_t, std::unique_ptr<CEffectCustom>> custom_;
    std::vector<std::unique_ptr<xml::CXmlNode>> unread_;  // effects with mistakes, to be written as they were
    uint32_t revision_ = 0;
    bool hasModifiedAttribute_ = false;
    bool isModified_ = false;
};

}  // namespace renderer
