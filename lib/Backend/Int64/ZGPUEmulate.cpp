#include "Backend/Int64/ZGPUEmulate.h"
#include "Backend/Int64/Passes.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Support/ConstantExpressions.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/Analysis/TargetFolder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Transforms/Utils/IntegerDivision.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

static cl::opt<bool> DisableEmulation("disable-I64Emulation", cl::init(false),
                                      cl::desc("Disable i64 instructions emulation"));

//===----------------------------------------------------------------------===//
// The value map
//===----------------------------------------------------------------------===//

Words ZGPUEmulate::getWords(Value *V, unsigned Element) {
  return {ValueMap.getComponent(V, 2 * Element), ValueMap.getComponent(V, 2 * Element + 1)};
}

void ZGPUEmulate::replaceWith(Instruction &I, ArrayRef<Value *> Components) {
  static constexpr StringRef Suffixes[] = {"_lo", "_hi"};
  for (unsigned C = 0; C != Components.size() && Components.size() == 2; ++C)
    if (isa<Instruction>(Components[C]) && !Components[C]->hasName() && I.hasName())
      Components[C]->setName(I.getName() + Suffixes[C]);
  ValueMap.setComponents(&I, Components);
  Translated.insert({&I, nullptr});
}

void ZGPUEmulate::replaceWith(Instruction &I, Value *Scalar) {
  if (isa<Instruction>(Scalar) && !Scalar->hasName())
    Scalar->takeName(&I);
  I.replaceAllUsesWith(Scalar);
  Translated.insert({&I, nullptr});
}

void ZGPUEmulate::replaceWithVector(Instruction &I, Value *Vector) {
  Vector->takeName(&I);
  ValueMap.setVector(&I, Vector);
  Translated.insert({&I, nullptr});
}

/// V in its own type, for an instruction that stays.
Value *ZGPUEmulate::getWhole(Value *V) {
  auto *I = dyn_cast<Instruction>(V);
  const auto Entry = Translated.find(I);
  if (Entry == Translated.end())
    return V;
  Value *&Whole = Entry->second;
  if (Whole)
    return Whole;
  Value *Vector = ValueMap.getVector(V);
  Instruction *Place = getPlaceBehind(isa<Constant>(Vector) ? V : Vector, *I->getFunction());
  IRBuilder<TargetFolder> B(Place->getParent(), Place->getIterator(),
                            TargetFolder(I->getModule()->getDataLayout()));
  Type *Ty = V->getType();
  const bool IsScalar = isWideInteger(Ty) && Ty->isIntegerTy(); // of 33 bits and more
  Whole = B.CreateBitCast(Vector, IsScalar ? B.getInt64Ty() : Ty);
  return Whole = IsScalar ? B.CreateTrunc(Whole, Ty) : Whole;
}

//===----------------------------------------------------------------------===//
// The walk
//===----------------------------------------------------------------------===//

/// Is V a constant that is computed with wide integers, if only somewhere inside? The constant
/// indices of an address don't count.
static bool hasWideExpression(const Value *V) {
  if (!isa<ConstantExpr, ConstantVector>(V))
    return false;
  const bool IsAddress = isa<GEPOperator>(V);
  return isWideInteger(V->getType()) ||
         any_of(cast<Constant>(V)->operands(), [IsAddress](const Use &U) {
           return (!IsAddress && isWideInteger(U->getType())) || hasWideExpression(U);
         });
}

/// Most shaders have none.
static bool needsEmulation(const Function &F) {
  if (any_of(F.args(), [](const Argument &A) { return isWideInteger(A.getType()); }))
    return true;
  return any_of(instructions(F), [](const Instruction &I) {
    if (isWideInteger(I.getType()) || any_of(I.operands(), hasWideExpression))
      return true;
    switch (getIntrinsicID(&I)) {
    case Intrinsic::zgpu_dp2:
    case Intrinsic::zgpu_dp3:
    case Intrinsic::zgpu_dp4:
      return true;
    case Intrinsic::zgpu_interpolate:
      return I.getOperand(1)->getType()->isVectorTy();
    default:
      return false;
    }
  });
}

/// Addresses and sums of them.
static void breakWideExpressions(Function &F) {
  KnownAddresses Known;
  std::vector<Instruction *> Worklist;
  for (Instruction &I : instructions(F))
    if (any_of(I.operands(), hasWideExpression))
      Worklist.push_back(&I);
  while (!Worklist.empty()) {
    Instruction *I = Worklist.back();
    Worklist.pop_back();
    breakConstantExprOperands(*I, Known, [&](Instruction *New) { Worklist.push_back(New); });
  }
}

/// Makes loops of them.
static void expandDivisions(Function &F) {
  std::vector<BinaryOperator *> Divisions;
  for (Instruction &I : instructions(F))
    if (auto *Operation = dyn_cast<BinaryOperator>(&I);
        Operation && Operation->isIntDivRem() && I.getType()->isIntegerTy(64))
      Divisions.push_back(Operation);
  for (BinaryOperator *I : Divisions) {
    if (Constant *Known = ConstantFoldInstruction(I, F.getParent()->getDataLayout())) {
      I->replaceAllUsesWith(Known); // LLVM can't expand these
      I->eraseFromParent();
      continue;
    }
    if (I->getOpcode() == Instruction::URem || I->getOpcode() == Instruction::SRem)
      expandRemainder(I);
    else
      expandDivision(I);
  }
}

void ZGPUEmulate::generateMapForI64Arguments(Function &F, BasicBlock &BB) {
  IRBuilder<> B(&*BB.getFirstInsertionPt());
  for (Argument &A : F.args())
    if (isWideInteger(A.getType())) {
      Value *Whole = A.getType()->isIntegerTy() ? B.CreateZExt(&A, B.getInt64Ty()) : &A;
      ValueMap.setVector(&A, B.CreateBitCast(Whole, getEmulatedType(A.getType()), A.getName()));
    }
}

void ZGPUEmulate::emulateBlocks(Function &F) {
  // The code behind the preamble needs words of its own: only one fiber runs the preamble.
  CallInst *PreambleEnd = findPreambleBeginEnd(F).second;
  BasicBlock *Shader = PreambleEnd ? PreambleEnd->getParent()->getSingleSuccessor() : nullptr;
  const ReversePostOrderTraversal<Function *> Order(&F);
  std::vector<Instruction *> Instructions; // without those that the pass adds
  for (BasicBlock *BB : std::vector<BasicBlock *>(Order.begin(), Order.end())) {
    Instructions.clear();
    for (Instruction &I : *BB)
      Instructions.push_back(&I);
    if (BB == &F.getEntryBlock() || BB == Shader) {
      finishPHIs();
      generateMapForI64Arguments(F, *BB);
    }
    for (Instruction *I : Instructions)
      emulateInstruction(*I);
  }
  finishPHIs();
}

void ZGPUEmulate::finishPHIs() {
  for (PHINode *Phi : OpenPHIs) {
    if (!isWideInteger(Phi->getType())) {
      emulateAsI64Instruction(*Phi);
      continue;
    }
    for (unsigned C = 0; C != countWords(Phi->getType()); ++C) {
      auto *Word = cast<PHINode>(ValueMap.getComponent(Phi, C));
      for (unsigned In = 0; In != Phi->getNumIncomingValues(); ++In)
        Word->addIncoming(ValueMap.getComponent(Phi->getIncomingValue(In), C),
                          Phi->getIncomingBlock(In));
    }
  }
  OpenPHIs.clear();
}

void ZGPUEmulate::eraseTranslated() {
  for (auto &[I, Whole] : Translated)
    I->dropAllReferences();
  for (auto &[I, Whole] : Translated) {
    assert(I->use_empty() && "a 64-bit value has no words");
    I->eraseFromParent();
  }
  Translated.clear();
}

/// Words are made for each 64-bit operation alone, and two of them can need the same product. Only
/// within a block, so that no word lives longer than the 64-bit values have.
static void shareEqualWords(Function &F) {
  auto IsCandidate = [](const Instruction &I) {
    const unsigned ID = getIntrinsicID(&I);
    return ID == Intrinsic::zgpu_mulhi || ID == Intrinsic::zgpu_sad ||
           isa<BinaryOperator, CmpInst, CastInst, SelectInst, ExtractElementInst>(I);
  };
  for (BasicBlock &BB : F) {
    DenseMap<hash_code, Instruction *> Known;
    for (Instruction &I : make_early_inc_range(BB)) {
      if (!IsCandidate(I))
        continue;
      const hash_code Hash =
          hash_combine(I.getOpcode(), hash_combine_range(I.value_op_begin(), I.value_op_end()));
      Instruction *&Earlier = Known[Hash];
      if (!Earlier || !I.isIdenticalToWhenDefined(Earlier)) {
        Earlier = &I;
        continue;
      }
      Earlier->andIRFlags(&I);
      I.replaceAllUsesWith(Earlier);
      I.eraseFromParent();
    }
  }
}

/// Often one word of a value is enough, also of one that goes round a loop. Wishes for neighbouring
/// registers don't keep a word alive.
static void eraseDeadWords(Function &F) {
  SmallPtrSet<Instruction *, 32> Live;
  SmallVector<Instruction *, 64> Worklist, Combines;
  auto MarkLive = [&](Instruction &I) {
    if (Live.insert(&I).second)
      Worklist.push_back(&I);
  };
  for (Instruction &I : instructions(F))
    if (isCombineCall(&I))
      Combines.push_back(&I);
    else if (!wouldInstructionBeTriviallyDead(&I))
      MarkLive(I);
  while (!Worklist.empty())
    for (Value *V : Worklist.pop_back_val()->operands())
      if (auto *I = dyn_cast<Instruction>(V))
        MarkLive(*I);
  for (Instruction *I : Combines)
    if (all_of(I->operands(), [&](const Use &U) {
          return !isa<Instruction>(U) || Live.count(cast<Instruction>(U));
        }))
      Live.insert(I);
  SmallVector<Instruction *, 32> Dead;
  for (Instruction &I : instructions(F))
    if (!Live.count(&I))
      Dead.push_back(&I);
  for (Instruction *I : Dead)
    I->dropAllReferences();
  for (Instruction *I : Dead)
    I->eraseFromParent();
}

bool ZGPUEmulate::runOnFunction(Function &F) {
  if (!needsEmulation(F))
    return false;
  removeUnreachableBlocks(F); // they would keep their 64-bit values
  breakWideExpressions(F);
  if (!DisableEmulation)
    expandDivisions(F);
  emulateBlocks(F);
  eraseTranslated();
  shareEqualWords(F);
  eraseDeadWords(F);
  ValueMap = ZGPUInstMap(/*SplitsWideIntegers=*/true);
  return true;
}

//===----------------------------------------------------------------------===//
// Instructions
//===----------------------------------------------------------------------===//

/// I stays, and reads whole values.
void ZGPUEmulate::emulateAsI64Instruction(Instruction &I) {
  for (Use &U : I.operands())
    U.set(getWhole(U));
}

void ZGPUEmulate::emulateInstruction(Instruction &I) {
  const bool IsConversion = isa<FPToUIInst, FPToSIInst>(I) && isWideInteger(I.getType());
  if (DisableEmulation && !IsConversion)
    return emulateAsI64Instruction(I);
  if (IsConversion)
    return expandFPToI64(cast<CastInst>(I));
  if (auto *Operation = dyn_cast<BinaryOperator>(&I))
    return emulateBinaryOperator(*Operation);
  switch (I.getOpcode()) {
  case Instruction::Call:
    return emulateIntrinsic(cast<CallInst>(I));
  case Instruction::ICmp:
    return emulateICmp(cast<ICmpInst>(I));
  case Instruction::PHI:
    return emulatePHI(cast<PHINode>(I));
  case Instruction::Select:
    return emulateSelect(cast<SelectInst>(I));
  case Instruction::Freeze:
    return emulateFreeze(cast<FreezeInst>(I));
  case Instruction::ZExt:
  case Instruction::SExt:
    return emulateExtend(cast<CastInst>(I));
  case Instruction::Trunc:
    return emulateTrunc(cast<TruncInst>(I));
  case Instruction::UIToFP:
  case Instruction::SIToFP:
    return emulateIntToFP(cast<CastInst>(I));
  case Instruction::PtrToInt:
    return emulatePtrToInt(cast<PtrToIntInst>(I));
  case Instruction::IntToPtr:
    return emulateIntToPtr(cast<IntToPtrInst>(I));
  case Instruction::BitCast:
    return emulateBitCast(cast<BitCastInst>(I));
  case Instruction::ExtractElement:
    return emulateExtractElement(cast<ExtractElementInst>(I));
  case Instruction::InsertElement:
    return emulateInsertElement(cast<InsertElementInst>(I));
  case Instruction::ShuffleVector:
    return emulateShuffleVector(cast<ShuffleVectorInst>(I));
  default:
    return emulateAsI64Instruction(I);
  }
}

char ZGPUEmulate::ID = 0;

static PassEntry<ZGPUEmulate> Entry("ZGPUEmulate", "Emulating Corvid BC instructions");

FunctionPass *createZGPUEmulatePass() { return new ZGPUEmulate; }

} // namespace zgpu
