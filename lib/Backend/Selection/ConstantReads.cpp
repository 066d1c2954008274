//===- ConstantReads.cpp - Data in constant registers ---------------------===//
//
// Earlier passes have moved some globals and kernel arguments into constant registers.
// A load from a known place is a copy; with an index, the address register a0 selects
// the component:
//
//   load float, table[%i]   =>   HIMOVAr a0, %i
//                                IMOVra %r, c<a0 + n>
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Memory.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Backend/Target/Description/StableConstants.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/ModuleNames.h"
#include "llvm/IR/Operator.h"

using namespace llvm;

namespace zgpu {

/// The bits of a stable number that say which component it is.
static constexpr uint32_t ComponentMask = 0x0FFFFFFF;

// The operand has to be a constant integer: extract() casts, and has no null result for anything
// else.
static const ConstantInt *getNodeInt(const MDNode *Node, unsigned Operand) {
  return mdconst::extract<ConstantInt>(Node->getOperand(Operand));
}

//===----------------------------------------------------------------------===//
// Where the data lies
//===----------------------------------------------------------------------===//

bool LoadFromMetadata(ZGPUFastISel &S, const MDNode *Node, const Value *V, ZGPUAddressMode &AM,
                      bool OffsetInComponents) {
  // Operand 2 of the node tells the kind, operand 0 the place: the number of an argument for
  // KernelArgument, otherwise the component itself.
  enum { KernelArgument = 1, StaticAccess = 3 };
  Type *Element = V->getType()->getScalarType();
  // A pointer reports a scalar size of 0 bits and would pass for a half without the explicit test.
  const bool IsHalf = Element->getScalarSizeInBits() <= 16 && !Element->isPointerTy() &&
                      S.DL.getTypeAllocSize(Element) < 3;
  const uint64_t Kind = getNodeInt(Node, 2)->getZExtValue();
  uint64_t Component = getNodeInt(Node, 0)->getZExtValue();
  if (Kind == KernelArgument) {
    KernelArgConstInfo Info;
    if (!S.ZTM.Arguments.getKernelArgConstInfo(Component, Info) || !Info.promoted)
      assert(0 && "CBase -1 reached in LoadFromMetadata");
    // The offset counts full components, and two halves fit in one: offset 3 is half component 6.
    Component = Info.offset * (IsHalf ? 2 : 1);
  }
  return emitPromotedConstLoad(S, V, AM,
                               (IsHalf ? ZGPU::FirstStableHalf : ZGPU::FirstStableFull) + Component,
                               OffsetInComponents, Kind == StaticAccess);
}

// Follows bitcasts and GEPs with constant indices up to an argument or a global. Offsets on the
// way aren't added up; a reader takes the displacement from its address mode. A variable index, or
// any other operation on the way, gives false.
bool isStaticConstAddress(ZGPUFastISel &S, const Value *P) {
  for (;;) {
    if (isa<Argument>(P) || isa<GlobalVariable>(P))
      return true;
    if (auto *Cast = dyn_cast<BitCastOperator>(P)) {
      const Value *From = Cast->getOperand(0);
      if (From->getType()->getPointerAddressSpace() != P->getType()->getPointerAddressSpace())
        assert(0 && "Casting to different address space not supported in bitcast");
      P = From;
      continue;
    }
    auto *GEP = dyn_cast<GEPOperator>(P);
    if (!GEP || !GEP->hasAllConstantIndices())
      return false;
    P = GEP->getPointerOperand();
  }
}

//===----------------------------------------------------------------------===//
// Reads
//===----------------------------------------------------------------------===//

/// An index into a table, and how many registers it steps over at once.
struct TableIndex {
  const Value *Index = nullptr; ///< null when the address isn't that simple
  unsigned Step = 0;
};

/// RegBytes: what the table has for each register. Index has a register where P is computed, so P
/// must be in the block of its reader.
static TableIndex getTableIndex(const Value *P, const Instruction &Reader, unsigned RegBytes,
                                const DataLayout &DL) {
  auto *GEP = dyn_cast<GEPOperator>(P->stripPointerCasts());
  auto *I = dyn_cast_or_null<Instruction>(GEP);
  if (!I || I->getParent() != Reader.getParent() ||
      !Reader.getMetadata(ModuleName::PromoteToBuffer) ||
      !isa<GlobalVariable>(GEP->getPointerOperand()->stripPointerCasts()))
    return {};
  const unsigned Width = DL.getIndexTypeSizeInBits(GEP->getType());
  // One variable index and no constant part: the caller leaves its offset at 0 when it gets an
  // index from here, so a constant part would be lost.
  MapVector<Value *, APInt> Strides;
  APInt Offset(Width, 0);
  if (!GEP->collectOffset(DL, Width, Strides, Offset) || Strides.size() != 1 || !Offset.isZero())
    return {};
  auto &[Index, Stride] = Strides.front();
  // The caller scales by a shift, so the stride must be a power of two in whole registers. With 4
  // bytes to a register, a stride of 16 gives Step 4. A stride of 6 leaves a remainder and one of
  // 12 gives 3; both are refused.
  const uint64_t Step = Stride.getZExtValue() / RegBytes;
  if (Stride.getZExtValue() % RegBytes || !isPowerOf2_64(Step) ||
      !Index->getType()->isIntegerTy(32))
    return {};
  return {Index, unsigned(Step)};
}

// Writes consecutive registers from First. A known address is copied component by component.
// Otherwise an index in components is worked out, emitConstRegLoad() puts it into a0, and the
// components are read relative to that. A negative ConstRegBase means that the base is in
// AM.BaseReg.
bool emitPromotedConstLoad(ZGPUFastISel &S, const Value *V, ZGPUAddressMode &AM,
                           int64_t ConstRegBase, bool OffsetInComponents, bool Static) {
  const Register First = S.getRegForValue(V);
  const Value *P = cast<User>(V)->getOperand(0);
  auto *Vector = dyn_cast<FixedVectorType>(V->getType());
  Type *Element = V->getType()->getScalarType();
  const EVT ElementVT = S.getLegalVT(Element);
  const unsigned ElementBits = ElementVT.getSizeInBits();
  const unsigned ElementBytes = S.DL.getTypeAllocSize(Element);
  const unsigned NumRegsforElement = getNumRegComponents(ElementVT);
  const unsigned Count = NumRegsforElement * (Vector ? Vector->getNumElements() : 1);
  const bool UseAddressBase = ConstRegBase < 0;

  if (Static || isStaticConstAddress(S, P)) {
    assert(ConstRegBase != -1);
    assert(NumRegsforElement <= 2 && "Unsupported NumRegsforElement > 2");
    // Elements of less than a byte take 4 bytes each. Otherwise the bytes of an element are spread
    // over its registers: 8 bytes in two registers make 4.
    const unsigned RegBytes = ElementBits < 8 ? 4 : ElementBytes / NumRegsforElement;
    // A float at byte 8 lies 8 / 4 = 2 components past the base.
    const uint32_t Source = ConstRegBase + (OffsetInComponents ? AM.Disp : AM.Disp / int(RegBytes));
    for (unsigned C = 0; C != Count; ++C) {
      const Register Constant = ZGPU::fromStableReg(Source + C);
      // A byte is sign-extended on the way; for the other sizes a plain copy is enough.
      if (ElementBits == 8)
        S.emit(ZGPU::CVTr, First + C)
            .addReg(Constant)
            .addImm(SignExtendByte)
            .addImm(S.getUniformityOperandFlags(*V));
      else
        S.emitCopy(First + C, Constant, true, true);
    }
    return true;
  }

  uint64_t Mods = S.getUniformityOperandFlags(*V);
  // At least 1, because it is a divisor below and goes into Log2_32().
  const unsigned RegBytes = std::max(ElementBytes / NumRegsforElement, 1u);
  // The short way takes the index of the table as it is and needs no computed address. It reckons
  // in bytes from a known base, so the other cases don't try it.
  const TableIndex Table = UseAddressBase || OffsetInComponents
                               ? TableIndex()
                               : getTableIndex(P, *cast<Instruction>(V), RegBytes, S.DL);
  Register Index;
  int Offset = 0;
  if (Table.Index) {
    Index = S.getRegForValue(Table.Index);
    S.moveToGPR(Index, MVT::i32);
    // Step 4 becomes a shift by 2, so that element 3 begins at register 12.
    if (Table.Step > 1)
      Index = S.emitInst_rr(ZGPU::ISHLri, &ZGPU::FullRCRegClass, Index,
                            Source::imm(Log2_32(Table.Step)), Mods);
  } else {
    // The index in bytes. The pointer's own register includes the displacement.
    Index = AM.BaseReg;
    Offset = OffsetInComponents || UseAddressBase ? AM.Disp : AM.Disp / int(RegBytes);
    // BaseReg isn't the index in these cases, so the register of the pointer itself is used. Where
    // Offset came from bytes it is dropped, or the displacement would count twice.
    if (AM.GV || ZGPU::toStableReg(AM.BaseReg) == ConstRegBase) {
      Index = S.lookUpRegForValue(P);
      if (!OffsetInComponents && !UseAddressBase)
        Offset = 0;
    }
    if (Index) {
      S.moveToGPR(Index, S.getLegalVT(P->getType()));
    } else {
      // The pointer is computed further up and will be written here.
      const unsigned PointerRegs =
          S.DL.getPointerSize(P->getType()->getPointerAddressSpace()) > 4 ? 2 : 1;
      // Pointers of more than 4 bytes take two registers. The entry in the value map ties P to
      // them; without it the index read below would have no definition.
      Index = S.createResultRegs(&ZGPU::FullRCRegClass, PointerRegs, ZGPURI::RegMustVec);
      S.UpdateValueMap(P, Index, 1);
    }
    // From bytes to components: a shift by 2 for 4-byte registers, by 1 for halves, and none for
    // bytes.
    if (!UseAddressBase)
      if (unsigned Shift = Log2_32(RegBytes))
        Index = S.emitInst_rr(ZGPU::ISHRri, &ZGPU::FullRCRegClass, Index, Source::imm(Shift), Mods);
  }

  const bool AreHalves = !(S.ShaderKindFlags & ZGPUFastISel::OwnGraphics) && ElementBits <= 16;
  const uint32_t FirstConstant = AreHalves ? ZGPU::FirstStableHalf : ZGPU::FirstStableFull;
  uint32_t Base = UseAddressBase ? ZGPU::toStableReg(AM.BaseReg) : uint32_t(ConstRegBase);
  if (!Register::isVirtualRegister(Base)) {
    // A component above this moves to the index. 600 is added there and the base becomes the first
    // constant, whereas 511 stays in the base; the place that is read is the same.
    constexpr uint32_t MaxBase = 511;
    const uint32_t Component = Base & ComponentMask;
    Base = FirstConstant + Component;
    if (Component > MaxBase) {
      Register K = materializeInt(S, MVT::i32, Component);
      Index = S.emitInst_rr(ZGPU::IADDrr, &ZGPU::FullRCRegClass, Index, K, Mods & ~Mod::ComponentX);
      Base = FirstConstant;
    }
  }
  // Base and Offset may come back changed, with a part of them moved into a0. The reads below must
  // follow this call and use the new values.
  emitConstRegLoad(S, Index, &Base, &Offset, getConstIndexUniformity(S, *V, /*Force=*/false),
                   /*LongForm=*/false, 0, 0);
  const unsigned Move =
      S.TII.getMoveOpcodeForVT(getRegComponentVT(ElementVT), MoveForm::RelativeSource);
  // One value of a0 serves the whole vector; the immediate picks the component.
  for (unsigned C = 0; C != Count; ++C)
    S.emit(Move, First + C)
        .addReg(ZGPU::fromStableReg(Base))
        .addReg(ZGPU::HW_A0)
        .addImm(int(C) + Offset)
        .addImm(Mods);
  return true;
}

Uniformity getConstIndexUniformity(const ZGPUFastISel &S, const Value &V, bool Force) {
  return Force ? S.askUniformity(V) : S.getUniformity(V);
}

//===----------------------------------------------------------------------===//
// The address register
//===----------------------------------------------------------------------===//

/// The component at which a base lies in the constant file; 0 for one that has no place yet.
static Optional<uint32_t> getBaseComponent(const ZGPUFastISel &S, uint32_t Base) {
  // A hardware register tells its place by its number. A virtual one has it in its hint, provided
  // that the hint names a constant register.
  if (!Register::isVirtualRegister(Base))
    return Base - ZGPU::FirstStableFull;
  if (S.getHintType(Base) != ZGPURI::RegConst)
    return None;
  return S.getHintWord(Base) - ZGPU::FirstStableFull;
}

/// Brings an offset into the range that relative reads take. What is too much goes to the index.
static void foldOffset(ZGPUFastISel &S, Register &Index, int &Offset) {
  // Index plus offset stays the same throughout; just the split between them changes. The
  // additions are done in the class of the index, half or full.
  constexpr int MaxImm = 1023, Step = 512;
  const bool IsHalf = ZGPURegisterInfo::isHalfPrecisionRegisterClass(S.getRegClass(Index));
  const TargetRegisterClass *RC = IsHalf ? &ZGPU::HalfRCRegClass : &ZGPU::FullRCRegClass;
  const bool FromZero = getMinConstOffset() == 0;
  const unsigned Add = IsHalf ? ZGPU::HIADDri : ZGPU::IADDri;

  // Too large for the immediate of an add, so the offset goes through a register and into the
  // index as a whole.
  if (Offset < -MaxImm || Offset > MaxImm) {
    Register K = S.emitInst_r(IsHalf ? ZGPU::HIMOVri : ZGPU::IMOVri, RC, Source::imm(Offset), 0);
    Index = S.emitInst_rr(IsHalf ? ZGPU::HIADDrr : ZGPU::IADDrr, RC, Index, K, 0);
    Offset = 0;
  } else if (FromZero) {
    // Offsets below 0 aren't allowed in this case, and taking off 512 could leave one. The index
    // gets everything.
    Index = S.emitInst_rr(Add, RC, Index, Source::imm(Offset), 0);
    Offset = 0;
  } else if (Offset > 0) {
    // 700 becomes 512 in the index and 188 as the offset. The largest that comes here, 1023,
    // leaves 511.
    Index = S.emitInst_rr(Add, RC, Index, Source::imm(Step), 0);
    Offset -= Step;
  } else {
    // The mirror image: for -700 the index loses 512 and the offset becomes -188.
    Index = S.emitInst_rr(IsHalf ? ZGPU::HISUBri : ZGPU::ISUBri, RC, Index, Source::imm(Step), 0);
    Offset += Step;
  }
}

// There is one a0, so the reads that need this index must come before the next call overwrites it.
// ConstBase and RelativeOffset may be null; where given, they are updated for the caller's reads.
void emitConstRegLoad(ZGPUFastISel &S, Register Index, uint32_t *ConstBase, int *RelativeOffset,
                      Uniformity U, bool LongForm, uint64_t Imm1, uint64_t Imm2) {
  const uint64_t Mods = Mod::Uniformity.with(Mod::ComponentX, U);
  const uint64_t LongMods = Mods | (LongForm ? Mod::Saturate : 0);
  auto IsInRange = [&](int Offset) {
    return Offset >= getMinConstOffset() && Offset <= getMaxConstOffset();
  };
  // For full constants, base and offset must be in range together. Take component 300 and offset
  // 400: if 700 is out of range, the base returns to the first constant and the offset becomes
  // 700. This precedes foldOffset() because it can push the offset out of range.
  if (ConstBase && RelativeOffset &&
      S.getRegClass(ZGPU::fromStableReg(*ConstBase)) == &ZGPU::FullCCRegClass) {
    const Optional<uint32_t> Component = getBaseComponent(S, *ConstBase);
    if (!IsInRange(*RelativeOffset + Component.getValueOr(0))) {
      if (!Component)
        assert(false && "Unable to index non-hardwired value with large offset.");
      *RelativeOffset += *Component;
      *ConstBase = ZGPU::FirstStableFull;
    }
  }
  if (RelativeOffset && !IsInRange(*RelativeOffset))
    foldOffset(S, Index, *RelativeOffset);

  // a0 is loaded from a half or byte register, so a full index is narrowed. That comes after
  // foldOffset(), whose additions to a full index are thus done in 32 bits.
  if (!ZGPURegisterInfo::isHalfPrecisionRegisterClass(S.getRegClass(Index)) &&
      S.getRegClass(Index) != &ZGPU::ByteRCRegClass) {
    Index =
        S.emitInst_rr(ZGPU::CVTr, &ZGPU::HalfRCRegClass, Index, Source::imm(IntToShort), LongMods);
  }
  if (LongForm)
    S.emit(ZGPU::HIMOVArii, ZGPU::HW_A0).addReg(Index).addImm(Imm1).addImm(Imm2).addImm(LongMods);
  else
    S.emit(ZGPU::HIMOVAr, ZGPU::HW_A0).addReg(Index).addImm(Mods);
}

} // namespace zgpu
