//===- InstructionBudget.h - How large a shader may become ------------------===//
//
// A few lines can ask for millions of instructions: functions that call one another twice, macros
// that double, types that hold themselves. So what a shader costs is counted while its front end
// writes instructions, again before functions are taken in, and behind the optimiser. Nobody waits
// for minutes until the memory is full.
//
// Large shaders of games have ten thousand instructions.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_INSTRUCTIONBUDGET_H
#define ZGPU_FOUNDATION_INSTRUCTIONBUDGET_H

#include "Foundation/IRExtensions.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/Recovery.h"
#include "Foundation/VectorLength.h"
#include "llvm/ADT/Twine.h"
#include "llvm/IR/IntrinsicInst.h"

namespace zgpu {

/// Variables become values and blocks join, so most of these don't last.
inline unsigned getCost(const llvm::Instruction &I) {
  return llvm::isa<llvm::AllocaInst, llvm::LoadInst, llvm::StoreInst, llvm::GetElementPtrInst,
                   llvm::BranchInst, llvm::ReturnInst, llvm::ExtractElementInst,
                   llvm::InsertElementInst, llvm::CastInst>(I)
             ? 1
             : 4;
}

/// The cost of a million instructions that compute something. The optimiser needs some seconds.
constexpr uint64_t MostShaderCost = 4'000'000;
/// Passes follow each number of a structure from copy to copy, as long as they compute some values.
constexpr uint64_t CostOfCopiedNumber = 24;
/// Elements of arrays and structures are read and written until late, when their indices are known.
constexpr uint64_t CostOfElementAccess = 16;
/// What is left when it is done. The code generator needs some seconds for these, and for each
/// block as long as for some instructions.
constexpr uint64_t MostGeneratedInstructions = 300'000, InstructionsOfBlock = 6;
inline uint64_t getGeneratedSize(const llvm::Function &F) {
  return countInstructions(F) + InstructionsOfBlock * F.size();
}
/// What the code generator makes of accesses to memory and of quotients, on top of one instruction
/// for each. A copy or a fill becomes accesses to sixteen bytes each, with their addresses; a long
/// one becomes a loop, which costs as much as sixteen of them. A vector on the stack is read and
/// written by components, which share an address: two of them cost as much as another instruction.
/// Integers are divided by way of a reciprocal, which is then corrected.
inline uint64_t getExpandedSize(const llvm::Instruction &I) {
  constexpr uint64_t AccessBytes = 16, MostAccesses = 16, SignedDivision = 32, Division = 8;
  if (I.isIntDivRem() && !llvm::isa<llvm::Constant>(I.getOperand(1))) {
    const bool IsSigned =
        I.getOpcode() == llvm::Instruction::SDiv || I.getOpcode() == llvm::Instruction::SRem;
    return (IsSigned ? SignedDivision : Division) * getVectorLength(I.getType());
  }
  if (auto *Copy = llvm::dyn_cast<llvm::MemIntrinsic>(&I)) {
    auto *Bytes = llvm::dyn_cast<llvm::ConstantInt>(Copy->getLength());
    const uint64_t Accesses =
        Bytes ? std::min(Bytes->getZExtValue() / AccessBytes, MostAccesses) : MostAccesses;
    return Accesses * (llvm::isa<llvm::MemTransferInst>(Copy) ? 4 : 2);
  }
  const llvm::Value *Pointer = llvm::getLoadStorePointerOperand(&I);
  if (!Pointer || Pointer->getType()->getPointerAddressSpace() != AddressSpace::Private)
    return 0;
  auto *Store = llvm::dyn_cast<llvm::StoreInst>(&I);
  return getVectorLength(Store ? Store->getValueOperand()->getType() : I.getType()) / 2;
}

/// What is written out, or followed, part by part: a length of some digits is work for seconds.
/// Messages name these limits. A component is a number; a part is a number or a vector.
namespace Most {
constexpr uint32_t VariableComponents = 1 << 16; ///< of a variable in GLSL
constexpr uint32_t VaryingComponents = 1 << 13;  ///< of an input or output in GLSL
constexpr uint32_t VaryingParts = 1 << 11;       ///< of an input or output in SPIR-V
constexpr uint32_t TableComponents = 1 << 15;    ///< of all constant arrays together
constexpr uint32_t MovedParts = 1 << 14;         ///< of a value that SPIR-V loads or stores whole
constexpr uint32_t MovedWords = 1 << 23;         ///< of structures and arrays that are copied whole
constexpr uint32_t SplitCopies = 1 << 20;    ///< of single elements, where arrays are copied whole
constexpr uint32_t CopiedElements = 1 << 16; ///< between two layouts of a block
constexpr uint32_t UniformMembers = 1 << 16; ///< of all blocks, and in GLSL of structures
constexpr uint32_t BlockMembers = 1 << 14;   ///< of a block in SPIR-V
constexpr uint32_t ChosenImages = 1000, AccessesToChosenImages = 10'000;
constexpr uint32_t MatrixAccesses = 1 << 15;        ///< of lanes to elements of shared matrices
constexpr uint32_t InlinedInstructions = 8'000'000; ///< copying so many takes some seconds
constexpr uint32_t Distances = 8;                   ///< clip and cull distances of a vertex

// Types. How deep they may lie in one another says MaxTypeDepth.
constexpr uint64_t TypeBytes = 1u << 31;  ///< of a type in SPIR-V
constexpr uint32_t TypeMembers = 1 << 20; ///< those of inner structures, too
constexpr uint32_t StructureComponents = 1 << 20, StructureMembers = 1 << 16; ///< in GLSL

// GLSL text
constexpr uint32_t TreeDepth = 1000; ///< who walks through the tree calls itself for each level
constexpr uint32_t Scopes = 5000;    ///< each `else if` stands in the scope of the one before
constexpr uint32_t MacroDepth = 256; ///< arguments in one another
/// Ends texts like `#define A B B`, `#define B C C` and so on, which double with each line.
constexpr uint32_t MacroTokens = 1 << 20;
constexpr uint32_t CopiedNodes = 1 << 20; ///< of functions that take samplers and images

// What the code generator gets
constexpr uint64_t PrivateBytes = 1 << 24;    ///< of a variable
constexpr uint64_t ConstantBytes = 256 << 20; ///< of all; they are in the shader's object
constexpr uint64_t SpilledElements =
    1 << 15; ///< of long vectors, and of arrays that are read at once
} // namespace Most

[[noreturn]] inline void refuseLargeShader(const llvm::Twine &Reason) {
  jumpToRecoveryPoint(("The shader is too large: " + Reason + ".").str().c_str());
}
[[noreturn]] inline void refuseLargeShader() {
  refuseLargeShader("it has more than a million instructions");
}
[[noreturn]] inline void refuseInlinedFunctions() {
  refuseLargeShader("with the functions that take the place of their calls, it has more "
                    "instructions and branches than the limit of " +
                    llvm::Twine(MostGeneratedInstructions));
}
[[noreturn]] inline void refuseManyDistances() {
  refuseLargeShader("it has more than " + llvm::Twine(Most::Distances) +
                    " clip and cull distances");
}

} // namespace zgpu

#endif
