//===- LDSTInstrInfo.h - Questions about loads and stores -----------------===//
//
// Loads, stores, atomics, constant loads, image accesses, block transfers, resource queries and the
// ray-tracing units. "Generic" memory is private, local or global, as the address says.
//
// The last operands of accesses to a resource, counted from the end:
//
//   ID, [offset], mode, component count, base ID, resource type, [predicate], modifiers
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_LDSTINSTRINFO_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_LDSTINSTRINFO_H

#include "Backend/Target/Description/OpcodeFlags.h"

namespace zgpu {

struct LDSTInstrInfo {
  using MachineInstr = llvm::MachineInstr;
  using MachineOperand = llvm::MachineOperand;

  static bool isLoadStore(const MachineInstr &MI) { return isClass(MI, llvm::ZGPU::ZIC_LDST); }

#define IS_FLAGGED(Name, Flag)                                                                     \
  static bool Name(const MachineInstr &MI) {                                                       \
    return isLoadStore(MI) && hasFlag(MI, llvm::ZGPU::Flag);                                       \
  }
  IS_FLAGGED(isAtomicIncDec, LDST_AtomicIncDec)
  IS_FLAGGED(isLDGB, LDST_LDGB)
  IS_FLAGGED(isNonGPRDestTransfer, LDST_NoGPRResult)
  IS_FLAGGED(has64BitAddress, LDST_Address64)
  IS_FLAGGED(isA1Form, LDST_A1Form)
  IS_FLAGGED(isScalarLoad, LDST_Scalar)
  IS_FLAGGED(isSTIBPForm, LDST_PForm)
  IS_FLAGGED(isIBOAtomicM, LDST_Multisample)
  IS_FLAGGED(isPredicated, LDST_Predicated)
  IS_FLAGGED(supportPredication, LDST_HasPredicatedForm)
#undef IS_FLAGGED

  /// Also true for texture instructions with a predicate, whose flag is the same bit.
  static bool isStore(const MachineInstr &MI) { return hasFlag(MI, llvm::ZGPU::LDST_Writes); }

#define IS_FAMILY(Name, ...)                                                                       \
  static bool Name(const MachineInstr &MI) {                                                       \
    using namespace llvm::ZGPU::Family;                                                            \
    return isFamily(MI, __VA_ARGS__);                                                              \
  }
  IS_FAMILY(isLDLV, LDLV)
  IS_FAMILY(isLDL_BLK, FLDL_BLK, HFLDL_BLK)
  IS_FAMILY(isLDIB_BLK_C, FLDIB_BLK_C, HFLDIB_BLK_C)
  IS_FAMILY(isLDIB_BLK_GPR, FLDIB_BLK_GPR, HFLDIB_BLK_GPR)
  IS_FAMILY(isLDIB_BLK_LM, FLDIB_BLK_LM, HFLDIB_BLK_LM)
  IS_FAMILY(isSTIB_BLK, FSTIB_BLK, HFSTIB_BLK)
  IS_FAMILY(isLDC, LDC, LDCA, LDCAU, LDCU, LDCK, LDCK4, LDCK128, LDCK256)
  IS_FAMILY(isLDCK, LDCK, LDCK4, LDCK128, LDCK256)
  IS_FAMILY(isLDCAUOrLDCU, LDCAU, LDCU)
  IS_FAMILY(isLDGK, LDGK4, LDGK128, LDGK256)
  IS_FAMILY(isLDIBK, FLDIBK, HFLDIBK, HILDIBK, HULDIBK, ILDIBK, ULDIBK)
  IS_FAMILY(isLDGA, FLDGA16, FLDGA32, ILDGA8, ILDGA16, ILDGA32, ULDGA8, ULDGA16, ULDGA32)
  IS_FAMILY(isSTGA, FSTGA16, FSTGA32, ISTGA8, ISTGA16, ISTGA32)
  IS_FAMILY(isL2G64B, L2G64B8, L2G64B16, L2G64B32, L2G64Bf16, L2G64Bf32)
  IS_FAMILY(isG2L64B, G2L64B8, G2L64B16, G2L64B32, G2L64Bf16, G2L64Bf32)
  IS_FAMILY(isResourceQuery, RESBASE, RESFMT, RESINFO, RESLAYOUT)
#undef IS_FAMILY

  static bool isLDIB_BLK(const MachineInstr &MI) {
    return isLDIB_BLK_C(MI) || isLDIB_BLK_GPR(MI) || isLDIB_BLK_LM(MI);
  }
  static bool isLDIB(const MachineInstr &MI) {
    return isLoadStore(MI) && hasISAOpcode(MI, 6) && !isLDL_BLK(MI);
  }
  static bool isSTIB(const MachineInstr &MI) {
    return isLoadStore(MI) && hasISAOpcode(MI, 29) && !isSTOREsc(MI);
  }
  static bool isSTGB(const MachineInstr &MI) {
    return isLoadStore(MI) && hasISAOpcode(MI, 28) && !isSTOREc(MI) && !isSTIB_BLK(MI);
  }
  static bool isPipeAccess(const MachineInstr &MI) {
    return isLoadStore(MI) && hasISAOpcode(MI, 32, 33);
  }
  static bool isRTUInstruction(const MachineInstr &MI) {
    return MI.getOpcode() == llvm::ZGPU::RAY_INTERSECTION;
  }
  static bool isTTUInstruction(const MachineInstr &MI) {
    return MI.getOpcode() == llvm::ZGPU::TREE_TRAVERSAL;
  }

  // Loads and stores by address and width.
  static bool isLOADlw(const MachineInstr &MI);
  static bool isHalfPrivateAccess(const MachineInstr &MI);
  static bool isZeroExtendByteLoad(const MachineInstr &MI);
  /// The zero-extending twin of a sign-extending load, 0 for others.
  static unsigned getZeroExtendByteLoad(unsigned Opcode);
  static bool isGlobalLoad(const MachineInstr &MI);
  static bool isGlobalStore(const MachineInstr &MI);
  static bool isSTOREXg(const MachineInstr &MI);
  static bool isSTOREc(const MachineInstr &MI);
  static bool isSTOREsc(const MachineInstr &MI);
  static bool isXLoad(const MachineInstr &MI) { return isReadWith(MI, llvm::ZGPU::LDST_XForm); }
  static bool isTHRLoad(const MachineInstr &MI) { return isReadWith(MI, llvm::ZGPU::LDST_THRForm); }
  static bool isTHRCCHELoad(const MachineInstr &MI) {
    return isReadWith(MI, llvm::ZGPU::LDST_THRCCHEForm);
  }
  static bool isTHRStore(const MachineInstr &MI);
  static bool isVectorLoadOpcode(unsigned Opcode);
  /// Atomics that return two registers, without additions, bitwise operations and the forms for
  /// images with samples.
  static bool is64BitAtomic(const MachineInstr &MI);

  // Which memory?
  static bool isPrivateOrGenericRead(const MachineInstr &MI);
  static bool isLocalOrGenericRead(const MachineInstr &MI);
  static bool isLocalOrGenericReadNotLw(const MachineInstr &MI) {
    return isLocalOrGenericRead(MI) && !isLOADlw(MI);
  }
  static bool isGenericStore(const MachineInstr &MI);
  static bool isPrivateOrGenericStore(const MachineInstr &MI);
  static bool isGlobalOrGenericAccess(const MachineInstr &MI);
  static bool isLocalOrGenericAccess(const MachineInstr &MI);
  static bool isPrivateAccess(const MachineInstr &MI);
  static bool isPlainMemoryAccess(const MachineInstr &MI);
  static bool isConstantMemoryForm(const MachineInstr &MI);
  static bool isConstantMemoryAccess(const MachineInstr &MI);

  // Resources.
  static bool isResourceStoreOrQuery(const MachineInstr &MI);
  static bool isResourceAccess(const MachineInstr &MI);
  static bool isTypedResourceStoreOrQuery(const MachineInstr &MI);
  static bool hasResTypeFour(const MachineInstr &MI, bool AllowZero);
  static bool isBufferAtomic(const MachineInstr &MI);
  /// The operand this many places before the end, 1 being the modifier word. A predicate doesn't
  /// count.
  static const MachineOperand &fromEnd(const MachineInstr &MI, unsigned Places);
  static const MachineOperand &getResTypeOperand(const MachineInstr &MI);
  static const MachineOperand &getResIDOperand(const MachineInstr &MI);
  static unsigned getResourceTypeImm(const MachineInstr &MI);
  static unsigned getResourceDim(const MachineInstr &MI);
  /// The first machine operand of the offset of an LDIBO or STIBO.
  static int getLdibStibImmOffsetOpIdx(unsigned Opcode);

  static unsigned getDataType(const MachineInstr &MI); ///< NoDataType for other classes
  static unsigned getDataTypeByOpcode(unsigned Opcode) {
    return llvm::ZGPU::getFlagsField(getTSFlags(Opcode), 23, 3);
  }
  static unsigned getNumComponents(const MachineInstr &MI);

private:
  static bool isReadWith(const MachineInstr &MI, llvm::ZGPU::TargetFlag Flag) {
    return isLoadStore(MI) && hasFlag(MI, llvm::ZGPU::LDST_Reads) && hasFlag(MI, Flag);
  }
};

} // namespace zgpu

#endif
