//===- StorageBuffers.h - Reads and writes of storage buffers ---------------===//
//
// A storage buffer is accessed by elements, not by addresses:
//
//   %x = load float, float addrspace(8388609)* %p
//
// becomes
//
//   %v = call <1 x float> @llvm.zgpu.load.uav(i32 2, i32 -1, i32 0, i32 %element)
//   %x = extractelement <1 x float> %v, i32 0
//
// Data of 8 and 16 bits, and pairs of words, may need another view of the buffer, which
// the driver makes beside the main one.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_NAMEDPOINTERS_STORAGEBUFFERS_H
#define ZCC_PROGRAM_NAMEDPOINTERS_STORAGEBUFFERS_H

#include "Foundation/UnaliasedBuffers.h"
#include "Program/NamedPointers/ConstantBuffers.h"
#include "llvm/ADT/SmallPtrSet.h"
#include <map>

namespace zcc {

class StorageBuffers {
public:
  StorageBuffers(LoweringState &State, const BlockIndices &Blocks, const Descriptors &Resources,
                 ConstantBuffers &Constants)
      : State(State), Blocks(Blocks), Resources(Resources), Constants(Constants) {}

  // Each replaces the access.
  void lowerLoad(llvm::LoadInst *Load, llvm::GlobalVariable *Buffer);
  void lowerStore(llvm::StoreInst *Store, llvm::GlobalVariable *Buffer);
  void lowerAtomic(llvm::CallInst *Call, llvm::GlobalVariable *Buffer);
  /// An atomic through a pointer that may lead into several buffers.
  void lowerPointerAtomic(llvm::CallInst *Call);
  /// A load through the texture unit, for buffers that nobody writes.
  void lowerLoadToImageSample(llvm::LoadInst *Load, llvm::GlobalVariable *Buffer);
  /// A load or store at the buffer's address in memory.
  void lowerPhysicalAccess(llvm::Instruction *Access, llvm::GlobalVariable *Buffer);
  /// The length of the array at the end of a buffer, which may be bound as a texture.
  void lowerLengthQuery(llvm::CallInst *Query, llvm::GlobalVariable *Buffer, bool IsTexture);
  /// The size of a buffer that a pointer chooses among several.
  void lowerPointerSize(llvm::CallInst *Query);
  /// Behind the last access: lists the buffers that no other variable overlaps.
  void finish();

private:
  /// How the elements of an access look to the GPU.
  enum class Form {
    Words,  ///< as they are
    Pairs,  ///< two words in an element of four
    Typed16 ///< each component in an element of its own
  };
  struct View {
    Form Elements = Form::Words;
    uint32_t Flags = 0;
    uint32_t Set = ~0u;
    llvm::Value *Binding = nullptr;
  };

  void notePlace(llvm::GlobalVariable *Buffer, const View &V);
  bool mayOverlapImages() const;
  View getLoadView(const llvm::Instruction *Access, llvm::GlobalVariable *Buffer, llvm::Type *T,
                   llvm::IRBuilder<> &Builder) const;
  View getStoreView(const llvm::StoreInst *Store, llvm::GlobalVariable *Buffer,
                    llvm::IRBuilder<> &Builder) const;
  uint32_t getSizeUnit(unsigned Bits, bool HasPlainView) const;
  llvm::Value *addBlock(llvm::IRBuilder<> &Builder, uint32_t Binding, llvm::Value *Block,
                        uint32_t StrideInBytes) const;
  bool isVec2As64Candidate(const llvm::Instruction *Access, llvm::Type *T,
                           llvm::GlobalVariable *Buffer) const;
  llvm::Value *getElement(llvm::IRBuilder<> &Builder, const llvm::Instruction *Access,
                          llvm::Type *T, Form Elements) const;

  /// Count elements of type T from Index on. The call is what the driver must hear of.
  llvm::CallInst *emitLoad(llvm::IRBuilder<> &Builder, const View &V, llvm::Value *Index,
                           llvm::Type *T, unsigned Count) const;
  llvm::CallInst *emitStore(llvm::IRBuilder<> &Builder, const View &V, llvm::Value *Index,
                            llvm::Value *Data) const;
  struct ByteInWord;
  void lowerByteLoad(llvm::LoadInst *Load, llvm::GlobalVariable *Buffer, const View &V,
                     llvm::Value *Index);
  void lowerByteStore(llvm::StoreInst *Store, llvm::GlobalVariable *Buffer, const View &V,
                      llvm::Value *Index);
  void recordUsage(llvm::CallInst *Call, const View &V, const llvm::Instruction *Access,
                   llvm::GlobalVariable *Buffer, uint32_t ReadOrWrite) const;
  void recordOwnUsage(llvm::Instruction *New, const llvm::Instruction *Access,
                      llvm::GlobalVariable *Buffer, uint32_t ReadOrWrite) const;

  LoweringState &State;
  const BlockIndices &Blocks;
  const Descriptors &Resources;
  ConstantBuffers &Constants;
  std::map<zgpu::BufferPlace, llvm::SmallPtrSet<const llvm::GlobalVariable *, 2>> Places;
  llvm::SmallPtrSet<const llvm::GlobalVariable *, 4> Indexed; ///< arrays whose element isn't known
};

} // namespace zcc

#endif
