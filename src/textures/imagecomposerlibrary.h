#pragma once

#include "norvane/imagecomposer.h"
#include "textures/composernodes.h"

#include <map>

namespace renderer {

class RendererDevice;

// The kinds of nodes that data files bring: a name, what the node reads, and a piece of HLSL that computes its outputs.
// Loaded once from "effect/iclibrary.xml".
class CImageComposerLibrary {
public:
    // Throws an exception for whatever is wrong with the list or one of its files; the log names the file.
    CImageComposerLibrary(const RendererDevice& device, IVfs& vfs);

    // A node with the connections of the description, or null and the reason. It must not outlive the library.
    std::unique_ptr<const CComposerNode> findNode(ISafeStringW* error, const char* name,
                                                  const IC_NODE_DESC& description) const;

    // One node file. Lines that begin with "#InputCount ", "#ImageCount ", "#ColorCount ", "#FloatCount " or
    // "#OutputCount " tell how many there are; all others are code.
    struct CICNodeInfo {
        CICNodeInfo(IVfsReader& file, uint32_t identifier);

        uint32_t identifier;
        uint32_t inputCount = 0, imageCount = 0, colorCount = 0, floatCount = 0, outputCount = 1;
        std::string code;
    };

private:
    std::map<std::string, CICNodeInfo, std::less<>> nodes_;  // by name
};

}  // namespace renderer
