#include "Optimizer/Generic/GpuAA.h"
#include "Foundation/Context.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/NamedPointer.h"
#include "Foundation/SymbolInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Operator.h"
#include <cassert>

using namespace llvm;

namespace zgpu {

bool mayNamedAddrSpacesAlias(const Module &M, unsigned First, unsigned Second) {
  const NamedMDNode *Sets = M.getNamedMetadata(ModuleName::GlslAddrspaceAliasSet);
  if (!isNamedAddressSpace(First) || !isNamedAddressSpace(Second) || !Sets ||
      !Sets->getNumOperands())
    return false;

  bool HasFirst = false, HasSecond = false;
  for (const MDOperand &Operand : Sets->getOperand(0)->operands()) {
    auto *addrSpaceValConst = mdconst::dyn_extract_or_null<ConstantInt>(Operand);
    assert(addrSpaceValConst && "Invalid value for named addrspace");
    HasFirst |= addrSpaceValConst->getValue() == First;
    HasSecond |= addrSpaceValConst->getValue() == Second;
  }
  return HasFirst && HasSecond;
}

const GlobalVariable *findSymbol(const Module &M, const Type *PointerType, StringRef List) {
  const NamedMDNode *Bases = M.getNamedMetadata(ModuleName::NamedAddrspaceBases);
  const GlobalVariable *Base =
      Bases ? ZGPUNamedPointer::getAddrSpaceBase(PointerType, Bases) : nullptr;
  return isListed(M, List, Base) ? Base : nullptr;
}

bool isSharedSymbol(const Module &M, const Type *PointerType) {
  return findSymbol(M, PointerType, ModuleName::SymbolsShared);
}

bool canSpacesMeet(const Module &M, const Type *TypeA, const Type *TypeB) {
  const unsigned A = TypeA->getPointerAddressSpace(), B = TypeB->getPointerAddressSpace();
  for (unsigned Space : {A, B})
    if (Space == AddressSpace::Constant || Space == AddressSpace::UGPR)
      return false;
  if (isNamedAddressSpace(A) && isNamedAddressSpace(B))
    return mayNamedAddrSpacesAlias(M, A, B);
  // An address that the shader computes can lead into a buffer that may be other memory, too.
  if (A == AddressSpace::Global || B == AddressSpace::Global)
    if (const unsigned Other = A == AddressSpace::Global ? B : A; isNamedAddressSpace(Other))
      return mayNamedAddrSpacesAlias(M, Other, Other);
  if (isNamedAddressSpace(A) && B == AddressSpace::Local)
    return isSharedSymbol(M, TypeA);
  if (isNamedAddressSpace(B) && A == AddressSpace::Local)
    return isSharedSymbol(M, TypeB);
  return A == AddressSpace::Generic || B == AddressSpace::Generic;
}

SmallSet<unsigned, 8> findUniformSpaces(const Module &M) {
  SmallSet<unsigned, 8> Spaces;
  if (const NamedMDNode *Symbols = M.getNamedMetadata(ModuleName::SymbolsConst))
    for (const MDNode *Node : Symbols->operands()) {
      ZGPUSymbolInfo Symbol;
      ZGPUSymbolInfo::readFromMDNode(Node, Symbol);
      if (Symbol.Var && Symbol.Category == LGT_UNIFORM &&
          isNamedAddressSpace(Symbol.Var->getAddressSpace()))
        Spaces.insert(Symbol.Var->getAddressSpace());
    }
  return Spaces;
}

/// The address that a pointer holds in every run: a constant, plus constant offsets.
static Optional<int64_t> getConstantAddress(const Value *Pointer, const DataLayout &DL) {
  APInt Offset(DL.getIndexTypeSizeInBits(Pointer->getType()), 0);
  const Value *Base =
      Pointer->stripAndAccumulateConstantOffsets(DL, Offset, /*AllowNonInbounds=*/true);
  if (isa<ConstantPointerNull>(Base))
    return Offset.getSExtValue();
  auto *Cast = dyn_cast<ConstantExpr>(Base);
  if (!Cast || Cast->getOpcode() != Instruction::IntToPtr)
    return None;
  auto *Address = dyn_cast<ConstantInt>(Cast->getOperand(0));
  if (!Address || Address->getValue().getActiveBits() > 63)
    return None;
  return Address->getZExtValue() + Offset.getSExtValue();
}

/// Does the access at the lower address end before the other one begins?
static bool areApart(int64_t AddressA, LocationSize SizeA, int64_t AddressB, LocationSize SizeB) {
  if (AddressA > AddressB) {
    std::swap(AddressA, AddressB);
    std::swap(SizeA, SizeB);
  }
  return AddressA != AddressB && SizeA.hasValue() &&
         uint64_t(AddressB) - uint64_t(AddressA) >= SizeA.getValue();
}

AliasResult GpuAA::alias(const MemoryLocation &A, const MemoryLocation &B, AAQueryInfo &Query) {
  const Value *PointerA = A.Ptr->stripPointerCasts(), *PointerB = B.Ptr->stripPointerCasts();
  if (getUnderlyingObject(PointerA) == getUnderlyingObject(PointerB))
    return AAResultBase::alias(A, B, Query);

  const Type *TypeA = PointerA->getType(), *TypeB = PointerB->getType();
  const unsigned Space = TypeA->getPointerAddressSpace();
  if (Space != TypeB->getPointerAddressSpace()) {
    if (getTargetTriple(M.getContext()).isGPU() && !canSpacesMeet(M, TypeA, TypeB))
      return AliasResult::NoAlias;
    return AAResultBase::alias(A, B, Query);
  }

  if (Space != AddressSpace::Global && Space != AddressSpace::Generic && TypeA == TypeB) {
    Optional<int64_t> AddressA = getConstantAddress(PointerA, M.getDataLayout());
    Optional<int64_t> AddressB = getConstantAddress(PointerB, M.getDataLayout());
    if (AddressA && AddressB && areApart(*AddressA, A.Size, *AddressB, B.Size))
      return AliasResult::NoAlias;
  }
  return AAResultBase::alias(A, B, Query);
}

ModRefInfo GpuAA::getModRefInfo(const CallBase *Call, const MemoryLocation &Location,
                                AAQueryInfo &Query) {
  return getIntrinsicID(Call) == Intrinsic::zgpu_kill
             ? ModRefInfo::Ref
             : AAResultBase::getModRefInfo(Call, Location, Query);
}

ImmutablePass *createGpuAAWrapperPass() {
  // Results for several functions can be alive at once, and LLVM keeps a reference in each. They
  // all belong to the module that the pass manager is working on.
  auto Current = std::make_shared<std::unique_ptr<GpuAA>>();
  return createExternalAAWrapperPass([Current](Pass &, Function &F, AAResults &Results) {
    if (!*Current || &(*Current)->getModule() != F.getParent())
      *Current = std::make_unique<GpuAA>(*F.getParent());
    Results.addAAResult(**Current);
  });
}

} // namespace zgpu
