//===- PrivateCopies.cpp - Copies of variables that are only read ---------===//
//
// A function has its own copy of each variable that it is called with. For an array in private
// memory that may take longer than all that the function does:
//
//   memcpy(parameter, a, 1200)        =>
//   x = parameter[i]                      x = a[i]
//
// The copy goes when
//   1. nothing else writes to it, and it is as large as the variable;
//   2. it is made on each way to a read;
//   3. nothing writes to the variable between the copy and a read;
//   4. nobody else has the address of either.
//
// A uniform never changes. What a variable has from one is read there, when all elements that a
// read may mean are equally far apart there:
//
//   vec4 parameter[8] = colours;      =>
//   x = parameter[i]                      x = colours[i]
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/GpuAA.h"
#include "Optimizer/Scalar/ArrayCopies.h"
#include "Optimizer/Scalar/Passes.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Operator.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

static constexpr unsigned MostUses = 512;
/// Instructions between a copy and what reads it.
static constexpr unsigned MostBetween = 16'384;

namespace {

/// What happens to a variable of the function.
struct VariableUses {
  SmallVector<Instruction *, 16> Reads, Writes;
  bool IsKnown = true;

  explicit VariableUses(AllocaInst &Variable) {
    SmallVector<Value *, 16> Addresses = {&Variable};
    unsigned Seen = 0;
    while (!Addresses.empty() && IsKnown)
      for (Use &U : Addresses.pop_back_val()->uses()) {
        auto *I = cast<Instruction>(U.getUser());
        auto *Copy = dyn_cast<MemCpyInst>(I);
        auto *Mark = dyn_cast<IntrinsicInst>(I);
        if (isa<GetElementPtrInst, BitCastInst>(I))
          Addresses.push_back(I);
        else if (isa<LoadInst>(I) || (Copy && &Copy->getRawSourceUse() == &U))
          Reads.push_back(I);
        else if ((isa<StoreInst>(I) && U.getOperandNo() == StoreInst::getPointerOperandIndex()) ||
                 (Copy && &Copy->getRawDestUse() == &U) || (Mark && Mark->isLifetimeStartOrEnd()))
          Writes.push_back(I);
        else
          IsKnown = false;
        IsKnown &= ++Seen <= MostUses;
      }
  }
};

class PrivateCopies : public FunctionPass {
public:
  static char ID;
  PrivateCopies() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;
};

} // namespace

/// Does one of the writes lie on a way from a copy to a read, or a read where no copy was made?
/// Most reads are close to one, so this goes up from them.
static bool changesBehind(ArrayRef<MemCpyInst *> Copies, ArrayRef<Instruction *> Reads,
                          ArrayRef<Instruction *> Writes) {
  const SmallPtrSet<const Instruction *, 16> IsCopy(Copies.begin(), Copies.end()),
      IsRead(Reads.begin(), Reads.end()), IsWrite(Writes.begin(), Writes.end());
  SmallPtrSet<const BasicBlock *, 16> Visited;
  SmallVector<const Instruction *, 16> Worklist(Reads.begin(), Reads.end());
  unsigned Seen = 0;
  while (!Worklist.empty()) {
    const Instruction *I = Worklist.pop_back_val();
    const BasicBlock &Block = *I->getParent();
    for (I = I->getPrevNode(); I; I = I->getPrevNode()) {
      if (IsWrite.count(I) || ++Seen > MostBetween)
        return true;
      if (IsCopy.count(I) || IsRead.count(I))
        break; // others go on from there
    }
    if (I)
      continue;
    if (pred_empty(&Block))
      return true;
    for (const BasicBlock *Before : predecessors(&Block))
      if (Visited.insert(Before).second)
        Worklist.push_back(Before->getTerminator());
  }
  return false;
}

/// Several calls may share the variable.
static bool replaceByOriginal(AllocaInst &Variable) {
  const VariableUses Uses(Variable);
  const DataLayout &DL = Variable.getModule()->getDataLayout();
  const uint64_t Size = DL.getTypeStoreSize(Variable.getAllocatedType()).getFixedSize();
  AllocaInst *Original = nullptr;
  SmallVector<MemCpyInst *, 4> Copies;
  for (Instruction *Write : Uses.Writes) {
    if (Write->isLifetimeStartOrEnd())
      continue;
    auto *Copy = dyn_cast<MemCpyInst>(Write);
    auto *Source = Copy ? dyn_cast<AllocaInst>(Copy->getRawSource()->stripPointerCasts()) : nullptr;
    auto *Length = Copy ? dyn_cast<ConstantInt>(Copy->getLength()) : nullptr;
    if (!Source || (Original && Source != Original) || Copy->isVolatile() || !Length ||
        Length->getValue().ult(Size) || Copy->getRawDest()->stripPointerCasts() != &Variable)
      return false;
    Original = Source;
    Copies.push_back(Copy);
  }
  if (!Uses.IsKnown || !Original || Original == &Variable || !Original->isStaticAlloca() ||
      Original->getType() != Variable.getType() ||
      Original->getAllocatedType() != Variable.getAllocatedType())
    return false;
  const VariableUses Others(*Original);
  if (!Others.IsKnown || changesBehind(Copies, Uses.Reads, Others.Writes))
    return false;
  Original->setAlignment(std::max(Original->getAlign(), Variable.getAlign()));
  if (!Original->comesBefore(&Variable))
    Original->moveBefore(&Variable);
  for (Instruction *Write : Uses.Writes)
    Write->eraseFromParent();
  Variable.replaceAllUsesWith(Original);
  Variable.eraseFromParent();
  return true;
}

namespace {
/// Where an element of a variable comes from.
struct UniformElement {
  int64_t Address = 0;
  Type *Pointer = nullptr; ///< null when it has nothing from a uniform
};
/// By their distance from the variable's start.
using UniformElements = DenseMap<int64_t, UniformElement>;

/// What a read finds: the first element, or with an index others as far apart as Step says.
struct UniformRow {
  UniformElement First;
  int64_t Step = 0;
  Value *Index = nullptr;
};
} // namespace

/// Empty when the variable has something else, too.
static UniformElements findElements(const AllocaInst &Variable, ArrayRef<Instruction *> Writes,
                                    const SmallSet<unsigned, 8> &Uniforms) {
  const DataLayout &DL = Variable.getModule()->getDataLayout();
  Type *Byte = Type::getInt8Ty(Variable.getContext());
  UniformElements Elements;
  for (Instruction *Write : Writes) {
    if (Write->isLifetimeStartOrEnd())
      continue;
    auto *Store = dyn_cast<StoreInst>(Write);
    auto *Load = Store ? dyn_cast<LoadInst>(Store->getValueOperand()) : nullptr;
    if (!Load || !Store->isSimple() || !Load->isSimple() || Load->hasMetadataOtherThanDebugLoc() ||
        !Uniforms.contains(Load->getPointerAddressSpace()))
      return UniformElements();
    Value *To, *From;
    const Optional<int64_t> Place = getElement(Store->getPointerOperand(), To, Byte, DL),
                            Address = getElement(Load->getPointerOperand(), From, Byte, DL);
    if (!Place || !Address || To != &Variable || !isa<ConstantPointerNull>(From))
      return UniformElements();
    UniformElement &Element = Elements[*Place];
    if (Element.Pointer &&
        (Element.Address != *Address || Element.Pointer != Load->getPointerOperandType()))
      return UniformElements();
    Element = {*Address, Load->getPointerOperandType()};
  }
  return Elements;
}

static Optional<UniformRow> findRow(const LoadInst &Read, const AllocaInst &Variable,
                                    const UniformElements &Elements) {
  const DataLayout &DL = Read.getModule()->getDataLayout();
  const unsigned Bits = DL.getIndexTypeSizeInBits(Variable.getType());
  MapVector<Value *, APInt> Steps;
  APInt Start(Bits, 0);
  for (const Value *Address = Read.getPointerOperand(); Address != &Variable;
       Address = cast<Instruction>(Address)->getOperand(0))
    if (auto *GEP = dyn_cast<GEPOperator>(Address);
        GEP && !GEP->collectOffset(DL, Bits, Steps, Start))
      return None;
  const int64_t Size = DL.getTypeAllocSize(Variable.getAllocatedType()),
                First = Start.getSExtValue();
  const int64_t Distance = Steps.empty() ? Size : Steps.front().second.getSExtValue();
  if (Steps.size() > 1 || Distance <= 0)
    return None;
  UniformRow Row;
  Row.First = Elements.lookup(First);
  if (!Steps.empty()) {
    Row.Index = Steps.front().first;
    Row.Step = Elements.lookup(First + Distance).Address - Row.First.Address;
  }
  if (!Row.First.Pointer)
    return None;
  int64_t Address = Row.First.Address;
  for (int64_t Place = First; Place < Size; Place += Distance, Address += Row.Step) {
    const UniformElement Element = Elements.lookup(Place);
    if (!Element.Pointer || Element.Pointer != Row.First.Pointer || Element.Address != Address ||
        Element.Pointer->getPointerElementType() != Read.getType())
      return None;
  }
  return Row;
}

/// Variables without an index become values anyway.
static bool replaceByUniform(AllocaInst &Variable, const SmallSet<unsigned, 8> &Uniforms) {
  const VariableUses Uses(Variable);
  const UniformElements Elements =
      Uses.IsKnown ? findElements(Variable, Uses.Writes, Uniforms) : UniformElements();
  SmallVector<UniformRow, 16> Rows;
  for (Instruction *Read : Uses.Reads) {
    auto *Load = dyn_cast<LoadInst>(Read);
    const Optional<UniformRow> Row =
        Load && Load->isSimple() && !Elements.empty() ? findRow(*Load, Variable, Elements) : None;
    if (!Row)
      return false;
    Rows.push_back(*Row);
  }
  if (none_of(Rows, [](const UniformRow &Row) { return Row.Index; }))
    return false;
  SmallVector<WeakTrackingVH, 64> Unused;
  for (auto [Read, Row] : zip(Uses.Reads, Rows)) {
    IRBuilder<> Builder(Read);
    Value *Address = Builder.getInt32(Row.First.Address);
    if (Row.Index)
      Address = Builder.CreateAdd(
          Builder.CreateMul(Builder.CreateSExtOrTrunc(Row.Index, Address->getType()),
                            Builder.getInt32(Row.Step)),
          Address);
    Read->replaceAllUsesWith(Builder.CreateAlignedLoad(
        Read->getType(), Builder.CreateIntToPtr(Address, Row.First.Pointer),
        std::min(cast<LoadInst>(Read)->getAlign(), Align(4))));
    Unused.push_back(Read);
  }
  for (Instruction *Write : Uses.Writes) {
    Unused.append(Write->op_begin(), Write->op_end());
    Write->eraseFromParent();
  }
  RecursivelyDeleteTriviallyDeadInstructionsPermissive(Unused);
  return true;
}

bool PrivateCopies::runOnFunction(Function &F) {
  SmallVector<AllocaInst *, 16> Variables;
  for (Instruction &I : F.getEntryBlock())
    if (auto *Variable = dyn_cast<AllocaInst>(&I);
        Variable && Variable->isStaticAlloca() && Variable->getAllocatedType()->isAggregateType())
      Variables.push_back(Variable);
  if (Variables.empty())
    return false;
  const SmallSet<unsigned, 8> Uniforms = findUniformSpaces(*F.getParent());
  bool Changed = false;
  for (AllocaInst *Variable : Variables)
    Changed |= replaceByOriginal(*Variable) || replaceByUniform(*Variable, Uniforms);
  return Changed;
}

char PrivateCopies::ID = 0;

static PassEntry<PrivateCopies> Entry("private-copies", "Copies of variables that are only read");

FunctionPass *createPrivateCopiesPass() { return new PrivateCopies; }

} // namespace zgpu
