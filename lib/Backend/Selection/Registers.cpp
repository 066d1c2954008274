//===- Registers.cpp - Groups, copies, conversions ------------------------===//
//
// Small services on registers that every handler uses:
//
//   groups        a value of several components lives in consecutive registers;
//                 hints tell the allocator which ones belong together
//   copies        out of constant and uniform registers, which few instructions read
//   conversions   between the classes of full, half and byte registers
//   modifiers     uniformity, and which integers fit into an instruction
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Registers.h"
#include "Analysis/UniformityAnalysis.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

// While this is off, getUniformity answers Varying for every value, so ordinary instructions carry
// no uniformity. askUniformity doesn't look at the option, and setUniformityFlags reaches it
// through Force.
static cl::opt<bool> EnableUniformityTransfer("enable-uniformity-transfer", cl::Hidden,
                                              cl::init(false),
                                              cl::desc("Transfer uniformity from BC to MIR"));

//===----------------------------------------------------------------------===//
// Groups
//===----------------------------------------------------------------------===//

/// Null registers that take what nobody reads, one for each component.
static constexpr unsigned NumNullRegs = 4;

unsigned ZGPUFastISel::getHintType(Register Reg) const {
  return ZGPURI::getRegAllocationHint(*MF, Reg).first;
}

uint32_t ZGPUFastISel::getHintWord(Register Reg) const {
  return ZGPURI::getRegAllocationHint(*MF, Reg).second;
}

// Replaces whatever hint the register had. Code that must respect an earlier hint asks
// isAlreadyHinted first, as setVectorRegHints does.
void ZGPUFastISel::setRegAllocationHint(Register Reg, unsigned Type, uint32_t Word) {
  ZGPURI::setRegAllocationHint(*MF, Reg, Type, Word, /*Force=*/true);
}

// This is a range check, so it depends on the order of the hint kinds: one inserted between
// RegConst and RegIpMustVec counts as hinted too.
bool isAlreadyHinted(const ZGPUFastISel &S, Register Reg) {
  unsigned Type = S.getHintType(Reg);
  return Type >= ZGPURI::RegConst && Type <= ZGPURI::RegIpMustVec;
}

// Callers reach the other components as First + I, which works because virtual registers are
// numbered in the order of their creation. Nothing else may create a register inside the loop. A
// single register gets no hint, nor do more than four, and a Count of 0 yields register 0.
Register ZGPUFastISel::createResultRegs(const RegClass *RC, unsigned Count, unsigned HintType) {
  Register First;
  for (unsigned I = 0; I != Count; ++I) {
    Register Reg = MRI.createVirtualRegister(RC);
    if (I == 0)
      First = Reg;
    if (Count >= 2 && Count <= 4)
      setRegAllocationHint(Reg, HintType, ZGPURI::VecRegHint::get(I, Count));
  }
  return First;
}

void ZGPUFastISel::setVectorRegHints(Register Reg, unsigned Type, unsigned Count, unsigned Kind) {
  // Only the first register is asked. If it is free, the hints of all Count registers are
  // overwritten, even if a later one belonged to another group.
  if (Count == 0 || isAlreadyHinted(*this, Reg))
    return;
  for (unsigned I = 0; I != Count; ++I)
    setRegAllocationHint(Reg + I, Type, ZGPURI::VecRegHint::get(I, Count, Kind));
}

void ZGPUFastISel::clearRegAllocationHintRange(Register Reg, unsigned Count) {
  for (unsigned I = 0; I != Count; ++I)
    setRegAllocationHint(Reg + I, ZGPURI::RegNone, 0);
}

// The kept components must be consecutive, so they span from the lowest to the highest bit of
// Mask, with any gap between them. For Count 4 and Mask 0b0110, Low is 1 and High is 3: the
// results are a null register, Reg+1, Reg+2 and another null register, and 3 is returned. With
// KeepLow the span starts at 0 and Reg is kept as well.
unsigned trimVectorHintsToMask(ZGPUFastISel &S, InstrBuilder &MIB, Register Reg, unsigned Count,
                               unsigned Mask, bool KeepLow) {
  assert(Count >= 1 && Count <= NumNullRegs && "no null registers for so many components");
  Mask &= (1u << Count) - 1;
  if (Mask == 0)
    Mask = (1u << Count) - 1; // nobody has said what he needs
  unsigned Low = Count == 1 || KeepLow ? 0 : countTrailingZeros(Mask);
  unsigned High = Count == 1 ? 1 : Log2_32(Mask) + 1;
  unsigned Span = High - Low;

  // setVectorRegHints leaves a hinted register alone, so a group of another size has to be
  // dissolved before the smaller one can be set up.
  if (ZGPURI::isMustVecHint(S.getHintType(Reg))) {
    unsigned GroupSize = ZGPURI::VecRegHint{S.getHintWord(Reg)}.getNumRegs();
    if (GroupSize >= 2 && GroupSize != Span)
      S.clearRegAllocationHintRange(Reg, GroupSize);
  }
  if (Span >= 2)
    S.setVectorRegHints(Reg + Low, ZGPURI::RegMustVec, Span, 0);

  // Every dropped component takes a null register of its own, so one instruction never defines the
  // same register twice.
  unsigned NextNull = ZGPU::HW_NULL0;
  for (unsigned C = 0; C != Count; ++C)
    if (C >= Low && C < High)
      MIB.addReg(Reg + C, RegState::Define);
    else
      MIB.addReg(NextNull++, RegState::Define | RegState::Dead);
  // Counted from Reg and not from Reg + Low, so it isn't the number of kept components when Low is
  // above 0.
  return High;
}

unsigned getUsedComponentMask(const Value *V) {
  if (V->use_empty())
    return 0;
  auto *Vector = dyn_cast<FixedVectorType>(V->getType());
  // Shifting a 32-bit one by 32 is undefined, so vectors of 32 elements and more get their full
  // mask directly.
  uint32_t All = Vector && Vector->getNumElements() >= 32
                     ? ~0u
                     : (1u << (Vector ? Vector->getNumElements() : 1)) - 1;
  uint32_t Used = 0;
  for (const User *U : V->users()) {
    if (!isa<Instruction>(U))
      continue;
    auto *Extract = dyn_cast<ExtractElementInst>(U);
    auto *Index = Extract ? dyn_cast<ConstantInt>(Extract->getIndexOperand()) : nullptr;
    if (!Index)
      return All;
    // An extract that nobody reads needs no component.
    if (!Extract->use_empty())
      Used |= 1u << (Index->getZExtValue() & 31);
  }
  return Used;
}

void setVectorHintsForVT(ZGPUFastISel &S, Register &Reg, EVT VT) {
  // A value of several components is copied unless Reg already lies in a fixed group with at least
  // Count - 1 registers behind it. For three components that means two more registers. Constant
  // and uniform registers are copied in any case by moveToGPR, which also changes Reg, so callers
  // must go on with the new one.
  unsigned Count = getNumRegComponents(VT);
  // A register that ends its group before the value does must move to a larger one.
  bool Force = Count >= 2;
  if (Force && ZGPURI::isMustVecHint(S.getHintType(Reg)))
    Force = ZGPURI::VecRegHint{S.getHintWord(Reg)}.VecTailDistance() < Count - 1;
  S.moveToGPR(Reg, VT, Force);
  if (Count > 1)
    S.setVectorRegHints(Reg, ZGPURI::RegMustVec, Count, 0);
}

/// A pointer into promoted data: an offset in one register.
static bool isPromotedPointer(const Value *V) {
  auto *I = dyn_cast<Instruction>(V);
  return I && I->getType()->isPointerTy() && !isa<LoadInst>(I) &&
         I->getMetadata(ModuleName::PromoteToBuffer);
}

// Register counts must come from here and not from the type alone, since a promoted pointer takes
// one register whatever its type would need.
unsigned ZGPUFastISel::getNumRegsForValue(const Value *V) {
  return isPromotedPointer(V) ? 1 : getNumRegComponents(getLegalVT(V->getType()));
}

// Gives V at least Count registers and returns how many the group has. If V has two components and
// Count is 4, four new registers are created, V is mapped to them with its own two, and 4 is
// returned. No copy from the old Reg is emitted here.
unsigned setVectorHintsForValue(ZGPUFastISel &S, Register &Reg, unsigned Count,
                                const TargetRegisterClass *RC, const Value *V, unsigned HintType) {
  unsigned Components = S.getNumRegsForValue(V);
  unsigned Size = std::max(Components, Count);
  if (Components < Count) {
    Reg = S.createResultRegs(RC, Count, HintType);
    S.UpdateValueMap(V, Reg, Components);
  }
  // A fixed group that is too small would make setVectorRegHints return early, so its hints go
  // first.
  if (ZGPURI::isMustVecHint(S.getHintType(Reg)) &&
      ZGPURI::VecRegHint{S.getHintWord(Reg)}.getNumRegs() < Size)
    S.clearRegAllocationHintRange(Reg, Size);
  S.setVectorRegHints(Reg, HintType, Size, 0);
  return Size;
}

//===----------------------------------------------------------------------===//
// Copies
//===----------------------------------------------------------------------===//

const TargetRegisterClass *ZGPUFastISel::getRegClass(Register Reg) const {
  assert(!Register::isStackSlot(Reg) && "Not a register! Check isStackSlot() first.");
  if (Reg.isVirtual())
    return MRI.getRegClass(Reg);
  assert(Reg && "Not a virtual register");
  return TRI.getPhysRegClass(Reg);
}

// Without Force, only constant and uniform registers are copied, and others stay as they are. A
// null Position means the current insertion point. Reg is replaced by the first new register.
void ZGPUFastISel::moveToGPR(Register &Reg, EVT VT, bool Force,
                             const MachineBasicBlock::iterator *Position) {
  const RegClass *RC = getRegClass(Reg);
  if (!Force && !TRI.isConstRegisterClass(RC) && !TRI.isUGPRRegisterClass(RC))
    return;

  unsigned Count = getNumRegComponents(VT);
  EVT ComponentVT = VT.isVector() ? getRegComponentVT(VT) : VT;
  // The width of one component picks the class, not that of the whole vector: four components of
  // 16 bits go to four half registers.
  const RegClass *NewRC =
      ComponentVT.getSizeInBits() <= 16 ? &ZGPU::HalfRCRegClass : &ZGPU::FullRCRegClass;
  Register New = Count < 2 ? MRI.createVirtualRegister(NewRC)
                           : createResultRegs(NewRC, Count, ZGPURI::RegMustVec);
  unsigned Opcode = TII.getMoveOpcodeForVT(getRegComponentVT(VT));
  MachineBasicBlock::iterator Where = Position ? *Position : FuncInfo.InsertPt;
  for (unsigned I = 0; I != Count; ++I)
    emitAt(*FuncInfo.MBB, Where, Opcode).addDef(New + I).addReg(Reg + I).addImm(0);
  Reg = New;
}

bool enforceEFUArgument(ZGPUFastISel &S, Register &Reg) {
  const TargetRegisterClass *RC = S.getRegClass(Reg);
  if (RC == &ZGPU::ByteRCRegClass || RC == &ZGPU::FullRCRegClass || RC == &ZGPU::HalfRCRegClass)
    return true;
  bool Full = RC == &ZGPU::FullCCRegClass;
  if (!Full && RC != &ZGPU::HalfCCRegClass)
    assert(0 && "RegClass not handled in EFU argument enforcement");
  Reg = S.emitInst_r(Full ? ZGPU::FMOVrr : ZGPU::HFMOVrr,
                     Full ? &ZGPU::FullRCRegClass : &ZGPU::HalfRCRegClass, Reg);
  // This is no failure: Reg already names the copy and can be used at once.
  return false;
}

// Both registers, where virtual, are marked with U.
void ZGPUFastISel::emitCopy(Register Dst, Register Src, bool CheckDst, bool CheckSrc,
                            Uniformity U) {
  // A COPY may later be coalesced, which would make one register serve both sides. If a checked
  // side is in a RegMustVec group, that could tie it to a place the other side can't have, so a
  // real move is emitted instead. Predicates as destination take that way too.
  bool CanCoalesce = true;
  if (Src.isVirtual()) {
    ZGPURI::setVRegUniformity(*MF, Src, U);
    CanCoalesce = !CheckSrc || getHintType(Src) != ZGPURI::RegMustVec;
  }
  if (Dst.isVirtual()) {
    CanCoalesce &= !CheckDst || getHintType(Dst) != ZGPURI::RegMustVec;
    ZGPURI::setVRegUniformity(*MF, Dst, U);
  }
  if (CanCoalesce && getRegClass(Dst) != &ZGPU::PredRCRegClass)
    emit(TargetOpcode::COPY, Dst).addReg(Src);
  else
    copyRegister(*FuncInfo.MBB, FuncInfo.InsertPt, Dst, Src);
}

// With IsPair, Reg and Reg + 1 hold the two halves and are copied only out of full constant
// registers. Without it, Reg is the low half alone and the high half becomes 0, which zero-extends
// the address.
void copyConstRegOperand(ZGPUFastISel &S, Register &Reg, bool IsPair) {
  if (IsPair && S.getRegClass(Reg) != &ZGPU::FullCCRegClass)
    return;
  Register Pair = S.createResultRegs(&ZGPU::FullRCRegClass, 2, ZGPURI::RegMustVec);
  S.emit(TargetOpcode::COPY, Pair).addReg(Reg);
  if (IsPair)
    S.emit(TargetOpcode::COPY, Pair + 1).addReg(Reg + 1);
  else
    S.emit(ZGPU::IMOVri, Pair + 1).addImm(0).addImm(0);
  Reg = Pair;
}

void ZGPUFastISel::copyRegister(MachineBasicBlock &MBB, MachineBasicBlock::iterator Position,
                                Register Dst, Register Src) {
  // The source isn't marked as killed, because later instructions may still read it.
  TII.copyPhysReg(MBB, Position, DbgLoc, Dst, Src, /*KillSrc=*/false);
}

//===----------------------------------------------------------------------===//
// Conversions between classes
//===----------------------------------------------------------------------===//

void emitConvert(ZGPUFastISel &S, EVT VT, Register &Reg, EVT SrcVT) {
  // A combination that no branch below names needs no conversion here and leaves Reg untouched,
  // such as i32 in a full register.
  const TargetRegisterClass *RC = S.getRegClass(Reg);
  bool FromFull = RC == &ZGPU::FullRCRegClass || RC == &ZGPU::FullCCRegClass;
  bool FromHalf = RC == &ZGPU::HalfRCRegClass || RC == &ZGPU::HalfCCRegClass;
  auto Convert = [&](const TargetRegisterClass *NewRC, unsigned How) {
    Reg = S.emitInst_rr(ZGPU::CVTr, NewRC, Reg, Source::imm(How));
  };

  // Half and byte registers are masked instead of converted: 0x1234 becomes 0x34.
  if (VT == MVT::i8 && !FromFull)
    Reg = S.emitInst_rr(ZGPU::HANDri, &ZGPU::ByteRCRegClass, Reg, Source::imm(255));
  else if (VT == MVT::i8)
    Convert(&ZGPU::ByteRCRegClass, IntToShort);
  else if (VT == MVT::i16 && FromFull)
    Convert(&ZGPU::HalfRCRegClass, IntToShort);
  else if (VT == MVT::f16 && FromFull)
    Convert(&ZGPU::HalfRCRegClass, FloatToHalf);
  else if (VT == MVT::i32 && (FromHalf || RC == &ZGPU::ByteRCRegClass))
    Convert(&ZGPU::FullRCRegClass, SignExtendShort);
  else if (VT == MVT::f32 && FromHalf)
    Convert(&ZGPU::FullRCRegClass, SrcVT == MVT::f16 ? HalfToFloat : ShortToFloat);
}

bool emitFPExtend(ZGPUFastISel &S, const User &I, EVT VT, EVT SrcVT, const TargetRegisterClass *,
                  Register Dst, Register Src) {
  uint64_t Mods = S.addUniformityFlags(I, S.getWriteMaskForVT(VT));
  if (VT != MVT::f32 || SrcVT != MVT::f16)
    return false;
  S.buildInstr(ZGPU::CVTr, Dst, Src, Source::imm(HalfToFloat), Mods);
  return true;
}

//===----------------------------------------------------------------------===//
// Modifiers
//===----------------------------------------------------------------------===//

Uniformity ZGPUFastISel::askUniformity(const Value &V) const {
  const UniformityLevel Level = Analysis ? Analysis->ask(V) : UniformityLevel::NotUniform;
  return Level == UniformityLevel::PerShader ? ShaderUniform
         : Level == UniformityLevel::PerWave ? WaveUniform
                                             : Varying;
}

Uniformity ZGPUFastISel::getUniformity(const Value &V) const {
  return EnableUniformityTransfer ? askUniformity(V) : Varying;
}

void ZGPUFastISel::setUniformityFlags(const Value &V, uint64_t &Mods, bool Force) const {
  Mod::Uniformity.set(Mods, Force ? askUniformity(V) : getUniformity(V));
}

uint64_t ZGPUFastISel::addUniformityFlags(const Value &V, uint64_t Mods) const {
  setUniformityFlags(V, Mods);
  return Mods;
}

uint64_t ZGPUFastISel::getUniformityOperandFlags(const Value &V) const {
  return addUniformityFlags(V, 1);
}

bool fitsImmBits(const APInt &Value, unsigned Bits, bool Signed) {
  if (!Signed)
    return Value.isIntN(Bits);
  assert(Bits && "N == 0 ???");
  return Value.isSignedIntN(Bits);
}

bool isSignedImmUser(const Instruction &I) {
  auto IsSignedOrEquality = [](unsigned Predicate) {
    return CmpInst::isSigned(CmpInst::Predicate(Predicate)) || Predicate == CmpInst::ICMP_EQ ||
           Predicate == CmpInst::ICMP_NE;
  };
  if (I.getOpcode() == Instruction::Add || I.getOpcode() == Instruction::Sub)
    return true;
  if (auto *Compare = dyn_cast<ICmpInst>(&I))
    return IsSignedOrEquality(Compare->getPredicate());

  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_imax:
  case Intrinsic::zgpu_imin:
  case Intrinsic::zgpu_isub_sat:
  case Intrinsic::zgpu_isub_shr:
  case Intrinsic::zgpu_mul16:
  case Intrinsic::zgpu_smul24:
  case Intrinsic::zgpu_iadd_sat:
  case Intrinsic::zgpu_iadd_shr:
    return true;
  case Intrinsic::zgpu_icmpx: {
    auto *Predicate = dyn_cast<ConstantInt>(I.getOperand(2));
    return Predicate && IsSignedOrEquality(Predicate->getZExtValue());
  }
  default:
    return false;
  }
}

} // namespace zgpu
