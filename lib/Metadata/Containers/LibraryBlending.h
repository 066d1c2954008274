//===- LibraryBlending.h - Blending for fragment shaders that have their code ===//

#ifndef ZCC_METADATA_CONTAINERS_LIBRARYBLENDING_H
#define ZCC_METADATA_CONTAINERS_LIBRARYBLENDING_H

#include <cstdint>
#include <string>

namespace zgpu {
struct ShaderObject;
}

namespace zcc {

/// The registers, counted in components, in which a blend shader finds what it needs. Its result
/// may lie in any.
enum BlendRegister : uint32_t {
  BlendColor = 0,  ///< what the fragment shader has written
  BlendSample = 4, ///< the sample's number, where the shader runs for each sample
  BlendPlace = 8,  ///< the pixel's column and row, in sixteenths
  NumBlendRegisters = 10
};

/// Does the fragment shader run for each sample?
bool runsPerSample(const zgpu::ShaderObject &Fragment);

/// Puts the code of a blend shader behind that of a fragment shader, whose only colour it then
/// replaces. Returns false, with the reason in Log, when that isn't possible.
bool appendBlending(zgpu::ShaderObject &Fragment, const zgpu::ShaderObject &Blending,
                    bool PerSample, std::string &Log);

} // namespace zcc

#endif
