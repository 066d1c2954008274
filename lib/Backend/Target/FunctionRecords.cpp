#include "Backend/Target/FunctionRecords.h"
#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

static bool isEntry(const Function &F) { return F.getName() == ModuleName::Main || isKernel(F); }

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

FunctionAttrRecord *FunctionRecords::getRecord(StringRef Name) {
  auto It = Records.find(Name);
  return It == Records.end() ? nullptr : &It->second;
}

const FunctionAttrRecord *FunctionRecords::getRecord(StringRef Name) const {
  return const_cast<FunctionRecords *>(this)->getRecord(Name);
}

FunctionAttrRecord &FunctionRecords::getExistingRecord(StringRef Name) {
  FunctionAttrRecord *Record = getRecord(Name);
  assert(Record && "the function isn't registered");
  return *Record;
}

void FunctionRecords::registerFunction(const Function &F, const Function *Caller) {
  FunctionAttrRecord &Record = Records[F.getName().str()];
  if (Caller)
    Record.callers.insert(Caller->getName().str());
}

unsigned FunctionRecords::getFunctionAttribute(const Function *Fn, unsigned Kind) const {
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

void FunctionRecords::setFunctionAttribute(const Function *Fn, unsigned Kind, unsigned Value) {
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

void FunctionRecords::getCallers(const Function &F,
                                 SmallVectorImpl<const Function *> &Callers) const {
  if (const FunctionAttrRecord *Record = getRecord(F.getName()))
    for (const std::string &Name : Record->callers)
      if (const Function *Caller = F.getParent()->getFunction(Name))
        if (!is_contained(Callers, Caller))
          Callers.push_back(Caller);
}

bool FunctionRecords::hasRecordedCaller(StringRef Name, StringRef Caller) const {
  const FunctionAttrRecord *Record = getRecord(Name);
  return Record && Record->callers.count(Caller.str());
}

bool FunctionRecords::isLeafFunction(const Function &F) const {
  const FunctionAttrRecord *Record = getRecord(F.getName());
  return Record && Record->isLeaf;
}

void FunctionRecords::setLeafFunction(const Function &F, bool IsLeaf) {
  getExistingRecord(F.getName()).isLeaf = IsLeaf;
}

unsigned FunctionRecords::getCallDepth(const Function &F) const {
  const FunctionAttrRecord *Record = getRecord(F.getName());
  return Record ? Record->callDepth : 0;
}

void FunctionRecords::setCallDepth(const Function &F, unsigned Depth) {
  getExistingRecord(F.getName()).callDepth = Depth;
}

std::pair<uint32_t, uint32_t> FunctionRecords::getCalleeRegisterTotals(StringRef Name) const {
  const FunctionAttrRecord *Record = getRecord(Name);
  return Record ? Record->calleeRegisterTotals : std::pair<uint32_t, uint32_t>();
}

void FunctionRecords::setCalleeRegisterTotals(StringRef Name,
                                              std::pair<uint32_t, uint32_t> Totals) {
  getExistingRecord(Name).calleeRegisterTotals = Totals;
}

//===----------------------------------------------------------------------===//
// Sizes
//===----------------------------------------------------------------------===//

unsigned FunctionRecords::getLocalMemSize(StringRef Name) const {
  auto It = LocalMemSizes.find(Name);
  return It == LocalMemSizes.end() ? 0 : It->second;
}

void FunctionRecords::addLocalMemSize(StringRef Name, unsigned Bytes) {
  LocalMemSizes[Name.str()] += Bytes;
}

//===----------------------------------------------------------------------===//
// Memory layout
//===----------------------------------------------------------------------===//

void FunctionRecords::setLargeLocalMemory(const Function &F, bool Flag) {
  LargeLocalMemory[&F] = Flag;
  if (!isKernel(F))
    return;
  for (const Function &Callee : *F.getParent())
    if (hasRecordedCaller(Callee.getName(), F.getName()))
      LargeLocalMemory[&Callee] = Flag;
}

bool FunctionRecords::isLocalMemoryInGlobal(const Function &F) const {
  auto It = LargeLocalMemory.find(&F);
  return It != LargeLocalMemory.end() && It->second;
}

unsigned countDefinedFunctions(const Module &M) {
  return count_if(M, [](const Function &F) { return !F.isDeclaration(); });
}

} // namespace zgpu
