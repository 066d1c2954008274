//===- OwnerCheck.h - Does each index stay with what it belongs to? -------===//
//
// A shader that nobody trusts reaches nothing that isn't its own. Whoever turns one of its indices
// into an address, a slot or a register limits it first. The check looks at all that an address is
// made of, and ends the compile when a number gets there that the shader may choose as it likes.
//
// These are known, and need no limit:
//
// - constants, ids, and what the driver says in its own buffer;
// - the smaller one of two numbers, when one of them is known;
// - what has few bits, and what a branch or a loop has compared with a small number.
//
// What a descriptor describes is the hardware's to limit, but not which descriptor it is. Pointers
// to physical storage come from the app.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ANALYSIS_OWNERCHECK_H
#define ZGPU_ANALYSIS_OWNERCHECK_H

namespace llvm {
class FunctionPass;
} // namespace llvm

namespace zgpu {

/// Set by `-verify-owners`.
extern bool VerifyOwners;

/// To be added behind the last limits.
llvm::FunctionPass *createOwnerCheck();

} // namespace zgpu

#endif
