#pragma once

#include "core/rendererdevice.h"

namespace renderer {

// Shaders and textures for drawing without any material. Their constants are set by whoever draws with them.
class InternalResources {
public:
    // Throws RendererDevice::InitError with the name of what could not be made.
    explicit InternalResources(RendererDevice& device);

    // Pixel shaders. c0 is the colour; textures are read at the first texture coordinates.
    IDirect3DPixelShader9* simpleColor() const { return pixelShaders_[0].get(); }   // c0
    IDirect3DPixelShader9* diffuseColor() const { return pixelShaders_[1].get(); }  // what `litDirectional` computed
    // The plain ones go with vertices in pixels and any vertex shader below model 3; the `fp` ones keep the range and
    // precision of floating-point textures.
    IDirect3DPixelShader9* textureColor() const { return pixelShaders_[2].get(); }
    IDirect3DPixelShader9* textureColorModulate() const { return pixelShaders_[3].get(); }  // times c0
    IDirect3DPixelShader9* textureFpColor() const { return pixelShaders_[4].get(); }
    IDirect3DPixelShader9* textureFpColorModulate() const { return pixelShaders_[5].get(); }  // times c0

    // Vertex shaders. c0 to c3 are the columns of the matrix.
    IDirect3DVertexShader9* simpleTransform() const { return vertexShaders_[0].get(); }
    IDirect3DVertexShader9* simpleTransformTexture() const { return vertexShaders_[1].get(); }  // with coordinates
    // One light: c4 the ambient colour, c5 the light's colour, c6 its direction.
    IDirect3DVertexShader9* litDirectional() const { return vertexShaders_[2].get(); }

    IDirect3DTexture9* black() const { return textures_[0].get(); }
    IDirect3DTexture9* white() const { return textures_[1].get(); }
    IDirect3DTexture9* grey() const { return textures_[2].get(); }
    IDirect3DTexture9* transparent() const { return textures_[3].get(); }

private:
    ComPtr<IDirect3DPixelShader9> pixelShaders_[6];
    ComPtr<IDirect3DVertexShader9> vertexShaders_[3];
    ComPtr<IDirect3DTexture9> textures_[4];
};

// The constants of the vertex shaders above.
void setVertexShaderMatrix(IDirect3DDevice9& device, const CMatrix4& matrix);
void setLitDirConstants(IDirect3DDevice9& device, const ColorRGB& ambient, const ColorRGB& color,
                        const CVector3& direction);

}  // namespace renderer
