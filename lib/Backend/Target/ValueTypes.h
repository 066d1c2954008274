//===- ValueTypes.h - Values in registers of 32 bits ----------------------===//

#ifndef ZGPU_BACKEND_TARGET_VALUETYPES_H
#define ZGPU_BACKEND_TARGET_VALUETYPES_H

#include "llvm/CodeGen/ValueTypes.h"

namespace llvm {
class TargetRegisterClass;
class Value;
} // namespace llvm

namespace zgpu {

/// Bytes per component of a load's or store's memory type.
unsigned getMemTypeSizeInBytes(unsigned Code);
/// Registers of 32 bits that a value needs.
unsigned getNumRegComponents(llvm::EVT VT);
/// The type of one of them.
llvm::EVT getRegComponentVT(llvm::EVT VT);
/// What an array, a vector or the memory behind a pointer consists of.
llvm::MVT getElementValueType(const llvm::Value &V);
bool isGPROrByteRegClass(const llvm::TargetRegisterClass &RC);

} // namespace zgpu

#endif
