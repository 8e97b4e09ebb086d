/*
 * Wraps OpenGL functions, as libepoxy provides them, in constant objects that are called like
 * functions. Each call raises a counter of its thread and is then passed on with its result. The
 * driver's `takeCalls` reads that counter and sets it back to 0.
 */
#pragma once

#include <epoxy/gl.h>

// The OpenGL functions that the device calls. Each call counts, so that tests see which states cost one: gl::Clear is
// glClear.
namespace device::opengl::gl {

// `inline` makes it one variable for all files that include this, and `constinit` spares a check
// for initialisation at each access.
inline constinit thread_local unsigned calls = 0;  // several threads may draw at once, each with its device

// The parameter is the address of libepoxy's function pointer, not its value. The pointer is read
// at each call because libepoxy replaces it when it first looks the function up.
template <auto* function>
struct Function {
    // Arguments are taken by value with the types they have at the call, and converted only
    // inside. A null pointer must therefore be written `nullptr`: a plain 0 would arrive as an
    // int, which does not convert to a pointer.
    template <typename... Arguments>
    auto operator()(Arguments... arguments) const {
        ++calls;
        return (*function)(arguments...);
    }
};

// FUNCTION(Flush) defines `gl::Flush`, which calls `epoxy_glFlush`. A function has to be listed
// below before the device can call it this way.
#define FUNCTION(name) inline constexpr Function<&epoxy_gl##name> name

// State
FUNCTION(BlendColor);
FUNCTION(BlendEquationSeparate);
FUNCTION(BlendFuncSeparate);
FUNCTION(ClipControl);
FUNCTION(ColorMask);
FUNCTION(CullFace);
FUNCTION(DepthFunc);
FUNCTION(DepthMask);
FUNCTION(DepthRangef);
FUNCTION(Disable);
FUNCTION(Enable);
FUNCTION(FrontFace);
FUNCTION(GetError);
FUNCTION(GetString);
FUNCTION(PixelStorei);
FUNCTION(PointParameteri);
FUNCTION(PointSize);
FUNCTION(PolygonMode);
FUNCTION(PolygonOffset);
FUNCTION(Scissor);
FUNCTION(StencilFuncSeparate);
FUNCTION(StencilMask);
FUNCTION(StencilOpSeparate);
FUNCTION(Viewport);

// Textures, samplers and render buffers
FUNCTION(BindSampler);
FUNCTION(BindTextureUnit);
FUNCTION(ClearTexImage);
FUNCTION(CompressedTextureSubImage2D);
FUNCTION(CompressedTextureSubImage3D);
FUNCTION(CreateRenderbuffers);
FUNCTION(CreateSamplers);
FUNCTION(CreateTextures);
FUNCTION(DeleteRenderbuffers);
FUNCTION(DeleteSamplers);
FUNCTION(DeleteTextures);
FUNCTION(GenerateTextureMipmap);
FUNCTION(GetNamedRenderbufferParameteriv);
FUNCTION(NamedRenderbufferStorageMultisample);
FUNCTION(SamplerParameterf);
FUNCTION(SamplerParameterfv);
FUNCTION(SamplerParameteri);
FUNCTION(TextureParameteriv);
FUNCTION(TextureStorage2D);
FUNCTION(TextureSubImage2D);
FUNCTION(TextureSubImage3D);

// Framebuffers
FUNCTION(BindFramebuffer);
FUNCTION(BlitNamedFramebuffer);
FUNCTION(ClearNamedFramebufferfi);
FUNCTION(ClearNamedFramebufferfv);
FUNCTION(ClearNamedFramebufferiv);
FUNCTION(CreateFramebuffers);
FUNCTION(DeleteFramebuffers);
FUNCTION(DrawBuffer);
FUNCTION(NamedFramebufferRenderbuffer);
FUNCTION(NamedFramebufferTexture);
FUNCTION(NamedFramebufferTextureLayer);
FUNCTION(ReadPixels);

// Buffers and vertices
FUNCTION(BindBufferRange);
FUNCTION(BindVertexArray);
FUNCTION(BindVertexBuffer);
FUNCTION(CreateBuffers);
FUNCTION(CreateVertexArrays);
FUNCTION(DeleteBuffers);
FUNCTION(DeleteVertexArrays);
FUNCTION(DisableVertexAttribArray);
FUNCTION(DrawArrays);
FUNCTION(DrawElementsBaseVertex);
FUNCTION(EnableVertexAttribArray);
FUNCTION(MapNamedBufferRange);
FUNCTION(NamedBufferData);
FUNCTION(NamedBufferSubData);
FUNCTION(UnmapNamedBuffer);
FUNCTION(VertexArrayElementBuffer);
FUNCTION(VertexAttribBinding);
FUNCTION(VertexAttribFormat);

// Programs
FUNCTION(BindProgramPipeline);
FUNCTION(CreateProgramPipelines);
FUNCTION(CreateShaderProgramv);
FUNCTION(DeleteProgram);
FUNCTION(DeleteProgramPipelines);
FUNCTION(GetProgramiv);
FUNCTION(UseProgramStages);

// Queries
FUNCTION(BeginQuery);
FUNCTION(ClientWaitSync);
FUNCTION(CreateQueries);
FUNCTION(DeleteQueries);
FUNCTION(DeleteSync);
FUNCTION(EndQuery);
FUNCTION(FenceSync);
FUNCTION(Flush);
FUNCTION(GetQueryObjectuiv);

#undef FUNCTION

}  // namespace device::opengl::gl
