//===- PreambleCandidates.cpp - What a preamble is worth ------------------===//
//
// Everything that is the same for all fibers could move. But each result that the shader needs
// takes constant registers, and a preamble takes time of its own. So results are left out that
// the shader computes as quickly as it reads them, and small shaders get no preamble.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Preload/PerDrawOffsets.h"
#include "Backend/Preparation/Preload/Preamble.h"
#include "Backend/Target/CompileOptions.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/SymbolInfo.h"
#include "Foundation/VectorLength.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

static cl::opt<bool> EnableCFGPreamble("enable-cfg-preamble", cl::Hidden, cl::init(true),
                                       cl::desc("Enable CFG preamble"));
static cl::opt<bool> EnableFakePreamble("enable-fake-preamble", cl::Hidden, cl::init(true),
                                        cl::desc("Enable fake preamble"));

PreambleCandidates::PreambleCandidates(PreloadState &State, const PerDrawOffsets &PerDraw)
    : State(State), PerDraw(PerDraw), AllowsPreamble(mayHavePreamble()),
      Budget(int(State.ConstComponents) - int(State.Cursor.next)) {
  if (Budget > int(State.Unit))
    Budget /= 4; // literals need registers, too
}

//===----------------------------------------------------------------------===//
// Is a preamble allowed?
//===----------------------------------------------------------------------===//

/// Bytes that the inputs of a vertex take.
static unsigned getInputSize(const Module &M) {
  unsigned Bits = 0;
  if (const NamedMDNode *Inputs = M.getNamedMetadata(ModuleName::SymbolsInput))
    for (const MDNode *Node : Inputs->operands()) {
      ZGPUSymbolInfo Symbol;
      ZGPUSymbolInfo::readFromMDNode(Node, Symbol);
      if (Symbol.Var)
        Bits += Symbol.Var->getValueType()->getPrimitiveSizeInBits();
    }
  return Bits / 8;
}

/// Products of matrices, such as `projection * view * model`, that every vertex would compute anew.
static bool hasUniformMatrices(const PreloadState &State) {
  constexpr unsigned WorthOfPreamble = 32; // multiplications
  unsigned Count = 0;
  for (const Instruction &I : instructions(*State.F))
    if ((I.getOpcode() == Instruction::FMul || getIntrinsicID(&I) == Intrinsic::zgpu_mad) &&
        State.Uniformity->isPerShaderUniform(&I) && ++Count == WorthOfPreamble)
      return true;
  return false;
}

/// Cycles of a wave that a value costs, roughly. Loads of constants cost none here.
static unsigned getWork(const Instruction &I) {
  constexpr unsigned ElementaryFunction = 10;
  if (isa<BinaryOperator, CmpInst, SelectInst>(I))
    return 1;
  if (!isa<CallInst>(I))
    return 0;
  switch (Intrinsic::getPrice(getIntrinsicID(&I))) {
  case Intrinsic::Price::Alu:
    return 1;
  case Intrinsic::Price::TwoAlu:
    return 2;
  case Intrinsic::Price::FourAlu:
    return 4;
  case Intrinsic::Price::Efu:
    return ElementaryFunction;
  default:
    return 0;
  }
}

/// Do all fibers compute so much alike that also a small shader is worth a preamble?
static bool repeatsWork(const PreloadState &State) {
  constexpr unsigned WorthOfPreamble = 12; // cycles of each wave
  unsigned Work = 0;
  for (const Instruction &I : instructions(*State.F))
    if (unsigned Cycles = getWork(I); Cycles && State.Uniformity->isPerShaderUniform(&I))
      if ((Work += Cycles) >= WorthOfPreamble)
        return true;
  return false;
}

bool PreambleCandidates::mayHavePreamble() const {
  const Function &F = *State.F;
  const unsigned Blocks = F.size();
  const bool IsRayTracing = State.Stage == ShaderType::RayTracing;
  if (!State.AllowsPreamble || (Blocks >= 2 && !EnableCFGPreamble))
    return false;
  if (IsRayTracing ? !F.getName().startswith(ModuleName::Main)
                   : F.getName() != ModuleName::Main && !isKernel(F))
    return false;

  if ((State.Language == 1 || State.IsGraphicsKind) &&
      !State.M.getNamedMetadata(ModuleName::ForcePreamble)) {
    constexpr unsigned SmallestShader = 512; // of several blocks, in instructions
    if (State.Stage == ShaderType::Vertex && PerDraw.empty() && !hasUniformMatrices(State))
      return false;
    if (Blocks >= 2 && State.PreambleInserts.empty() && !IsRayTracing &&
        !State.M.getNamedMetadata(ModuleName::ForceRayTracing) &&
        hasFewerInstructions(F, SmallestShader) && !repeatsWork(State))
      return false;
  }
  if (State.IsComputeKind) {
    constexpr unsigned ManyBlocks = 49, LargeInput = 96;
    const NamedMDNode *Outputs = State.M.getNamedMetadata(ModuleName::SymbolsOutput);
    if (Blocks >= ManyBlocks && State.Stage == ShaderType::Fragment && Outputs &&
        Outputs->getNumOperands() == 3)
      return false;
    if (Blocks == 1 && State.Stage == ShaderType::Vertex && getInputSize(State.M) >= LargeInput)
      return false;
  }
  return true;
}

//===----------------------------------------------------------------------===//
// What can move
//===----------------------------------------------------------------------===//

void PreambleCandidates::numberInstructions() {
  Order.clear();
  InOrder.clear();
  for (BasicBlock *BB : ReversePostOrderTraversal<Function *>(State.F))
    for (Instruction &I : *BB) {
      Order[&I] = InOrder.size();
      InOrder.push_back(&I);
    }
}

std::vector<Instruction *> PreambleCandidates::getInOrder() const {
  std::vector<Instruction *> Result(Candidates.begin(), Candidates.end());
  llvm::sort(Result, [&](const Instruction *A, const Instruction *B) {
    return Order.lookup(A) < Order.lookup(B);
  });
  return Result;
}

bool PreambleCandidates::isAlwaysReached(const BasicBlock &BB) const {
  return State.PostDominators && State.PostDominators->dominates(&BB, &State.F->getEntryBlock());
}

/// Must the instruction stay, though its value is the same for all fibers?
bool PreambleCandidates::isFixed(const Instruction &I) const {
  const bool HasBlocks = !hasSingleElement(*State.F); // size() counts them
  if (isa<PHINode>(I) || I.isTerminator() || I.getType()->isVoidTy() || I.mayHaveSideEffects() ||
      I.getMetadata(ModuleName::PotentiallyUnboundResourceUsage))
    return true;
  // Kernels copy their arguments behind the preamble.
  if (any_of(I.operands(), [](const Use &Operand) { return isa<Argument>(Operand); }))
    return true;
  // The address of memory can be wrong when the shader wouldn't have read it.
  if (HasBlocks && I.mayReadFromMemory() && !isAlwaysReached(*I.getParent()))
    return true;

  const bool HasIndexFault =
      getTargetFeatures().getWorkarounds().has(Workaround::NoAddressMoveInEarlyPreamble);
  if (auto *Extract = dyn_cast<ExtractElementInst>(&I))
    return HasIndexFault && !isa<ConstantInt>(Extract->getIndexOperand());
  auto *Call = dyn_cast<CallInst>(&I);
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_fsample: {
    constexpr unsigned StaysBit = 11;
    auto *Flags = dyn_cast<ConstantInt>(Call->getArgOperand(0));
    if (Flags && Flags->getValue()[StaysBit])
      return true;
    LLVM_FALLTHROUGH;
  }
  case Intrinsic::zgpu_isample: {
    const bool IsBound = State.preloadsBuffers() && isa<ConstantData>(Call->getArgOperand(3));
    return HasBlocks && !isAlwaysReached(*I.getParent()) && !IsBound;
  }
  case Intrinsic::zgpu_rtu:
  case Intrinsic::zgpu_ttu:
  case Intrinsic::zgpu_ttu_begin:
  case Intrinsic::zgpu_ttu_end:
  case Intrinsic::zgpu_ttu_init:
  case Intrinsic::zgpu_ttu_use:
    return true;
  case Intrinsic::zgpu_texture_getbuf:
  case Intrinsic::zgpu_texture_getinfo:
  case Intrinsic::zgpu_texture_getsize:
  case Intrinsic::zgpu_uav_resfmt:
    return HasBlocks;
  case Intrinsic::zgpu_ldc:
  case Intrinsic::zgpu_scalar_ldc: {
    const ConstantLoad Load(*Call);
    // The number of a buffer can be wrong, too.
    if (HasBlocks && !isa<Constant>(Load.getBuffer()) && !isAlwaysReached(*I.getParent()))
      return true;
    return HasIndexFault && !Load.getStaticIndex();
  }
  }
  return false;
}

/// What depends on a fixed instruction can't move either.
void PreambleCandidates::excludeFixedInstructions() {
  for (Instruction *I : InOrder) {
    if (auto *Call = dyn_cast<CallInst>(I); State.IsKernelModule && Call && Call->isInlineAsm())
      AllowsPreamble = State.AllowsPreamble = false;
    if (State.Uniformity->isUniform(I) && !State.PreambleInserts.count(I) &&
        (!State.Uniformity->isPerShaderUniform(I) || isFixed(*I)))
      State.Uniformity->setNotUniform(I);
  }
}

/// Some results are worth nothing in a register: the shader needs a predicate or an address.
bool PreambleCandidates::staysWithUsers(const Instruction &I) const {
  auto IsInShader = [&](const User *U) { return !State.Uniformity->isPerShaderUniform(U); };
  if (isa<CmpInst>(I))
    return any_of(I.users(), [&](const User *U) {
      return cast<Instruction>(U)->isTerminator() || IsInShader(U);
    });
  if (isa<IntToPtrInst>(I))
    return !match(I.getOperand(0), m_Add(m_Value(), m_Value())) && any_of(I.users(), IsInShader);
  return false;
}

void PreambleCandidates::takeUniformInstructions(bool SkipsEntry) {
  const bool HasBlocks = !hasSingleElement(*State.F); // size() counts them
  for (Instruction *I : InOrder)
    if (State.Uniformity->isPerShaderUniform(I) &&
        !(SkipsEntry && I->getParent() == &State.F->getEntryBlock()) &&
        !(HasBlocks && staysWithUsers(*I)))
      Candidates.insert(I);
}

//===----------------------------------------------------------------------===//
// What it costs
//===----------------------------------------------------------------------===//

/// Takes more time than the few instructions around a fake preamble.
static bool isExpensive(const Instruction &I) {
  switch (I.getOpcode()) {
  case Instruction::Mul:
  case Instruction::UDiv:
  case Instruction::SDiv:
  case Instruction::URem:
  case Instruction::SRem:
  case Instruction::Load:
    return true;
  }
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_fldga:
  case Intrinsic::zgpu_uldga:
  case Intrinsic::zgpu_fsample:
  case Intrinsic::zgpu_isample:
  case Intrinsic::zgpu_mulhi:
  case Intrinsic::zgpu_mulshi:
  case Intrinsic::zgpu_texture_getsize:
  case Intrinsic::zgpu_uav_resinfo:
    return true;
  }
  return false;
}

/// Is worth a preamble by itself.
static bool isWorthPreamble(const Instruction &I, bool IsComputeKind) {
  if (isa<LoadInst>(I) || I.getOpcode() == Instruction::FDiv)
    return true;
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_ldthr:
  case Intrinsic::zgpu_rcp:
  case Intrinsic::zgpu_rsq:
  case Intrinsic::sin:
  case Intrinsic::cos:
  case Intrinsic::sqrt:
  case Intrinsic::exp2:
  case Intrinsic::log2:
  case Intrinsic::zgpu_fload_component:
  case Intrinsic::zgpu_iload_component:
    return true;
  case Intrinsic::zgpu_isample:
    return IsComputeKind;
  }
  return false;
}

static bool isCheap(const Instruction &I) {
  switch (I.getOpcode()) {
  case Instruction::Add:
  case Instruction::Mul:
  case Instruction::FMul:
  case Instruction::Trunc:
  case Instruction::ICmp:
  case Instruction::FCmp:
    return true;
  }
  switch (const unsigned ID = getIntrinsicID(&I)) {
  case Intrinsic::fabs:
  case Intrinsic::uadd_with_overflow:
  case Intrinsic::usub_with_overflow:
    return true;
  default:
    return Intrinsic::hasTrait(ID, Intrinsic::CheapAsConstant);
  }
}

bool PreambleCandidates::isProfitable() const {
  if (Candidates.empty())
    return false;
  if (!PerDraw.empty())
    return true;
  auto LoadsComponents = [](const Instruction *I) {
    const unsigned ID = getIntrinsicID(I);
    return ID == Intrinsic::zgpu_fload_component || ID == Intrinsic::zgpu_iload_component;
  };
  if (State.F->size() == 3) {
    constexpr unsigned SmallBlock = 32, LargeShader = 256;
    constexpr float MostCandidates = 0.4f;
    auto Block = std::next(State.F->begin());
    const unsigned Second = Block->size(), Third = std::next(Block)->size();
    const unsigned All = countInstructions(*State.F);
    if (Third < SmallBlock || Second < SmallBlock || All > LargeShader ||
        any_of(Candidates, LoadsComponents))
      return true;
    if (float(Candidates.size()) / float(All) >= MostCandidates)
      return false;
  }
  if (State.F->size() >= 2 && !State.IsKernelModule)
    return true;
  constexpr unsigned LargeBlock = 64;
  if (State.IsGraphicsKind && !State.PreambleInserts.empty() &&
      State.F->getEntryBlock().size() > LargeBlock)
    return true;
  if (State.IsComputeKind && State.Stage == ShaderType::Compute && !State.HadSharedConstantReads)
    return true;
  if (any_of(Candidates,
             [&](const Instruction *I) { return isWorthPreamble(*I, State.IsComputeKind); }))
    return true;

  constexpr float FewestMoved = 0.1f;
  unsigned Moved = 0, Left = 0;
  for (Instruction *I : InOrder)
    if (isCheap(*I))
      ++(Candidates.count(I) ? Moved : Left);
  return Moved && (!Left || float(Moved) / float(Left) >= FewestMoved);
}

//===----------------------------------------------------------------------===//
// The choice
//===----------------------------------------------------------------------===//

void PreambleCandidates::select() {
  if (!AllowsPreamble && State.PreambleInserts.empty())
    return;
  numberInstructions();
  excludeFixedInstructions();
  if (AllowsPreamble) {
    takeUniformInstructions(/*SkipsEntry=*/false);
    AllowsPreamble = isProfitable();
    WantsFakePreamble = AllowsPreamble && State.Options.EnableFakePreamble && EnableFakePreamble &&
                        State.HadSharedConstantReads &&
                        any_of(Candidates, [](const Instruction *I) { return isExpensive(*I); });
  }
  if (!AllowsPreamble)
    Candidates.clear();
  Candidates.insert(State.PreambleInserts.begin(), State.PreambleInserts.end());
  selectExports();
  closeOverOperands();
}

void PreambleCandidates::selectForFakePreamble() {
  Candidates.clear();
  Exported.clear();
  State.NonPromotableLoads.clear();
  WantsFakePreamble = false;
  --Budget;
  numberInstructions();
  takeUniformInstructions(/*SkipsEntry=*/true);
  Candidates.insert(State.PreambleInserts.begin(), State.PreambleInserts.end());
  selectExports();
  closeOverOperands();
}

static int getExportCost(const Value &V) {
  return getVectorLength(V.getType()) * (V.getType()->getScalarSizeInBits() == 64 ? 2 : 1);
}

/// A candidate moves with all that it is computed from, or not at all.
void PreambleCandidates::closeOverOperands() {
  DenseSet<const Instruction *> CanMove;
  for (Instruction *I : InOrder) // operands come before their users, except in PHIs
    if ((State.Uniformity->isPerShaderUniform(I) || State.PreambleInserts.count(I)) &&
        !isa<PHINode>(I) && all_of(I->operands(), [&](const Use &Operand) {
          auto *Def = dyn_cast<Instruction>(Operand);
          return !Def || CanMove.count(Def);
        }))
      CanMove.insert(I);
  for (Instruction *I : reverse(InOrder)) {
    if (!Candidates.count(I))
      continue;
    if (CanMove.count(I)) {
      for (Value *Operand : I->operands())
        if (auto *Def = dyn_cast<Instruction>(Operand))
          Candidates.insert(Def);
      continue;
    }
    Candidates.erase(I);
    if (Exported.remove(I))
      Budget += getExportCost(*I);
  }
}

//===----------------------------------------------------------------------===//
// Results that the shader needs
//===----------------------------------------------------------------------===//

bool PreambleCandidates::exportValue(Value *V) {
  auto *I = dyn_cast<Instruction>(V);
  if (!I || Exported.count(I))
    return false;
  assert(!I->getType()->isPointerTy() && "can't handle pointer type");
  const int Cost = getExportCost(*I);
  if (Cost > Budget)
    return false;
  Exported.insert(I);
  Budget -= Cost;
  return true;
}

/// Can the shader read V, or what it is made of, from constant registers already?
bool PreambleCandidates::isAvailable(const Value *V, unsigned Depth) const {
  constexpr unsigned MostSteps = 6;
  auto *I = dyn_cast<Instruction>(V);
  if (!I || Exported.count(const_cast<Instruction *>(I)))
    return true;
  if (++Depth > MostSteps)
    return false;
  if (isa<CastInst>(I) || isa<ExtractElementInst>(I))
    return isAvailable(I->getOperand(0), Depth);
  if (isa<ShuffleVectorInst>(I))
    return isAvailable(I->getOperand(0), Depth) && isAvailable(I->getOperand(1), Depth);
  const Value *Low, *High;
  if (I->getType()->isIntegerTy(64) &&
      match(I, m_c_Or(m_Shl(m_Value(High), m_SpecificInt(32)), m_ZExt(m_Value(Low)))))
    return isAvailable(High, Depth) && isAvailable(Low, Depth);

  switch (getIntrinsicID(I)) {
  case Intrinsic::zgpu_absneg:
    return isAvailable(I->getOperand(0), Depth);
  case Intrinsic::zgpu_fcreate_map2:
  case Intrinsic::zgpu_fcreate_map4:
  case Intrinsic::zgpu_icreate_map2:
  case Intrinsic::zgpu_icreate_map4:
    return all_of(cast<CallInst>(I)->args(), [&](const Use &U) { return isAvailable(U, Depth); });
  case Intrinsic::zgpu_global_fget_reg:
  case Intrinsic::zgpu_global_iget_reg: {
    auto *G = dyn_cast<GlobalVariable>(I->getOperand(0)->stripPointerCasts());
    return G && (State.ConstantSymbols.count(G) || G->getAddressSpace() == AddressSpace::Constant);
  }
  case Intrinsic::zgpu_ldc:
  case Intrinsic::zgpu_scalar_ldc:
    return I->getMetadata(ModuleName::PromoteLdc) &&
           ConstantLoad(*cast<CallInst>(I)).getStaticIndex();
  }
  return false;
}

static bool accessesBuffer(const User *U) {
  const unsigned ID = getIntrinsicID(U);
  return ID == Intrinsic::zgpu_load_uav || ID == Intrinsic::zgpu_store_uav;
}

bool PreambleCandidates::isExportable(const Instruction &I) const {
  constexpr unsigned MostSteps = 6;
  if (auto *Load = dyn_cast<LoadInst>(&I)) {
    const Value *Object = getUnderlyingObject(Load->getPointerOperand(), MostSteps);
    if (any_of(Object->users(), [&](const User *U) {
          return isa<Instruction>(U) && !State.Uniformity->isPerShaderUniform(U);
        }))
      return false;
  }
  if (isAvailable(&I))
    return false;
  if (hasSingleElement(*State.F))
    return true;
  if (I.getType()->isIntegerTy(1))
    return false;
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_fcreate_map3:
    return !I.getType()->getScalarType()->isHalfTy();
  case Intrinsic::zgpu_fcreate_map4:
    return !isAvailable(I.getOperand(0)) || !isAvailable(I.getOperand(1));
  case Intrinsic::zgpu_icreate_map2:
    return !isAvailable(I.getOperand(0)) &&
           !(I.hasNUsesOrMore(1) && accessesBuffer(*I.user_begin()));
  }
  return true;
}

bool PreambleCandidates::isNeededByShader(const Instruction &I) const {
  return any_of(I.users(), [&](const User *U) {
    auto *Reader = const_cast<Instruction *>(dyn_cast<Instruction>(U));
    return Reader && !Candidates.count(Reader) && !State.PreambleInserts.count(Reader) &&
           !isCombineCall(Reader);
  });
}

/// Where the shader makes the value from its parts for nothing, these are exported. Returns false
/// when I itself should be.
bool PreambleCandidates::exportOperands(Instruction &I) {
  constexpr unsigned FullBits = 32;
  if (isa<TruncInst>(I) || isa<ZExtInst>(I) || isa<FPTruncInst>(I)) {
    auto *Source = dyn_cast<Instruction>(I.getOperand(0));
    if (!Source || Source->getType()->getScalarSizeInBits() != FullBits)
      return false;
    if (!isAvailable(Source))
      exportValue(Source);
    return true;
  }
  if (getIntrinsicID(&I) == Intrinsic::zgpu_icreate_map4) {
    constexpr unsigned TooManyParts = 3;
    if (!all_of(I.users(), [](const User *U) {
          return isa<StoreInst>(U) || getIntrinsicID(U) == Intrinsic::zgpu_store_uav;
        }))
      return false;
    SmallSetVector<Value *, 4> Parts;
    for (Value *Part : cast<CallInst>(I).args())
      if (!isAvailable(Part))
        Parts.insert(Part);
    if (Parts.size() >= TooManyParts)
      return false;
    for (Value *Part : Parts)
      exportValue(Part);
    return true;
  }
  if (!isa<InsertElementInst>(I))
    return false;
  for (auto *Insert = &I; Insert && isa<InsertElementInst>(Insert);
       Insert = dyn_cast<Instruction>(Insert->getOperand(0)))
    if (Value *Element = Insert->getOperand(1); !isAvailable(Element))
      exportValue(Element);
  return true;
}

void PreambleCandidates::selectExports() {
  MapVector<Instruction *, SmallVector<Instruction *, 4>> Groups; // elements by their vectors
  for (Instruction *I : getInOrder()) {
    if (Budget <= 0)
      break;
    if ((!I->getType()->isIntOrIntVectorTy() && !I->getType()->isFPOrFPVectorTy()) ||
        !isExportable(*I))
      continue;
    if (State.Stage == ShaderType::RayTracing && getIntrinsicID(I) == Intrinsic::zgpu_get_resbase &&
        I->hasOneUse() && isa<BitCastInst>(*I->user_begin()) &&
        Candidates.count(cast<Instruction>(*I->user_begin()))) {
      exportValue(I);
      continue;
    }
    if (!isNeededByShader(*I) || exportOperands(*I) || !exportValue(I))
      continue;
    if (auto *Extract = dyn_cast<ExtractElementInst>(I))
      if (auto *Vector = dyn_cast<Instruction>(Extract->getVectorOperand()))
        Groups[Vector].push_back(I);
  }
  exportVectors(Groups);
}

/// Three elements of four, or all, go as one vector: the shader reads it with fewer instructions.
void PreambleCandidates::exportVectors(
    MapVector<Instruction *, SmallVector<Instruction *, 4>> &Groups) {
  constexpr int LargestPart = 4, FewestElements = 3;
  for (auto &[Vector, Elements] : Groups) {
    const int Width = getVectorLength(Vector->getType()), Count = Elements.size();
    if (Count < Width) {
      if (Width > LargestPart || Count < FewestElements || Budget < Width - FewestElements)
        continue;
      Budget -= Width - FewestElements;
    }
    for (Instruction *Element : Elements)
      Exported.remove(Element);
    Exported.insert(Vector);
  }
}

} // namespace zgpu
