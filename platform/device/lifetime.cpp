/*
 * Keeps the caller's references and the device's uses as two counts on the whole object, which
 * deletes itself once both are zero.
 */
#include "device/lifetime.h"

#include "device/device.h"

namespace device {

ULONG Lifetime::addReference() {
    Lifetime& whole = *whole_;
    if (whole.references_++ == 0) device_.callerTook(whole.atReset_ == AtReset::mustBeGone);
    if (whole.number_ == 0) whole.number_ = device_.nextNumber();
    return whole.references_;
}

ULONG Lifetime::giveBackReference() {
    Lifetime& whole = *whole_;
    const ULONG left = --whole.references_;
    if (left > 0) return left;
    // Taken out beforehand, as is mustBeGone, because dieWhenUnused can delete this object and its
    // members with it.
    Device& device = device_;
    const bool mustBeGone = whole.atReset_ == AtReset::mustBeGone;
    whole.dieWhenUnused();
    device.callerGaveBack(mustBeGone);  // can be the end of the device
    return 0;
}

void Lifetime::letGo() {
    --whole_->uses_;
    whole_->dieWhenUnused();
}

void Lifetime::dieWhenUnused() {
    if (references_ == 0 && uses_ == 0) delete this;
}

}  // namespace device
