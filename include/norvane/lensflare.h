#pragma once

#include "norvane/host.h"

// A bright light seen through a lens: a row of images along the line from the light through the middle of the screen.

namespace renderer {

struct ILensFlareConfig : IBase {
    static constexpr uint32_t id = 0x1b918570;

    struct Corona {
        uint32_t index = 0;   // which square of the texture, from the left
        float position = 0;   // 1 at the light, 0 in the middle of the screen, negative beyond
        float scale = 0;      // its size, in halves of the screen's height
        float intensity = 0;  // 0 to 1
    };

    virtual uint64_t getTexture() = 0;
    virtual void setTexture(uint64_t texture) = 0;  // a strip of squares, side by side; 0 for none
    virtual uint32_t getCoronaCount() = 0;
    virtual void getCorona(uint32_t index, Corona* corona) = 0;
    virtual void addCorona(const Corona& corona) = 0;
    virtual void setCorona(uint32_t index, const Corona& corona) = 0;
    virtual void removeCorona(uint32_t index) = 0;
    virtual void clearCoronas() = 0;
    virtual void write(IXmlWriterNode* node) = 0;
    virtual bool read(IXmlReaderNode* node, IErrorSink* sink) = 0;  // keeps what it had read before a fault
};

// Flares shine through walls: the host lowers the intensity of one whose light is hidden.
struct ILensFlare : IGeneric {
    static constexpr uint32_t id = 0xab3d96ca;

    virtual void getPosition(CVector3* position) = 0;
    virtual void setPosition(const CVector3& position) = 0;
    virtual bool isDirectional() = 0;  // the position is then the direction in which the light travels
    virtual void setDirectional(bool directional) = 0;
    virtual ILensFlareConfig* getConfig() = 0;
    virtual float getIntensity() = 0;
    virtual void setIntensity(float intensity) = 0;
    virtual void validate(engine::IValidator* validator, IUsageCollector* usage) = 0;
};

}  // namespace renderer
