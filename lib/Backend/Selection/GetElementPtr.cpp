//===- GetElementPtr.cpp - Address computations ---------------------------===//
//
// Loads and stores fold most address computations into themselves. Here are those
// whose result is a value of its own: indices that are known only at run time,
// pointers that are stored or handed on.
//
//   getelementptr [4 x float], p, 0, %i   =>   p + %i * 4
//
// Constant indices are added up first. Into data that was moved to constant registers,
// the result is an offset in bytes from the start of the data.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Addresses.h"
#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Registers.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/Comparisons.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/ModuleNames.h"
#include "llvm/IR/GetElementPtrTypeIterator.h"
#include "llvm/IR/Operator.h"

using namespace llvm;

namespace zgpu {

namespace {

/// What an address computation starts from.
struct PointerBase {
  Register Low;  ///< 0: the result is an offset
  Register High; ///< of an address that takes two registers, else 0
  int64_t Offset = 0;
  bool CountsComponents = false; ///< indices select registers of a group
};

} // namespace

/// The base, or None when it has no register.
static Optional<PointerBase> findBase(ZGPUFastISel &S, const GEPOperator &GEP) {
  PointerBase Base;
  const Value *P = GEP.getPointerOperand();
  auto *I = dyn_cast<Instruction>(&GEP);
  if (I &&
      I->getMetadata(ModuleName::PromoteToBuffer)) { // an offset into a table, which begins at 0
    APInt Offset(S.DL.getIndexTypeSizeInBits(P->getType()), 0);
    if (isa<GlobalVariable>(P->stripAndAccumulateConstantOffsets(S.DL, Offset, true))) {
      Base.Offset = Offset.getSExtValue();
      return Base;
    }
  }
  auto *G = dyn_cast<GlobalVariable>(P);
  auto GetSymbolReg = [](const ZGPUSymbolRegInfo &Symbol) {
    return Register(Symbol.hwReg ? ZGPU::fromStableReg(Symbol.hwReg) : Symbol.vreg);
  };
  if (G && (G->getAddressSpace() == AddressSpace::Constant || G->isConstant())) {
    ZGPUSymbolRegInfo Symbol, Alias;
    if (S.ZTM.Symbols.getSymbolRegByValue(G, Symbol)) {
      if (!Symbol.aux) {
        Base.Low = GetSymbolReg(Symbol);
        if (S.getNumRegsForValue(G) > 1)
          Base.High = Base.Low + 1;
        return Base;
      }
      // The registers of another name for the buffer.
      if (!S.ZTM.Symbols.getSymbolRegByValue(reinterpret_cast<const GlobalValue *>(Symbol.aux),
                                             Alias) ||
          (Alias.flags & ZGPUSymbolRegInfo::OwnVec4))
        return None;
      Base.CountsComponents = true;
      return Base;
    }
  }

  ZGPUAddressMode AM;
  if (!computeAddress(S, P, AM))
    return None;
  Base.Offset = AM.Disp;
  if (AM.BaseType == ZGPUAddressMode::FrameIndexBase) {
    Base.Low = S.emitInst_rr(ZGPU::IADDri, &ZGPU::FullRCRegClass, Source::frameIndex(AM.FrameIndex),
                             Source::imm(0));
    return Base;
  }
  Base.Low = AM.BaseType == ZGPUAddressMode::RegBase ? AM.BaseReg : S.getRegForValue(P);
  if (!Base.Low)
    return None;
  if (S.getNumRegsForValue(P) > 1)
    Base.High = Base.Low + 1;
  emitConvert(S, MVT::i32, Base.Low);
  return Base;
}

/// Reg + Offset, in a new register.
static Register addOffset(ZGPUFastISel &S, Register Reg, int64_t Offset) {
  constexpr int64_t MinImm = -1024, MaxImm = 1023;
  const TargetRegisterClass *Full = &ZGPU::FullRCRegClass;
  if (!Reg)
    return S.emitInst_r(ZGPU::IMOVri, Full, Source::imm(int32_t(Offset)));
  if (Offset == 0)
    return Reg;
  S.moveToGPR(Reg, MVT::i32);
  if (Offset >= MinImm && Offset <= MaxImm)
    return S.emitInst_rr(ZGPU::IADDri, Full, Reg, Source::imm(Offset));
  Register K = S.emitInst_r(ZGPU::IMOVri, Full, Source::imm(int32_t(Offset)));
  return S.emitInst_rr(ZGPU::IADDrr, Full, Reg, K);
}

/// The high word of an address that has moved by less than 2 GB, from its old and new low word.
static Register getHighWord(ZGPUFastISel &S, const PointerBase &Base, Register NewLow) {
  const TargetRegisterClass *Full = &ZGPU::FullRCRegClass;
  Register OldLow = Base.Low, OldHigh = Base.High;
  S.moveToGPR(OldLow, MVT::i32);
  S.moveToGPR(OldHigh, MVT::i32);
  Register Distance = S.emitInst_rr(ZGPU::ISUBrr, Full, NewLow, OldLow);
  Register Sign = S.emitInst_rr(ZGPU::ASHRri, Full, Distance, Source::imm(31));
  Register Carry =
      S.emitInst_rrr(ZGPU::UCMP32rr, Full, NewLow, OldLow, Source::imm(Comparison::Less));
  Register High = S.emitInst_rr(ZGPU::IADDrr, Full, OldHigh, Carry);
  return S.emitInst_rr(ZGPU::IADDrr, Full, High, Sign);
}

Register selectGetElementPtr(ZGPUFastISel &S, const Value *V) {
  auto &GEP = cast<GEPOperator>(*V);
  if (GEP.getType()->isVectorTy())
    return Register();
  Optional<PointerBase> Base = findBase(S, GEP);
  if (!Base)
    return Register();

  Register Address = Base->Low;
  int64_t Offset = Base->Offset;
  for (auto GTI = gep_type_begin(GEP), End = gep_type_end(GEP); GTI != End; ++GTI) {
    const Value *Index = GTI.getOperand();
    if (StructType *Struct = GTI.getStructTypeOrNull()) {
      Offset +=
          S.DL.getStructLayout(Struct)->getElementOffset(cast<ConstantInt>(Index)->getZExtValue());
      continue;
    }
    Type *Element = GTI.getIndexedType();
    const uint64_t Size = S.DL.getTypeAllocSize(Element);
    if (auto *Constant = dyn_cast<ConstantInt>(Index)) {
      Offset += int32_t(Constant->getSExtValue()) * int64_t(Size);
      continue;
    }
    Register IndexReg = S.getRegForValue(Index);
    if (!IndexReg)
      return Register();
    S.moveToGPR(IndexReg, S.getLegalVT(Index->getType()));
    emitConvert(S, MVT::i32, IndexReg);
    auto *Vector = dyn_cast<FixedVectorType>(Element);
    const uint64_t Scale = !Base->CountsComponents ? Size : Vector ? Vector->getNumElements() : 1;
    Register Sum = S.MRI.createVirtualRegister(&ZGPU::FullRCRegClass);
    emitMulAddImm(S, Sum, Address, IndexReg, Scale);
    Address = Sum;
  }
  if (Offset || !Address)
    Address = addOffset(S, Address, Offset);

  Register Dst = S.getRegForValue(V, nullptr, Register(), /*ExprAsValue=*/true);
  if (!Dst)
    return Address;
  S.emit(TargetOpcode::COPY, Dst).addReg(Address);
  if (S.getNumRegsForValue(V) == 1)
    return Dst;
  // Private and shared memory lie below 4 GB. On the way a sum may be below zero.
  const unsigned Space = GEP.getPointerAddressSpace();
  if (!Base->High || Space == AddressSpace::Private || Space == AddressSpace::Local) {
    S.emit(ZGPU::IMOVri, Dst + 1).addImm(0).addImm(0);
    return Dst;
  }
  Register High = Address == Base->Low ? Base->High : getHighWord(S, *Base, Address);
  S.emit(TargetOpcode::COPY, Dst + 1).addReg(High);
  return Dst;
}

} // namespace zgpu
