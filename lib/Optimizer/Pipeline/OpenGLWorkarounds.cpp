//===- OpenGLWorkarounds.cpp - Precision where shaders count on it --------===//
//
// Shaders that say `mediump` where they need more, and drivers that promise to flush denormals.
// Each rewrite has a switch of its own:
//
//   coordinates     fsample(..., fpext(fptrunc x))       =>  fsample(..., x)
//   samples         fpext(half fsample(...))             =>  float fsample(...)
//   denormals       store(load %variable)                =>  store(fadd(load %variable, 0.0))
//   inputs          an input that is used both narrow and wide keeps its conversions
//
// Arithmetic flushes denormals by itself, so a loaded value that only arithmetic uses stays as it
// is.
//
//===----------------------------------------------------------------------===//

#include "Optimizer/Pipeline/OpenGLWorkarounds.h"
#include "Foundation/Context.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/NamedPointer.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Support/FastMath.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

static constexpr unsigned SampleCoordinate = 5, SampleOffset = 6; // operands of fsample

//===----------------------------------------------------------------------===//
// Denormals
//===----------------------------------------------------------------------===//

static bool flushesDenormals(const User &U) {
  switch (cast<Instruction>(U).getOpcode()) {
  case Instruction::FAdd:
  case Instruction::FSub:
  case Instruction::FMul:
  case Instruction::FDiv:
  case Instruction::FRem:
  case Instruction::FPTrunc:
  case Instruction::FCmp:
  case Instruction::PHI:
    return true;
  }
  const unsigned ID = getIntrinsicID(&U);
  return ID == Intrinsic::zgpu_mad || ID == Intrinsic::zgpu_max || ID == Intrinsic::zgpu_min;
}

/// Users of V that could see a denormal get a value that has been through an addition. Elements
/// that are taken out of a vector are treated one by one.
static bool flushLoadedValue(Instruction &V) {
  SmallVector<Instruction *, 4> Elements;
  SmallVector<Use *, 8> Bare;
  for (Use &U : V.uses()) {
    if (isa<ExtractElementInst>(U.getUser()))
      Elements.push_back(cast<Instruction>(U.getUser()));
    else if (!flushesDenormals(*U.getUser()))
      Bare.push_back(&U);
  }
  bool Changed = false;
  for (Instruction *Element : Elements)
    Changed |= flushLoadedValue(*Element);
  if (Bare.empty())
    return Changed;
  // Without fast-math flags, or the addition would be folded away.
  IRBuilder<> Builder(V.getNextNode());
  Value *Flushed = Builder.Insert(BinaryOperator::CreateFAdd(&V, ConstantFP::get(V.getType(), 0.0)),
                                  V.getName() + ".flushed");
  for (Use *U : Bare)
    U->set(Flushed);
  return true;
}

/// Halves that are cut out of a loaded integer.
static bool flushHalvesOf(LoadInst &Word) {
  SmallVector<Instruction *, 4> Halves;
  for (User *Part : Word.users())
    if (isa<TruncInst>(Part))
      for (User *Half : Part->users())
        if (isa<BitCastInst>(Half) && Half->getType()->isHalfTy())
          Halves.push_back(cast<Instruction>(Half));
  bool Changed = false;
  for (Instruction *Half : Halves)
    Changed |= flushLoadedValue(*Half);
  return Changed;
}

//===----------------------------------------------------------------------===//
// Narrowed inputs
//===----------------------------------------------------------------------===//

static bool isWidenedOnly(const Value &V) {
  return all_of(V.users(), [](const User *U) { return isa<FPExtInst>(U); });
}

/// Collects the conversions to half. Returns true when Input is also used in another way.
static bool collectNarrowings(Value &Input, SmallVectorImpl<Instruction *> &Narrowings) {
  bool IsMixed = false;
  for (User *U : Input.users()) {
    if (isa<ExtractElementInst>(U) && Input.getType()->isVectorTy()) {
      IsMixed |= collectNarrowings(*U, Narrowings);
      continue;
    }
    if (isa<FPTruncInst>(U))
      Narrowings.push_back(cast<Instruction>(U));
    IsMixed |= !isa<FPTruncInst>(U) || !isWidenedOnly(*U);
  }
  return IsMixed;
}

/// An input that is read wide elsewhere must be the same value there as behind its conversion.
static bool keepNarrowings(LoadInst &Input) {
  SmallVector<Instruction *, 4> Narrowings;
  if (!collectNarrowings(Input, Narrowings))
    return false;
  for (Instruction *Narrowing : Narrowings)
    clearFastMath(*Narrowing);
  return !Narrowings.empty();
}

//===----------------------------------------------------------------------===//
// Textures
//===----------------------------------------------------------------------===//

/// User's operand, widened from a narrowed value, becomes that value.
static bool skipHalfPrecision(Use &Operand) {
  Value *Wide;
  if (!match(Operand.get(), m_FPExt(m_FPTrunc(m_Value(Wide)))) ||
      Wide->getType() != Operand->getType())
    return false;
  auto *Widening = dyn_cast<Instruction>(Operand.get());
  Operand.set(Wide);
  if (Widening)
    RecursivelyDeleteTriviallyDeadInstructions(Widening);
  return true;
}

static bool widenCoordinate(CallInst &Call, unsigned OperandNumber) {
  Use &Coordinate = Call.getArgOperandUse(OperandNumber);
  if (!Coordinate->getType()->isVectorTy() || !Coordinate->getType()->getScalarType()->isFloatTy())
    return false;
  bool Changed = skipHalfPrecision(Coordinate);
  for (auto *Insert = dyn_cast<InsertElementInst>(Coordinate.get()); Insert;
       Insert = dyn_cast<InsertElementInst>(Insert->getOperand(0)))
    Changed |= skipHalfPrecision(Insert->getOperandUse(1));
  const unsigned ID = getIntrinsicID(Coordinate.get());
  if (Intrinsic::isCreateMapIntrinsic(ID) && isa<CallInst>(Coordinate.get()))
    for (Use &Element : cast<CallInst>(Coordinate.get())->args())
      Changed |= skipHalfPrecision(Element);
  return Changed;
}

/// Are all values that come out of Sample widened to floats?
static bool isReadAsFloat(const Value &Sample) {
  return !Sample.use_empty() && all_of(Sample.users(), [&](const User *U) {
    if (isa<ExtractElementInst>(U) && Sample.getType()->isVectorTy())
      return isReadAsFloat(*U);
    return isa<FPExtInst>(U) && U->getType()->getScalarType()->isFloatTy();
  });
}

/// Users of the half value Old, which only get widened, take Wide.
static void replaceWidened(Value &Old, Value &Wide) {
  for (User *U : make_early_inc_range(Old.users())) {
    auto *I = cast<Instruction>(U);
    if (auto *Extract = dyn_cast<ExtractElementInst>(I)) {
      IRBuilder<> Builder(Extract);
      replaceWidened(*Extract, *Builder.CreateExtractElement(&Wide, Extract->getIndexOperand(),
                                                             Extract->getName()));
    } else
      I->replaceAllUsesWith(&Wide);
    I->eraseFromParent();
  }
}

/// The same sample with a float result; null when somebody needs the half.
static CallInst *promoteSample(CallInst &Sample) {
  Type *HalfTy = Sample.getType();
  if (!HalfTy->getScalarType()->isHalfTy() || !isReadAsFloat(Sample))
    return nullptr;
  Type *FloatTy = HalfTy->getWithNewType(Type::getFloatTy(Sample.getContext()));
  Function *Callee =
      Intrinsic::getDeclaration(Sample.getModule(), Intrinsic::zgpu_fsample,
                                {FloatTy, Sample.getArgOperand(SampleCoordinate)->getType(),
                                 Sample.getArgOperand(SampleOffset)->getType()});
  SmallVector<Value *, 8> Operands(Sample.args());
  CallInst *Wide = CallInst::Create(Callee, Operands, "", &Sample);
  Wide->setAttributes(Sample.getAttributes());
  Wide->copyMetadata(Sample);
  Wide->takeName(&Sample);
  replaceWidened(Sample, *Wide);
  Sample.eraseFromParent();
  return Wide;
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

namespace {

class OpenGLWorkarounds : public FunctionPass {
public:
  static char ID;
  explicit OpenGLWorkarounds(WorkaroundSwitches Usual = {true, true, true, true, true, true})
      : FunctionPass(ID), Usual(Usual) {}

  StringRef getPassName() const override { return "OpenGL Workarounds Pass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;

private:
  bool visitLoad(LoadInst &Load, const NamedMDNode *Bases);
  bool visitTextureCall(CallInst &Call);

  const WorkaroundSwitches Usual; ///< where no request has any
  WorkaroundSwitches Switches;
  SmallPtrSet<const Value *, 16> Inputs;
};

} // namespace

bool OpenGLWorkarounds::visitLoad(LoadInst &Load, const NamedMDNode *Bases) {
  if (!ZGPUNamedPointer::IsNamedPointer(Load.getPointerOperand()))
    return false;
  const GlobalVariable *Variable =
      ZGPUNamedPointer::getAddrSpaceBase(Load.getPointerOperandType(), Bases);
  if (!Variable)
    return false;
  const Type *ElementTy = Load.getType()->getScalarType();
  bool Changed = false;
  if (ElementTy->isFloatTy() && Inputs.count(Variable))
    Changed |= keepNarrowings(Load);
  if (ElementTy->isFloatTy() ? Switches.FlushFloatDenorms
                             : ElementTy->isHalfTy() && Switches.FlushHalfDenorms)
    Changed |= flushLoadedValue(Load);
  if (Load.getType()->isIntegerTy() && Switches.FlushHalfDenorms)
    Changed |= flushHalvesOf(Load);
  return Changed;
}

bool OpenGLWorkarounds::visitTextureCall(CallInst &Call) {
  const unsigned ID = getIntrinsicID(&Call);
  if (ID != Intrinsic::zgpu_fsample && ID != Intrinsic::zgpu_dsx && ID != Intrinsic::zgpu_dsy)
    return false;
  const bool IsSample = ID == Intrinsic::zgpu_fsample;
  CallInst *Promoted = IsSample && Switches.TexturePromote ? promoteSample(Call) : nullptr;
  const bool IsWidened =
      Switches.ForceHighpTexCoord &&
      widenCoordinate(Promoted ? *Promoted : Call, IsSample ? SampleCoordinate : 0);
  return Promoted || IsWidened;
}

bool OpenGLWorkarounds::runOnFunction(Function &F) {
  const void *Chosen = getContextSlot(F.getContext(), ContextSlot::Workarounds);
  Switches = Chosen ? *static_cast<const WorkaroundSwitches *>(Chosen) : Usual;
  if (!Switches.any())
    return false;
  const Module &M = *F.getParent();
  const NamedMDNode *Bases = M.getNamedMetadata(ModuleName::NamedAddrspaceBases);
  Inputs.clear();
  if (const NamedMDNode *Symbols = M.getNamedMetadata(ModuleName::SymbolsInput);
      Symbols && Switches.AllowFPConvFolding)
    for (const MDNode *Symbol : Symbols->operands())
      if (auto *Variable = getListedVariable(Symbol))
        Inputs.insert(Variable);

  bool Changed = Switches.CalculateBlockInfo && removeBlockInfoCalls(F);
  SmallVector<LoadInst *, 32> Loads;
  SmallVector<CallInst *, 16> Calls;
  for (Instruction &I : instructions(F)) {
    if (isa<LoadInst>(I) && Bases)
      Loads.push_back(cast<LoadInst>(&I));
    else if (isa<CallInst>(I))
      Calls.push_back(cast<CallInst>(&I));
  }
  for (LoadInst *Load : Loads)
    Changed |= visitLoad(*Load, Bases);
  if (Switches.TexturePromote || Switches.ForceHighpTexCoord)
    for (CallInst *Call : Calls)
      Changed |= visitTextureCall(*Call);
  return Changed;
}

char OpenGLWorkarounds::ID = 0;
static PassEntry<OpenGLWorkarounds> Entry("OpenGLWorkarounds", "OpenGL Workarounds Pass");

FunctionPass *createOpenGLWorkaroundsPass() { return new OpenGLWorkarounds(WorkaroundSwitches()); }

} // namespace zgpu
