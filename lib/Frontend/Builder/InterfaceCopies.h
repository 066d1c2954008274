//===- InterfaceCopies.h - What a shader does at its start and end --------===//
//
// Inputs are copied into private variables at its start, outputs at its end. On the way built-in
// variables become what the language says of them.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_INTERFACECOPIES_H
#define ZCC_FRONTEND_BUILDER_INTERFACECOPIES_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

/// Blends two colours by an equation that is chosen at run time among Equations.
Operand *generateBlendEquation(CodeGenHelper &Builder, Operand *Source, Operand *Destination,
                               llvm::Value *Equation, uint32_t Equations);

/// The output of that stage at a location, or null.
const GL_SYMBOL *findReferenceSymbolRecord(const CodeGenHelper &Builder, uint32_t Location);

//===--- What several of the builder's files need ----------------------------===//

void initInterfacePatching(CodeGenHelper &Builder, Operand *PositionRotation,
                           AdvancedBlendInfo *Blend);
llvm::Instruction *getFirstNonAllocaInstruction(const CodeGenHelper &Builder);
uint32_t getNamedAddressSpace(CodeGenHelper &Builder, llvm::GlobalVariable *GV);
void mapBuiltinSemantic(CodeGenHelper &Builder, unsigned Qualifier, uint32_t &Semantic,
                        bool &ReadOnly);
PrecisionKind getOutputPrecision(const CodeGenHelper &Builder, const Symbol &Sym);
void patchInterfaceVariable(CodeGenHelper &Builder, const Symbol &Sym, bool ReadOnly,
                            llvm::Constant *Private, llvm::Constant *Interface,
                            llvm::Constant *Initializer);
void preloadBarycentrics(CodeGenHelper &Builder, unsigned InterpolationKind,
                         llvm::Instruction *Before);

llvm::Value *patchBuiltinInput(CodeGenHelper &Builder, llvm::LoadInst *Loaded, const Symbol &Sym);
llvm::LoadInst *loadNamedConstant(CodeGenHelper &Builder, unsigned Number,
                                  llvm::Instruction *Before);
llvm::Value *convertShadingRateOutput(CodeGenHelper &Builder, llvm::Value *V);
llvm::Value *rotatePosition(CodeGenHelper &Builder, llvm::Value *Position);
llvm::Value *scalePointSizeForFoveation(CodeGenHelper &Builder, llvm::Value *V,
                                        llvm::Instruction *Before);

void generateAdvancedBlend(CodeGenHelper &Builder, llvm::Value *Output,
                           const AdvancedBlendInfo &Info, llvm::Instruction *Before);

void setupWorkgroupPacking(CodeGenHelper &Builder, SymbolManager &Symbols);
void generateComputeBuiltin(CodeGenHelper &Builder, unsigned Qualifier, llvm::GlobalVariable *GV,
                            llvm::Instruction *Before, bool WithSizes);
void storeScalar(CodeGenHelper &Builder, llvm::Value *V, llvm::GlobalVariable *GV,
                 llvm::Instruction *Before);
llvm::Value *generateSubgroupMask(CodeGenHelper &Builder, llvm::Value *Id, uint32_t SubgroupSize,
                                  llvm::Instruction *Before, unsigned Qualifier);
llvm::Value *generateElectedSequence(CodeGenHelper &Builder, llvm::Constant *Start,
                                     llvm::Instruction::BinaryOps Op, llvm::Value *Step,
                                     llvm::Instruction *Before);

} // namespace zcc

#endif
