//===- ProgramContainer.h - A linked program that a driver keeps ----------===//
//
// The objects of all stages with the tables of their variables, the log, and whatever the driver
// wants to find again. Loading one takes the place of a link.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_METADATA_CONTAINERS_PROGRAMCONTAINER_H
#define ZCC_METADATA_CONTAINERS_PROGRAMCONTAINER_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include <cstdint>

namespace zgpu {
struct ShaderObject;
}

namespace zcc {

struct CompileData;
struct ContainerHeader;
class MetadataContext;

/// What holds for all stages of a program.
struct ProgramInformation {
  uint32_t shaderVersion = 0;
  bool castUniformsToFloat = false;
  uint32_t advancedBlendMask = 0; ///< bit i: stage i of the container
  uint32_t numViews = 0;
  bool enableSingleCommandStream = false;
  bool isVulkan = false;
  bool hasTransformFeedback = false;
  bool sharesLocations = false; ///< varyings in one location have registers of their own
  bool readsImageRows = false;  ///< with the driver's own sampler
};
ProgramInformation getInformation(const ContainerHeader &Program);

/// One stage's object and the slot that it comes from.
struct ProgramStage {
  llvm::StringRef object;
  uint32_t slot;
};

/// Writes the container that the request asks for; nothing when it asks for none. Extra is kept as
/// it is. Returns 0 on success.
uint32_t writeProgramBinary(llvm::ArrayRef<ProgramStage> Stages, llvm::StringRef Extra,
                            const ProgramInformation &Program, CompileData &Data,
                            MetadataContext &Metadata);

/// Hands the driver's own data over, where the request wants to have it. False without memory.
bool returnDriverData(llvm::StringRef Bytes, CompileData &Data, MetadataContext &Metadata);

/// Makes the request's program binary, or its library, the result of the compile and hands it over.
uint32_t loadProgramBinary(CompileData &Data);
uint32_t loadProgramLibrary(CompileData &Data);

/// Compiles a shader for LibraryBlending.h that blends as the request says.
using BlendShaderMaker = bool (*)(const CompileData &Data, bool PerSample,
                                  zgpu::ShaderObject &Shader);

/// Makes one program of the request's pipeline libraries, whose stages have their code.
uint32_t linkProgramLibraries(CompileData &Data, BlendShaderMaker MakeBlendShader);

} // namespace zcc

#endif
