//===- ZGPULiteralLoweringPromotion.cpp - Tables in constant registers ----===//
//
// While there is room, constant globals and the constant buffers of kernels move into
// constant registers as a whole. Here they get their places there, and every
// instruction that works with their addresses gets a mark: such an address is an
// offset into the registers from now on.
//
// A global of an OpenCL module that has no place for its contents gets one for its
// address.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/ZGPULiteralLowering.h"
#include "Backend/Target/Description/StableConstants.h"
#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/KernelResources.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/ADT/Statistic.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Operator.h"

#define DEBUG_TYPE "literal-lowering"

using namespace llvm;

namespace zgpu {

STATISTIC(NumPromotedArgs, "Number of kernel args promoted to constant ram");
STATISTIC(NumOtherArgs, "Number of kernel args NOT promoted to constant ram");

//===----------------------------------------------------------------------===//
// Uses
//===----------------------------------------------------------------------===//

/// What an instruction does with the address of something that shall move into registers.
enum class AddressUse { Reads, Computes, PassesOn, Forbids };

static AddressUse classifyUse(const Instruction &I) {
  switch (I.getOpcode()) {
  case Instruction::Load:
    return cast<LoadInst>(I).getPointerAddressSpace() == AddressSpace::Generic ? AddressUse::Forbids
                                                                               : AddressUse::Reads;
  case Instruction::GetElementPtr:
    return AddressUse::Computes;
  case Instruction::BitCast:
    return AddressUse::Computes;
  case Instruction::PHI:
    return AddressUse::PassesOn;
  case Instruction::Call:
    break;
  default:
    return AddressUse::Forbids;
  }
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_fload_component:
  case Intrinsic::zgpu_iload_component:
  case Intrinsic::zgpu_ldck:
  case Intrinsic::zgpu_ldibk:
    return AddressUse::Reads;
  case Intrinsic::zgpu_global_fget_reg: // the global names a register of its own
  case Intrinsic::zgpu_global_iget_reg:
  case Intrinsic::memcpy:
  case Intrinsic::memmove:
    return AddressUse::Forbids;
  default:
    break;
  }
  // A function with a body would take the offset for a pointer.
  const Function *Callee = cast<CallInst>(I).getCalledFunction();
  return Callee && Callee->isDeclaration() ? AddressUse::PassesOn : AddressUse::Forbids;
}

SmallVector<Instruction *, 8> collectPromotableUses(Value &V) {
  SmallVector<Instruction *, 8> Result;
  SmallVector<Value *, 16> Worklist{&V};
  SmallPtrSet<Value *, 16> Visited{&V};
  SmallVector<PHINode *, 4> Phis;
  while (!Worklist.empty()) {
    Value *W = Worklist.pop_back_val();
    auto *I = dyn_cast<Instruction>(W);
    if (I && I != &V) {
      AddressUse Use = classifyUse(*I);
      if (Use == AddressUse::Forbids)
        return {};
      if (Use != AddressUse::PassesOn)
        Result.push_back(I);
      if (Use == AddressUse::Reads)
        continue;
      if (auto *Phi = dyn_cast<PHINode>(I))
        Phis.push_back(Phi);
    } else if (auto *Expression = dyn_cast<ConstantExpr>(W)) {
      if (Expression->getOpcode() == Instruction::AddrSpaceCast)
        return {};
    }
    for (User *U : W->users()) {
      if (isa<GlobalVariable, ConstantAggregate>(U)) // somebody may find the address there
        return {};
      if (!isa<Instruction>(U) && !isa<ConstantExpr>(U))
        continue;
      auto *GEP = dyn_cast<GEPOperator>(U);
      if ((!GEP || GEP->getPointerOperand() == W) && Visited.insert(U).second)
        Worklist.push_back(U);
    }
  }
  for (PHINode *Phi : Phis)
    if (any_of(Phi->incoming_values(), [&](Value *In) { return !Visited.count(In); }))
      return {};
  return Result;
}

static uint64_t getReadAlignment(const Instruction &Read) {
  if (auto *Load = dyn_cast<LoadInst>(&Read))
    return Load->getAlign().value();
  const unsigned ID = getIntrinsicID(&Read);
  const bool IsComponent =
      ID == Intrinsic::zgpu_fload_component || ID == Intrinsic::zgpu_iload_component;
  auto *Bytes =
      IsComponent ? dyn_cast<ConstantInt>(cast<CallInst>(Read).getArgOperand(2)) : nullptr;
  return Bytes && !Bytes->isZero() ? Bytes->getZExtValue() : 4;
}

/// Do all reads take numbers of so many bits? 0: of any but bytes, which registers can't be read
/// by. None may begin in the middle of a register, as the members of packed structures do.
static bool readInWidth(ArrayRef<Instruction *> Uses, unsigned Bits) {
  return all_of(Uses, [Bits](const Instruction *I) {
    if (classifyUse(*I) != AddressUse::Reads || I->getType()->isVoidTy())
      return true; // the latter fill registers
    const unsigned Read =
        I->getModule()->getDataLayout().getTypeSizeInBits(I->getType()->getScalarType());
    if (getReadAlignment(*I) < std::min(Read / 8, 4u))
      return false;
    return Bits ? Read == Bits : Read >= 16;
  });
}

void ZGPULiteralLowering::markPromotedUses(ArrayRef<Instruction *> Uses, unsigned Count,
                                           unsigned First, unsigned Mode) {
  auto GetNumber = [&](unsigned N) -> Metadata * {
    return ConstantAsMetadata::get(ConstantInt::get(m_i32Ty, N));
  };
  LLVMContext &Context = m_module->getContext();
  MDNode *Place = MDNode::get(Context, {GetNumber(First), GetNumber(Count), GetNumber(Mode)});
  MDNode *Number = MDNode::get(Context, {GetNumber(First)});
  for (Instruction *I : Uses) {
    const unsigned ID = getIntrinsicID(I);
    if (ID == Intrinsic::zgpu_ldibk || ID == Intrinsic::zgpu_ldck)
      I->setMetadata(ModuleName::ArgId, Number);
    else
      I->setMetadata(ModuleName::PromoteToBuffer, Place);
  }
}

//===----------------------------------------------------------------------===//
// Globals
//===----------------------------------------------------------------------===//

/// Bits: the size of the scalars in T.
bool ZGPULiteralLowering::isPromotableType(Type *T, unsigned &Bits) const {
  while (T->isArrayTy() || T->isVectorTy())
    T = T->getContainedType(0);
  if (T->isStructTy() || T->isPointerTy())
    return false;
  Bits = T->getScalarSizeInBits();
  assert(Bits && "int/float is expected and 16/32 are supported");
  // Graphics shaders have a full register for each scalar, which a read of 16 bits would miss.
  return Bits == 32 || (Bits == 16 && !isOwnGraphicsModule(Language));
}

/// Returns the slots that the contents take: 0 when there is no place for them, -1 when G isn't
/// meant to move at all. Forced gives G a place for its address then.
int ZGPULiteralLowering::promoteGlobal(GlobalVariable &G, int64_t &Budget, unsigned &NextSlot,
                                       bool Forced) {
  const unsigned Space = G.getAddressSpace();
  const bool IsPlainConstant = Space == AddressSpace::Private && !isCLModule && G.isConstant();
  const bool IsEligible =
      Space == AddressSpace::Global || ((Space == AddressSpace::Constant || IsPlainConstant) &&
                                        !(m_isGraphics && writesLiteralsInPreamble()));
  if (G.use_empty() || !IsEligible)
    return -1;

  const DataLayout &DL = m_module->getDataLayout();
  Type *T = G.getValueType();
  unsigned Bits = 0, Count = 0, Slots = 0;
  bool Fits = T->isSized() && isPromotableType(T, Bits);
  if (Fits) {
    const unsigned Bytes = DL.getTypeAllocSize(T);
    Count = Bytes * 8 / Bits;
    Slots = Bits < 32 ? divideCeil(Count, 2) : Count;
    Fits = Budget > int64_t(Slots);
  }
  if (!Fits && !Forced)
    return -1;

  const SmallVector<Instruction *, 8> Uses =
      Fits ? collectPromotableUses(G) : SmallVector<Instruction *, 8>();
  if (!Uses.empty() && readInWidth(Uses, Bits)) {
    const unsigned First = NextSlot * (32 / Bits);
    markPromotedUses(Uses, Count, First, /*Mode=*/0);
    m_targetMachine->Globals.addPromotedGlobal(G, Count, Bits | uint64_t(First) << 32);
    NextSlot += Slots;
    m_targetMachine->Constants.recordConstRegUse(ZGPU::FirstStableFull + NextSlot - 1);
    Budget -= Slots;
    return Slots;
  }
  if (!Forced)
    return 0;

  constexpr uint64_t IsAddress = uint64_t(1) << 32;
  const unsigned PointerSlots = getTargetTriple(m_module->getContext()).is64Bit() ? 2 : 1;
  m_pointerSlot = alignTo(m_pointerSlot, m_pointerAlign);
  m_targetMachine->Globals.addPromotedGlobal(G, PointerSlots | IsAddress,
                                             uint64_t(m_pointerSlot) << 32);
  m_targetMachine->Constants.recordConstRegUse(ZGPU::FirstStableFull + m_pointerSlot +
                                               PointerSlots - 1);
  m_pointerSlot += PointerSlots;
  return 0;
}

//===----------------------------------------------------------------------===//
// Kernel arguments
//===----------------------------------------------------------------------===//

unsigned ZGPULiteralLowering::placeKernelArguments(std::vector<KernelArgConstInfo> &Records) {
  unsigned ArgumentEnd = 0;
  planKernelArgConstants(*m_targetMachine, *m_module, m_pointerSlot,
                         m_targetMachine->Arguments.KernelSymbolConstStart, ArgumentEnd, &Records,
                         /*EstimateOnly=*/false);
  return ArgumentEnd;
}

/// Lays out the constant registers of an OpenCL module. Returns the slots left for literals.
unsigned ZGPULiteralLowering::promoteKernelArguments() {
  assert(isCLModule && "Only expecting OpenCL to enter this method");
  if (m_module->empty())
    return 0;
  const ZGPUTargetMachine &TM = *m_targetMachine;
  std::vector<KernelArgConstInfo> Records;
  const unsigned ArgumentEnd = placeKernelArguments(Records);
  const unsigned Total = computeConstRegBudget(TM, *m_module);
  m_pointerAlign = std::min(4u, getConstsPerGlobal(TM, *m_module, Total));

  const bool SharesRegisters = usesEnqueueOrSubroutines(*m_module);
  const unsigned Granule = std::max(m_slotGranule, 1u), Base = alignTo(ArgumentEnd, Granule);
  const int64_t WholeBudget = int64_t(Total) - Base;
  int64_t Budget = WholeBudget;
  unsigned Offset = Base, MaxEnd = ArgumentEnd, KernelIndex = 0;
  for (KernelArgConstInfo &Record : Records) {
    if (Record.kernelIndex != KernelIndex) {
      KernelIndex = Record.kernelIndex;
      if (!SharesRegisters) {
        Offset = Base;
        Budget = WholeBudget;
      }
    }
    const unsigned Need = alignTo(Record.size, Granule);
    SmallVector<Instruction *, 8> Uses;
    if (Budget >= int64_t(Need))
      Uses = collectPromotableUses(const_cast<llvm::Argument &>(*Record.arg));
    if (Uses.empty() || !readInWidth(Uses, /*Bits=*/0)) {
      ++NumOtherArgs;
      continue;
    }
    markPromotedUses(Uses, Record.size, Record.argNumber, /*Mode=*/1);
    Record.promoted = 1;
    Record.offset = Offset;
    TM.Arguments.setKernelArgConstInfo(Record.argNumber, Record);
    Offset += Need;
    MaxEnd = std::max(MaxEnd, Offset);
    Budget -= Need;
    ++NumPromotedArgs;
  }

  const unsigned Start = alignTo(MaxEnd, 4), End = placePreambleConstants(Start);
  const unsigned FileBytes = getChipValue(ChipValue::ZV_CONST_FILE_BYTES);
  const int64_t Rest = FileBytes > End * 4 ? int64_t(Total) - End : 0;
  int64_t GlobalBudget = std::max<int64_t>(Rest - 4, 0);
  unsigned Next = alignTo(End, 4), Sum = 0;
  for (GlobalVariable &G : m_module->globals())
    Sum += std::max(promoteGlobal(G, GlobalBudget, Next, /*Forced=*/true), 0);
  TM.Constants.setConstRegCount(Sum);
  TM.Arguments.KernelArgConstEnd = std::max(End, Next);
  return std::max<int64_t>(GlobalBudget, 0);
}

} // namespace zgpu
