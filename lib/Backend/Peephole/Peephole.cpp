#include "Backend/Peephole/Peephole.h"
#include "Backend/Target/Preamble.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"

using namespace llvm;

namespace zgpu {

Peephole::Peephole(MachineFunction &MF)
    : MF(MF), MRI(MF.getRegInfo()), TM(getTargetMachine(MF)), ZII(getInstrInfo(MF)),
      Options(TM.getCompileOptions()), IsKernel(isKernelModule(MF.getFunction().getParent())),
      IsForeign(isForeignModule(MF.getFunction().getParent())),
      IsGraphics(isGraphicsModule(MF.getFunction().getParent())),
      IsOwnGraphics(isOwnGraphicsModule(MF.getFunction().getParent())),
      HasMatrices(MF.getFunction().getParent()->getNamedMetadata(ModuleName::HasCoopMat)),
      Values(MRI), Kills(MRI) {
  MF.setDelegate(this);
}

Peephole::~Peephole() {
  finish(/*IsChanged=*/false);
  MF.resetDelegate(this);
}

//===----------------------------------------------------------------------===//
// Where a value comes from
//===----------------------------------------------------------------------===//

/// The number that a constant of the module holds, as it lies in a register.
static Optional<uint32_t> getBits(const Value *V, bool WantsFloat) {
  const auto *Variable = dyn_cast_or_null<GlobalVariable>(V);
  if (!Variable || !Variable->isConstant() || !Variable->hasDefinitiveInitializer())
    return None;
  if (const auto *Int = dyn_cast<ConstantInt>(Variable->getInitializer());
      Int && !WantsFloat && Int->getBitWidth() <= 32)
    return Int->getSExtValue();
  if (const auto *Float = dyn_cast<ConstantFP>(Variable->getInitializer());
      Float && WantsFloat && Float->getType()->getPrimitiveSizeInBits() <= 32)
    return Float->getValueAPF().bitcastToAPInt().getZExtValue();
  return None;
}

Optional<uint32_t> Peephole::getNumber(Register Reg, unsigned Move, unsigned MoveOfNumber,
                                       bool WantsFloat) const {
  auto GetConstant = [&](Register Source) -> Optional<uint32_t> {
    ZGPUSymbolRegInfo Symbol;
    return Source.isVirtual() && ZGPURegisterInfo::isConstRegisterClass(getClass(Source)) &&
                   TM.Symbols.getSymbolRegByVReg(Source, Symbol)
               ? getBits(Symbol.value, WantsFloat)
               : None;
  };
  if (Optional<uint32_t> Number = GetConstant(Reg))
    return Number;
  const MachineInstr *Definition = getDefinition(Reg);
  if (!Definition)
    return None;
  const bool IsPlain = ZGPUInstrInfo::hasInstrModifiers(*Definition) &&
                       ZGPUInstrInfo::getInstrModifiers(*Definition) == Mod::ComponentX;
  if (Definition->getOpcode() == Move && IsPlain)
    return GetConstant(Definition->getOperand(1).getReg());
  if (Definition->getOpcode() == MoveOfNumber && IsPlain && Definition->getOperand(1).isImm())
    return Definition->getOperand(1).getImm();
  return None;
}

Optional<uint32_t> Peephole::getIntConstOfReg(Register Reg) const {
  return getNumber(Reg, ZGPU::IMOVrr, ZGPU::IMOVri, /*WantsFloat=*/false);
}

Optional<uint32_t> Peephole::getFloatConstOfReg(Register Reg) const {
  return getNumber(Reg, ZGPU::FMOVrr, ZGPU::FMOVri, /*WantsFloat=*/true);
}

Register Peephole::getChainMoveDst(const MachineInstr &Move) const {
  if (!(ZGPUInstrInfo::isIntegerMove(Move) && !ZGPUInstrInfo::hasModFlag11(Move)) &&
      !ZGPUInstrInfo::isByteMaskAnd(Move))
    return Register();
  const MachineInstr *Source = getDefinition(Move.getOperand(1));
  const MachineOperand &Result = Move.getOperand(0);
  return Source && !Source->isPHI() && Result.isReg() && Result.getReg().isVirtual()
             ? Result.getReg()
             : Register();
}

bool Peephole::isConstantSame(Register Constant, const MachineInstr &Copy,
                              const MachineInstr &Reader) const {
  if (Constant.isVirtual())
    return true;
  if (!LoadsConstants)
    LoadsConstants = any_of(MF, [&](const MachineBasicBlock &MBB) {
      return !isInPreamble(MBB) && any_of(MBB, LDSTInstrInfo::isConstantMemoryForm);
    });
  if (!*LoadsConstants)
    return true;
  for (auto I = Copy.getIterator(), End = Copy.getParent()->instr_end();
       Copy.getParent() == Reader.getParent() && I != End; ++I) {
    if (&*I == &Reader)
      return true;
    if (LDSTInstrInfo::isConstantMemoryForm(*I))
      break;
  }
  return false;
}

const MachineLoopInfo &Peephole::getLoops() {
  if (!Loops) {
    Dominators = std::make_unique<MachineDominatorTree>(MF);
    Loops = std::make_unique<MachineLoopInfo>(*Dominators);
  }
  return *Loops;
}

bool hasNoModifiers(const MachineInstr &Move) {
  constexpr uint64_t WithoutEffect = Mod::Components.mask() | Mod::Uniformity.mask();
  return Move.isCopy() || !(ZGPUInstrInfo::getInstrModifiers(Move) & ~WithoutEffect);
}

unsigned invertCmpMode(unsigned Mode) {
  constexpr unsigned Inverse[] = {3, 2, 1, 0, 5, 4};
  assert(Mode < std::size(Inverse) && "invalid cmp opcode");
  return Inverse[Mode];
}

//===----------------------------------------------------------------------===//
// Changes
//===----------------------------------------------------------------------===//

void Peephole::erase(MachineInstr &MI) {
  assert(MI.getParent() && "the instruction has been erased before");
  if (Next == MI.getIterator())
    ++Next;
  for (const MachineOperand &Result : MI.defs())
    if (Result.isReg() && Result.getReg().isVirtual() && !MRI.use_nodbg_empty(Result.getReg()))
      Undefined.push_back(Result.getReg());
  MI.removeFromParent();
  Erased.push_back(&MI);
}

void Peephole::finish(bool IsChanged) {
  IsListed &= !IsChanged;
  Next = MachineBasicBlock::iterator();
  Values.forget();
  for (Register Reg : Undefined) {
    if (!MRI.def_empty(Reg))
      continue;
    SmallVector<MachineInstr *, 4> Combines;
    for (MachineInstr &User : MRI.use_nodbg_instructions(Reg))
      if (ZGPUInstrInfo::isCombineInstruction(User) && !is_contained(Combines, &User))
        Combines.push_back(&User);
    for (MachineInstr *Combine : Combines)
      ZII.rebuildCombineWithoutUndef(*Combine);
  }
  Undefined.clear();
  for (MachineInstr *MI : Erased)
    MF.deleteMachineInstr(MI);
  Erased.clear();
}

void Peephole::eraseUnread(Register Reg) {
  SmallVector<Register, 4> Worklist = {Reg};
  while (!Worklist.empty()) {
    MachineInstr *Definition = getDefinition(Worklist.pop_back_val());
    if (!Definition ||
        !(Definition->isCopy() || ZGPUInstrInfo::isMovOrALUInstruction(*Definition)) ||
        Definition->getNumExplicitDefs() != 1 || Definition->hasUnmodeledSideEffects() ||
        !MRI.use_nodbg_empty(Definition->getOperand(0).getReg()))
      continue;
    for (const MachineOperand &Source : Definition->uses())
      if (Source.isReg())
        Worklist.push_back(Source.getReg());
    erase(*Definition);
  }
}

bool Peephole::changeReaders(Register Reg, function_ref<bool(MachineOperand &)> Change) {
  SmallVector<std::pair<MachineInstr *, unsigned>, 8> Readers;
  for (MachineOperand &Use : MRI.use_nodbg_operands(Reg))
    Readers.push_back({Use.getParent(), Use.getParent()->getOperandNo(&Use)});
  bool IsChanged = false;
  for (auto [Reader, OpNum] : Readers)
    if (Reader->getParent() && OpNum < Reader->getNumOperands())
      if (MachineOperand &Source = Reader->getOperand(OpNum);
          Source.isReg() && Source.getReg() == Reg)
        IsChanged |= Change(Source);
  return IsChanged;
}

void Peephole::replace(Register Old, Register New) {
  if (Old == New)
    return;
  if (ZGPURI::isBindingHint(getHint(Old)) && getHint(Old) != ZGPURI::RegConst) {
    MachineInstr *Definition = getDefinition(New);
    assert(Definition && "Use without def?");
    MachineBasicBlock &MBB = *Definition->getParent();
    const auto Position =
        Definition->isPHI() ? MBB.getFirstNonPHI() : std::next(Definition->getIterator());
    BuildMI(MBB, Position, Definition->getDebugLoc(), ZII.get(TargetOpcode::COPY), Old).addReg(New);
  } else {
    MRI.replaceRegWith(Old, New);
  }
  MRI.clearKillFlags(New);
}

void Peephole::forward(MachineInstr &MI, Register Source) {
  const Register Result = MI.getOperand(0).getReg();
  const bool IsReplaced = Result.isVirtual() && Source.isVirtual() &&
                          getClass(Result) == getClass(Source) && isFree(Result) &&
                          isFree(Source) && !isShared(Source);
  if (!IsReplaced)
    buildBefore(MI, TargetOpcode::COPY, Result).addReg(Source);
  erase(MI);
  if (IsReplaced)
    MRI.replaceRegWith(Result, Source);
  if (Source.isVirtual())
    MRI.clearKillFlags(Source);
}

} // namespace zgpu
