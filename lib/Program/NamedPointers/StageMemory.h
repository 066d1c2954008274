//===- StageMemory.h - Inputs and outputs that lie in memory -----------------===//
//
// Tessellation and geometry shaders read vertices that other invocations have made, so
// these can't stay in registers. They lie
//
//   in local memory    inputs of tessellation control and geometry shaders
//   in patch memory    what a tessellation control shader writes for the next stage
//
// In both, each variable is an array over all vertices, one variable behind the other.
// The levels of tessellation go on to the tessellator: the first invocation of a patch
// writes them into the tessellator's own buffer when all are done. Where it can, the shader
// keeps them in registers until then.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_NAMEDPOINTERS_STAGEMEMORY_H
#define ZCC_PROGRAM_NAMEDPOINTERS_STAGEMEMORY_H

#include "Foundation/Chips.h"
#include "Program/NamedPointers/ConstantBuffers.h"
#include "Program/NamedPointers/TessLevels.h"

namespace zcc {

class StageMemory {
public:
  StageMemory(LoweringState &State, ConstantBuffers &Constants);

  /// Does the variable lie in memory?
  bool contains(llvm::GlobalVariable *Variable) const { return Kinds.count(Variable); }
  /// Replaces a load or a store.
  void lowerAccess(llvm::Instruction *Access, llvm::GlobalVariable *Variable);
  /// Adds what a tessellation control shader does at its start and end.
  void finish();

private:
  enum class Kind : uint32_t;
  /// A place in memory, as an offset from one of the driver's bases or in local memory.
  enum class Memory { Local, Patch, TessFactors };

  llvm::Value *read(llvm::Type *T, llvm::Value *Offset, Memory Where, llvm::IRBuilder<> &Builder);
  void write(llvm::Value *V, llvm::Value *Offset, Memory Where, llvm::IRBuilder<> &Builder);
  llvm::Value *getPointer(llvm::Type *T, llvm::Value *Offset, Memory Where,
                          llvm::IRBuilder<> &Builder);
  llvm::Value *readLocalWaveMemory(llvm::Type *T, llvm::Value *Address, llvm::IRBuilder<> &Builder);

  void followBlockLayout(zgpu::AddressTerms &Place, const llvm::GlobalVariable &Variable,
                         bool IsOutput, llvm::IRBuilder<> &Builder) const;
  bool separateMembers(zgpu::AddressTerms &Place, const llvm::GlobalVariable &Variable,
                       bool IsOutput, llvm::Value *Vertices, llvm::IRBuilder<> &Builder) const;
  bool hasPackedTriples(const llvm::GlobalVariable &Variable) const;
  void packTriples(zgpu::AddressTerms &Place, llvm::Type *T, llvm::IRBuilder<> &Builder) const;
  uint32_t getBytes(llvm::GlobalVariable &Variable, Kind K) const;
  static uint32_t countElements(const llvm::GlobalVariable &Variable, Kind K);
  bool hasElementsApart(llvm::GlobalVariable &Variable, Kind K) const;
  void moveElementsApart(zgpu::AddressTerms &Place, llvm::GlobalVariable &Variable, Kind K,
                         llvm::Value *Vertices, llvm::IRBuilder<> &Builder);
  void limit(zgpu::AddressTerms &Place, llvm::Value *Count, uint32_t Bytes, llvm::Type *T,
             llvm::IRBuilder<> &Builder);
  llvm::Value *stayInside(llvm::Value *Address, Memory Where, llvm::Type *T,
                          llvm::IRBuilder<> &Builder);
  llvm::Value *getAddress(llvm::Instruction *Access, llvm::GlobalVariable *Variable, Kind K,
                          Memory &Where, llvm::IRBuilder<> &Builder);
  uint32_t getSlotOffset(llvm::GlobalVariable *Variable, Kind K) const;
  llvm::Value *getNumber(Kind K);

  // Sizes and places. All are made at the start of the shader.
  llvm::Value *getSystemValue(uint32_t Semantic);
  llvm::Value *getInputField(zgpu::ChipValue Shift, zgpu::ChipValue Width);
  llvm::Value *getInvocation();
  llvm::Value *getInputVertices();
  llvm::Value *getPrimitiveStride();
  llvm::Value *getInputBase();
  llvm::Value *getOutputVertices();
  llvm::Value *getPatchStride();
  llvm::Value *getPatchOffset();
  llvm::Value *getPatchConstants();
  llvm::Value *getTessLevels();
  llvm::Value *getTessFactorRecord();
  llvm::Value *multiply(llvm::Value *A, llvm::Value *B);
  llvm::Value *remember(llvm::Value *&Known, llvm::function_ref<llvm::Value *()> Make);

  void storeTessFactorsFromLocals(llvm::IRBuilder<> &Builder);
  void writeTessFactors(unsigned Domain, llvm::IRBuilder<> &Builder);
  void writePrimitiveId(llvm::IRBuilder<> &Builder);
  void clearOutputs();
  void guardInvocations(llvm::BasicBlock *Exit);

  LoweringState &State;
  ConstantBuffers &Constants;
  llvm::DenseMap<const llvm::GlobalVariable *, Kind> Kinds;

  /// What is known of the patch when both of its stages are linked together.
  bool HasDomainRecord = false;
  uint32_t OutputControlPoints = 0, BytesPerVertex = 0, PatchBytes = 0, Domain = 0;
  uint32_t GSInputVertices = 0;
  bool HasTessLevels = false;        ///< the shader reads or writes them
  llvm::Optional<TessLevels> Levels; ///< of a tessellation control shader

  llvm::Value *Invocation = nullptr, *InputVertices = nullptr, *InputBase = nullptr,
              *PrimitiveStride = nullptr, *OutputVertices = nullptr, *PatchStride = nullptr,
              *PatchOffset = nullptr, *PatchConstants = nullptr, *TessLevels = nullptr,
              *TessFactorRecord = nullptr;
  llvm::DenseMap<uint32_t, llvm::Value *> SystemValues;
};

} // namespace zcc

#endif
