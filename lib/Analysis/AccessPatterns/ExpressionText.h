//===- ExpressionText.h - Values as an engineer would write them ----------===//
//
//   %3 = mul i32 %2, 4, with %2 = get.global.id(1)     =>     (Y mul 4)
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ANALYSIS_ACCESSPATTERNS_EXPRESSIONTEXT_H
#define ZGPU_ANALYSIS_ACCESSPATTERNS_EXPRESSIONTEXT_H

#include <string>

namespace llvm {
class Loop;
class PHINode;
class ScalarEvolution;
class SCEV;
class Value;
} // namespace llvm

namespace zgpu {

/// Long expressions end in dots.
std::string printValueExpr(const llvm::Value *V);
std::string printSCEVExpr(const llvm::SCEV *S, llvm::ScalarEvolution &SE);

/// Do both have the same text, and does it say everything? Values without a name don't.
bool haveSameText(const llvm::SCEV *A, const llvm::SCEV *B, llvm::ScalarEvolution &SE);

/// What counts the rounds of a loop; null when nothing does.
llvm::PHINode *getInductionVariable(const llvm::Loop &L, llvm::ScalarEvolution &SE);

} // namespace zgpu

#endif
