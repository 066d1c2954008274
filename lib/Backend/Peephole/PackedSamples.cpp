//===- PackedSamples.cpp - Weighted sums of samples, two at a time --------===//
//
//   packSampleSums, where the driver asks for it
//     %4, %5 = FSAMiA1 %0, %1, ...               %12, %13 = FSAMDP2i %0, %1, %2, %3, $c0_x, $c0_y
//     %6, %7 = FSAMiA1 %2, %3, ...               %10 = HFADDrr %12, %30
//     %8 = FMAD16rrr $hc0_x, %4, %30        =>   %11 = HFADDrr %13, %31
//     %9 = FMAD16rrr $hc0_x, %5, %31
//     %10 = FMAD16rrr $hc0_y, %6, %8
//     %11 = FMAD16rrr $hc0_y, %7, %9
//
// The optimiser does the same with sums that it may order anew; this takes what is left in one
// block. Samples go together when all of these hold:
//   1. they read the same texture in the same way, with two full coordinates and nothing else;
//   2. the components from x on are read once each, all with the same constant weight;
//   3. each sum goes into the next one and nowhere else, component for component;
//   4. the coordinates are interpolated or sums. Sums of halves are computed in full precision
//   then.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Peephole/SourceSlots.h"
#include "Backend/Target/Description/ConversionCodes.h"

using namespace llvm;

namespace zgpu {

namespace {

/// Operands of a sample with an a1 word.
enum : unsigned { CoordinateX = 4, CoordinateY, FirstUnread, Level = 9, Texture = 13, A1Word = 19 };
/// Operands of a multiply-add.
enum : unsigned { Sum, Weight, Factor, Addend };

struct WeightedSample {
  MachineInstr *Sample;
  SmallVector<MachineInstr *, 4> Sums; ///< one for each component that somebody reads
  Register getWeight() const { return Sums[0]->getOperand(Weight).getReg(); }
};

class SamplePacker {
public:
  explicit SamplePacker(Peephole &P) : P(P) {}
  bool run(MachineBasicBlock &MBB);

private:
  Register getFullConstant(Register Constant) const;
  Optional<WeightedSample> match(MachineInstr &MI) const;
  bool continues(const WeightedSample &A, const WeightedSample &B) const;
  bool startsAtZero(const WeightedSample &First) const;
  bool hasFullPlace(const WeightedSample &S);
  bool canPack(ArrayRef<WeightedSample> Chain);
  void widen(MachineInstr &HalfSum);
  Register makeGroup(const TargetRegisterClass &RC, unsigned Count);
  void dissolveGroup(Register Reg);
  Register join(MachineInstr &Before, ArrayRef<Register> Sources);
  Register packPair(const WeightedSample &A, const WeightedSample &B,
                    const TargetRegisterClass &ResultClass);
  void pack(ArrayRef<WeightedSample> Chain);

  Peephole &P;
  SmallPtrSet<const MachineInstr *, 16> Readers; ///< the samples, which may read wider coordinates
  SmallSetVector<MachineInstr *, 8> HalfSums;    ///< coordinates to widen
};

} // namespace

//===----------------------------------------------------------------------===//
// What goes together
//===----------------------------------------------------------------------===//

/// The full register of a constant. Outside of kernels a half constant is one that arithmetic
/// converts; kernels have others, which don't count.
Register SamplePacker::getFullConstant(Register Constant) const {
  const TargetRegisterClass *RC = P.getClass(Constant);
  if (!RC || !ZGPURegisterInfo::isConstRegisterClass(RC))
    return {};
  if (Constant.isPhysical() && ZGPU::isConstHalf(Constant))
    return P.IsKernel ? Register() : Register(ZGPU::constFull(Constant - ZGPU::CONST_HALF0));
  return RC == &ZGPU::FullCCRegClass ? Constant : Register();
}

Optional<WeightedSample> SamplePacker::match(MachineInstr &MI) const {
  constexpr uint64_t OtherCoordinates = 0x86C; // offsets, layers, comparisons and the like
  if (!isFamily(MI, ZGPU::Family::FSAM, ZGPU::Family::FSAML) || !TEXInstrInfo::isA1Form(MI) ||
      TEXInstrInfo::isPredicated(MI) || TEXInstrInfo::getSamplerAttrs(MI) & OtherCoordinates ||
      MI.getOperand(A1Word).getImm() != -1)
    return None;
  for (unsigned I = FirstUnread; I != Level; ++I)
    if (!ZGPURegisterInfo::isNullRegister(MI.getOperand(I).getReg()))
      return None;
  for (unsigned I : {CoordinateX, CoordinateY}) {
    const Register Coordinate = MI.getOperand(I).getReg();
    if (!Coordinate.isVirtual() || P.getClass(Coordinate) != &ZGPU::FullRCRegClass)
      return None;
  }

  WeightedSample S{&MI, {}};
  bool IsEnd = false;
  for (unsigned C = 0; C != 4; ++C) {
    const Register Component = MI.getOperand(C).getReg();
    if (ZGPURegisterInfo::isNullRegister(Component)) {
      IsEnd = true;
      continue;
    }
    if (IsEnd || !Component.isVirtual() || P.getClass(Component) != &ZGPU::HalfRCRegClass ||
        !P.MRI.hasOneNonDBGUse(Component))
      return None;
    MachineInstr &Reader = *P.MRI.use_instr_nodbg_begin(Component);
    if (Reader.getOpcode() != ZGPU::FMAD16rrr || Reader.getParent() != MI.getParent() ||
        Reader.getOperand(Factor).getReg() != Component ||
        ZGPUInstrInfo::getInstrModifiers(Reader) != Mod::ComponentX ||
        !getFullConstant(Reader.getOperand(Weight).getReg()))
      return None;
    S.Sums.push_back(&Reader);
    if (Reader.getOperand(Weight).getReg() != S.getWeight())
      return None;
  }
  return S.Sums.empty() ? None : Optional<WeightedSample>(S);
}

/// Is B the next sample of the sum that A is in?
bool SamplePacker::continues(const WeightedSample &A, const WeightedSample &B) const {
  if (A.Sums.size() != B.Sums.size() || A.Sample->getOpcode() != B.Sample->getOpcode())
    return false;
  for (unsigned I = 0; I != A.Sums.size(); ++I) {
    const Register Result = A.Sums[I]->getOperand(Sum).getReg();
    if (B.Sums[I]->getOperand(Addend).getReg() != Result || !P.MRI.hasOneNonDBGUse(Result))
      return false;
  }
  for (unsigned I = Texture; I != A1Word; ++I)
    if (!A.Sample->getOperand(I).isIdenticalTo(B.Sample->getOperand(I)))
      return false;
  return A.Sample->getOperand(Level).isIdenticalTo(B.Sample->getOperand(Level));
}

bool SamplePacker::startsAtZero(const WeightedSample &First) const {
  return all_of(First.Sums, [&](const MachineInstr *MI) {
    const Register Start = MI->getOperand(Addend).getReg();
    const MachineInstr *Move = P.getDefinition(Start);
    return (Move ? getNumber(*Move) : P.getFloatConstOfReg(Start)) == 0u;
  });
}

/// Can both coordinates be had in full precision? Notes the sums of halves among them.
bool SamplePacker::hasFullPlace(const WeightedSample &S) {
  for (unsigned I : {CoordinateX, CoordinateY}) {
    MachineInstr *Place = P.getDefinition(S.Sample->getOperand(I));
    if (Place && Place->getOpcode() == ZGPU::FMOVrr) {
      if (!P.MRI.hasOneNonDBGUse(Place->getOperand(0).getReg()))
        return false;
      Place = P.getDefinition(Place->getOperand(1));
    }
    if (!Place)
      return false;
    switch (Place->getOpcode()) {
    case ZGPU::BARYi:
    case ZGPU::FADDri:
    case ZGPU::FADDrr:
      continue;
    case ZGPU::HFADDri:
    case ZGPU::HFADDrr:
      break;
    default:
      return false;
    }
    const Register Result = Place->getOperand(0).getReg();
    if (P.getClass(Result) != &ZGPU::FullRCRegClass ||
        !all_of(P.MRI.use_nodbg_instructions(Result), [&](const MachineInstr &Reader) {
          return Readers.count(&Reader) ||
                 (Reader.getOpcode() == ZGPU::FMOVrr &&
                  all_of(P.MRI.use_nodbg_instructions(Reader.getOperand(0).getReg()),
                         [&](const MachineInstr &Next) { return Readers.count(&Next); }));
        }))
      return false;
    HalfSums.insert(Place);
  }
  return true;
}

bool SamplePacker::canPack(ArrayRef<WeightedSample> Chain) {
  const WeightedSample &Last = Chain.back();
  const TargetRegisterClass *RC = P.getClass(Last.Sums[0]->getOperand(Sum).getReg());
  return all_of(Last.Sums,
                [&](const MachineInstr *MI) {
                  return P.getClass(MI->getOperand(Sum).getReg()) == RC;
                }) &&
         (startsAtZero(Chain[0]) || all_of(Chain[0].Sums,
                                           [&](const MachineInstr *MI) {
                                             const Register Start = MI->getOperand(Addend).getReg();
                                             return Start.isVirtual() &&
                                                    P.MRI.hasOneNonDBGUse(Start);
                                           })) &&
         all_of(Chain, [&](const WeightedSample &S) { return hasFullPlace(S); });
}

//===----------------------------------------------------------------------===//
// The new instructions
//===----------------------------------------------------------------------===//

/// Computes a sum of halves from their full values.
void SamplePacker::widen(MachineInstr &HalfSum) {
  const bool HasNumber = HalfSum.getOpcode() == ZGPU::HFADDri;
  auto Widen = [&](MachineOperand &Source) {
    if (const Register Constant = getFullConstant(Source.getReg()))
      return P.setSource(Source, Constant);
    const MachineInstr *Conversion = P.getDefinition(Source);
    if (Conversion && ZGPUInstrInfo::isCvtF32ToF16(*Conversion) && hasNoModifiers(*Conversion) &&
        Conversion->getOperand(1).isReg())
      return P.setSource(Source, Conversion->getOperand(1).getReg());
    const Register Wide = P.MRI.createVirtualRegister(&ZGPU::FullRCRegClass);
    P.buildBefore(HalfSum, ZGPU::CVTr, Wide)
        .addReg(Source.getReg())
        .addImm(HalfToFloat)
        .addImm(Mod::ComponentX);
    P.setSource(Source, Wide);
  };
  Widen(HalfSum.getOperand(1));
  if (HasNumber) {
    APFloat Number = HalfSum.getOperand(2).getFPImm()->getValueAPF();
    bool LosesInfo;
    Number.convert(APFloat::IEEEsingle(), APFloat::rmNearestTiesToEven, &LosesInfo);
    HalfSum.getOperand(2).setFPImm(ConstantFP::get(P.MF.getFunction().getContext(), Number));
  } else {
    Widen(HalfSum.getOperand(2));
  }
  HalfSum.setDesc(P.ZII.get(HasNumber ? ZGPU::FADDri : ZGPU::FADDrr));
}

/// New registers that lie side by side. Returns the first one.
Register SamplePacker::makeGroup(const TargetRegisterClass &RC, unsigned Count) {
  const Register First = P.MRI.createVirtualRegister(&RC);
  for (unsigned I = 1; I != Count; ++I)
    P.MRI.createVirtualRegister(&RC);
  if (Count > 1)
    ZGPURI::setVectorRegHints(P.MF, First, ZGPURI::RegMustVec, Count);
  return First;
}

/// Reg and its neighbours may lie anywhere once no instruction takes them together.
void SamplePacker::dissolveGroup(Register Reg) {
  const auto [Type, Word] = ZGPURI::getRegAllocationHint(P.MF, Reg);
  if (Type != ZGPURI::RegMustVec)
    return;
  const ZGPURI::VecRegHint Group{Word};
  const Register First = Reg - Group.VecHeadDistance();
  for (unsigned I = 0; I != Group.getNumRegs(); ++I)
    for (const MachineOperand &Op : P.MRI.reg_nodbg_operands(First + I)) {
      const MachineInstr &MI = *Op.getParent();
      if (!MI.isCopy() && ZGPUInstrInfo::getTDOprndOfOperand(MI, MI.getOperandNo(&Op)).size() > 1)
        return;
    }
  ZGPURI::clearRegAllocationHintRange(P.MF, First, Group.getNumRegs());
}

/// A group with the values of the sources.
Register SamplePacker::join(MachineInstr &Before, ArrayRef<Register> Sources) {
  const Register First = makeGroup(ZGPU::FullRCRegClass, Sources.size());
  for (unsigned I = 0; I != Sources.size(); ++I) {
    P.buildBefore(Before, ZGPU::FMOVrr, First + I).addReg(Sources[I]).addImm(Mod::ComponentX);
    if (Sources[I].isVirtual())
      P.MRI.clearKillFlags(Sources[I]);
  }
  return First;
}

/// Both samples times their weights. Returns the first component.
Register SamplePacker::packPair(const WeightedSample &A, const WeightedSample &B,
                                const TargetRegisterClass &ResultClass) {
  const bool HasLevel = isFamily(*A.Sample, ZGPU::Family::FSAML);
  const bool HasNumbers = A.Sample->getOperand(Texture).isImm();
  MachineInstr *Later = A.Sample;
  for (MachineInstr &MI : make_range(A.Sample->getIterator(), A.Sample->getParent()->instr_end()))
    if (&MI == B.Sample)
      Later = B.Sample;

  SmallVector<Register, 4> Places;
  for (const WeightedSample *S : {&A, &B})
    for (unsigned I : {CoordinateX, CoordinateY})
      Places.push_back(S->Sample->getOperand(I).getReg());
  SmallVector<Register, 3> Weights = {getFullConstant(A.getWeight()),
                                      getFullConstant(B.getWeight())};
  if (HasLevel)
    Weights.push_back(A.Sample->getOperand(Level).getReg());
  const Register Place = join(*Later, Places);
  // The instruction reads neighbours in the constant file itself, where that bit isn't a base's.
  const bool AreNeighbours = !HasLevel && !TEXInstrInfo::isTypeFieldLow2Set(*A.Sample) &&
                             Weights[0].isPhysical() && Weights[1] == Weights[0] + 1;
  const Register Factors = AreNeighbours ? Weights[0] : join(*Later, Weights);

  const Register Result = makeGroup(ResultClass, A.Sums.size());
  auto Pair = P.buildBefore(*Later,
                            HasLevel ? (HasNumbers ? ZGPU::FSAMLDP2i : ZGPU::FSAMLDP2r)
                                     : (HasNumbers ? ZGPU::FSAMDP2i : ZGPU::FSAMDP2r),
                            Result);
  static constexpr unsigned Nulls[] = {ZGPU::HW_NULL1, ZGPU::HW_NULL2, ZGPU::HW_NULL3};
  for (unsigned C = 1; C != 4; ++C)
    if (C < A.Sums.size())
      Pair.addDef(Result + C);
    else
      Pair.addDef(Nulls[C - 1], RegState::Dead);
  for (unsigned I = 0; I != Places.size(); ++I)
    Pair.addReg(Place + I);
  for (unsigned I = 0; I != Weights.size(); ++I)
    Pair.addReg(Factors + I);
  for (unsigned I = Texture; I != A1Word; ++I)
    Pair.add(A.Sample->getOperand(I));
  Pair.addImm(ZGPUInstrInfo::getInstrModifiers(*A.Sample));
  return Result;
}

/// With an odd number of samples the last one stays, and adds itself to the sum of the others.
void SamplePacker::pack(ArrayRef<WeightedSample> Chain) {
  Chain = Chain.take_front(Chain.size() & ~1u);
  const bool HasStart = !startsAtZero(Chain[0]);
  const WeightedSample &Last = Chain.back();
  const unsigned NumParts = Chain.size() / 2 + HasStart;
  const TargetRegisterClass *RC = P.getClass(Last.Sums[0]->getOperand(Sum).getReg());

  SmallVector<Register, 4> Totals;
  for (const MachineInstr *First : Chain[0].Sums)
    Totals.push_back(HasStart ? First->getOperand(Addend).getReg() : Register());
  for (unsigned I = 0; I != Chain.size(); I += 2) {
    const bool IsLast = I + 2 == Chain.size();
    const Register Part =
        packPair(Chain[I], Chain[I + 1], NumParts == 1 ? *RC : ZGPU::HalfRCRegClass);
    for (unsigned C = 0; C != Totals.size(); ++C) {
      MachineInstr &End = *Last.Sums[C];
      const Register Result = End.getOperand(Sum).getReg();
      if (!Totals[C]) {
        Totals[C] = Part + C;
        continue;
      }
      const Register Total = IsLast ? Result : P.MRI.createVirtualRegister(&ZGPU::HalfRCRegClass);
      P.buildBefore(End, ZGPU::HFADDrr, Total)
          .addReg(Part + C)
          .addReg(Totals[C])
          .addImm(Mod::ComponentX);
      if (Totals[C].isVirtual())
        P.MRI.clearKillFlags(Totals[C]);
      Totals[C] = Total;
    }
  }
  for (const WeightedSample &S : Chain) {
    for (MachineInstr *Old : S.Sums)
      P.erase(*Old);
    const Register Place = S.Sample->getOperand(CoordinateX).getReg();
    P.erase(*S.Sample);
    dissolveGroup(Place);
  }
  if (NumParts == 1)
    for (unsigned C = 0; C != Totals.size(); ++C)
      P.replace(Last.Sums[C]->getOperand(Sum).getReg(), Totals[C]);
}

bool SamplePacker::run(MachineBasicBlock &MBB) {
  SmallVector<WeightedSample, 16> Samples;
  for (MachineInstr &MI : MBB)
    if (Optional<WeightedSample> S = match(MI)) {
      Samples.push_back(*S);
      Readers.insert(&MI);
    }

  // A chain begins with a sample that continues no other.
  SmallVector<SmallVector<WeightedSample, 8>, 4> Chains;
  for (const WeightedSample &First : Samples) {
    if (any_of(Samples, [&](const WeightedSample &S) { return continues(S, First); }))
      continue;
    SmallVector<WeightedSample, 8> Chain = {First};
    for (auto Next = Samples.begin(); Next != Samples.end();) {
      Next = find_if(Samples, [&](const WeightedSample &S) { return continues(Chain.back(), S); });
      if (Next != Samples.end())
        Chain.push_back(*Next);
    }
    if (Chain.size() > 1)
      Chains.push_back(Chain);
  }
  bool IsChanged = false;
  for (ArrayRef<WeightedSample> Chain : Chains) {
    HalfSums.clear();
    if (!canPack(Chain))
      continue;
    for (MachineInstr *HalfSum : HalfSums)
      widen(*HalfSum);
    pack(Chain);
    IsChanged = true;
  }
  return IsChanged;
}

bool packSampleSums(Peephole &P) {
  bool IsChanged = false;
  for (MachineBasicBlock &MBB : P.MF)
    IsChanged |= SamplePacker(P).run(MBB);
  return IsChanged;
}

} // namespace zgpu
