//===- Vectors.cpp - Elements of vectors and structures -------------------===//
//
// Each element has its own register, so an element with a known number costs at most a
// copy. An index that is known only at run time goes through the address register a0:
//
//   extractelement %v, %i   =>   HIMOVAr a0, %i
//                                IMOVra %r, r<a0 + first register of %v>
//                                EXTENDREGUSE4 %v     all of it must still be there
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Memory.h"
#include "Backend/Selection/Registers.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

extern cl::opt<bool> EnableFastISelVecCpy;

static bool isHalfOrByte(const TargetRegisterClass *RC) {
  return RC == &ZGPU::HalfRCRegClass || RC == &ZGPU::ByteRCRegClass;
}

//===----------------------------------------------------------------------===//
// Reading an element
//===----------------------------------------------------------------------===//

/// Are all readers in the element's own block, where they can read the vector's register?
static bool isReadNearby(const Instruction &I) {
  if (hasSingleElement(*I.getFunction())) // size() counts the blocks
    return true;
  return all_of(I.users(), [&](const User *U) {
    if (isCombineCall(U))
      return true;
    return !isCreateMapCall(U) && !isa<PHINode>(U) &&
           cast<Instruction>(U)->getParent() == I.getParent();
  });
}

/// The uniform class that a load may write when only its elements are read, else null.
static const TargetRegisterClass *getUniformLoadClass(const Value *Vector,
                                                      const TargetRegisterClass *ElementRC) {
  switch (getIntrinsicID(Vector)) {
  case Intrinsic::zgpu_fldga:
  case Intrinsic::zgpu_ildga:
  case Intrinsic::zgpu_ldc:
  case Intrinsic::zgpu_uldga:
    break;
  default:
    return nullptr;
  }
  if (!cast<Instruction>(Vector)->getMetadata(ModuleName::UniformLoad) ||
      !all_of(Vector->users(), [](const User *U) { return isa<ExtractElementInst>(U); }))
    return nullptr;
  return ElementRC == &ZGPU::FullRCRegClass   ? &ZGPU::UGPRCRegClass
         : ElementRC == &ZGPU::HalfRCRegClass ? &ZGPU::HUGPRCRegClass
                                              : nullptr;
}

/// Does inline assembly read the register as a member of several groups?
static bool isReadByGroupedAsm(const MachineFunction &MF, const MachineRegisterInfo &MRI,
                               Register Reg) {
  constexpr unsigned FirstOperand = 2; // behind the text and its flags
  for (const MachineInstr &MI : MRI.use_nodbg_instructions(Reg))
    if (MI.isInlineAsm())
      for (unsigned O = FirstOperand; O < MI.getNumExplicitOperands(); ++O) {
        const MachineOperand &MO = MI.getOperand(O);
        if (MO.isReg() && MO.getReg().isVirtual() && ZGPURI::hasRegAliasHint(MF, MO.getReg()))
          return true;
      }
  return false;
}

static bool isSampleCall(const Value *V) {
  switch (getIntrinsicID(V)) {
  case Intrinsic::zgpu_fsample:
  case Intrinsic::zgpu_gather_4x:
  case Intrinsic::zgpu_isample:
  case Intrinsic::zgpu_sampler:
  case Intrinsic::zgpu_samplergq:
    return true;
  default:
    return false;
  }
}

/// Is the element read after its place in an array in registers has got another value? Such arrays
/// are written in place. For a write that wants what was there, all of it would have to move; other
/// readers mostly stand in front of the first one.
///
///   %old = extractelement %v, 1
///   %w   = insertelement %v, %new, 1
///   %x   = insertelement %w, %old, %i
static bool isReadBehindWrite(const Instruction &I, uint64_t Index) {
  const Value *Array = I.getOperand(0);
  const unsigned LongestLoad = 4;
  if (cast<FixedVectorType>(Array->getType())->getNumElements() <= LongestLoad)
    return false;
  auto FindWrite = [&](const Value *V) -> const InsertElementInst * {
    for (const User *U : V->users())
      if (auto *Write = dyn_cast<InsertElementInst>(U))
        if (Write->getOperand(0) == V && Write->getParent() == I.getParent())
          return Write;
    return nullptr;
  };
  constexpr unsigned MostWrites = 64; // that are looked at
  const InsertElementInst *Write = FindWrite(Array);
  auto KeepsElement = [Index](const InsertElementInst &W) {
    auto *Written = dyn_cast<ConstantInt>(W.getOperand(2));
    return Written && Written->getValue() != Index;
  };
  for (unsigned Seen = 1; Write && KeepsElement(*Write); ++Seen)
    Write = Seen == MostWrites ? nullptr : FindWrite(Write);
  return Write && any_of(I.users(), [&](const User *U) {
           return isa<InsertElementInst>(U) && Write->comesBefore(cast<Instruction>(U));
         });
}

/// An element with a known number.
static bool extractConstant(ZGPUFastISel &S, const Instruction &I, uint64_t Index) {
  const Value *Vector = I.getOperand(0);
  if (getPromotedLdcReg(S, I))
    return true;
  const Register Dst = S.getRegForValue(&I);
  const unsigned ElementRegs = getNumRegComponents(S.getLegalVT(I.getType()));
  const unsigned VectorID = getIntrinsicID(Vector);
  if (Index >= cast<FixedVectorType>(Vector->getType())->getNumElements())
    Index = 0; // any value will do

  const TargetRegisterClass *UniformRC = getUniformLoadClass(Vector, S.getRegClass(Dst));
  const bool IsSampleInPlace = EnableFastISelVecCpy &&
                               (S.ShaderKindFlags & ZGPUFastISel::AnyGraphics) &&
                               isSampleCall(Vector);
  bool CanShare = (isReadNearby(I) || IsSampleInPlace || VectorID == Intrinsic::zgpu_ttu) &&
                  !UniformRC && ElementRegs == 1 &&
                  VectorID != Intrinsic::zgpu_subgroup_get_active_mask &&
                  VectorID != Intrinsic::zgpu_ldc;
  if (CanShare) {
    const unsigned HintType = S.getHintType(Dst);
    CanShare = HintType != ZGPURI::RegMustVec && HintType != ZGPURI::RegOpMustVec &&
               HintType != ZGPURI::RegIpMustVec &&
               !S.TRI.isConstRegisterClass(S.getRegClass(S.getRegForValue(Vector))) &&
               !isReadByGroupedAsm(*S.MF, S.MRI, Dst);
  }
  if (CanShare && isReadBehindWrite(I, Index)) {
    const unsigned Move = S.TII.getMoveOpcodeForVT(getRegComponentVT(S.getLegalVT(I.getType())));
    S.buildInstr_r(Move, Dst, Register(S.getRegForValue(Vector) + Index),
                   S.getUniformityOperandFlags(I) | Mod::NotFolded);
    return true;
  }
  if (CanShare) {
    S.UpdateValueMap(&I, S.getRegForValue(Vector) + Index, 1);
    addFoldedUses(S, I, count_if(I.users(), [](const User *U) { return !isCombineCall(U); }));
    return true;
  }

  if (isCreateMapCall(Vector)) {
    addFoldedUses(S, *cast<Instruction>(Vector), 1);
    Vector = cast<CallInst>(Vector)->getArgOperand(Index);
    Index = 0;
  }
  const Register Src = S.getRegForValue(Vector, UniformRC) + Index * ElementRegs;
  for (unsigned C = 0; C != ElementRegs; ++C)
    S.emitCopy(Dst + C, Src + C, /*CheckDst=*/true, /*CheckSrc=*/false, S.getUniformity(I));
  return Dst.isValid();
}

/// The registers of a vector are one group, with whatever they were grouped with.
static void widenGroup(ZGPUFastISel &S, Register First, unsigned Count) {
  Register Last = First + Count - 1, Start = First;
  if (ZGPURI::isMustVecHint(S.getHintType(First)))
    Start = First - ZGPURI::VecRegHint{S.getHintWord(First)}.VecHeadDistance();
  if (ZGPURI::isMustVecHint(S.getHintType(Last)))
    Last = Last + ZGPURI::VecRegHint{S.getHintWord(Last)}.VecTailDistance();
  const unsigned Size = Last - Start + 1;
  S.clearRegAllocationHintRange(Start, Size);
  S.setVectorRegHints(Start, ZGPURI::RegMustVec, Size, 0);
}

/// Makes the registers of a vector a group. Returns how many registers the group has from First on.
static unsigned groupVectorRegs(ZGPUFastISel &S, Register First, unsigned Count) {
  const unsigned HintType = S.getHintType(First);
  if (ZGPURI::isMustVecHint(HintType)) {
    // The stores of a long vector have made a group of every four registers.
    if (ZGPURI::VecRegHint{S.getHintWord(First)}.VecTailDistance() + 1 < Count)
      widenGroup(S, First, Count);
    return ZGPURI::VecRegHint{S.getHintWord(First)}.VecTailDistance() + 1;
  }
  if (Count && !isAlreadyHinted(S, First))
    S.setVectorRegHints(First, ZGPURI::RegMustVec, Count, 0);
  return Count;
}

namespace {

/// The index of an element: what goes into a0, and a number that the instruction adds.
struct ElementIndex {
  Register Variable;
  int Number = 0;
};

} // namespace

/// Elements of a row, such as a[i][0] and a[i][1], then find the same value in a0. That holds 16
/// bits, so the sum mustn't wrap.
static ElementIndex splitIndex(ZGPUFastISel &S, const Value *Index) {
  constexpr unsigned MostElements = 128;
  Value *Variable;
  uint64_t Number;
  if (!match(Index, m_NUWAdd(m_Value(Variable), m_ConstantInt(Number))) || Number >= MostElements)
    return {S.getRegForValue(Index)};
  addFoldedUses(S, *cast<Instruction>(Index), 1);
  return {S.getRegForValue(Variable), int(Number)};
}

static void extendRegUses(ZGPUFastISel &S, Register First, unsigned Count, uint64_t Mods) {
  static constexpr unsigned Opcodes[] = {ZGPU::EXTENDREGUSE, ZGPU::EXTENDREGUSE2,
                                         ZGPU::EXTENDREGUSE3, ZGPU::EXTENDREGUSE4};
  for (unsigned Begin = 0; Begin < Count; Begin += 4) {
    const unsigned Size = std::min(Count - Begin, 4u);
    InstrBuilder MIB = S.emit(Opcodes[Size - 1]);
    for (unsigned C = 0; C != Size; ++C)
      MIB.addReg(First + Begin + C);
    MIB.addImm(Mods);
  }
}

/// An element whose number is known at run time.
static bool extractRelative(ZGPUFastISel &S, const Instruction &I) {
  const Register Dst = S.getRegForValue(&I);
  Register Vector = S.getRegForValue(I.getOperand(0));
  const EVT VT = S.getLegalVT(I.getOperand(0)->getType());
  const unsigned Count = getNumRegComponents(VT);
  if (VT.getScalarSizeInBits() > 32)
    return false;
  // Uniform registers can't be read at an index.
  if (!Vector.isVirtual() || ZGPURegisterInfo::isUGPRRegisterClass(S.getRegClass(Vector)))
    S.moveToGPR(Vector, VT);
  const unsigned GroupSize = groupVectorRegs(S, Vector, Count);
  // Nobody sees which of the registers is read.
  for (unsigned C = 0; C != GroupSize; ++C)
    if (MachineInstr *Def = S.MRI.getVRegDef(Vector + C))
      if (!Def->isCopy() && Def->getNumExplicitOperands() &&
          Def->getOperand(Def->getNumExplicitOperands() - 1).isImm())
        ZGPUInstrInfo::setInstrModifiers(*Def, ZGPUInstrInfo::getInstrModifiers(*Def) | Mod::Keep);

  uint32_t Base = Vector;
  auto [Variable, Offset] = splitIndex(S, I.getOperand(1));
  emitConstRegLoad(S, Variable, &Base, &Offset, S.getUniformity(I),
                   /*LongForm=*/false, 0, 0);
  const uint64_t Mods = S.getUniformityOperandFlags(I);
  const TargetRegisterClass *RC = S.getRegClass(Dst);
  S.emit(isHalfOrByte(RC) ? ZGPU::HIMOVra : ZGPU::IMOVra, Dst)
      .addReg(ZGPU::fromStableReg(Base))
      .addReg(ZGPU::HW_A0)
      .addImm(Offset)
      .addImm(Mod::RelativeRange.with(Mods, std::min(GroupSize, 127u)));
  if (!S.TRI.isConstRegisterClass(RC))
    extendRegUses(S, Vector, Count, Mods);
  return true;
}

bool selectExtractElement(ZGPUFastISel &S, const Instruction &I) {
  if (I.use_empty()) // loads leave such elements out, so there is nothing to copy
    return true;
  if (auto *Index = dyn_cast<ConstantInt>(I.getOperand(1)))
    return extractConstant(S, I, Index->getZExtValue());
  return extractRelative(S, I);
}

//===----------------------------------------------------------------------===//
// Replacing an element
//===----------------------------------------------------------------------===//

/// The registers in which a write at an unknown index finds the old elements. Writes with a known
/// number that lead only to it need no vector of their own.
static SmallVector<Register, 32> findOldElements(ZGPUFastISel &S, const Instruction &I,
                                                 unsigned Count) {
  SmallVector<Register, 32> Elements(Count);
  const Value *Vector = I.getOperand(0);
  while (auto *Write = dyn_cast<InsertElementInst>(Vector)) {
    auto *Index = dyn_cast<ConstantInt>(Write->getOperand(2));
    const Value *Scalar = Write->getOperand(1);
    if (!Index || Index->getValue().uge(Count) || isa<Constant>(Scalar) || !Write->hasOneUse() ||
        Write->getParent() != I.getParent())
      break;
    const Register Element = S.getRegForValue(Scalar);
    if (S.getRegClass(Element) != S.getRegClass(S.getRegForValue(&I)))
      break;
    Register &Old = Elements[Index->getZExtValue()];
    Old = Old ? Old : Element;
    addFoldedUses(S, *Write, 1);
    Vector = Write->getOperand(0);
  }
  const Register First = S.getRegForValue(Vector);
  for (unsigned C = 0; C != Count; ++C)
    if (!Elements[C])
      Elements[C] = First + C;
  return Elements;
}

bool selectInsertElement(ZGPUFastISel &S, const Instruction &I) {
  const Value *Vector = I.getOperand(0), *Scalar = I.getOperand(1);
  const EVT VT = S.getLegalVT(I.getType()), ComponentVT = getRegComponentVT(VT);
  const unsigned Count = getNumRegComponents(VT);
  const unsigned ElementRegs = Count / cast<FixedVectorType>(I.getType())->getNumElements();
  const Register ScalarReg = S.getRegForValue(Scalar), Dst = S.getRegForValue(&I);
  const uint64_t Mods = S.getUniformityOperandFlags(I);
  const unsigned MoveImm = S.TII.getMoveOpcodeForVT(ComponentVT, MoveForm::Immediate),
                 MoveReg = S.TII.getMoveOpcodeForVT(ComponentVT);

  if (auto *Index = dyn_cast<ConstantInt>(I.getOperand(2))) {
    const Register VectorReg = S.getRegForValue(Vector);
    const uint64_t First = Index->getZExtValue() * ElementRegs;
    for (unsigned C = 0; C != Count; ++C) {
      const bool IsNew = C >= First && C - First < ElementRegs;
      if (!IsNew && !isa<UndefValue>(Vector))
        S.buildInstr_r(MoveReg, Dst + C, Register(VectorReg + C), Mods);
      else if (!IsNew || isa<UndefValue>(Scalar))
        S.TII.buildZeroInit(*S.FuncInfo.MBB, S.FuncInfo.InsertPt, Dst + C, ComponentVT);
      else if (auto *FP = dyn_cast<ConstantFP>(Scalar))
        S.emit(MoveImm, Dst + C).addFPImm(FP).addImm(Mods);
      else if (isa<ConstantInt>(Scalar) && ElementRegs == 1)
        S.emit(MoveImm, Dst + C).addImm(cast<ConstantInt>(Scalar)->getZExtValue()).addImm(Mods);
      else
        S.emit(TargetOpcode::COPY, Dst + C).addReg(ScalarReg + (C - First));
    }
    return Dst.isValid();
  }
  if (ElementRegs != 1)
    return false;

  const SmallVector<Register, 32> OldElements = findOldElements(S, I, Count);
  widenGroup(S, Dst, Count);
  const uint32_t ResultReg = Dst;
  uint32_t BaseReg = ResultReg;
  auto [Variable, Offset] = splitIndex(S, I.getOperand(2));
  emitConstRegLoad(S, Variable, &BaseReg, &Offset, S.getUniformity(I),
                   /*LongForm=*/false, 0, 0);
  assert(BaseReg == ResultReg && "BaseReg should not be changed");
  InstrBuilder MIB = S.emit(isHalfOrByte(S.getRegClass(Dst)) ? ZGPU::HIINSERT : ZGPU::IINSERT);
  for (unsigned C = 0; C != Count; ++C)
    MIB.addDef(Dst + C);
  for (Register Old : OldElements)
    MIB.addReg(Old);
  MIB.addReg(ZGPU::HW_A0).addReg(ScalarReg).addImm(Offset).addImm(Mods);
  return Dst.isValid();
}

//===----------------------------------------------------------------------===//
// Shuffles and structures
//===----------------------------------------------------------------------===//

bool selectShuffleVector(ZGPUFastISel &S, const Instruction &I) {
  auto &Shuffle = cast<ShuffleVectorInst>(I);
  const EVT VT = S.getLegalVT(I.getType());
  const unsigned ElementRegs =
      getNumRegComponents(VT) / cast<FixedVectorType>(I.getType())->getNumElements();
  const int LHSVWidth = cast<FixedVectorType>(Shuffle.getOperand(0)->getType())->getNumElements();
  const Register Dst = S.getRegForValue(&I);
  const EVT MoveVT = getRegComponentVT(VT).getSizeInBits() <= 16 ? MVT::f16 : MVT::f32;
  const unsigned Move = S.TII.getMoveOpcodeForVT(MoveVT);

  // Zeros and what isn't defined need no registers.
  auto HasRegs = [](const Value *V) {
    return !isa<UndefValue>(V) && !isa<ConstantAggregateZero>(V);
  };
  Register Sources[2];
  for (unsigned I = 0; I != 2; ++I)
    if (HasRegs(Shuffle.getOperand(I)))
      Sources[I] = S.getRegForValue(Shuffle.getOperand(I));

  int Element = 0;
  for (int MaskVal : Shuffle.getShuffleMask()) {
    assert(MaskVal < LHSVWidth * 2 && "shufflevector mask index out of range!");
    const Register Source = MaskVal < 0 ? Register() : Sources[MaskVal >= LHSVWidth];
    for (unsigned C = 0; C != ElementRegs; ++C, ++Element)
      if (Source)
        S.buildInstr_r(Move, Dst + Element,
                       Register(Source + MaskVal % LHSVWidth * ElementRegs + C));
      else
        S.TII.buildZeroInit(*S.FuncInfo.MBB, S.FuncInfo.InsertPt, Dst + Element, MoveVT);
  }
  return Dst.isValid();
}

bool selectExtractValue(ZGPUFastISel &S, const Instruction &I) {
  auto *EVI = cast<ExtractValueInst>(&I);
  assert((EVI->getNumIndices() == 1) && "Invalid ExtractValue inst");
  auto *Struct = cast<StructType>(EVI->getAggregateOperand()->getType());
  const Register Dst = S.getRegForValue(&I);
  if (!Dst)
    return false;
  Register Src = S.getRegForValue(EVI->getAggregateOperand());
  for (unsigned E = 0; E != EVI->getIndices().front(); ++E)
    Src = Src + getNumRegComponents(S.getLegalVT(Struct->getElementType(E)));
  for (unsigned C = 0, Count = getNumRegComponents(S.getLegalVT(I.getType())); C != Count; ++C)
    S.emitCopy(Dst + C, Src + C, /*CheckDst=*/true, /*CheckSrc=*/false, S.getUniformity(I));
  return true;
}

} // namespace zgpu
