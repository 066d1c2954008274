//===- Descriptors.h - Where the driver has bound a resource ----------------===//
//
// Without a pipeline layout a resource is a slot. With one it is a descriptor: a set and
// a place in it. Beside it the driver may have made other views of the same buffer, for
// data that the main one can't deliver.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_NAMEDPOINTERS_DESCRIPTORS_H
#define ZCC_PROGRAM_NAMEDPOINTERS_DESCRIPTORS_H

#include "Foundation/ResourceUsage.h"
#include "Program/NamedPointers/LoweringState.h"

namespace zcc {

/// The views beside the main one.
namespace AuxDescriptor {
enum : uint32_t {
  ZGLC_AUX_DESC_TYPE_PLAIN = 0,
  ZGLC_AUX_DESC_TYPE_8BIT_SSBO = 1,
  ZGLC_AUX_DESC_TYPE_RAW_VEC2_ACCESS_TO_TYPED = 3,
  ZGLC_AUX_DESC_TYPE_16BIT_TYPED = 4,
  ZGLC_AUX_DESC_TYPE_LAST = 5,
  ZGLC_AUX_DESC_TYPE_INVALID = 0xFFFFFFFF
};
}

struct Descriptor {
  uint32_t Set = ~0u;
  uint32_t Binding = 0;
  uint32_t StrideInBytes = 0; ///< between the descriptors of an array; 0 when unknown
};

/// The descriptor for an access.
struct ChosenView {
  Descriptor Main;
  bool IsTyped = false; ///< elements come through a format, not as they are
};

class Descriptors {
public:
  explicit Descriptors(const LoweringState &State);

  /// The slot in the variable's record.
  uint32_t getSlot(llvm::GlobalVariable *Global) const;
  uint32_t getDescriptorSet(llvm::GlobalVariable *Global) const;
  uint32_t getDescriptorBinding(llvm::GlobalVariable *Global) const;
  /// The resource of the pipeline's layout, or null.
  const BindGroupElement *findDescriptorRecord(uint32_t Set, uint32_t Binding) const;

  Descriptor getDescriptorInfo(llvm::GlobalVariable *Global) const;
  /// The view of a type that the module's list gives for a variable.
  std::optional<Descriptor> getAuxDescriptorInfo(llvm::GlobalVariable *Global, uint32_t Type) const;
  bool hasAuxDescriptors(llvm::GlobalVariable *Global) const { return AuxNodes.count(Global); }
  /// The same from the pipeline's layout.
  std::optional<Descriptor> findAuxBindlessEntry(uint32_t Set, uint32_t Binding,
                                                 uint32_t Type) const;

  /// Chips without buffers of bytes need another view for these.
  static void checkByteView(const std::optional<Descriptor> &View);

  /// The view through which data of a width are read. IsPair: two words as one element.
  /// UsePlainAux prefers the view that the driver has made for textures.
  ChosenView selectDescriptorInfo(llvm::GlobalVariable *Global, unsigned Bits, bool IsPair,
                                  bool UsePlainAux) const;

  /// What the driver must know about an access: ReadOrWrite is 1 or 2. Index is the descriptor;
  /// IsDynamic says that it is one of several.
  void recordResourceUsage(llvm::GlobalVariable *Global, uint32_t Set, bool IsDynamic,
                           llvm::Instruction *Access, uint32_t ReadOrWrite,
                           llvm::Value *Index) const;

private:
  const LoweringState &State;
  llvm::DenseMap<const llvm::GlobalVariable *, const llvm::MDNode *> AuxNodes;
};

} // namespace zcc

#endif
