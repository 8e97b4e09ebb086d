#pragma once

#include <d3d9.h>

#include <string>
#include <string_view>
#include <vector>

// What tests can do to the devices: lose them, let creations fail, and see which calls arrived. OpenGL does none of
// this by itself. All of it holds for the whole process, until it is changed back.
namespace devicehooks {

// Which creations a failure is meant for.
enum class Kind { any, texture, cubeTexture, vertexBuffer, indexBuffer, renderTarget, depthStencil, shader, query };

// The next `count` creations of that kind, on any device, end in D3DERR_OUTOFVIDEOMEMORY. `after` lets so many pass
// before.
void failCreations(Kind kind, unsigned count, unsigned after = 0);

// From now on the device answers D3DERR_DEVICELOST; once `restorable`, D3DERR_DEVICENOTRESET until it is reset.
void loseDevice(IDirect3DDevice9* device, bool restorable = true);

// Direct3DCreate9 gives null while this is set: a machine without anything to draw on.
void hideDirect3D(bool hidden);

// The display modes that the adapter reports; an empty list brings the real ones back.
void setDisplayModes(std::vector<D3DDISPLAYMODE> modes);

// What the shader-profile queries answer ("ps_2_0"); an empty text brings the real one back.
void setShaderProfiles(std::string_view vertex, std::string_view pixel);

// Devices that are created while this is set show their pictures as with a graphics card, without reading them back.
void assumeCard(bool assumed);

// Formats that CheckDeviceFormat refuses, whatever they are asked for; an empty list allows all again.
void refuseFormats(std::vector<D3DFORMAT> formats);

// Capability bits that GetDeviceCaps leaves out.
void hideCapabilities(DWORD caps2, DWORD primitiveMisc, DWORD stencil);

// Default-pool resources, additional targets and state blocks that keep a device from being reset.
unsigned defaultPoolObjects(IDirect3DDevice9* device);

// The gamma ramp in force, as the host set it.
D3DGAMMARAMP gammaRamp(IDirect3DDevice9* device);

// The recording device writes down each call that does something, one text a call: its name and its arguments, as in
// "SetRenderState ZENABLE 0", "DrawPrimitive 4 0 2". Objects are numbered, "SetTexture 0 #5", and what creates one ends
// with its number. Constants come with their values, rectangles as four edges or "all". A state block says what it
// sets: "Apply ZENABLE 0, 1.ADDRESSU 3". Locks count as calls, "LockIndexBuffer #7 8192". Empty for a device that
// draws.
std::vector<std::string> takeCalls(IDirect3DDevice9* device);

// Recording devices write down nothing while this is set: a frame then takes the time of whoever draws it.
void stopRecording(bool stopped);

// How often the drawing device asked OpenGL for something since the last call. Setting state that is already set asks
// for nothing.
unsigned takeOpenGLCalls(IDirect3DDevice9* device);

// How many HLSL texts were compiled since the last call, whether that went well or not.
unsigned takeCompilations();

// Everything above back to its first state.
void reset();

}  // namespace devicehooks
