//===- Values.cpp - Which registers a value has ---------------------------===//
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

#include "Backend/Selection/Values.h"
#include "Backend/Selection/Addresses.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Symbols.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"

using namespace llvm;

namespace zgpu {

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
  auto Exported = FuncInfo.ValueMap.find(V);
  if (Exported != FuncInfo.ValueMap.end())
    return Exported->second;
  if (auto *I = dyn_cast<Instruction>(V))
    return lookUpRecord(*I).Reg;
  return LocalValueMap.lookup(V);
}

void ZGPUFastISel::UpdateValueMap(const Value *V, Register Reg, unsigned NumRegs) {
  assert((!Reg.isVirtual() || Register::virtReg2Index(Reg) + NumRegs <= MRI.getNumVirtRegs()) &&
         "a value beyond the registers of a global");
  if (!OwnMapMode)
    return updateValueMap(V, Reg, NumRegs);
  auto *I = dyn_cast<Instruction>(V);
  if (!I) {
    LocalValueMap[V] = Reg;
    return;
  }
  Register &Assigned = getRecord(*I).Reg;
  if (Assigned && Assigned != Reg)
    for (unsigned N = 0; N != NumRegs; ++N)
      FuncInfo.RegFixups[Assigned + N] = Reg + N;
  Assigned = Reg;
}

//===----------------------------------------------------------------------===//
// New registers
//===----------------------------------------------------------------------===//

static Register materializeRegForValue(ZGPUFastISel &S, const Value *V) {
  Register Reg;
  if (auto *Alloca = dyn_cast<AllocaInst>(V))
    Reg = TargetMaterializeAlloca(S, Alloca);
  else if (auto *Expr = dyn_cast<ConstantExpr>(V)) {
    Reg = selectOperator(S, Expr, Expr->getOpcode());
    if (!Reg)
      Reg = TargetMaterializeConstant(S, Expr);
  } else
    Reg = TargetMaterializeConstant(S, cast<Constant>(V));

  if (Reg && Reg.isVirtual() && !S.NoLocalValueArea) {
    S.LocalValueMap[V] = Reg;
    if (MachineInstr *Def = S.MRI.getVRegDef(Reg))
      S.LastLocalValue = Def;
  }
  return Reg;
}

static Register createRegsForStruct(ZGPUFastISel &S, const Value *V) {
  Register First;
  for (Type *Element : cast<StructType>(V->getType())->elements()) {
    EVT VT = S.getLegalVT(Element);
    Register Reg = S.createResultRegs(S.getRegClassForScalarVT(getRegComponentVT(VT)),
                                      getNumRegComponents(VT), ZGPURI::RegMustVec);
    if (!First)
      First = Reg;
  }
  return First;
}

static bool tryPairComposeI64(ZGPUFastISel &S, const Value *V, unsigned HintType) {
  if ((HintType != ZGPURI::RegMustVec && HintType != ZGPURI::RegMayVec) ||
      getIntrinsicID(V) != Intrinsic::zgpu_compose_i64)
    return false;
  auto *Call = cast<CallInst>(V);
  auto *LowHalf = dyn_cast<ExtractElementInst>(Call->getArgOperand(0));
  auto *HighHalf = dyn_cast<ExtractElementInst>(Call->getArgOperand(1));
  if (!LowHalf || !HighHalf || LowHalf->getVectorOperand() != HighHalf->getVectorOperand() ||
      !LowHalf->hasOneUse() || !HighHalf->hasOneUse())
    return false;

  Register Low = S.getRegForValue(LowHalf), High = S.getRegForValue(HighHalf);
  if (!Low.isVirtual() || High != Low + 1 || S.getHintType(Low) || S.getHintType(High) ||
      S.getRegClass(Low) != S.getRegClass(High) || !S.TRI.isAnyGPRRegisterClass(S.getRegClass(Low)))
    return false;
  S.setVectorRegHints(Low, ZGPURI::RegMustVec, 2, 0);
  S.UpdateValueMap(V, Low, 2);
  return true;
}

/// Hints every run of registers in a row as a group of its own.
static void hintRuns(ZGPUFastISel &S, ArrayRef<Register> Regs, unsigned HintType) {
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

static Register createRegsForValue(ZGPUFastISel &S, const Value *V, const TargetRegisterClass *RC,
                                   unsigned HintType) {
  unsigned ID = getIntrinsicID(V);
  bool ReuseRegs =
      HintType || (ID != Intrinsic::zgpu_iload_component && ID != Intrinsic::zgpu_fload_component);
  if (!HintType)
    HintType = ZGPURI::RegMayVec;

  unsigned Count = S.getNumRegsForValue(V);
  auto Combine = find_if(V->users(), [](const User *U) { return isCombineCall(U); });
  if (Count >= 2 || Combine == V->user_end()) {
    Register First = S.createResultRegs(RC, Count, HintType);
    S.UpdateValueMap(V, First, 1);
    return First;
  }

  // V is one of several scalars that want registers in a row: all of them get theirs now.
  auto *Call = cast<CallInst>(*Combine);
  bool LookupComplete = true;
  if (!ReuseRegs)
    for (unsigned I = 1; I < Call->arg_size() && LookupComplete; ++I)
      LookupComplete = S.lookUpRegForValue(Call->getArgOperand(I)) ||
                       !S.lookUpRegForValue(Call->getArgOperand(I - 1));

  SmallVector<Register, 8> Regs;
  bool KeptOne = false;
  for (const Value *Arg : Call->args()) {
    Register Reg = S.lookUpRegForValue(Arg);
    if (Reg && (LookupComplete || !Reg.isVirtual() || S.getHintType(Reg))) {
      KeptOne = true;
    } else if (!Reg && isa<ConstantFP>(Arg)) {
      Reg = materializeFP(S, S.getLegalVT(Arg->getType()), cast<ConstantFP>(Arg));
    } else if (isa<Constant>(Arg) || (!Reg && getPromotedLdcReg(S, *Arg))) {
      Reg = Register(); // no instruction would write it
    } else {
      Reg = S.MRI.createVirtualRegister(RC);
      S.UpdateValueMap(Arg, Reg, 1);
    }
    Regs.push_back(Reg);
  }

  Register First = Regs.front(), Last = Regs.back();
  if (KeptOne)
    hintRuns(S, Regs, HintType);
  else if (Regs.size() <= 4 && First && Last)
    for (Register Reg : Regs)
      if (Reg)
        S.setRegAllocationHint(Reg, HintType, ((Last - Reg) & 0xFF) | ((Reg - First) & 0xFF) << 8);
  return S.lookUpRegForValue(V);
}

static Register createRegForValue(ZGPUFastISel &S, const Value *V, const TargetRegisterClass *RC,
                                  bool ExprAsValue) {
  if (isa<ConstantExpr>(V) && ExprAsValue) {
    Register First =
        S.createResultRegs(S.getRegClassForType(V->getType()->getScalarType()),
                           getNumRegComponents(S.getLegalVT(V->getType())), ZGPURI::RegMustVec);
    S.UpdateValueMap(V, First, 1);
    return First;
  }

  auto *Alloca = dyn_cast<AllocaInst>(V);
  if (Alloca && !S.FuncInfo.StaticAllocaMap.count(Alloca))
    assert(false && "Need to investigate when and why this code is needed");
  if (Alloca || isa<Constant>(V)) {
    if (S.NoLocalValueArea)
      return materializeRegForValue(S, V);
    assert(S.FuncInfo.MBB && "a variable of the program can't be made by instructions");
    auto Saved = S.enterLocalValueArea();
    Register Reg = materializeRegForValue(S, V);
    S.leaveLocalValueArea(Saved);
    return Reg;
  }

  Type *Ty = V->getType();
  if (auto *Array = dyn_cast<ArrayType>(Ty)) {
    assert(Array->getNumElements() == 1 && "only arrays of one element are values");
    Register Reg = S.MRI.createVirtualRegister(S.getRegClassForType(Array->getElementType()));
    S.UpdateValueMap(V, Reg, 1);
    return Reg;
  }
  if (Ty->isStructTy()) {
    Register Reg = createRegsForStruct(S, V);
    S.UpdateValueMap(V, Reg, 1);
    return Reg;
  }
  if (!isa<Instruction>(V))
    assert(false && "Cannot create virtual registers for Value object");
  if (Ty->isVoidTy())
    return Register();

  EVT VT = S.getLegalVT(Ty);
  unsigned HintType = VT.isVector() || (!RC && VT == MVT::i64) ? ZGPURI::RegMustVec : 0;
  if (!RC)
    RC = VT.isVector() ? S.getRegClassForScalarVT(getRegComponentVT(VT))
                       : S.getRegClassForScalarVT(VT);
  unsigned ID = getIntrinsicID(V);
  if (ID == Intrinsic::zgpu_compose_i64 && !S.Is64Bit)
    HintType = 0;
  else if (ID && tryPairComposeI64(S, V, HintType))
    return S.lookUpRegForValue(V);
  else if (!ID && VT.isVector() && !(isa<CallInst>(V) && cast<CallInst>(V)->isInlineAsm()))
    HintType = 0;
  return createRegsForValue(S, V, RC, HintType);
}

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
    getSymbolValueReg(*this, G);
    return getRegForGetRegCall(*this, cast<Instruction>(V));
  }
  case Intrinsic::zgpu_ldc:
  case Intrinsic::zgpu_scalar_ldc:
  case Intrinsic::not_intrinsic:
    if (Register Reg = getPromotedLdcReg(*this, *V))
      return Reg;
    break;
  case Intrinsic::zgpu_alloc_temp_regs:
    return getAllocTempRegs(*this, *cast<Instruction>(V));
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
    if (Register Reg = getSymbolValueReg(*this, G, AssignReg))
      return Reg;

  if (!OwnMapMode && (Known = lookUpRegForValue(V)))
    return Known;
  if (OwnMapMode && isa<PHINode>(V))
    RC = nullptr;
  if (AssignReg && !isa<Constant>(V)) {
    UpdateValueMap(V, AssignReg, 1);
    return AssignReg;
  }
  return createRegForValue(*this, V, RC, ExprAsValue);
}

unsigned addFoldedUses(ZGPUFastISel &S, const Instruction &I, int Delta) {
  uint32_t &Flags = S.getRecord(I).Flags;
  uint32_t Count = (Flags + Delta) & SelectionRecord::FoldedUses;
  Flags = (Flags & ~SelectionRecord::FoldedUses) | Count;
  return Count;
}

bool useCountDiffers(ZGPUFastISel &S, const Instruction &I, bool CountAll) {
  unsigned Uses = count_if(I.users(), [&](const User *U) { return CountAll || !isCombineCall(U); });
  return (S.lookUpRecord(I).Flags & SelectionRecord::FoldedUses) != Uses;
}

//===----------------------------------------------------------------------===//
// Classes
//===----------------------------------------------------------------------===//

EVT roundExtendedIntegerVT(ZGPUFastISel &S, EVT VT) {
  if (VT.isSimple() || !VT.isInteger())
    return VT;
  unsigned Bits = VT.getScalarSizeInBits();
  unsigned Rounded = std::max<unsigned>(8, PowerOf2Ceil(Bits));
  if (Bits == Rounded)
    return VT;
  EVT Scalar = EVT::getIntegerVT(S.Context, Rounded);
  return VT.isVector() ? EVT::getVectorVT(S.Context, Scalar, VT.getVectorNumElements()) : Scalar;
}

const TargetRegisterClass *ZGPUFastISel::getRegClassForScalarVT(EVT VT) {
  assert(!VT.isVector() && "No register class available only for scalar types!");
  VT = roundExtendedIntegerVT(*this, VT);
  return VT == MVT::i64 ? &ZGPU::FullRCRegClass : TLI.getRegClassFor(VT.getSimpleVT());
}

const TargetRegisterClass *ZGPUFastISel::getRegClassForType(Type *Ty) {
  return getRegClassForScalarVT(getLegalVT(Ty));
}

//===----------------------------------------------------------------------===//
// Questions
//===----------------------------------------------------------------------===//

bool isHalfType(ZGPUFastISel &S, Type *Ty) {
  EVT VT = S.getLegalVT(Ty);
  return VT == MVT::i16 || VT == MVT::f16;
}

bool isHalfPrecisionReg(const ZGPUFastISel &S, Register Reg) {
  const TargetRegisterClass *RC = S.getRegClass(Reg);
  return RC == &ZGPU::HalfRCRegClass || RC == &ZGPU::HalfCCRegClass;
}

bool isMainShaderEntryBlock(const ZGPUFastISel &S, const MachineBasicBlock &MBB) {
  const MachineBasicBlock *PreambleEndBB =
      getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PREAMBLE) ? getPreamble(*S.MF) : nullptr;
  if (!PreambleEndBB)
    return S.FuncInfo.MBBMap.lookup(&S.FuncInfo.Fn->getEntryBlock()) == &MBB;
  assert(PreambleEndBB->succ_begin() + 1 == PreambleEndBB->succ_end());
  return *PreambleEndBB->succ_begin() == &MBB;
}

} // namespace zgpu
