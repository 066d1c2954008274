//===- PromotionCandidates.cpp - Which values could move? -----------------===//
//
// A register is a candidate when a wave shares its value. Each of its readers could read a uniform
// register itself, or needs a general one.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Machine/MADSplits.h"
#include "Backend/Uniform/PromotionOptions.h"
#include "Backend/Uniform/ZGPUUGPRPromote.h"
#include "Foundation/Chips.h"

using namespace llvm;

namespace zgpu {

// Gathers the virtual registers that could become uniform and sorts their readers. A register
// needs a reader, a level above Divergent and a definition that mayBecomeUniform() accepts;
// addCandidate() then files each use as a combine, a fold target or one that needs a general
// register. CandidateOf leads from a register's index to its place in Candidates, with -1 for
// none. The predicates below are asked again after collection: loosely while it is open which
// candidates stay, and with Strict when an operand must be readable as things stand.
void ZGPUUGPRPromote::collectCandidates() {
  const unsigned NumRegs = MRI.getNumVirtRegs();
  CandidateOf.assign(NumRegs, -1);
  for (unsigned I = 0; I != NumRegs; ++I) {
    const Register Reg = Register::index2VirtReg(I);
    if (!MRI.use_nodbg_empty(Reg) && Levels->getRegLevel(Reg) > UniformityLevels::Divergent &&
        mayBecomeUniform(Reg))
      addCandidate(Reg);
  }
}

bool ZGPUUGPRPromote::mayBecomeUniform(Register Reg) const {
  const RegClass *RC = MRI.getRegClass(Reg);
  const MachineInstr *Def = MRI.getVRegDef(Reg);
  if (!isOneOf(RC, &ZGPU::PredRCRegClass, &ZGPU::FullRCRegClass, &ZGPU::HalfRCRegClass) ||
      Indexed.count(Reg) || !Def)
    return false;
  if (getTargetFeatures().getWorkarounds().has(Workaround::NoFloatToShortOnScalarALU) &&
      ZGPUInstrInfo::isConvertInstruction(*Def) &&
      ZGPUInstrInfo::getMovSrcType(*Def) == ZGPU::F32 &&
      isOneOf(ZGPUInstrInfo::getMovDstType(*Def), ZGPU::U16, ZGPU::S16))
    return false;

  // Nobody knows what becomes of the predicates of fibers that are elsewhere.
  if (RC == &ZGPU::PredRCRegClass &&
      Levels->getBlockLevel(*Def->getParent()) != UniformityLevels::PerShader)
    return false;
  // All but the first result of a load are null registers, or its level were another.
  if (ZGPUInstrInfo::isALU3OrVector(*Def))
    return canReadUGPR(*Def) || IsAggressive;
  if (ZGPUInstrInfo::isLoadStoreInstruction(*Def) &&
      !(IsSmallShader && LDSTInstrInfo::isLDIB(*Def)))
    return false;
  if (ZGPUInstrInfo::isTextureInstruction(*Def) &&
      !(IsSmallShader && TEXInstrInfo::isISAMInst(*Def)))
    return false;
  // This has the last word: without LongQueue, even the LDIB and ISAM results that passed above
  // are refused.
  return PromotionOption::LongQueue || !ZGPUInstrInfo::isTexEFUOrLoadStore(*Def);
}

void ZGPUUGPRPromote::addCandidate(Register Reg) {
  const MachineInstr &Def = *MRI.getVRegDef(Reg);
  CandidateInfo C;
  C.GPR = Reg;
  C.IsHalf = MRI.getRegClass(Reg) == &ZGPU::HalfRCRegClass;
  C.Type = getDefDataType(Def, /*AllowPHI=*/true);
  // Works by operand, not by instruction: a reader that names the register twice becomes two
  // targets, each with its own operand number. Debug readers don't count, so they can't change
  // which code is made.
  for (MachineOperand &Use : MRI.use_nodbg_operands(Reg)) {
    MachineInstr &User = *Use.getParent();
    const unsigned OpNum = User.getOperandNo(&Use);
    if (ZGPUInstrInfo::isCombineInstruction(User))
      C.Combines.push_back(&User);
    else if (User.isPHI() || User.isCopy() || isFoldable(User, OpNum, /*Strict=*/false))
      C.Targets.push_back({&User, OpNum, User.getParent() != Def.getParent()});
    else
      ++C.NonFoldableUses;
  }
  CandidateOf[Register::virtReg2Index(Reg)] = Candidates.size();
  Candidates.push_back(std::move(C));
}

//===----------------------------------------------------------------------===//
// What can read a uniform register?
//===----------------------------------------------------------------------===//

bool ZGPUUGPRPromote::canReadUGPR(const MachineInstr &MI) const {
  if (MI.isCopy())
    return true;
  switch (ZGPUInstrInfo::getInstrClass(MI)) {
  case ZGPU::ZIC_MOV:
  case ZGPU::ZIC_EFU:
    return true;
  case ZGPU::ZIC_ALU2:
    return !hasISAOpcode(MI, 57); // interpolation
  // expandMAD() splits the uniform ones later, so a multiply-add that can't be split has to stay
  // general.
  case ZGPU::ZIC_ALU3:            // neither sums of differences nor dot products
    return ZGPUInstrInfo::isMADInstruction(MI) ? canSplitMAD(MI.getOpcode())
                                               : !hasISAOpcode(MI, 14, 15, 29);
  default:
    // STOREc is accepted here, but isFoldable() leaves it to isFoldableSource(), which looks at
    // the operand's place.
    return (MI.isPHI() && IsAggressive) || LDSTInstrInfo::isSTOREc(MI);
  }
}

bool ZGPUUGPRPromote::isFoldable(const MachineInstr &MI, unsigned OpNum, bool Strict) {
  if (ZGPUInstrInfo::isConvertInstruction(MI))
    return isFoldableConversion(MI, Strict);
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_SCALAR_ALU) && canReadUGPR(MI) &&
      !LDSTInstrInfo::isSTOREc(MI)) {
    const MachineOperand &Result = MI.getOperand(0);
    if (isUniform(Result))
      return true;
    // During collection a result may not be in the list yet, so a loose question falls back on its
    // level. A strict one wants a candidate whose sources will all be uniform. With one general
    // source the instruction can't run on the scalar ALU, and isFoldableSource() decides whether
    // it may still read this operand.
    if (getCandidate(Result) ? !Strict || hasUniformSources(MI)
                             : !Strict && Result.isReg() && Result.getReg().isVirtual() &&
                                   Levels->getRegLevel(Result.getReg()) > 0)
      return true;
  }
  return isFoldableSource(MI, OpNum);
}

/// Those with a general result only read a uniform register of the same kind of numbers.
bool ZGPUUGPRPromote::isFoldableConversion(const MachineInstr &MI, bool Strict) {
  if (isUniform(MI.getOperand(0)))
    return hasUniformSources(MI);
  if (getTargetFeatureFlag(ChipFlag::ZF_CONVERTS_FROM_CONSTANTS) || !Strict ||
      getResultCandidate(MI))
    return true;
  auto GetKind = [](unsigned Type) { // f16 and f32 are one, and so on; bytes are none of them
    return Type < ZGPU::S8_16 ? Type / 2 : unsigned(ZGPU::NoDataType);
  };
  // So f32 to f16 may read a uniform register, while f32 to s32 needs a general one, unless a
  // condition above has let it through.
  return GetKind(ZGPUInstrInfo::getMovSrcType(MI)) == GetKind(ZGPUInstrInfo::getMovDstType(MI));
}

/// By its place among the sources, and by what the others are.
bool ZGPUUGPRPromote::isFoldableSource(const MachineInstr &MI, unsigned OpNum) const {
  auto GetFirst = [&](unsigned Source) { return ZGPUInstrInfo::getSrcOprnd(MI, Source).First; };
  auto IsInLocalMemory = [&](unsigned Source) {
    ZGPUOpdSet Set;
    ZGPUInstrInfo::getSrcOpdSet(Set, MI, Source);
    return Set.getKind() == ZGPUOpdSet::LocalMemory;
  };
  // Tells whether another source already uses up the one place for a constant or uniform register.
  // An immediate does so only on chips that can't combine it with a constant.
  auto TakesThePlace = [&](unsigned Source) {
    const SourceKind Kind = classifySource(MI.getOperand(GetFirst(Source)));
    return Kind == SourceKind::Constant || Kind == SourceKind::Uniform ||
           (Kind == SourceKind::Number &&
            !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CONST_WITH_IMMEDIATE));
  };

  switch (ZGPUInstrInfo::getInstrClass(MI)) {
  case ZGPU::ZIC_FLOW:
    return getClass(MI.getOperand(OpNum).getReg()) == &ZGPU::PredRCRegClass;
  case ZGPU::ZIC_MOV:
    return MI.getNumExplicitOperands() < 5;
  case ZGPU::ZIC_ALU2: {
    if (hasFlag(MI, ZGPU::ALU2_OneSource))
      return true;
    // Source is the place of this operand and !Source the other one. The operands are judged as
    // they are now: once rewriteUses() has changed the first operand of FADDrr %1, %1, the second
    // finds a uniform register beside it and is refused, so it gets a copy.
    const unsigned Source = GetFirst(0) != OpNum;
    return !IsInLocalMemory(Source) && !TakesThePlace(!Source);
  }
  case ZGPU::ZIC_ALU3:
    // The third source is free of the limit that the first two share.
    if (OpNum == GetFirst(2))
      return true;
    return !(OpNum == GetFirst(1) && IsInLocalMemory(0)) && !TakesThePlace(0) && !TakesThePlace(1);
  case ZGPU::ZIC_TEX: {
    const ZGPUTDOprnd Source = ZGPUInstrInfo::getSrcOprnd(MI, 1);
    if (getTargetFeatureFlag(ChipFlag::ZF_SAML_UGPR_NEEDS_REGISTER_GROUP) &&
        TEXInstrInfo::isSAML(MI)) {
      const Register First = MI.getOperand(GetFirst(0)).getReg();
      if (First.isVirtual() &&
          !ZGPURI::isMustVecHint(ZGPURI::getRegAllocationHint(MF, First).first))
        return false;
    }
    // Only the second source can be uniform, and it may span several operands.
    return OpNum >= Source.First && OpNum < Source.End;
  }
  case ZGPU::ZIC_LDST:
    if (ZGPUInstrInfo::isUSHFL(MI))
      return OpNum == GetFirst(1);
    return isOneOf(MI.getOpcode(), ZGPU::FSTOREc, ZGPU::FSTOREp, ZGPU::HISTOREc, ZGPU::HISTOREp,
                   ZGPU::ISTOREc, ZGPU::ISTOREp) &&
           OpNum == GetFirst(0);
  default:
    return false;
  }
}

/// Will all of them be uniform when the candidates are?
bool ZGPUUGPRPromote::hasUniformSources(const MachineInstr &MI) {
  // Results are looked at too: a physical one rules the instruction out. Blocks are accepted only
  // as operands of a PHI, and other kinds, such as symbols, count as not uniform.
  return all_of(MI.operands(), [&](const MachineOperand &Op) {
    if (Op.isImm() || Op.isFPImm())
      return true;
    if (!Op.isReg())
      return Op.isMBB() && MI.isPHI();
    if (Op.isDef())
      return Op.getReg().isVirtual();
    assert(getClass(Op.getReg()) && "could not retrieve the rc");
    return isConstant(Op) || isUniform(Op) || getCandidate(Op);
  });
}

//===----------------------------------------------------------------------===//
// Sources and types
//===----------------------------------------------------------------------===//

ZGPUUGPRPromote::SourceKind ZGPUUGPRPromote::classifySource(const MachineOperand &Op) const {
  if (Op.isImm() || Op.isFPImm())
    return SourceKind::Number;
  if (isConstant(Op))
    return SourceKind::Constant;
  if (isUniform(Op))
    return SourceKind::Uniform;
  // Predicates, and operands that name no register, end up as Other.
  return Op.isReg() && Op.getReg() &&
                 isOneOf(getClass(Op.getReg()), &ZGPU::FullRCRegClass, &ZGPU::HalfRCRegClass)
             ? SourceKind::General
             : SourceKind::Other;
}

bool ZGPUUGPRPromote::isConstantMove(const MachineInstr &MI) const {
  if (isPlainCopy(MI))
    return isConstant(MI.getOperand(1));
  return isOneOf(MI.getOpcode(), ZGPU::FMOVri, ZGPU::HFMOVri, ZGPU::HIMOVri, ZGPU::IMOVri);
}

unsigned ZGPUUGPRPromote::getDefDataType(const MachineInstr &MI, bool AllowPHI) const {
  if (!MI.getOperand(0).isReg() || !MI.getOperand(0).getReg().isVirtual())
    return ZGPU::NoDataType;
  // Looks through one PHI only. The call for each source passes false, so a PHI fed by another PHI
  // has no type, and loops of PHIs can't recurse without end. Sources are at operands 1, 3, 5,
  // with their blocks in between.
  if (MI.isPHI()) { // all of its sources must have the same
    unsigned Common = ZGPU::NoDataType;
    for (unsigned I = 1; AllowPHI && I < MI.getNumOperands(); I += 2) {
      const Register Source = MI.getOperand(I).getReg();
      const MachineInstr *Def = Source.isVirtual() ? MRI.getVRegDef(Source) : nullptr;
      const unsigned Type = Def ? getDefDataType(*Def, false) : unsigned(ZGPU::NoDataType);
      if (Type == ZGPU::NoDataType || (I > 1 && Type != Common))
        return ZGPU::NoDataType;
      Common = Type;
    }
    return Common;
  }
  if (MI.getOpcode() == ZGPU::BARYi)
    return ZGPU::F16;
  if (MI.getDesc().getNumDefs() != 1)
    return ZGPU::NoDataType;

  unsigned Type = ZGPU::NoDataType;
  switch (ZGPUInstrInfo::getInstrClass(MI)) {
  case ZGPU::ZIC_MOV:
    Type = ZGPUInstrInfo::getMovDstType(MI);
    break;
  case ZGPU::ZIC_ALU2:
    // Whatever its name says, the result is used as a data type here.
    Type = ZGPUInstrInfo::getMovNumComponents(MI.getOpcode());
    break;
  case ZGPU::ZIC_ALU3:
    Type = ZGPUInstrInfo::getMovNumComponents(MI.getOpcode());
    if (ZGPUInstrInfo::isALU3ShiftGroupOp(MI, /*WithoutAND=*/false)) {
      const RegClass *RC = getClass(MI.getOperand(0).getReg());
      if (RC == &ZGPU::ByteRCRegClass || Type < ZGPU::U16 || Type > ZGPU::S32)
        return ZGPU::NoDataType;
      // The low bit of a type tells full from half, and here the register class sets it: U16 with
      // a full result becomes U32, and S32 with a half one becomes S16.
      Type = (Type & ~1u) | (RC == &ZGPU::FullRCRegClass);
    }
    break;
  case ZGPU::ZIC_TEX:
    Type = TEXInstrInfo::getSamplerDstType(MI);
    break;
  default:
    return ZGPU::NoDataType;
  }
  if (!(ZGPUInstrInfo::getInstrModifiers(MI) & Mod::SwapPrecision))
    return Type;
  // Flipping the low bit swaps the partners, F32 for F16 or U16 for U32. Types above S32 have no
  // partner.
  return Type <= ZGPU::S32 ? Type ^ 1 : unsigned(ZGPU::NoDataType);
}

} // namespace zgpu
