//===- Addresses.cpp - Pointers -------------------------------------------===//
//
// computeAddress walks from a pointer to what it is made of and folds all that it
// meets into one address: a base and a displacement.
//
//   getelementptr {i32, i32}, p, 0, 1   =>   p + 4
//
// The walk ends at a stack object, at a global or at a value that has to be in a
// register. Before an instruction is built, the steps at the end of this file bring
// the address into a form that it accepts.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Addresses.h"
#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Registers.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/CodeGen/ISDOpcodes.h"
#include "llvm/IR/Operator.h"

using namespace llvm;

namespace zgpu {

namespace {
// Breaks pointers down into addresses and selects the pointer operators that remain.
// computeAddress collects what it strips off in a ZGPUAddressMode, which its helpers share and
// which has room for one base. foldAddress takes a step at a time and answers with an AddressStep:
// Next means that V was replaced by its source, Done that AM is complete, Base that V itself has
// to supply the base, Failed that AM is of no use. Afterwards redirectLocalAddress,
// rebaseDisplacement and widenAddressTo64 change AM in place, and addAddressOperands writes it out
// as operands.
enum class AddressStep { Next, Base, Done, Failed };
}

//===----------------------------------------------------------------------===//
// Folding a pointer into an address
//===----------------------------------------------------------------------===//

/// Adds Offset when the sum still fits.
static bool addDisplacement(ZGPUAddressMode &AM, int64_t Offset, unsigned MaxDispBits) {
  // The sum is checked before it is stored, so a refused offset leaves AM as it was and the caller
  // can go on with the old displacement. With 13 bits the range is -4096 to 4095: 4088 + 4 is
  // taken, 4092 + 4 is not. A MaxDispBits of 0 refuses every offset, even 0.
  int64_t Sum = AM.Disp + Offset;
  if (MaxDispBits == 0 || !isIntN(MaxDispBits, Sum))
    return false;
  AM.Disp = Sum;
  return true;
}

/// The offset that an address calculation gets as a pointer.
static Optional<int64_t> getConstantOffset(const Value *V, const DataLayout &DL) {
  // Three forms count as constant: null, an integer literal cast to a pointer, and a getelementptr
  // on null with constant indices. Index 3 into i32 on null gives 12. None tells the caller not to
  // fold.
  if (isa<ConstantPointerNull>(V))
    return 0;
  auto *Op = dyn_cast<Operator>(V);
  if (!Op)
    return None;
  if (Op->getOpcode() == Instruction::IntToPtr)
    if (auto *Int = dyn_cast<ConstantInt>(Op->getOperand(0)))
      return Int->getSExtValue();
  if (auto *GEP = dyn_cast<GEPOperator>(V)) {
    // accumulateConstantOffset wants an APInt exactly as wide as the index type of the pointer.
    APInt Offset(DL.getIndexTypeSizeInBits(GEP->getType()), 0);
    if (isa<ConstantPointerNull>(GEP->getPointerOperand()) &&
        GEP->accumulateConstantOffset(DL, Offset))
      return Offset.getSExtValue();
  }
  return None;
}

// Takes a getelementptr as a whole or not at all. When its indices are constant and the sum fits,
// V moves on to the pointer operand; otherwise the result of the getelementptr becomes the base,
// and AM.Disp keeps what was folded before. For p + i * 4 + 8, written as two getelementptrs, the
// outer one leaves 8 in AM.Disp and the inner one gets the register.
static AddressStep foldGEP(ZGPUFastISel &S, const Value *&V, ZGPUAddressMode &AM,
                           unsigned MaxDispBits, bool UseAliasBase) {
  auto *GEP = cast<GEPOperator>(V);
  // A vector of pointers has no single address.
  if (!GEP->getType()->isPointerTy())
    return AddressStep::Failed;
  if (AM.BaseReg)
    return AddressStep::Done;

  // A buffer of which another name is bound to registers.
  const Value *Pointer = GEP->getPointerOperand();
  ZGPUSymbolRegInfo Symbol, Alias;
  if (UseAliasBase && isa<GlobalValue>(Pointer) &&
      S.ZTM.Symbols.getSymbolRegByValue(Pointer, Symbol) && Symbol.aux) {
    auto *AliasGV = reinterpret_cast<const GlobalValue *>(Symbol.aux);
    if (!S.ZTM.Symbols.getSymbolRegByValue(AliasGV, Alias) ||
        (Alias.flags & ZGPUSymbolRegInfo::OwnVec4))
      return AddressStep::Failed;
    AM.BaseType = ZGPUAddressMode::RegBase;
    AM.BaseReg = ZGPU::fromStableReg(Alias.hwReg);
    // With GV set, addAddressOperands emits the alias together with the displacement instead of a
    // plain immediate.
    AM.GV = AliasGV;
    return AddressStep::Done;
  }

  APInt Offset(S.DL.getIndexTypeSizeInBits(GEP->getType()), 0);
  // The order matters: with a variable index Offset is incomplete, and addDisplacement, which
  // changes AM, must not see it.
  if (GEP->accumulateConstantOffset(S.DL, Offset) &&
      addDisplacement(AM, Offset.getSExtValue(), MaxDispBits)) {
    V = Pointer;
    return AddressStep::Next;
  }
  // V is still the getelementptr here. A register that it already has is taken before
  // getRegForValue is asked for one.
  AM.BaseReg = S.lookUpRegForValue(V);
  if (!AM.BaseReg)
    AM.BaseReg = S.getRegForValue(V);
  assert(AM.BaseReg && " Error in lowering gep \n");
  AM.BaseType = ZGPUAddressMode::RegBase;
  return AddressStep::Done;
}

/// Folds V into AM when it can, and then makes V what it was computed from.
static AddressStep foldAddress(ZGPUFastISel &S, const Value *&V, ZGPUAddressMode &AM,
                               unsigned MaxDispBits, bool UseAliasBase, bool Top) {
  // AM.AddressSpace stays the same during the walk, so widths are compared with the pointer that
  // the access uses and not with the V of this step.
  const unsigned PointerBits = S.TLI.getPointerTy(S.DL, AM.AddressSpace).getSizeInBits();
  auto GetBits = [&](const Value *X) { return S.getLegalVT(X->getType()).getSizeInBits(); };
  auto *Op = dyn_cast<Operator>(V);
  const unsigned Opcode = Op ? Op->getOpcode() : 0;

  switch (Opcode) {
  case Instruction::GetElementPtr:
    return foldGEP(S, V, AM, MaxDispBits, UseAliasBase);

  case Instruction::BitCast: {
    auto *To = dyn_cast<PointerType>(Op->getType());
    auto *From = dyn_cast<PointerType>(Op->getOperand(0)->getType());
    if (To && From && To->getAddressSpace() != From->getAddressSpace())
      return AddressStep::Base;
    V = Op->getOperand(0);
    return AddressStep::Next;
  }

  case Instruction::IntToPtr:
    // A wider integer loses its upper bits in the cast, so the source is not the same address.
    // With 32-bit pointers, a 64-bit integer ends the walk and the cast itself becomes the base.
    if (GetBits(Op->getOperand(0)) > PointerBits)
      return AddressStep::Base;
    V = Op->getOperand(0);
    return AddressStep::Next;

  case Instruction::PtrToInt:
    // The reverse case: an integer narrower than the pointer has dropped bits that its source
    // still has.
    if (PointerBits > GetBits(V))
      return AddressStep::Base;
    V = Op->getOperand(0);
    return AddressStep::Next;

  case Instruction::Call: {
    if (!Intrinsic::isAddressCalculation(getIntrinsicID(V)))
      return AddressStep::Base;
    auto *Call = cast<CallInst>(V);
    Optional<int64_t> Offset = getConstantOffset(Call->getArgOperand(1), S.DL);
    // addDisplacement is the last test because it changes AM; after a refusal the call is used as
    // the base, and its offset must not be counted too.
    if (!Offset || GetBits(V) > PointerBits || !addDisplacement(AM, *Offset, MaxDispBits))
      return AddressStep::Base;
    // Top holds for the value that the walk began with, not for calls met further down.
    if (Top)
      addFoldedUses(S, *Call, 1);
    V = Call->getArgOperand(0);
    return AddressStep::Next;
  }

  case Instruction::Add:
  case Instruction::Sub:
  case Instruction::Or: {
    auto *Int = dyn_cast<ConstantInt>(Op->getOperand(1));
    // An or adds when both sides have no set bit in common: if x is a multiple of 16, x | 4 equals
    // x + 4. If bit 2 of x may be set, the walk ends. The constant is looked for in operand 1, so
    // 4 + x is not folded.
    if (!Int || GetBits(V) > PointerBits ||
        (Opcode == Instruction::Or && !MaskedValueIsZero(Op->getOperand(0), Int->getValue(), S.DL)))
      return AddressStep::Base;
    // sub x, 8 counts as -8, the same as add x, -8.
    int64_t Offset = Opcode == Instruction::Sub ? -Int->getSExtValue() : Int->getSExtValue();
    if (!addDisplacement(AM, Offset, MaxDispBits))
      return AddressStep::Base;
    V = Op->getOperand(0);
    return AddressStep::Next;
  }

  case Instruction::Alloca: {
    // An alloca in StaticAllocaMap has a fixed frame index, and the displacement gathered so far
    // stays beside it. The others get their address at run time and need a register.
    auto Slot = S.FuncInfo.StaticAllocaMap.find(cast<AllocaInst>(V));
    if (Slot == S.FuncInfo.StaticAllocaMap.end())
      return AddressStep::Base;
    AM.BaseType = ZGPUAddressMode::FrameIndexBase;
    AM.FrameIndex = Slot->second;
    return AddressStep::Done;
  }

  default:
    return AddressStep::Base;
  }
}

/// Blocks that were selected before have registers only for what somebody wanted then. When the way
/// from V leads to a value without one, the address ends at the last value that has one. Adds up
/// the displacement until there; null when there is no such problem.
static const Value *findFoldingEnd(ZGPUFastISel &S, const Value *V, ZGPUAddressMode &AM,
                                   unsigned MaxDispBits) {
  // Say another block computes q = p + 16 and only q got a register, and this block loads from q +
  // 8. Walking on to p would give p + 24 with a base that nobody filled, so the answer is q with a
  // displacement of 8.
  const BasicBlock *Current = S.FuncInfo.MBB->getBasicBlock();
  const Value *End = nullptr;
  int32_t EndDisp = 0;
  // The walk adds to a copy; AM changes only when an end is found.
  ZGPUAddressMode Trial = AM;
  for (;;) {
    auto *I = dyn_cast<Instruction>(V);
    const bool IsForeign = I && !isa<AllocaInst>(I) && I->getParent() != Current;
    if (IsForeign && S.lookUpRegForValue(I)) {
      End = I;
      EndDisp = Trial.Disp;
    }
    auto *GEP = dyn_cast<GEPOperator>(V);
    // Integers and vectors have no index width of their own, so that of an i8 pointer stands in.
    // The APInt then goes unused, because neither is folded here.
    APInt Offset(S.DL.getIndexTypeSizeInBits(
                     V->getType()->isPointerTy() ? V->getType() : Type::getInt8PtrTy(S.Context)),
                 0);
    if (GEP && !GEP->getType()->isVectorTy() && GEP->accumulateConstantOffset(S.DL, Offset) &&
        addDisplacement(Trial, Offset.getSExtValue(), MaxDispBits)) {
      V = GEP->getPointerOperand();
      continue;
    }
    if (isa<BitCastOperator>(V) && V->getType()->isPointerTy()) {
      V = cast<Operator>(V)->getOperand(0);
      continue;
    }
    // V can't be looked through any further. An end is needed when this last value comes from
    // another block and has no register while one passed on the way has; otherwise null lets
    // computeAddress do its normal walk.
    if (!IsForeign || !End || S.lookUpRegForValue(I))
      return nullptr;
    AM.Disp = EndDisp;
    return End;
  }
}

// Makes the register of V the base. AM.Disp stays valid because it counts from V. A base register
// that is already set means failure, since there is no room for a second one.
static bool useValueAsBase(ZGPUFastISel &S, const Value *V, ZGPUAddressMode &AM,
                           unsigned MaxDispBits) {
  if (AM.BaseReg)
    return false;
  const EVT VT = S.getLegalVT(V->getType());
  const unsigned Count = S.getNumRegsForValue(V);
  const bool IsWideGlobal = Count > 1 && S.Is64Bit && AM.AddressSpace == AddressSpace::Global;
  // Literals become plain integers before they get a register. Null takes 64 bits when it fills
  // more than one register, an integer literal when it is a wide global address.
  if (isa<ConstantPointerNull>(V))
    V = ConstantInt::get(Type::getIntNTy(S.Context, Count > 1 ? 64 : 32), 0);
  else if (auto *Int = dyn_cast<ConstantInt>(V))
    V = ConstantInt::get(Type::getIntNTy(S.Context, IsWideGlobal ? 64 : 32), Int->getZExtValue());

  AM.BaseReg = S.getRegForValue(V);
  if (!AM.BaseReg)
    return false;
  // addAddressOperands names the upper half as BaseReg + 1, so the registers are hinted as a
  // vector. A physical register is already fixed and gets no hint.
  if (IsWideGlobal && AM.BaseReg.isVirtual())
    S.setVectorRegHints(AM.BaseReg, ZGPURI::RegMustVec, Count, 0);
  AM.BaseType = ZGPUAddressMode::RegBase;
  // The folds check every sum, so a displacement that is too large came in with AM. This has to
  // precede the moves below, as rebaseDisplacement replaces AM.BaseReg.
  if (MaxDispBits && !isIntN(MaxDispBits, AM.Disp))
    rebaseDisplacement(S, AM);
  if (IsWideGlobal)
    copyConstRegOperand(S, AM.BaseReg, /*IsPair=*/true);
  else
    S.moveToGPR(AM.BaseReg, VT);
  return true;
}

bool computeAddress(ZGPUFastISel &S, const Value *V, ZGPUAddressMode &AM, bool GVOnly,
                    unsigned MaxDispBits, bool UseAliasBase, unsigned Depth) {
  // For an integer V, or with Depth above 0, the address space is the one that the caller has put
  // into AM.
  if (Depth == 0 && V->getType()->isPointerTy())
    AM.AddressSpace = V->getType()->getPointerAddressSpace();
  // Comes before the walk, which would fold past the last value that has a register.
  if (const Value *End = findFoldingEnd(S, V, AM, MaxDispBits))
    return useValueAsBase(S, End, AM, MaxDispBits);
  // For inttoptr(add(ptrtoint p, 12)) the cast, the addition and the inner cast each answer Next
  // and leave 12 in AM.Disp; an argument p then answers Base and gets a register. UseAliasBase
  // holds for the first step alone.
  for (;; ++Depth, UseAliasBase = false) {
    switch (foldAddress(S, V, AM, MaxDispBits, UseAliasBase, Depth == 0)) {
    case AddressStep::Next:
      continue;
    case AddressStep::Done:
      return true;
    case AddressStep::Failed:
      return false;
    case AddressStep::Base:
      break;
    }
    auto *GV = dyn_cast<GlobalValue>(V);
    // The global stays symbolic: AM.GV and AM.Disp describe the address, and no register is spent
    // on it.
    if (GV && GVOnly) {
      AM.GV = GV;
      return true;
    }
    return (GV && useGlobalAsBase(S, *GV, AM)) || useValueAsBase(S, V, AM, MaxDispBits);
  }
}

/// False for a global whose address is an ordinary value.
bool useGlobalAsBase(ZGPUFastISel &S, const GlobalValue &GV, ZGPUAddressMode &AM) {
  // These globals are reached through the register that the symbol table binds to them. Without a
  // binding AM is still unchanged, so computeAddress can fall back on useValueAsBase.
  if (GV.getAddressSpace() == AddressSpace::Constant ||
      (GV.getAddressSpace() == AddressSpace::Global &&
       (S.ShaderKindFlags & ZGPUFastISel::OpenCLModule))) {
    ZGPUSymbolRegInfo Symbol;
    if (!S.ZTM.Symbols.getSymbolRegByValue(&GV, Symbol))
      return false;
    AM.BaseType = ZGPUAddressMode::RegBase;
    AM.BaseReg = ZGPU::fromStableReg(Symbol.hwReg);
    return true;
  }
  // In the remaining cases the address is a symbol that is moved into a new register; the upper
  // half of a pair becomes 0.
  unsigned Count = getNumRegComponents(S.getLegalVT(GV.getType()));
  AM.BaseType = ZGPUAddressMode::RegBase;
  AM.BaseReg = S.createResultRegs(&ZGPU::FullRCRegClass, Count, ZGPURI::RegMustVec);
  S.emit(ZGPU::IMOVri, AM.BaseReg).addGlobalAddress(&GV).addImm(Mod::ComponentX);
  if (Count > 1)
    S.emit(ZGPU::IMOVri, AM.BaseReg + 1).addImm(0).addImm(Mod::ComponentX);
  return true;
}

//===----------------------------------------------------------------------===//
// Pointer operators
//===----------------------------------------------------------------------===//

/// Is V an offset into promoted data for all who use it?
static bool isOffsetForAllUsers(const User &V) {
  // One user that lacks the metadata or isn't an instruction decides against it. Without users the
  // answer is true.
  return all_of(V.users(), [](const User *U) {
    auto *I = dyn_cast<Instruction>(U);
    return I && I->getMetadata(ModuleName::PromoteToBuffer);
  });
}

/// The cast changes nothing: its value is its source, unless that is in another class.
static Register finishPointerCast(ZGPUFastISel &S, const User &V, Register Src, EVT SrcVT,
                                  EVT DstVT) {
  // V is mapped to Src here, so both share a register and no instruction is needed. With i64 on
  // either side the classes aren't compared.
  if (SrcVT == MVT::i64 || DstVT == MVT::i64 ||
      S.getRegClass(Src) == S.getRegClassForScalarVT(DstVT)) {
    S.UpdateValueMap(&V, Src, getNumRegComponents(DstVT));
    return Src;
  }
  Register Dst = S.getRegForValue(&V, nullptr, Register(), /*ExprAsValue=*/true);
  S.buildInstr_r(S.TII.getMoveOpcodeForVT(DstVT), Dst, Src, 0);
  return Dst;
}

// Goes from the special cases to the general one. Past the size test source and result are equally
// wide, so the rest shares or copies registers and converts nothing.
static Register selectPointerCast(ZGPUFastISel &S, const User &V) {
  const Value *Operand = V.getOperand(0);
  const EVT SrcVT = S.getLegalVT(Operand->getType()), DstVT = S.getLegalVT(V.getType());
  const unsigned Count = getNumRegComponents(SrcVT);

  if (isa<IntToPtrInst>(V) && isOffsetForAllUsers(V)) {
    Register Src = S.getRegForValue(Operand), Dst = S.getRegForValue(&V);
    if (Src != Dst)
      for (unsigned I = 0; I != Count; ++I)
        S.emit(TargetOpcode::COPY, Dst + I).addReg(Src + I);
    return Dst;
  }
  if (SrcVT.getSizeInBits() != DstVT.getSizeInBits()) {
    // Pointers are unsigned: 32 bits that become 64 get zeros on top.
    bool Narrower = DstVT.getSizeInBits() < SrcVT.getSizeInBits();
    if (!selectCast(S, V, Narrower ? ISD::TRUNCATE : ISD::ZERO_EXTEND))
      return Register();
    return S.getRegForValue(&V, nullptr, Register(), /*ExprAsValue=*/true);
  }

  if (auto *GV = dyn_cast<GlobalValue>(Operand)) {
    if (S.ZTM.Globals.isPromotedGlobalByUses(GV)) {
      // Its elements lie in constant registers; addresses are offsets from the first one.
      Register Zero = S.createResultRegs(&ZGPU::FullRCRegClass, Count, ZGPURI::RegMustVec);
      for (unsigned I = 0; I != Count; ++I)
        S.emit(ZGPU::IMOVri, Zero + I).addImm(0).addImm(0);
      S.UpdateValueMap(&V, Zero, Count);
      return Zero;
    }
    // The cast becomes another name for the register of the global. A global that is promoted in
    // neither way drops out of this branch and reaches the general case at the end.
    if (S.ZTM.Globals.isPromotedGlobal(GV)) {
      Register Reg = S.getRegForValue(GV);
      S.moveToGPR(Reg, SrcVT);
      S.UpdateValueMap(&V, Reg, Count);
      return Reg;
    }
  } else if (S.Is64Bit && isa<Instruction>(V)) {
    const unsigned Needed = S.getNumRegsForValue(&V), Given = S.getNumRegsForValue(Operand);
    const bool IsAddress = isa<GetElementPtrInst>(Operand);
    Register Dst = S.getRegForValue(&V);
    // Shares the register of the operand. A getelementptr, or a bitcast with another number of
    // registers than V, is brought into Dst below instead.
    if (!IsAddress && (!isa<BitCastInst>(Operand) || Needed == Given)) {
      Register Src = S.getRegForValue(Operand);
      if (!Src)
        return Register();
      if (ZGPURI::isBindingHint(S.getHintType(Dst)) && Count == 2 && Src.isVirtual())
        S.setVectorRegHints(Src, ZGPURI::RegMustVec, 2, 0);
      return finishPointerCast(S, V, Src, SrcVT, DstVT);
    }
    // The low half is copied and the high half becomes 0.
    if (Needed > Given) {
      Register Src = S.getRegForValue(Operand);
      S.emit(TargetOpcode::COPY, Dst).addReg(Src);
      S.emit(ZGPU::IMOVri, Dst + 1).addImm(0).addImm(0);
      return Dst;
    }
    // Dst goes along with the request; if the operand comes back in it, nothing is left to copy.
    Register Src = S.getRegForValue(Operand, nullptr, Dst);
    if (!Src)
      return Register();
    if (Src == Dst)
      return finishPointerCast(S, V, Dst, SrcVT, DstVT);
    for (unsigned I = 0; I != Needed; ++I)
      S.emit(ZGPU::IMOVrr, Dst + I).addReg(Src + I).addImm(0);
    return Dst;
  }

  Register Src = S.getRegForValue(Operand);
  return Src ? finishPointerCast(S, V, Src, SrcVT, DstVT) : Register();
}

Register selectOperator(ZGPUFastISel &S, const Value *V, unsigned Opcode) {
  switch (Opcode) {
  case Instruction::GetElementPtr: {
    Register Reg = selectGetElementPtr(S, V);
    S.UpdateValueMap(V, Reg, 1);
    return Reg;
  }
  case Instruction::BitCast:
    selectBitCast(S, *cast<User>(V));
    return S.getRegForValue(V, nullptr, Register(), /*ExprAsValue=*/true);
  case Instruction::IntToPtr:
  case Instruction::PtrToInt:
    return selectPointerCast(S, *cast<User>(V));
  default:
    return Register();
  }
}

Register TargetMaterializeAlloca(ZGPUFastISel &S, const AllocaInst *Alloca) {
  ZGPUAddressMode AM;
  // Without an entry in the map the walk would not end at a frame index, and AM.FrameIndex would
  // mean nothing below.
  if (!S.FuncInfo.StaticAllocaMap.count(Alloca) || !computeAddress(S, Alloca, AM))
    return Register();
  const unsigned Count = S.getNumRegsForValue(Alloca);
  Register Reg = S.createResultRegs(&ZGPU::FullRCRegClass, Count, ZGPURI::RegMustVec);
  S.emit(ZGPU::IADDri, Reg).addFrameIndex(AM.FrameIndex).addImm(0).addImm(Mod::ComponentX);
  if (Count > 1)
    S.emit(ZGPU::IMOVri, Reg + 1).addImm(0).addImm(Mod::ComponentX);
  return Reg;
}

//===----------------------------------------------------------------------===//
// Addresses that instructions accept
//===----------------------------------------------------------------------===//

void redirectLocalAddress(ZGPUFastISel &S, ZGPUAddressMode &AM) {
  // Needs an address whose BaseReg holds the offset into local memory. The start of that memory is
  // added to it, and AM.Disp stays as it is.
  if (AM.AddressSpace != AddressSpace::Local ||
      !S.ZTM.Functions.isLocalMemoryInGlobal(*S.FuncInfo.Fn))
    return;
  AM.AddressSpace = AddressSpace::Global;
  const TargetRegisterClass *Full = &ZGPU::FullRCRegClass;
  const unsigned Bytes = S.DL.getPointerSize(AddressSpace::Global);
  Register Address = S.createResultRegs(Full, Bytes / 4, ZGPURI::RegMustVec);
  S.buildInstr(ZGPU::IADDrr, Address, AM.BaseReg, S.ScratchLMBaseReg, 0);
  if (Bytes >= 8) {
    // The low sum is smaller than one of its parts when it has wrapped: 0x20 + 0xFFFFFFF0 gives
    // 0x10, so 1 is carried into the upper half.
    Register Carry = S.emitInst_rrr(ZGPU::UCMP32rr, Full, Address, AM.BaseReg, Source::imm(0), 0);
    S.buildInstr(ZGPU::IADDrr, Address + 1, Register(S.ScratchLMBaseReg + 1), Carry, 0);
  }
  AM.BaseReg = Address;
}

void rebaseDisplacement(ZGPUFastISel &S, ZGPUAddressMode &AM) {
  if (isIntN(DispBits, AM.Disp))
    return;
  const TargetRegisterClass *Full = &ZGPU::FullRCRegClass;
  const bool IsFrame = AM.BaseType == ZGPUAddressMode::FrameIndexBase;
  Register Low = AM.BaseReg, High;
  // A frame index isn't a register yet, and the additions below need one.
  if (IsFrame)
    Low = S.emitInst_rr(ZGPU::IADDri, Full, Source::frameIndex(AM.FrameIndex), Source::imm(0), 0);
  Register Disp = S.emitInst_r(ZGPU::IMOVri, Full, Source::imm(AM.Disp), 0);

  if (S.Is64Bit && (IsFrame || S.DL.getPointerSize(AM.AddressSpace) > 4)) {
    Register Pair = S.createResultRegs(Full, 2, ZGPURI::RegMustVec);
    S.buildInstr(ZGPU::IADDrr, Pair, Low, Disp, 0);
    if (IsFrame) {
      S.emit(ZGPU::IMOVri, Pair + 1).addImm(0).addImm(0);
    } else {
      // The sum is smaller than the old address when it has wrapped.
      High = AM.BaseReg + 1;
      Register Carry = S.emitInst_rrr(ZGPU::UCMP32rr, Full, Pair, Low, Source::imm(0), 0);
      // A negative displacement has an upper half of -1. For -5000 and a low half of 0x2000, the
      // low sum is 0xC78 with a carry of 1, so -1 and 1 cancel and the upper half stays. For a low
      // half of 0x100 nothing is carried and the upper half drops by one.
      if (AM.Disp < 0)
        High = S.emitInst_rr(ZGPU::IADDri, Full, High, Source::imm(-1), 0);
      S.buildInstr(ZGPU::IADDrr, Pair + 1, High, Carry, 0);
    }
    AM.BaseReg = Pair;
  } else {
    AM.BaseReg = S.emitInst_rr(ZGPU::IADDrr, Full, Low, Disp, 0);
  }
  // The base now contains the displacement, which would be added twice if it stayed in AM.
  AM.BaseType = ZGPUAddressMode::RegBase;
  AM.Disp = 0;
}

/// Spaces whose addresses take a pair of registers when global ones do.
static bool isWideSpace(unsigned Space) {
  return Space == AddressSpace::Global || Space == AddressSpace::Constant ||
         Space == AddressSpace::Generic;
}

// Where such a space has 32-bit pointers, the base is one register, but addAddressOperands reads
// BaseReg + 1 too when Is64 is set. This makes the pair; a base that is already 64 bits wide is
// left alone.
void widenAddressTo64(ZGPUFastISel &S, ZGPUAddressMode &AM) {
  if (!S.Is64Bit || !isWideSpace(AM.AddressSpace) ||
      S.TLI.getPointerTy(S.DL, AM.AddressSpace) != MVT::i32)
    return;
  Register Pair = S.createResultRegs(&ZGPU::FullRCRegClass, 2, ZGPURI::RegMustVec);
  S.emit(ZGPU::ZEROINIT_HIREG).addDef(Pair).addDef(Pair + 1).addReg(AM.BaseReg).addImm(0).addImm(0);
  AM.BaseReg = Pair;
}

// The order of operands is fixed: base, upper half of a wide base, displacement. A pair r with a
// displacement of 4 gives r, r + 1, 4. An immediate address is a single operand and has no
// displacement after it.
InstrBuilder &addAddressOperands(ZGPUFastISel &S, InstrBuilder &MIB, const ZGPUAddressMode &AM,
                                 bool Is64) {
  switch (AM.BaseType) {
  case ZGPUAddressMode::ImmediateAddress:
    MIB.addImm(AM.Immediate);
    return MIB;
  case ZGPUAddressMode::FrameIndexBase:
    MIB.addFrameIndex(AM.FrameIndex).addImm(AM.Disp);
    return MIB;
  case ZGPUAddressMode::RegBase:
    MIB.addReg(AM.BaseReg);
    if (Is64 && isWideSpace(AM.AddressSpace)) {
      MIB.addReg(AM.BaseReg + 1);
      if (AM.BaseReg.isVirtual())
        S.setVectorRegHints(AM.BaseReg, ZGPURI::RegMustVec, 2, 0);
    }
    break;
  case ZGPUAddressMode::NoBase:
    break;
  }
  if (AM.GV)
    MIB.addGlobalAddress(AM.GV, AM.Disp);
  else
    MIB.addImm(AM.Disp);
  return MIB;
}

} // namespace zgpu
