//===- Outputs.cpp - Where a shader leaves its results --------------------===//
//
//   applyOverlapHints, where nobody else reads %1 and %2
//     %1, %2 = IFAKEMOV2ri @input                %3 and %4 get the registers of %1 and %2,
//     %3, %4 = MULTICOPY2rr %1, %2         =>    and the copy becomes nothing
//     FAKESTOREv2 %3, %4, @output
//
//   readOutputs, where a stage goes on behind its end
//     %3, %4 = MULTICOPY2rr %1, %2               %3, %4 = MULTICOPY2rr %1, %2
//     FAKESTOREv2 %3, %4, @output                FAKESTOREv2 %3, %4, @output
//     END                                  =>    END
//     FSTOREl %5, 0, %1, %2                      FSTOREl %5, 0, %3, %4
//
//   sinkOutputMoves
//     %1 = FMOVri 1.0                            ...
//     ...                                  =>    %1 = FMOVri 1.0
//     FAKESTORE %1, @output                      FAKESTORE %1, @output
//
//   computeOutputsAgain
//     %1 = ANDrr %0, %5                          %1 = ANDrr %0, %5
//     %2 = FMOVrr %1                             %4 = ANDrr %0, %5
//     %3 = FMOVrr %1                       =>    %2 = FMOVrr %1
//                                                %3 = FMOVrr %4
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Peephole/Peephole.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/OpcodeFlags.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SmallSet.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Outputs that are inputs
//===----------------------------------------------------------------------===//

namespace {

/// An input or output that a copy at the end of the shader touches.
struct OverlapRecord {
  const GlobalValue *Symbol;
  Register First;
  bool IsInput;
  bool IsUsed = false;
  SmallVector<Register, 4> Components; ///< of an output: what is copied there, where it is known

  OverlapRecord(const ZGPUSymbolRegInfo &Info, bool IsInput)
      : Symbol(cast<GlobalValue>(Info.value)), First(Info.vreg), IsInput(IsInput),
        Components(Info.numComponents) {
    for (unsigned I = 0; IsInput && I != Components.size(); ++I)
      Components[I] = First + I;
  }
  unsigned size() const { return Components.size(); }
};

} // namespace

static MachineBasicBlock *getExitBlock(MachineFunction &MF) {
  for (MachineBasicBlock &MBB : reverse(MF))
    if (any_of(reverse(MBB), [](const MachineInstr &MI) {
          return MI.getOpcode() == ZGPU::END || MI.getOpcode() == ZGPU::RETn;
        }))
      return &MBB;
  return nullptr;
}

/// The one reader of all results of a copy, when it hands them over as an output.
static const MachineInstr *getOutputStore(const Peephole &P, const MachineInstr &Copy) {
  const MachineInstr *Store = nullptr;
  for (const MachineOperand &Result : Copy.defs()) {
    if (!Result.getReg().isVirtual() || !P.MRI.hasOneNonDBGUse(Result.getReg()))
      return nullptr;
    const MachineInstr *Reader = &*P.MRI.use_instr_nodbg_begin(Result.getReg());
    if (!isOutputInstruction(Reader->getOpcode()) || (Store && Reader != Store))
      return nullptr;
    Store = Reader;
  }
  return Store;
}

static OverlapRecord *findRecord(std::vector<OverlapRecord> &Records, const Peephole &P,
                                 const MachineOperand *Symbol, bool IsInput) {
  ZGPUSymbolRegInfo Info;
  if (!Symbol || !Symbol->isGlobal() ||
      !P.TM.Symbols.getSymbolRegByValue(Symbol->getGlobal(), Info))
    return nullptr;
  for (OverlapRecord &Record : Records)
    if (Record.Symbol == Info.value && Record.IsInput == IsInput)
      return &Record;
  Records.emplace_back(Info, IsInput);
  return &Records.back();
}

static const MachineOperand *findSymbol(const MachineInstr &MI) {
  auto Found =
      find_if(MI.explicit_operands(), [](const MachineOperand &Op) { return Op.isGlobal(); });
  return Found == MI.explicit_operands().end() ? nullptr : &*Found;
}

/// Does the instruction only hand values over, perhaps as outputs?
static bool copiesUnchanged(const MachineInstr &MI) {
  constexpr uint64_t Plain = Mod::Components.mask() | Mod::Uniformity.mask() | Mod::IntoOutput;
  return isPlainMoveGroup(MI) && !(ZGPUInstrInfo::getInstrModifiers(MI) & ~Plain);
}

static std::vector<OverlapRecord> collectOverlapRecords(const Peephole &P,
                                                        const MachineBasicBlock &Exit) {
  std::vector<OverlapRecord> Records;
  for (const MachineInstr &Copy : Exit) {
    if (!copiesUnchanged(Copy))
      continue;
    const MachineInstr *Store = getOutputStore(P, Copy);
    if (!Store)
      continue;
    const unsigned Count = Copy.getNumExplicitDefs();
    for (unsigned I = 0; I != Count; ++I) {
      const MachineInstr *Source = P.getDefinition(Copy.getOperand(Count + I));
      if (Source && isSymbolMove(*Source))
        findRecord(Records, P, findSymbol(*Source), /*IsInput=*/true);
    }
    OverlapRecord *Output = findRecord(Records, P, findSymbol(*Store), /*IsInput=*/false);
    for (unsigned I = 0; Output && I != Count; ++I) {
      const Register Result = Copy.getOperand(I).getReg(),
                     Source = Copy.getOperand(Count + I).getReg();
      // A second write to a component has a register of its own.
      if (Result >= Output->First && Result < Output->First + Output->size() &&
          P.getClass(Result) == P.getClass(Source))
        Output->Components[Result - Output->First] = Source;
    }
  }
  return Records;
}

/// The component of A where those of B begin, or -1.
static int findOverlapPosition(const Peephole &P, const OverlapRecord &A, unsigned Covered,
                               const OverlapRecord &B) {
  if (!B.Components.front())
    return -1;
  const unsigned Start = find(A.Components, B.Components.front()) - A.Components.begin();
  if (Start + B.size() > A.size())
    return -1;
  for (unsigned I = 0; I != B.size(); ++I) {
    const Register Reg = B.Components[I];
    if (A.Components[Start + I] != Reg || Covered & 1u << (Start + I) || !Reg.isVirtual() ||
        !(P.Options.GraphicsKindShader || P.MRI.hasOneNonDBGUse(Reg)))
      return -1;
  }
  return Start;
}

static void setAlias(const Peephole &P, Register Reg, Register Partner) {
  ZGPURI::setRegAllocationHint(P.MF, Reg, ZGPURI::RegNone, 0, /*Force=*/true);
  ZGPURI::addRegAllocationHint(P.MF, Reg, Partner);
}

/// A record that others fill completely stays a group, and its partners lie where it does.
static bool applyOverlap(const Peephole &P, std::vector<OverlapRecord> &Records,
                         OverlapRecord &Whole) {
  constexpr unsigned MostComponents = 32;
  auto HasFixedPlace = [&](const OverlapRecord &Record) {
    return P.getHint(Record.First) == ZGPURI::RegConst;
  };
  if (Whole.IsUsed || Whole.size() > MostComponents || HasFixedPlace(Whole))
    return false;
  unsigned Covered = 0, Count = 0;
  SmallVector<std::pair<OverlapRecord *, unsigned>, 4> Parts;
  for (OverlapRecord &Part : Records) {
    if (Part.IsInput == Whole.IsInput || Part.IsUsed || Part.size() > Whole.size() ||
        HasFixedPlace(Part) || Count == Whole.size())
      continue;
    const int Position = findOverlapPosition(P, Whole, Covered, Part);
    if (Position < 0)
      continue;
    Covered |= maskTrailingOnes<unsigned>(Part.size()) << Position;
    Count += Part.size();
    Parts.push_back({&Part, Position});
  }
  if (Count != Whole.size())
    return false;
  for (unsigned I = 0; I != Whole.size(); ++I)
    ZGPURI::setRegAllocationHint(P.MF, Whole.First + I, ZGPURI::RegAgg,
                                 ZGPURI::VecRegHint::get(I, Whole.size()), /*Force=*/true);
  Whole.IsUsed = true;
  for (auto [Part, Position] : Parts) {
    Part->IsUsed = true;
    for (unsigned I = 0; I != Part->size(); ++I)
      setAlias(P, Part->First + I, Whole.First + Position + I);
  }
  return true;
}

bool applyOverlapHints(Peephole &P) {
  const MachineBasicBlock *Exit = getExitBlock(P.MF);
  if (!Exit)
    return false;
  std::vector<OverlapRecord> Records = collectOverlapRecords(P, *Exit);
  bool IsChanged = false;
  for (OverlapRecord &Record : Records)
    IsChanged |= applyOverlap(P, Records, Record);
  return IsChanged;
}

//===----------------------------------------------------------------------===//
// Outputs that are read
//===----------------------------------------------------------------------===//

/// Does User read the sources of Copy in a row, behind the block that ends the shader?
static bool readsBehindEnd(const MachineInstr &Copy, const MachineInstr &User) {
  if (User.isPHI() || User.getParent() == Copy.getParent())
    return false;
  const unsigned Count = Copy.getNumExplicitDefs();
  const int First = User.findRegisterUseOperandIdx(Copy.getOperand(Count).getReg());
  if (First < 0 || First + Count > User.getNumExplicitOperands())
    return false;
  for (unsigned I = 0; I != Count; ++I)
    if (!User.getOperand(First + I).isReg() ||
        User.getOperand(First + I).getReg() != Copy.getOperand(Count + I).getReg())
      return false;
  return true;
}

/// The originals needn't live on then, and get the registers of the outputs. What is computed in
/// the last block is only known there and behind it.
bool readOutputs(Peephole &P) {
  MachineBasicBlock *Exit = getExitBlock(P.MF);
  if (!Exit || Exit->succ_empty())
    return false;
  bool IsChanged = false;
  for (MachineInstr &Copy : *Exit) {
    if (!ZGPUInstrInfo::isMultiCopy(Copy) || !getOutputStore(P, Copy))
      continue;
    const unsigned Count = Copy.getNumExplicitDefs();
    auto IsLocal = [&](unsigned I) {
      const MachineInstr *Source = P.getDefinition(Copy.getOperand(Count + I));
      return Source && Source->getParent() == Exit;
    };
    if (!all_of(seq(0u, Count), IsLocal))
      continue;
    const Register First = Copy.getOperand(Count).getReg();
    SmallSetVector<MachineInstr *, 4> Readers;
    for (MachineInstr &User : P.MRI.use_nodbg_instructions(First))
      if (&User != &Copy && readsBehindEnd(Copy, User))
        Readers.insert(&User);
    for (MachineInstr *Reader : Readers) {
      const int Place = Reader->findRegisterUseOperandIdx(First);
      for (unsigned I = 0; I != Count; ++I)
        P.setSource(Reader->getOperand(Place + I), Copy.getOperand(I).getReg());
    }
    IsChanged |= !Readers.empty();
  }
  return IsChanged;
}

//===----------------------------------------------------------------------===//
// Outputs that are numbers
//===----------------------------------------------------------------------===//

static bool isOutputMove(const MachineInstr &MI) {
  return ZGPUInstrInfo::isMovInstruction(MI) &&
         ZGPUInstrInfo::getInstrModifiers(MI) & Mod::IntoOutput;
}

/// The registers wait for the end of the shader for as short a time as possible.
bool sinkOutputMoves(Peephole &P) {
  MachineBasicBlock &MBB = P.MF.back();
  auto IsStore = [](const MachineInstr &MI) { return isOutputInstruction(MI.getOpcode()); };
  auto LastStore = find_if(reverse(MBB), IsStore);
  if (LastStore == MBB.rend())
    return false;
  SmallSetVector<MachineInstr *, 8> Stores, Moves, Combines;
  MachineInstr *First = &*LastStore;
  for (MachineInstr *Store = First; Store && IsStore(*Store); Store = Store->getPrevNode()) {
    First = Store;
    Stores.insert(Store);
    for (const MachineOperand &Source : Store->explicit_uses())
      if (MachineInstr *Move = P.getDefinition(Source);
          Move && Move->getParent() == &MBB && ZGPUInstrInfo::isMovInstruction(*Move) &&
          hasFlag(*Move, ZGPU::MOV_ImmSource) && !ZGPUInstrInfo::isMovRelativeDst(*Move))
        Moves.insert(Move);
  }
  SmallVector<MachineInstr *, 8> Sunk;
  for (MachineInstr *Move : Moves) {
    const bool IsForStores = all_of(Move->defs(), [&](const MachineOperand &Result) {
      return all_of(P.MRI.use_nodbg_instructions(Result.getReg()), [&](MachineInstr &User) {
        if (ZGPUInstrInfo::isCombineInstruction(User))
          Combines.insert(&User);
        return User.getParent() == &MBB &&
               (Stores.count(&User) || ZGPUInstrInfo::isCombineInstruction(User));
      });
    });
    if (IsForStores && !isOutputMove(*Move))
      Sunk.push_back(Move);
  }
  // The moves into outputs stay together: the register rewriter looks for them there.
  while (First->getPrevNode() && isOutputMove(*First->getPrevNode()))
    First = First->getPrevNode();
  for (MachineInstr *Move : Sunk)
    MBB.splice(First->getIterator(), &MBB, Move->getIterator());
  for (MachineInstr *Combine : Combines)
    if (any_of(Combine->explicit_uses(), [&](const MachineOperand &Source) {
          return is_contained(Sunk, P.getDefinition(Source));
        }))
      MBB.splice(First->getIterator(), &MBB, Combine->getIterator());
  return !Sunk.empty();
}

//===----------------------------------------------------------------------===//
// Outputs that are equal
//===----------------------------------------------------------------------===//

/// Would Copy, which stands behind the arithmetic in its block, have to wait for the result?
static bool waitsFor(const MachineInstr &Definition, const MachineInstr &Copy) {
  unsigned Cycles = ZGPUInstrInfo::getOperandLatency(&Definition, &Copy, Register());
  for (const MachineInstr *MI = Definition.getNextNode(); Cycles && MI; MI = MI->getNextNode()) {
    if (MI == &Copy)
      return true;
    --Cycles;
  }
  return false;
}

/// Can the value be computed twice, in the same time as a copy takes? An interpolation can't: its
/// coordinates would keep their registers, which outputs may have.
static bool isCheapToRepeat(const MachineInstr &MI) {
  return ZGPUInstrInfo::isMovOrALUInstruction(MI) && MI.getOpcode() != ZGPU::BARYi &&
         MI.getNumExplicitDefs() == 1 && !MI.mayLoadOrStore() && !MI.hasUnmodeledSideEffects() &&
         !ZGPUInstrInfo::isMovRelativeDst(MI);
}

/// MI's result once more, computed directly behind it.
static Register computeAgain(Peephole &P, MachineInstr &MI) {
  for (const MachineOperand &Source : MI.uses())
    if (Source.isReg() && Source.getReg().isVirtual())
      P.MRI.clearKillFlags(Source.getReg());
  MachineInstr *Again = P.MF.CloneMachineInstr(&MI);
  MI.getParent()->insertAfter(MI.getIterator(), Again);
  const Register Result = P.MRI.createVirtualRegister(P.getClass(MI.getOperand(0).getReg()));
  Again->getOperand(0).setReg(Result);
  return Result;
}

/// One of the outputs gets the register in which the value is computed, the others are copies,
/// which wait for it. So what is computed at the very end is computed for each of them.
bool computeOutputsAgain(Peephole &P) {
  bool IsChanged = false;
  SmallSet<Register, 8> Taken;
  for (MachineInstr &Copy : P.MF.back()) {
    if (!copiesUnchanged(Copy) || !isOutputMove(Copy))
      continue;
    for (MachineOperand &Source : Copy.explicit_uses()) {
      if (!Source.isReg() || !Source.getReg().isVirtual() || Taken.insert(Source.getReg()).second)
        continue;
      MachineInstr *Definition = P.getDefinition(Source);
      if (!Definition || !isCheapToRepeat(*Definition) || P.isShared(Source.getReg()) ||
          !waitsFor(*Definition, Copy))
        continue;
      P.setSource(Source, computeAgain(P, *Definition));
      IsChanged = true;
    }
  }
  return IsChanged;
}

} // namespace zgpu
