//===- ZGPUTargetMachineFunctions.cpp - Records of a module's functions ---===//
//
// Several facts concern the entry point that a subroutine is called from, not the
// subroutine itself: a barrier in it makes the kernel one with a barrier. So most
// attributes that a pass sets on a subroutine are kept on the entries that call it.
//
//===----------------------------------------------------------------------===//

#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

static bool isEntry(const Function &F) { return F.getName() == ModuleName::Main || isKernel(F); }

MachineFunction *ZGPUTargetMachine::getMachineFunction(const Function &F) const {
  return MMI ? MMI->getMachineFunction(F) : nullptr;
}

//===----------------------------------------------------------------------===//
// Attributes
//===----------------------------------------------------------------------===//

namespace {
enum class UpdateRule { Set, SetOrClear, Maximum, Assign, Never };
}

static UpdateRule getUpdateRule(unsigned Kind) {
  switch (Kind) {
  case FuncNeedsMoreLocalMem:
  case FuncUsesWaveMatrix:
  case FuncUsesGlobalAtomics:
  case FuncBroadcastsLocalMem:
  case FuncAccessesPrivateMem:
    return UpdateRule::SetOrClear;
  case MaxRCLevel:
  case RegPerItem:
  case FuncWorkGroupItems:
  case FuncStackRegister:
    return UpdateRule::Maximum;
  case FuncBudgetMode:
  case FuncALUWork:
  case FuncFlowWork:
  case FuncLoadStoreWork:
  case FuncPrivateLayout:
  case FuncMaxSubgroups:
  case FuncPerWaveConstSize:
  case FuncRasterization:
  case FuncMatrixAccumulators:
    return UpdateRule::Assign;
  case FuncReadOnlyValue:
    return UpdateRule::Never;
  default:
    return Kind < NumFunctionAttributes ? UpdateRule::Set : UpdateRule::Never;
  }
}

static void updateAttribute(FunctionAttrRecord &Record, unsigned Kind, int Value) {
  UpdateRule Rule = getUpdateRule(Kind);
  assert(Rule != UpdateRule::Never && "Wrong query type");
  int &Stored = Record.Attributes[Kind];
  if (Rule == UpdateRule::Set)
    Stored = 1;
  else if (Rule == UpdateRule::SetOrClear)
    Stored = Value != 0;
  else if (Rule == UpdateRule::Maximum)
    Stored = std::max(Stored, Value);
  else
    Stored = Value;
}

FunctionAttrRecord *ZGPUTargetMachine::getRecord(StringRef Name) {
  auto It = FunctionRecords.find(Name);
  return It == FunctionRecords.end() ? nullptr : &It->second;
}

const FunctionAttrRecord *ZGPUTargetMachine::getRecord(StringRef Name) const {
  return const_cast<ZGPUTargetMachine *>(this)->getRecord(Name);
}

FunctionAttrRecord &ZGPUTargetMachine::getExistingRecord(const Function &F) {
  FunctionAttrRecord *Record = getRecord(F.getName());
  assert(Record && "the function isn't registered");
  return *Record;
}

void ZGPUTargetMachine::registerFunction(const Function &F, const Function *Caller) {
  FunctionAttrRecord &Record = FunctionRecords[F.getName().str()];
  if (Caller)
    Record.callers.insert(Caller->getName().str());
}

unsigned ZGPUTargetMachine::getFunctionAttribute(const Function *Fn, unsigned Kind) const {
  assert(Fn);
  const FunctionAttrRecord *Record = getRecord(Fn->getName());
  if (!isEntry(*Fn))
    return Record && (Kind == FuncStackRegister || Kind == FuncPrivateLayout)
               ? Record->Attributes[Kind]
               : 0;
  constexpr unsigned LargestWorkGroup = 1024;
  if (!Record)
    return Kind == FuncWorkGroupItems ? LargestWorkGroup : 0;
  assert(Kind < NumFunctionAttributes && "Unknown function attribute");
  return Record->Attributes[Kind];
}

void ZGPUTargetMachine::setFunctionAttribute(const Function *Fn, unsigned Kind, unsigned Value) {
  assert(Fn);
  FunctionAttrRecord *Record = getRecord(Fn->getName());
  if (!Record) {
    if (Kind == FuncStackRegister && Value == ZGPU::R0_d)
      CallReturnReg = ZGPU::R0_d;
    return;
  }
  if (isEntry(*Fn))
    return updateAttribute(*Record, Kind, Value);

  if (Kind == FuncPrivateLayout) {
    Record->Attributes[Kind] = Value;
    if (Value == PerWaveMustEnable)
      return;
  }
  assert(Kind != FuncHasYield && "Only kernel has yield");
  for (const std::string &Name : Record->callers) {
    const Function *Caller = Fn->getParent()->getFunction(Name);
    FunctionAttrRecord *CallerRecord = getRecord(Name);
    if (Caller && CallerRecord && isEntry(*Caller))
      updateAttribute(*CallerRecord, Kind, Value);
  }
}

//===----------------------------------------------------------------------===//
// Calls
//===----------------------------------------------------------------------===//

void ZGPUTargetMachine::getCallers(const Function &F,
                                   SmallVectorImpl<const Function *> &Callers) const {
  if (const FunctionAttrRecord *Record = getRecord(F.getName()))
    for (const std::string &Name : Record->callers)
      if (const Function *Caller = F.getParent()->getFunction(Name))
        if (!is_contained(Callers, Caller))
          Callers.push_back(Caller);
}

bool ZGPUTargetMachine::hasRecordedCaller(StringRef Name, StringRef Caller) const {
  const FunctionAttrRecord *Record = getRecord(Name);
  return Record && Record->callers.count(Caller.str());
}

bool ZGPUTargetMachine::isLeafFunction(const Function &F) const {
  const FunctionAttrRecord *Record = getRecord(F.getName());
  return Record && Record->isLeaf;
}

void ZGPUTargetMachine::setLeafFunction(const Function &F, bool IsLeaf) {
  getExistingRecord(F).isLeaf = IsLeaf;
}

unsigned ZGPUTargetMachine::getCallDepth(const Function &F) const {
  const FunctionAttrRecord *Record = getRecord(F.getName());
  return Record ? Record->callDepth : 0;
}

void ZGPUTargetMachine::setCallDepth(const Function &F, unsigned Depth) {
  getExistingRecord(F).callDepth = Depth;
}

std::pair<uint32_t, uint32_t> ZGPUTargetMachine::getCalleeRegisterTotals(StringRef Name) const {
  const FunctionAttrRecord *Record = getRecord(Name);
  return Record ? Record->calleeRegisterTotals : std::pair<uint32_t, uint32_t>();
}

void ZGPUTargetMachine::setCalleeRegisterTotals(StringRef Name,
                                                std::pair<uint32_t, uint32_t> Totals) {
  FunctionAttrRecord *Record = getRecord(Name);
  assert(Record && "the function isn't registered");
  Record->calleeRegisterTotals = Totals;
}

//===----------------------------------------------------------------------===//
// Sizes
//===----------------------------------------------------------------------===//

unsigned ZGPUTargetMachine::get_stack_size(const Function *F) const {
  return lookUp(StackSizes, F);
}

void ZGPUTargetMachine::resetStackSizes() {
  StackSizes.clear();
  ModuleStackSize = -1;
}

unsigned ZGPUTargetMachine::getLocalMemSize(StringRef Name) const {
  auto It = LocalMemSizes.find(Name);
  return It == LocalMemSizes.end() ? 0 : It->second;
}

void ZGPUTargetMachine::addLocalMemSize(StringRef Name, unsigned Bytes) {
  LocalMemSizes[Name.str()] += Bytes;
}

template <typename MapT>
static typename MapT::mapped_type getOrZero(const MapT &Map, const Function &F) {
  auto It = Map.find(&F);
  return It == Map.end() ? typename MapT::mapped_type() : It->second;
}

ZGPUTargetMachine::Dimensions ZGPUTargetMachine::getWorkGroupSize(const Function &F) const {
  return getOrZero(WorkGroupSizes, F);
}

void ZGPUTargetMachine::setWorkGroupSize(const Function &F, unsigned X, unsigned Y, unsigned Z) {
  WorkGroupSizes.insert({&F, {X, Y, Z}}); // the first call counts
}

ZGPUTargetMachine::Dimensions ZGPUTargetMachine::getWorkGroupSizeHint(const Function &F) const {
  return getOrZero(WorkGroupSizeHints, F);
}

void ZGPUTargetMachine::setWorkGroupSizeHint(const Function &F, unsigned X, unsigned Y,
                                             unsigned Z) {
  WorkGroupSizeHints.insert({&F, {X, Y, Z}});
}

unsigned ZGPUTargetMachine::getVecTypeHint(const Function &F) const {
  return getOrZero(VecTypeHints, F);
}

void ZGPUTargetMachine::setVecTypeHint(const Function &F, unsigned Hint) {
  VecTypeHints.insert({&F, Hint});
}

//===----------------------------------------------------------------------===//
// Memory layout
//===----------------------------------------------------------------------===//

void ZGPUTargetMachine::setLargeLocalMemory(const Function &F, bool Flag) {
  LargeLocalMemory[&F] = Flag;
  if (!isKernel(F))
    return;
  for (const Function &Callee : *F.getParent())
    if (hasRecordedCaller(Callee.getName(), F.getName()))
      LargeLocalMemory[&Callee] = Flag;
}

bool ZGPUTargetMachine::isLocalMemoryInGlobal(const Function &F) const {
  return getOrZero(LargeLocalMemory, F);
}

void ZGPUTargetMachine::markPerFiberMode(const Function &F) {
  if (PerFiberModeApplied)
    return;
  setFunctionAttribute(&F, FuncPrivateLayout, PrivatePerFiber);
  PerFiberModeApplied = true;
}

void ZGPUTargetMachine::applyPerFiberWaveSize(const Function &F) {
  if (PerFiberModeApplied)
    return;
  markPerFiberMode(F);
  assert(WSizeModePerFiberMode == Wavesize_Single || WSizeModePerFiberMode == Wavesize_Double ||
         WSizeModePerFiberMode == Wavesize_Unknown);
  WaveMode = WSizeModePerFiberMode;
}

} // namespace zgpu
