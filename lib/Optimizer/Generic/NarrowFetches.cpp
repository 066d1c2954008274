//===- NarrowFetches.cpp - Samples and loads as wide as their readers -----===//
//
// The units for textures and images convert what they fetch, and need registers for nothing else:
//
//   %v = <4 x float> isample(...)             %v = <4 x half> isample(...)
//   %x = extractelement %v, 0            =>   %h = extractelement %v, 0
//   %h = fptrunc %x to half
//
// The same holds for images with integers, and the other way round for halves that are only
// widened. Coordinates of 16 bits needn't be widened first:
//
//   isample(..., map(sext i16 %x, sext i16 %y), ...)   =>   isample(..., map(i16 %x, i16 %y), ...)
//
// Acts when all readers agree on the width, and the shader allows half precision.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Support/FastMath.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

/// Bits of operand 0.
enum : uint64_t { HasOffset = 0x200 };
enum Operand : unsigned { ControlOperand = 0, LevelOperand = 4, PlaceOperand, OffsetOperand };

static bool hasControl(const CallInst &Call, uint64_t Mask, uint64_t Value) {
  auto *Control = dyn_cast<ConstantInt>(Call.getArgOperand(ControlOperand));
  return !Control || (Control->getZExtValue() & Mask) == Value;
}

//===----------------------------------------------------------------------===//
// Results
//===----------------------------------------------------------------------===//

/// The conversions that read the components of Call, when nothing else does; else none.
static SmallVector<CastInst *, 8> findConversions(CallInst &Call, Instruction::CastOps Opcode,
                                                  Type *Element) {
  SmallVector<CastInst *, 8> Found;
  auto Collect = [&](Value &Component) {
    return all_of(Component.users(), [&](User *U) {
      auto *Cast = dyn_cast<CastInst>(U);
      if (!Cast || Cast->getOpcode() != Opcode || Cast->getType() != Element ||
          (Opcode != Instruction::Trunc && !Cast->getMetadata(ConversionMark)))
        return false;
      Found.push_back(Cast);
      return true;
    });
  };
  const bool IsOnlyRead =
      !Call.getType()->isVectorTy() ? Collect(Call) : all_of(Call.users(), [&](User *U) {
        return isa<ExtractElementInst>(U) && Collect(*U);
      });
  if (!IsOnlyRead)
    Found.clear();
  return Found;
}

/// Is no widened component narrowed again, or put into a vector?
static bool isWidenedForGood(const CallInst &Call) {
  return all_of(Call.users(), [](const User *Component) {
    return all_of(Component->users(), [](const User *Wide) {
      return none_of(Wide->users(),
                     [](const User *U) { return isa<FPTruncInst, InsertElementInst>(U); });
    });
  });
}

/// Lets the unit do the conversions that all readers of Call need.
static bool convertResult(CallInst &Call, Instruction::CastOps Opcode, Type *Element) {
  const SmallVector<CastInst *, 8> Conversions = findConversions(Call, Opcode, Element);
  if (Conversions.empty())
    return false;
  SmallVector<Type *, 4> Types = getOverloadTypes(Call);
  Types[0] = Call.getType()->getWithNewType(Element);
  CallInst *New =
      createLike(Call, getIntrinsicID(&Call), Types, SmallVector<Value *, 8>(Call.args()));
  for (CastInst *Cast : Conversions) {
    Value *Component = New;
    if (auto *Extract = dyn_cast<ExtractElementInst>(Cast->getOperand(0)))
      Component = ExtractElementInst::Create(New, Extract->getIndexOperand(), "", Extract);
    Component->takeName(Cast);
    Cast->replaceAllUsesWith(Component);
  }
  return true;
}

//===----------------------------------------------------------------------===//
// Coordinates
//===----------------------------------------------------------------------===//

/// Two numbers as a vector, before both were widened by Opcode from Element; else null.
static Value *narrowPair(Value *Pair, Instruction::CastOps Opcode, Type *Element) {
  const unsigned ID = getIntrinsicID(Pair);
  if (ID != Intrinsic::zgpu_icreate_map2 && ID != Intrinsic::zgpu_fcreate_map2)
    return nullptr;
  auto &Map = *cast<CallInst>(Pair);
  SmallVector<Value *, 2> Narrow;
  for (Value *V : Map.args()) {
    if (auto *Cast = dyn_cast<CastInst>(V);
        Cast && Cast->getOpcode() == Opcode && Cast->getSrcTy() == Element)
      Narrow.push_back(Cast->getOperand(0));
    else if (auto *Number = dyn_cast<ConstantInt>(V);
             Number && Opcode == Instruction::SExt && Number->getValue().isSignedIntN(16))
      Narrow.push_back(ConstantInt::getSigned(Element, Number->getSExtValue()));
    else
      return nullptr;
  }
  IRBuilder<> Builder(&Map);
  return createCall(Builder, ID, {FixedVectorType::get(Element, 2), Element}, Narrow);
}

/// Returns the call that has taken the place of Call, or Call itself.
static CallInst *narrowTexel(CallInst &Call) {
  Type *Short = Type::getInt16Ty(Call.getContext());
  auto *Offset = dyn_cast<ConstantInt>(Call.getArgOperand(OffsetOperand));
  auto *Level = dyn_cast<ConstantInt>(Call.getArgOperand(LevelOperand));
  if (!Level || !Level->isOne() || !hasControl(Call, HasOffset, 0) || !Offset ||
      !Offset->getValue().isSignedIntN(16))
    return &Call;
  Value *Place = narrowPair(Call.getArgOperand(PlaceOperand), Instruction::SExt, Short);
  if (!Place)
    return &Call;
  SmallVector<Value *, 8> Operands(Call.args());
  Operands[PlaceOperand] = Place;
  Operands[OffsetOperand] = ConstantInt::getSigned(Short, Offset->getSExtValue());
  CallInst *New =
      createLike(Call, getIntrinsicID(&Call),
                 {Call.getType(), Operands[3]->getType(), Place->getType(), Short}, Operands);
  Call.replaceAllUsesWith(New);
  return New;
}

static CallInst *narrowGather(CallInst &Call) {
  LLVMContext &C = Call.getContext();
  SmallVector<Value *, 8> Operands(Call.args());
  if (!hasControl(Call, HasOffset, 0)) {
    Operands[OffsetOperand] =
        narrowPair(Operands[OffsetOperand], Instruction::SExt, Type::getInt16Ty(C));
    if (!Operands[OffsetOperand])
      return &Call;
  }
  Operands[PlaceOperand] =
      narrowPair(Operands[PlaceOperand], Instruction::FPExt, Type::getHalfTy(C));
  if (!Operands[PlaceOperand])
    return &Call;
  CallInst *New = createLike(
      Call, getIntrinsicID(&Call),
      {Call.getType(), Operands[PlaceOperand]->getType(), Operands[OffsetOperand]->getType()},
      Operands);
  Call.replaceAllUsesWith(New);
  return New;
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

static bool narrowSample(CallInst *Call) {
  constexpr uint64_t Format = 12, Raw = 4;
  LLVMContext &C = Call->getContext();
  CallInst *const Old = Call;
  bool MayConvert = true;
  switch (getIntrinsicID(Call)) {
  case Intrinsic::zgpu_isample:
    Call = narrowTexel(*Call);
    MayConvert = !hasControl(*Call, Format, Raw);
    if (MayConvert && isWidenedForGood(*Call) &&
        convertResult(*Call, Instruction::FPExt, Type::getFloatTy(C)))
      return true;
    break;
  case Intrinsic::zgpu_gather_4x:
    Call = narrowGather(*Call);
    break;
  }
  return (MayConvert && convertResult(*Call, Instruction::FPTrunc, Type::getHalfTy(C))) ||
         Call != Old;
}

static bool narrowLoad(CallInst &Call) {
  constexpr uint64_t Form = 6, Untyped = 2;
  LLVMContext &C = Call.getContext();
  if (hasControl(Call, Form, Untyped))
    return false;
  return Call.getType()->getScalarType()->isFloatTy()
             ? convertResult(Call, Instruction::FPTrunc, Type::getHalfTy(C))
             : convertResult(Call, Instruction::Trunc, Type::getInt16Ty(C));
}

namespace {

class NarrowFetches : public FunctionPass {
public:
  static char ID;
  NarrowFetches() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Narrow samples and loads"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;
};

} // namespace

bool NarrowFetches::runOnFunction(Function &F) {
  SmallVector<CallInst *, 16> Samples, Loads;
  for (Instruction &I : instructions(F))
    switch (getIntrinsicID(&I)) {
    case Intrinsic::zgpu_fsample:
    case Intrinsic::zgpu_isample:
    case Intrinsic::zgpu_gather_4x:
      Samples.push_back(cast<CallInst>(&I));
      break;
    case Intrinsic::zgpu_load_uav:
      Loads.push_back(cast<CallInst>(&I));
      break;
    }
  bool Changed = false;
  for (CallInst *Call : Samples)
    Changed |= narrowSample(Call);
  for (CallInst *Call : Loads)
    Changed |= narrowLoad(*Call);
  return Changed;
}

char NarrowFetches::ID = 0;
static PassEntry<NarrowFetches> Entry("narrow-fetches", "Narrow samples and loads");

FunctionPass *createNarrowFetchesPass() { return new NarrowFetches(); }

} // namespace zgpu
