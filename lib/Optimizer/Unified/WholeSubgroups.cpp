//===- WholeSubgroups.cpp - Sums over subgroups that lack no lane ---------===//
//
// Reductions and scans cope with lanes that are missing: they end in a loop in which lanes pass a
// total on. Where all lanes are surely there, they add up in pairs, then in pairs of pairs:
//
//   %sum = subgroup.reduce(%x)    =>    %a = add %x, (shuffle xor 1 %x)
//                                       %b = add %a, (shuffle xor 2 %a)     and so on
//
// A scan takes the values of the lanes below in the same steps. The components of a vector take
// each step together, so that the GPU waits once for all.
//
//===----------------------------------------------------------------------===//

#include "Analysis/KnownBits.h"
#include "Analysis/UniformityAnalysis.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Unified/Expander.h"

using namespace llvm;

namespace zgpu {

bool Expander::isReductionOrScan(unsigned ID) {
  switch (ID) {
  case Intrinsic::zgpu_subgroup_clustered_int:
  case Intrinsic::zgpu_subgroup_clustered_float:
  case Intrinsic::zgpu_subgroup_exclusive_int:
  case Intrinsic::zgpu_subgroup_exclusive_float:
  case Intrinsic::zgpu_subgroup_inclusive_int:
  case Intrinsic::zgpu_subgroup_inclusive_float:
  case Intrinsic::zgpu_subgroup_reduce_int:
  case Intrinsic::zgpu_subgroup_reduce_float:
    return true;
  default:
    return false;
  }
}

/// Does each work group fill its subgroups?
static bool fillsSubgroups(const Function &F, unsigned SubgroupSize) {
  for (const Instruction &I : F.getEntryBlock())
    if (getIntrinsicID(&I) == Intrinsic::opencl_reqd_work_group_size) {
      uint64_t Size = 1;
      for (const Use &Length : cast<CallInst>(I).args())
        Size *= cast<ConstantInt>(Length)->getZExtValue();
      return Size && Size % SubgroupSize == 0;
    }
  return false;
}

namespace {

/// A reduction or scan on its way.
struct Running {
  Running(CallInst &Call, unsigned SubgroupSize);
  bool takesSameSteps(const Running &Other) const {
    return IsScan == Other.IsScan && IsExclusive == Other.IsExclusive && Lanes == Other.Lanes;
  }
  Value *shuffle(IRBuilder<> &Builder, uint64_t Distance) const;
  void combineWith(IRBuilder<> &Builder, Value *Others);

  CallInst *Call;
  uint64_t Operation;
  Value *Identity, *Sum;
  bool IsExclusive, IsScan;
  uint64_t Lanes; ///< that give something to a sum
};

} // namespace

/// Operands: the operation, what changes nothing, the value, the size of clusters if there are any.
Running::Running(CallInst &Call, unsigned SubgroupSize)
    : Call(&Call), Operation(cast<ConstantInt>(Call.getArgOperand(0))->getZExtValue()),
      Identity(Call.getArgOperand(1)), Sum(Call.getArgOperand(2)), Lanes(SubgroupSize) {
  const unsigned ID = getIntrinsicID(&Call);
  IsExclusive = ID == Intrinsic::zgpu_subgroup_exclusive_int ||
                ID == Intrinsic::zgpu_subgroup_exclusive_float;
  IsScan = IsExclusive || ID == Intrinsic::zgpu_subgroup_inclusive_int ||
           ID == Intrinsic::zgpu_subgroup_inclusive_float;
  if (Call.arg_size() > 3)
    Lanes = getClusterSize(Call);
}

/// In a reduction each lane has a partner.
Value *Running::shuffle(IRBuilder<> &Builder, uint64_t Distance) const {
  Type *T = Sum->getType();
  return createCall(Builder,
                    T->isFloatingPointTy() ? Intrinsic::zgpu_fshuffle : Intrinsic::zgpu_ishuffle,
                    {T, T, T},
                    {Sum, Builder.getInt32(Distance), Builder.getInt32(0),
                     IsScan ? Identity : UndefValue::get(T), Builder.getInt32(IsScan ? Up : Xor)});
}

void Running::combineWith(IRBuilder<> &Builder, Value *Others) {
  constexpr Instruction::BinaryOps Integers[] = {Instruction::Add, Instruction::Mul};
  constexpr Instruction::BinaryOps Floats[] = {Instruction::FAdd, Instruction::FMul};
  constexpr unsigned Choices[] = {Intrinsic::zgpu_imin, Intrinsic::zgpu_umin, Intrinsic::zgpu_imax,
                                  Intrinsic::zgpu_umax};
  constexpr unsigned FloatChoices[] = {Intrinsic::zgpu_min, Intrinsic::zgpu_min,
                                       Intrinsic::zgpu_max, Intrinsic::zgpu_max};
  constexpr Instruction::BinaryOps Logic[] = {Instruction::And, Instruction::Or, Instruction::Xor};
  constexpr unsigned FirstChoice = 2, FirstLogic = 6;
  assert(Operation < FirstLogic + 6 && "There is no such subgroup operation");

  Type *T = Sum->getType();
  const bool IsFloat = T->isFloatingPointTy();
  if (Operation >= FirstLogic) // of bits, then of truth values
    Sum = Builder.CreateBinOp(Logic[(Operation - FirstLogic) % 3], Sum, Others);
  else if (Operation >= FirstChoice)
    Sum = createCall(Builder, (IsFloat ? FloatChoices : Choices)[Operation - FirstChoice], {T},
                     {Sum, Others});
  else
    Sum = Builder.CreateBinOp((IsFloat ? Floats : Integers)[Operation], Sum, Others);
}

/// In front of the first one.
static void expandTogether(MutableArrayRef<Running> Group, unsigned SubgroupSize) {
  IRBuilder<> Builder(Group.front().Call);
  const Running &Any = Group.front();
  for (Running &R : Group) {
    R.Sum = R.Call->getArgOperand(2); // may be that of an earlier group by now
    // Two lanes add the same numbers, each another one of them as its own. So nobody may round its
    // own number together with the sum.
    if (auto *Own = dyn_cast<Instruction>(R.Sum); Own && isa<FPMathOperator>(Own))
      Own->setFast(false);
  }
  if (Any.IsExclusive)
    for (Running &R : Group)
      R.Sum = R.shuffle(Builder, 1);

  for (uint64_t Distance = 1; Distance < Any.Lanes; Distance *= 2) {
    SmallVector<Value *, 8> Others;
    for (const Running &R : Group)
      Others.push_back(R.shuffle(Builder, Distance));
    for (unsigned I = 0; I != Group.size(); ++I)
      Group[I].combineWith(Builder, Others[I]);
  }

  // All lanes have the same sum, though the steps don't tell.
  if (Any.IsScan || Any.Lanes != SubgroupSize)
    return;
  Metadata *Mark = ConstantAsMetadata::get(Builder.getInt32(1));
  for (Running &R : Group)
    cast<Instruction>(R.Sum)->setMetadata(ModuleName::UniformSubGroupId,
                                          MDNode::get(Builder.getContext(), Mark));
}

bool Expander::expandWholeSubgroups(SmallVectorImpl<CallInst *> &Calls) {
  constexpr unsigned MostTogether = 8;
  unsigned SubgroupSize;
  if (!IsCompute || !Uniformity || F.getName() != ModuleName::Main ||
      !getSubgroupSize(M, SubgroupSize) || !fillsSubgroups(F, SubgroupSize))
    return false;

  SmallVector<SmallVector<Running, MostTogether>, 4> Groups;
  erase_if(Calls, [&](CallInst *Call) {
    const unsigned Bits = Call->getType()->getPrimitiveSizeInBits();
    if (!isReductionOrScan(getIntrinsicID(Call)) || (Bits != 16 && Bits != 32) ||
        !Uniformity->isInUniformRegion(Call->getParent()))
      return false;
    const Running R(*Call, SubgroupSize);
    auto CanJoin = [&](ArrayRef<Running> Group) {
      const CallInst *First = Group.front().Call;
      auto *Own = dyn_cast<Instruction>(R.Sum);
      return Group.size() < MostTogether && Group.front().takesSameSteps(R) &&
             First->getParent() == Call->getParent() &&
             (!Own || Own->getParent() != Call->getParent() || Own->comesBefore(First));
    };
    if (Groups.empty() || !CanJoin(Groups.back()))
      Groups.emplace_back();
    Groups.back().push_back(R);
    return true;
  });

  for (auto &Group : Groups) {
    expandTogether(Group, SubgroupSize);
    for (const Running &R : Group) {
      R.Call->replaceAllUsesWith(R.Sum);
      Uniformity->forget(R.Call); // a new call can get its address
    }
    for (const Running &R : Group)
      R.Call->eraseFromParent();
  }
  return !Groups.empty();
}

} // namespace zgpu
