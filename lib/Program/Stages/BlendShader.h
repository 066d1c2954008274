//===- BlendShader.h - Blending for pipeline libraries --------------------===//

#ifndef ZCC_PROGRAM_STAGES_BLENDSHADER_H
#define ZCC_PROGRAM_STAGES_BLENDSHADER_H

namespace zgpu {
struct ShaderObject;
}

namespace zcc {

struct CompileData;

/// Compiles a shader that blends as Data.ABOpcode says, for LibraryBlending.h. False when there is
/// no such equation, or when the chip can't reach the framebuffer's descriptor.
bool makeBlendShader(const CompileData &Data, bool PerSample, zgpu::ShaderObject &Shader);

} // namespace zcc

#endif
