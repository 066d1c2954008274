//===- LocationRewrites.h - The module follows the linker -----------------===//
//
// When the linker moves a variable, the module has to follow: the variable's record,
// the register reads that name its location, and queries that ask for it.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_SYMBOLS_LOCATIONREWRITES_H
#define ZCC_SYMBOLS_LOCATIONREWRITES_H

#include "Symbols/DriverSymbols.h"
#include "llvm/ADT/DenseMap.h"

namespace llvm {
class GlobalVariable;
class MDNode;
class Module;
class NamedMDNode;
class Type;
class Value;
} // namespace llvm

namespace zcc {

class ModuleUpdaterHelper;

/// The record of each variable in a list such as `zgpu.symbols.input`.
using GlobalNodeMap = llvm::DenseMap<llvm::GlobalVariable *, llvm::MDNode *>;
/// List can be null. When several records name a variable, the last one counts.
void buildGlobalToMetadataMap(GlobalNodeMap &Nodes, const llvm::NamedMDNode *List);

/// Where a variable goes.
struct SymbolMove {
  uint32_t Kind = SymbolKind::Input;
  llvm::MDNode *Node = nullptr; ///< the variable's record, or null when only the code is rewritten
  int32_t Location = 0;
  uint32_t Component = 0;
  bool KeepComponent = false;  ///< several variables may share a location
  bool IsPreliminary = false;  ///< another move follows, so nobody may ask for the place yet
  bool CheckPerVertex = false; ///< rewrite the reads too
  bool ClearVPCPlace = false;  ///< forget where the varying lay between the stages
  uint32_t Stride = 1;         ///< of a resource that pointers reach, in descriptors
};
/// Returns the variable's record as it is now: a new node when it had to change. Does nothing when
/// M has no such variable. Updater can be null.
llvm::MDNode *updateSymbolGetRegLocations(llvm::Module &M, llvm::StringRef Name,
                                          const SymbolMove &Move, ModuleUpdaterHelper *Updater);

/// Writes the location of a record into the module, element by element. FromEnd: the last element
/// comes first.
void expandSymbolLocations(GL_SYMBOL &Symbol, uint32_t ShaderStage, uint32_t Kind, llvm::Module &M,
                           GlobalNodeMap &Nodes, ModuleUpdaterHelper *Updater, bool ClearVPCPlace,
                           bool FromEnd = false);

/// Gives the consumer's gl_Layer the place at which the producer writes it.
void updateLayerLocation(llvm::Module &M, GlobalNodeMap &Nodes, uint32_t Location,
                         uint32_t Component);

/// Moves images, atomic counters and storage buffers to their UAV slots, or to those of textures.
void updateResourceSymbolLocations(llvm::Module &M, uint32_t Kind, uint32_t ShaderStage,
                                   llvm::MutableArrayRef<GL_SYMBOL> Symbols,
                                   bool ReadOnlyBuffersAreTextures);

/// Does the shader read the input at places of its choice, or at the corners of the triangle? Then
/// it asks for the location, and reads no register.
bool isReadByQueries(const llvm::Module &M, llvm::StringRef InputName);

/// Removes an input that nobody needs: its reads and interpolations have no uses. Returns false
/// when the input is kept, true when it is gone.
bool updateInterpolateAtUses(llvm::Module &M, llvm::StringRef InputName, uint32_t ShaderStage);

} // namespace zcc

#endif
