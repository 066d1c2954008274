//===- AllocationClasses.h - The classes that allocators count in ---------===//
//
// An allocator keeps its books by 13 classes and the index of a register in its
// class. Both register files, the uniform registers and the predicates are
// among them; constant and hardware registers are not.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_ALLOCATIONCLASSES_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_ALLOCATIONCLASSES_H

#include "llvm/CodeGen/TargetRegisterInfo.h"
#include <utility>

namespace zgpu {

class ZGPURegisterInfo;

/// Number of an allocation class. Records that are indexed by it have NumRCs entries.
enum RCID : unsigned {
  FullRCID,
  HalfRCID, ///< also for ByteRC, whose registers are the half ones
  DPFullRCID,
  DPHalfRCID,
  UGPRCID,
  HUGPRCID,
  PredRCID,
  ELRCID,
  HELRCID,
  FVGPRRCID,
  HVGPRRCID,
  FPGPRRCID,
  HPGPRRCID,
  NumRCs,
};

/// The register class with this number; null from NumRCs on.
const llvm::TargetRegisterClass *getAllocClass(unsigned ID);

/// Is RC one of the 13 classes, or ByteRC?
bool isAllocClass(const llvm::TargetRegisterClass *RC);

/// The number of RC. Any class that isn't an allocation class ends the compile.
unsigned getAllocClassID(const llvm::TargetRegisterClass *RC);

/// Class number and index in the class of a physical register.
std::pair<unsigned, unsigned> decomposePhysReg(llvm::MCRegister Reg, const ZGPURegisterInfo &ZRI);

} // namespace zgpu

#endif
