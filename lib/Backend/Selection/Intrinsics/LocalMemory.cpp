//===- LocalMemory.cpp - Local memory by word, copies to and from it ------===//
//
//   ldlw, stlw        what the stages of a geometry pipeline hand on in local memory
//   load.component    one component of a vector in memory
//   g2l, l2g          copies, where the work group's local memory is a part of global memory
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Addresses.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Memory.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"

using namespace llvm;

namespace zgpu {

static constexpr unsigned GroupSize = 4; ///< registers that a group can have

static LoadFlags wideLocal() {
  LoadFlags Flags;
  Flags.WideLocal = true;
  return Flags;
}

//===----------------------------------------------------------------------===//
// Words of local memory
//===----------------------------------------------------------------------===//

static bool getLocalAddress(ZGPUFastISel &S, const Value *Pointer, ZGPUAddressMode &AM) {
  if (!computeAddress(S, Pointer, AM))
    return false;
  AM.AddressSpace = AddressSpace::Local;
  return true;
}

/// Stores the components of a vector that was only put together to be stored.
static bool storeComponents(ZGPUFastISel &S, const CallInst &Map, ZGPUAddressMode &AM) {
  addFoldedUses(S, Map, 1);
  const EVT VT = getRegComponentVT(S.getLegalVT(Map.getType()));
  for (const Value *Component : Map.args()) {
    auto *Cast = dyn_cast<BitCastInst>(Component);
    if (Cast && !Cast->getSrcTy()->isVectorTy()) { // a vector has registers of another size
      Component = Cast->getOperand(0);
      assert(Component && "BitCastOpnd is Null");
    }
    Register Reg = emitUniformLoad(S, VT, Component, AM);
    if (!emitStore(S, VT, Reg, AM, /*ClearSourceHints=*/false, wideLocal()))
      return false;
  }
  return true;
}

bool ZGPUHandleStoreLocalWord(ZGPUFastISel &S, const CallInst &Call, unsigned ID) {
  // So many groups of four at once leave no room for other registers.
  constexpr unsigned MaxGrouped = 31;
  if (ID != Intrinsic::zgpu_stlw && ID != Intrinsic::zgpu_fstlw)
    return false;
  ZGPUAddressMode AM;
  if (!getLocalAddress(S, Call.getArgOperand(0), AM))
    return false;
  const Value *V = Call.getArgOperand(1);
  const EVT VT = S.getLegalVT(V->getType());
  S.CreateMapCount += getNumRegComponents(VT);
  if (isCreateMapCall(V) && S.CreateMapCount >= MaxGrouped)
    return storeComponents(S, *cast<CallInst>(V), AM);
  return emitStore(S, VT, getValueGroup(S, V), AM, /*ClearSourceHints=*/false, wideLocal());
}

bool ZGPUHandleLoadLocalWord(ZGPUFastISel &S, const CallInst &Call, unsigned ID) {
  if (ID != Intrinsic::zgpu_ldlw && ID != Intrinsic::zgpu_fldlw)
    return false;
  ZGPUAddressMode AM;
  if (!getLocalAddress(S, Call.getArgOperand(0), AM))
    return false;
  AM.Disp += cast<ConstantInt>(Call.getArgOperand(1))->getSExtValue();
  const EVT VT = S.getLegalVT(Call.getType());
  const unsigned Count = getNumRegComponents(VT);
  assert(Count <= GroupSize && "NumRetEles exceed 4");
  const Register First = S.getRegForValue(&Call);
  SmallVector<Register, GroupSize> Regs;
  for (unsigned I = 0; I != Count; ++I) {
    ZGPUAddressMode ComponentAM = AM;
    Regs.push_back(First + I);
    if (!emitLoad(S, &Call, getRegComponentVT(VT), ComponentAM, I, Regs.back(), wideLocal()))
      return false;
  }
  emitCombineVec(S, Regs, /*Volatile=*/false);
  return true;
}

//===----------------------------------------------------------------------===//
// Components
//===----------------------------------------------------------------------===//

/// Data in constant registers is found by components. Where a table is the base and the index isn't
/// known, the register of the pointer has the whole way to it already.
static void countInComponents(ZGPUFastISel &S, const Value *Pointer, EVT VT, unsigned Component,
                              ZGPUAddressMode &AM) {
  const unsigned Bytes = VT.getSizeInBits() / 8;
  const bool HasDistance = Bytes && (!AM.GV || isStaticConstAddress(S, Pointer));
  const int Before = HasDistance ? AM.Disp / int(Bytes) : 0;
  AM.Disp = Before + int(Component);
}

bool ZGPUHandleLoadComponent(ZGPUFastISel &S, const CallInst &Call) {
  const Value *Pointer = Call.getArgOperand(0);
  auto *Index = dyn_cast<ConstantInt>(Call.getArgOperand(1));
  ZGPUAddressMode AM;
  if (!Index || !computeAddress(S, Pointer, AM, /*GVOnly=*/false, DispBits,
                                /*UseAliasBase=*/true))
    return false;
  const EVT VT = S.getLegalVT(Call.getType());
  const unsigned Component = Index->getZExtValue();
  if (const MDNode *Promoted = Call.getMetadata(ModuleName::PromoteToBuffer)) {
    countInComponents(S, Pointer, VT, Component, AM);
    return LoadFromMetadata(S, Promoted, &Call, AM, /*OffsetInComponents=*/true);
  }
  if (AM.GV) {
    ZGPUSymbolRegInfo Symbol;
    if (S.ZTM.Symbols.getSymbolRegByValue(AM.GV, Symbol) &&
        !(Symbol.flags & ZGPUSymbolRegInfo::OwnVec4)) {
      countInComponents(S, Pointer, VT, Component, AM);
      return emitPromotedConstLoad(S, &Call, AM, ZGPU::toStableReg(AM.BaseReg),
                                   /*OffsetInComponents=*/true, /*Static=*/false);
    }
    S.ZTM.Symbols.addSymbolRegFlags(AM.GV, ZGPUSymbolRegInfo::TakesNoSlot);
  }
  Register Dst = S.getRegForValue(&Call);
  return emitLoad(S, &Call, VT, AM, Component, Dst, {});
}

//===----------------------------------------------------------------------===//
// Copies
//===----------------------------------------------------------------------===//

/// Operands: destination and source pointer, number of elements.
bool ZGPUHandleGlobalLocalCopy(ZGPUFastISel &S, const CallInst &Call) {
  const Value *To = Call.getArgOperand(0), *From = Call.getArgOperand(1);
  const EVT VT = getRegComponentVT(
      S.getLegalVT(cast<PointerType>(To->getType())->getNonOpaquePointerElementType()));
  assert((VT == MVT::i8 || VT == MVT::i16 || VT == MVT::f16 || VT == MVT::i32 || VT == MVT::f32) &&
         "G2L type not support!!");
  auto *Count = dyn_cast<ConstantInt>(Call.getArgOperand(2));
  ZGPUAddressMode Dst, Src;
  if (!Count || !computeAddress(S, To, Dst) || !computeAddress(S, From, Src))
    return false;
  redirectLocalAddress(S, Dst);
  redirectLocalAddress(S, Src);

  const unsigned Bytes = VT.getStoreSize();
  for (uint64_t Left = Count->getZExtValue(), Size; Left; Left -= Size) {
    Size = std::min<uint64_t>(Left, GroupSize);
    SmallVector<Register, GroupSize> Regs;
    for (unsigned I = 0; I != Size; ++I) {
      Regs.push_back(S.MRI.createVirtualRegister(S.getRegClassForScalarVT(VT)));
      if (!emitLoad(S, &Call, VT, Src, 0, Regs.back(), {}))
        return false;
      Src.Disp += Bytes;
    }
    for (Register Reg : Regs)
      if (!emitStore(S, VT, Reg, Dst, /*ClearSourceHints=*/false))
        return false;
  }
  return true;
}

} // namespace zgpu
