//===- ZGPULMSpillerPass.cpp - Spill objects find their memory ------------===//
//
// Decides whether the spill objects of a function fit into the local memory of its
// work group, where every fiber needs a copy of its own, and turns the pseudo
// instructions into loads and stores. Two layouts:
//
//   per wave    slot s of all fibers together:  fiber * 4 + s * 4 * fibers
//               Needs one instruction at the start, but a register for good.
//   per fiber   all slots of a fiber together:  start + fiber * area + slot
//
// What doesn't fit goes to private memory.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/PhysRegLiveness.h"
#include "Backend/Registers/Passes.h"
#include "Backend/Registers/ZGPULMSpiller.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/AllocationClasses.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/BitVector.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

/// The modifier word of a memory access that spills or reloads.
static constexpr int64_t SpillAccess = Mod::SpillReload | Mod::ComponentX;
/// Fibers are padded to whole waves of this many.
static constexpr unsigned InvocationPadding = 64;

static bool fitsAddressImmediate(int64_t Offset) { return isInt<13>(Offset); }

namespace {

class SpillArea {
public:
  SpillArea(MachineFunction &MF, const ZGPULMSpiller &Spiller)
      : MF(MF), ZTM(getTargetMachine(MF)), ZII(*ZTM.getInstrInfo()), ZRI(*ZTM.getRegisterInfo()),
        NumFullSpillObjects(Spiller.NumFullSpillObjects),
        NumHalfSpillObjects(Spiller.NumHalfSpillObjects) {}

  void rewrite();

private:
  unsigned getCapacity() const;
  int getConstantRAMReserve() const;
  bool tryLocalMemory();
  bool tryPerWaveLayout(unsigned Available);
  bool tryPerFiberLayout(unsigned Available);
  bool hasFrame() const;
  bool isBaseRegisterFree() const;
  bool canUseStackPointer() const;
  MachineBasicBlock *getSetupBlock();
  Register getSymbolReg(StringRef Name) const;
  bool isSetInPreamble(Register Reg) const;

  bool colorSpills(unsigned Budget);
  bool computeInterferences(unsigned Budget, std::vector<BitVector> &Interferes) const;
  void placeSlots();

  void replaceAccesses(function_ref<void(MachineInstr &, unsigned Object, bool IsStore)> Replace);
  void accessLocalMemory(MachineInstr &MI, bool IsStore, Register Base, int64_t Offset);
  void accessStack(MachineInstr &MI, bool IsStore, int FrameIdx);
  void backout();
  int getObject(const MachineInstr &MI) const;

  MachineFunction &MF;
  const ZGPUTargetMachine &ZTM;
  const ZGPUInstrInfo &ZII;
  const ZGPURegisterInfo &ZRI;
  unsigned NumFullSpillObjects, NumHalfSpillObjects;

  std::vector<unsigned> FinalSpillObjects; ///< class numbers; the full objects come first
  std::vector<unsigned> SlotOfObject;
  std::vector<unsigned> SlotSize, SlotOffset; ///< in bytes
  unsigned SpillBytesPerFiber = 0;
  unsigned UsedBytes = 0; ///< of local memory, before the spill objects
};

} // namespace

//===----------------------------------------------------------------------===//
// How much memory there is
//===----------------------------------------------------------------------===//

/// The constant RAM takes its larger sizes from the local memory. 0 or negative.
int SpillArea::getConstantRAMReserve() const {
  static constexpr int Reserves[] = {0, -1024, -2048, -6144};
  const NamedMDNode *Mode =
      MF.getFunction().getParent()->getNamedMetadata(ModuleName::UseConstantRamMode);
  if (!Mode || !Mode->getNumOperands())
    return 0;
  auto GetInt = [&](unsigned I) -> ConstantInt * {
    return I < Mode->getNumOperands() && Mode->getOperand(I)->getNumOperands()
               ? mdconst::dyn_extract_or_null<ConstantInt>(Mode->getOperand(I)->getOperand(0))
               : nullptr;
  };
  if (ConstantInt *Forced = GetInt(0); Forced && Forced->isOne()) {
    ConstantInt *MDForcedConstantRAMModeValue = GetInt(1);
    assert(MDForcedConstantRAMModeValue);
    uint64_t Size = MDForcedConstantRAMModeValue->getLimitedValue();
    return Size < std::size(Reserves) ? Reserves[Size] : 0;
  }
  unsigned Used = ZTM.Constants.getMaxConstRegUsed() - 0x1FFFFFFF;
  const GpuCapabilities &Chip = getTargetFeatures();
  ChipValue Limits[] = {ChipValue::ZV_CONST_REGS_CLASS0, ChipValue::ZV_CONST_REGS_CLASS1,
                        ChipValue::ZV_CONST_REGS_CLASS2};
  unsigned Class = 0;
  while (Class < std::size(Limits) && Used > Chip.getUnsignedValue(Limits[Class]))
    ++Class;
  return Reserves[Class];
}

/// Bytes of local memory that the function may use in all.
unsigned SpillArea::getCapacity() const {
  constexpr int SmallMemory = 16384, LargeMemory = 32768;
  const GpuCapabilities &Chip = getTargetFeatures();
  int Capacity = Chip.getValue(ChipValue::ZV_SHARED_MEM_BYTES) + getConstantRAMReserve();
  if (Capacity >= LargeMemory)
    Capacity = LargeMemory;
  else if (Capacity >= SmallMemory)
    Capacity = SmallMemory;
  if (ZTM.getCompileOptions().EnableSPMLMode)
    Capacity = std::min(Capacity, Chip.getValue(ChipValue::ZV_LIMITED_LOCAL_MEM_BYTES));
  return std::max(Capacity, 0);
}

//===----------------------------------------------------------------------===//
// The layouts
//===----------------------------------------------------------------------===//

void SpillArea::rewrite() {
  auto [FullRC, HalfRC] = ZGPURegisterInfo::getRFModeSpecificGPRC(ZTM);
  FinalSpillObjects.assign(NumFullSpillObjects, getAllocClassID(FullRC));
  FinalSpillObjects.insert(FinalSpillObjects.end(), NumHalfSpillObjects, getAllocClassID(HalfRC));
  if (!tryLocalMemory())
    backout();
  recomputeLiveIns(MF); // the set-up reads registers that nobody may have read before
}

bool SpillArea::tryLocalMemory() {
  const Function &F = MF.getFunction();
  const unsigned Capacity = getCapacity(),
                 SharedBytes = ZTM.Functions.getLocalMemSize(MF.getName());
  UsedBytes = alignTo(SharedBytes, 4); // slots of full registers follow
  unsigned Invocations = ZTM.Functions.getFunctionAttribute(&F, FuncWorkGroupItems);
  if (Capacity <= UsedBytes || !Invocations ||
      MF.getInfo<ZGPUMachineFunctionInfo>()->getWorkGroupSize()[2] != 1)
    return false;
  unsigned Padded = alignTo(Invocations, InvocationPadding);
  unsigned Available = (Capacity - UsedBytes) / Padded;

  for (unsigned I = 0; I < FinalSpillObjects.size(); ++I) {
    const TargetRegisterClass *RC = getAllocClass(FinalSpillObjects[I]);
    assert(RC && "Unknown register class in LM Spiller rewrite");
    SlotOfObject.push_back(I);
    SlotSize.push_back(ZRI.getSpillSize(*RC));
  }
  SpillBytesPerFiber = 4 * FinalSpillObjects.size();
  if (Available < SpillBytesPerFiber && SpillBytesPerFiber < 3 * Available)
    colorSpills(Available);

  if (!(UsedBytes == 0 && tryPerWaveLayout(Available)) && !tryPerFiberLayout(Available))
    return false;
  ZTM.Functions.addLocalMemSize(MF.getName(),
                                UsedBytes - SharedBytes + SpillBytesPerFiber * Padded);
  return true;
}

void SpillArea::placeSlots() {
  SlotOffset.assign(SlotSize.size(), 0);
  for (unsigned I = 1; I < SlotSize.size(); ++I)
    SlotOffset[I] = SlotOffset[I - 1] + SlotSize[I - 1];
}

/// Each slot has an element of four bytes for every fiber, also when it holds half values.
bool SpillArea::tryPerWaveLayout(unsigned Available) {
  std::vector<unsigned> RealSizes = SlotSize;
  for (unsigned &Size : SlotSize)
    Size = alignTo(Size, 4);
  placeSlots();
  unsigned Bytes = 0;
  for (unsigned Size : SlotSize)
    Bytes += Size;

  auto [X, Y, Z] = MF.getInfo<ZGPUMachineFunctionInfo>()->getWorkGroupSize();
  int64_t Scale = int64_t(X) * Y * Z;
  bool IsLinear = Y == 1 && Z == 1;
  Register Fiber = getSymbolReg(IsLinear ? "_CL_local_id" : "_CL_local_linear_id");
  if (Bytes > Available || !fitsAddressImmediate(SlotOffset.back() * Scale) || !Fiber ||
      !isBaseRegisterFree()) {
    SlotSize = std::move(RealSizes);
    return false;
  }
  MachineBasicBlock *Setup = getSetupBlock();
  if (Setup != &MF.front() && isSetInPreamble(Fiber)) {
    SlotSize = std::move(RealSizes);
    return false;
  }

  SpillBytesPerFiber = Bytes;
  if (IsLinear)
    ZTM.Functions.setFunctionAttribute(&MF.getFunction(), FuncReadsLocalId, 0);
  else
    ZTM.Facts.NeedsLocalLinearId = true;
  DebugLoc DL = Setup->empty() ? DebugLoc() : Setup->begin()->getDebugLoc();
  BuildMI(*Setup, Setup->begin(), DL, ZII.get(ZGPU::ISHLri), ZGPU::HW_TREG32)
      .addReg(Fiber)
      .addImm(2)
      .addImm(Mod::ComponentX);
  replaceAccesses([&](MachineInstr &MI, unsigned Object, bool IsStore) {
    int64_t Offset = SlotOffset[SlotOfObject[Object]] * Scale;
    assert(fitsAddressImmediate(Offset) && "Should use Per-Fiber LM Spilling");
    accessLocalMemory(MI, IsStore, ZGPU::HW_TREG32, Offset);
  });
  return true;
}

bool SpillArea::tryPerFiberLayout(unsigned Available) {
  Register LocalId = getSymbolReg("_CL_local_id");
  if (Available < SpillBytesPerFiber || !LocalId || !canUseStackPointer())
    return false;
  MachineBasicBlock *Setup = getSetupBlock();
  if (Setup != &MF.front() && (isSetInPreamble(LocalId) || isSetInPreamble(LocalId + 1)))
    return false;
  placeSlots();

  auto [X, Y, Z] = MF.getInfo<ZGPUMachineFunctionInfo>()->getWorkGroupSize();
  ZTM.Functions.setFunctionAttribute(&MF.getFunction(), FuncReadsLocalId, 0);
  MachineBasicBlock::iterator Pos = Setup->begin();
  DebugLoc DL = Pos == Setup->end() ? DebugLoc() : Pos->getDebugLoc();
  auto Emit = [&](unsigned Opcode, unsigned Dst) {
    return BuildMI(*Setup, Pos, DL, ZII.get(Opcode), Dst);
  };
  constexpr unsigned SP = ZGPU::HW_SP, T = ZGPU::HW_TREG32, MaxMoveImmediate = 1024;
  auto Multiply = [&](Register From, unsigned Factor) {
    if (isUInt<10>(Factor)) {
      Emit(ZGPU::IMUL24ri, SP).addReg(From).addImm(Factor).addImm(Mod::ComponentX);
      return;
    }
    Emit(ZGPU::IMOVri, T).addImm(Factor).addImm(Mod::ComponentX);
    Emit(ZGPU::IMUL24rr, SP).addReg(From).addReg(T).addImm(Mod::ComponentX);
  };
  Multiply(LocalId, Y * Z);
  if (Y >= 2)
    Emit(ZGPU::IADDrr, SP).addReg(LocalId + 1).addReg(SP).addImm(Mod::ComponentX);
  Multiply(SP, SpillBytesPerFiber);
  if (UsedBytes > MaxMoveImmediate) {
    Emit(ZGPU::IMOVri, T).addImm(UsedBytes >> 6).addImm(Mod::ComponentX);
    Emit(ZGPU::IMUL24ri, T).addReg(T).addImm(64).addImm(Mod::ComponentX);
    Emit(ZGPU::IADDri, T).addReg(T).addImm(UsedBytes & 63).addImm(Mod::ComponentX);
  } else if (UsedBytes) {
    Emit(ZGPU::IMOVri, T).addImm(UsedBytes).addImm(Mod::ComponentX);
  }
  if (UsedBytes)
    Emit(ZGPU::IADDrr, SP).addReg(SP).addReg(T).addImm(Mod::ComponentX);

  replaceAccesses([&](MachineInstr &MI, unsigned Object, bool IsStore) {
    unsigned Offset = SlotOffset[SlotOfObject[Object]];
    if (fitsAddressImmediate(Offset))
      return accessLocalMemory(MI, IsStore, SP, Offset);
    BuildMI(*MI.getParent(), MI, MI.getDebugLoc(), ZII.get(ZGPU::IADDri), T)
        .addReg(SP)
        .addImm(Offset)
        .addImm(Mod::ComponentX);
    accessLocalMemory(MI, IsStore, T, 0);
  });
  return true;
}

bool SpillArea::hasFrame() const {
  const MachineFrameInfo &Frame = MF.getFrameInfo();
  for (int I = 0, E = Frame.getObjectIndexEnd(); I < E; ++I)
    if (!Frame.isDeadObjectIndex(I))
      return true;
  return false;
}

/// Does HW_TREG32 keep its value through the whole function? Frame objects and moves of half values
/// between files need it later.
bool SpillArea::isBaseRegisterFree() const {
  if (hasFrame())
    return false;
  for (const MachineBasicBlock &MBB : MF)
    for (const MachineInstr &MI : MBB)
      for (const MachineOperand &MO : MI.operands())
        if (MO.isReg() && (MO.getReg() == ZGPU::HW_TREG32 || MO.getReg() == ZGPU::HW_TREG16))
          return false;
  return true;
}

/// Private memory needs HW_SP for itself.
bool SpillArea::canUseStackPointer() const {
  if (hasFrame())
    return false;
  auto AccessesStack = [](const MachineInstr &MI) { // a barrier waits for all memory
    return ZGPUInstrInfo::isLoadStoreInstruction(MI) && ZGPUInstrInfo::mayAccessPrivateMemory(MI);
  };
  for (const MachineBasicBlock &MBB : MF)
    for (const MachineInstr &MI : MBB)
      if (AccessesStack(MI) || MI.getOpcode() == ZGPU::STACKADJUST || MI.isCall() ||
          any_of(MI.operands(), [](const MachineOperand &MO) {
            return MO.isFI() || (MO.isReg() && MO.getReg() == ZGPU::HW_SP);
          }))
        return false;
  return true;
}

Register SpillArea::getSymbolReg(StringRef Name) const {
  for (const ZGPUSymbolRegInfo &Symbol :
       make_range(ZTM.Symbols.symbolRegs_begin(), ZTM.Symbols.symbolRegs_end()))
    if (Symbol.value && Symbol.value->getName() == Name && Symbol.hwReg &&
        Symbol.hwReg < ZGPU::NUM_TABLE_REGS)
      return Symbol.hwReg;
  return 0;
}

/// Where the address is computed. Spills in the preamble need it there already; then the preamble
/// runs in every fiber.
MachineBasicBlock *SpillArea::getSetupBlock() {
  bool &EnableEarlyPreamble = ZTM.getCompileOptions().EnableEarlyPreamble;
  if (!EnableEarlyPreamble)
    return &MF.front();
  MachineBasicBlock *First = getFirstBlockAfterPreamble(MF);
  for (MachineBasicBlock &MBB : MF) {
    if (&MBB == First)
      return First;
    if (any_of(MBB, [this](const MachineInstr &MI) { return getObject(MI) >= 0; }))
      break;
  }
  EnableEarlyPreamble = false;
  return &MF.front();
}

bool SpillArea::isSetInPreamble(Register Reg) const {
  for (const MachineBasicBlock &MBB : MF)
    if (isInPreamble(MBB))
      for (const MachineInstr &MI : MBB)
        if (MI.modifiesRegister(Reg, &ZRI))
          return true;
  return false;
}

//===----------------------------------------------------------------------===//
// Objects that share a slot
//===----------------------------------------------------------------------===//

/// The object that MI accesses, -1 for other instructions.
int SpillArea::getObject(const MachineInstr &MI) const {
  switch (MI.getOpcode()) {
  case ZGPU::SPILLBUFSTORE32:
    return MI.getOperand(0).getImm();
  case ZGPU::SPILLBUFLOAD32:
    return MI.getOperand(1).getImm();
  case ZGPU::SPILLBUFSTORE16:
    return NumFullSpillObjects + MI.getOperand(0).getImm();
  case ZGPU::SPILLBUFLOAD16:
    return NumFullSpillObjects + MI.getOperand(1).getImm();
  default:
    return -1;
  }
}

static bool isSpillStore(const MachineInstr &MI) {
  return MI.getOpcode() == ZGPU::SPILLBUFSTORE32 || MI.getOpcode() == ZGPU::SPILLBUFSTORE16;
}

/// Which objects are alive at the same time? Returns false when too many are.
bool SpillArea::computeInterferences(unsigned Budget, std::vector<BitVector> &Interferes) const {
  unsigned N = FinalSpillObjects.size();
  Interferes.assign(N, BitVector(N));
  struct State {
    BitVector LiveOut, LiveIn;
    bool WasVisited = false;
  };
  std::vector<State> Blocks(MF.getNumBlockIDs());
  for (State &S : Blocks)
    S.LiveIn.resize(N);

  for (bool Changed = true; Changed;) {
    Changed = false;
    for (const MachineBasicBlock &MBB : reverse(MF)) {
      State &S = Blocks[MBB.getNumber()];
      BitVector Live(N);
      for (const MachineBasicBlock *Succ : MBB.successors())
        Live |= Blocks[Succ->getNumber()].LiveIn;
      if (S.WasVisited && Live == S.LiveOut)
        continue;
      S.WasVisited = Changed = true;
      S.LiveOut = Live;
      for (const MachineInstr &MI : reverse(MBB)) {
        int Object = getObject(MI);
        if (Object < 0)
          continue;
        Live.set(Object);
        if (2 * Live.count() > Budget)
          return false;
        // A store, too, would destroy what is alive behind it.
        for (unsigned Other : Live.set_bits())
          if (int(Other) != Object) {
            Interferes[Object].set(Other);
            Interferes[Other].set(Object);
          }
        if (isSpillStore(MI))
          Live.reset(Object);
      }
      S.LiveIn = Live;
    }
  }
  return true;
}

bool SpillArea::colorSpills(unsigned Budget) {
  std::vector<BitVector> Interferes;
  if (!computeInterferences(Budget, Interferes))
    return false;
  unsigned N = FinalSpillObjects.size();
  for (unsigned K = 0; K < N; ++K) {
    BitVector Taken(N + 1);
    for (unsigned Neighbour : Interferes[K].set_bits())
      if (Neighbour < K)
        Taken.set(SlotOfObject[Neighbour]);
    SlotOfObject[K] = Taken.find_first_unset();
  }

  SlotSize.assign(N, 0);
  for (unsigned K = 0; K < N; ++K) {
    const TargetRegisterClass *RC = getAllocClass(FinalSpillObjects[K]);
    assert(RC && "Unknown register class in LM Spiller colorSpills");
    SlotSize[SlotOfObject[K]] = std::max(SlotSize[SlotOfObject[K]], ZRI.getSpillSize(*RC));
  }
  SpillBytesPerFiber = 0;
  for (unsigned Size : SlotSize)
    SpillBytesPerFiber += Size;
  SpillBytesPerFiber = alignTo(SpillBytesPerFiber, 4); // for the next fiber
  return true;
}

//===----------------------------------------------------------------------===//
// The accesses
//===----------------------------------------------------------------------===//

void SpillArea::replaceAccesses(function_ref<void(MachineInstr &, unsigned, bool)> Replace) {
  for (MachineBasicBlock &MBB : MF)
    for (MachineInstr &MI : make_early_inc_range(MBB))
      if (int Object = getObject(MI); Object >= 0) {
        Replace(MI, Object, isSpillStore(MI));
        MI.eraseFromParent();
      }
}

void SpillArea::accessLocalMemory(MachineInstr &MI, bool IsStore, Register Base, int64_t Offset) {
  bool IsFull = MI.getOpcode() == ZGPU::SPILLBUFSTORE32 || MI.getOpcode() == ZGPU::SPILLBUFLOAD32;
  MachineInstrBuilder New = BuildMI(*MI.getParent(), MI, MI.getDebugLoc(),
                                    ZII.get(IsStore ? (IsFull ? ZGPU::FSTOREl : ZGPU::HFSTOREl)
                                                    : (IsFull ? ZGPU::FLOADl : ZGPU::HFLOADl)));
  if (!IsStore)
    New.addDef(MI.getOperand(0).getReg());
  New.addReg(Base).addImm(Offset);
  if (IsStore)
    New.addReg(MI.getOperand(1).getReg(), getKillRegState(IsFull && MI.getOperand(1).isKill()))
        .addReg(ZGPU::HW_NULL0)
        .addReg(ZGPU::HW_NULL1)
        .addReg(ZGPU::HW_NULL2);
  New.addImm(1).addImm(SpillAccess);
}

void SpillArea::accessStack(MachineInstr &MI, bool IsStore, int FrameIdx) {
  bool IsFull = MI.getOpcode() == ZGPU::SPILLBUFSTORE32 || MI.getOpcode() == ZGPU::SPILLBUFLOAD32;
  MachineInstrBuilder New = BuildMI(*MI.getParent(), MI, MI.getDebugLoc(),
                                    ZII.get(IsStore ? (IsFull ? ZGPU::FSTOREp : ZGPU::HFSTOREp)
                                                    : (IsFull ? ZGPU::FLOADp : ZGPU::HFLOADp)));
  if (!IsStore)
    New.addDef(MI.getOperand(0).getReg());
  New.addFrameIndex(FrameIdx).addImm(0);
  if (IsStore)
    New.addReg(MI.getOperand(1).getReg(), getKillRegState(IsFull && MI.getOperand(1).isKill()))
        .addReg(ZGPU::HW_NULL0)
        .addReg(ZGPU::HW_NULL1)
        .addReg(ZGPU::HW_NULL2);
  New.addImm(1).addImm(SpillAccess);
}

/// Local memory can't take the spills: every object becomes a stack object.
void SpillArea::backout() {
  assert(FinalSpillObjects.size() == NumFullSpillObjects + NumHalfSpillObjects);
  std::vector<int> FrameIndexes;
  for (unsigned ID : FinalSpillObjects) {
    const TargetRegisterClass *RC = getAllocClass(ID);
    assert(RC && "Unknown register class in LM Spiller backout");
    FrameIndexes.push_back(MF.getFrameInfo().CreateStackObject(ZRI.getSpillSize(*RC),
                                                               ZRI.getSpillAlign(*RC),
                                                               /*isSpillSlot=*/false));
  }
  replaceAccesses([&](MachineInstr &MI, unsigned Object, bool IsStore) {
    accessStack(MI, IsStore, FrameIndexes[Object]);
  });
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

namespace {

class ZGPULMSpillerPass : public MachineFunctionPass {
public:
  static char ID;
  ZGPULMSpillerPass() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "ZGPU LM Spiller pass"; }

  bool runOnMachineFunction(MachineFunction &MF) override {
    ZGPULMSpiller *Spiller = ZGPULMSpiller::get(MF, /*Create=*/true);
    bool HasSpills = Spiller->hasSpillObjects();
    if (HasSpills)
      SpillArea(MF, *Spiller).rewrite();
    ZGPULMSpiller::remove(MF);
    return HasSpills;
  }
};

} // namespace

char ZGPULMSpillerPass::ID = 0;
static PassEntry<ZGPULMSpillerPass> Entry("zgpu-lm-spiller", "ZGPU LM Spiller pass");

MachineFunctionPass *createZGPULMSpillerPass() { return new ZGPULMSpillerPass(); }

} // namespace zgpu
