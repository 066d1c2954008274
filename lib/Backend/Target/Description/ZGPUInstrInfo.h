//===- ZGPUInstrInfo.h - Every question about an instruction --------------===//
//
// LLVM's passes ask an object, ours mostly ask static functions, which read the opcode's target
// flags, the operand layout and the operands. No question changes an instruction. Asked of an
// instruction that it doesn't fit, it is a failed check, not a false answer.
//
// Questions about one class of instructions are in TEXInstrInfo, LDSTInstrInfo, FLOWInstrInfo and
// FakeInstrInfo. This header includes them all.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_ZGPUINSTRINFO_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_ZGPUINSTRINFO_H

#include "Backend/Target/Description/FLOWInstrInfo.h"
#include "Backend/Target/Description/LDSTInstrInfo.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Backend/Target/Description/OpcodeFlags.h"
#include "Backend/Target/Description/OperandSets.h"
#include "Backend/Target/Description/TEXInstrInfo.h"
#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/CodeGen/MachineInstr.h"
#include "llvm/CodeGen/TargetInstrInfo.h"

#define GET_INSTRINFO_HEADER
#include "Backend/Target/Description/ZGPUGenInstrInfo.inc"

namespace llvm {
class MCInst;
class MCInstrInfo;
class MachineRegisterInfo;
} // namespace llvm

namespace zgpu {

/// The same tables for the machine-code layer.
llvm::MCInstrInfo *createZGPUMCInstrInfo();

/// Where a memory access goes.
enum AddressKind : unsigned {
  NoAddress = 0,
  LocalAddress = 1,
  GlobalAddress = 2,
  GenericAddress = 3,
  PrivateAddress = 4,
  ConstantAddress = 5,
};

/// What a move reads and writes. A relative register is as far behind the named one as the address
/// register says.
enum class MoveForm { Register, Immediate, RelativeSource, RelativeResult };

class ZGPUInstrInfo : public llvm::ZGPUGenInstrInfo {
public:
  using MachineInstr = llvm::MachineInstr;
  using MachineOperand = llvm::MachineOperand;
  using MachineBasicBlock = llvm::MachineBasicBlock;
  using MachineFunction = llvm::MachineFunction;
  using MachineRegisterInfo = llvm::MachineRegisterInfo;
  using Iterator = MachineBasicBlock::iterator;
  using RegClass = llvm::TargetRegisterClass;
  using Register = llvm::Register;
  using InstrClass = llvm::ZGPU::ZGPUInstrClass;

  ZGPUInstrInfo();

  const ZGPURegisterInfo &getRegisterInfo() const { return RegisterInfo; }

  /// The module's shader language, which decides what may be rematerialised.
  void setShaderLangCode(unsigned Code) const { ShaderLangCode = Code; }

  //===--- Opcodes --------------------------------------------------------===//

  /// A generic opcode counts as a pseudo instruction (ZIC_FAKE), except BUNDLE.
  static InstrClass getInstrClass(unsigned Opcode) {
    if (llvm::ZGPU::isGenericOpcode(Opcode))
      return Opcode == llvm::TargetOpcode::BUNDLE ? llvm::ZGPU::ZIC_FLOW : llvm::ZGPU::ZIC_FAKE;
    return InstrClass(llvm::ZGPU::getFlagsField(getTSFlags(Opcode), 6, 4));
  }
  static InstrClass getInstrClass(const MachineInstr &MI) { return getInstrClass(MI.getOpcode()); }
  static unsigned getISAOpcode(const MachineInstr &MI) { return getISAOpcodeOfDesc(MI.getDesc()); }
  static unsigned getISAOpcodeOfDesc(const llvm::MCInstrDesc &Desc) { return Desc.TSFlags & 0x3F; }
  static unsigned getISAOpcodeByOpcode(unsigned Opcode) { return getTSFlags(Opcode) & 0x3F; }
  /// The record of OperandLayouts.def.
  static const uint16_t *getOprndLayout(unsigned Opcode);
  static const uint16_t *getOprndLayoutSpans(unsigned Opcode) { return getOprndLayout(Opcode) + 2; }
  static unsigned getNumISADstOpds(unsigned Opcode) { return getOprndLayout(Opcode)[0]; }
  static unsigned getNumISASrcOpds(unsigned Opcode) { return getOprndLayout(Opcode)[1]; }

  //===--- What LLVM's passes ask -----------------------------------------===//

  /// Null for our instructions: their operands also take constant, uniform, null and hardware
  /// registers, which LLVM's verifier would refuse.
  const RegClass *getRegClass(const llvm::MCInstrDesc &Desc, unsigned OpNum,
                              const llvm::TargetRegisterInfo *TRI,
                              const MachineFunction &MF) const override;
  bool isReallyTriviallyReMaterializable(const MachineInstr &MI,
                                         llvm::AAResults *AA) const override;
  unsigned isLoadFromStackSlot(const MachineInstr &MI, int &FrameIndex) const override;
  unsigned isStoreToStackSlot(const MachineInstr &MI, int &FrameIndex) const override;
  bool analyzeBranch(MachineBasicBlock &MBB, MachineBasicBlock *&TBB, MachineBasicBlock *&FBB,
                     llvm::SmallVectorImpl<MachineOperand> &Cond,
                     bool AllowModify = false) const override;
  unsigned removeBranch(MachineBasicBlock &MBB, int *BytesRemoved = nullptr) const override;
  unsigned insertBranch(MachineBasicBlock &MBB, MachineBasicBlock *TBB, MachineBasicBlock *FBB,
                        llvm::ArrayRef<MachineOperand> Cond, const llvm::DebugLoc &DL,
                        int *BytesAdded = nullptr) const override;
  bool reverseBranchCondition(llvm::SmallVectorImpl<MachineOperand> &Cond) const override;
  void copyPhysReg(MachineBasicBlock &MBB, Iterator I, const llvm::DebugLoc &DL,
                   llvm::MCRegister Dst, llvm::MCRegister Src, bool KillSrc) const override;
  void storeRegToStackSlot(MachineBasicBlock &MBB, Iterator I, Register Src, bool IsKill,
                           int FrameIndex, const RegClass *RC,
                           const llvm::TargetRegisterInfo *TRI) const override;
  void loadRegFromStackSlot(MachineBasicBlock &MBB, Iterator I, Register Dst, int FrameIndex,
                            const RegClass *RC, const llvm::TargetRegisterInfo *TRI) const override;
  /// LLVM replaces one by the other then, so results that belong to groups are always different.
  bool produceSameValue(const MachineInstr &A, const MachineInstr &B,
                        const llvm::MachineRegisterInfo *MRI) const override;
  /// The opcode's description with one flag more. Stock passes read flags from the instruction, so
  /// MI.setDesc(twin(...)) protects a single one; MI.setDesc(get(MI.getOpcode())) takes it back.
  const llvm::MCInstrDesc &twin(unsigned Opcode, llvm::MCID::Flag Flag) const;
  /// That of an END with code for the next stage behind it, which doesn't end its block.
  const llvm::MCInstrDesc &getInnerEnd() const;

  //===--- Hardware operands (OperandSets.h) ------------------------------===//

  static ZGPUTDOprnd getDstOprnd(const MachineInstr &MI, unsigned Index) {
    return getDstOprndByOpcode(MI.getOpcode(), Index);
  }
  static ZGPUTDOprnd getDstOprndByOpcode(unsigned Opcode, unsigned Index);
  static ZGPUTDOprnd getSrcOprnd(const MachineInstr &MI, unsigned Index);
  /// The type may be OPERAND_REG_OR_IMM.
  static ZGPUTDOprnd getSrcOprndByOpcode(unsigned Opcode, unsigned Index);
  /// The hardware operand that a machine operand belongs to.
  static ZGPUTDOprnd getTDOprndOfOperand(const MachineInstr &MI, unsigned OpNum);
  /// Its number, results first, or the number of all for a machine operand that trails behind.
  static unsigned getTDOprndIndexOfOperand(unsigned Opcode, unsigned OpNum,
                                           bool *IsFirst = nullptr);

  static void getDstOpdSet(ZGPUOpdSet &Set, const MachineInstr &MI, unsigned Index);
  static void getSrcOpdSet(ZGPUOpdSet &Set, const MachineInstr &MI, unsigned Index);
  static void getDstOprndInfo(ZGPUOprndInfo &Info, const MachineInstr &MI, unsigned Index,
                              bool WantClass, bool WantEncoding);
  static void getSrcOprndInfo(ZGPUOprndInfo &Info, const MachineInstr &MI, unsigned Index,
                              bool WantClass, bool WantEncoding);
  /// The same, one record for each component.
  using OprndInfoList = llvm::SmallVector<ZGPUOprndInfo, 4>;
  static OprndInfoList getSrcOprndInfoList(const MachineInstr &MI, unsigned Index);

  /// Null unless operand 0 is written.
  static const MachineOperand *getExplicitUseOperand(const MachineInstr &MI, unsigned Index);
  /// Also right for instructions with more results than LLVM can count.
  static unsigned getNumDefs(const MachineInstr &MI);
  static unsigned getNumExplicitOpsWithoutMods(const MachineInstr &MI) {
    return MI.getNumExplicitOperands() - hasInstrModifiers(MI);
  }
  static const RegClass *getRegClassOfReg(const MachineInstr &MI, Register Reg);
  static const RegClass *getRegClassOfRegInMF(const MachineFunction &MF, Register Reg);
  static bool isConstRegisterOperand(const MachineInstr &MI, const MachineOperand &Op);
  /// Appends the registers of all results or sources, in order.
  static void collectDstRegs(llvm::SmallVectorImpl<unsigned> &Regs, const MachineInstr &MI);
  static void collectSrcRegs(llvm::SmallVectorImpl<unsigned> &Regs, const MachineInstr &MI);

  //===--- The modifier word (ModifierWord.h) -----------------------------===//

  /// Is the last explicit operand a modifier word? Generic and pseudo instructions have none.
  static bool hasInstrModifiers(const MachineInstr &MI);
  static uint64_t getInstrModifiers(const MachineInstr &MI) {
    // Most instructions have as many operands as their opcode. LLVM counts those of all others.
    const llvm::MCInstrDesc &Desc = MI.getDesc();
    const unsigned Count = Desc.isVariadic() ? MI.getNumExplicitOperands() : Desc.getNumOperands();
    return Count && MI.getOperand(Count - 1).isImm() ? MI.getOperand(Count - 1).getImm() : 0;
  }
  static void setInstrModifiers(MachineInstr &MI, uint64_t Word);
  static unsigned getSrcModifier(const MachineInstr &MI, unsigned Source) {
    return Source < 3 ? Mod::source(Source).get(getInstrModifiers(MI)) : 0;
  }
  static void setSrcModifier(MachineInstr &MI, unsigned Source, unsigned Value);
  static bool hasModFlag11(const MachineInstr &MI) { return getInstrModifiers(MI) & Mod::Saturate; }
  static bool hasModFlag50(const MachineInstr &MI) {
    return getInstrModifiers(MI) & Mod::GlobalScope;
  }
  static bool hasModFlag20(uint32_t Word) { return Word & Mod::UnlockRegion; }
  static void setModFlag20(MachineInstr &MI);
  /// Marks MI as the target of a jump. Puts a NOP with the mark before an instruction that can't
  /// carry it.
  static void setJumpFlag(MachineInstr &MI);
  static void clearJumpFlag(MachineInstr &MI);
  /// Further executions; Increments says which sources advance. A load gets a component count.
  static void setRepeat(MachineInstr &MI, const unsigned (&Increments)[3], unsigned Count);
  static unsigned getDestRptVal(const MachineInstr &MI) {
    return isMovOrALUInstruction(MI) || isEFUInstruction(MI) || MI.getOpcode() == llvm::ZGPU::IBARY
               ? Mod::RepeatCount.get(getInstrModifiers(MI))
               : 0;
  }
  static bool getSrcRptFlag(const MachineInstr &MI, unsigned Source) {
    return Source < 3 && getInstrModifiers(MI) & Mod::Source0Increments << Source;
  }
  static unsigned getNumDstRegs(const MachineInstr &MI);
  static bool isAliasRt(const MachineInstr &MI);
  static bool hasBranchModeFlags(const MachineInstr &MI);
  /// The operand before the modifier word: types of a conversion, component count of a load.
  static unsigned getPenultimateOperandImm(const MachineInstr &MI);
  static void setPenultimateOperandImm(MachineInstr &MI, int Value);

  //===--- Which instruction is it? ---------------------------------------===//

#define IS_CLASS(Name, Class)                                                                      \
  static bool Name(const MachineInstr &MI) { return isClass(MI, llvm::ZGPU::Class); }
#define IS_FLAGGED(Name, Class, Flag)                                                              \
  static bool Name(const MachineInstr &MI) {                                                       \
    return isClass(MI, llvm::ZGPU::Class) && hasFlag(MI, llvm::ZGPU::Flag);                        \
  }
  IS_CLASS(isMovInstruction, ZIC_MOV)
  IS_CLASS(isTextureInstruction, ZIC_TEX)
  IS_CLASS(isEFUInstruction, ZIC_EFU)
  IS_CLASS(isLoadStoreInstruction, ZIC_LDST)
  IS_CLASS(isTargetLoadStore, ZIC_LDST)
  IS_CLASS(isSyncInstruction, ZIC_SYNC)
  IS_CLASS(isFakeInstruction, ZIC_FAKE)
  IS_FLAGGED(isConvertInstruction, ZIC_MOV, MOV_Conversion)
  IS_FLAGGED(isMovRelativeDst, ZIC_MOV, MOV_ResultThroughA0)
  IS_FLAGGED(isCompareInstruction, ZIC_ALU2, ALU2_Compare)
  IS_FLAGGED(isMul24, ZIC_ALU2, ALU2_Multiply24)
  IS_FLAGGED(isMADInstruction, ZIC_ALU3, ALU3_MultiplyAdd)
  IS_FLAGGED(isMMAD32Instruction, ZIC_ALU3, ALU3_Matrix)
  IS_FLAGGED(isSelectInstruction, ZIC_ALU3, ALU3_Select)
  IS_FLAGGED(isSADInstruction, ZIC_ALU3, ALU3_AbsDifference)
  IS_FLAGGED(isMemoryReadInstruction, ZIC_LDST, LDST_Reads)
  IS_FLAGGED(isAtomicInstruction, ZIC_LDST, LDST_Atomic)
  IS_FLAGGED(isImageWriteInstruction, ZIC_LDST, LDST_ImageWrite)
  IS_FLAGGED(isBufferMemoryInstruction, ZIC_LDST, LDST_Buffer)
#undef IS_CLASS
#undef IS_FLAGGED

  static bool isMovOrALUInstruction(const MachineInstr &MI) {
    return isClass(MI, llvm::ZGPU::ZIC_MOV) || isClass(MI, llvm::ZGPU::ZIC_ALU2) ||
           isClass(MI, llvm::ZGPU::ZIC_ALU3);
  }
  static bool isTexEFUOrLoadStore(const MachineInstr &MI);
  /// Generic opcodes other than INLINEASM and BUNDLE count.
  static bool isPseudoInstruction(const MachineInstr &MI);
  static bool isVectorR(const MachineInstr &MI) { return MI.getOpcode() == llvm::ZGPU::VECTORr; }
  /// These three also look at what a VECTORr does.
  static bool isALU2OrVector(const MachineInstr &MI);
  static bool isALU3OrVector(const MachineInstr &MI);
  static bool isSingleDefALU(const MachineInstr &MI);
  /// IBARY, ICONST, ITEX and ITEXMUL, which stand for values that are there at the start.
  static bool isInitialInstruction(unsigned Opcode);

  // Moves.
  static bool isMoveToAddrReg(const MachineInstr &MI);
  static bool isMoveToA1(const MachineInstr &MI) {
    return llvm::ZGPU::getFamily(MI.getOpcode()) == llvm::ZGPU::Family::IMOVA1;
  }
  static bool isHIMOVArii(const MachineInstr &MI) {
    return MI.getOpcode() == llvm::ZGPU::HIMOVArii;
  }
  static bool isMOVSra(const MachineInstr &MI);
  static bool isMOVS(const MachineInstr &MI);
  static bool isMultiCopy(const MachineInstr &MI);
  static bool isGetCycle(const MachineInstr &MI);
  static bool isGetFiberID(const MachineInstr &MI);
  static bool isVirtualGPRCopy(const MachineInstr &MI);
  /// Moves into a0 and a1, and operands reached through a0.
  static bool isRelativeAddressing(const MachineInstr &MI);
  /// Does a0 choose among the registers that begin at this operand? It can also choose an element
  /// of local memory or a fiber, and then stands behind a register that it doesn't concern.
  static bool isIndexedOperand(const MachineInstr &MI, unsigned OpNum);
  static bool hasLocalMemoryOperand(const MachineInstr &MI);

  // Two sources.
  static bool isScalarCompare(const MachineInstr &MI);
  static bool isMinMax(const MachineInstr &MI);
  static bool isIntAdd(const MachineInstr &MI);
  static bool isIntSub(const MachineInstr &MI);
  static bool isIntMul(const MachineInstr &MI);
  static bool isShiftInstruction(const MachineInstr &MI);
  static bool isALU2RelativeAddressing(const MachineInstr &MI);
  /// Can a source of this hardware opcode be reached through a0 or lie in local memory?
  static bool isALU2RelFormCandidate(unsigned ISAOpcode, unsigned Source);
  static bool isFLAT(const MachineInstr &MI) { return MI.getOpcode() == llvm::ZGPU::FLATi; }
  static bool isInterpolationInstr(const MachineInstr &MI);
  /// An AND with 255 and without source modifiers.
  static bool isByteMaskAnd(const MachineInstr &MI);

  // Three sources.
  static unsigned getMMAD32Rpt(const MachineInstr &MI);
  static bool isNonMatrixMAD(const MachineInstr &MI);
  static bool isALU3RelativeAddressing(const MachineInstr &MI);
  static bool isALU3RelFormCandidate(unsigned ISAOpcode, unsigned Source, bool LocalForm);
  static bool isALU3ShiftGroupOp(const MachineInstr &MI, bool WithoutAND);
  static bool isDP2ACCrrForm(const MachineInstr &MI);
  static bool isDP4ACCrrForm(const MachineInstr &MI);
  static bool isMAD32x16Form(const MachineInstr &MI);
  static bool isWMM(const MachineInstr &MI);
  static bool isWMMAccu(const MachineInstr &MI);
  static bool isInlineAsmOrWMMAccu(const MachineInstr &MI) {
    return MI.isInlineAsm() || isWMMAccu(MI);
  }
  /// The forms without relative or local sources that getMUL2Opcode and its like know.
  static bool isFMADBaseForm(unsigned Opcode);
  static bool isFADDBaseForm(unsigned Opcode);
  static bool isFMULBaseForm(unsigned Opcode);
  static bool isFADDMUL2Form(unsigned Opcode);
  static bool isFADDDIV2Form(unsigned Opcode);
  static bool hasMul2Variant(unsigned Opcode) {
    return isFADDBaseForm(Opcode) || isFMULBaseForm(Opcode) || isFMADBaseForm(Opcode);
  }

  // Flow, synchronisation and pseudo instructions.
  static bool isKill(const MachineInstr &MI);
  static bool isFence(const MachineInstr &MI) { return isLocalFence(MI) || isGlobalFence(MI); }
  static bool isLocalFence(const MachineInstr &MI);
  static bool isGlobalFence(const MachineInstr &MI);
  static bool isAliasInstruction(const MachineInstr &MI);
  static bool isSubgroupArithPseudo(const MachineInstr &MI);
  static bool isCombineInstruction(const MachineInstr &MI);
  static bool isExtendRegUseInstruction(const MachineInstr &MI);
  static bool isNotCombineOrExtendRegUse(const MachineInstr &MI) {
    return !isCombineInstruction(MI) && !isExtendRegUseInstruction(MI);
  }
  static bool isInsertOpcode(unsigned Opcode);
  static bool isInsert(const MachineInstr &MI) { return isInsertOpcode(MI.getOpcode()); }
  static unsigned getInsertLength(const MachineInstr &MI);
  static bool isUSHFLOpcode(unsigned Opcode);
  static bool isUSHFL(const MachineInstr &MI) { return isUSHFLOpcode(MI.getOpcode()); }

  // Blocks.
  static bool blockEndsWithPreambleMarker(const MachineBasicBlock &MBB);
  static bool blockEndsWithGetOneOrLast(const MachineBasicBlock &MBB);
  /// The same, but by the last instruction that is no NOP.
  static bool endsWithReturn(const MachineBasicBlock &MBB);

  //===--- Size and latency -----------------------------------------------===//

  /// Words of 64 bits that the encoder writes for MI.
  static unsigned getNumISAInstrs(const MachineInstr &MI);
  /// ALU3, texture (with initial textures), or the class.
  static unsigned getLatencyInstrClass(const MachineInstr &MI);
  /// Cycles from the instruction that writes Reg to the one that reads it.
  static unsigned getOperandLatency(const MachineInstr *Writer, const MachineInstr *Reader,
                                    Register Reg);

  //===--- Memory ---------------------------------------------------------===//

  static AddressKind getAddressSpace(const MachineInstr &MI);
  static bool isStoreInstruction(const MachineInstr &MI);
  static bool isGlobalMemoryRead(const MachineInstr &MI);
  static bool mayAccessLocalMemory(const MachineInstr &MI);
  static bool mayAccessPrivateMemory(const MachineInstr &MI);
  /// Textures count; fences don't.
  static bool isNonLocalMemoryAccess(const MachineInstr *MI);
  static bool isAtomicWithAddrSpace(const MachineInstr &MI, unsigned &Kind);
  /// Are LDCK4, LDCK128 and LDCK256, which name the constant registers that they write.
  static bool isLDCKWithDef(const MachineInstr &MI);
  static bool isLdibStibWithImmOffset(unsigned Opcode);

  enum Dependence : unsigned { Independent = 0, MayDepend = 1, SamePlace = 2 };
  static Dependence getLocalMemoryDependence(const MachineInstr &First, const MachineInstr &Second);
  static Dependence getPrivateMemoryDependence(const MachineInstr &First,
                                               const MachineInstr &Second);

  //===--- Resources of textures and images -------------------------------===//

  // Null when the instruction has no such operand.
  static const MachineOperand *getSamplerIDOperand(const MachineInstr &MI);
  static const MachineOperand *getTexIDOperand(const MachineInstr &MI);
  static const MachineOperand *getImgAuxOperand(const MachineInstr &MI);
  static const MachineOperand *getSAMGPExtraOperand(const MachineInstr &MI);
  static bool isISamWithImmOffset(unsigned Opcode);
  static bool isCoordSample(const MachineInstr &MI);
  static bool IsDSPPGradient(const MachineInstr *MI);
  static bool usesResourceDescriptor(const MachineInstr &MI);
  /// How many operands describe the resource: 3 for textures, 2 for loads and stores, else 0.
  static unsigned getResourceKind(const MachineInstr &MI);
  static bool hasUniformRegPrecision(const MachineInstr &MI);
  /// Of a mask of four components, -1 for none.
  static unsigned getResTypeOperandIdx(const MachineInstr &MI);
  static void setLengthOperand(MachineInstr &MI, unsigned Length);
  static bool usesA1Register(const MachineInstr &MI);

  //===--- Data types -----------------------------------------------------===//

  static llvm::StringRef getDataTypeName(unsigned Type);
  static bool isHalfDataType(unsigned Type) { return Type < 8 && Type % 2 == 0; }
  static unsigned getMovNumComponents(unsigned Opcode) {
    return llvm::ZGPU::getFlagsField(getTSFlags(Opcode), 14, 3);
  }
  static unsigned getMovSrcType(const MachineInstr &MI); ///< NoDataType for other classes
  static unsigned getMovDstType(const MachineInstr &MI);
  static unsigned getMovSrcTypeMC(const llvm::MCInst &MI);
  static unsigned getResultDataType(const MachineInstr &MI);
  static unsigned getMemNumComponents(const MachineInstr &MI);
  static unsigned getOprndNumComponents(const MachineInstr &MI, unsigned TDIndex);
  static unsigned getCvtType(unsigned Bits, bool IsSigned);
  static bool isHalfPrecisionOpcode(unsigned Opcode) { return !(getTSFlags(Opcode) >> 14 & 1); }
  static bool isHalfPrecisionSrc(const MachineInstr &MI, unsigned Source);
  static bool isHalfPrecisionDst(const MachineInstr &MI);
  static void getSrcPrecisionMix(const MachineInstr &MI, bool &HasFull, bool &HasHalf);
  static bool isIntegerMove(const MachineInstr &MI);
  static bool isCvt32To16Int(const MachineInstr &MI);
  static bool isCvtF32ToF16(const MachineInstr &MI);
  /// A conversion that only changes the width.
  static bool isPairedTypeConversion(const MachineInstr &MI);
  static bool hasS16OrByteSrcType(const MachineInstr &MI);
  /// Arithmetic on halves that are floats, or integers, and nothing else.
  static bool isHalfFloatResultOp(const MachineInstr &MI);
  static bool isHalfIntResultOp(const MachineInstr &MI);
  /// Can a conversion between these types saturate?
  static bool isValidTypePair(unsigned Source, unsigned Dst);
  /// May a source have this modifier? Row: the kind of operation; Column: the kind of source.
  static bool isUnder1024(uint64_t Value) { return Value < 1024; }

  //===--- Constants as sources -------------------------------------------===//

  /// Can MI write its result in the other precision?
  static bool isVectorizableOpcode(const MachineInstr &MI);

  //===--- Other forms of an opcode ---------------------------------------===//

  /// The opcode whose source has the form with this letter (see ZGPU::getForm), 0 when there is
  /// none.
  static unsigned getOperandFormOpcode(unsigned Opcode, unsigned Source, char Letter);
  static unsigned getALU2OperandFormOpcode(unsigned Opcode, unsigned Source, char Letter);
  static unsigned getMUL2Opcode(unsigned Opcode);
  static unsigned getDIV2Opcode(unsigned Opcode);
  static unsigned getVectorCompareOpcode(unsigned Opcode);
  static unsigned getVectorLoadOpcode(unsigned Opcode);
  static unsigned getScalarLoadOpcode(unsigned Opcode);
  /// Kind 1 orders reads, 2 writes, everything else both.
  static unsigned getFenceOpcode(bool Global, unsigned Kind);
  static unsigned getCOMBINEOpcode(unsigned Count);
  /// 0 when there is no such move.
  static unsigned getMoveOpcodeForVT(llvm::EVT VT, MoveForm Form = MoveForm::Register);
  static unsigned getMoveOpcodeForRegClass(const RegClass *RC, MoveForm Form = MoveForm::Register);
  /// What a move of several registers does with each of them.
  static unsigned getUnderlyingOpcode(const MachineInstr &MI);

  //===--- Builders -------------------------------------------------------===//
  // They insert before I and give the instruction no debug location, unless they take one.

  /// MoveOpcode 0 chooses a move by the register's class.
  MachineInstr *buildHWRegMove(MachineBasicBlock &MBB, Iterator I, Register Dst,
                               const MachineOperand &Src, unsigned MoveOpcode) const;
  /// One of A (the result) and B is HW_TREG16.
  MachineInstr *buildTREG16Move(MachineBasicBlock &MBB, Iterator I, Register A, Register B,
                                unsigned Opcode) const;
  MachineInstr *buildZeroInit(MachineBasicBlock &MBB, Iterator I, Register Dst, llvm::EVT VT) const;
  MachineInstr *buildCOMBINE(MachineBasicBlock &MBB, Iterator I,
                             llvm::ArrayRef<unsigned> Regs) const;
  /// Keeps registers alive up to I.
  void buildExtendRegUse(MachineBasicBlock &MBB, Iterator I, llvm::ArrayRef<unsigned> Regs) const;
  /// Splits a COMBINEVEC at sources that nothing defines.
  void rebuildCombineWithoutUndef(MachineInstr &MI) const;
  /// The form of MI with a predicate, not yet in a block.
  MachineInstr *buildPredicatedInstr(MachineFunction &MF, const MachineInstr &MI,
                                     const MachineOperand &Predicate, bool Sense) const;
  /// The form without. LiveRegs gains the registers that MI writes and loses those that it reads.
  MachineInstr *buildUnpredicatedInstr(MachineFunction &MF, const MachineInstr &MI,
                                       llvm::SetVector<unsigned> *LiveRegs) const;

  //===--- Registers of operands, and their other uses --------------------===//

  static bool definesPredicateRegister(const MachineInstr &MI);
  static bool allSourcesAreRegisters(const MachineInstr &MI);
  /// Can MI run once for the whole wave? Relaxed asks only about the operation, as the early
  /// preamble does.
  static bool isUniformCapable(const MachineInstr &MI, bool Relaxed);
  static bool isPreambleCandidateOp(const MachineInstr &MI);
  static bool isTriviallyDead(const MachineInstr &MI, bool IgnoreKills);
  static bool isSimpleRegCopy(const MachineInstr &MI);
  static bool isBeforeInSameBlock(const MachineInstr *A, const MachineInstr *B);
  /// Uses by COMBINEVEC and EXTENDREGUSE, or all others than COMBINEVEC.
  /// Stops at Most: a register can have thousands of readers.
  static unsigned countCombineUses(Register Reg, const MachineRegisterInfo &MRI, bool CombineOnly,
                                   unsigned Most = ~0u);
  static bool hasSingleCombineUse(Register Reg, const MachineRegisterInfo &MRI, bool CombineOnly) {
    return countCombineUses(Reg, MRI, CombineOnly, /*Most=*/2) == 1;
  }
  static bool isFreeOfExtendRegUse(Register VReg, const MachineFunction &MF);

  /// For a block that ends in GETONE, GETLAST, BALL or BANY and a JUMP. Returns true when it
  /// doesn't.
  static bool analyzeWaveBranch(MachineBasicBlock &MBB, MachineBasicBlock *&TBB,
                                MachineBasicBlock *&FBB);

private:
  ZGPURegisterInfo RegisterInfo;
  mutable unsigned ShaderLangCode = 0;
};

} // namespace zgpu

#endif
