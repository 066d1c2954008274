//===- ZGPULMSpiller.h - Spilling into local memory -----------------------===//
//
// The local memory of a compute shader is faster than private memory. So the
// allocator spills to numbered objects, with two pseudo instructions:
//
//   SPILLBUFSTORE32 3, $r5_a     $r7_a = SPILLBUFLOAD32 3
//
// Behind it a pass puts the objects into local memory where they fit, and into stack
// objects elsewhere. Uniform and predicate registers always get stack objects, and so
// does everything in other kinds of shaders.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_REGISTERS_ZGPULMSPILLER_H
#define ZGPU_BACKEND_REGISTERS_ZGPULMSPILLER_H

#include "llvm/CodeGen/MachineBasicBlock.h"
#include "llvm/CodeGen/MachineFunction.h"

namespace zgpu {

class ZGPUTargetMachine;

/// The spill objects of one function. It belongs to the function's memory, so it has nothing to
/// free.
class ZGPULMSpiller {
public:
  using RegClass = llvm::TargetRegisterClass;

  /// The spiller of MF, null when it has none and Create isn't set.
  static ZGPULMSpiller *get(llvm::MachineFunction &MF, bool Create);
  /// Forgets the spiller of MF.
  static void remove(llvm::MachineFunction &MF);

  bool isEnabled() const { return IsEnabled; }
  /// Are values of RC spilled to objects, not to the stack?
  bool usesSpillObjects(const RegClass *RC) const;
  /// A place for a value of RC: the number of an object, or a frame index.
  int createSpillObject(const RegClass *RC);
  void emitSpillStore(llvm::MachineBasicBlock &MBB, llvm::MachineBasicBlock::iterator Before,
                      llvm::Register Reg, int Index, const RegClass *RC) const;
  void emitSpillLoad(llvm::MachineBasicBlock &MBB, llvm::MachineBasicBlock::iterator Before,
                     llvm::Register Reg, int Index, const RegClass *RC) const;
  /// Gives back the last Count objects of RC's precision.
  void releaseSpillObjects(const RegClass *RC, unsigned Count);
  bool hasSpillObjects() const { return IsEnabled && (NumFullSpillObjects || NumHalfSpillObjects); }

  // Full and half objects are numbered separately. Where both are counted, the full ones come
  // first.
  unsigned NumFullSpillObjects = 0, NumHalfSpillObjects = 0;

private:
  explicit ZGPULMSpiller(llvm::MachineFunction &MF);

  llvm::MachineFunction &MF;
  bool IsEnabled;
};

} // namespace zgpu

#endif
