//===- ManyUses.h - What LLVM's combiner would count again and again ------===//
//
// With thousands of uses in a function, four things cost it seconds. So it finds them in another
// form, to which these walks don't belong:
//
//   1. Each time when it has removed an access to a local variable, it looks at all accesses that
//      are left, to see whether the variable can go as a whole. A call that gives memory which
//      nobody else knows is the same to alias analysis:
//
//        %v = alloca %S             =>   %v = call noalias align 4 %S* @large-variable()
//
//   2. At each `freeze` it asks for the order of the block, and what it has inserted since then
//      makes it count all instructions:
//
//        %f = freeze i32 %i         =>   %f = call i32 @frozen(i32 %i)
//
//      It also asks whether the value may be undefined, and so each value that comes into a PHI,
//      and what comes into PHIs there: behind a few large switches these are millions.
//
//   3. At each element that somebody reads of a vector it looks at all reads of that vector. So
//      there is only one of each element, behind the vector itself.
//
//   4. For each shift it asks which bits of its operand somebody needs, and goes back through all
//      that these come from. Rows as `s ^= s >> 17; s ^= s >> 17;` are cut:
//
//        %s = xor i32 %r, %t        =>   %x = xor i32 %r, %t
//                                        %s = call i32 @step(i32 %x)
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_MANYUSES_H
#define ZGPU_OPTIMIZER_GENERIC_MANYUSES_H

#include "llvm/ADT/STLFunctionalExtras.h"
#include "llvm/ADT/SmallVector.h"

namespace llvm {
class Function;
class Instruction;
} // namespace llvm

namespace zgpu {

/// The functions whose calls stand for variables, for `freeze` and between the steps of a row.
using StandIns = llvm::SmallVector<llvm::Function *, 4>;

/// Ordinary functions stay as they are. Visit sees each instruction first: a walk through a large
/// function takes its time.
StandIns hideManyUses(llvm::Function &F, llvm::function_ref<void(llvm::Instruction &)> Visit);
/// Takes the calls back.
void showManyUses(StandIns &Hidden);

} // namespace zgpu

#endif
