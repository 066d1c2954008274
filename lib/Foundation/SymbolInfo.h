//===- SymbolInfo.h - One symbol record of a module -----------------------===//
//
// Each variable that leaves a shader stage or needs a resource has a metadata
// node that describes it: an input, an output, a uniform, a buffer, shared memory.
// The category decides which named list the node stands in. Front ends write the
// nodes, the linker matches stages by them, the back end lays out memory by them.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_SYMBOLINFO_H
#define ZGPU_FOUNDATION_SYMBOLINFO_H

#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/GlobalVariable.h"
#include "llvm/IR/Metadata.h"

namespace zgpu {

/// What a symbol is for.
enum SymbolCategory : uint32_t {
#define SYMBOL_CATEGORY(Name, Number, List) Name = Number,
#include "Foundation/SymbolCategories.def"
  LGT_UNKNOWN = 0xFFFFFFFF // in no list
};

struct ZGPUSymbolInfo {
  llvm::GlobalVariable *Var = nullptr; // null when optimisation has removed it
  uint32_t Category = 0;
  uint32_t ElementCount = 0; // components
  uint64_t LocationWord = 0; // see the functions below
  uint32_t IdWord = 0;       // see the functions below
  uint32_t Word5 = 0;
  uint32_t UsedComponents = 0;             // of an output: how many the next stage reads
  llvm::SmallVector<uint32_t, 8> Elements; // the symbol's id, once for each component
  uint32_t FirstComponent = 0;
  uint32_t Precision = 0; // PrecisionKind
  uint32_t DescriptorSet = 0;
  uint32_t Binding = 0;

  /// The code of the data type in the driver's numbering.
  uint32_t getDataTypeCode() const { return IdWord & 0xFF; }
  uint32_t getId() const { return IdWord >> 8 & 0xFF; }
  /// One bit for each component.
  uint32_t getComponentMask() const { return IdWord >> 18 & 0xF; }

  /// Counted in components, four for each location or constant register.
  uint32_t getLocation() const { return LocationWord & 0xFFFFF; }
  /// The symbol has its final place.
  bool isPlaced() const { return LocationWord >> 52 & 1; }
  /// Where the linker has put a varying between two stages.
  bool hasVPCLocation() const { return LocationWord >> 60 & 1; }
  uint32_t getVPCLocation() const { return LocationWord >> 44 & 0xFF; }

  /// Makes the node. Equal records give the same node. The caller puts it into a list.
  static llvm::MDNode *writeToMDNode(llvm::LLVMContext &Context, const ZGPUSymbolInfo &Info);

  /// Overwrites all of Info. What Node doesn't have, or has in another form, reads as 0.
  static void readFromMDNode(const llvm::MDNode *Node, ZGPUSymbolInfo &Info);

  /// The named list for symbols of a category.
  static llvm::StringRef getListName(uint32_t Category);
};

/// Puts New into each named list of M in which Old stands. LLVM's own replaceAllUsesWith changes
/// nothing here: it works on temporary nodes only.
void replaceInNamedLists(llvm::Module &M, const llvm::MDNode *Old, llvm::MDNode *New);

/// Element I of a constant vector of integers, or nothing when C is something else or too short.
/// LLVM stores a vector of zeros in a form of its own, which counts too.
std::optional<uint64_t> getConstantElement(const llvm::Constant *C, unsigned I);

} // namespace zgpu

#endif
