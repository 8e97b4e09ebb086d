/*
 * Implements callback interfaces by appending what each call brings to public vectors, in order of
 * arrival. The host reads those vectors directly once calls have come in. Nothing here empties
 * them, so an object used for two runs holds the results of both.
 */
#pragma once

#include "norvane/host.h"

#include <string>
#include <vector>

// Receivers of what the renderer reports. Each keeps everything for the host to look at.
namespace host {

class ErrorSink final : public IErrorSink {
public:
    void* query(uint32_t) override { return nullptr; }
    void report(const WChar* text) override { texts.emplace_back(text); }
    std::string lastText() const;  // in UTF-8; empty when nothing was reported

    std::vector<WText> texts;
};

class Validator final : public engine::IValidator {
public:
    struct Report {
        uint32_t kind;
        WText location, message, detail;
        // Compares all four members, so one message at two locations makes two different reports.
        bool operator==(const Report&) const = default;
    };

    // The context is the name of what is checked.
    explicit Validator(WText context = {}) : context_(std::move(context)) {}

    // Hands itself out for its own id alone; any other id gets null.
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void getContext(ISafeStringW* context) override { context->assign(context_.c_str()); }
    void report(uint32_t kind, const WChar* location, const WChar* message, const WChar* detail) override {
        // Null becomes an empty text, so a report without a location equals one whose location is
        // empty.
        const auto text = [](const WChar* given) { return given ? WText(given) : WText(); };
        reports.push_back({kind, text(location), text(message), text(detail)});
    }

    std::vector<Report> reports;

private:
    WText context_;
};

class Progress final : public IProgressCallbackMsg {
public:
    void* query(uint32_t wanted) override { return wanted == IProgressCallback::id ? this : nullptr; }
    // Fractions are kept as given, neither clamped nor sorted.
    void report(float fraction) override { fractions.push_back(fraction); }
    uint32_t notify(uint32_t) override { return 0; }
    // Replaces the previous message instead of collecting it; null clears it.
    void setMessage(const WChar* text) override { message = text ? text : u""; }
    void setStage(const WChar* title) override { stages.emplace_back(title); }

    std::vector<float> fractions;
    std::vector<WText> stages;
    WText message;  // the last one
};

class UsageCollector final : public IUsageCollector {
public:
    struct Use {
        uint64_t content;
        WText user;
        float weight;
        // Weights must match exactly: 0.5 and 0.5001 make different uses.
        bool operator==(const Use&) const = default;
    };

    void* query(uint32_t) override { return nullptr; }
    void usesEffect(uint64_t effect, const WChar* user, float weight) override {
        // Repeated uses stay separate: two with weight 0.5 give two entries, not one of 1.
        effects.push_back({effect, user, weight});
    }
    void usesTexture(uint64_t texture, const WChar* user, float weight) override {
        textures.push_back({texture, user, weight});
    }
    void usesPrefab(const WChar* name) override { prefabs.emplace_back(name); }

    std::vector<Use> effects, textures;
    std::vector<WText> prefabs;
};

class MissingTextures final : public IMissingTextureCallback {
public:
    void* query(uint32_t) override { return nullptr; }
    // A name reported twice is listed twice.
    void onMissingTexture(const WChar* name) override { names.emplace_back(name); }

    std::vector<WText> names;
};

}  // namespace host
