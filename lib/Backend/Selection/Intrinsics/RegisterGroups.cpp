//===- RegisterGroups.cpp - Vectors that are made of scalars --------------===//
//
// An instruction that reads a vector wants its components in consecutive registers.
//
//   combine      only a wish: the allocator hears which registers should be neighbours
//   create map   a vector value with registers of its own; the scalars are copied there,
//                and hints ask the allocator to make the copies needless
//   concat       one scalar out of two halves
//
// The scalars are mostly selected later than their vector. They are then given the
// registers that the vector wants.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"

using namespace llvm;

namespace zgpu {

// Gives scalars the neighbouring registers that a vector operand needs, and emits the copies where
// a vector has registers of its own. The handlers work together through the selector's state: the
// map from values to registers, the records of create map sources, the registers of component
// loads, and the hints for the allocator. Registers may be assigned before the call itself is
// selected, when a user or a load asks for them; the handler then finds and keeps them. Hints
// already present are mostly respected, because a register may belong to another group.
static bool isNumber(const Value *V) { return isa<ConstantInt>(V) || isa<ConstantFP>(V); }

static bool isLoadComponent(const Value *V) {
  unsigned ID = getIntrinsicID(V);
  return ID == Intrinsic::zgpu_fload_component || ID == Intrinsic::zgpu_iload_component;
}

static bool isInterpolation(const Value *V) {
  unsigned ID = getIntrinsicID(V);
  return ID == Intrinsic::zgpu_interp || ID == Intrinsic::zgpu_interpolate;
}

//===----------------------------------------------------------------------===//
// Combine
//===----------------------------------------------------------------------===//

/// Values that are only there to be combined got neighbouring registers when they were created.
static bool isCombinedAlready(ZGPUFastISel &S, const CallInst &Call) {
  // A number ends the search with true, since it has no register to place. Any other value that is
  // no instruction ends only this loop; numbers behind it are caught later by ZGPUHandleCombine.
  for (const Value *Arg : Call.args()) {
    auto *I = dyn_cast<Instruction>(Arg);
    if (!I) {
      if (isNumber(Arg))
        return true;
      break;
    }
    if ((isa<FPTruncInst>(I) || isa<FPExtInst>(I)) && foldDestConversion(S, *I))
      return true;
  }

  unsigned LoadComponents = 0;
  for (const Value *Arg : Call.args()) {
    auto *I = dyn_cast<Instruction>(Arg);
    if (!I || useCountDiffers(S, *I, /*CountAll=*/false))
      continue;
    // With an interpolation in front, the loop stops before it counts a load. The result is then
    // false, and the combine goes on to extend the coordinates.
    if (isInterpolation(Call.getArgOperand(0)))
      break;
    if (!isLoadComponent(I))
      return true;
    ++LoadComponents;
  }
  // True if more than half of the operands were counted as loads. Of four operands, three give 4 <
  // 6 and the combine is dropped; two give 4 < 4 and it stays.
  return Call.arg_size() < 2 * LoadComponents;
}

/// The interpolation reads its coordinates late: they must stay alive up to here.
static void extendBarycentrics(ZGPUFastISel &S, const CallInst &Interpolation) {
  auto *Mode = dyn_cast<ConstantInt>(Interpolation.getArgOperand(0));
  assert(Mode && "Constant expected as operand 1 for interpolate intrinsic");
  if (Mode->isZero())
    return;
  // The last operand stands for two consecutive registers, and both are named in the extended use.
  Register Coordinates =
      S.getRegForValue(Interpolation.getArgOperand(Interpolation.arg_size() - 1));
  S.emit(ZGPU::EXTENDREGUSE2).addReg(Coordinates).addReg(Coordinates + 1).addImm(0);
}

bool ZGPUHandleCombine(ZGPUFastISel &S, const CallInst &Call) {
  if (isCombinedAlready(S, Call))
    return true;
  unsigned Size = Call.arg_size();
  if (Size == 6 || Size == 8 || Size == 16 || Size == 32)
    return true; // the scalars have their places, and no instruction reads that many at once
  assert(Size >= 2 && Size <= 4 && "Too many operands for COMBINE");

  const bool ReadOnly =
      S.HonorReadOnlyUniformLoads && Call.getMetadata(ModuleName::ReadOnlyGlobalUniformLoad);
  // An operand that occurs twice is listed once: the registers a, a, b become a COMBINEVEC2 of a
  // and b.
  SmallVector<Register, 4> Distinct;
  Register Previous;
  // Stays true only if the registers are numbered in a row, such as %5, %6, %7, and have neither a
  // hint that counts nor an alias hint. A repeated register breaks the row as well.
  bool Regular = true;
  unsigned Constants = 0;
  for (const Value *Arg : Call.args()) {
    if (isNumber(Arg))
      return true;
    Register Reg = S.getRegForValue(Arg);
    if (!Reg.isVirtual())
      return true; // a uniform that has its place already
    Constants += S.TRI.isConstRegisterClass(S.getRegClass(Reg));
    if (!is_contained(Distinct, Reg))
      Distinct.push_back(Reg);
    unsigned Type = S.getHintType(Reg);
    // For read-only uniform loads only the hints from RegAgg to RegIpMustVec count; otherwise any
    // hint does.
    bool Hinted = ReadOnly ? Type >= ZGPURI::RegAgg && Type <= ZGPURI::RegIpMustVec : Type != 0;
    if ((Previous && Reg != Previous + 1) || Hinted || ZGPURI::hasRegAliasHint(*S.MF, Reg))
      Regular = false;
    Previous = Reg;
  }
  // A single register has no neighbour to wish for.
  if (Distinct.size() < 2)
    return true;
  // Constant and general registers are mixed here and the first already has a wish for a vector,
  // so no combine is added.
  if (!Regular && Constants && Constants != Size &&
      S.getHintType(S.getRegForValue(Call.getArgOperand(0))) == ZGPURI::RegMayVec)
    return true;

  static constexpr unsigned Opcodes[] = {ZGPU::COMBINEVEC2, ZGPU::COMBINEVEC3, ZGPU::COMBINEVEC4};
  // The table starts at two registers, so three distinct ones take entry 1, COMBINEVEC3. There are
  // never more than four, as Size is at most 4.
  InstrBuilder MIB = S.emit(Opcodes[Distinct.size() - 2]);
  for (Register Reg : Distinct)
    MIB.addReg(Reg);
  MIB.addImm(Mod::AllComponents);

  const Value *First = Call.getArgOperand(0);
  // Only a regular row gets new hints, so no earlier hint that counts is overwritten. It has no
  // duplicates either, which makes Distinct the complete list of operands in their order.
  if (Regular) {
    unsigned Type = !ReadOnly                ? ZGPURI::RegMayVec
                    : isLoadComponent(First) ? ZGPURI::RegMustVec
                                             : ZGPURI::RegNone;
    S.setVectorRegHints(Distinct.front(), Type, Distinct.size(), 0);
  }
  if (isInterpolation(First))
    extendBarycentrics(S, *cast<CallInst>(First));
  return true;
}

//===----------------------------------------------------------------------===//
// Create map
//===----------------------------------------------------------------------===//

/// The scalar that becomes a component of the vector.
static const Value *getComponent(ZGPUFastISel &S, const Value *V) {
  auto *Cast = dyn_cast<BitCastInst>(V);
  // In such a module a scalar bitcast with no other use is skipped: the vector takes the register
  // of the value below it, and none is requested for the cast.
  bool IsFree = Cast && Cast->hasOneUse() && !Cast->getSrcTy()->isVectorTy() &&
                (S.ShaderKindFlags & ZGPUFastISel::ForeignModule);
  return IsFree ? Cast->getOperand(0) : V;
}

Register ZGPUAssignCreateMapRegs(ZGPUFastISel &S, const CallInst &Call,
                                 const TargetRegisterClass *RC, Register Suggested) {
  // Only the first request does the work. Later ones get the registers from the value map, and
  // their RC and Suggested have no effect. The record is held by pointer, so the reference to it
  // stays valid even if the map moves its entries.
  auto [Known, IsNew] = S.MapSources.try_emplace(&Call);
  if (!IsNew)
    return S.lookUpRegForValue(&Call);
  Known->second = std::make_unique<CreateMapSources>();
  CreateMapSources &Sources = *Known->second;

  unsigned Size = cast<FixedVectorType>(Call.getType())->getNumElements();
  // An invalid register reports a size that can't be handled; ZGPUHandleCreateMap then returns
  // false.
  if (Size == 0 || Size > 64)
    return Register();
  if (!RC)
    RC = S.getRegClassForType(Call.getType()->getScalarType());

  // True as long as the sources already form a row that may become the vector: each a virtual
  // register, one above the last, with no hint or only a weak one.
  bool Consecutive = true;
  for (const Value *Arg : Call.args()) {
    Register Reg;
    if (isNumber(Arg) || isa<UndefValue>(Arg)) {
      Consecutive = false;
    } else {
      Reg = S.getRegForValue(getComponent(S, Arg), RC);
      assert(Reg && "Invalid register for create.map source operand");
      unsigned Type = Reg.isVirtual() ? S.getHintType(Reg) : ZGPURI::RegFixed;
      Consecutive &=
          Type == ZGPURI::RegNone || Type == ZGPURI::RegMayVec || Type == ZGPURI::RegPref;
      Consecutive &= Sources.Regs.empty() || Reg == Sources.Regs.back() + 1;
    }
    Sources.Regs.push_back(Reg);
  }

  Register First = S.lookUpRegForValue(&Call);
  // Registers that a user has already been given come first, since that user refers to them. The
  // suggestion is next, and new registers are made only without either.
  if (!First)
    First = Suggested ? Suggested : S.createResultRegs(RC, Size, ZGPURI::RegNone);
  S.UpdateValueMap(&Call, First, 1);
  unsigned Type = S.getHintType(First);
  // A register that must already be in a vector keeps its place there. Otherwise each gets its
  // index and the size: component 2 of four gets the pair (2, 4).
  if (!ZGPURI::isMustVecHint(Type))
    for (unsigned I = 0; I != Size; ++I)
      S.setRegAllocationHint(First + I, ZGPURI::RegMustVec, ZGPURI::VecRegHint::get(I, Size));
  Sources.Consecutive = Consecutive && !(S.ShaderKindFlags & ZGPUFastISel::OpenCLModule);
  return First;
}

/// Writes a number into a component of the vector.
static void emitNumber(ZGPUFastISel &S, Register Dst, const Constant &C, bool IsFull) {
  const bool IsFloat = isa<ConstantFP>(C);
  // The constant decides between float and integer, the register class decides the width: a
  // ConstantFP in a half register is moved as f16.
  MVT VT = IsFloat ? (IsFull ? MVT::f32 : MVT::f16) : (IsFull ? MVT::i32 : MVT::i16);
  InstrBuilder Move = S.emit(S.TII.getMoveOpcodeForVT(VT, MoveForm::Immediate), Dst);
  if (IsFloat) {
    Move.addFPImm(cast<ConstantFP>(&C));
  } else {
    auto &Number = cast<ConstantInt>(C);
    assert(Number.getValue().getMinSignedBits() <= 64 && "Too many bits for int64_t");
    Move.addImm(getImmediate(Number));
  }
  Move.addImm(Mod::ComponentX);
}

/// Asks the allocator to make the copy from Src to Dst needless.
static void hintSource(ZGPUFastISel &S, const CreateMapSources &Sources, unsigned I, Register Dst) {
  Register Src = Sources.Regs[I];
  unsigned Size = Sources.Regs.size();
  // Without a row, each source only gets a wish for its own destination, and only if it has no
  // hint yet. The first wish thus wins when a scalar goes into several vectors.
  if (!Sources.Consecutive) {
    if (S.getHintType(Src) == ZGPURI::RegNone)
      S.setRegAllocationHint(Src, ZGPURI::RegPref, Dst);
    return;
  }
  // In a row the sources are hinted as a group. With %5, %6, %7 as sources, %6 gets index 1 of 3.
  // A source that is already in a group of this size keeps its hint; a group of another size is
  // replaced.
  bool InGroup = S.getHintType(Src) == ZGPURI::RegMayVec &&
                 ZGPURI::VecRegHint{S.getHintWord(Src)}.getNumRegs() == Size;
  if (!InGroup)
    S.setRegAllocationHint(Src, ZGPURI::RegMayVec, ZGPURI::VecRegHint::get(I, Size));
}

bool ZGPUHandleCreateMap(ZGPUFastISel &S, const CallInst &Call) {
  // Some users read the components instead of the vector. When all did, it needs no registers.
  const bool UsersAreSelected = S.OwnMapMode && !leavesBlock(Call);
  // Neither a record nor a register means that nobody has asked for the vector as a whole, so no
  // copies are emitted.
  if (UsersAreSelected && !S.MapSources.count(&Call) && !S.lookUpRegForValue(&Call))
    return true;

  Register First = ZGPUAssignCreateMapRegs(S, Call, nullptr, Register());
  if (!First)
    return false;
  const TargetRegisterClass *RC = S.getRegClass(First);
  const bool IsFull = RC == &ZGPU::FullRCRegClass;
  // The entry exists, because ZGPUAssignCreateMapRegs adds it before it can return a register.
  const CreateMapSources &Sources = *S.MapSources.find(&Call)->second;
  for (unsigned I = 0; I != Sources.Regs.size(); ++I) {
    const Value *Component = Call.getArgOperand(I);
    Register Dst = First + I;
    // An undefined component still gets an instruction, so every register of the vector has a
    // definition.
    if (isa<UndefValue>(Component)) {
      S.emit(S.TII.getMoveOpcodeForRegClass(RC, MoveForm::Immediate), Dst)
          .addImm(0)
          .addImm(Mod::AllComponents | Mod::Keep);
    } else if (isNumber(Component)) {
      emitNumber(S, Dst, *cast<Constant>(Component), IsFull);
    } else {
      Register Src = Sources.Regs[I];
      S.copyRegister(*S.FuncInfo.MBB, S.FuncInfo.InsertPt, Dst, Src);
      if (Src.isVirtual()) // uniforms may have their places already
        hintSource(S, Sources, I, Dst);
    }
  }
  return true;
}

//===----------------------------------------------------------------------===//
// Loads of components
//===----------------------------------------------------------------------===//

/// Is U made of loads of the same kind that stand right before it, in order?
static bool followsItsLoads(const CallInst &U) {
  auto *Previous = dyn_cast<Instruction>(U.getArgOperand(0));
  if (!Previous || !isLoadComponent(Previous))
    return false;
  unsigned ID = getIntrinsicID(Previous);
  // Each load must be the very next instruction after the one before. Loads a, b, c and then a map
  // of (a, b, c) pass; a map of (a, c, b), a repeated load or anything in between fails.
  for (unsigned I = 1; I != U.arg_size(); ++I) {
    auto *Load = dyn_cast<Instruction>(U.getArgOperand(I));
    if (!Load || getIntrinsicID(Load) != ID || Previous->getNextNode() != Load)
      return false;
    Previous = Load;
  }
  return Previous->getNextNode() == &U;
}

Register ZGPUAssignLoadComponentRegs(ZGPUFastISel &S, const CallInst &Call,
                                     const TargetRegisterClass *RC) {
  // The first load that asks gets registers for all loads of its vector; the others find theirs
  // here. This keeps the group together in whatever order they are selected.
  if (Register Known = S.LoadComponentRegs.lookup(&Call))
    return Known;
  auto User = find_if(Call.users(), [](const llvm::User *U) {
    return (isCreateMapCall(U) || isCombineCall(U)) && followsItsLoads(*cast<CallInst>(U));
  });
  // No vector directly follows its loads. Nothing has been changed, and the caller gets an invalid
  // register.
  if (User == Call.user_end())
    return Register();

  if (!RC)
    RC = S.getRegClassForType(Call.getType()->getScalarType());
  auto *Vector = cast<CallInst>(*User);
  unsigned Count = Vector->arg_size();
  // The registers are created in operand order with no others between them, so that their numbers
  // form the row that ZGPUAssignCreateMapRegs looks for. The group size in the hint also matches,
  // so hintSource leaves it alone.
  for (unsigned I = 0; I != Count; ++I) {
    Register Reg = S.MRI.createVirtualRegister(RC);
    S.setRegAllocationHint(Reg, ZGPURI::RegMayVec, ZGPURI::VecRegHint::get(I, Count));
    auto *Load = cast<CallInst>(Vector->getArgOperand(I));
    S.LoadComponentRegs[Load] = Reg;
    S.UpdateValueMap(Load, Reg, 1);
  }
  return S.LoadComponentRegs.lookup(&Call);
}

//===----------------------------------------------------------------------===//
// Concat
//===----------------------------------------------------------------------===//

bool ZGPUHandleConcat(ZGPUFastISel &S, const CallInst &Call) {
  auto *SourceBits = dyn_cast<ConstantInt>(Call.getArgOperand(2));
  assert(SourceBits && "Concat intrinsic must have ConstantInt as Op2");
  assert(SourceBits->getValue().isIntN(64) && "Too many bits for uint64_t");
  uint64_t Bits = SourceBits->getZExtValue();

  Register Dst = S.getRegForValue(&Call);
  Register A = S.getRegForValue(Call.getArgOperand(0)), B = S.getRegForValue(Call.getArgOperand(1));
  const bool IsHalf = isHalfPrecisionReg(S, A);
  assert((!IsHalf || !Bits) && "Op2 for UCAT16rr must be 0");
  // At most one source may remain in a constant register, so A is moved if both are there.
  if (S.TRI.isConstRegisterClass(S.getRegClass(A)) && S.TRI.isConstRegisterClass(S.getRegClass(B)))
    S.moveToGPR(A, S.getLegalVT(Call.getArgOperand(0)->getType()));
  // Bit 0 sets the component of A and bit 1 that of B: with Bits = 2, A gets 0 and B gets 1. Half
  // registers have nothing to choose, hence the assertion that Bits is 0 for them.
  uint64_t Mods = Mod::source(0).with(Mod::ComponentX, Bits & 1);
  S.buildInstr(IsHalf ? ZGPU::UCAT16rr : ZGPU::UCAT32rr, Dst, A, B,
               Mod::source(1).with(Mods, Bits >> 1 & 1));
  return true;
}

} // namespace zgpu
