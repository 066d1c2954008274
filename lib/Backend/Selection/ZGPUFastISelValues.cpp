//===- ZGPUFastISelValues.cpp - Which registers a value has ---------------===//
//
// Registers are found in this order: the function's map (arguments), the record of
// an instruction, the block's map (constants and globals). A value without any gets
// them when it is first asked for; that is mostly before the instruction that writes
// them is selected.
//
// When an instruction's register is replaced, earlier uses keep the old number. The
// fix-ups say what it became, and the selection pass rewrites the uses at the end.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/Intrinsics.h"

using namespace llvm;

namespace zgpu {

bool ZGPUFastISel::isCreateMapCall(const Value *V) {
  return Intrinsic::isCreateMapIntrinsic(getIntrinsicID(V));
}

bool ZGPUFastISel::isCombineCall(const Value *V) {
  return Intrinsic::isCombineIntrinsic(getIntrinsicID(V));
}

// Tells whether a value must survive the end of its block. A PHI counts as soon as it has a use,
// even one in its own block. For the others, a PHI user counts wherever it stands, since a PHI
// reads its operand on the edge between blocks. Allocas never count.
bool leavesBlock(const Instruction &I) {
  if (isa<PHINode>(I))
    return !I.use_empty();
  return !isa<AllocaInst>(I) && any_of(I.users(), [&](const User *U) {
    return isa<PHINode>(U) || cast<Instruction>(U)->getParent() != I.getParent();
  });
}

//===----------------------------------------------------------------------===//
// Looking up and recording
//===----------------------------------------------------------------------===//

Register ZGPUFastISel::lookUpRegForValue(const Value *V) {
  if (!OwnMapMode)
    return FastISel::lookUpRegForValue(V);
  // The order matters: an instruction that is also in ValueMap must answer with that register and
  // not with the one in its record. A zero register from any of the maps means that the value has
  // none yet.
  auto Exported = FuncInfo.ValueMap.find(V);
  if (Exported != FuncInfo.ValueMap.end())
    return Exported->second;
  if (auto *I = dyn_cast<Instruction>(V))
    return lookUpRecord(*I).Reg;
  return LocalValueMap.lookup(V);
}

// Records Reg as the first of NumRegs registers of V. If an instruction already had another one,
// each old number gets a fix-up: replacing %5 by %9 with NumRegs 2 enters %5 -> %9 and %6 -> %10.
// Callers that pass 1 redirect the first register only.
void ZGPUFastISel::UpdateValueMap(const Value *V, Register Reg, unsigned NumRegs) {
  assert((!Reg.isVirtual() || Register::virtReg2Index(Reg) + NumRegs <= MRI.getNumVirtRegs()) &&
         "a value beyond the registers of a global");
  if (!OwnMapMode)
    return updateValueMap(V, Reg, NumRegs);
  auto *I = dyn_cast<Instruction>(V);
  // Constants and globals get no fix-up. A new entry simply replaces the old one, and uses
  // selected before keep their register.
  if (!I) {
    LocalValueMap[V] = Reg;
    return;
  }
  // This is a reference into the record, so it may be overwritten only after the loop has read the
  // old number.
  Register &Assigned = getRecord(*I).Reg;
  if (Assigned && Assigned != Reg)
    for (unsigned N = 0; N != NumRegs; ++N)
      FuncInfo.RegFixups[Assigned + N] = Reg + N;
  Assigned = Reg;
}

// In OwnMapMode a recorded register wins at once, and RC and AssignReg are then ignored. Otherwise
// LLVM's maps are asked only after the special calls and the globals had their turn. What is still
// without a register takes AssignReg or gets new ones from createRegForValue.
Register ZGPUFastISel::getRegForValue(const Value *V, const RegClass *RC, Register AssignReg,
                                      bool ExprAsValue) {
  Register Known = OwnMapMode ? lookUpRegForValue(V) : Register();
  if (Known)
    return Known;

  // Some calls name registers instead of computing a value.
  unsigned ID = getIntrinsicID(V);
  switch (ID) {
  case Intrinsic::zgpu_global_fget_reg:
  case Intrinsic::zgpu_global_iget_reg: {
    auto *G = dyn_cast<GlobalVariable>(cast<CallInst>(V)->getArgOperand(0)->stripPointerCasts());
    assert(G && "Unexpected parameter to get.reg intrinsic");
    // The result is dropped on purpose: the symbol must have its registers before the call that
    // names them is resolved.
    getSymbolValueReg(G);
    return getRegForGetRegCall(cast<Instruction>(V));
  }
  case Intrinsic::zgpu_ldc:
  case Intrinsic::zgpu_scalar_ldc:
  case Intrinsic::not_intrinsic:
    if (Register Reg = getPromotedLdcReg(*this, *V))
      return Reg;
    break;
  case Intrinsic::zgpu_alloc_temp_regs:
    return getAllocTempRegs(*cast<Instruction>(V));
  case Intrinsic::zgpu_fload_component:
  case Intrinsic::zgpu_iload_component:
    if (Register Reg = ZGPUAssignLoadComponentRegs(*this, *cast<CallInst>(V), RC))
      return Reg;
    break;
  default:
    if (Intrinsic::isCreateMapIntrinsic(ID))
      return ZGPUAssignCreateMapRegs(*this, *cast<CallInst>(V), RC, AssignReg);
  }
  if (auto *G = dyn_cast<GlobalVariable>(V))
    if (Register Reg = getSymbolValueReg(G, AssignReg))
      return Reg;

  if (!OwnMapMode && (Known = lookUpRegForValue(V)))
    return Known;
  // The class that one user asks for must not decide that of a PHI. With a null RC,
  // createRegForValue derives it from the type.
  if (OwnMapMode && isa<PHINode>(V))
    RC = nullptr;
  // Constants can't just take over the register, because something must write it. They go on to be
  // materialized.
  if (AssignReg && !isa<Constant>(V)) {
    UpdateValueMap(V, AssignReg, 1);
    return AssignReg;
  }
  return createRegForValue(V, RC, ExprAsValue);
}

// Adds Delta, which may be negative, to the count kept inside the flag word and returns the new
// count. The other flags survive because only the masked bits are written back. This needs
// FoldedUses to be the lowest bits of the word.
unsigned ZGPUFastISel::addFoldedUses(const Instruction &I, int Delta) {
  uint32_t &Flags = getRecord(I).Flags;
  uint32_t Count = (Flags + Delta) & SelectionRecord::FoldedUses;
  Flags = (Flags & ~SelectionRecord::FoldedUses) | Count;
  return Count;
}

bool ZGPUFastISel::useCountDiffers(const Instruction &I, bool CountAll) {
  unsigned Uses = count_if(I.users(), [&](const User *U) { return CountAll || !isCombineCall(U); });
  return (lookUpRecord(I).Flags & SelectionRecord::FoldedUses) != Uses;
}

//===----------------------------------------------------------------------===//
// New registers
//===----------------------------------------------------------------------===//

Register ZGPUFastISel::createRegForValue(const Value *V, const RegClass *RC, bool ExprAsValue) {
  // Only registers are made and recorded here; no instruction is emitted to fill them.
  if (isa<ConstantExpr>(V) && ExprAsValue) {
    Register First =
        createResultRegs(getRegClassForType(V->getType()->getScalarType()),
                         getNumRegComponents(getLegalVT(V->getType())), ZGPURI::RegMustVec);
    UpdateValueMap(V, First, 1);
    return First;
  }

  auto *Alloca = dyn_cast<AllocaInst>(V);
  if (Alloca && !FuncInfo.StaticAllocaMap.count(Alloca))
    assert(false && "Need to investigate when and why this code is needed");
  if (Alloca || isa<Constant>(V)) {
    if (NoLocalValueArea)
      return materializeRegForValue(V);
    // FuncInfo.MBB is null while setUpFunction runs, so there is no block yet that could take the
    // instructions.
    assert(FuncInfo.MBB && "a variable of the program can't be made by instructions");
    // Materializing moves the insertion point to the block's local values. It has to be restored
    // before returning, or the instruction being selected would continue there.
    SavePoint Saved = enterLocalValueArea();
    Register Reg = materializeRegForValue(V);
    leaveLocalValueArea(Saved);
    return Reg;
  }

  Type *Ty = V->getType();
  if (auto *Array = dyn_cast<ArrayType>(Ty)) {
    assert(Array->getNumElements() == 1 && "only arrays of one element are values");
    Register Reg = MRI.createVirtualRegister(getRegClassForType(Array->getElementType()));
    UpdateValueMap(V, Reg, 1);
    return Reg;
  }
  if (Ty->isStructTy()) {
    Register Reg = createRegsForStruct(V);
    UpdateValueMap(V, Reg, 1);
    return Reg;
  }
  if (!isa<Instruction>(V))
    assert(false && "Cannot create virtual registers for Value object");
  if (Ty->isVoidTy())
    return Register();

  EVT VT = getLegalVT(Ty);
  // RegMustVec demands registers in a row. An i64 needs that only if the caller gave no class.
  unsigned HintType = VT.isVector() || (!RC && VT == MVT::i64) ? ZGPURI::RegMustVec : 0;
  if (!RC)
    RC = VT.isVector() ? getRegClassForScalarVT(getRegComponentVT(VT)) : getRegClassForScalarVT(VT);
  // Intrinsics with vector results keep RegMustVec, while other vectors, except results of inline
  // assembly, fall back to 0, which createRegsForValue turns into RegMayVec. The pairing attempt
  // can succeed only for zgpu_compose_i64, and has then recorded the register itself.
  unsigned ID = getIntrinsicID(V);
  if (ID == Intrinsic::zgpu_compose_i64 && !Is64Bit)
    HintType = 0;
  else if (ID && tryPairComposeI64(V, HintType))
    return lookUpRegForValue(V);
  else if (!ID && VT.isVector() && !(isa<CallInst>(V) && cast<CallInst>(V)->isInlineAsm()))
    HintType = 0;
  return createRegsForValue(V, RC, HintType);
}

Register ZGPUFastISel::materializeRegForValue(const Value *V) {
  Register Reg;
  if (auto *Alloca = dyn_cast<AllocaInst>(V))
    Reg = TargetMaterializeAlloca(Alloca);
  else if (auto *Expr = dyn_cast<ConstantExpr>(V)) {
    Reg = selectOperator(Expr, Expr->getOpcode());
    if (!Reg)
      Reg = TargetMaterializeConstant(Expr);
  } else
    Reg = TargetMaterializeConstant(cast<Constant>(V));

  // Without a local value area nothing is recorded, so each request emits the instructions again.
  // Otherwise LastLocalValue moves on to the definition, which keeps later local values behind it.
  if (Reg && Reg.isVirtual() && !NoLocalValueArea) {
    LocalValueMap[V] = Reg;
    if (MachineInstr *Def = MRI.getVRegDef(Reg))
      LastLocalValue = Def;
  }
  return Reg;
}

// Makes registers for the elements in order and returns the first, from which users count on to
// later elements. A structure without elements yields no register.
Register ZGPUFastISel::createRegsForStruct(const Value *V) {
  Register First;
  for (Type *Element : cast<StructType>(V->getType())->elements()) {
    EVT VT = getLegalVT(Element);
    Register Reg = createResultRegs(getRegClassForScalarVT(getRegComponentVT(VT)),
                                    getNumRegComponents(VT), ZGPURI::RegMustVec);
    if (!First)
      First = Reg;
  }
  return First;
}

// Lets a 64-bit value live in the registers of its two halves instead of new ones. Both halves
// must be extracts from the same vector with no other use. If they have %8 and %9, the value
// becomes the pair at %8; with %8 and %10 it fails.
bool ZGPUFastISel::tryPairComposeI64(const Value *V, unsigned HintType) {
  if ((HintType != ZGPURI::RegMustVec && HintType != ZGPURI::RegMayVec) ||
      getIntrinsicID(V) != Intrinsic::zgpu_compose_i64)
    return false;
  auto *Call = cast<CallInst>(V);
  auto *LowHalf = dyn_cast<ExtractElementInst>(Call->getArgOperand(0));
  auto *HighHalf = dyn_cast<ExtractElementInst>(Call->getArgOperand(1));
  if (!LowHalf || !HighHalf || LowHalf->getVectorOperand() != HighHalf->getVectorOperand() ||
      !LowHalf->hasOneUse() || !HighHalf->hasOneUse())
    return false;

  // This creates registers for halves that have none, and they stay even if the attempt fails
  // below.
  Register Low = getRegForValue(LowHalf), High = getRegForValue(HighHalf);
  // A register with a hint already belongs to a group and can't join a second one.
  if (!Low.isVirtual() || High != Low + 1 || getHintType(Low) || getHintType(High) ||
      getRegClass(Low) != getRegClass(High) || !TRI.isAnyGPRRegisterClass(getRegClass(Low)))
    return false;
  setVectorRegHints(Low, ZGPURI::RegMustVec, 2, 0);
  UpdateValueMap(V, Low, 2);
  return true;
}

/// Hints every run of registers in a row as a group of its own.
static void hintRuns(ZGPUFastISel &S, ArrayRef<Register> Regs, unsigned HintType) {
  // For %4, %5, none, %9, %10, %11 this makes a group of two at %4 and one of three at %9. Single
  // registers get no hint, and a run doesn't grow past a register that already has one.
  for (unsigned Begin = 0, End; Begin < Regs.size(); Begin = End) {
    End = Begin + 1;
    if (!Regs[Begin])
      continue;
    while (End < Regs.size() && Regs[End] == Regs[End - 1] + 1 && !S.getHintType(Regs[End - 1]))
      ++End;
    if (End - Begin >= 2)
      S.setVectorRegHints(Regs[Begin], HintType, End - Begin, 0);
  }
}

Register ZGPUFastISel::createRegsForValue(const Value *V, const RegClass *RC, unsigned HintType) {
  unsigned ID = getIntrinsicID(V);
  // This has to be worked out before HintType gets its default below, which would make it true for
  // every value.
  bool ReuseRegs =
      HintType || (ID != Intrinsic::zgpu_iload_component && ID != Intrinsic::zgpu_fload_component);
  if (!HintType)
    HintType = ZGPURI::RegMayVec;

  unsigned Count = getNumRegsForValue(V);
  auto Combine = find_if(V->users(), [](const User *U) { return isCombineCall(U); });
  if (Count >= 2 || Combine == V->user_end()) {
    Register First = createResultRegs(RC, Count, HintType);
    UpdateValueMap(V, First, 1);
    return First;
  }

  // V is one of several scalars that want registers in a row: all of them get theirs now.
  auto *Call = cast<CallInst>(*Combine);
  // For component loads without a hint, a gap behind an argument that has a register means that
  // the old registers can't form a row. With %3 and none, both arguments get new ones, say %10 and
  // %11, and UpdateValueMap leads %3 to %10. None followed by %3 doesn't count as a gap.
  bool LookupComplete = true;
  if (!ReuseRegs)
    for (unsigned I = 1; I < Call->arg_size() && LookupComplete; ++I)
      LookupComplete = lookUpRegForValue(Call->getArgOperand(I)) ||
                       !lookUpRegForValue(Call->getArgOperand(I - 1));

  SmallVector<Register, 8> Regs;
  bool KeptOne = false;
  for (const Value *Arg : Call->args()) {
    Register Reg = lookUpRegForValue(Arg);
    // Physical registers and those with a hint are kept even then, as they are bound elsewhere.
    if (Reg && (LookupComplete || !Reg.isVirtual() || getHintType(Reg))) {
      KeptOne = true;
    } else if (!Reg && isa<ConstantFP>(Arg)) {
      Reg = materializeFP(getLegalVT(Arg->getType()), cast<ConstantFP>(Arg));
    } else if (isa<Constant>(Arg)) {
      Reg = Register(); // no instruction would write it
    } else {
      Reg = MRI.createVirtualRegister(RC);
      UpdateValueMap(Arg, Reg, 1);
    }
    Regs.push_back(Reg);
  }

  Register First = Regs.front(), Last = Regs.back();
  // With all registers new, each one's hint holds its distance to the last in the low byte and to
  // the first in the next. For %20 to %23, %21 gets 2 | 1 << 8 = 0x102. If one was kept, the
  // distances may mean nothing, so only real runs are hinted.
  if (KeptOne)
    hintRuns(*this, Regs, HintType);
  else if (Regs.size() <= 4 && First && Last)
    for (Register Reg : Regs)
      if (Reg)
        setRegAllocationHint(Reg, HintType, ((Last - Reg) & 0xFF) | ((Reg - First) & 0xFF) << 8);
  // V is itself an argument of the combine call, so the loop has given it a register.
  return lookUpRegForValue(V);
}

//===----------------------------------------------------------------------===//
// Classes
//===----------------------------------------------------------------------===//

EVT ZGPUFastISel::roundExtendedIntegerVT(EVT VT) {
  // Rounds odd integer widths up to a power of two of at least 8: i3 becomes i8, i24 becomes i32,
  // and vectors keep their element count. Simple types, i1 among them, stay as they are.
  if (VT.isSimple() || !VT.isInteger())
    return VT;
  unsigned Bits = VT.getScalarSizeInBits();
  unsigned Rounded = std::max<unsigned>(8, PowerOf2Ceil(Bits));
  if (Bits == Rounded)
    return VT;
  EVT Scalar = EVT::getIntegerVT(Context, Rounded);
  return VT.isVector() ? EVT::getVectorVT(Context, Scalar, VT.getVectorNumElements()) : Scalar;
}

const TargetRegisterClass *ZGPUFastISel::getRegClassForScalarVT(EVT VT) {
  assert(!VT.isVector() && "No register class available only for scalar types!");
  // Rounding comes first because getSimpleVT accepts no extended type.
  VT = roundExtendedIntegerVT(VT);
  return VT == MVT::i64 ? &ZGPU::FullRCRegClass : TLI.getRegClassFor(VT.getSimpleVT());
}

const TargetRegisterClass *ZGPUFastISel::getRegClassForType(Type *Ty) {
  return getRegClassForScalarVT(getLegalVT(Ty));
}

} // namespace zgpu
