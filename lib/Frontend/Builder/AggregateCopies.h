//===- AggregateCopies.h - Copies of long arrays ----------------------------===//
//
// A copy of a short array is a load and a store for each number. A long one is a loop,
// so that the passes behind the front ends don't see thousands of instructions.
//
//===----------------------------------------------------------------------===//

#pragma once

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

/// How many numbers a value consists of.
uint64_t countNumbers(llvm::Type *Ty);

/// Arrays that hold more numbers are copied in loops: they don't fit into registers anyway.
constexpr uint64_t LongestUnrolledCopy = 256;
bool isCopiedInLoop(const CodeGenHelper &Builder, llvm::Type *Ty);
/// A structure that would take thousands of loads. It never is a value as a whole.
bool isLargeStructure(llvm::Type *Ty);

/// Copies elements of so many numbers, some at a time, so that their loads don't wait for one
/// another. Returns how many are done; the few behind them are the caller's.
uint64_t copyInLoop(CodeGenHelper &Builder, uint64_t Count, uint64_t ElementSize,
                    llvm::function_ref<void(llvm::Value *)> CopyElement);

void assignArray(CodeGenHelper &Builder, llvm::Value *Destination, llvm::Value *Source,
                 bool Precise, bool Invariant, bool IsSigned = true);
void assignStruct(CodeGenHelper &Builder, llvm::Value *Destination, llvm::Value *Source,
                  bool Precise, bool Invariant);
void assignMatrix(CodeGenHelper &Builder, const LLVMOperand &Destination, Symbol *Sym,
                  const LLVMOperand &Source, bool Precise, bool Invariant);
llvm::Value *storeMatrixColumns(CodeGenHelper &Builder, llvm::Value *Destination, llvm::Type *Ty,
                                const LLVMOperand &Matrix);

} // namespace zcc
