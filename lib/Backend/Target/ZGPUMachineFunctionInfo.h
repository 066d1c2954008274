//===- ZGPUMachineFunctionInfo.h - What passes tell each other ------------===//
//
// The record of one machine function, made when a pass first asks for it:
//
//   auto *Info = MF.getInfo<ZGPUMachineFunctionInfo>();
//
// It also keeps a record for each virtual register: the allocation hint and the uniformity. LLVM's
// own hint lists stay empty, because its passes append to them. All access goes through ZGPURI.
//
// A hint has a type and a word. For a group of registers that must or may get consecutive numbers,
// the word is the register's place in the group. Besides, a register can have an alias: another
// virtual register that shares its place.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_ZGPUMACHINEFUNCTIONINFO_H
#define ZGPU_BACKEND_TARGET_ZGPUMACHINEFUNCTIONINFO_H

#include "Backend/Target/KernelRecords.h"
#include "llvm/ADT/IndexedMap.h"
#include "llvm/ADT/Optional.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/CodeGen/MIRYamlMapping.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/TargetRegisterInfo.h"
#include <map>
#include <string>
#include <vector>

namespace zgpu {

class ZGPULMSpiller;

/// Large functions have thousands, and passes ask for them all the time.
struct VRegRecord {
  uint32_t HintWord = 0;
  llvm::Register Alias;
  uint8_t HintType = 0;
  uint8_t Uniformity = 0;
};

/// The machine operands of one constraint of an INLINEASM instruction.
struct InlineAsmOperandInfo {
  unsigned FirstOperand = 0;
  unsigned NumOperands = 0;
  std::vector<std::string> Codes;
  bool DisableLatencyFill = false;
  bool PartSelect = false; ///< the text names a part of the register, as in $0.lo
};

struct ZGPUMachineFunctionInfo : llvm::MachineFunctionInfo, KernelRecords {
  llvm::MachineFunction &MF;
  unsigned EntryFrameBytes = 0; ///< of the stack objects that the function's entry creates: 0, 4, 8
  unsigned MaxWaves = 0;        ///< the most waves that may run the function at once
  unsigned NeededWaves = 0;     ///< see ExpectedWaves.h; 0 until somebody asks
  unsigned PredicateBlocks = 0; ///< that moves and spills of predicates have added
  bool HasBarrierSaves = false; ///< registers are saved around barriers
  unsigned FunctionMode = 0;
  llvm::IndexedMap<VRegRecord, llvm::VirtReg2IndexFunctor> VRegs;

  llvm::MachineBasicBlock *PreambleEnd = nullptr; ///< null without a preamble
  /// Whether the scalar pipe runs the preamble. The option only says whether it may, and goes when
  /// a later function can't have it.
  llvm::Optional<bool> HasEarlyPreamble;
  /// Blocks of the fake preamble, which keep their place.
  llvm::SmallPtrSet<llvm::MachineBasicBlock *, 4> FakePreambleMBBs;
  /// What selection knows of the operands of inline assembly, by the number of the constraint.
  std::map<const llvm::MachineInstr *, std::map<unsigned, InlineAsmOperandInfo>> InlineAsmOperands;
  ZGPULMSpiller *LMSpiller = nullptr; ///< while registers are allocated
  /// With all that the function calls, in bytes. The writer of the object finds out.
  unsigned get_stack_size() const { return StackSize; }
  void set_stack_size(unsigned Bytes) { StackSize = Bytes; }

  explicit ZGPUMachineFunctionInfo(llvm::MachineFunction &MF);

private:
  unsigned StackSize = 0xFFFFFFFF; ///< nobody knows it yet
};

/// The function's mode; makes the record when the function has none.
unsigned getZGPUFunctionMode(llvm::MachineFunction &MF);

/// Allocation hints and uniformity of virtual registers. A register that isn't virtual is a failed
/// check.
namespace ZGPURI {

enum HintType : unsigned {
  RegNone = 0,
  RegAgg = 1,       ///< aggregate group; its members stay live to the end of the function
  RegConst = 2,     ///< the word is the physical register, by its stable number
  RegMustVec = 3,   ///< group that must be consecutive
  RegOpMustVec = 4, ///< the same for outputs
  RegIpMustVec = 5, ///< the same for inputs
  RegMayVec = 6,    ///< group that is better consecutive
  RegImg = 7,
  RegScalar = 8,
  RegPartofAgg = 9,
  RegMustVecUndone = 11,
  RegPref = 12, ///< the word is a register to prefer
  RegFixed = 13,
};

inline bool isMustVecHint(unsigned Type) {
  return Type == RegAgg || Type == RegMustVec || Type == RegOpMustVec || Type == RegIpMustVec;
}
/// Hints that a register must keep, so that it can't become one with another.
inline bool isBindingHint(unsigned Type) { return Type >= RegAgg && Type <= RegIpMustVec; }

/// The word of a group's hint.
struct VecRegHint {
  uint32_t Word;
  unsigned VecTailDistance() const { return Word & 0xFF; }      ///< members behind this one
  unsigned VecHeadDistance() const { return Word >> 8 & 0xFF; } ///< members before this one
  unsigned getStartComponent() const { return Word >> 16 & 0xF; }
  unsigned getAlignment() const { return Word >> 20 & 3; } ///< as a power of two
  unsigned getNumRegs() const { return VecHeadDistance() + VecTailDistance() + 1; }
  static uint32_t get(unsigned Position, unsigned Count, unsigned StartComponent = 0,
                      unsigned Alignment = 0) {
    return (Alignment & 3) << 20 | (StartComponent & 0xF) << 16 | (Position & 0xFF) << 8 |
           ((Count - 1 - Position) & 0xFF);
  }
};

/// Made on demand. The reference dies when another register gets its record.
VRegRecord &getVRegRecord(llvm::MachineFunction &MF, llvm::Register VReg);

/// The record of a register, or null when it has none.
inline const VRegRecord *findVRegRecord(const llvm::MachineFunction &MF, llvm::Register VReg) {
  assert(VReg.isVirtual() && "Not a virtual register");
  auto *Info = MF.getInfo<ZGPUMachineFunctionInfo>();
  return Info && Info->VRegs.inBounds(VReg) ? &Info->VRegs[VReg] : nullptr;
}

/// The type and the word; 0 where there is none.
inline std::pair<unsigned, uint32_t> getRegAllocationHint(const llvm::MachineFunction &MF,
                                                          llvm::Register VReg) {
  const VRegRecord *Record = findVRegRecord(MF, VReg);
  if (!Record)
    return {0, 0};
  return {Record->HintType, Record->HintWord};
}
/// Takes the alias away. Unless Force is set, replacing one by a real hint is a failed check.
void setRegAllocationHint(llvm::MachineFunction &MF, llvm::Register VReg, unsigned Type,
                          uint32_t Word, bool Force = false);
/// Gives VReg an alias.
void addRegAllocationHint(llvm::MachineFunction &MF, llvm::Register VReg, llvm::Register Alias);
/// The alias, or none.
inline llvm::Register getRegAliasHint(const llvm::MachineFunction &MF, llvm::Register VReg) {
  const VRegRecord *Record = findVRegRecord(MF, VReg);
  return Record ? Record->Alias : llvm::Register();
}
inline bool hasRegAliasHint(const llvm::MachineFunction &MF, llvm::Register VReg) {
  return getRegAliasHint(MF, VReg).isValid();
}

/// To gets From's type, word and alias.
void copyRegAllocationHint(llvm::MachineFunction &MF, llvm::Register From, llvm::Register To);
/// Returns false when From's hint binds it, so that To can't take its place. Copies other hints
/// unless To has one of its own.
bool copyRegAllocationHintIfCompatible(llvm::MachineFunction &MF, llvm::Register From,
                                       llvm::Register To);
void clearRegAllocationHintRange(llvm::MachineFunction &MF, llvm::Register First, unsigned Count);
/// Makes Count registers from First on a group, unless First already has a hint of type 2 to 5.
void setVectorRegHints(llvm::MachineFunction &MF, llvm::Register First, unsigned Type,
                       unsigned Count, unsigned StartComponent = 0);

void setVRegUniformity(llvm::MachineFunction &MF, llvm::Register VReg, unsigned Uniformity);
unsigned getVRegUniformity(const llvm::MachineFunction &MF, llvm::Register VReg);

} // namespace ZGPURI

//===----------------------------------------------------------------------===//
// The record in .mir files
//===----------------------------------------------------------------------===//

/// A word that is a virtual register is written as such: '%5'.
struct VRegRecordYAML {
  llvm::yaml::StringValue Reg;
  unsigned Type = 0;
  std::vector<llvm::yaml::FlowStringValue> Words;
  unsigned Uniformity = 0;
};

struct ZGPUMachineFunctionInfoYAML : llvm::yaml::MachineFunctionInfo {
  unsigned EntryFrameBytes = 0;
  llvm::Optional<unsigned> MaxWaves; ///< that of the chip and module when it isn't given
  bool HasBarrierSaves = false;
  unsigned FunctionMode = 0;
  std::vector<VRegRecordYAML> Hints;

  ZGPUMachineFunctionInfoYAML() = default;
  explicit ZGPUMachineFunctionInfoYAML(const ZGPUMachineFunctionInfo &Info);
  void mappingImpl(llvm::yaml::IO &YamlIO) override;
  /// Fills the record of the function that PFS reads. Returns true after an error.
  bool read(llvm::PerFunctionMIParsingState &PFS, llvm::SMDiagnostic &Error,
            llvm::SMRange &SourceRange) const;
};

} // namespace zgpu

#endif
