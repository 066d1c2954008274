#include "Backend/Scheduling/ZGPUScalarEvolution.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Foundation/Traces.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/IR/Constants.h"
#include "llvm/Support/Format.h"
#include <set>

using namespace llvm;

namespace zgpu {

using Sum = ZGPUScalarEvolution::Sum;

static Sum makeConstant(double Value) { return Value ? Sum{{{}, Value}} : Sum(); }

static Sum add(Sum A, const Sum &B, double Factor = 1) {
  for (const auto &[Registers, Value] : B)
    if (!(A[Registers] += Factor * Value))
      A.erase(Registers);
  return A;
}

static Sum multiply(const Sum &A, const Sum &B) {
  Sum Result;
  for (const auto &[RegistersA, ValueA] : A)
    for (const auto &[RegistersB, ValueB] : B) {
      std::vector<unsigned> Registers;
      std::merge(RegistersA.begin(), RegistersA.end(), RegistersB.begin(), RegistersB.end(),
                 std::back_inserter(Registers));
      Result = add(std::move(Result), {{Registers, ValueA * ValueB}});
    }
  return Result;
}

static Optional<Sum> getConstant(const MachineOperand &Op) {
  if (Op.isImm())
    return makeConstant(int32_t(Op.getImm()));
  if (!Op.isFPImm())
    return None;
  APFloat Value = Op.getFPImm()->getValueAPF();
  bool LosesInfo;
  Value.convert(APFloat::IEEEdouble(), APFloat::rmNearestTiesToEven, &LosesInfo);
  return makeConstant(Value.convertToDouble());
}

/// The literal that lies in a constant register; none for what the driver puts there.
static Optional<Sum> getLiteral(const MachineInstr &Symbol) {
  const MachineOperand &Op = Symbol.getOperand(Symbol.getNumExplicitOperands() - 2);
  if (raw_ostream *OS = Op.isGlobal() ? getTraces() : nullptr)
    *OS << "Global Value " << *Op.getGlobal() << '\n';
  auto *G = Op.isGlobal() ? dyn_cast<GlobalVariable>(Op.getGlobal()) : nullptr;
  const Constant *Literal = G && G->hasInitializer() ? G->getInitializer() : nullptr;
  if (auto *Int = dyn_cast_or_null<ConstantInt>(Literal))
    return makeConstant(Int->getSExtValue());
  auto *Float = dyn_cast_or_null<ConstantFP>(Literal);
  return Float ? getConstant(MachineOperand::CreateFPImm(Float)) : None;
}

/// Returns none where a result isn't a sum or product.
Optional<Sum> ZGPUScalarEvolution::createMachineSCEV(const MachineInstr &MI, unsigned Depth) {
  constexpr unsigned MostDepth = 99, Negated = 1, LongestShift = 31;
  if (MI.getNumExplicitDefs() != 1 || Depth == MostDepth)
    return None;
  if (MI.isCopy())
    return MI.getOperand(1).getSubReg()
               ? None
               : Optional<Sum>(getMachineSCEV(MI.getOperand(1).getReg(), Depth + 1));
  if (MI.getOpcode() == ZGPU::IFAKEMOVri)
    return getLiteral(MI);
  const StringRef Form = ZGPU::getForm(MI.getOpcode());
  if (Form.empty() || Form.find_first_not_of("ri") != StringRef::npos)
    return None;
  SmallVector<Sum, 3> Sources;
  for (unsigned Source = 0; Source != std::min<size_t>(Form.size(), 3); ++Source) {
    const MachineOperand &Op = MI.getOperand(1 + Source);
    Optional<Sum> Value = Op.isReg() ? getMachineSCEV(Op.getReg(), Depth + 1) : getConstant(Op);
    if (!Value)
      return None;
    const bool IsNegated = ZGPUInstrInfo::getSrcModifier(MI, Source) == Negated;
    Sources.push_back(IsNegated ? add({}, *Value, -1) : std::move(*Value));
    if (ZGPUInstrInfo::isMovInstruction(MI)) // its form names the result, too
      break;
  }
  switch (ZGPU::getFamily(MI.getOpcode())) {
  case ZGPU::Family::CVT:
  case ZGPU::Family::FMOV:
  case ZGPU::Family::HFMOV:
  case ZGPU::Family::IMOV:
  case ZGPU::Family::HIMOV:
    return Sources[0];
  case ZGPU::Family::FADD:
  case ZGPU::Family::HFADD:
  case ZGPU::Family::IADD:
  case ZGPU::Family::HIADD:
  case ZGPU::Family::UADD:
  case ZGPU::Family::HUADD:
    return add(Sources[0], Sources[1]);
  case ZGPU::Family::ISUB:
    return add(Sources[0], Sources[1], -1);
  case ZGPU::Family::FMUL:
  case ZGPU::Family::HFMUL:
    return multiply(Sources[0], Sources[1]);
  case ZGPU::Family::FMAD16:
  case ZGPU::Family::FMAD32:
    return add(multiply(Sources[0], Sources[1]), Sources[2]);
  case ZGPU::Family::ISAD16:
  case ZGPU::Family::ISAD32:
    return add(add(Sources[0], Sources[1]), Sources[2]);
  case ZGPU::Family::ISHL:
    if (const MachineOperand &Shift = MI.getOperand(2);
        Shift.isImm() && uint64_t(Shift.getImm()) <= LongestShift)
      return multiply(Sources[0], makeConstant(1u << Shift.getImm()));
  }
  return None;
}

/// Repeated squares double the registers of a term each time.
static bool isTooLarge(const Sum &Value) {
  constexpr unsigned MostTerms = 32, MostFactors = 8;
  return Value.size() > MostTerms ||
         any_of(Value, [](const auto &Term) { return Term.first.size() > MostFactors; });
}

const Sum &ZGPUScalarEvolution::getMachineSCEV(Register Reg, unsigned Depth) {
  if (const auto Found = Known.find(Reg); Found != Known.end())
    return Found->second;
  const bool HasDefinition = Reg.isVirtual() || (ZGPU::isConstReg(Reg) && MRI.hasOneDef(Reg));
  const MachineOperand *Result = HasDefinition ? MRI.getOneDef(Reg) : nullptr;
  const MachineInstr *Def = Result ? Result->getParent() : nullptr;
  if (raw_ostream *OS = Def && !Reg.isVirtual() ? getTraces() : nullptr) {
    Def->print(*OS, /*IsStandalone=*/true, false, false, /*AddNewLine=*/false);
    *OS << " defines constant register " << Reg.id() << '\n';
  }
  Optional<Sum> Value = Def ? createMachineSCEV(*Def, Depth) : None;
  if (!Value || isTooLarge(*Value))
    Value = Sum{{{Reg}, 1}};
  return Known[Reg] = std::move(*Value);
}

static void printNumber(raw_ostream &OS, double Value) {
  if (Value == int32_t(Value))
    OS << int32_t(Value);
  else
    OS << format("%e", Value);
}

/// `(%1 * 8) + %2 + 16`
static void print(raw_ostream &OS, const Sum &Value, const TargetRegisterInfo *TRI) {
  ListSeparator Plus(" + ");
  for (const auto &[Registers, Factor] : Value) {
    const bool IsProduct = Registers.size() + (Factor != 1) > 1;
    ListSeparator Times(" * ");
    OS << Plus << (IsProduct ? "(" : "");
    for (unsigned Reg : Registers)
      OS << Times << printReg(Reg, TRI);
    if (Registers.empty() || Factor != 1) {
      OS << Times;
      printNumber(OS, Factor);
    }
    OS << (IsProduct ? ")" : "");
  }
  if (Value.empty())
    OS << 0;
}

void ZGPUScalarEvolution::traceDifference(const Sum &A, const Sum &B, const Sum &Difference) const {
  raw_ostream *OS = getTraces();
  if (!OS)
    return;
  const std::pair<const char *, const Sum &> Lines[] = {
      {"  SA = ", A}, {"  SB = ", B}, {"Diff = ", Difference}};
  for (const auto &[Name, Value] : Lines) {
    *OS << Name;
    print(*OS, Value, MRI.getTargetRegisterInfo());
    *OS << '\n';
  }
}

/// This component of both samples' coordinates, when they are in registers.
static Optional<std::pair<Register, Register>>
getCoordinates(const MachineInstr &A, const MachineInstr &B, unsigned Component) {
  const MachineOperand &OpA = A.getOperand(A.getNumExplicitDefs() + Component);
  const MachineOperand &OpB = B.getOperand(B.getNumExplicitDefs() + Component);
  if (!OpA.isReg() || !OpB.isReg())
    return None;
  return std::make_pair(OpA.getReg(), OpB.getReg());
}

Optional<double> ZGPUScalarEvolution::getTexCoordDifference(const MachineInstr &A,
                                                            const MachineInstr &B,
                                                            unsigned Component) {
  const auto Coordinates = getCoordinates(A, B, Component);
  if (!Coordinates)
    return None;
  const Sum &SumA = getMachineSCEV(Coordinates->first), &SumB = getMachineSCEV(Coordinates->second);
  auto GetUnknowns = [](const Sum &Value) {
    std::set<unsigned> Unknowns;
    for (const auto &Term : Value)
      Unknowns.insert(Term.first.begin(), Term.first.end());
    return Unknowns;
  };
  if (GetUnknowns(SumA) != GetUnknowns(SumB))
    return None;
  const Sum Rest = add(SumA, SumB, -1);
  double Difference = 0; // in steps of one for each unknown
  for (const auto &Term : Rest)
    Difference += Term.second;
  traceDifference(SumA, SumB, Rest);
  if (raw_ostream *OS = getTraces()) {
    *OS << " Set = ";
    printNumber(*OS, Difference);
    *OS << '\n';
  }
  return Difference;
}

Optional<double> ZGPUScalarEvolution::getConstantDifference(const MachineInstr &A,
                                                            const MachineInstr &B,
                                                            unsigned Component) {
  const auto Coordinates = getCoordinates(A, B, Component);
  if (!Coordinates)
    return None;
  const Sum Difference =
      add(getMachineSCEV(Coordinates->first), getMachineSCEV(Coordinates->second), -1);
  traceDifference(getMachineSCEV(Coordinates->first), getMachineSCEV(Coordinates->second),
                  Difference);
  if (Difference.empty())
    return 0;
  const auto &[Registers, Value] = *Difference.begin();
  return Difference.size() == 1 && Registers.empty() ? Optional<double>(Value) : None;
}

DenseMap<const MachineInstr *, unsigned>
ZGPUScalarEvolution::orderSamplesByCoordinates(ArrayRef<const MachineInstr *> Samples) {
  struct Place {
    double Row, Column;
    const MachineInstr *Sample;
  };
  std::vector<Place> Places;
  for (const MachineInstr *Sample : Samples) {
    const Optional<double> Column = getTexCoordDifference(*Sample, *Samples.back(), 0);
    const Optional<double> Row = getTexCoordDifference(*Sample, *Samples.back(), 1);
    if (Column && Row)
      Places.push_back({*Row, *Column, Sample});
  }
  stable_sort(Places, [](const Place &A, const Place &B) {
    return std::tie(A.Row, A.Column) < std::tie(B.Row, B.Column);
  });
  // The last one is what the others were compared with; so it may as well be the first.
  if (Places.size() > 1 && Places.back().Sample == Samples.back())
    std::reverse(Places.begin(), Places.end());
  DenseMap<const MachineInstr *, unsigned> Order;
  for (const Place &P : Places)
    Order.insert({P.Sample, Order.size()});
  return Order;
}

} // namespace zgpu
