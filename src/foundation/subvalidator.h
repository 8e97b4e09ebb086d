/*
 * Passes reports on to a parent validator with the name of this part put in front of the location,
 * so nested parts build up a path from the outside in. The parent is held by reference and must
 * outlive this object.
 */
#pragma once

#include "norvane/host.h"

// Checks one part of something larger: its reports say where in the whole they belong, "library|item|value".
class CSubValidator final : public engine::IValidator {
public:
    CSubValidator(const WText& name, engine::IValidator& parent)
        : parent_(parent), name_(name), prefix_(name.empty() ? name : name + u'|') {}

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }

    void getContext(ISafeStringW* context) override {
        WText text;
        CSafeStringW safeText(text);
        parent_.getContext(&safeText);
        context->assign((text + prefix_).c_str());
    }

    void report(uint32_t kind, const WChar* location, const WChar* message, const WChar* detail) override {
        // With the name "item", the location "value" becomes "item|value", and an empty location
        // becomes "item" without a bar.
        parent_.report(kind, (*location ? prefix_ + location : name_).c_str(), message, detail);
    }

private:
    engine::IValidator& parent_;
    WText name_, prefix_;
};
