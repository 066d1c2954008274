//===- SubgroupBroadcasts.cpp - Values of other fibers --------------------===//
//
// All fibers of a wave share the uniform registers, so one fiber's value reaches the
// others through one of them:
//
//   broadcast(%x, fiber 5)   =>   FMOVSri %u, %x, 5     (writes the value of fiber 5)
//                                 FMOVrr %r, %u
//
// Chips without such moves let only the given fiber write the register, in a block
// of its own. Halves have no uniform registers on some chips and travel as words.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/BlockSplitting.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/Comparisons.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"

using namespace llvm;

namespace zgpu {

// Selects the instructions that hand values from one fiber to others: broadcasts, reads at an
// index and exchanges within a quad. The broadcasts from the first or from a given fiber share
// UniformTransfer, which decides once how the value travels and then serves one component at a
// time: getSource, a write to the uniform register, a read from it and, if the value was widened,
// a conversion back. For a given fiber, the chip decides between moves that name a lane and a
// branch around a block that only this fiber enters. The remaining handlers emit their
// instructions directly.
static const TargetRegisterClass *const Full = &ZGPU::FullRCRegClass;
static const TargetRegisterClass *const Half = &ZGPU::HalfRCRegClass;

//===----------------------------------------------------------------------===//
// The way through uniform registers
//===----------------------------------------------------------------------===//

namespace {

/// A value on its way. The steps take one component each.
class UniformTransfer {
public:
  // Src and Dst are the first of Count neighbouring registers, and each component gets a uniform
  // register of its own.
  UniformTransfer(ZGPUFastISel &S, const CallInst &Call, bool IsFloat)
      : S(S), Src(S.getRegForValue(Call.getArgOperand(0))), Dst(S.getRegForValue(&Call)),
        Count(S.getNumRegsForValue(Call.getArgOperand(0))) {
    const bool IsNarrow = Call.getType()->getScalarSizeInBits() < 32;
    const bool HasHalves = hasHalfUniformRegisters();
    // At most one of the two is true. A narrow value either travels as a half or is widened to a
    // word; for one of 32 bits both are false.
    Widens = IsNarrow && !HasHalves;
    IsHalf = IsNarrow && HasHalves;
    Move = IsHalf ? (IsFloat ? ZGPU::HFMOVrr : ZGPU::HIMOVrr)
                  : (IsFloat ? ZGPU::FMOVrr : ZGPU::IMOVrr);
    const TargetRegisterClass *RC = IsHalf ? &ZGPU::HUGPRCRegClass : &ZGPU::UGPRCRegClass;
    for (unsigned I = 0; I != Count; ++I)
      Uniform.push_back(S.MRI.createVirtualRegister(RC));
  }

  /// The component as a uniform register can take it.
  Register getSource(unsigned I, uint64_t Mods) {
    // Emits a conversion when it widens, at the current insertion point, so it has to be called in
    // the block that uses the result. The bits are extended with zeros, not converted as a number:
    // a half 1.0 travels as 0x00003C00.
    return Widens ? S.emitInst_rr(ZGPU::CVTr, Full, Register(Src + I), Source::imm(ZeroExtendShort),
                                  Mods)
                  : Register(Src + I);
  }

  /// Where a component goes that comes out of a uniform register.
  Register getTarget(unsigned I) {
    // For a widened value this is a new full register, and the result isn't written until narrow
    // has been called with it. Otherwise it is the result register itself.
    return Widens ? S.MRI.createVirtualRegister(Full) : Register(Dst + I);
  }

  // Does nothing unless the value was widened, so callers can call it after each read.
  void narrow(unsigned I, Register From, uint64_t Mods) {
    if (Widens)
      S.buildInstr(ZGPU::CVTr, Dst + I, From, Source::imm(FullToHalf), Mods);
  }

  ZGPUFastISel &S;
  // Not const, unlike Dst, because emitMovesFromFiber hands it to moveToGPR.
  Register Src;
  const Register Dst;
  const unsigned Count;
  SmallVector<Register, 4> Uniform;
  bool Widens, IsHalf;
  unsigned Move;
};

} // namespace

//===----------------------------------------------------------------------===//
// Broadcasts
//===----------------------------------------------------------------------===//

/// Of the fibers that are active, the first one's write stays.
bool ZGPUHandleSubgroupBroadcastFirst(ZGPUFastISel &S, const CallInst &Call, bool IsFloat) {
  // NotFolded marks moves that have to stay. If r = u were replaced by r = x, each fiber would get
  // its own value back.
  constexpr uint64_t Mods = Mod::ComponentX | Mod::NotFolded;
  UniformTransfer T(S, Call, IsFloat);
  for (unsigned I = 0; I != T.Count; ++I)
    S.buildInstr_r(T.Move, T.Uniform[I], T.getSource(I, Mods), Mods);
  for (unsigned I = 0; I != T.Count; ++I) {
    Register To = T.getTarget(I);
    S.buildInstr_r(T.Move, To, T.Uniform[I], Mods);
    T.narrow(I, To, Mods);
  }
  return true;
}

static void emitMovesFromFiber(UniformTransfer &T, const Value *V, const Value *LocalID,
                               bool IsFloat) {
  ZGPUFastISel &S = T.S;
  S.moveToGPR(T.Src, S.getLegalVT(V->getType())); // the lane takes bits of a constant's number
  SmallVector<Register, 4> Sources;
  // The sources are ready before the lane is chosen, so on the way through the address register no
  // conversion comes between loading it and the moves that read it.
  for (unsigned I = 0; I != T.Count; ++I)
    Sources.push_back(T.getSource(I, Mod::ComponentX));

  auto *Number = dyn_cast<ConstantInt>(LocalID);
  if (Number) {
    constexpr uint64_t MaxLanes = 128;
    // Keeps the immediate in the range 0 to 127: fiber 5 stays 5, and 130 becomes 2.
    const uint64_t Lane = Number->getZExtValue() % MaxLanes; // of one that no wave has, any value
    const unsigned Opcode = T.IsHalf ? (IsFloat ? ZGPU::HFMOVSri : ZGPU::HIMOVSri)
                                     : (IsFloat ? ZGPU::FMOVSri : ZGPU::IMOVSri);
    for (unsigned I = 0; I != T.Count; ++I)
      S.buildInstr(Opcode, T.Uniform[I], Sources[I], Source::imm(Lane), 0);
  } else {
    assert(!isHalfType(S, LocalID->getType()) && "Local ID should be i32");
    // A fiber that isn't known until run time goes through the address register, which takes a
    // half. The number is narrowed into a uniform register, so one choice holds for the whole
    // wave.
    Register Fiber = S.emitInst_rr(ZGPU::CVTr, &ZGPU::HUGPRCRegClass, S.getRegForValue(LocalID),
                                   Source::imm(FullToHalf));
    S.emit(ZGPU::HIMOVAr, ZGPU::HW_A0).addReg(Fiber).addImm(Mod::ComponentX);
    const unsigned Opcode = T.IsHalf ? (IsFloat ? ZGPU::HFMOVSra : ZGPU::HIMOVSra)
                                     : (IsFloat ? ZGPU::FMOVSra : ZGPU::IMOVSra);
    for (unsigned I = 0; I != T.Count; ++I)
      S.buildInstr(Opcode, T.Uniform[I], Sources[I], Register(ZGPU::HW_A0), 0);
  }
  // A widened component is converted straight from the uniform register into the result, which
  // saves the extra register of getTarget and narrow.
  for (unsigned I = 0; I != T.Count; ++I)
    if (T.Widens)
      S.buildInstr(ZGPU::CVTr, T.Dst + I, T.Uniform[I],
                   Source::imm(Number ? unsigned(IntToShort) : FullToHalf), 0);
    else
      S.buildInstr_r(T.Move, T.Dst + I, T.Uniform[I], 0);
}

/// A predicate: is this not the given fiber?
static Register emitIsOtherFiber(ZGPUFastISel &S, const Value *OwnID, const Value *LocalID) {
  constexpr uint64_t Mods = Mod::ComponentX | Mod::PredicateResult;
  Register Own = S.getRegForValue(OwnID),
           Result = S.MRI.createVirtualRegister(&ZGPU::PredRCRegClass);
  auto *Number = dyn_cast<ConstantInt>(LocalID);
  // The immediate form takes numbers below 1024; larger ones and those not known here are compared
  // as registers.
  if (Number && ZGPUInstrInfo::isUnder1024(Number->getZExtValue()))
    S.buildInstr_rrr(ZGPU::UCMP32ri, Result, Own, Source::imm(Number->getZExtValue()),
                     Source::imm(Comparison::NotEqual), Mods);
  else
    S.buildInstr_rrr(ZGPU::UCMP32rr, Result, Own, S.getRegForValue(LocalID),
                     Source::imm(Comparison::NotEqual), Mods);
  return Result;
}

///   block:  u = 0; is this another fiber? then go to join
///   write:  u = x
///   join:   r = u
static void emitWriteByFiber(UniformTransfer &T, const Value *OwnID, const Value *LocalID) {
  // The fiber that was asked for falls through into the write block and the rest branch past it.
  // If that fiber isn't active, nobody writes, and the result is the 0 from the first block.
  ZGPUFastISel &S = T.S;
  S.ZTM.getCompileOptions().SingleBlockShader = false;
  // Has to come before the split, so that the predicate is in the block that ends with the branch.
  const Register IsOther = emitIsOtherFiber(S, OwnID, LocalID);
  MachineBasicBlock &Block = *S.FuncInfo.MBB;
  MachineBasicBlock *Join = splitMachineBlockAt(Block, S.FuncInfo.InsertPt);
  MachineBasicBlock *Write = S.MF->CreateMachineBasicBlock(Block.getBasicBlock());
  // Write stands directly before Join in the layout. Both the first block and Write can then run
  // on into the next block without a jump.
  S.MF->insert(Join->getIterator(), Write);
  Block.addSuccessorWithoutProb(Write);
  Write->addSuccessorWithoutProb(Join);

  S.FuncInfo.InsertPt = Block.end();
  // Gives the register a value on the path that skips the write block, too.
  for (Register U : T.Uniform)
    S.buildInstr_r(ZGPU::IMOVri, U, Source::imm(0));
  S.emit(ZGPU::BRANCH).addReg(IsOther).addMBB(Join).addImm(Mod::ComponentX);

  S.FuncInfo.MBB = Write;
  S.FuncInfo.InsertPt = Write->end();
  for (unsigned I = 0; I != T.Count; ++I) {
    Register From = T.getSource(I, Mod::ComponentX);
    // The uniform register is an operand here, not a result: the zero above already defines it,
    // and in SSA form a virtual register has one definition. The move opcode and the register
    // class go along as immediates.
    S.emit(ZGPU::WRITE_REG)
        .addReg(T.Uniform[I])
        .addReg(From)
        .addImm(T.Move)
        .addImm(S.getRegClass(T.Uniform[I])->getID())
        .addImm(Mod::ComponentX);
  }

  S.FuncInfo.MBB = Join;
  // PHIs must stay at the head of a block, so the reads start after them.
  S.FuncInfo.InsertPt = Join->getFirstNonPHI();
  for (unsigned I = 0; I != T.Count; ++I) {
    Register To = T.getTarget(I);
    S.emit(ZGPU::READ_REG, To).addReg(T.Uniform[I]).addImm(T.Move).addImm(Mod::ComponentX);
    T.narrow(I, To, Mod::ComponentX);
  }
  // Selection goes on in the first block rather than in Join, and the insertion point, which still
  // lies in Join, has to be found again.
  S.FuncInfo.MBB = &Block;
  S.recomputeInsertPt();
}

/// Operands: the value, the fiber, this fiber's own number.
bool ZGPUHandleSubgroupBroadcast(ZGPUFastISel &S, const CallInst &Call, bool IsFloat) {
  const Value *LocalID = Call.getArgOperand(1);
  UniformTransfer T(S, Call, IsFloat);
  // The third operand, this fiber's own number, is needed only for the comparison on the second
  // way.
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_MOVS_WITH_LANE_ID))
    emitMovesFromFiber(T, Call.getArgOperand(0), LocalID, IsFloat);
  else
    emitWriteByFiber(T, Call.getArgOperand(2), LocalID);
  return true;
}

/// Only the fibers that are active take part. The others count as the second operand.
bool ZGPUHandleBroadcastActive(ZGPUFastISel &S, const CallInst &Call) {
  const Value *V = Call.getArgOperand(0), *Identity = Call.getArgOperand(1);
  const uint64_t Width = cast<ConstantInt>(Call.getArgOperand(2))->getZExtValue();
  const bool Is32 = V->getType()->getScalarSizeInBits() == 32;
  // An undefined identity is treated as an immediate 0. Constants that aren't integers, such as
  // floats, go through a register.
  const bool IsImmediate = isa<ConstantInt>(Identity) || isa<UndefValue>(Identity);
  const Register Dst = S.getRegForValue(&Call), Src = S.getRegForValue(V);
  const Register IdentityReg = IsImmediate ? Register() : S.getRegForValue(Identity);

  InstrBuilder MIB =
      S.emit(IsImmediate ? (Is32 ? ZGPU::PSEUDO_BRCSTACTIVE32i : ZGPU::PSEUDO_BRCSTACTIVE16i)
                         : (Is32 ? ZGPU::PSEUDO_BRCSTACTIVE32 : ZGPU::PSEUDO_BRCSTACTIVE16),
             Dst)
          .addReg(Src);
  if (IsImmediate) {
    auto *Number = dyn_cast<ConstantInt>(Identity);
    MIB.addImm(Number ? Number->getSExtValue() : 0);
  } else {
    MIB.addReg(IdentityReg);
  }
  MIB.addImm(Width).addImm(Mod::ComponentX);
  // Keeps the register of the source in use past the pseudo instruction. With an undefined
  // identity this isn't asked for.
  if (!isa<UndefValue>(Identity))
    S.emit(ZGPU::EXTENDREGUSE).addReg(Src).addImm(Mod::ComponentX);
  return true;
}

//===----------------------------------------------------------------------===//
// Reads at an index, quads
//===----------------------------------------------------------------------===//

bool ZGPUHandleSubgroupCopy(ZGPUFastISel &S, const CallInst &Call, bool IsFloat) {
  const EVT DstVT = S.getLegalVT(Call.getType());
  assert(((DstVT == MVT::f32) || (DstVT == MVT::i32)) &&
         "TODO: Support more type for ZGPUHandleSubgroupCopy.");
  const Register Dst = S.getRegForValue(&Call), Src = S.getRegForValue(Call.getArgOperand(0));
  Register Index = S.emitInst_rr(ZGPU::CVTr, Half, S.getRegForValue(Call.getArgOperand(1)),
                                 Source::imm(FullToHalf));
  // The address register takes a half, hence the conversion. It has to be loaded right before the
  // move that reads through it, since other handlers here load the same register.
  S.emit(ZGPU::HIMOVAr, ZGPU::HW_A0).addReg(Index).addImm(Mod::ComponentX);
  S.emit(IsFloat ? ZGPU::FMOVra : ZGPU::IMOVra, Dst)
      .addReg(Src)
      .addReg(ZGPU::HW_A0)
      .addImm(0)
      .addImm(Mod::RelativeRange.with(Mod::ComponentX, 1));
  return true;
}

/// The number of a fiber in its quad, in the precision of the value.
static Register getQuadIndex(ZGPUFastISel &S, const Value *Index, bool IsHalf) {
  // A constant is moved directly in the width that is needed, without a conversion. An index in a
  // register is returned as it is for full values and narrowed for halves.
  assert(!isHalfType(S, Index->getType()) && "i32 is expected.");
  if (auto *Number = dyn_cast<ConstantInt>(Index))
    return S.emitInst_r(IsHalf ? ZGPU::HIMOVri : ZGPU::IMOVri, IsHalf ? Half : Full,
                        Source::imm(Number->getZExtValue()), 0);
  Register Reg = S.getRegForValue(Index);
  return IsHalf ? S.emitInst_rr(ZGPU::CVTr, Half, Reg, Source::imm(FullToHalf)) : Reg;
}

bool ZGPUHandleSubgroupQuad(ZGPUFastISel &S, const CallInst &Call) {
  const unsigned ID = getIntrinsicID(&Call);
  assert(getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_MOVS_WITH_LANE_ID) &&
         "subgroup_broadcast supported only for Kite18");
  const Value *V = Call.getArgOperand(0), *Operand = Call.getArgOperand(1);
  const Register Dst = S.getRegForValue(&Call);
  Register Src = S.getRegForValue(V);
  S.moveToGPR(Src, S.getLegalVT(V->getType()));
  // A broadcast takes the number of a fiber, which may be known only at run time; the other calls
  // name a kind of swap, which has to be a constant.
  if (ID == Intrinsic::zgpu_subgroup_fquadbroadcast ||
      ID == Intrinsic::zgpu_subgroup_iquadbroadcast) {
    Register Index = getQuadIndex(S, Operand, Call.getType()->getScalarSizeInBits() < 32);
    S.buildInstr_rrr(ZGPU::QUADBRCST, Dst, Src, Index, Source::imm(0));
    return true;
  }
  auto *SwapTypeCI = dyn_cast<ConstantInt>(Operand);
  assert(SwapTypeCI && "Constant int expected");
  // The kinds count from 0 in the call and from 1 in the instruction, so a 0 is passed on as 1.
  S.buildInstr(ZGPU::QUADSHFL, Dst, Src, Source::imm(SwapTypeCI->getZExtValue() + 1));
  return true;
}

} // namespace zgpu
