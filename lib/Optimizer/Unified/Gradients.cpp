//===- Gradients.cpp - Derivatives where all pixels of a quad still run ---===//
//
// A derivative compares a pixel with its neighbours in the quad. Inside a branch that not
// all of them take, the others haven't computed what it compares. So it moves up to where
// all run together, and takes along what it needs:
//
//   if (lit) c = dFdx(x * x)            =>   d = dFdx(x * x);  if (lit) c = d
//   if (lit) c = texture(t, uv * 2)     =>   dx, dy = derivatives of uv * 2
//                                            if (lit) c = textureGrad(t, uv * 2, dx, dy)
//
// A sample goes up as a whole only when the driver has bound all resources.
//
//===----------------------------------------------------------------------===//

#include "Analysis/UniformityAnalysis.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Unified/Expander.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"

using namespace llvm;

namespace zgpu {

namespace {

enum SampleMode : uint64_t { ImplicitLevel = 0, LevelBias = 1, Gradients = 3 };

class GradientHoister {
public:
  GradientHoister(Function &F, const UniformityAnalysis &Uniformity)
      : DT(F), Uniformity(Uniformity),
        AllResourcesBound(!F.getParent()->getModuleFlag(ModuleName::NotAllResourcesBound)) {
    DT.updateDFSNumbers();
  }

  bool hoistDerivative(CallInst &Call);
  /// For samples and questions for their level.
  bool hoistSampleGradients(CallInst &Call);

private:
  /// The nearest block above that all pixels run together. Null in one that nobody reaches.
  BasicBlock *findUniformDominator(BasicBlock *Block) const;
  bool moveTo(Instruction &Root, BasicBlock &Target) const;
  bool isComputedByAll(const Instruction &Coordinate) const;
  bool sampleWithExplicitGradients(CallInst &Sample, Instruction &Coordinate,
                                   BasicBlock &Target) const;

  DominatorTree DT;
  const UniformityAnalysis &Uniformity;
  bool AllResourcesBound;
};

} // namespace

BasicBlock *GradientHoister::findUniformDominator(BasicBlock *Block) const {
  for (DomTreeNode *Node = DT.getNode(Block); Node; Node = Node->getIDom())
    if (Uniformity.isInUniformRegion(Node->getBlock()))
      return Node->getBlock();
  return nullptr;
}

/// Moves Root to the end of Target, with all that it is computed from and that isn't known there.
/// Returns false and moves nothing when some of it can't run there.
bool GradientHoister::moveTo(Instruction &Root, BasicBlock &Target) const {
  SmallSetVector<Instruction *, 16> Moved;
  Moved.insert(&Root);
  for (unsigned I = 0; I != Moved.size(); ++I)
    for (Value *V : Moved[I]->operands()) {
      if (isa<Constant>(V))
        continue;
      auto *Operand = dyn_cast<Instruction>(V);
      if (!Operand)
        return false;
      if (DT.dominates(Operand->getParent(), &Target))
        continue;
      if (Operand->mayReadOrWriteMemory() || !isSafeToSpeculativelyExecute(Operand))
        return false;
      Moved.insert(Operand);
    }
  // What is computed earlier also stands earlier.
  auto Order = Moved.takeVector();
  sort(Order, [&](const Instruction *A, const Instruction *B) {
    if (A->getParent() == B->getParent())
      return A->comesBefore(B);
    return DT.getNode(A->getParent())->getDFSNumIn() < DT.getNode(B->getParent())->getDFSNumIn();
  });
  for (Instruction *I : Order)
    I->moveBefore(Target.getTerminator());
  return true;
}

bool GradientHoister::hoistDerivative(CallInst &Call) {
  BasicBlock *Target = findUniformDominator(Call.getParent());
  return Target && Target != Call.getParent() && isa<Instruction>(Call.getArgOperand(0)) &&
         moveTo(Call, *Target);
}

/// Then the registers of all pixels hold it, also of those that don't take the branch.
bool GradientHoister::isComputedByAll(const Instruction &Coordinate) const {
  if (Uniformity.isInUniformRegion(Coordinate.getParent()))
    return true;
  if (!isCreateMapCall(&Coordinate) && !isa<InsertElementInst>(Coordinate))
    return false;
  return all_of(Coordinate.operands(), [&](const Value *V) {
    auto *I = dyn_cast<Instruction>(V);
    return !I || Uniformity.isInUniformRegion(I->getParent());
  });
}

bool GradientHoister::hoistSampleGradients(CallInst &Call) {
  const bool IsSample = getIntrinsicID(&Call) == Intrinsic::zgpu_fsample;
  auto *Coordinate = dyn_cast<Instruction>(Call.getArgOperand(IsSample ? 5 : 4));
  BasicBlock *Target = findUniformDominator(Call.getParent());
  if (!Coordinate || !Target || Target == Call.getParent() || isComputedByAll(*Coordinate))
    return false;
  if (IsSample && !AllResourcesBound)
    return sampleWithExplicitGradients(Call, *Coordinate, *Target);
  return moveTo(Call, *Target);
}

static Value *createMap(IRBuilder<> &Builder, ArrayRef<Value *> Parts) {
  Type *T = Parts[0]->getType();
  assert((Parts.size() == 8 || Parts.size() == 10) &&
         "A coordinate with gradients has 8 or 10 parts");
  return createCall(
      Builder, Parts.size() == 8 ? Intrinsic::zgpu_fcreate_map8 : Intrinsic::zgpu_fcreate_map10,
      {FixedVectorType::get(T, Parts.size()), T}, Parts);
}

/// The new coordinate: the old one padded to four parts, then how it changes to the right and down.
bool GradientHoister::sampleWithExplicitGradients(CallInst &Sample, Instruction &Coordinate,
                                                  BasicBlock &Target) const {
  const uint64_t Attributes = cast<ConstantInt>(Sample.getArgOperand(0))->getZExtValue();
  const unsigned Dimension = Attributes >> 4 & 7, Count = Dimension <= 2 ? 2 : 3;
  auto *Vector = dyn_cast<FixedVectorType>(Coordinate.getType());
  if (!Vector || !Vector->getElementType()->isFloatingPointTy() ||
      Vector->getNumElements() < Count || Vector->getNumElements() > 4 ||
      !moveTo(Coordinate, Target))
    return false;

  IRBuilder<> Builder(Target.getTerminator());
  Builder.SetCurrentDebugLocation(Sample.getDebugLoc());
  Type *T = Vector->getElementType();
  SmallVector<Value *, 10> Parts;
  if (isCreateMapCall(&Coordinate))
    Parts.append(Coordinate.op_begin(), Coordinate.op_begin() + Vector->getNumElements());
  else
    for (unsigned I = 0; I != Vector->getNumElements(); ++I)
      Parts.push_back(Builder.CreateExtractElement(&Coordinate, I));
  Parts.resize(4, UndefValue::get(T));

  // The last operand: offsets in texels, then the bits of the bias. A bias of 1 doubles the
  // distance to the neighbours.
  Value *Rest = Sample.getArgOperand(6), *Scale = nullptr;
  if (cast<ConstantInt>(Sample.getArgOperand(4))->equalsInt(LevelBias)) {
    Value *Bias = Rest;
    Rest = UndefValue::get(Bias->getType()->getScalarType());
    Builder.SetInsertPoint(&Sample);
    if (auto *Numbers = dyn_cast<FixedVectorType>(Bias->getType())) {
      const unsigned Offsets = Numbers->getNumElements() - 1;
      Rest = UndefValue::get(FixedVectorType::get(Numbers->getElementType(), Offsets));
      for (unsigned I = 0; I != Offsets; ++I)
        Rest = Builder.CreateInsertElement(Rest, Builder.CreateExtractElement(Bias, I), I);
      Bias = Builder.CreateExtractElement(Bias, uint64_t(Offsets));
    }
    Scale = createCall(Builder, Intrinsic::exp2, {T}, {Builder.CreateBitCast(Bias, T)});
  }
  for (unsigned ID : {Intrinsic::zgpu_dsx, Intrinsic::zgpu_dsy})
    for (unsigned I = 0; I != Count; ++I) {
      Builder.SetInsertPoint(Target.getTerminator());
      Value *Gradient = createCall(Builder, ID, {T}, {Parts[I]});
      Builder.SetInsertPoint(&Sample);
      Parts.push_back(Scale ? Builder.CreateFMul(Gradient, Scale) : Gradient);
    }

  Value *Where = createMap(Builder, Parts);
  SmallVector<Value *, 7> Operands(Sample.args());
  Operands[4] = ConstantInt::get(Operands[4]->getType(), Gradients);
  Operands[5] = Where;
  Operands[6] = Rest;
  CallInst *New = createCall(Builder, Intrinsic::zgpu_fsample,
                             {Sample.getType(), Where->getType(), Rest->getType()}, Operands);
  New->copyMetadata(Sample);
  New->copyFastMathFlags(&Sample);
  Sample.replaceAllUsesWith(New);
  Sample.eraseFromParent();
  return true;
}

bool hoistDerivatives(Function &F, ArrayRef<CallInst *> Candidates,
                      const UniformityAnalysis &Uniformity) {
  GradientHoister Hoister(F, Uniformity);
  bool Changed = false;
  for (CallInst *Call : Candidates) {
    const unsigned ID = getIntrinsicID(Call);
    const bool IsLookup = ID == Intrinsic::zgpu_fsample || ID == Intrinsic::zgpu_texture_getlod;
    Changed |= IsLookup ? Hoister.hoistSampleGradients(*Call) : Hoister.hoistDerivative(*Call);
  }
  return Changed;
}

} // namespace zgpu
