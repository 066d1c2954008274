//===- BuiltInInputs.h - Built-in variables that a shader reads -----------===//
//
// Declared when somebody asks for them, whether the shader names them or not.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_BUILTININPUTS_H
#define ZCC_FRONTEND_BUILDER_BUILTININPUTS_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

struct BuiltInVariable;

Operand *readShaderClock(CodeGenHelper &Builder, llvm::Type *ResultTy, unsigned Scope);
Symbol *declareSampleID(CodeGenHelper &Builder, SymbolManager &Symbols, bool SampleRate);
Symbol *declareSampleMaskIn(CodeGenHelper &Builder, SymbolManager &Symbols);
llvm::GlobalVariable *getHelperInvocationGlobal(CodeGenHelper &Builder);
llvm::GlobalVariable *getHelperInvocationFlag(CodeGenHelper &Builder, Symbol *SampleID,
                                              Symbol *SampleMaskIn);
/// Helpers change no memory, so they may wait there for ever. Shaders that could do that note at
/// the start of `main` who is one (Optimizer/Pipeline/DroppedPixels.cpp). For others the mask is
/// null.
Symbol *declareMaskForHelpers(CodeGenHelper &Builder, SymbolManager &Symbols);
void markHelpers(CodeGenHelper &Builder, const Symbol &Mask);
llvm::LoadInst *loadHelperInvocation(CodeGenHelper &Builder);
Operand *createOperandFromLoad(CodeGenHelper &Builder, llvm::GlobalVariable *GV, bool Is16Bit);
/// The limits that a shader can ask for, `gl_MaxSamples` for one.
Operand *createBuiltinConstant(CodeGenHelper &Builder, unsigned Qualifier, bool Is16Bit);
Operand *createWorkGroupSizeOperand(CodeGenHelper &Builder, bool Is16Bit);
/// The value that the driver gives a specialization constant.
llvm::CallInst *createSpecConstQuery(CodeGenHelper &Builder, uint32_t SpecId,
                                     llvm::Constant *Default, llvm::Instruction *Before = nullptr);
Operand *getFirstCoveredSample(CodeGenHelper &Builder, SymbolManager &Symbols);

Symbol *getFragCoordSymbol(CodeGenHelper &Builder);
/// Does the GPU deliver x and y of the fragment's coordinate in one register?
bool usePackedFragCoord(const CodeGenHelper &Builder);
Symbol *getPackedFragCoordSymbol(CodeGenHelper &Builder, SymbolManager &Symbols);
Operand *declareFragCoordUnpatched(CodeGenHelper &Builder);
Symbol *declareSubgroupMask(CodeGenHelper &Builder, SymbolManager &Symbols, unsigned Qualifier);
Symbol *declareSubgroupLocalInvocationId(CodeGenHelper &Builder, SymbolManager &Symbols);
void patchFragCoord(CodeGenHelper &Builder, Operand *FragCoord, bool Rotate, bool Foveate);
void patchPointCoord(CodeGenHelper &Builder, Operand *PointCoord);
/// What the symbol says of a variable that comes among the varyings.
uint64_t getBuiltInVaryingFlags(const BuiltInVariable &Variable);
/// The InterpolationMode that a system value of the fragment needs; None for most.
uint32_t getBuiltInInterpolation(const CodeGenHelper &Builder, unsigned Qualifier);
Operand *storeFrontFacing(CodeGenHelper &Builder, Operand *FrontFacing);

//===--- What several of the builder's files need ----------------------------===//

/// The pixel as two integers. Raw coordinates are in sixteenths of a pixel.
Operand *getIntegerFragCoord(CodeGenHelper &Builder, Operand *Coordinate, Operand *Offset,
                             bool InSixteenths);
Symbol *declareViewIdOVR(CodeGenHelper &Builder, SymbolManager &Symbols);

Operand *createRGetInfoOperand(CodeGenHelper &Builder, llvm::Instruction *Before = nullptr);
Symbol *createBuiltInSymbol(SymbolManager &Symbols, llvm::StringRef Name, const SymbolType &Ty);

} // namespace zcc

#endif
