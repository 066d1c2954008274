//===- ZGPUMachineEncoder.h - Machine instructions into instruction words -===//
//
// One encoder writes the code of a module, function after function:
//
//   ZGPUMachineEncoder Encoder(TM, {Kind, Mode, HasMetaInfo});
//   for (MachineFunction &MF : ...) Encoder.buildLabelMap(MF);
//   for (MachineFunction &MF : ...) Encoder.encodeFunction(MF);
//
// The bits are those of InstructionWord.h. What no word can say is a failed check:
// the passes before must not let it come so far.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_ENCODING_ZGPUMACHINEENCODER_H
#define ZGPU_BACKEND_ENCODING_ZGPUMACHINEENCODER_H

#include "Backend/Encoding/CodeFacts.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/StageRecords.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/Support/GenericDomTree.h"
#include <set>

namespace zgpu {

/// What the object's header says about the module.
struct EncodedShader {
  uint32_t Kind; ///< ObjectShaderType
  uint32_t Mode; ///< KernelMode for a module of kernels
  bool HasMetaInfo;
};

class ZGPUMachineEncoder {
public:
  ZGPUMachineEncoder(const ZGPUTargetMachine &TM, const EncodedShader &Shader)
      : TM(TM), Shader(Shader) {}

  /// Numbers the blocks of a function by the words before them, so that branches and calls find
  /// them. All functions come first, in the order in which they are encoded.
  void buildLabelMap(const llvm::MachineFunction &MF);
  void encodeFunction(llvm::MachineFunction &MF);

  /// By name, the word at which each function begins.
  const std::map<std::string, uint32_t> &getLabels() const { return Labels; }
  /// How many words the functions will have.
  uint32_t getNumLabelledWords() const { return NumLabelledWords; }

  /// Counts a register of a general or uniform class; others cost nothing.
  void countRegister(uint32_t Number, const llvm::TargetRegisterClass *RC);

  std::vector<uint64_t> Words;
  CodeFacts Facts;

  // Set these before the first function is encoded.
  uint32_t FrameRegister = 0; ///< hardware number of the register that HW_SP stands for
  bool RecordsPositions = false;
  std::map<const llvm::Function *, SubstateRecord *> Substates;

private:
  using MachineInstr = llvm::MachineInstr;
  using RegClass = llvm::TargetRegisterClass;
  using PostDominators = llvm::PostDomTreeBase<llvm::MachineBasicBlock>;

  /// The encoder of a source field has different limits for each.
  enum Usage { InMove, InALU2, InALU3, InEFU, InTexture };

  //===--- Functions and their blocks -------------------------------------===//

  void encodeBlock(llvm::MachineBasicBlock &MBB);
  /// Returns false when the instruction needs no word. Inline assembly adds all but its last word.
  bool encodeInstruction(MachineInstr &MI, uint64_t &Word);
  void encodeWaveSizePseudo(MachineInstr &MI);
  void checkAliases(const llvm::MachineFunction &MF) const;
  void finishSubstate(const llvm::MachineFunction &MF, SubstateRecord &Record) const;
  void recordPosition(const MachineInstr &MI);
  uint32_t getSourcePath(const llvm::DILocation &Location);
  bool isOutside() const { return !InPreamble && !InSpecialBlock; }
  uint32_t getWordIndex() const { return Words.size(); }

  //===--- Operands (EncodeOperands.cpp) ----------------------------------===//

  uint32_t encodeSrcOperand(const MachineInstr &MI, const ZGPUOprndInfo &Info,
                            unsigned RepeatOffset, Usage U);
  static bool hasShortImmediates(const MachineInstr &MI);
  uint32_t encodeImmediate(const MachineInstr &MI, int64_t Value, Usage U) const;
  uint32_t encodeFloat(const MachineInstr &MI, float Value, bool IsHalf, Usage U) const;
  uint32_t encodeRegister(const MachineInstr &MI, const ZGPUOprndInfo &Info, unsigned RepeatOffset);
  uint32_t encodeDstOperand(const MachineInstr &MI, const ZGPUOprndInfo &Info);
  uint32_t encodeMaskedRegister(const MachineInstr &MI, llvm::Register Reg, unsigned Mask);
  /// A register of a load or store, which has at least Count of them.
  uint32_t encodeMemoryRegister(const MachineInstr &MI, const ZGPUOprndInfo &Info,
                                unsigned Count = 1);
  /// The register that an address begins with.
  uint32_t encodeBase(const MachineInstr &MI, const ZGPUOprndInfo &Info);
  uint32_t getHWNumber(llvm::Register Reg) const;
  void countFullRegister(uint32_t Number, const RegClass *RC);
  void countHalfRegister(uint32_t Number, const RegClass *RC);
  void countRelativeRange(const MachineInstr &MI, const ZGPUOprndInfo &Info);
  static bool isFull(const MachineInstr &MI, const ZGPUOprndInfo &Info);
  /// A register of either precision as one number.
  static unsigned getExclusionKey(uint32_t Number, bool IsHalf) { return Number * 2 + IsHalf; }

  //===--- One function a class of instructions ---------------------------===//

  uint64_t encodeFlow(const MachineInstr &MI);
  int32_t getTargetOffset(const MachineInstr &MI) const;
  void countBranch(const MachineInstr &MI, uint64_t Word);

  uint64_t encodeMove(const MachineInstr &MI);
  uint64_t encodeRegisterLists(const MachineInstr &MI);
  uint64_t encodeALU2(const MachineInstr &MI);
  uint64_t encodeALU3(const MachineInstr &MI);
  uint64_t encodeEFU(const MachineInstr &MI);
  void countALU(bool IsFull, unsigned Work, bool IsMove);

  uint64_t encodeTexInstr(const MachineInstr &MI);
  uint64_t encodeBindlessImage(const MachineInstr &MI);
  uint64_t encodeBindlessSource(const MachineInstr &MI, unsigned Type);
  uint64_t encodeTextureIDs(const MachineInstr &MI);
  void encodeTexAttributes(const MachineInstr &MI, uint64_t &Word) const;
  uint64_t encodeShuffleControl(const MachineInstr &MI) const;
  bool applyTexSrc1Mode(const MachineInstr &MI, uint64_t &Word) const;

  uint64_t encodeLdStInstr(const MachineInstr &MI);
  uint64_t encodePlainAccess(const MachineInstr &MI);
  uint64_t encodeIndexedAccess(const MachineInstr &MI);
  uint64_t encodeAddressAtomic(const MachineInstr &MI, unsigned Kind);
  uint64_t encodeConstantStore(const MachineInstr &MI);
  uint64_t encodeConstantPlace(const MachineInstr &MI);
  uint64_t encodeUnitAccess(const MachineInstr &MI);
  uint64_t encodeResource(const MachineInstr &MI);
  uint64_t encodeResourceResult(const MachineInstr &MI);
  uint64_t encodeDescriptor(const MachineInstr &MI, const ZGPUOprndInfo &ID);
  /// An address as the source of a load, or in place of a store's destination.
  uint64_t encodeAddress(const MachineInstr &MI, const ZGPUOprndInfo &Info, bool IsDst);
  /// A count, a size or a lane: a register or a number.
  uint64_t encodeCount(const MachineInstr &MI, const ZGPUOprndInfo &Info);
  void markResourceAccess(const MachineInstr &MI);

  uint64_t encodeSyncInstr(const MachineInstr &MI);
  uint64_t encodeAlias(const MachineInstr &MI);
  void checkRejoin(const MachineInstr &MI);
  bool encodePseudoInstr(const MachineInstr &MI, uint64_t &Word);
  bool expandInlineAsm(const MachineInstr &MI, uint64_t &Word);

  const ZGPUTargetMachine &TM;
  EncodedShader Shader;
  std::map<std::string, uint32_t> Labels;
  llvm::DenseMap<const llvm::MachineBasicBlock *, uint32_t> BlockStarts; ///< likewise
  uint32_t NumLabelledWords = 0;

  // The function and the block at hand
  bool InPreamble = false;
  bool InSpecialBlock = false;
  bool HasEarlyPreamble = false; ///< of the function
  bool HasBaryEI = false;        ///< an instruction has ended the interpolation
  llvm::DebugLoc LastPosition;
  std::map<uint32_t, uint32_t> ProfileRegions;
  std::unique_ptr<PostDominators> PostDomTree;
  /// Registers that an alias replaces. The next instructions name them without using them.
  std::set<unsigned> ExcludedRegisters;
};

// What the hardware's instruction reads and writes, with classes and hardware numbers.

ZGPUOprndInfo getSource(const llvm::MachineInstr &MI, unsigned Index);
ZGPUOprndInfo getResult(const llvm::MachineInstr &MI, unsigned Index = 0);
inline bool isRegister(const ZGPUOprndInfo &Info) { return Info.kind == ZGPUOprndInfo::Register; }
/// A constant register, not reached through a0?
bool isDirectConst(const ZGPUOprndInfo &Info);

/// Ends the compile: the instruction has no word.
[[noreturn]] void reportEncodeFatalError(const char *Message, const char *File, unsigned Line);
#define ENCODE_FATAL_ERROR(Message) reportEncodeFatalError(Message, __FILE__, __LINE__)

} // namespace zgpu

#endif
