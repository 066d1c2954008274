//===- PromotedConstantLoads.cpp - Constant buffers in constant registers -===//
//
// An earlier pass has put a range of a constant buffer into constant registers and says
// where. A load from a known row then needs no instruction: its value has these registers.
// With an index, the address register a0 selects the row:
//
//   %v = ldc(buffer 2, row %i); %v.y   =>   ISHLri %s, %i, 2
//                                           HIMOVAr a0, %s
//                                           FMOVra %y, c<a0 + 1>
//
// Where a shader may read behind the end, such reads must give 0. The hardware does the
// check when it knows the range, else a compare does:
//
//   UCMP32ri %in, %i, rows   BSELECTarr %y, c<a0 + 1>, %in, %in
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Memory.h"
#include "Backend/Selection/Symbols.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/Comparisons.h"
#include "Backend/Target/Description/StableConstants.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/SymbolInfo.h"

using namespace llvm;

namespace zgpu {

static const TargetRegisterClass *const Full = &ZGPU::FullRCRegClass;

/// The stable number of the first constant component.
static constexpr unsigned RowSize = 4;

namespace {

/// Where the range lies.
struct PromotedRange {
  uint32_t First = 0; ///< a stable number, or a virtual register of a symbol
  const GlobalVariable *Symbol = nullptr;
  unsigned NumRows = 0;
  int Offset = 0; ///< of the load, in components
};

/// The rows that a read may reach, as the hardware's check takes them.
struct RowBounds {
  bool IsKnown = false;
  unsigned First = 0, Last = 0;
};

} // namespace

/// The load's record must have a number there.
static const ConstantInt *getNodeInt(const MDNode *Node, unsigned Operand) {
  return mdconst::extract<ConstantInt>(Node->getOperand(Operand));
}

static bool isScalarLoad(const CallInst &Call) {
  return getIntrinsicID(&Call) == Intrinsic::zgpu_scalar_ldc;
}

//===----------------------------------------------------------------------===//
// The range
//===----------------------------------------------------------------------===//

/// The symbol's registers must exist from the start of the shader.
static void keepSymbolRegs(ZGPUFastISel &S, const CallInst &Call, const PromotedRange &Range) {
  const SymbolEntry &Entry = S.getSymbol(Range.Symbol);
  if (!Register::isVirtualRegister(Range.First) || Entry.Info.Category == LGT_PREAMBLE_CONST ||
      any_of(S.SymbolRegRecords,
             [&](const AllocRegInfo *Info) { return Info->VirtualReg == Range.First; }))
    return;
  AllocRegInfo *Info = S.newAllocRegInfo();
  Info->VirtualReg = Range.First;
  Info->DefinedComponents.resize(Entry.Info.ElementCount);
  Info->Flags |= getConstIndexUniformity(S, Call, /*Force=*/false) << AllocRegInfo::UniformityShift;
  S.SymbolRegRecords.push_back(Info);
}

/// The record that says where the range is.
static const MDNode *getRecord(const CallInst &Call) {
  const MDNode *Placed = Call.getMetadata(ModuleName::PromoteLdcScs);
  return Placed ? Placed : Call.getMetadata(ModuleName::PromoteLdc);
}

/// An index that has become a number since the range was chosen; else null. It counts from the
/// start of the range, as before.
static const ConstantInt *getLateIndex(const CallInst &Call) {
  const MDNode *Record = getRecord(Call);
  auto *WasVariable = Record->getNumOperands() > 3
                          ? mdconst::dyn_extract_or_null<ConstantInt>(Record->getOperand(3))
                          : nullptr;
  return WasVariable && WasVariable->isOne() ? dyn_cast<ConstantInt>(Call.getArgOperand(3))
                                             : nullptr;
}

static PromotedRange getPromotedRange(ZGPUFastISel &S, const CallInst &Call) {
  PromotedRange Range;
  const MDNode *Placed = Call.getMetadata(ModuleName::PromoteLdcScs);
  const MDNode *Node = getRecord(Call);
  const ConstantInt *LateIndex = getLateIndex(Call);
  const ConstantInt *OffsetVal = LateIndex ? LateIndex : getNodeInt(Node, 0);
  Range.Offset = OffsetVal->getZExtValue() * (isScalarLoad(Call) ? 1 : RowSize);
  if (Placed) {
    Range.First = ZGPU::FirstStableFull + getNodeInt(Node, 1)->getZExtValue();
    Range.NumRows = getNodeInt(Node, 2)->getZExtValue();
    return Range;
  }
  Range.Symbol = mdconst::extract<GlobalVariable>(Node->getOperand(1));
  Range.First = ZGPU::toStableReg(getSymbolValueReg(S, Range.Symbol));
  assert(!Register::isStackSlot(Range.First) && "Not a register! Check isStackSlot() first.");
  keepSymbolRegs(S, Call, Range);
  return Range;
}

/// The rows of the buffer that the shader declares, or else of its symbol.
static unsigned getNumRows(ZGPUFastISel &S, const CallInst &Call, const PromotedRange &Range) {
  if (!Range.Symbol)
    return Range.NumRows;
  if (auto *Bytes = dyn_cast<ConstantInt>(Call.getArgOperand(5)))
    return divideCeil(Bytes->getZExtValue(), 4 * RowSize);
  const SymbolEntry *GVI = S.findSymbol(Range.Symbol);
  assert(GVI && "cannot compute gv size for oob (no global info)");
  const AllocRegInfo *ARI = GVI->AllocReg;
  assert(ARI && "cannot compute gv size for oob (no allocreg info)");
  ZGPUSymbolRegInfo Symbol;
  if (!S.ZTM.Symbols.getSymbolRegByVReg(ARI->VirtualReg, Symbol))
    assert(false && "cannot compute gv size for oob (no gv info)");
  return (Symbol.numComponents + 3) >> 2;
}

/// Does the call read a row behind the buffer, and is that known? It gives 0 then. The registers
/// there have other values, if there are any.
static bool isKnownOutside(ZGPUFastISel &S, const CallInst &Call) {
  const ConstantInt *Index = getLateIndex(Call);
  return Index && Index->getZExtValue() / (isScalarLoad(Call) ? RowSize : 1) >=
                      getNumRows(S, Call, getPromotedRange(S, Call));
}

static RowBounds getRowBounds(ZGPUFastISel &S, const PromotedRange &Range, unsigned NumRows) {
  constexpr unsigned MaxRows = 512;
  if (!S.ZTM.getCompileOptions().EnableOOBCheckForRelConstMem)
    return {};
  uint32_t First = Range.First;
  if (Register::isVirtualRegister(First))
    First = S.getHintType(First) == ZGPURI::RegConst ? S.getHintWord(First) : 0;
  if (First < ZGPU::FirstStableFull)
    return {};
  RowBounds Bounds;
  Bounds.First = (First - ZGPU::FirstStableFull) / RowSize;
  Bounds.Last = Bounds.First + NumRows ? Bounds.First + NumRows - 1 : 0;
  Bounds.IsKnown = Bounds.Last < MaxRows && Bounds.First <= Bounds.Last;
  return Bounds.IsKnown ? Bounds : RowBounds();
}

//===----------------------------------------------------------------------===//
// Reads
//===----------------------------------------------------------------------===//

/// Takes constants out of a sum, so that they can go into the instructions that read.
static const Value *stripConstantAddOffsets(const Value *V, uint32_t &Sum) {
  constexpr unsigned MaxAdds = 6;
  Sum = 0;
  for (unsigned Depth = 0; Depth != MaxAdds; ++Depth) {
    auto *Add = dyn_cast<BinaryOperator>(V);
    auto *Number = Add && Add->getOpcode() == Instruction::Add
                       ? dyn_cast<ConstantInt>(Add->getOperand(1))
                       : nullptr;
    if (!Number || Number->isNegative())
      break;
    Sum += Number->getZExtValue();
    V = Add->getOperand(0);
  }
  return V;
}

/// Sets up a0. Returns the register that says whether the index is in range, 0 when nobody has to
/// ask.
static Register emitIndex(ZGPUFastISel &S, const CallInst &Call, PromotedRange &Range) {
  const bool MustCheck = (S.ShaderKindFlags & ZGPUFastISel::ForeignModule) ||
                         S.ZTM.getCompileOptions().EnableRobustBufferAccess;
  const bool IsScalar = isScalarLoad(Call);
  uint32_t Constant;
  const Value *Base = stripConstantAddOffsets(Call.getArgOperand(3), Constant);
  Register Index = S.getRegForValue(Base);
  S.moveToGPR(Index, MVT::i32);
  if (!MustCheck)
    Range.Offset += Constant * (IsScalar ? 1 : RowSize);
  else if (Constant)
    Index = emitAddNumber(S, Index, Constant);

  const unsigned NumRows = getNumRows(S, Call, Range);
  const RowBounds Bounds = getRowBounds(S, Range, NumRows);
  const uint64_t Mods = S.getUniformityOperandFlags(Call);
  if (!IsScalar && MustCheck && Bounds.IsKnown) // or the shift could bring it back into the range
    Index = S.emitInst_rr(ZGPU::UMINri, Full, Index, Source::imm(NumRows), Mods);
  Register Component = Index, InRange;
  if (!IsScalar && MustCheck)
    Component = S.emitInst_rr(ZGPU::ISHLri, Full, Index, Source::imm(2), Mods);
  else if (!IsScalar) // a0 takes halves
    Component = S.emitInst_rr(ZGPU::ISHLri, &ZGPU::HalfRCRegClass, Index, Source::imm(2),
                              Mods | Mod::SwapPrecision);
  if (MustCheck && !Bounds.IsKnown) {
    Register Row = IsScalar ? S.emitInst_rr(ZGPU::ISHRri, Full, Index, Source::imm(2)) : Index;
    InRange = S.MRI.createVirtualRegister(Full);
    if (ZGPUInstrInfo::isUnder1024(NumRows))
      S.buildInstr_rrr(ZGPU::UCMP32ri, InRange, Row, Source::imm(NumRows),
                       Source::imm(Comparison::Less));
    else
      S.buildInstr_rrr(ZGPU::UCMP32rr, InRange, Row, materializeInt(S, MVT::i32, NumRows),
                       Source::imm(Comparison::Less));
    Component = S.emitInst_rrr(ZGPU::BSELECTrrr, Full, Component, InRange, InRange);
  }
  emitConstRegLoad(S, Component, &Range.First, &Range.Offset,
                   getConstIndexUniformity(S, Call, /*Force=*/false), Bounds.IsKnown, Bounds.First,
                   Bounds.Last);
  return InRange;
}

static bool readsOnlyComponents(const CallInst &Call) {
  return all_of(Call.users(), [](const User *U) {
    auto *Extract = dyn_cast<ExtractElementInst>(U);
    return Extract && isa<ConstantInt>(Extract->getIndexOperand());
  });
}

/// Components that are written and read one by one needn't stay together.
static void releaseGroup(ZGPUFastISel &S, const CallInst &Call, Register Dst) {
  if (Call.getType()->isVectorTy() && readsOnlyComponents(Call) &&
      S.getHintType(Dst) == ZGPURI::RegMustVec)
    S.clearRegAllocationHintRange(Dst, ZGPURI::VecRegHint{S.getHintWord(Dst)}.getNumRegs());
}

void emitIndexedConstReads(ZGPUFastISel &S, const CallInst &Call, uint32_t First, int Offset,
                           Register InRange) {
  const unsigned Move = InRange                              ? ZGPU::BSELECTarr
                        : Call.getType()->isFPOrFPVectorTy() ? ZGPU::FMOVra
                                                             : ZGPU::IMOVra;
  const Register Dst = S.getRegForValue(&Call);
  const unsigned Mask = getUsedComponentMask(&Call);
  for (unsigned C = 0; Mask >> C; ++C) {
    if (!(Mask >> C & 1))
      continue;
    InstrBuilder MIB = S.emit(Move, Dst + C)
                           .addReg(ZGPU::fromStableReg(First))
                           .addReg(ZGPU::HW_A0)
                           .addImm(Offset + int(C));
    if (InRange)
      MIB.addReg(InRange).addReg(InRange);
    MIB.addImm(S.addUniformityFlags(Call, Mod::ComponentX));
  }
  releaseGroup(S, Call, Dst);
}

static void emitZeros(ZGPUFastISel &S, const CallInst &Call) {
  const Register Dst = S.getRegForValue(&Call);
  const unsigned Mask = getUsedComponentMask(&Call);
  for (unsigned C = 0; Mask >> C; ++C)
    if (Mask >> C & 1)
      S.emit(ZGPU::IMOVri, Dst + C).addImm(0).addImm(Mod::ComponentX);
  releaseGroup(S, Call, Dst);
}

/// Is the call to read registers, and not memory?
static bool isPromoted(const CallInst &Call) {
  enum { IsBindless = 1 };
  if ((!Call.getMetadata(ModuleName::PromoteLdc) && !Call.getMetadata(ModuleName::PromoteLdcScs)) ||
      Call.getMetadata(ModuleName::UniformLoad))
    return false;
  const uint64_t Flags = cast<ConstantInt>(Call.getArgOperand(0))->getZExtValue();
  return isa<ConstantInt>(Call.getArgOperand(2)) || Flags & IsBindless;
}

Register getPromotedLdcReg(ZGPUFastISel &S, const Value &V) {
  uint64_t Component = 0;
  const Value *Source = &V;
  if (auto *Extract = dyn_cast<ExtractElementInst>(&V)) {
    Source = Extract->getVectorOperand();
    auto *Index = dyn_cast<ConstantInt>(Extract->getIndexOperand());
    if (!Index || Index->getValue().uge(RowSize))
      return Register();
    Component = Index->getZExtValue();
  }
  const unsigned ID = getIntrinsicID(Source);
  if (ID != Intrinsic::zgpu_ldc && ID != Intrinsic::zgpu_scalar_ldc)
    return Register();
  auto &Call = *cast<CallInst>(Source);
  if (!isPromoted(Call) || !isa<ConstantInt>(Call.getArgOperand(3)) || isKnownOutside(S, Call))
    return Register();
  Register Reg = S.lookUpRegForValue(&Call);
  if (!Reg) {
    const PromotedRange Range = getPromotedRange(S, Call);
    const int Limit = getConstRegFileSize(*Call.getModule()) * RowSize;
    assert((std::abs(Range.Offset) <= Limit) && "Offset too large or too small");
    Reg = ZGPU::fromStableReg(Range.First + Range.Offset);
    S.UpdateValueMap(&Call, Reg, 1);
  }
  if (&V != &Call)
    S.UpdateValueMap(&V, Reg + Component, 1);
  return Reg + Component;
}

bool ZGPUHandlePromotedLdc(ZGPUFastISel &S, const CallInst &Call) {
  if (!isPromoted(Call))
    return false;
  if (!getUsedComponentMask(&Call))
    return true;
  if (isKnownOutside(S, Call)) {
    emitZeros(S, Call);
    return true;
  }
  const bool IsRelative = !isa<ConstantInt>(Call.getArgOperand(3));
  PromotedRange Range = getPromotedRange(S, Call);
  if (&Call == S.ProfileBufferBase) {
    const unsigned First = Range.First + Range.Offset + S.ProfileBufferComponent;
    S.ProfileBufferMarker->getOperand(0).setReg(ZGPU::fromStableReg(First));
    S.ProfileBufferMarker->getOperand(1).setReg(ZGPU::fromStableReg(First + 1));
  }
  if (IsRelative) {
    const Register InRange = emitIndex(S, Call, Range);
    emitIndexedConstReads(S, Call, Range.First, Range.Offset, InRange);
  }
  return true;
}

} // namespace zgpu
