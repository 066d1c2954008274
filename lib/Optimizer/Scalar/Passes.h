//===- Passes.h - Arithmetic in the form that costs the GPU least ---------===//

#ifndef ZGPU_OPTIMIZER_SCALAR_PASSES_H
#define ZGPU_OPTIMIZER_SCALAR_PASSES_H

namespace llvm {
class Function;
class FunctionPass;
class ModulePass;
} // namespace llvm

namespace zgpu {

/// Divisions and upper halves of products of 64-bit integers become code of the runtime library.
llvm::ModulePass *createReplaceIDIVPass();

/// Copies of private variables that are only read go; see PrivateCopies.cpp.
llvm::FunctionPass *createPrivateCopiesPass();

/// Copies of shared arrays go when nobody writes to them; see ArrayCopies.cpp.
llvm::FunctionPass *createArrayCopyElisionPass();

/// A loop over a short array gets its number of rounds from it; see RoundsOfArrays.cpp. Not for
/// shaders that may use indices behind the end.
llvm::FunctionPass *createRoundsOfArraysPass();

/// Elements of arrays that stay in memory are in registers during loops that know their indices;
/// see CarriedElements.cpp. Belongs behind the unrolling of loops.
llvm::FunctionPass *createCarriedElementsPass();

/// Blocks of thousands of instructions that repeat themselves become loops; see LoopReroll.cpp.
/// Belongs in front of a pass that makes values of stack slots.
llvm::FunctionPass *createLoopRerollPass();

/// Sums and products begin with what is there early; see Regrouping.cpp. LeavesLoops: LLVM's licm
/// follows.
llvm::FunctionPass *createScalarVectorReassociatePass(bool LeavesLoops);

/// Components and points that are scaled alike; see SharedFactors.cpp. ScalarVectorReassociate
/// brings them into their last order.
llvm::FunctionPass *createSharedFactorsPass();

/// A vector is multiplied by one matrix after the other; see MatrixChains.cpp.
llvm::FunctionPass *createMatrixChainsPass();

/// Sums that give one of two values become selects; see ArithmeticChoices.cpp.
llvm::FunctionPass *createArithmeticChoicesPass();

/// Lengths that are only compared or squared need no root; see SquaredLengths.cpp.
llvm::FunctionPass *createSquaredLengthsPass();

/// `if (lit) sum += 1.0;` and `if (d < best) best = d;` wait less in a row; see ShortChoices.cpp.
llvm::FunctionPass *createShortChoicesPass();

/// For products of a switch and a texture; see UnIfConversion.cpp. The second pass belongs behind
/// it, and behind LLVM's loop-simplify.
llvm::FunctionPass *createUnIfConversionPass();
llvm::FunctionPass *createAdvSinkPass();

/// Divisions of small numbers, with what belongs to them; see ScalarSizeReduction.cpp.
llvm::FunctionPass *createScalarSizeReductionPass();

/// Sums of products of bytes take one instruction for four of them.
llvm::FunctionPass *createByteProductsPass();

/// Accesses of neighbouring words in a buffer become one.
llvm::FunctionPass *createResourceVectorizerPass();
/// The same within another pass.
bool vectorizeResources(llvm::Function &F);

} // namespace zgpu

#endif
