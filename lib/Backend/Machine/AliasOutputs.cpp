//===- AliasOutputs.cpp - Constant outputs that no fiber has to write -----===//
//
// An output component that is the same for all fibers is named once, in the preamble, and the move
// in the shader goes:
//
//   SHPE                                  $rt_d = ALIAS $c8_x
//   ...                                   SHPE
//   $r0_d = FMOVrr $c8_x             =>   ...
//   FAKESTOREv4 $r0_a, ..., $r0_d         FAKESTOREv4 $r0_a, ..., $r0_d
//
// Only outputs of the block that ends the shader count: others are written by some fibers only.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Machine/PreEmitSteps.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Semantics.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/Support/CommandLine.h"
#include <atomic>

using namespace llvm;

namespace zgpu {

static cl::opt<unsigned> MaxAliasRT("max-aliasrt", cl::Hidden, cl::init(~0u),
                                    cl::desc("Only promote N outputs to alias.rt instructions"));
static std::atomic<unsigned> NumAliases; ///< in the whole process, for the search of a fault

namespace {

class AliasOutputs {
public:
  explicit AliasOutputs(MachineFunction &MF)
      : MF(MF), TM(getTargetMachine(MF)), TII(*TM.getInstrInfo()) {}
  bool run();

private:
  struct Component {
    const GlobalValue *Output;
    unsigned Index;
  };

  void visitStore(const MachineInstr &Store);
  bool visitMove(const MachineInstr &Move);
  void forgetTouched(const MachineInstr &MI);
  bool alias(Component C, const MachineOperand &Value, unsigned Opcode, const DebugLoc &Loc,
             bool IsHalf);

  MachineFunction &MF;
  const ZGPUTargetMachine &TM;
  const ZGPUInstrInfo &TII;
  std::map<Register, Component> Pending; ///< registers that an output has read, not yet written
  std::set<std::pair<const GlobalValue *, unsigned>> Seen; ///< a later store is all that counts
  SmallVector<MachineInstr *, 4> Aliases;
};

} // namespace

/// The output slot is named by the general register of the same number. Only colours have one: a
/// depth or a sample mask would end up in the first colour.
bool AliasOutputs::alias(Component C, const MachineOperand &Value, unsigned Opcode,
                         const DebugLoc &Loc, bool IsHalf) {
  constexpr uint64_t Slots = 0xFFFFC;
  ZGPUSymbolRegInfo Symbol;
  const auto [FullClass, HalfClass] = ZGPURegisterInfo::getRFModeSpecificGPRC(TM);
  const TargetRegisterClass &RC = IsHalf ? *HalfClass : *FullClass;
  if (!TM.Symbols.getSymbolRegByValue(C.Output, Symbol) || Symbol.SkipAliasPromotion ||
      Symbol.SymbolID.get(Symbol.componentMask) != Semantic::User)
    return false;
  const unsigned Slot = (Symbol.location & Slots) + C.Index;
  if (Slot >= RC.getNumRegs() || NumAliases >= MaxAliasRT)
    return false;
  ++NumAliases;
  auto New = BuildMI(MF, Loc, TII.get(Opcode), RC.getRegister(Slot))
                 .addDef(ZGPU::HW_NULL1)
                 .addDef(ZGPU::HW_NULL2)
                 .addDef(ZGPU::HW_NULL3)
                 .add(Value);
  if (Value.isReg())
    New.addReg(ZGPU::HW_NULL0).addReg(ZGPU::HW_NULL0).addReg(ZGPU::HW_NULL0);
  New.addImm(Mod::ComponentX | Mod::NamesOutput);
  Aliases.push_back(New);
  Symbol.aliasMask |= 1u << C.Index;
  TM.Symbols.addSymbolReg(Symbol.vreg, Symbol);
  return true;
}

void AliasOutputs::visitStore(const MachineInstr &Store) {
  const unsigned End = Store.getNumExplicitOperands();
  const MachineOperand &Output = Store.getOperand(End - 3);
  if (!Output.isGlobal())
    return;
  const unsigned First = Store.getOperand(End - 2).getImm();
  for (unsigned I = 0; I != End - 3; ++I) {
    const MachineOperand &Value = Store.getOperand(I);
    if (!Value.isReg() || !Seen.insert({Output.getGlobal(), First + I}).second)
      continue;
    const Component C = {Output.getGlobal(), First + I};
    if (ZGPU::isConstReg(Value.getReg()))
      alias(C, MachineOperand::CreateReg(Value.getReg(), false), ZGPU::ALIAS, Store.getDebugLoc(),
            ZGPU::isConstHalf(Value.getReg()));
    else if (!Pending.insert({Value.getReg(), C}).second)
      Pending.erase(Value.getReg()); // two outputs share it
  }
}

bool AliasOutputs::visitMove(const MachineInstr &Move) {
  constexpr uint64_t Changes = Mod::Saturate | Mod::SwapPrecision | Mod::Output.mask() |
                               Mod::source(0).mask() | Mod::RepeatCount.mask();
  unsigned Opcode = 0;
  switch (Move.getOpcode()) {
  case ZGPU::FMOVrr:
  case ZGPU::HFMOVrr:
  case ZGPU::IMOVrr:
  case ZGPU::HIMOVrr:
    Opcode = ZGPU::isConstReg(Move.getOperand(1).getReg()) ? ZGPU::ALIAS : 0;
    break;
  case ZGPU::FMOVri:
    Opcode = ZGPU::FALIASi;
    break;
  case ZGPU::HFMOVri:
    Opcode = ZGPU::HFALIASi;
    break;
  case ZGPU::IMOVri:
    Opcode = ZGPU::IALIASi;
    break;
  case ZGPU::HIMOVri:
    Opcode = ZGPU::HIALIASi;
    break;
  }
  auto Found = Opcode ? Pending.find(Move.getOperand(0).getReg()) : Pending.end();
  return Found != Pending.end() && !(ZGPUInstrInfo::getInstrModifiers(Move) & Changes) &&
         alias(Found->second, Move.getOperand(1), Opcode, Move.getDebugLoc(),
               ZGPURegisterInfo::isHalfPrecisionRegisterClass(
                   ZGPURegisterInfo::getPhysRegClass(Found->first)));
}

/// Whoever else reads the register needs it, and whoever writes it gives the output another value.
void AliasOutputs::forgetTouched(const MachineInstr &MI) {
  const unsigned Repeats = ZGPUInstrInfo::isMovOrALUInstruction(MI)
                               ? Mod::RepeatCount.get(ZGPUInstrInfo::getInstrModifiers(MI))
                               : 0;
  for (auto It = Pending.begin(); It != Pending.end();) {
    const bool IsTouched = any_of(MI.operands(), [&](const MachineOperand &Op) {
      return Op.isReg() && Op.getReg() &&
             (TM.getRegisterInfo()->regsOverlap(Op.getReg(), It->first) ||
              It->first - Op.getReg() <= Repeats);
    });
    It = IsTouched ? Pending.erase(It) : std::next(It);
  }
}

bool AliasOutputs::run() {
  const CompileOptions &Options = TM.getCompileOptions();
  MachineBasicBlock *Preamble = getPreamble(MF);
  auto End = find_if(MF, hasEndInstruction);
  if (!Options.EnableEarlyPreamble || !Options.EnableAliasRT ||
      !MF.getInfo<ZGPUMachineFunctionInfo>()->FakePreambleMBBs.empty() ||
      (!Preamble && !TM.Initial.isPreambleRequested()) || End == MF.end())
    return false;
  for (MachineInstr &MI : make_early_inc_range(reverse(*End))) {
    if (isOutputInstruction(MI.getOpcode())) {
      visitStore(MI);
      continue;
    }
    const bool IsAliased = visitMove(MI);
    forgetTouched(MI);
    if (IsAliased)
      MI.eraseFromParent();
  }
  if (Aliases.empty())
    return false;
  if (!Preamble)
    Preamble = createPreambleBlocks(MF);
  auto Place =
      find_if(*Preamble, [](const MachineInstr &MI) { return MI.getOpcode() == ZGPU::SHPE; });
  for (MachineInstr *Alias : Aliases)
    Preamble->insert(Place, Alias);
  return true;
}

bool aliasConstantOutputs(MachineFunction &MF) { return AliasOutputs(MF).run(); }

} // namespace zgpu
