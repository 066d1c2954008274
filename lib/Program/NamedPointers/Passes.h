//===- Passes.h - The passes of this folder ---------------------------------===//

#ifndef ZCC_PROGRAM_NAMEDPOINTERS_PASSES_H
#define ZCC_PROGRAM_NAMEDPOINTERS_PASSES_H

#include "Request/ElementLists.h"
#include "llvm/ADT/ArrayRef.h"

namespace llvm {
class ModulePass;
}

namespace zcc {

struct CBLocInfo;
struct CompileData;

/// What the pass must know of the request, besides the module.
struct NamedPointerOptions {
  bool IsVulkan = false;
  uint32_t Stage = ~0u; ///< whose options in the request count

  /// The pipeline's layout: its resources for this stage, and those that the driver makes beside
  /// them.
  std::vector<BindGroupElement> Bindings;
  llvm::ArrayRef<AuxBindGroupElement> AuxBindings;
  /// Resources beside a binding lie at a fixed distance from it.
  bool DeterministicAuxBindings = false;

  bool RobustBufferAccess = false; ///< in either of its forms
  bool ReadsZerosOutside = false;  ///< robust access in its stricter form
  bool PhysicalBuffers = false;    ///< storage buffers are reached by their addresses
  bool NativeByteBuffers = false;
  bool Has16BitStorage = false;
  bool PairsAsTyped = false; ///< two words at once are read through a typed view

  bool ReadOnlyBuffersAreTextures = false;
  uint32_t TextureFormat = 0; ///< of such buffers

  bool InputsInMemory = false; ///< a fragment shader behind a mesh shader
  bool PackSmallWorkGroups = false;
  bool PerDrawOffsets = false;
  bool ReadsInlineBlocksEarly = false; ///< the preamble may copy them into constant registers
  bool Profile = false;
  bool IsUntrusted = false; ///< the shader mustn't see or change what others have in memory
};

/// The options that a request gives for a stage.
NamedPointerOptions getNamedPointerOptions(const CompileData &Data, uint32_t Stage, uint32_t Kind);

/// Replaces all accesses by name, to uniforms, buffers, shared memory and inputs and outputs in
/// memory, by accesses to where these lie. Locations, which must outlive the pass, can be null:
/// then they are read from the module. So can Data.
llvm::ModulePass *createLowerNamedPointersPass(CompileData *Data, CBLocInfo *Locations,
                                               const NamedPointerOptions &Options);

} // namespace zcc

#endif
