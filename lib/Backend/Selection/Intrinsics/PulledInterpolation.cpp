//===- PulledInterpolation.cpp - Varyings at a place of one's own ---------===//
//
// The hardware interpolates at the centre of a pixel. For another place:
//
//   1. how the barycentric coordinates change from pixel to pixel
//   2. the coordinates at the place: centre + change * offset
//   3. the varying there, from its values at the corners
//
// With perspective, i/w, j/w and 1/w change evenly, not i and j. Here stand also the
// questions for the base of a descriptor heap.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/TextureOperands.h"
#include "Backend/Selection/Registers.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"

using namespace llvm;

namespace zgpu {

// Turns the intrinsics for interpolation at a chosen place into machine instructions. Each step
// can take what the one before it gives: the setup fills nine consecutive registers, the offset
// step moves the coordinates with two multiply-adds each, and the last step applies them to three
// values loaded for the varying. Setup and offset step must agree about perspective, because it
// decides whether the third of each triple belongs to 1/w or is just zero. The handler for
// descriptor heaps stands apart and shares only the selector's helpers.
static const TargetRegisterClass *const Full = &ZGPU::FullRCRegClass;

static bool isPerspective(const Value *V) {
  auto *Flag = dyn_cast<ConstantInt>(V);
  assert(Flag && "isPerspective needs to be immediate int");
  return !Flag->isZero();
}

//===----------------------------------------------------------------------===//
// Changes from pixel to pixel
//===----------------------------------------------------------------------===//

/// Results: three changes in x, three in y, three values at the centre.
static void emitChanges(ZGPUFastISel &S, unsigned Opcode, Register Dst, Register Src,
                        unsigned Count) {
  S.setVectorRegHints(Dst, ZGPURI::RegMustVec, Count, 0);
  InstrBuilder MIB = S.emit(Opcode);
  for (unsigned I = 0; I != Count; ++I)
    MIB.addDef(Dst + I);
  for (unsigned I = 0; I != Count; ++I)
    MIB.addReg(Src + I);
  constexpr unsigned TwoCoordinates = 128, ThreeCoordinates = 64;
  // The last operand has one bit for each component: a Count of 2 gives (1 << 2) - 1 = 3, a Count
  // of 3 gives 7.
  MIB.addImm(Count == 2 ? TwoCoordinates : ThreeCoordinates).addImm((1u << Count) - 1);
}

bool ZGPUHandleSetupBaryDerivatives(ZGPUFastISel &S, const CallInst &Call) {
  const bool Perspective = isPerspective(Call.getArgOperand(3));
  Register Dst = S.getRegForValue(&Call);
  Register I = S.getRegForValue(Call.getArgOperand(1)), J = S.getRegForValue(Call.getArgOperand(2));
  // The nine results lie in a row: changes in x at Dst to Dst + 2, changes in y at Dst + 3 to Dst
  // + 5, the centre at Dst + 6 to Dst + 8.
  const Register ChangeY = Dst + 3, Centre = Dst + 6;
  if (Perspective) {
    Register W = S.getRegForValue(Call.getArgOperand(0)), Inverse = Centre + 2;
    enforceEFUArgument(S, W);
    // Both derivative instructions read i/w, j/w and 1/w as one vector. The centre's registers
    // must therefore be neighbours and be written before emitChanges uses them as sources.
    S.setVectorRegHints(Centre, ZGPURI::RegMustVec, 3, 0);
    S.buildInstr_r(ZGPU::FRCPr, Inverse, W, 0);
    S.buildInstr(ZGPU::FMULrr, Centre, I, Inverse, 0);
    S.buildInstr(ZGPU::FMULrr, Centre + 1, J, Inverse, 0);
    emitChanges(S, ZGPU::FDSX3D, Dst, Centre, 3);
    emitChanges(S, ZGPU::FDSY3D, ChangeY, Centre, 3);
    return true;
  }

  if (J != I + 1 || S.getHintType(I) != S.getHintType(J)) {
    Register Pair = S.createResultRegs(S.getRegClass(I), 2, ZGPURI::RegMustVec);
    S.emitCopy(Pair, I);
    S.emitCopy(Pair + 1, J);
    I = Pair;
  } else if (S.getHintType(I) == ZGPURI::RegNone) {
    S.setVectorRegHints(I, ZGPURI::RegMustVec, 2, 0);
  }
  auto Clear = [&](Register Reg) { S.buildInstr_r(ZGPU::IMOVri, Reg, Source::imm(0), 0); };
  emitChanges(S, ZGPU::FDSX2D, Dst, I, 2);
  // Without perspective there is no 1/w, so its change is zero. The register is still written,
  // because the call's result includes it.
  Clear(Dst + 2);
  emitChanges(S, ZGPU::FDSY2D, ChangeY, I, 2);
  // Neighbours read the sources late: no result may take their place.
  S.emit(ZGPU::EXTENDREGUSE2).addReg(I).addReg(I + 1).addImm(0);
  Clear(ChangeY + 2);
  for (unsigned K = 0; K != 3; ++K)
    Clear(Centre + K);
  return true;
}

//===----------------------------------------------------------------------===//
// Coordinates at an offset
//===----------------------------------------------------------------------===//

bool ZGPUHandleCalcOffsetBaryCoords(ZGPUFastISel &S, const CallInst &Call) {
  // Positions of the call's operands. ChangeX, ChangeY and Centre each start a triple for i, j and
  // 1/w, so the change of 1/w in y is operand 3 + 2 = 5.
  enum Operands {
    ChangeX = 0,
    ChangeY = 3,
    OffsetX = 6,
    OffsetY = 7,
    Centre = 8,
    Perspective = 11
  };
  const bool HasPerspective = isPerspective(Call.getArgOperand(Perspective));
  auto GetReg = [&](unsigned Operand) { return S.getRegForValue(Call.getArgOperand(Operand)); };
  Register Dst = S.getRegForValue(&Call), X = GetReg(OffsetX), Y = GetReg(OffsetY);
  S.moveToGPR(X, MVT::f32);
  S.moveToGPR(Y, MVT::f32);
  // Computes centre + ChangeX * X + ChangeY * Y for one coordinate and writes it to the given
  // register. With centre 0.25, changes 0.5 and 0.25 and the offset (0.5, 1), Partial is 0.5 and
  // the result 0.75.
  auto Move = [&](unsigned Coordinate, Register To) {
    Register Partial = S.emitInst_rrr(ZGPU::FMAD32rrr, Full, GetReg(ChangeX + Coordinate), X,
                                      GetReg(Centre + Coordinate), 0);
    S.buildInstr_rrr(ZGPU::FMAD32rrr, To, GetReg(ChangeY + Coordinate), Y, Partial, 0);
    return To;
  };
  // The coordinates are linear here and go straight into the result; the operands for 1/w are not
  // read.
  if (!HasPerspective) {
    Move(0, Dst);
    Move(1, Dst + 1);
    return true;
  }
  auto NewReg = [&] { return S.MRI.createVirtualRegister(Full); };
  // The three quotients are moved first and divided afterwards, since only they are linear on the
  // screen. If i/w becomes 0.2 and 1/w becomes 0.5, W is 2 and i is 0.4.
  Register I = Move(0, NewReg()), J = Move(1, NewReg()), InverseW = Move(2, NewReg());
  Register W = S.emitInst_r(ZGPU::FRCPr, Full, InverseW, 0);
  S.buildInstr(ZGPU::FMULrr, Dst, I, W, 0);
  S.buildInstr(ZGPU::FMULrr, Dst + 1, J, W, 0);
  return true;
}

//===----------------------------------------------------------------------===//
// The varying
//===----------------------------------------------------------------------===//

void emitFromCorners(ZGPUFastISel &S, const CallInst &Call, const Value *Location, Register I,
                     Register J) {
  constexpr unsigned Corners = 3;
  Register Dst = S.getRegForValue(&Call);
  Register First = S.createResultRegs(Full, Corners, ZGPURI::RegMustVec);
  auto *Slot = dyn_cast<ConstantInt>(Location);
  Register Index;
  // A constant location goes into the instruction as an immediate. Any other one needs a general
  // register, and the register form takes one more immediate, zero.
  if (!Slot) {
    Index = S.getRegForValue(Location);
    S.moveToGPR(Index, S.getLegalVT(Location->getType()));
  }
  InstrBuilder Load = S.emit(Slot ? ZGPU::LDLVi : ZGPU::LDLVm);
  for (unsigned K = 0; K != Corners; ++K)
    Load.addDef(First + K);
  if (Slot)
    Load.addImm(Slot->getZExtValue());
  else
    Load.addReg(Index).addImm(0);
  Load.addImm(Corners).addImm(0);

  Register Partial = S.emitInst_rrr(ZGPU::FMAD32rrr, Full, Register(First + 1), I, First, 0);
  S.buildInstr_rrr(ZGPU::FMAD32rrr, Dst, Register(First + 2), J, Partial,
                   S.getWriteMaskForVT(S.getLegalVT(Call.getType())));
}

bool ZGPUHandleEvalPulled(ZGPUFastISel &S, const CallInst &Call) {
  emitFromCorners(S, Call, Call.getArgOperand(0), S.getRegForValue(Call.getArgOperand(1)),
                  S.getRegForValue(Call.getArgOperand(2)));
  return true;
}

//===----------------------------------------------------------------------===//
// Bases of descriptor heaps
//===----------------------------------------------------------------------===//

bool ZGPUHandleGetResBase(ZGPUFastISel &S, const CallInst &Call) {
  constexpr unsigned NumResults = 3;
  enum Access { ImmediateIndex = 4, UniformIndex = 5, VaryingIndex = 6 };
  assert(getTargetFeatureFlag(ChipFlag::ZF_HAS_LOON_FORMS) && "The chip can't read descriptors");
  const Value *Index = Call.getArgOperand(2);
  Register Dst = S.getRegForValue(&Call), IndexReg;
  unsigned Access = ImmediateIndex;
  // A constant index stays an immediate unless materializeResourceIndex puts it into a register.
  // It then counts as uniform, being the same for all threads. IndexReg stays empty in the
  // immediate case, and that selects the opcode below.
  auto *Number = dyn_cast<ConstantInt>(Index);
  if (!Number) {
    IndexReg = S.getRegForValue(Index);
    S.moveToGPR(IndexReg, S.getLegalVT(Index->getType()));
    Access = S.askUniformity(*Index) != Varying ? UniformIndex : VaryingIndex;
  } else if (materializeResourceIndex(S, Number->getZExtValue(), IndexReg)) {
    Access = UniformIndex;
  }

  InstrBuilder MIB = S.emit(IndexReg ? ZGPU::RESBASEr : ZGPU::RESBASEi);
  const unsigned Count = S.getNumRegsForValue(&Call);
  // The instruction has three results in any case. Those the call has no registers for go to null
  // registers, marked dead: with Count = 1 they are Dst, HW_NULL0 and the one after it.
  for (unsigned I = 0, Null = ZGPU::HW_NULL0; I != NumResults; ++I)
    if (I < Count)
      MIB.addDef(Dst + I);
    else
      MIB.addDef(Null++, RegState::Dead);
  if (IndexReg)
    MIB.addReg(IndexReg);
  else
    MIB.addImm(Number->getZExtValue());

  // The shift binds tighter than the mask, so this takes a field of three bits from the descriptor
  // word.
  const unsigned Dimensions =
      getIntrinsicDescriptorWord(Call) >> DescriptorBits::DimensionsShift & 7;
  auto *Base = cast<ConstantInt>(Call.getArgOperand(1));
  assert(!Base->isMinusOne() && "BaseID != -1u");
  MIB.addImm(Dimensions == 3   ? 2
             : Dimensions == 2 ? 1
                               : 0)
      .addImm(0)
      .addImm(Base->getZExtValue())
      .addImm(Access)
      .addImm(Mod::AllComponents);
  return true;
}

} // namespace zgpu
