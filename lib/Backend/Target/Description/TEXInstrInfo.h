//===- TEXInstrInfo.h - Questions about texture instructions --------------===//
//
// Their last operands, counted from the end:
//
//   texture ID, sampler ID, [offset], attributes, texture base, sampler base, type,
//   [a1 word], [predicate], modifiers
//
// Bases and type are there when the opcode uses a resource descriptor. The two initial textures,
// ITEX and ITEXMUL, have places of their own.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_TEXINSTRINFO_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_TEXINSTRINFO_H

#include "Backend/Target/Description/OpcodeFlags.h"

namespace zgpu {

struct TEXInstrInfo {
  using MachineInstr = llvm::MachineInstr;
  using MachineOperand = llvm::MachineOperand;

  static bool isTexture(const MachineInstr &MI) { return isClass(MI, llvm::ZGPU::ZIC_TEX); }

#define IS_FLAGGED(Name, Flag)                                                                     \
  static bool Name(const MachineInstr &MI) {                                                       \
    return isTexture(MI) && hasFlag(MI, llvm::ZGPU::Flag);                                         \
  }
  IS_FLAGGED(usesDerivatives, TEX_Derivatives)
  IS_FLAGGED(isDerivOrInfoInst, TEX_Query)
  IS_FLAGGED(isA1Form, TEX_A1Form)
  IS_FLAGGED(isPredicated, TEX_Predicated)
  IS_FLAGGED(supportPredication, TEX_HasPredicatedForm)
#undef IS_FLAGGED

#define HAS_ISA(Name, ...)                                                                         \
  static bool Name(const MachineInstr &MI) {                                                       \
    return isTexture(MI) && hasISAOpcode(MI, __VA_ARGS__);                                         \
  }
  HAS_ISA(isSampleInst, 0, 1, 2, 3, 4, 5, 6, 16, 17, 18, 19, 20, 21, 22, 23)
  HAS_ISA(isBasicSample, 0, 1, 3, 5, 16, 17, 18, 19)
  HAS_ISA(isGather4, 16, 17, 18, 19)
  HAS_ISA(isISAMInst, 0, 1, 2)
  HAS_ISA(isSAM, 3)
  HAS_ISA(isSAMB, 4)
  HAS_ISA(isSAML, 5)
#undef HAS_ISA

  static bool isSampleWithByteDst(const MachineInstr &MI);
  /// An initial texture counts when its descriptor is bindless.
  static bool isSAMGP(const MachineInstr &MI);
  static bool isSAMGPOrGQ(const MachineInstr &MI);
  static bool isISAMA1(unsigned Opcode);
  static bool isISAMOorISAMA1(unsigned Opcode);
  /// Does it need the neighbouring pixels? IsFine, when given, is set for the gradients that are
  /// exact for each pixel.
  static bool isDerivativeInst(const MachineInstr &MI, bool *IsFine = nullptr);

  /// The number of the first machine operand of an ISAMO's offset.
  static int getISamImmOffsetOpIdx(unsigned Opcode);
  static const MachineOperand &getTexBaseIDOperand(const MachineInstr &MI);
  static const MachineOperand &getSamBaseIDOperand(const MachineInstr &MI);
  /// Null for forms without a predicate.
  static const MachineOperand *getPredicateOperand(const MachineInstr &MI);

  // The type field: bits 0 to 2, 3 to 5, 6 and 7 of an immediate.
  static unsigned getTexTypeField(const MachineInstr &MI);
  static bool isTypeFieldLow2Set(const MachineInstr &MI) { return getTexTypeField(MI) & 3; }
  static unsigned getTypeFieldMid(const MachineInstr &MI);
  static unsigned getTypeFieldHigh(const MachineInstr &MI);
  static void setTypeFieldBits(MachineInstr &MI, unsigned High, unsigned Mid);
  static void setTexTypeField(MachineInstr &MI, unsigned Value);

  static unsigned getSamplerDstType(const MachineInstr &MI);
  /// 0 for instructions without.
  static uint64_t getSamplerAttrs(const MachineInstr &MI);
  /// Do these attributes clamp?
  static bool isCLP(uint64_t Attributes) { return Attributes >> 13 & 1; }
};

} // namespace zgpu

#endif
