/*
 * Holds one set of test settings for the whole process and answers the device code's questions
 * from it. Tests write it through the functions of devicehooks, and those of device::hooks read it
 * back, so a setting counts for every device that asks, until it is replaced or reset. The calls
 * that take a device leave the settings alone and go straight to that device.
 */
#include "device/hooks.h"

#include "device/device.h"

#include <algorithm>

namespace device::hooks {

namespace {

struct Failure {
    devicehooks::Kind kind;
    unsigned count;
    unsigned after;
};

struct Settings {
    std::vector<Failure> failures;
    bool direct3DHidden = false;
    std::vector<D3DDISPLAYMODE> modes;
    std::string vertexProfile, pixelProfile;
    bool cardAssumed = false;
    bool recordingStopped = false;
    std::vector<D3DFORMAT> refusedFormats;
    DWORD hiddenCaps2 = 0, hiddenMiscellaneous = 0, hiddenStencil = 0;
};

Settings settings;

}  // namespace

// Each matching entry first lets its "after" creations pass, then fails "count" of them. With
// count 2 and after 1, the first creation passes, the second and third fail, and the fourth passes
// again. Spent entries stay in the list without effect.
bool failsCreation(devicehooks::Kind kind) {
    for (Failure& failure : settings.failures) {
        if (failure.kind != kind && failure.kind != devicehooks::Kind::any) continue;
        if (failure.after > 0) {
            --failure.after;
        } else if (failure.count > 0) {
            --failure.count;
            // Entries behind this one do not count a creation that has failed already.
            return true;
        }
    }
    return false;
}

bool isDirect3DHidden() {
    return settings.direct3DHidden;
}

const std::vector<D3DDISPLAYMODE>& displayModes() {
    return settings.modes;
}

bool isCardAssumed() {
    return settings.cardAssumed;
}

bool isRecordingStopped() {
    return settings.recordingStopped;
}

bool isRefused(D3DFORMAT format) {
    return std::ranges::find(settings.refusedFormats, format) != settings.refusedFormats.end();
}

// Takes bits away and never adds any; masks of zero leave the caps as they are.
void hideFrom(D3DCAPS9& caps) {
    caps.Caps2 &= ~settings.hiddenCaps2;
    caps.PrimitiveMiscCaps &= ~settings.hiddenMiscellaneous;
    caps.StencilCaps &= ~settings.hiddenStencil;
}

const std::string& vertexProfile() {
    return settings.vertexProfile;
}

const std::string& pixelProfile() {
    return settings.pixelProfile;
}

}  // namespace device::hooks

namespace devicehooks {

namespace {

using device::hooks::settings;

// The only devices that there are.
device::Device& ours(IDirect3DDevice9* device) {
    return *static_cast<device::Device*>(device);
}

}  // namespace

// Adds to the entries already there, so several plans can run side by side; only reset() empties
// the list.
void failCreations(Kind kind, unsigned count, unsigned after) {
    settings.failures.push_back({kind, count, after});
}

void loseDevice(IDirect3DDevice9* device, bool restorable) {
    ours(device).lose(restorable);
}

void hideDirect3D(bool hidden) {
    settings.direct3DHidden = hidden;
}

void setDisplayModes(std::vector<D3DDISPLAYMODE> modes) {
    settings.modes = std::move(modes);
}

void setShaderProfiles(std::string_view vertex, std::string_view pixel) {
    settings.vertexProfile = vertex;
    settings.pixelProfile = pixel;
}

void assumeCard(bool assumed) {
    settings.cardAssumed = assumed;
}

void refuseFormats(std::vector<D3DFORMAT> formats) {
    settings.refusedFormats = std::move(formats);
}

void hideCapabilities(DWORD caps2, DWORD primitiveMisc, DWORD stencil) {
    settings.hiddenCaps2 = caps2;
    settings.hiddenMiscellaneous = primitiveMisc;
    settings.hiddenStencil = stencil;
}

unsigned defaultPoolObjects(IDirect3DDevice9* device) {
    return ours(device).objectsThatKeepFromReset();
}

D3DGAMMARAMP gammaRamp(IDirect3DDevice9* device) {
    return ours(device).gammaRamp();
}

std::vector<std::string> takeCalls(IDirect3DDevice9* device) {
    return ours(device).takeRecord();
}

void stopRecording(bool stopped) {
    settings.recordingStopped = stopped;
}

unsigned takeOpenGLCalls(IDirect3DDevice9* device) {
    return ours(device).driver().takeCalls();
}

// Restores the defaults, including failures still to come. A device lost through loseDevice is not
// touched by this.
void reset() {
    settings = {};
}

}  // namespace devicehooks
